/*
 * Provides one run in memory for tests of the run methods. Loading returns the current frozen
 * state, and appending passes the payload through the harness reducers and puts a new state in its
 * place, with the cursor one step further. Tests can also change the record directly or ask for
 * lost races.
 */
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { HARNESS_REDUCERS, type HarnessRecordKind } from '../../records/harness/reducers.ts'
import { createKeyedLog } from '../../records/keyed-log.ts'
import { RUN_DIGEST } from '../../records/model/testing.ts'
import type { AssistantRun, DerivedRunState, RunDraft, RuntimeEvent } from '../../records/runs/types.ts'
import type { RunStorePorts } from '../../store/types.ts'

export const SCOPE: RunScope = runScope({
  workspaceId: 'w',
  projectId: 'p',
  canvasId: 'c',
  workflowScopeKey: 'k',
  threadId: 't',
  runId: 'run-1',
})

const RUN = {
  scope: SCOPE,
  kind: 'model-task',
  runtimeProtocol: 'main-harness-v1',
  runDigest: RUN_DIGEST,
  goal: { revision: 1, summary: 'Hello', sourceMessageId: 'message-1' },
  status: 'executing',
  cursor: { sequence: 0, lastDigest: '0'.repeat(64) },
  executionTruthRefs: [],
  activeItemIds: [],
} as unknown as AssistantRun

/**
 * An empty log keyed by event id. Appends here do not add to it; they show up in records.
 */
const NO_EVENTS = createKeyedLog<RuntimeEvent>(({ eventId }) => eventId)

export interface MemoryRun {
  readonly records: { readonly kind: string; readonly payload: unknown }[]
  /**
   * Replaced as a whole on each change, so a state loaded earlier keeps its old cursor and can
   * lose a race.
   */
  state: DerivedRunState
  /** So many of the next appends find that somebody else was faster. */
  conflicts: number
  readonly change: (record: Partial<AssistantRun>) => void
  readonly ports: Pick<RunStorePorts, 'load' | 'appendMutation'> & { ownedRoot: string }
}

/** One run without files, folded by the real rules. */
export function createMemoryRun(initial: Partial<DerivedRunState> = {}): MemoryRun {
  const run: MemoryRun = {
    records: [],
    state: Object.freeze({ record: RUN, bindingDigest: 'b', events: NO_EVENTS, items: new Map(), ...initial }),
    conflicts: 0,
    // Leaves the cursor alone unless the change names it, so a state loaded before can still be
    // appended to.
    change(record: Partial<AssistantRun>) {
      run.state = Object.freeze({ ...run.state, record: Object.freeze({ ...run.state.record, ...record }) })
    },
    ports: {
      ownedRoot: '/nowhere',
      load: async ({ runId }) => (runId === SCOPE.runId ? run.state : null),
      async appendMutation(state, expected, kind, payload, occurredAt) {
        // Moves the run on as another writer would. With the caller expecting 0, the run steps to
        // 1, the check below fails, and nothing is recorded.
        if (run.conflicts > 0) {
          run.conflicts -= 1
          run.change({ cursor: { ...run.state.record.cursor, sequence: run.state.record.cursor.sequence + 1 } })
        }
        if (expected.sequence !== run.state.record.cursor.sequence) throw codedError('RUN_STORE_CURSOR_CONFLICT')
        const sequence = expected.sequence + 1
        // The digest is simply the sequence padded to 64 digits, which makes it different for each
        // step.
        const cursor = { sequence, lastDigest: String(sequence).padStart(64, '0') }
        const draft: RunDraft = { ...state }
        // The reducer runs before the state and the records are touched, so a payload it rejects
        // by throwing is not recorded.
        HARNESS_REDUCERS[kind as HarnessRecordKind]!(draft, payload, cursor)
        draft.record = Object.freeze({ ...draft.record, cursor, updatedAt: occurredAt })
        run.state = Object.freeze(draft)
        run.records.push({ kind, payload })
        // Repeats are not detected at this level. A duplicate seen in a test was found by the
        // methods above the port.
        return { state: run.state, duplicate: false }
      },
    },
  }
  return run
}
