import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { MutationConfirmationState } from '../../records/confirmations/types.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import type { MutationConfirmationMethods } from '../../records/harness/run-methods.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import type { RunStorePorts } from '../../store/types.ts'

const NO_CONFIRMATIONS: MutationConfirmationState = Object.freeze({ version: 0, operations: {}, events: [] })

/** The run store's operations on the changes of the canvas that the user confirms. */
export function createMutationConfirmationMethods({ load }: Pick<RunStorePorts, 'load'>): MutationConfirmationMethods {
  const owned = harnessRuns(load, () => {
    throw codedError('HARNESS_MUTATION_CONFIRMATION_OWNER')
  })
  return Object.freeze<MutationConfirmationMethods>({
    readHarnessMutationConfirmations: async (input) => {
      const { mainMutationConfirmations } = await owned(snapshotExact(input, ['scope']).scope)
      return snapshotOf(mainMutationConfirmations ?? NO_CONFIRMATIONS)
    },
  })
}
