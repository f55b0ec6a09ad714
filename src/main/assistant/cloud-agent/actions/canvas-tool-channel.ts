/*
 * Answers canvas commands from a page: it checks form, installation and sender, binds the page to
 * the canvas of the command and hands claim, recover or report to the owner. A request counts as
 * current while its document is alive, bound and not replaced, and this is tested again after the
 * waits that matter. Reports also get readers that fetch saved changes on this side. Errors leave
 * as a status word, so the page never sees their text.
 */
import {
  cleanAssistantProviderCanvasCommandV2,
  cleanAssistantProviderCanvasIdentityV2,
  cleanAssistantProviderCanvasResponseV2,
  type ProviderCanvasCommand,
  type ProviderCanvasResponse,
} from '#shared/assistant/formats/provider-canvas.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, pickMembers } from '#shared/kit/values.ts'
import { onPageLost } from '#main/platform/requests/page-loss.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { CanvasActionReference } from '../types.ts'
import type { ReportReaders } from './action-families.ts'
import type { CanvasProduct } from './product.ts'

// The page that shows a canvas claims the actions of cloud runs, carries them out and reports them. The right syntax
// permits nothing: the owner finds its own grant. What the page says of the saved file is read here.

type FailureStatus = Extract<ProviderCanvasResponse, { readonly ok: false }>['status']

/** Reads a saved change for the page of the request, by the plan that was stored for it. */
type ReadSaved = (event: PageEvent, request: unknown, plan: unknown) => unknown

export interface CanvasToolChannelNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly runtime: Pick<OwnedRuntimeRouter, 'bind' | 'hasSenderBinding'>
  /**
   * May be missing; the channel is then still registered and answers well-formed commands with
   * unavailable.
   */
  readonly owner?: Pick<CanvasProduct, 'claim' | 'recover' | 'report'>
  readonly enabled?: boolean
  /** For a node or table that was made. */
  readonly readPersistedCanvasMutation?: ReadSaved
  /**
   * Serves mutation plans, for which no node identity is added to the request.
   */
  readonly readPersistedMutationPlan?: ReadSaved
  readonly generationMain?: {
    readonly forInvocation: (event: PageEvent, isCurrent: () => boolean) => ReportReaders
  }
}

/**
 * The first match wins, so order matters: a code with both SCOPE and CONFLICT in it becomes
 * scope-mismatch. DISPATCH_UNAVAILABLE misses the first three and ends as unavailable.
 */
const FAILURES: readonly (readonly [RegExp, FailureStatus])[] = [
  [/RECOVERY/, 'recovery-required'],
  [/SCOPE/, 'scope-mismatch'],
  [/CONFLICT|IMMUTABLE/, 'conflict'],
  [/UNAVAILABLE/, 'unavailable'],
]

const failureOf = (status: FailureStatus): ProviderCanvasResponse =>
  Object.freeze({ ok: false, status, reasonClass: `canvas-v2-${status}` })

/**
 * An error without a code is tested as an empty text, matches nothing and becomes invalid.
 */
const statusOf = (error: unknown): FailureStatus =>
  FAILURES.find(([pattern]) => pattern.test(errorCode(error) ?? ''))?.[1] ?? 'invalid'

function isLive({ frame, sender }: PageEvent): boolean {
  const isPage = Number.isSafeInteger(sender.id) && sender.id > 0 && !sender.isDestroyed()
  // Subframes are refused, and so is a main frame that has since been replaced or detached.
  return isPage && Boolean(frame) && sender.mainFrame() === frame && !frame.isDetached()
}

export function registerAssistantProviderCanvasIpcV2(needs: CanvasToolChannelNeeds) {
  const { enabled, generationMain, owner, registrar, runtime } = needs
  if (typeof registrar?.handle !== 'function') throw new Error('CANVAS_V2_IPC_REGISTER_INVALID')
  const operations = [owner?.claim, owner?.recover, owner?.report, runtime?.bind, runtime?.hasSenderBinding]
  // enabled has to be exactly true. This is decided once at registration, so an owner added to
  // needs later has no effect.
  const isInstalled = enabled === true && operations.every((each) => typeof each === 'function')
  let isDisposed = false

  /** Only for as long as the page that reports shows the canvas: both before and after the file is read. */
  function readersFor(event: PageEvent, isCurrent: () => boolean): ReportReaders {
    const readWith =
      (read: ReadSaved | undefined, ownKeys: readonly string[]) =>
      async (reference: CanvasActionReference, plan: unknown, report: object): Promise<unknown> => {
        // Null stands both for having no reader and for a page that has gone; in either case no
        // file is read.
        if (!read || !isCurrent()) return null
        const own = pickMembers(asRecord(asRecord(plan).primitiveIntent), ownKeys)
        // The page's report contributes two ids and nothing else. The node identity comes from the
        // plan, so a page cannot point the read at another node.
        const request = { ...reference, ...own, ...pickMembers(asRecord(report), ['receiptId', 'canvasTransactionId']) }
        const saved = await read(event, request, plan)
        // The page may have gone during the read, and a result that belongs to it is then dropped.
        return isCurrent() ? saved : null
      }
    return {
      ...generationMain?.forInvocation(event, isCurrent),
      readPersistedMutationResult: readWith(needs.readPersistedMutationPlan, []),
      readPersistedTableResult: readWith(needs.readPersistedCanvasMutation, ['nodeIdentity']),
    }
  }

  async function answer(event: PageEvent, command: ProviderCanvasCommand): Promise<ProviderCanvasResponse> {
    const { sender } = event
    let isLost = false
    // Set up before the first wait, so a reload during bind is noticed as well.
    const unwatch = onPageLost(sender, () => (isLost = true))
    try {
      const canvas = canvasScopeOf(command.scope)
      const { bindingRevision } = await runtime.bind(event, canvas)
      // isLost remembers a loss even if the page looks alive again afterwards. The revision ties
      // the request to this one binding, so a later binding to the same canvas does not count.
      const isCurrent = () =>
        !isDisposed &&
        !isLost &&
        isLive(event) &&
        Number.isSafeInteger(bindingRevision) &&
        bindingRevision > 0 &&
        runtime.hasSenderBinding(sender, canvas, bindingRevision) === true
      if (!isCurrent()) return failureOf('scope-mismatch')
      // The identity is rebuilt from these five members; type, schema and report stay out of it.
      const keys = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const
      const reference = cleanAssistantProviderCanvasIdentityV2(pickMembers(command, keys))
      // The owner is known to be there, because the handler lets nothing through unless the
      // channel is installed. A command that is neither report nor claim goes to recover.
      const result =
        command.type === 'report-provider-canvas-tool-v2'
          ? await owner!.report(reference, command.report, readersFor(event, isCurrent))
          : await owner![command.type === 'claim-provider-canvas-tool-v2' ? 'claim' : 'recover'](reference)
      // A claim never reaches a document that has taken the place of the one that asked.
      if (!isCurrent()) return failureOf('scope-mismatch')
      // Cleaned together with its command, so the answer is judged against what was asked.
      return cleanAssistantProviderCanvasResponseV2({ ok: true, result }, command)
    } finally {
      // Also runs when bind or the owner throws, or watchers would pile up on a page that stays
      // open.
      unwatch()
    }
  }

  const release = registrar.handle(ASSISTANT_CHANNELS.runAssistantProviderCanvasCommandV2, async (event, value) => {
    const command = orNull(() => cleanAssistantProviderCanvasCommandV2(value))
    if (!command) return failureOf('invalid')
    if (!isInstalled || isDisposed) return failureOf('unavailable')
    if (!isLive(event)) return failureOf('scope-mismatch')
    // Turns what bind, the owner or the cleaning throws into a failure, so the page gets an answer
    // and not a rejected request.
    return answer(event, command).catch((error: unknown) => failureOf(statusOf(error)))
  })
  return Object.freeze({
    dispose(): void {
      // Set before the handler is released: requests still under way see it in isCurrent and end
      // as scope-mismatch.
      isDisposed = true
      release()
    },
  })
}
