import type { CloudRunStores } from '../../store/router/cloud-runs.ts'
import type { ProviderRunStore } from '../../store/router/provider-runs.ts'
import { canvasOwnerFamily } from '../records/owners/owner-family.ts'
import { queryFamily } from '../records/queries/query-family.ts'
import { preclaimFamily } from '../records/preclaims/store.ts'
import { retainedFamily } from '../records/retained/store.ts'
import { sourceFamily } from '../records/sources/source-store.ts'
import { stageFamily } from '../records/stages/stage-store.ts'
import { createAssistantProviderProcessRunStoreV1 } from '../store/run-store.ts'
import { withProviderStorageStepsV1 } from '../store/storage-step.ts'
import type { RecordFamily } from '../types.ts'

/** Each kind of tool call keeps records of its own in a run. They are asked in this order. */
const FAMILIES: readonly RecordFamily[] = [
  retainedFamily,
  queryFamily,
  sourceFamily,
  preclaimFamily,
  canvasOwnerFamily,
  stageFamily,
]

/** What the stores of every folder need of the cloud runs. */
export const CLOUD_RUN_STORES: CloudRunStores = Object.freeze({
  createStore: (rootDirectory: string) =>
    createAssistantProviderProcessRunStoreV1({
      rootDirectory,
      families: FAMILIES,
      clock: Date.now,
    }) as unknown as ProviderRunStore,
  withStorageSteps: withProviderStorageStepsV1,
})
