/*
 * Builds the frozen lookups that live captures use, from the run store and the query owner's
 * validation. The reader of opened queries is passed on unchanged, while a start descriptor is
 * copied, or null unless the status is 'ok'.
 */
import type { QueryRecords } from '../../context/cloud-captures/capture-owner.ts'
import type { ReadPreparation } from '../records/queries/preparation.ts'
import type { ReadingRuntimeStore } from './query-product.ts'
import { createAssistantProviderCanvasQueryOwnerV2 } from './source-owners.ts'

/** What the owner of live captures needs to know of the runs that it captures for. */
export function createCaptureRecords(runtimeStore: ReadingRuntimeStore): QueryRecords {
  const { validate } = createAssistantProviderCanvasQueryOwnerV2({ runtimeStore })
  // Both readers are called detached from the store, so they must not rely on `this`.
  const { readStartDescriptor, readToolQueryOpenedV2 } = runtimeStore.providerProcessRuns
  return Object.freeze<QueryRecords>({
    readOpened: readToolQueryOpenedV2,
    validatePreparation: (preparation) => validate(preparation as ReadPreparation),
    async readStartDescriptor({ requestId, scope }) {
      const answer = await readStartDescriptor({ scope, requestId })
      return answer.status === 'ok' ? { ...answer.descriptor } : null
    },
  })
}
