/*
 * Carries an open create from registration to its removal, on the strength of the receipt that a
 * page sends. Preparing moves a registered record to the storage phase; completing moves it to the
 * rendered phase and then removes its records. Both find the ledger by the receipt's transaction
 * id and pass a create through the same validation, which also finishes a step whose anchor and
 * ledger differ. Primary recoveries go to their own pair of functions. Preparing has to come
 * first, because completing rejects a record that is still only registered.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { asRecord, asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import { type Answer, busy, demand, orRecoveryRequired, refusal } from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import {
  anchorHolds,
  getRootAnchorPath,
  namesPath,
  readRootAnchor,
  readUniqueCanonicalLedger,
  removeTransactionRecords,
  writeRootAnchor,
} from '../journal/ledger.ts'
import {
  CREATE_KIND,
  type ManagedCanvasLedgerRecord,
  MUTATION_KINDS,
  PRIMARY_RECOVERY_KIND,
  targetCanvasId,
} from '../journal/record-shapes.ts'
import { assertCopyChildLinked } from '../recovery/copy-links.ts'
import { mutatedRoot, repairPersonalMutationLedger } from '../recovery/mutation-repair.ts'
import { completeAcknowledge, prepareAcknowledge } from '../recovery/primary-acknowledgement.ts'
import { type PersonalStore, withRootLease } from '../store.ts'
import { getCanvas } from './canvas-roots.ts'
import { expectedCreateAnchor, TRANSACTION_UNKNOWN, writeCreateLedger } from './registration.ts'

// A created canvas is finished once a page has taken it over: first its storage, then its drawing. No lease is
// needed, because nothing else may write to a root while its create is open.

const REGISTERED = 'main-registered'
const AUTHORIZED = 'storage-commit-authorized'
const RENDERED = 'renderer-committed'

export type CompletionAnswer = Answer<'acknowledged' | 'already-acknowledged'>

interface VerifiedCreate {
  readonly record: ManagedCanvasLedgerRecord
  readonly canvas: ManagedCanvasRecord
}

/**
 * A create in an earlier phase, such as "prepared", answers false, so validation rejects it.
 */
export const awaitsPage = ({ kind, phase }: ManagedCanvasLedgerRecord): boolean =>
  kind === CREATE_KIND && isOneOf(phase, [REGISTERED, AUTHORIZED, RENDERED])

/**
 * `phase` and `updatedAt` stand after both spreads, so that no value from the expected anchor or
 * the canvas can override them.
 */
function writeCreateAnchor(store: PersonalStore, { record, canvas }: VerifiedCreate, phase: string): void {
  const { workflowFileName, title, updatedAt: workflowUpdatedAt } = canvas
  const shown = { workflowFileName, title, workflowUpdatedAt }
  writeRootAnchor(canvas.rootPath, { ...expectedCreateAnchor(record, canvas), ...shown, phase, updatedAt: store.now() })
}

/** Also completes a step of which only one side was written. */
function validateCreate(store: PersonalStore, receipt: unknown, record: ManagedCanvasLedgerRecord): VerifiedCreate {
  demand(awaitsPage(record), '画布事务阶段无法确认。')
  const canvas = getCanvas(store, targetCanvasId(record))
  const { canvasId, primaryDigest } = asRecord(receipt)
  // The receipt must name the digest that the canvas has now. One that was issued for an earlier
  // content is refused, as is any receipt when the canvas cannot be read.
  demand(canvas && canvas.canvasId === canvasId && canvas.primaryDigest === primaryDigest, '渲染进程确认身份不匹配。')
  assertCopyChildLinked(store, record, canvas)
  const anchorPath = getRootAnchorPath(canvas.rootPath, record.transactionId)
  demand(namesPath(record.anchorPath, anchorPath), '画布事务锚点不匹配。')
  if (!isPresent(anchorPath)) {
    // A missing anchor is accepted only at the rendered phase, where nothing is left but to remove
    // the records.
    demand(record.phase === RENDERED, '画布事务锚点缺失。')
    return { record, canvas }
  }

  const anchor = readRootAnchor(anchorPath)
  // A registered ledger accepts an anchor at registered, authorized or "prepared"; an authorized
  // ledger only one at authorized; a rendered ledger one at rendered or authorized. The order of
  // writes in both steps depends on these pairs.
  const phases = [record.phase, AUTHORIZED, ...(record.phase === REGISTERED ? ['prepared'] : [])]
  const isOwn = anchorHolds(anchor, expectedCreateAnchor(record, canvas))
  demand(isOwn && isOneOf(anchor.phase, phases), '画布事务锚点内容不匹配。')
  // Preparing stopped between its two writes: the anchor is ahead, so the ledger follows.
  if (anchor.phase === AUTHORIZED && record.phase === REGISTERED) {
    return { record: writeCreateLedger(store, record, canvas, AUTHORIZED), canvas }
  }
  // Here the ledger is ahead, because completing writes it first, and the anchor follows.
  if (anchor.phase === AUTHORIZED && record.phase === RENDERED) writeCreateAnchor(store, { record, canvas }, RENDERED)
  return { record, canvas }
}

const transactionOf = (receipt: unknown) => asText(asRecord(receipt).transactionId)

export function prepareTransactionAcknowledgement(store: PersonalStore, receipt: unknown): Answer<typeof AUTHORIZED> {
  const transactionId = transactionOf(receipt)
  return orRecoveryRequired('画布存储确认失败。', transactionId, (): Answer<typeof AUTHORIZED> => {
    const record = readUniqueCanonicalLedger(store.userDataPath, transactionId)
    demand(record, TRANSACTION_UNKNOWN)
    if (record.kind === PRIMARY_RECOVERY_KIND) return prepareAcknowledge(store, receipt, record)
    const verified = validateCreate(store, receipt, record)
    if (verified.record.phase === REGISTERED) {
      // The anchor goes first. An authorized anchor beside a registered ledger can be completed
      // later, whereas an authorized ledger beside a "prepared" anchor would be refused by
      // validation.
      writeCreateAnchor(store, verified, AUTHORIZED)
      writeCreateLedger(store, verified.record, verified.canvas, AUTHORIZED)
    }
    // A record that was already authorized or rendered gets this answer too, so repeating the
    // request moves nothing back.
    return { ok: true, status: AUTHORIZED }
  })
}

export function completeTransactionAcknowledgement(store: PersonalStore, receipt: unknown): CompletionAnswer {
  const transactionId = transactionOf(receipt)
  return orRecoveryRequired('画布渲染确认失败。', transactionId, (): CompletionAnswer => {
    const found = readUniqueCanonicalLedger(store.userDataPath, transactionId)
    // Completing removes the ledger, so a repeated request finds none and still succeeds.
    // Preparing treats the same finding as an error.
    if (!found) return { ok: true, status: 'already-acknowledged' }
    if (found.kind === PRIMARY_RECOVERY_KIND) return completeAcknowledge(store, receipt, found)
    const { record, canvas } = validateCreate(store, receipt, found)
    demand(record.phase !== REGISTERED, '画布事务尚未收到存储提交授权。')
    // Validating once more brings the anchor up to the central record.
    if (record.phase === AUTHORIZED) validateCreate(store, receipt, writeCreateLedger(store, record, canvas, RENDERED))
    removeTransactionRecords(store.userDataPath, canvas.rootPath, transactionId)
    return { ok: true, status: 'acknowledged' }
  })
}

/** Both steps at once. The record of any other kind is evidence of open work, and no acknowledgement discards it. */
export function acknowledge(store: PersonalStore, receipt: unknown, record: ManagedCanvasLedgerRecord) {
  const { transactionId, kind } = record
  // A mutation is settled by repairing its ledger under the lease of the root it changed. The
  // receipt plays no part in this.
  if (isOneOf(kind, MUTATION_KINDS)) {
    return orRecoveryRequired('画布事务证据无效。', transactionId, () =>
      withRootLease(mutatedRoot(store, record), 'managed-canvas-recovery', busy(transactionId), () => {
        repairPersonalMutationLedger(store, record)
        return { ok: true, status: 'acknowledged' } as const
      }),
    )
  }
  if (!isRecord(receipt) || !isOneOf(kind, [CREATE_KIND, PRIMARY_RECOVERY_KIND])) {
    return refusal('recovery-required', '画布事务阶段无法确认。', transactionId)
  }
  const prepared = prepareTransactionAcknowledgement(store, receipt)
  return prepared.ok ? completeTransactionAcknowledgement(store, receipt) : prepared
}

/** For a record that `awaitsPage`: it ends at phase "recovered" when the page had already committed. */
export function recoverAcknowledgement(store: PersonalStore, found: ManagedCanvasLedgerRecord) {
  const canvas = getCanvas(store, targetCanvasId(found))
  demand(canvas, '画布最终登记无法复读。')
  // The canvas stands in for the receipt and is compared with a second reading of itself. The
  // checks on copy link, anchor and phase apply as usual.
  const { record } = validateCreate(store, canvas, found)
  // A create that no page has finished stays open, though validation may have moved its ledger
  // forward.
  if (record.phase !== RENDERED) return record
  removeTransactionRecords(store.userDataPath, canvas.rootPath, record.transactionId)
  return { ...record, phase: 'recovered' }
}
