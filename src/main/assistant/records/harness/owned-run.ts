import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { DerivedRunState } from '../runs/types.ts'

/** Only a run of this agent loop that is bound to its thread may keep the loop's records. */
export const isHarnessRun = ({ record, bindingDigest }: Pick<DerivedRunState, 'record' | 'bindingDigest'>): boolean =>
  record.runtimeProtocol === MAIN_HARNESS_PROTOCOL && bindingDigest !== undefined

/** Loads such runs and refuses every other. */
export const harnessRuns =
  (load: (scope: RunScope) => Promise<DerivedRunState | null>, refuseOwner: () => never) =>
  async (scope: unknown): Promise<DerivedRunState> => {
    const state = await load(scope as RunScope)
    return state && isHarnessRun(state) ? state : refuseOwner()
  }
