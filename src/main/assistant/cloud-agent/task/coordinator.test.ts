/*
 * Tests how the coordinator keeps stop, recovery and following of one run apart, on real stores in
 * a temporary folder. Only the service is played: following a stream gives whatever the test sets,
 * and a cancel is always refused. Deferred promises hold a stream open, so that a second call can
 * come in while the first is still under way.
 */
import { describe, expect, it, vi } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../../store/runtime-store.ts'
import type { RunInput } from '../runtime/run-request.ts'
import type { RunAnswer } from '../runtime/stream-runtime.ts'
import { openRunStore, startRun } from '../store/testing.ts'
import { createAssistantProviderProcessRunCoordinatorV1 } from './coordinator.ts'

/**
 * Handled but not ok: the shape that sends the coordinator into its recovery path.
 */
const failed = (code: string): RunAnswer => ({ handled: true, result: { ok: false, code } })
const LOST = failed('PROVIDER_STREAM_INTERRUPTED')
const REFUSED = 'PROVIDER_STREAM_CANCEL_FAILED'

/** A run that the service works on, and whoever speaks with the service. */
async function openRun() {
  const root = temporaryFolder()
  const runtimeStore = createAssistantRuntimeStoreV1({ ownedRoot: root })
  const { runStore, threadStore } = runtimeStore
  await threadStore.createThread({ scope: THREAD, now: 1 })
  await runtimeStore.createAndBindRun({ run: CREATION })
  const processRunStore = openRunStore(root)
  await startRun(processRunStore)
  const follow = vi.fn<(input: RunInput) => Promise<RunAnswer>>(async () => LOST)
  // Wraps the real writer, so the journal is still written while a test can step in at this
  // moment.
  const recordDetached = vi.fn(processRunStore.recordDetached)
  const coordinator = createAssistantProviderProcessRunCoordinatorV1({
    clock: () => 2_000,
    processRuntime: { run: follow, cancel: () => Promise.reject(new Error(REFUSED)) },
    processRunStore: { ...processRunStore, recordDetached },
    readSettings: () => ({ cloud: {} }),
    runtimeStore,
  })
  return {
    coordinator,
    follow,
    recordDetached,
    readRun: async () => (await runStore.getRun({ scope: RUN }))!,
    // The stop is first stored in the run and then given to the coordinator, which does not itself
    // store the request in the run store.
    async stop() {
      const stop = { stopId: 'stop-1', goalRevision: 1, reason: 'user-stop', requestedAt: 2_000 } as const
      await runStore.requestStop({ scope: RUN, stop })
      return coordinator.cancel({ scope: RUN })
    },
  }
}

describe('a run that is recovered', () => {
  it('is not called stopped when the service has refused the stop', async () => {
    const { coordinator, follow, readRun, stop } = await openRun()
    const stream = defer<RunAnswer>()
    // Keeps the recovery waiting on the stream until the test resolves it.
    follow.mockReturnValueOnce(stream.promise)
    const recovery = coordinator.recover({ scope: RUN, trigger: 'startup' })
    // Without this wait the stop could come before the recovery has begun to follow the run.
    await vi.waitFor(() => expect(follow).toHaveBeenCalled())
    // The refused cancel rejects, which the coordinator turns into cancel-deferred. As a recovery
    // is under way, it starts no second one and answers at once.
    expect(await stop()).toMatchObject({ ok: true, status: 'cancel-requested', remoteRequest: 'cancel-deferred' })
    stream.resolve(LOST)
    expect(await recovery).toMatchObject({ status: 'recovery-required' })
    expect((await readRun()).terminal).toMatchObject({ reasonCode: 'PROVIDER_CANCEL_RECOVERY_REQUIRED' })
  })

  it('ends when it is stopped while its recovery gives up', async () => {
    const { coordinator, readRun, recordDetached, stop } = await openRun()
    // Taken before it is replaced for one call, so the replacement can still do the real write.
    const write = recordDetached.getMockImplementation()!
    recordDetached.mockImplementationOnce(async (input) => {
      const state = await write(input)
      // The stop lands after the detachment is written but before the recovery has returned, so
      // the recovery is still registered and has to settle the stop itself.
      expect(await stop()).toMatchObject({ status: 'cancel-requested' })
      return state
    })
    await coordinator.recover({ scope: RUN, trigger: 'user-resume' })
    // Read from the store, because the recovery's own answer would not prove that the run was
    // settled there.
    expect(await readRun()).toMatchObject({ status: 'recovery-required' })
  })
})

it('a run that is followed is not followed twice', async () => {
  const { coordinator, follow } = await openRun()
  const stream = defer<RunAnswer>()
  follow.mockReturnValue(stream.promise)
  // Not awaited, so the run is still being followed when resume is called.
  const running = coordinator.run({ request: { streamScope: RUN } } as RunInput)
  // Resume answers with the stored status of the run and opens no second stream.
  expect(await coordinator.resume({ scope: RUN, trigger: 'user-resume' })).toMatchObject({
    status: 'preparing-context',
  })
  stream.resolve(LOST)
  // The failure carries no status of its own. The coordinator adds this one after it has recorded
  // the interruption.
  expect(await running).toMatchObject({ result: { status: 'waiting-recovery' } })
  expect(follow).toHaveBeenCalledOnce()
})
