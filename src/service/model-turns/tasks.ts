/*
 * Keeps model tasks, their turns and the fences against creations in three tables of one store,
 * and gives the shapes of their rows. Rows are readonly: a change reads the stored row, lays the
 * new fields over it and puts the merged copy back with its revision raised by one. A task or turn
 * must therefore be added before it can be changed. Turns refer to their task by `taskId` alone,
 * so what belongs to a task is found by filtering, and pruning has to remove both together.
 */
import type {
  AdmittedMedia,
  CloseReason,
  Continuation,
  CreateTask,
  TaskState,
  TerminalEvent,
  TurnContextMetadata,
  TurnState,
} from '#shared/assistant/model/wire-records.ts'
import type { MicroPoints } from '../accounts/billing.ts'
import type { TaskFault } from '../http/route.ts'
import type { Store } from '../store.ts'
import type { ModelTerms } from './terms.ts'

// The rows of model tasks and their turns. Whatever a status tells changes only together with its revision.

export interface TaskRow {
  readonly id: string
  readonly accountId: string
  readonly create: CreateTask
  readonly terms: ModelTerms
  readonly state: TaskState
  readonly closeReason: CloseReason | null
  readonly expiresAt: number
  /**
   * Starts at 1 and rises by one with every `changeTask`, whichever field was changed, so it also
   * moves when no amount did.
   */
  readonly fundingRevision: number
  readonly fundingUpdatedAt: number
  readonly createdTurns: number
  readonly spent: MicroPoints
  readonly reserved: MicroPoints
  /** Rises whenever the answer about the task's media changes. */
  readonly mediaRevision: number
}

export interface TurnRow {
  readonly id: string
  readonly taskId: string
  readonly clientTurnId: string
  readonly requestDigest: string
  readonly turnIndex: number
  readonly state: TurnState
  readonly revision: number
  readonly cancelRequested: boolean
  readonly createdAt: number
  readonly media: readonly AdmittedMedia[]
  readonly reserve: MicroPoints
  readonly billingRowId: string
  /** Only under task protocol 5. */
  readonly contextProjection?: TurnContextMetadata
  readonly fault?: TaskFault
  /** The end, as the client receives it after the other events. */
  readonly terminal?: TerminalEvent
  readonly completedAt?: number
  readonly usage?: { readonly inputTokens: number; readonly outputTokens: number }
  /** Null when the turn was free. */
  readonly charged?: MicroPoints | null
}

/** A creation that was stopped under its client id, before or after it arrived. */
export interface Fence {
  readonly clientCancelId: string
  readonly taskId: string | null
}

export interface ModelTaskStore {
  readonly task: (id: string) => TaskRow | undefined
  readonly taskByClientId: (accountId: string, clientTaskId: string) => TaskRow | undefined
  readonly addTask: (task: Omit<TaskRow, 'fundingRevision' | 'fundingUpdatedAt' | 'mediaRevision'>) => TaskRow
  readonly changeTask: (id: string, changes: Partial<TaskRow>) => TaskRow
  readonly turn: (id: string) => TurnRow | undefined
  /** In the order of their start. */
  readonly turns: () => readonly TurnRow[]
  readonly turnsOf: (taskId: string) => readonly TurnRow[]
  readonly addTurn: (turn: TurnRow) => TurnRow
  readonly changeTurn: (id: string, changes: Partial<TurnRow>) => TurnRow
  readonly fence: (accountId: string, clientTaskId: string) => Fence | undefined
  readonly setFence: (accountId: string, clientTaskId: string, fence: Fence) => Fence
  /** Forgets what nobody can ask for any more; gives the ids of the forgotten turns. */
  readonly prune: (before: number) => readonly string[]
  readonly transaction: Store['transaction']
}

export const continuationOf = ({ state }: Pick<TaskRow, 'state'>): Continuation =>
  state === 'open' ? 'allowed' : 'task_closed'

/**
 * A queued turn counts as running already.
 */
export const isRunning = ({ state }: Pick<TurnRow, 'state'>): boolean => state === 'queued' || state === 'running'

export function createModelTaskStore(store: Store, now: () => number): ModelTaskStore {
  const tasks = store.table<TaskRow>('modelTasks')
  const turns = store.table<TurnRow>('modelTurns')
  const fences = store.table<Fence>('modelTaskFences')
  // The account comes first, so two accounts can use the same client task id without meeting each
  // other's fence.
  const keyOf = (accountId: string, clientTaskId: string) => `${accountId} ${clientTaskId}`
  // Reads the table afresh at each call and gives an empty list for a task without turns.
  const turnsOf = (taskId: string) => turns.rows().filter((turn) => turn.taskId === taskId)

  return Object.freeze<ModelTaskStore>({
    task: tasks.get,
    taskByClientId: (accountId, clientTaskId) =>
      tasks.rows().find((task) => task.accountId === accountId && task.create.clientTaskId === clientTaskId),
    addTask: (task) => tasks.put(task.id, { ...task, fundingRevision: 1, fundingUpdatedAt: now(), mediaRevision: 0 }),
    // The id must belong to a stored task: for an unknown one, reading `fundingRevision` throws
    // before anything is put.
    changeTask(id, changes) {
      const task = tasks.get(id)!
      // Revision and time stand after `changes`, so a caller cannot set them. A row at revision 3
      // that gets `{ createdTurns: 2 }` is stored at revision 4. `mediaRevision` is not raised
      // here; whoever changes the media passes its new value.
      return tasks.put(id, {
        ...task,
        ...changes,
        fundingRevision: task.fundingRevision + 1,
        fundingUpdatedAt: now(),
      })
    },
    turn: turns.get,
    turns: turns.rows,
    turnsOf,
    addTurn: (turn) => turns.put(turn.id, turn),
    // Works as `changeTask` does, but a turn's first revision is whatever `addTurn` was given, and
    // no time is noted.
    changeTurn(id, changes) {
      const turn = turns.get(id)!
      return turns.put(id, { ...turn, ...changes, revision: turn.revision + 1 })
    },
    fence: (accountId, clientTaskId) => fences.get(keyOf(accountId, clientTaskId)),
    setFence: (accountId, clientTaskId, fence) => fences.put(keyOf(accountId, clientTaskId), fence),
    // One transaction covers all expired tasks with their turns. A task that expires exactly at
    // `before` stays.
    prune: (before) =>
      store.transaction(() =>
        tasks
          .rows()
          .filter((task) => task.expiresAt < before)
          .flatMap((task) => {
            // The ids are taken before the removal, because `turnsOf` would find nothing
            // afterwards and the caller would not learn which turns are gone.
            const forgotten = turnsOf(task.id).map(({ id }) => id)
            for (const id of forgotten) turns.remove(id)
            tasks.remove(task.id)
            return forgotten
          }),
      ),
    transaction: store.transaction,
  })
}
