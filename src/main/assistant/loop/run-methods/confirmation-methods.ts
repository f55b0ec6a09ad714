/*
 * Reads the confirmations of a run and appends one event at a time under a version check. Both
 * operations load the owned run state first and answer with a snapshot, where a run without
 * confirmations counts as the empty state. An append is tried on a copy before it is written.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import {
  applyMutationConfirmation,
  CONFIRMATION_KIND,
  NO_CONFIRMATIONS,
  refuseConfirmation,
} from '../../records/confirmations/apply-confirmation.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import type { AppendMutationConfirmation, MutationConfirmationMethods } from '../../records/harness/run-methods.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import type { RunStorePorts } from '../../store/types.ts'

/** The run store's operations on the changes of the canvas that the user confirms. */
export function createMutationConfirmationMethods({
  load,
  appendMutation,
}: Pick<RunStorePorts, 'load' | 'appendMutation'>): MutationConfirmationMethods {
  const owned = harnessRuns(load, refuseConfirmation)
  return Object.freeze<MutationConfirmationMethods>({
    readHarnessMutationConfirmations: async (input) => {
      const { mainMutationConfirmations } = await owned(snapshotExact(input, ['scope']).scope)
      return snapshotOf(mainMutationConfirmations ?? NO_CONFIRMATIONS)
    },

    async appendHarnessMutationConfirmation(input) {
      const keys = ['scope', 'expectedVersion', 'eventJson', 'now'] as const
      const fields = snapshotExact(input, keys) as unknown as AppendMutationConfirmation
      const { expectedVersion, eventJson, now } = fields
      const state = await owned(fields.scope)
      const confirmations = state.mainMutationConfirmations ?? NO_CONFIRMATIONS
      const { version, events } = confirmations
      // A repeated append is answered, not refused: with version 3, a caller that expects 2 and
      // sends the very text of `events[2]` gets the present state, and nothing is written.
      if (expectedVersion < version && events[expectedVersion] === eventJson) {
        return snapshotOf(confirmations, { duplicate: true })
      }
      // Reached by a stale version with other text, and by a version ahead of the state.
      if (expectedVersion !== version) return refuseConfirmation()
      const frame = { version: version + 1, eventJson, now }
      const { cursor } = state.record
      // The result is dropped: this is a trial on a shallow copy, so that a frame refused here
      // never reaches the append below.
      applyMutationConfirmation({ ...state }, frame, cursor)
      const appended = await appendMutation(state, cursor, CONFIRMATION_KIND, frame, now)
      return snapshotOf(appended.state.mainMutationConfirmations!, { duplicate: false })
    },
  })
}
