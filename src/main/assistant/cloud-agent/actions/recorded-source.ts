/*
 * Ties a mutating call to the query result the model last worked from, by recording a reference to
 * that capture under the call's identity.
 */
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { AcceptedSource } from '../records/accepted-source.ts'
import type { SavedSourceOwner } from '../records/sources/source-store.ts'
import type { PlanNeeds } from './action-families.ts'

/** Keeps the saved canvas behind the model's last query with the call. What is kept once stays. */
export async function recordSource(
  { clock, continuation, queryCaptureOwner, runtimeStore }: PlanNeeds,
  identity: AcceptedToolIdentity,
  { requestSequence, start: startDescriptor }: AcceptedSource,
) {
  const { querySource } = await continuation.readContext({ ...identity, requestSequence, startDescriptor })
  // Without a query there is no canvas state to plan on, so the call stops before anything is
  // recorded.
  if (!querySource) throw new Error('ASSISTANT_PROVIDER_CANVAS_MUTATION_CURRENT_QUERY_REQUIRED')
  // Renamed because two identities meet here: the query's goes into the reference, the mutating
  // call's stands beside it.
  const { captureId, identity: query, openedDigest, sealedDigest } = querySource
  const queryReference = { ...query, captureId, openedDigest, sealedDigest }
  const { runStore, withProviderLocalToolExecutionLease } = runtimeStore
  return runtimeStore.providerProcessRuns.recordMutationSourceV2(
    { identity, queryReference, now: clock() },
    {
      sourceOwner: queryCaptureOwner as SavedSourceOwner,
      runtimeStore: { runStore, withProviderLocalToolExecutionLease },
    },
  )
}
