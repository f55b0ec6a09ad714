import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import type { GenerationMethods } from '../../records/harness/run-methods.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import type { RunStorePorts } from '../../store/types.ts'

const NO_GENERATIONS: MainGenerationState = Object.freeze({ version: 0, events: [], operations: {} })

/** The run store's operations on the task's paid generations. */
export function createGenerationMethods({ load }: Pick<RunStorePorts, 'load'>): GenerationMethods {
  const owned = harnessRuns(load, () => {
    throw codedError('HARNESS_GENERATION_OWNER')
  })
  return Object.freeze<GenerationMethods>({
    readHarnessGenerations: async (input) =>
      snapshotOf((await owned(snapshotExact(input, ['scope']).scope)).mainGenerations ?? NO_GENERATIONS),
  })
}
