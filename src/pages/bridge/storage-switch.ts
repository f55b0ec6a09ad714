/*
 * Runs the handshake by which a page changes its storage grant, and keeps that grant out of the
 * page's sight. An activation puts the new grant into the shared secrets and remembers the old one
 * as a pending switch. That switch is then committed, finalized with a receipt, or rolled back; a
 * finalize that yields a completion id must be followed by a completion with the same receipt. A
 * step that does not match the pending state is refused here, without a request.
 */
import {
  receiptIdentity,
  type CANVAS_STORAGE_CHANNELS,
  type CanvasStorageMethods,
} from '#shared/bridge/canvas-storage.ts'
import type { BridgeMethods } from '#shared/bridge/channel.ts'
import type { BridgeSecrets } from './channel-methods.ts'

export type StorageRequests = BridgeMethods<typeof CANVAS_STORAGE_CHANNELS>
type SwitchMethods = Omit<CanvasStorageMethods, 'registerDroppedMaterialSource'>

interface PendingSwitch {
  readonly switchId: string
  readonly previousGrantId: string
  readonly previousEpoch: number
}

const refusal = (status: string, error: string) => ({ ok: false, status, error }) as const
/**
 * Covers an answer whose epoch is missing or no whole number, although the type promises a number.
 */
const epochOr = (epoch: number, fallback: number): number => (Number.isSafeInteger(epoch) ? epoch : fallback)

/** The steps by which a page moves to another canvas's storage. They keep `secrets` on the current grant. */
export function storageSwitchMethods(main: StorageRequests, secrets: BridgeSecrets): SwitchMethods {
  let pendingSwitch: PendingSwitch | null = null
  let pendingCompletion: { readonly completionId: string; readonly identity: string } | null = null

  const pendingWith = (switchId: string) => (pendingSwitch?.switchId === switchId ? pendingSwitch : null)

  return {
    async activateCanvasStorageContext(request) {
      pendingCompletion = null
      // Read before the request goes out, since these are the values a rollback returns to when
      // its answer names none.
      const { grantId: previousGrantId, epoch: previousEpoch } = secrets
      const answer = await main.activate(request)
      if (answer.ok && typeof answer.grantId === 'string' && typeof answer.switchId === 'string') {
        // Changed in place, because the channel methods hold this same object and read it at their
        // next call.
        Object.assign(secrets, { grantId: answer.grantId, epoch: epochOr(answer.epoch, 0) })
        pendingSwitch = { switchId: answer.switchId, previousGrantId, previousEpoch }
        return { ok: true, status: answer.status, switchId: answer.switchId }
      }
      // The grant is left alone: an activation that overlapped this one may have moved it on meanwhile.
      return refusal(answer.status || 'not-project-scope', (!answer.ok && answer.error) || '画布存储上下文无法确认。')
    },

    async commitCanvasStorageContext(switchId) {
      if (!pendingWith(switchId)) return refusal('not-project-scope', '画布存储切换确认已经失效。')
      const answer = await main.commit({ switchId })
      // A failed answer leaves the switch pending, so the page can still repeat the step or roll
      // back.
      if (!answer.ok) return answer
      pendingSwitch = null
      return withoutGrant(answer)
    },

    async finalizeManagedCanvasSwitch(switchId, receipt) {
      if (!pendingWith(switchId)) return refusal('recovery-required', '画布事务切换确认已经失效。')
      const answer = await main.finalize({ receipt, switchId })
      if (!answer.ok) return answer
      // Only a completion id ends the switch here. Without one the switch stays pending and can
      // still be rolled back.
      if (typeof answer.completionId === 'string') {
        pendingCompletion = { completionId: answer.completionId, identity: receiptIdentity(receipt) }
        pendingSwitch = null
      }
      return withoutGrant(answer)
    },

    async completeManagedCanvasSwitch(receipt) {
      // With no completion pending the left side is undefined, so this also refuses a second
      // completion with the same receipt.
      if (pendingCompletion?.identity !== receiptIdentity(receipt)) {
        return refusal('recovery-required', '画布渲染确认凭据已经失效。')
      }
      const { completionId } = pendingCompletion
      const answer = await main.complete({ completionId, receipt, rootGrantId: secrets.grantId })
      // After a failure the completion id is kept, and the same receipt may be tried again.
      if (answer.ok) pendingCompletion = null
      return answer
    },

    async rollbackCanvasStorageContext(switchId) {
      const pending = pendingWith(switchId)
      if (!pending) return refusal('not-project-scope', '画布存储切换回滚已经失效。')
      const answer = await main.rollback({ switchId })
      if (!answer.ok) return answer
      // The main process has the last word on the grant. After a switch from 'first' to 'second',
      // an answer without a grant brings back 'first'.
      secrets.grantId = typeof answer.grantId === 'string' ? answer.grantId : pending.previousGrantId
      secrets.epoch = epochOr(answer.epoch, pending.previousEpoch)
      pendingSwitch = null
      pendingCompletion = null
      return withoutGrant(answer)
    },
  }
}

/**
 * Drops the grant and the epoch and passes on the rest, so an answer can go to the page without
 * them.
 */
function withoutGrant<Answer extends { grantId: string; epoch: number }>(answer: Answer) {
  const { grantId, epoch, ...shown } = answer
  return shown
}
