/*
 * Takes a context checkpoint from prepared to finalized in a store on disk, then gives the two
 * cleaners records that contradict themselves. The constants form one consistent checkpoint and
 * its result, and each case overrides a part of them. The steps of the first test build on each
 * other: a run must be bound before anything can be prepared, and only a finalized checkpoint
 * counts as the latest.
 */
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CREATION, RUN, THREAD } from '../records/runs/testing.ts'
import { cleanCheckpoint, cleanFinalize } from '../records/threads/clean-checkpoint.ts'
import type { CheckpointFinalization, PreparedCheckpoint } from '../records/threads/types.ts'
import { createAssistantRuntimeStoreV1 } from './runtime-store.ts'

const HEX = 'a'.repeat(64)
/**
 * The parts add up to the total: 1,000 + 0 + 5,553 + 0 = 6,553.
 */
const TOKENS = { systemTokens: 1_000, memoryTokens: 0, historyTokens: 5_553, canvasTokens: 0, totalTokens: 6_553 }
/**
 * The total just fits: 8,192 tokens of context less 1,639 kept for output leave 6,553.
 */
const BUDGET = {
  capabilityStatus: 'unknown',
  clientSafetyCapTokens: 128_000,
  effectiveContextTokens: 8_192,
  reserveOutputTokens: 1_639,
  ...TOKENS,
} as const
const READ = {
  sourceType: 'thread-message',
  sourceId: 'm1',
  sourceDigest: HEX,
  priority: 'high',
  included: true,
} as const
const LEFT_OUT = { ...READ, sourceId: 'm0', included: false, omissionReason: 'budget' } as const
/**
 * `omissionCount` is 1 because one of the two sources, `m0`, is not included.
 */
const CHECKPOINT: PreparedCheckpoint = {
  schema: 'assistant-context-checkpoint-v1',
  scope: RUN,
  checkpointId: 'c1',
  state: 'prepared',
  goalRevision: 1,
  budget: BUDGET,
  sources: [READ, LEFT_OUT],
  compaction: { mode: 'local-excerpt', status: 'prepared', omissionCount: 1 },
  createdAt: 2_000,
}
/**
 * The summary stands for `m0`, the message that was left out.
 */
const SUMMARY = { text: 'Earlier: a sea.', sourceIds: ['m0'], sourceDigest: HEX }
const RESULT: CheckpointFinalization = {
  mode: 'local-excerpt',
  status: 'completed',
  omissionCount: 1,
  finalizedAt: 2_100,
  summary: SUMMARY,
}

describe('what a run’s model was given to read', () => {
  it('is the base of the next assembly once it is final, and stays as it is', async () => {
    const ownedRoot = temporaryFolder()
    const { threadStore, createAndBindRun } = createAssistantRuntimeStoreV1({ ownedRoot })
    await threadStore.createThread({ scope: THREAD, now: 1 })
    // Read afresh before each write, since an earlier write may have moved the cursor.
    const at = async () => (await threadStore.getThread({ scope: THREAD }))!.cursor
    const prepare = async (changes: object = {}) =>
      threadStore.prepareContextCheckpoint({ expected: await at(), checkpoint: { ...CHECKPOINT, ...changes } })
    const finish = async (changes: object = {}) => {
      const result = { ...RESULT, ...changes }
      const input = { scope: RUN, checkpointId: 'c1', result, now: 2_100 }
      return threadStore.finalizeContextCheckpoint({ expected: await at(), ...input })
    }
    await expect(prepare()).rejects.toThrow('checkpoint run is not active')
    await createAndBindRun({ run: CREATION })
    // Preparing the same checkpoint again gives the same answer, while the same id with other
    // content is a conflict.
    expect([await prepare(), await prepare()]).toEqual([CHECKPOINT, CHECKPOINT])
    await expect(prepare({ goalRevision: 2 })).rejects.toThrow('checkpoint id conflicts')
    expect(await threadStore.getLatestContextCheckpoint({ scope: THREAD })).toBeNull()

    // No such usage event was recorded in this store. The refusal leaves the checkpoint prepared,
    // so the next finish still succeeds.
    const invented = { mode: 'model-summary', modelCallRef: 'call', usageEventId: 'usage' }
    await expect(finish(invented)).rejects.toThrow('compaction usage event was not verified')
    const final = await finish()
    expect(final).toMatchObject({ state: 'finalized', summary: SUMMARY, compaction: { status: 'completed' } })
    // Finishing twice with an equal result is harmless; another count is a conflict.
    expect(await finish()).toEqual(final)
    await expect(finish({ omissionCount: 2 })).rejects.toThrow('checkpoint finalization conflicts')
    // A second store over the same folder has to find the checkpoint on disk.
    const reopened = createAssistantRuntimeStoreV1({ ownedRoot }).threadStore
    expect(await reopened.getLatestContextCheckpoint({ scope: THREAD })).toEqual(final)
  })

  // The first case makes the parts 6,554 against a total of 6,553. In the sixth, nothing is said
  // to be omitted although `m0` was left out.
  it.each<[string, object]>([
    ['arithmetic', { budget: { ...BUDGET, historyTokens: 5_554 } }],
    ['public fallback', { budget: { ...BUDGET, negotiatedContextTokens: 8_192 } }],
    ['negotiated capacity', { budget: { ...BUDGET, capabilityStatus: 'reported', negotiatedContextTokens: 9_000 } }],
    ['unique', { sources: [READ, READ] }],
    ['bounded reason', { sources: [READ, { ...LEFT_OUT, omissionReason: 'tired' }] }],
    ['does not reconcile', { compaction: { mode: 'none', status: 'prepared', omissionCount: 0 } }],
    ['reference itself', { previousCheckpointId: 'c1' }],
    ['finalized output', { summary: SUMMARY }],
  ])('is refused when it does not add up: %s', (refusal, changes) => {
    expect(() => cleanCheckpoint({ ...CHECKPOINT, ...changes })).toThrow(refusal)
  })

  // Each change is laid over a completed local excerpt, so what it leaves in place matters:
  // `not-needed` still carries a summary and an omission, and `model-summary` names no model call.
  it.each<[string, object]>([
    ['not-needed compaction', { mode: 'none', status: 'not-needed' }],
    ['completed model summary', { mode: 'model-summary' }],
    ['claim a model call', { modelCallRef: 'call' }],
    ['carried context summary is required', { mode: 'carried-summary', summary: undefined }],
    ['mode/status', { mode: 'protected-recent-only', status: 'summary-rejected' }],
    ['ambiguous', { summary: { ...SUMMARY, sourceRange: {} } }],
  ])('ends in no way that its form does not have: %s', (refusal, changes) => {
    // An undefined summary is taken out altogether, so the cleaner sees a missing key and not an
    // undefined value.
    const { summary, ...rest } = { ...RESULT, ...changes }
    expect(() => cleanFinalize({ ...rest, ...(summary && { summary }) })).toThrow(refusal)
  })
})
