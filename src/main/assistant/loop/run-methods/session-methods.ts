/*
 * Reads and extends the model session of a run, which is a numbered list of events in JSON text.
 * An append states the version it builds on: an older version is settled by comparison with the
 * kept event, and otherwise the event goes to the store as the next version. Answers are snapshots
 * with the session protocol, and a run without a session counts as the empty one.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { safeInteger, text } from '#shared/kit/records.ts'
import type { ModelSessionMethods, SessionAnswer } from '../../records/harness/run-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { EMPTY_SESSION } from '../../records/model/session.ts'
import { failSession, invalid } from '../../records/model/session-facts.ts'
import { type HarnessModelSession, MODEL_SESSION_KIND, MODEL_SESSION_PROTOCOL } from '../../records/model/types.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import type { RunStorePorts } from '../../store/types.ts'

// The run store's operations on the model session.

const sessionOf = ({ modelSession }: DerivedRunState): HarnessModelSession => modelSession ?? EMPTY_SESSION

/** For readers that have loaded the run already. */
export const snapshotModelSession = (state: DerivedRunState): SessionAnswer =>
  snapshotOf(sessionOf(state), { protocol: MODEL_SESSION_PROTOCOL })

/**
 * The answer to an append also says whether the event was there before, which a plain read does
 * not.
 */
const appended = (state: DerivedRunState, duplicate: boolean) =>
  snapshotOf(sessionOf(state), { protocol: MODEL_SESSION_PROTOCOL, duplicate })

export function createModelSessionMethods({
  load,
  appendMutation,
}: Pick<RunStorePorts, 'load' | 'appendMutation'>): ModelSessionMethods {
  const owned = harnessRuns(load, () => failSession('OWNER'))
  return Object.freeze<ModelSessionMethods>({
    readHarnessModelSession: async (input) => snapshotModelSession(await owned(snapshotExact(input, ['scope']).scope)),
    async appendHarnessModelSession(input) {
      const record = snapshotExact(input, ['scope', 'expectedVersion', 'eventJson', 'now'])
      const state = await owned(record.scope)
      // A bad version fails as VERSION, the same code as a conflict, while other bad fields fail
      // through invalid.
      const expectedVersion = safeInteger(record.expectedVersion, { min: 0 }, () => failSession('VERSION'))
      const eventJson = text(record.eventJson, {}, invalid)
      const now = safeInteger(record.now, { min: 0 }, invalid)
      const { version, events } = sessionOf(state)
      // The event at index n led from version n to n + 1. At version 3, a call that expects 1 is
      // compared with events[1]: the same text is a repeat, another text a conflict.
      if (expectedVersion < version) {
        return events?.[expectedVersion] === eventJson ? appended(state, true) : failSession('VERSION')
      }
      // The new version follows from what the caller expected, not from the loaded session, so the
      // payload keeps the caller's claim. Expecting 3 writes 4.
      const payload = { protocol: MODEL_SESSION_PROTOCOL, version: expectedVersion + 1, eventJson, now }
      const written = await appendMutation(state, state.record.cursor, MODEL_SESSION_KIND, payload, now)
      return appended(written.state, written.duplicate)
    },
  })
}
