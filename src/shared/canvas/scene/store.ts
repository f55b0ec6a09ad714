/*
 * Keeps the current scene snapshot behind a frozen set of functions and routes every change to it
 * through transactions. A dispatched transaction is checked against the remembered ids and the
 * open gesture, applied to the current snapshot, recorded for undo when its receipt asks for it,
 * installed as the new snapshot and then announced to observers and subscribers. Undo and redo
 * replay the commands of a history entry and merge the outcome with the present scene instead of
 * bringing an old snapshot back. The functions share the snapshot, one optional gesture and the
 * set of applied ids, so recording must come before installing.
 */
import { orNull } from '#shared/kit/records.ts'
import { asList, isRecord } from '#shared/kit/values.ts'
import { describeTransactionActivity } from './activity.ts'
import { recordEdit, type RecordedEdit } from './history-step.ts'
import { joinEdits, type StepScenes } from './joined-edits.ts'
import { createSceneHistory, type HistoryDirection, type HistoryEntry, type HistoryProjection } from './history.ts'
import { createSceneSnapshot, SCENE_COLLECTIONS } from './snapshot.ts'
import { applySceneTransaction, isSceneTransaction, rejectTransaction } from './transaction.ts'
import type {
  CommittedResult,
  DeclinedResult,
  DispatchResult,
  GestureResult,
  SceneCommand,
  SceneSnapshot,
  SceneStore,
  SceneTransaction,
  TransactionActivity,
  TransactionReceipt,
} from './types.ts'

/** How many ids of saved transactions are remembered to recognise one that is sent again. */
const REMEMBERED_TRANSACTIONS = 4096

const DECLINE_REASONS = {
  busy: 'gesture-active',
  conflict: 'gesture-holds-ids',
  duplicate: 'transaction-already-applied',
} as const

/**
 * `before` can be older than the previous snapshot: when an edit joins a begun step, it is the
 * scene from before that step's first edit, so the pair covers the whole step.
 */
export interface RecordedChange {
  readonly before: SceneSnapshot
  readonly after: SceneSnapshot
  readonly changedIds: readonly string[]
}

export interface SceneStoreOptions {
  readonly historyLimit?: number
  readonly captureHistoryProjection?: (change: RecordedChange) => HistoryProjection | null
}

interface Gesture {
  readonly id: string
  readonly heldIds: ReadonlySet<string>
}

/**
 * Listeners sit in a set, so one function added twice is called once per notice, and the first
 * unsubscribe removes it.
 */
function createListeners<Arguments extends unknown[]>() {
  const listeners = new Set<(...values: Arguments) => void>()
  return {
    isEmpty: () => listeners.size === 0,
    add(listener: (...values: Arguments) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    notify(...values: Arguments) {
      // The loop runs over a copy, so a listener that subscribes or unsubscribes others during a
      // notice does not change who is called in this round.
      for (const listener of Array.from(listeners)) {
        try {
          listener(...values)
        } catch (error) {
          // The change is committed: its author must still get the receipt and save the draft.
          queueMicrotask(() => {
            throw error
          })
        }
      }
    },
  }
}

/** A step merges by field, so what its commands demanded of the scene at first must not hold it back. */
function withoutDemands({ validate: _validate, ...command }: SceneCommand): SceneCommand {
  return command
}

/**
 * Runs before the commands are checked one by one, so an element may be null and `changedIds` may
 * be no list. Transient commands pass, which lets previews move the held items; a geometry change
 * to `n1` that is to be saved counts when the gesture holds `n1`.
 */
function movesHeldItems({ commands }: SceneTransaction, { heldIds }: Gesture): boolean {
  return commands.some(
    (command) =>
      command?.persistence !== 'transient' &&
      command?.geometryChanged &&
      asList(command.changedIds).some((id) => heldIds.has(String(id))),
  )
}

export function createSceneStore(initial: SceneSnapshot, options: SceneStoreOptions = {}): SceneStore {
  const history = createSceneHistory({ limit: options.historyLimit })
  const recordedEdits = new WeakMap<HistoryEntry, RecordedEdit>()
  /** Before the first edit of a step and after the last one; scenes share what they have in common. */
  const stepScenes = new WeakMap<HistoryEntry, StepScenes>()
  const appliedIds = new Set<string>()
  const subscribers = createListeners<[]>()
  const observers = createListeners<[TransactionActivity]>()
  let snapshot = initial
  let gesture: Gesture | null = null

  function decline(
    status: DeclinedResult['status'],
    { transactionId, executionKey }: SceneTransaction,
  ): DeclinedResult {
    return Object.freeze({
      currentRevision: snapshot.sceneRevision,
      ...(executionKey !== undefined && { executionKey }),
      reason: DECLINE_REASONS[status],
      status,
      transactionId,
    })
  }

  // Only changes that must reach the draft are remembered, so a purely transient transaction may
  // reuse its id. A set iterates in insertion order, hence the 4097th id pushes out the oldest,
  // which is then no longer recognised as a duplicate.
  function install({ receipt, snapshot: next }: CommittedResult): void {
    snapshot = next
    if (!receipt.draftSyncRequired) return
    appliedIds.add(receipt.transactionId)
    if (appliedIds.size > REMEMBERED_TRANSACTIONS) appliedIds.delete(appliedIds.values().next().value!)
  }

  /** Listeners come last, when every state is settled, so they may dispatch themselves. */
  function announce(transaction: SceneTransaction, result: DispatchResult): DispatchResult {
    const activity = !observers.isEmpty() && isRecord(transaction) && describeTransactionActivity(transaction, result)
    if (activity) observers.notify(activity)
    if (result.status === 'committed') subscribers.notify()
    return result
  }

  function apply(transaction: SceneTransaction, heldBack: () => 'busy' | 'conflict' | null): DispatchResult {
    if (!isSceneTransaction(transaction)) return rejectTransaction(snapshot, transaction, 'invalid-transaction')
    // The id is looked up first, so a resent transaction gets "duplicate" even while a gesture is
    // open. `heldBack` is called late because it may read the transaction's fields, which have
    // their expected form only after the check above.
    const declined = appliedIds.has(transaction.transactionId) ? 'duplicate' : heldBack()
    if (declined) return decline(declined, transaction)
    const result = applySceneTransaction(snapshot, transaction)
    if (result.status !== 'committed') return result
    // `record` reads `snapshot` as the scene before the edit, so it must run before `install`
    // replaces it.
    if (result.receipt.historyEntryRequired) record(result)
    install(result)
    return result
  }

  /** Results are in no entry: one that came since the last edit would be undone with the whole step. */
  function findBegunStep(receipt: TransactionReceipt): HistoryEntry | null {
    const entry = history.findBegunStep(receipt)
    const last = entry && stepScenes.get(entry)?.after
    if (!last) return null
    const ids = [...entry.changedIds, ...receipt.changedIds]
    // Records are compared by identity. An id that a collection lacks in both scenes passes as
    // undefined on both sides. If another transaction replaced `n1` since the step's last edit,
    // the objects differ and the new edit gets an entry of its own.
    const isAsLeft = SCENE_COLLECTIONS.every(({ map }) =>
      ids.every((id) => last[map].get(id) === snapshot[map].get(id)),
    )
    return isAsLeft ? entry : null
  }

  function record({ receipt, snapshot: after }: CommittedResult): void {
    const begun = findBegunStep(receipt)
    const before = (begun && stepScenes.get(begun)?.before) ?? snapshot
    const edit = begun ? joinEdits(begun, receipt, { before, after }) : receipt
    const projection = options.captureHistoryProjection?.({ before, after, changedIds: edit.changedIds })
    if (!history.record(edit, projection, begun)) return
    // The history has just taken the edit, so the top undo entry is the one to annotate; `replay`
    // and `findBegunStep` read these maps later.
    const entry = history.peekUndo()!
    recordedEdits.set(entry, recordEdit(entry, after))
    if (entry.step !== undefined) stepScenes.set(entry, { before, after })
  }

  function holdBackBesideGesture(transaction: SceneTransaction): 'busy' | 'conflict' | null {
    if (!gesture) return null
    if (transaction.source === 'assistant') return 'busy'
    return movesHeldItems(transaction, gesture) ? 'conflict' : null
  }

  // The projection is committed and the history moves only after the merged scene has proved
  // valid; otherwise the projection is rolled back and the same entry stays next in line. An undo
  // is itself a forward edit: undoing at revision 5 gives a receipt for revision 6.
  function replay(direction: HistoryDirection, entry: HistoryEntry, transaction: SceneTransaction): DispatchResult {
    const applied = applySceneTransaction(snapshot, transaction)
    if (applied.status !== 'committed') return applied
    const merged = recordedEdits.get(entry)!.merge(direction, snapshot, applied.snapshot)
    const prepared = entry.projection?.prepare(direction, snapshot, merged)
    const next = orNull(() => createSceneSnapshot(prepared?.snapshot ?? merged, applied.snapshot))
    if (!next) {
      prepared?.rollback()
      return rejectTransaction(snapshot, transaction, 'command-failed', { detail: 'invalid-resulting-snapshot' })
    }
    prepared?.commit()
    if (direction === 'undo') history.commitUndo(entry.transactionId)
    else history.commitRedo(entry.transactionId)
    const result = Object.freeze({ ...applied, snapshot: next })
    install(result)
    return result
  }

  function step(direction: HistoryDirection, transactionId: string): DispatchResult {
    const entry = direction === 'undo' ? history.peekUndo() : history.peekRedo()
    // Without an entry the command list is empty, and the transaction serves only to describe the
    // refusal.
    const transaction: SceneTransaction = {
      transactionId,
      baseRevision: snapshot.sceneRevision,
      source: 'user',
      commands: ((direction === 'undo' ? entry?.inverseCommands : entry?.forwardCommands) ?? []).map(withoutDemands),
    }
    if (appliedIds.has(transactionId)) return decline('duplicate', transaction)
    if (gesture) return announce(transaction, rejectTransaction(snapshot, transaction, 'gesture-already-active'))
    if (!entry) return announce(transaction, rejectTransaction(snapshot, transaction, `nothing-to-${direction}`))
    return announce(transaction, replay(direction, entry, transaction))
  }

  const answerGesture = (result: GestureResult) => Object.freeze(result)

  return Object.freeze<SceneStore>({
    getSnapshot: () => snapshot,
    subscribe: subscribers.add,
    observeTransactions: observers.add,
    dispatchTransaction: (transaction) =>
      announce(
        transaction,
        apply(transaction, () => holdBackBesideGesture(transaction)),
      ),
    dispatchImmediate: (transaction) =>
      announce(
        transaction,
        apply(transaction, () => gesture && 'busy'),
      ),
    beginGesture({ gestureId, changedIds }) {
      if (gesture) return answerGesture({ status: 'rejected', gestureId, reason: 'gesture-already-active' })
      gesture = { id: gestureId, heldIds: new Set(changedIds) }
      return answerGesture({ status: 'started', gestureId })
    },
    commitGesture({ gestureId, transaction }) {
      if (gesture?.id !== gestureId) {
        return announce(transaction, rejectTransaction(snapshot, transaction, 'gesture-not-active'))
      }
      // The gesture does not hold back its own transaction, though a repeated id is still
      // declined. The gesture ends before the announcement, so listeners can dispatch at once; any
      // outcome but a commit leaves it open.
      const result = apply(transaction, () => null)
      if (result.status === 'committed') gesture = null
      return announce(transaction, result)
    },
    cancelGesture(gestureId) {
      if (gesture?.id !== gestureId)
        return answerGesture({ status: 'rejected', gestureId, reason: 'gesture-not-active' })
      gesture = null
      // Results that were turned away as "busy" wait for this notice.
      subscribers.notify()
      return answerGesture({ status: 'canceled', gestureId })
    },
    hasActiveGesture: () => gesture !== null,
    canUndo: history.canUndo,
    canRedo: history.canRedo,
    getHistorySnapshot: history.getSnapshot,
    undo: ({ transactionId }) => step('undo', transactionId),
    redo: ({ transactionId }) => step('redo', transactionId),
  })
}
