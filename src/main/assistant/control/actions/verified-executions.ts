import { executionDigestOf } from '../../records/runs/clean-execution.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { ExecutionOwners } from '../../store/types.ts'

const MAX_REFERENCES = 256

export interface VerifiedExecutions {
  /** Before the reference is added to its run. */
  readonly note: (reference: ExecutionReference) => void
  /** The run store takes only references that stand here. */
  readonly executionOwners: ExecutionOwners
}

/** What the owners of outside work have verified in this process. */
export function createVerifiedExecutions(): VerifiedExecutions {
  const references = new Map<string, ExecutionReference>()
  return Object.freeze<VerifiedExecutions>({
    note(reference) {
      references.set(executionDigestOf(reference), reference)
      if (references.size > MAX_REFERENCES) references.delete(references.keys().next().value!)
    },
    executionOwners: { verify: (reference) => references.get(executionDigestOf(reference)) ?? null },
  })
}
