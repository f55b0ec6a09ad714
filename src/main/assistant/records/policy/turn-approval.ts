import { harnessRegistryPolicy, harnessUsesExecutionModes } from '../registry/revisions.ts'
import type { HarnessModelSession } from '../model/types.ts'

/** Whether the user approves each turn of this run that costs something. */
export function enabled(session: HarnessModelSession | undefined): boolean {
  const revision = session?.budgetOffer?.registryRevision
  return (
    revision !== undefined &&
    harnessUsesExecutionModes(revision) &&
    harnessRegistryPolicy(revision).confirmModelCharges === true
  )
}
