/*
 * Turns a snapshot and a transaction into either a committed result, with a new snapshot and a
 * receipt, or a rejection that names the reason. After the envelope and the base revision are
 * checked, the commands run in order, each on the scene that the ones before it left, and undoable
 * ones also yield an inverse. The first failure ends the run and the working scene is dropped.
 * Nothing is stored here; installing the result is up to the caller.
 */
import { orNull } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, isRecord, trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { checkSceneCommand, validateSceneCommand } from './commands.ts'
import { createSceneSnapshot } from './snapshot.ts'
import type {
  CommittedResult,
  RejectedResult,
  RejectionReason,
  SceneCommand,
  SceneSnapshot,
  SceneTransaction,
  TransactionReceipt,
} from './types.ts'

/**
 * Checks the envelope only: the elements of `commands` may still be anything, and an empty list
 * passes. Revision 0 is valid, and `executionKey` may be left out but not blank.
 */
export function isSceneTransaction(value: unknown): value is SceneTransaction {
  return (
    isRecord(value) &&
    trimmedText(value.transactionId) !== '' &&
    Number.isSafeInteger(value.baseRevision) &&
    Number(value.baseRevision) >= 0 &&
    isOneOf(value.source, ['user', 'assistant', 'system']) &&
    Array.isArray(value.commands) &&
    (value.executionKey === undefined || trimmedText(value.executionKey) !== '')
  )
}

interface Fault {
  readonly commandId?: string
  readonly detail?: string
}

export function rejectTransaction(
  snapshot: SceneSnapshot,
  transaction: unknown,
  reason: RejectionReason,
  { commandId, detail }: Fault = {},
): RejectedResult {
  // The input may be what the guard above turned down, so its fields are read defensively. A base
  // revision that is no safe integer is reported as -1, which no valid transaction can carry.
  const { baseRevision, transactionId } = asRecord(transaction)
  return Object.freeze(
    withoutAbsent<RejectedResult>({
      baseRevision: Number.isSafeInteger(baseRevision) ? Number(baseRevision) : -1,
      commandId,
      currentRevision: snapshot.sceneRevision,
      detail,
      reason,
      status: 'rejected',
      transactionId: asText(transactionId, 'invalid-transaction'),
    }),
  )
}

/**
 * The two forms are told apart by the presence of `reason`, so a successful outcome must not carry
 * that key.
 */
type CommandOutcome =
  | { readonly snapshot: SceneSnapshot; readonly inverse?: SceneCommand }
  | { readonly reason: RejectionReason; readonly detail?: string }

function runCommand(before: SceneSnapshot, transaction: SceneTransaction, commandIndex: number): CommandOutcome {
  const { commands, source, transactionId } = transaction
  const command = commands[commandIndex]!
  const check = checkSceneCommand(command)
  if (!check.valid) return { reason: 'invalid-command', detail: check.reason }
  const validation = validateSceneCommand(command, before)
  if (!validation.valid) return { reason: 'command-rejected', detail: validation.reason }
  const snapshot = orNull(() => command.apply(before, { commandIndex, source, transactionId }))
  if (!snapshot || !isRecord(snapshot)) return { reason: 'command-failed' }
  // Only "persistent-user" commands need an inverse. For them a missing or unusable one rejects
  // the whole transaction, since the edit could not be undone.
  if (command.persistence !== 'persistent-user') return { snapshot }
  const inverse = orNull(() => command.invert?.(before, snapshot))
  const usable = checkSceneCommand(inverse).valid && inverse?.persistence === 'persistent-user'
  return usable ? { snapshot, inverse } : { reason: 'inverse-command-failed' }
}

function createReceipt(transaction: SceneTransaction, inverseCommands: SceneCommand[]): TransactionReceipt {
  const { baseRevision, commands, executionKey, source, step, transactionId } = transaction
  // One transaction raises the scene revision by one at most: from 7, three saved commands give 8,
  // while transient ones alone leave it at 7.
  const draftSyncRequired = commands.some((command) => command.persistence !== 'transient')
  return Object.freeze({
    baseRevision,
    changedIds: Object.freeze(unique(commands.flatMap((command) => command.changedIds))),
    commands: Object.freeze([...commands]),
    contentChanged: commands.some((command) => command.contentChanged),
    draftSyncRequired,
    ...(executionKey !== undefined && { executionKey }),
    geometryChanged: commands.some((command) => command.geometryChanged),
    historyEntryRequired: inverseCommands.length > 0,
    inverseCommands: Object.freeze(inverseCommands),
    nextRevision: baseRevision + Number(draftSyncRequired),
    persistenceClasses: Object.freeze(unique(commands.map((command) => command.persistence))),
    selectionChanged: commands.some((command) => command.selectionChanged),
    source,
    ...(step !== undefined && { step }),
    transactionId,
  })
}

/** Applies all commands or none, and never throws for a bad transaction or command. */
export function applySceneTransaction(
  snapshot: SceneSnapshot,
  transaction: SceneTransaction,
): CommittedResult | RejectedResult {
  const reject = (reason: RejectionReason, fault?: Fault) => rejectTransaction(snapshot, transaction, reason, fault)
  if (!isSceneTransaction(transaction)) return reject('invalid-transaction')
  if (transaction.commands.length === 0) return reject('empty-transaction')
  if (transaction.baseRevision !== snapshot.sceneRevision) return reject('stale-base-revision')

  let working = snapshot
  const inverseCommands: SceneCommand[] = []
  for (const [index, command] of transaction.commands.entries()) {
    const outcome = runCommand(working, transaction, index)
    if ('reason' in outcome) {
      return reject(outcome.reason, { commandId: asText(asRecord(command).id) || undefined, detail: outcome.detail })
    }
    working = outcome.snapshot
    // Each inverse is put in front, so commands A, B, C are undone as C, B, A; a later command may
    // build on what an earlier one made.
    if (outcome.inverse) inverseCommands.unshift(outcome.inverse)
  }

  const receipt = createReceipt(transaction, inverseCommands)
  // These replace whatever revisions the commands left in `working`. Content and geometry are
  // counted by their own flags, so a transient command that changes geometry raises that revision
  // while the scene revision stays.
  const revisions = {
    sceneRevision: receipt.nextRevision,
    contentRevision: snapshot.contentRevision + Number(receipt.contentChanged),
    geometryRevision: snapshot.geometryRevision + Number(receipt.geometryChanged),
  }
  const next = orNull(() => createSceneSnapshot({ ...working, ...revisions }, snapshot))
  if (!next) return reject('command-failed', { detail: 'invalid-resulting-snapshot' })
  return Object.freeze({ receipt, snapshot: next, status: 'committed', transactionId: transaction.transactionId })
}
