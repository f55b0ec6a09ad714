/*
 * Passes the canvas tool commands of a page to their owner and keeps a registry of the claims that
 * the page holds. Claiming and recovering go through hold, which watches the page while the owner
 * is asked and records the claim afterwards. Reporting or releasing takes the claim out again, and
 * what the registry frees by itself is announced as a notice with the reason recovery. Without an
 * owner, execute fails as unavailable.
 */
import type { ProviderCanvasCommands, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ProviderCanvasClaim, ProviderCanvasOwner, ToolAnswer } from '../actions/provider-canvas.ts'
import { createProviderCanvasClaimantRegistryV1 } from './canvas-claimants.ts'
import { channelError } from './command-binding.ts'
import type { ProjectionNotices } from './notices.ts'

// The page's own part in a canvas tool of a cloud run. It is answered with what the tool's owner says, and without a
// projection.

type ProviderCanvasCommand = RuntimeCommand<keyof ProviderCanvasCommands>

const TYPES: readonly RuntimeCommandType[] = [
  'claim-provider-canvas-tool',
  'recover-provider-canvas-tool',
  'report-provider-canvas-tool',
  'release-provider-canvas-tool-claim',
]
/** These leave the page nothing to carry out, and so nothing to hold. */
const UNHELD = ['reported', 'reproject'] as const

export const isProviderCanvasCommand = (command: RuntimeCommand): command is ProviderCanvasCommand =>
  TYPES.includes(command.type)

function unavailable(): never {
  throw channelError('UNAVAILABLE', 'Canvas tool owner is unavailable')
}

export function createProviderCanvasCommands(
  owner: ProviderCanvasOwner | undefined,
  notices: Pick<ProjectionNotices, 'invalidate'>,
) {
  // The registry is created even without an owner, because claimant ids are needed for each
  // command of the channel, also for those that have nothing to do with canvas tools.
  const claims = createProviderCanvasClaimantRegistryV1({
    owner: owner ?? { releaseProviderCanvasToolClaim: async () => unavailable() },
    fail(reason, text) {
      throw channelError(reason, text)
    },
    onReleased(runs) {
      // One notice for each run that lost its claim. These are gathered in a microtask, so several
      // claims of one run lead to a single event.
      for (const run of runs) notices.invalidate({ scope: threadScopeOf(run), runId: run.runId, reason: 'recovery' })
    },
  })

  /** A page that is lost while its claim is made must not keep it. */
  async function hold(
    { sender, frame }: PageEvent,
    claim: ProviderCanvasClaim,
    ask: (claim: ProviderCanvasClaim) => Promise<ToolAnswer>,
  ): Promise<ToolAnswer> {
    // Begins before the owner is asked. Started later, it would miss a page that went away during
    // the wait.
    const guard = claims.begin(sender, frame, claim.claimantId)
    try {
      const answer = await ask(claim)
      const isHeld = !isOneOf(answer.status, UNHELD)
      // An answer that leaves work, such as dispatch, is handed out only if the commit succeeds;
      // otherwise the call fails as unavailable. A reported or reproject answer skips the commit.
      return !isHeld || (await guard.commit(claim.actionRef, claim.scope)) ? answer : unavailable()
    } finally {
      // Runs on each way out, so a refused claim or an error of the owner leaves no open guard
      // behind.
      guard.cancel()
    }
  }

  return Object.freeze({
    claimantIdOf: claims.claimantIdForEvent,
    async execute(event: PageEvent, command: ProviderCanvasCommand, claimantId: string): Promise<ToolAnswer> {
      // The functions are taken off the owner and called without it, so they must not depend on
      // this.
      const { claimProviderCanvasTool, recoverProviderCanvasTool, reportProviderCanvasTool } = owner ?? unavailable()
      switch (command.type) {
        case 'claim-provider-canvas-tool':
        case 'recover-provider-canvas-tool': {
          const { type, ...action } = command
          const ask = type === 'claim-provider-canvas-tool' ? claimProviderCanvasTool : recoverProviderCanvasTool
          // The claimant id is set last and comes from the channel, so a field of the command
          // cannot replace it.
          return hold(event, { ...action, claimantId }, ask)
        }
        case 'report-provider-canvas-tool': {
          const { type: _type, ...result } = command
          const answer = await reportProviderCanvasTool({ ...result, claimantId })
          // Only after the owner has accepted the report. If it fails, the claim stays recorded
          // and can still be freed when the page goes.
          claims.forget(claimantId, command.actionRef)
          return answer
        }
        case 'release-provider-canvas-tool-claim':
          return claims.releaseExact(claimantId, command.scope, command.actionRef)
      }
    },
    dispose: claims.releaseAll,
  })
}
