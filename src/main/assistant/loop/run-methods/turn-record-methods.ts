/*
 * Records what was asked of the model and what it answered, as JSON texts in the run's log. One
 * function makes the writers for both phases: it checks the input, looks for the same text among
 * the kept turns, and appends if there is none. Reads and writes answer with a snapshot of the
 * turns, empty for a run that has none.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type Fail, safeInteger, text } from '#shared/kit/records.ts'
import type { TurnRecordMethods } from '../../records/harness/run-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { NO_MODEL_TURNS } from '../../records/model/turn-records.ts'
import { MODEL_TURN_KIND, MODEL_TURN_PROTOCOL, type ModelTurnRecords } from '../../records/model/types.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import type { RunStorePorts } from '../../store/types.ts'

// The run store's operations on the records of model turns.

const TEXT_OF = { request: 'requestJson', result: 'resultJson' } as const

/**
 * Returns a function that throws, so it can be handed over as the failure handler and run only
 * when needed. OWNER becomes HARNESS_MODEL_RECORD_OWNER.
 */
const refuseMethod = (reason: string) => (): never => {
  throw codedError(`HARNESS_MODEL_RECORD_${reason}`, 'Private model turn record is unavailable')
}
const badInput: Fail = refuseMethod('INVALID')

const turnsOf = ({ modelTurns }: DerivedRunState): ModelTurnRecords => modelTurns ?? NO_MODEL_TURNS

export function createModelTurnRecordMethods({
  load,
  appendMutation,
}: Pick<RunStorePorts, 'load' | 'appendMutation'>): TurnRecordMethods {
  const owned = harnessRuns(load, refuseMethod('OWNER'))
  const answer = (state: DerivedRunState, duplicate: boolean) =>
    snapshotOf(turnsOf(state), { protocol: MODEL_TURN_PROTOCOL, duplicate })

  // The phase picks the field to compare, so a request is matched against requestJson and a result
  // against resultJson, never across.
  const writing =
    (phase: keyof typeof TEXT_OF): TurnRecordMethods['prepareHarnessModelTurn'] =>
    async (input) => {
      const record = snapshotExact(input, ['scope', 'dataJson', 'now'])
      const state = await owned(record.scope)
      const dataJson = text(record.dataJson, {}, badInput)
      const now = safeInteger(record.now, { min: 0 }, badInput)
      // Equality is of the exact text and leaves out the time: the same request sent at 1 and
      // again at 2 is one record. Callers must therefore serialise equal data in the same way.
      if (turnsOf(state).turns.some((turn) => turn[TEXT_OF[phase]] === dataJson)) return answer(state, true)
      const payload = { protocol: MODEL_TURN_PROTOCOL, phase, dataJson, now }
      // The cursor comes from the state that was just searched, so the write stands on the same
      // position as the search for repeats.
      const appended = await appendMutation(state, state.record.cursor, MODEL_TURN_KIND, payload, now)
      return answer(appended.state, appended.duplicate)
    }

  return Object.freeze<TurnRecordMethods>({
    readHarnessModelTurns: async (input) =>
      snapshotOf(turnsOf(await owned(snapshotExact(input, ['scope']).scope)), { protocol: MODEL_TURN_PROTOCOL }),
    prepareHarnessModelTurn: writing('request'),
    acceptHarnessModelTurn: writing('result'),
  })
}
