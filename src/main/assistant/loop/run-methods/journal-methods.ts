/*
 * Lets the kernel append events to a run's journal and read it back. An operation cuts its input
 * down to the fields it knows, loads the run through one ownership check, and then works on that
 * loaded state. An append names the version it expects to follow, which is how a repeated call is
 * told from a new event. The reads answer from the same derived state and append nothing.
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { runScope } from '#shared/kit/runtime-scopes.ts'
import { sameCursor } from '#main/platform/files/journal-records.ts'
import { projectTaskObservation } from '../../records/journal/task-observation.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, safeInteger } from '#shared/kit/records.ts'
import type { AppendHarnessEvent, JournalMethods } from '../../records/harness/run-methods.ts'
import { storeDrafts } from '../../records/generation/stored-drafts.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { failJournal, HARNESS_EVENT_KIND, journalOf } from '../../records/journal/apply-event.ts'
import type { HarnessJournalSnapshot } from '../../records/journal/types.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { NO_MODEL_TURNS } from '../../records/model/turn-records.ts'
import { holdOriginalDrafts } from '../../store/original-drafts.ts'
import type { RunStorePorts } from '../../store/types.ts'

// The run store's operations on the kernel's journal.

function failMethod(reason: string): never {
  throw codedError(`RUN_STORE_HARNESS_${reason}`, 'Main Harness storage ownership or version is invalid')
}
const badInput: Fail = () => failMethod('INPUT_INVALID')

export function journalSnapshot(state: DerivedRunState): HarnessJournalSnapshot {
  const { stopIntent, terminal } = state.record
  // A run that has ended counts as asked to stop, even if no stop intent was ever recorded.
  return Object.freeze({ ...journalOf(state), stopRequested: Boolean(stopIntent ?? terminal) })
}

const answerOf = (state: DerivedRunState, duplicate: boolean) =>
  snapshotOf(journalSnapshot(state), { protocol: MAIN_HARNESS_PROTOCOL, duplicate })

export function createJournalMethods({
  ownedRoot,
  load,
  appendMutation,
}: Pick<RunStorePorts, 'ownedRoot' | 'load' | 'appendMutation'>): JournalMethods {
  const loadOwned = harnessRuns(load, () => failMethod('OWNER_INVALID'))

  async function appendHarnessEvent(input: AppendHarnessEvent) {
    const { scope, expectedVersion, eventJson, now, drafts } = exactRecord(
      input,
      ['scope', 'expectedVersion', 'eventJson', 'now'],
      badInput,
      ['drafts'],
    ) as unknown as AppendHarnessEvent
    const found = await loadOwned(scope)
    safeInteger(expectedVersion, { min: 0 }, badInput)
    safeInteger(now, { min: 0 }, badInput)
    const { version, events } = journalOf(found)
    // The caller names a version that the journal has already passed. With version 5 and
    // expectedVersion 3, events[3] is the event that made version 4. If its text equals eventJson,
    // the call is a repeat and is answered from the current state with nothing appended; other
    // text is a conflict.
    if (expectedVersion < version) {
      if (storeDrafts(events[expectedVersion]).eventJson !== eventJson) failJournal('VERSION_CONFLICT')
      return answerOf(found, true)
    }
    const state = drafts ? holdOriginalDrafts(ownedRoot, found, drafts) : found
    const payload = { protocol: MAIN_HARNESS_PROTOCOL, version: expectedVersion + 1, eventJson, now }
    // The cursor comes from the same state that the event is appended to, and the answer is built
    // from the state that comes back, so it includes the new event.
    const appended = await appendMutation(state, state.record.cursor, HARNESS_EVENT_KIND, payload, now)
    return answerOf(appended.state, appended.duplicate)
  }

  return Object.freeze<JournalMethods>({
    appendHarnessEvent,
    async readHarnessJournal(input) {
      const state = await loadOwned(exactRecord(input, ['scope'], badInput).scope)
      return snapshotOf(journalSnapshot(state), { protocol: MAIN_HARNESS_PROTOCOL })
    },
    async readHarnessToolSourceEvidence(input) {
      const state = await loadOwned(exactRecord(input, ['scope'], badInput).scope)
      // The three parts come from one loaded state, so they describe the same moment of the run.
      return Object.freeze({
        run: state.record,
        journal: journalSnapshot(state),
        modelTurns: state.modelTurns ?? NO_MODEL_TURNS,
      })
    },
    async readThreadRunObservation(input) {
      const { threadScope, runId, expectedCursor } = exactRecord(
        input,
        ['threadScope', 'runId', 'expectedCursor'],
        badInput,
      ) as typeof input
      const scope = runScope({ ...threadScope, runId })
      // A run that does not exist is an ordinary answer here, so it is asked for before loadOwned,
      // which treats a run it cannot accept as an error.
      if (!(await load(scope))) return null
      const state = await loadOwned(scope)
      // The caller's cursor must still be the run's cursor; an observation is not given for a run
      // that has moved on since.
      if (!sameCursor(state.record.cursor, expectedCursor)) return failMethod('HISTORY_CHANGED')
      return projectTaskObservation(state.record, journalOf(state))
    },
  })
}
