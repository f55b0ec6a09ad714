/*
 * Checks how a run's event history is cut into attempts, and what the read-only preflight answers
 * before a run goes on. The first group hands small made-up lists to plain functions. The second
 * opens a store in a temporary folder, binds a run to a thread and asks the preflight again after
 * one thing has changed.
 */
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import type { RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import { createActionContext } from '../actions/action-context.ts'
import { readCanvasRuntimeReference } from '../projection/canvas-reference.ts'
import {
  completedFinalItemsForCurrentAttemptV1,
  modelRequestResumePointForCurrentAttemptV1,
} from './current-attempt.ts'
import { createReadOnlyModelRecoveryPreflight } from './recovery-preflight.ts'

const events = (...list: object[]) => list as unknown as readonly RuntimeEvent[]
const ROUTED = { kind: 'route-frozen' }

describe('the current attempt', () => {
  // A route-frozen event opens a new attempt, so a request accepted before it says nothing about
  // the current one. In the first row the task request follows the marker and the runtime can
  // resume; in the second it comes too early. The third row has no marker, and its request is for
  // context compaction.
  it.each([
    ['resume-runtime', [ROUTED, { kind: 'model-request-accepted', modelPurpose: 'task' }]],
    ['before-model-request', [{ kind: 'model-request-accepted', modelPurpose: 'task' }, ROUTED]],
    ['before-model-request', [{ kind: 'model-request-accepted', modelPurpose: 'context-compaction' }]],
  ])('goes on %s', (point, list) => {
    expect(modelRequestResumePointForCurrentAttemptV1(events(...list))).toBe(point)
  })

  it('has the answers that it began itself', () => {
    const item = (itemId: string, finishReason = 'stop') =>
      ({ itemId, kind: 'final-answer', state: 'completed', completion: { finishReason } }) as RunItem
    const started = (itemId: string) => ({ kind: 'item-started', itemId })
    // 'old' began before the second marker and belongs to the earlier attempt, although it
    // completed with 'stop'. 'failed' began in the current attempt but carries another finish
    // reason. That leaves 'new', which is items[1].
    const history = events(ROUTED, started('old'), ROUTED, started('new'), started('failed'))
    const items = [item('old'), item('new'), item('failed', 'failed')]
    expect(completedFinalItemsForCurrentAttemptV1(items, history)).toEqual([items[1]])
  })
})

describe('the look before a run goes on', () => {
  async function prepare() {
    const store = createAssistantRuntimeStoreV1({
      ownedRoot: temporaryFolder(),
      executionOwners: { verify: (reference) => reference },
    })
    await store.threadStore.createThread({ scope: THREAD, now: 1 })
    await store.createAndBindRun({ run: CREATION })
    const canvasReference = { ...(await readCanvasRuntimeReference(store.threadStore, THREAD)) }
    // Without an argument the look uses the reference read right after the run was bound, even
    // when the store has changed since.
    const look = (reference: object = canvasReference) =>
      createReadOnlyModelRecoveryPreflight(store).preflight({ scope: RUN, canvasReference: { ...reference } as never })
    return { store, canvasReference, look }
  }

  it('says where it goes on, or why it must not', async () => {
    const { store, canvasReference, look } = await prepare()
    expect(await look()).toMatchObject({ status: 'ready', resumePoint: 'before-model-request' })
    const refusal = (reasonCode: string) => ({ status: 'recovery-required', reasonCode })
    expect(await look({ ...canvasReference, threadSummaries: [] })).toMatchObject(refusal('canvas-reference-mismatch'))

    const { cursor: expected } = (await store.runStore.getRun({ scope: RUN }))!
    // A reference that is merely 'prepared' is enough to refuse the run.
    const reference = { owner: 'generation-task', actionId: 'a', executionKey: 'k', state: 'prepared' } as const
    await store.runStore.addExecutionReference({ expected, scope: RUN, reference })
    expect(await look()).toMatchObject(refusal('readonly-preflight-found-execution-reference'))
  })

  it('finds the answer of an ended run in its thread', async () => {
    const { store, look } = await prepare()
    let ids = 0
    const { endWith } = createActionContext({
      runtimeStore: store,
      clock: () => 2_000,
      createId: (kind) => `${kind}-${++ids}`,
    })
    await endWith(RUN, { summary: 'Done.', status: 'succeeded', reasonCode: 'test' })
    // The canvas reference dates from before the ending, yet the answer is 'terminal' and not a
    // mismatch.
    expect(await look()).toMatchObject({ status: 'terminal' })
  })
})
