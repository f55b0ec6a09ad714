/*
 * Gives the model port its access to the stored run: the session, the turns, the journal and the
 * run itself. Store calls go through `owned`, which holds the run's storage for one operation and
 * then lets it go. Session events are queued, turned into canonical text and appended against an
 * expected version. The session as the last append left it is kept, which saves a read before the
 * next one.
 */
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import type { CompletedTurn } from '#shared/assistant/model/wire-records.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { JournalMethods, ModelSessionMethods, TurnRecordMethods } from '../../records/harness/run-methods.ts'
import type { HarnessJournalSnapshot } from '../../records/journal/types.ts'
import type {
  HarnessModelSession,
  HarnessModelTurnRequest,
  ModelSessionEvent,
  ModelTurnRecord,
  ModelTurnRecords,
  TerminalEvidence,
} from '../../records/model/types.ts'
import type { AssistantRun, CallerEventKind, RuntimeEvent } from '../../records/runs/types.ts'
import type { CoreRunStore } from '../../store/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'

// Every store access of the model port: one write at a time, each inside the run's storage and none across a request.

export type PortRunStore = ModelSessionMethods &
  TurnRecordMethods &
  Pick<JournalMethods, 'readHarnessJournal'> &
  Pick<CoreRunStore, 'getRun' | 'appendEvent'>

export interface PortStore<Store extends PortRunStore = PortRunStore> {
  readonly captureRunStorageOwner: (scope: RunScope) => RunStorageOwner
  readonly runStore: Store
}

export interface PortStateOptions<Store extends PortRunStore = PortRunStore> {
  readonly scope: RunScope
  readonly runtimeStore: PortStore<Store>
  readonly clock: () => number
}

/** `duplicate`: the very same event stood there already. */
export interface WrittenSession {
  readonly session: HarnessModelSession
  readonly duplicate: boolean
}

export interface ModelPortState<Store extends PortRunStore = PortRunStore> extends PortStateOptions<Store> {
  readonly owned: <Result>(operation: () => Promise<Result>) => Promise<Result>
  readonly session: () => Promise<HarnessModelSession>
  readonly records: () => Promise<ModelTurnRecords>
  readonly turn: (localTurnId: string) => Promise<ModelTurnRecord | null>
  readonly run: () => Promise<AssistantRun | null>
  readonly journal: () => Promise<HarnessJournalSnapshot>
  /** Refuses unless the run may still begin work. */
  readonly active: (signal?: AbortSignal) => Promise<AssistantRun>
  readonly write: (event: ModelSessionEvent) => Promise<WrittenSession>
  readonly saveRequest: (request: HarnessModelTurnRequest) => Promise<ModelTurnRecord>
  readonly saveResult: (
    localTurnId: string,
    status: TerminalEvidence,
    result: CompletedTurn,
  ) => Promise<ModelTurnRecord>
  /** Tells the run's readers about a confirmation. A repeated event changes nothing. */
  readonly publish: (event: PublishedEvent) => Promise<void>
  readonly assertInput: (input: { readonly taskId: string; readonly turnId: string }) => void
  /** The same for every attempt to cancel or close the run's task. */
  readonly controlId: (kind: 'cancel' | 'close', runDigest: string) => string
}

export interface PublishedEvent extends Pick<RuntimeEvent, 'at' | 'actionIntent' | 'evidenceDigest'> {
  /**
   * Narrowed to the confirmation kinds, so other run events cannot be published this way.
   */
  readonly kind: Extract<CallerEventKind, `confirmation-${string}`>
  readonly confirmationId: string
  /**
   * Has to throw: `publish` calls it in place of appending when the run is missing, stopping or
   * ended.
   */
  readonly refuse: () => never
}

export function failPort(reason: string, cause?: unknown): never {
  // The code serves both as message and as `code`: `failPort('INACTIVE')` throws
  // `HARNESS_MODEL_PORT_INACTIVE`.
  const code = `HARNESS_MODEL_PORT_${reason}`
  throw Object.assign(new Error(code, cause === undefined ? undefined : { cause }), { code })
}

/**
 * A null run, one of another protocol, and one that is stopping or has ended all count as not
 * active.
 */
const isActive = (run: AssistantRun | null): run is AssistantRun =>
  run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL && !run.stopIntent && !run.terminal

export function createModelPortState<Store extends PortRunStore>(
  options: PortStateOptions<Store>,
): ModelPortState<Store> {
  const { runtimeStore, clock } = options
  const { runStore } = runtimeStore
  const scope = runScope(options.scope)
  // Session writes wait for each other here. `appendEvent` depends on it, as it takes `written`
  // away while it works.
  const inTurn = createQueue()
  /** As the last write left it. */
  let written: HarnessModelSession | undefined

  async function owned<Result>(operation: () => Promise<Result>): Promise<Result> {
    // Captured for each operation and before the `try`: if this throws, there is nothing to
    // release. After that, the release happens whether the operation succeeds or fails.
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      return await owner.run(operation)
    } finally {
      owner.release()
    }
  }

  const session = async () => (await owned(() => runStore.readHarnessModelSession({ scope }))).state
  const records = async () => (await owned(() => runStore.readHarnessModelTurns({ scope }))).state
  const run = () => owned(() => runStore.getRun({ scope }))

  async function appendAfter(held: HarnessModelSession, eventJson: string): Promise<WrittenSession> {
    // Compared by the exact text, so a repeat costs no write and leaves the version alone.
    // `written` stays empty in this case, and the next write reads the session first.
    if (held.events?.includes(eventJson)) return { session: held, duplicate: true }
    const event = { scope, expectedVersion: held.version, eventJson, now: clock() }
    const { state, duplicate } = await owned(() => runStore.appendHarnessModelSession(event))
    written = state
    return { session: state, duplicate }
  }

  /** An answer comes in hundreds of writes: only one that another writer got ahead of reads the session first. */
  async function appendEvent(eventJson: string): Promise<WrittenSession> {
    const held = written
    // Cleared before the attempt, so that after a failure of any kind the next write starts from
    // the store and not from a state that may be out of date.
    written = undefined
    if (!held) return appendAfter(await session(), eventJson)
    try {
      return await appendAfter(held, eventJson)
    } catch (error) {
      // On a version conflict the session is read afresh and the event tried once more, where it
      // may turn out to be a duplicate. Other errors, and a second conflict, go to the caller.
      if (errorCode(error) !== 'HARNESS_MODEL_SESSION_VERSION') throw error
      return appendAfter(await session(), eventJson)
    }
  }

  const turnIn = ({ turns }: ModelTurnRecords, localTurnId: string) =>
    turns.find(({ request }) => request.localTurnId === localTurnId) ?? null

  async function save(
    method: 'prepareHarnessModelTurn' | 'acceptHarnessModelTurn',
    localTurnId: string,
    data: unknown,
  ): Promise<ModelTurnRecord> {
    const dataJson = canonicalJson(data)
    const saved = await withRunCursor(() => owned(() => runStore[method]({ scope, dataJson, now: clock() })))
    // Taken from the state that the save returned, without another read; the `!` relies on the
    // store giving back the turn just saved.
    return turnIn(saved.state, localTurnId)!
  }

  return Object.freeze<ModelPortState<Store>>({
    scope,
    runtimeStore,
    clock,
    owned,
    session,
    records,
    run,
    turn: async (localTurnId) => turnIn(await records(), localTurnId),
    journal: async () => (await owned(() => runStore.readHarnessJournal({ scope }))).state,
    async active(signal) {
      const current = await run()
      // The signal is looked at after the read, so an abort during the read is noticed too.
      return isActive(current) && !signal?.aborted ? current : failPort('INACTIVE')
    },
    write(event) {
      // Turned into text before it queues, so later changes to the object do not reach the store.
      const eventJson = canonicalJson(event)
      return inTurn(() => withRunCursor(() => appendEvent(eventJson)))
    },
    saveRequest: (request) => save('prepareHarnessModelTurn', request.localTurnId, request),
    saveResult: (localTurnId, status, result) =>
      save('acceptHarnessModelTurn', localTurnId, { localTurnId, status, result }),
    async publish({ kind, confirmationId, refuse, ...facts }) {
      const append = async () => {
        // Read and append share one hold on the storage, and the cursor found here is the one the
        // append expects. Reading the run outside would let the stop check and the cursor grow
        // stale before the event is written.
        const current = await runStore.getRun({ scope })
        if (!current || current.stopIntent || current.terminal) return refuse()
        // Made from the kind and the confirmation alone, so publishing the same confirmation again
        // uses the same id.
        const eventId = `${kind}-${confirmationId}`
        const event = { scope, goalRevision: current.goal.revision, eventId, kind, ...facts }
        return runStore.appendEvent({ expected: current.cursor, event })
      }
      await withRunCursor(() => owned(append))
    },
    assertInput({ taskId, turnId }) {
      // `taskId` has to be the run's own id; a turn of another run fails with `SCOPE`.
      if (taskId !== scope.runId || typeof turnId !== 'string') failPort('SCOPE')
    },
    // Uses no clock or counter, so the id comes out the same after a restart. At most 48
    // characters of the digest are kept, which makes a cancel id at most 7 + 48 = 55 characters
    // long. The kind enters the digest's label too, so cancel and close differ in more than the
    // prefix.
    controlId: (kind, runDigest) => `${kind}-${digest(`harness-model-${kind}-v1`, { runDigest }).slice(0, 48)}`,
  })
}
