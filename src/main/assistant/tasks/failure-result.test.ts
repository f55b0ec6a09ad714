/*
 * Drives the failure writer against a runtime store in a temporary folder: twice while the run is
 * open, then once more after the run has been settled as failed.
 */
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../records/runs/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../store/runtime-store.ts'
import { appendAssistantPublicFailureResultV1 } from './failure-result.ts'

it('leaves the reason of a failure once, while the run is open', async () => {
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: temporaryFolder() })
  await runtimeStore.threadStore.createThread({ scope: THREAD, now: 1 })
  await runtimeStore.createAndBindRun({ run: CREATION })
  const append = () =>
    appendAssistantPublicFailureResultV1({ clock: () => 9, reasonCode: 'rate-limit', runtimeStore, scope: RUN })
  const first = await append()
  expect(first).toMatchObject({ item: { state: 'completed', content: first!.failure.message } })
  // The repeat finds the completed item by its derived id and returns before any write, so the two
  // results are equal and the count below stays at one.
  expect(await append()).toEqual(first)
  expect((await runtimeStore.runStore.readItems({ scope: RUN, limit: 9 })).items).toHaveLength(1)
  const terminal = { status: 'failed', reasonCode: 'rate-limit', settledAt: 10 } as const
  await runtimeStore.settleRunAndThread({ scope: RUN, terminal })
  // The finished item is still stored, but a run with a terminal answers null before items are
  // looked at.
  expect(await append()).toBeNull()
})
