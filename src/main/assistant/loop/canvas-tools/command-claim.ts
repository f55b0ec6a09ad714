/*
 * Answers a page that asks whether it may write for a command it was sent. The command is looked
 * up by request id, compared with the asking sender and frame, and its source is verified in the
 * mode it was sent in. Refusals and errors alike come back as ok: false, so the page learns no
 * reason.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { cleanMainCanvasClaim } from '#shared/assistant/formats/main-canvas-wire.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasActor, CommandMode, PendingCommand } from './broker.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'

export interface CommandClaimNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly findPending: (requestId: string) => PendingCommand | undefined
  readonly current: (actor: CanvasActor) => boolean
  /** Rejects once the source is no longer valid in that mode. */
  readonly verifySource: (source: ToolSource, mode: CommandMode) => Promise<unknown>
}

/** The last word before a page writes: only for a command that is still wanted, and only once. */
export function registerCanvasCommandClaim(needs: CommandClaimNeeds): { readonly dispose: Release } {
  const { registrar, findPending, current, verifySource } = needs
  let isDisposed = false

  const release = registrar.handle(
    ASSISTANT_CHANNELS.claimAssistantMainCanvasRequest,
    async ({ sender, frame }, value) => {
      try {
        const { requestId, sourceDigest, verifyOnly = false } = cleanMainCanvasClaim(value)
        const command = findPending(requestId)
        // Claimed and verifyOnly have to agree: false and false is a first claim, true and true
        // confirms an earlier one.
        const isAllowed = () =>
          !isDisposed &&
          command !== undefined &&
          findPending(requestId) === command &&
          command.committedWrite &&
          command.claimed === verifyOnly &&
          !command.clientAborted &&
          command.source.sourceDigest === sourceDigest &&
          command.actor.sender === sender &&
          command.actor.frame === frame &&
          sender.mainFrame() === frame &&
          current(command.actor)
        if (!command || !isAllowed()) return { ok: false }
        await verifySource(command.source, command.mode)
        // Checked again because the wait leaves room for an abort, an answer or a rival claim.
        // Nothing is awaited before the mark is set, so of two claims that passed the first check,
        // one wins.
        if (!isAllowed()) return { ok: false }
        command.claimed = true
        return { ok: true }
      } catch {
        return { ok: false }
      }
    },
  )
  return Object.freeze({
    dispose() {
      // Set as well as releasing the handler, so a claim still waiting for its source is refused.
      isDisposed = true
      release()
    },
  })
}
