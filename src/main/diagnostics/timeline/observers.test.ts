/*
 * Checks that observing stays without effect on the observed call, and when the cloud observer
 * asks the service. The first test lets the onlooker throw each time and compares what the caller
 * gets with what the onlooker saw. The second sends session events by hand and moves a fake clock,
 * so the times of the requests can be compared exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createCloudDiagnosticObserver } from './cloud-diagnostics.ts'
import { type AssistantStoreObservation, observeOwnedOperation } from './observers.ts'

const binding = { ownerRootPath: '/canvas', canvasId: 'workflow' }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('an onlooker changes neither the result nor the failure of a call', async () => {
  const failure = new Error('refused')
  const seen: AssistantStoreObservation[] = []
  const call = { storeName: 'runtime', method: 'settleRunAndThread', input: {}, binding }
  const observer = (observation: AssistantStoreObservation) => {
    seen.push(observation)
    // Thrown synchronously, so it is the try in tell that must stop it, not the catch on the
    // promise.
    throw new Error('broken onlooker')
  }
  expect(await observeOwnedOperation({ ...call, observer, operation: async () => 1 })).toBe(1)
  const refused = (readRun: () => Promise<unknown>) =>
    observeOwnedOperation({ ...call, observer, readRun, operation: () => Promise.reject(failure) })
  // Compared by identity: the caller must get the very error of the operation, not a wrapped one,
  // also when reading the run fails.
  await expect(refused(async () => 'run')).rejects.toBe(failure)
  await expect(refused(() => Promise.reject(new Error('gone')))).rejects.toBe(failure)
  // The stored run is added only to a failed settlement. In the third call readRun itself failed,
  // so the observation has the error but no result.
  expect(seen.map(({ result, error }) => [result, error])).toEqual([
    [1, undefined],
    [{ run: 'run' }, failure],
    [undefined, failure],
  ])
})

test('the service is asked about a turn at its end, and once more when its task closes', async () => {
  const fetched: number[] = []
  const record = vi.fn()
  const observer = createCloudDiagnosticObserver({
    readSettings: () => ({}) as never,
    record,
    fetchDiagnostic: async () => {
      // Milliseconds since the start, which is set below before the first event is observed.
      fetched.push(Date.now() - start)
      throw new Error('no service')
    },
  })
  const start = Date.now()
  const session = {
    authorization: { accountDigest: 'a', create: { appId: 'app' } },
    ack: { taskId: 'task' },
    turns: { b: { ack: { turnId: 'turn-b' } }, a: { ack: { turnId: 'turn-a' } } },
  }
  const append = (event: object, more: object = {}) =>
    observer.observe({
      storeName: 'runStore',
      method: 'appendHarnessModelSession',
      input: { scope: { runId: 'run' }, eventJson: JSON.stringify(event) },
      result: { duplicate: false, state: session },
      binding,
      ...more,
    })
  const end = { type: 'turn-status', localTurnId: 'b', status: { phase: 'terminal' } }
  // These three must cause no request: a repeated write, a failed one, and a turn that is still
  // running.
  append(end, { result: { duplicate: true, state: session } })
  append(end, { error: new Error('not written') })
  append({ ...end, status: { phase: 'running' } })
  append(end)
  // The same end a second time adds no request, so only one is seen at 0.
  append(end)
  await vi.advanceTimersByTimeAsync(2_000)
  // The close comes at 2 000 and is told twice, yet only one more request follows, at 5 000.
  append({ type: 'close-ack', ack: {} })
  append({ type: 'close-ack', ack: {} })
  // The clock ends at 12 000, far enough past the second request for an unwanted third one to
  // show.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(fetched).toEqual([0, 5_000])
  // The fetch failed, but the turn is still recorded, with an unknown status and the service
  // marked as unavailable.
  expect(record).toHaveBeenLastCalledWith(
    { rootPath: '/canvas', workflowId: 'workflow' },
    expect.objectContaining({ runId: 'run', turnId: 'b', taskId: 'task', status: 'unknown', cloudAvailable: false }),
  )
})
