/*
 * Answers a page's requests to change its canvas, letting the authority change the grants and the
 * ports follow. Activation, commit and rollback are single steps whose errors become plain
 * answers. Finalizing a new canvas verifies the switch, waits for the storage's acknowledgement,
 * commits and leaves a completion record for that page. Completing needs that record, and removes
 * it once the personal storage has accepted the receipt.
 */
import { randomUUID } from 'node:crypto'
import { type CanvasTransactionReceipt, type CompletionAnswer, receiptIdentity } from '#shared/bridge/canvas-storage.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageAuthority } from './grants/authority.ts'
import type { Acknowledgement, Ports } from './ports.ts'
import type { Sender, SenderEvent } from './types.ts'

/** A personal canvas whose storage is committed, and which the page has yet to show. */
interface PendingCompletion {
  readonly completionId: string
  readonly grantId: string
  readonly receiptIdentity: string
}

const recoveryRequired = (error: string) => ({ ok: false, status: 'recovery-required', error }) as const

/**
 * Makes a throw inside the step an ordinary answer, using the fallback where the error has no
 * message to offer. In the steps below the authority is called first, so its refusal never reaches
 * navigation.
 */
function answered<const Fields extends object>(fallback: string, step: () => Fields) {
  try {
    return { ok: true, ...step() } as const
  } catch (error) {
    return { ok: false, status: 'not-project-scope', error: errorMessage(error, fallback) } as const
  }
}

function readReceipt(value: unknown): CanvasTransactionReceipt {
  // Only these fields are taken from the page's value, each as text; anything else it sent is left
  // behind.
  const { transactionId, canvasId, primaryDigest } = asRecord(value)
  return { transactionId: asText(transactionId), canvasId: asText(canvasId), primaryDigest: asText(primaryDigest) }
}

/** A page's change of canvas: activate, then commit, roll back, or (for a new canvas) finalize and complete. */
export function createCanvasSwitches(authority: CanvasStorageAuthority, ports: Ports) {
  // Holds at most one record for each page, so a later finalize replaces an earlier one. The weak
  // key lets the record go with its sender.
  const completions = new WeakMap<Sender, PendingCompletion>()

  function activate(sender: Sender, request: UnknownRecord) {
    return answered('画布存储上下文无法确认。', () => {
      const { grantId, epoch, switchId } = authority.activateIssued(sender, request)
      ports.navigation?.activated(sender, asText(request.activationId), switchId)
      return { status: 'activated', grantId, epoch, switchId } as const
    })
  }

  function commit(sender: Sender, switchId: string) {
    return answered('画布存储上下文无法提交。', () => {
      const committed = authority.commitActivation(sender, switchId)
      ports.navigation?.settled(sender, switchId)
      return { status: 'committed', ...committed } as const
    })
  }

  function rollback(sender: Sender, switchId: string) {
    return answered('画布存储上下文无法回滚。', () => {
      const outcome = authority.rollbackActivation(sender, switchId)
      ports.navigation?.restored(sender, switchId)
      // The authority decides whether an earlier grant came back; without one, the page is told
      // that its grant is revoked.
      return { status: outcome.restored ? 'restored' : 'revoked', ...outcome } as const
    })
  }

  /** Commits only the very switch that was verified before the acknowledgement; a refusal leaves it pending. */
  async function commitAcknowledged(
    sender: Sender,
    switchId: string,
    acknowledge: () => Acknowledgement | Promise<Acknowledgement>,
  ) {
    // Prepared before the wait, because other requests of the page may run during it. The commit
    // then takes this prepared value instead of looking the switch up again by its id.
    const prepared = authority.prepareActivationCommit(sender, switchId)
    const acknowledgement = await acknowledge()
    // The refusal is handed on unchanged, and navigation isn't told that the switch has settled.
    if (acknowledgement.ok !== true) return acknowledgement
    const committed = authority.commitPreparedActivation(sender, prepared)
    ports.navigation?.settled(sender, switchId)
    return { ok: true, ...committed } as const
  }

  async function finalize(sender: Sender, request: UnknownRecord) {
    const receipt = readReceipt(request.receipt)
    try {
      const acknowledge = () => ports.personal.prepareTransactionAcknowledgement(receipt)
      const outcome = await commitAcknowledged(sender, asText(request.switchId), acknowledge)
      if (!outcome.ok) return outcome
      const completionId = randomUUID()
      // Recorded only after the commit, and tied to the committed grant and this receipt, so the
      // id alone isn't enough to complete.
      completions.set(sender, { completionId, grantId: outcome.grantId, receiptIdentity: receiptIdentity(receipt) })
      return { ...outcome, status: 'storage-committed-awaiting-renderer', completionId } as const
    } catch {
      // Any throw on the way ends here, including one after the acknowledgement, so the page gets
      // a fixed sentence and no detail of the cause.
      return recoveryRequired('画布事务与存储切换尚未完成，请重试。')
    }
  }

  function assertCompletable(sender: Sender, request: UnknownRecord, receipt: CanvasTransactionReceipt): void {
    const pending = completions.get(sender)
    // Id, receipt and grant must all belong to the same finalize. With no record, for example
    // after a completed one, the request is refused.
    const isPendingOne =
      pending !== undefined &&
      pending.completionId === request.completionId &&
      pending.receiptIdentity === receiptIdentity(receipt) &&
      pending.grantId === request.rootGrantId
    if (!isPendingOne) throw new Error('画布渲染确认凭据无效。')
    // The record shows only what was committed earlier. The grant is resolved again because it
    // must still stand for a personal canvas with the receipt's id and digest.
    const { storageKind, canvasId, primaryDigest } = authority.resolve(sender, request.rootGrantId, { touch: false })
    if (storageKind !== 'personal' || canvasId !== receipt.canvasId || primaryDigest !== receipt.primaryDigest) {
      throw new Error('画布渲染确认与当前存储授权身份不匹配。')
    }
  }

  async function complete(sender: Sender, request: UnknownRecord): Promise<CompletionAnswer> {
    const receipt = readReceipt(request.receipt)
    try {
      assertCompletable(sender, request, receipt)
      const answer = await ports.personal.completeTransactionAcknowledgement(receipt)
      // Looked up again after the wait: a newer finalize may have stored its own record, which
      // this answer must not delete. A refusal keeps the record, so the page can retry with the
      // same id.
      if (answer.ok && completions.get(sender)?.completionId === request.completionId) completions.delete(sender)
      return answer
    } catch {
      return recoveryRequired('画布渲染确认仍需重试。')
    }
  }

  /** For a canvas that was copied between personal storage and a project. */
  async function finalizeExternalCanvasSwitch(
    { sender }: SenderEvent,
    switchId: string,
    acknowledge: () => Acknowledgement | Promise<Acknowledgement>,
  ) {
    try {
      const outcome = await commitAcknowledged(sender, switchId, acknowledge)
      // There is no completion id here: the switch is finished once acknowledged and committed,
      // with no later step for the page.
      return outcome.ok ? ({ ...outcome, status: 'acknowledged-and-committed' } as const) : outcome
    } catch (error) {
      // Unlike finalize, this passes the error's own message on where it has one.
      return recoveryRequired(errorMessage(error, '画布复制与存储切换无法原子确认。'))
    }
  }

  return Object.freeze({ activate, commit, rollback, finalize, complete, finalizeExternalCanvasSwitch })
}
