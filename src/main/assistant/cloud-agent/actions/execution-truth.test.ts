/*
 * Tests how a verified canvas change gets into its run, with a run store in memory that can be
 * told to fail. `start` takes a list of faults, and each append to the store uses up one of them
 * before a reference is taken. The cases then look at the references that the run holds and at
 * whether the wait ends in uncertainty.
 */
import { describe, expect, it, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { ReportedAction } from '../evidence/execution-reference.ts'
import { createAssistantProviderCanvasExecutionTruth } from './execution-truth.ts'

const HEX = 'a'.repeat(64)
const REPORTED: ReportedAction = {
  status: 'reported',
  reference: { actionRef: 'action', executionKey: 'key' },
  result: {
    status: 'verified',
    receiptId: 'receipt',
    readbackDigest: HEX,
    transactionId: 'transaction',
    undoRecovery: { schema: 'proof' },
  },
  execution: { undoTransactionId: 'undo' },
}

/** A run that takes a proof unless a fault comes first. */
function start(faults: readonly string[] = [], reported: ReportedAction = REPORTED, executionTruthWaitMs = 1000) {
  const run = { terminal: false, cursor: 0, executionTruthRefs: [] as ExecutionReference[] }
  const left = [...faults]
  const add = (isTerminal: boolean) =>
    vi.fn(async ({ reference }: { readonly reference: ExecutionReference }) => {
      // Each of the two append methods takes references in one state of the run only, so code that
      // picks the wrong one gets the same error as when the run has just ended.
      if (isTerminal !== run.terminal) throw codedError('RUN_STORE_EXECUTION_EVIDENCE_MISSING')
      const fault = left.shift()
      if (fault === 'ended') run.terminal = true
      if (fault === 'never') return new Promise(() => {})
      if (fault) throw codedError(fault === 'ended' ? 'RUN_STORE_EXECUTION_EVIDENCE_MISSING' : fault)
      run.executionTruthRefs.push(reference)
      return run
    })
  const runStore = {
    // Hands out a copy, so that a run read before the append still looks open after the fault has
    // ended it. With the shared object, the code could not notice the change from open to
    // terminal.
    getRun: async () => ({ ...run, executionTruthRefs: [...run.executionTruthRefs] }),
    addExecutionReference: add(false),
    addTerminalExecutionReference: add(true),
  }
  const truth = createAssistantProviderCanvasExecutionTruth({
    runtimeStore: { runStore: runStore as never },
    verifiedReferences: { note: () => {} },
    referenceIdentity: (_scope, reference: string) => reference,
    readReported: async () => reported,
    executionTruthWaitMs,
  })
  return { run, runStore, wait: () => truth.awaitVerifiedExecutionTruth(RUN, 'action') }
}

/**
 * Four attempts are allowed: three conflicts leave the fourth to succeed, while four conflicts use
 * them all up.
 */
const CONFLICT = 'RUN_STORE_CURSOR_CONFLICT'
const UNCERTAIN = { toolExecutionRecoveryRequired: true }

it.each([
  ['at once', []],
  ['after others have written', [CONFLICT, CONFLICT, CONFLICT]],
  ['although the run ends meanwhile', ['ended']],
])('a verified change is in its run %s, and once', async (_name, faults) => {
  const { run, wait } = start(faults)
  // The second wait finds the reference already held and must not append it again.
  for (const _each of [1, 2]) await wait()
  expect(run.executionTruthRefs).toMatchObject([{ owner: 'canvas-action', undoTransactionId: 'undo' }])
})

// Each row builds its own run while the table is evaluated, but nothing is recorded until the test
// calls `wait`.
describe('a change is uncertain', () => {
  it.each<[string, ReturnType<typeof start>]>([
    ['when the run moves on all the time', start([CONFLICT, CONFLICT, CONFLICT, CONFLICT])],
    ['when the run does not answer in time', start(['never'], REPORTED, 20)],
    ['when nobody has verified it', start([], { ...REPORTED, result: { status: 'failed' } })],
    ['when it cannot be undone', start([], { ...REPORTED, execution: {} })],
  ])('%s', async (_name, { run, wait }) => {
    await expect(wait()).rejects.toMatchObject(UNCERTAIN)
    expect(run.executionTruthRefs).toEqual([])
  })

  it('when the run holds another proof of it', async () => {
    const { run, wait } = start()
    await wait()
    // Exchanges the held proof for one with another readback digest, so the replay meets the same
    // change with different evidence.
    run.executionTruthRefs.splice(0, 1, { ...run.executionTruthRefs[0]!, readbackDigest: 'b'.repeat(64) })
    await expect(wait()).rejects.toMatchObject(UNCERTAIN)
  })
})

// Tests the values just outside the range from 1 to 30000. The error comes while the object is
// built, before any wait begins.
it('waits for half a minute at most', () => {
  for (const wait of [0, 30_001]) expect(() => start([], REPORTED, wait)).toThrow('PRODUCT_INVALID')
})
