/*
 * Exercises the broker's lease rules without files, real pages or running timers. startBroker
 * wires stub hooks to a clock that the test sets by hand, and its begin issues leases for a chosen
 * page and attempt. The tests then seal, revoke and sweep those leases and look at what the ledger
 * still holds and which journal hooks were called. They cover the lease limits, expiry, leases
 * that outlive their page, repeated seals and a seal whose write failed.
 */
import { expect, it, vi } from 'vitest'
import type { CanvasStorageContext, Sender } from '#main/storage/grants/types.ts'
import { createGenerationResultCommitBroker } from './commit-broker.ts'
import type { BrokerNeeds } from './types.ts'

const binding = {
  generationAttemptId: 'attempt',
  inputSignature: 'input',
  nodeId: 'node',
  nodeType: 'audio',
  resultPolicy: 'text-result-v1',
  taskId: 'task',
  workflowScopeKey: 'scope',
}
/**
 * Both resolveLeaseContext and isLeaseCurrent answer from this object, so nothing about a lease's
 * storage changes between two checks.
 */
const context = {
  ...binding,
  authorityEpochAtIssue: 1,
  basePrimaryDigest: '0'.repeat(64),
  kind: 'project',
  locatorKey: 'key',
  ownerId: '1',
  rootIdentity: '1:2',
  rootPath: '/root',
  storageIdentity: '1:2',
  workflowIdentity: { fileName: 'a.kelpflow.json', workflowId: 'a' },
}
const { generationAttemptId, inputSignature, taskId } = binding
const transcript = {
  generationAttemptId,
  inputSignature,
  taskId,
  status: 'succeeded',
  completedAt: 1,
  assets: [],
  output: '你好',
}
const page = (id: number) => ({ id }) as Sender
/**
 * For hooks that the tested paths must not reach: a call throws an assertion error instead of
 * returning something plausible.
 */
const unused = () => expect.unreachable()

function startBroker(changes: Partial<BrokerNeeds> = {}) {
  const clock = { now: 0 }
  const hooks = { persistSealedOutcome: vi.fn(), releasePendingOutcome: vi.fn(), discardPendingAssets: vi.fn() }
  const broker = createGenerationResultCommitBroker({
    getSenderId: ({ id }) => id,
    resolveLeaseContext: ({ executionIdentity }) => ({ ...context, ...(executionIdentity as object) }),
    isLeaseCurrent: () => ({ ...context, current: true, state: 'active' }),
    runExclusiveProjectFileOperation: unused,
    withoutHiddenPage: unused,
    strictReadProject: unused,
    strictReadPersonal: unused,
    durableSaveProject: unused,
    savePersonalCanvas: unused,
    finalizePendingAssets: unused,
    now: () => clock.now,
    // Takes the callback and never fires it, so no commit starts by itself after a seal. The 0
    // still counts as an armed timer, because the code compares with undefined.
    setTimer: () => 0,
    ...hooks,
    ...changes,
  })
  // The binding already carries a task id, which is why the tests can seal without calling
  // bindTask first.
  async function begin(id = 1, attemptId = generationAttemptId): Promise<string> {
    const executionIdentity = { executionRequestId: 'request', generationAttemptId: attemptId }
    const storageContext = {} as CanvasStorageContext
    const request = { binding: { ...binding, generationAttemptId: attemptId }, executionIdentity, storageContext }
    return (await broker.beginLease({ ...request, sender: page(id) })).commitLeaseId
  }
  return { broker, begin, clock, ...hooks }
}

it('admits 64 leases of a page and 512 in all', async () => {
  const { begin } = startBroker()
  for (let count = 0; count < 512; count += 1) {
    // Counts 0 to 63 go to page 0, 64 to 127 to page 1 and so on up to page 7, so eight full pages
    // make 512. Page 9 holds nothing, so its refusal below can come only from the total limit.
    await begin(Math.floor(count / 64))
    if (count === 63) await expect(begin(0)).rejects.toThrow('sender generation lease limit reached.')
  }
  await expect(begin(9)).rejects.toThrow('generation lease ledger is full.')
})

it('drops an unsealed lease with its page or with age, and a sealed one never', async () => {
  const { broker, begin, clock } = startBroker()
  await Promise.all([begin(1), begin(2)])
  await broker.sealOutcome(page(1), await begin(1), transcript)
  // Page 1 holds two leases by now, and only the unsealed one is dropped and counted.
  expect(broker.revokeSender(page(1))).toBe(1)
  // Page 2's lease dates from clock 0: one millisecond before the limit it stays, and at exactly
  // 2,100,000 it goes. The sealed lease survives both sweeps.
  expect([broker.sweep(2_099_999), broker.sweep(2_100_000)]).toEqual([0, 1])
  clock.now = Number.MAX_SAFE_INTEGER
  expect([broker.sweep(), broker.size()]).toEqual([0, 1])
})

it("keeps a task's lease when its page is gone, and seals its result", async () => {
  const { broker, begin } = startBroker()
  const attempt = `main-attempt-${'a'.repeat(64)}`
  const leaseId = await begin(1, attempt)
  // The count is 0 because isAssistantAttempt accepts this attempt id; the plain id of the other
  // tests is not accepted, so their unsealed leases go with the page.
  expect(broker.revokeSender(page(1))).toBe(0)
  await expect(
    broker.sealOutcome(page(1), leaseId, { ...transcript, generationAttemptId: attempt }),
  ).resolves.toBeTruthy()
})

it('seals one outcome once', async () => {
  const { broker, begin, persistSealedOutcome } = startBroker()
  const leaseId = await begin()
  const seal = (output: string) => broker.sealOutcome(page(1), leaseId, { ...transcript, output })
  // The outcome is refused before the lease is marked as having tried to seal, so the valid seal
  // that follows still goes through.
  await expect(seal('x'.repeat(100_001))).rejects.toThrow('GENERATION_RESULT_POLICY_INVALID')
  // The second call has the same digest and gets the tokens of the first, without another write to
  // the journal.
  expect(await seal('你好')).toEqual(await seal('你好'))
  await expect(seal('再见')).rejects.toThrow('sealed outcome identity conflict.')
  expect(persistSealedOutcome).toHaveBeenCalledOnce()
})

it('releases, and never discards, a lease whose seal may stand on disk', async () => {
  const { broker, begin, persistSealedOutcome, releasePendingOutcome, discardPendingAssets } = startBroker()
  const leaseId = await begin()
  persistSealedOutcome.mockRejectedValueOnce(new Error('unconfirmed'))
  releasePendingOutcome.mockRejectedValueOnce(new Error('busy'))
  await expect(broker.sealOutcome(page(1), leaseId, transcript)).rejects.toThrow('unconfirmed')
  // The failed write leaves the lease marked, so this call is turned away before it reaches the
  // hook again.
  await expect(broker.sealOutcome(page(1), leaseId, transcript)).rejects.toThrow('must be safely released')
  // The first release fails and keeps the lease; the second finishes it. That gives two release
  // calls, no discard and an empty ledger.
  await expect(broker.revoke(page(1), leaseId)).rejects.toThrow('busy')
  await broker.revoke(page(1), leaseId)
  expect([broker.size(), releasePendingOutcome.mock.calls.length, discardPendingAssets.mock.calls.length]).toEqual([
    0, 2, 0,
  ])
})
