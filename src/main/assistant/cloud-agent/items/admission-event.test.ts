/*
 * Commits a provider's input count against a run store from openRun and checks what the run then
 * holds. The first test takes one run through a missing assembly event, mismatched requests, a
 * first write, a repeat, a changed count and a second assembly event. Its steps build on the
 * events appended before them, so their order matters. The second test replaces only appendEvent,
 * which forces cursor conflicts while the reads still go to the store.
 */
import { expect, it, vi } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { RUN } from '../../records/runs/testing.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import { createAssistantProviderProcessInputAdmissionEventV1 } from './admission-event.ts'
import { openRun } from './testing.ts'

/**
 * The categories add up to usedTokens: 4 + 3 + 2 + 1 = 10.
 */
const ASSEMBLY: Partial<RuntimeEvent> = {
  modelCallRef: 'call-a',
  modelPurpose: 'task',
  contextCheckpointId: 'checkpoint',
  evidenceDigest: 'a'.repeat(64),
  contextUsage: {
    schema: 'assistant-context-usage-v1',
    snapshotId: 'context',
    modelId: 'model',
    capacityStatus: 'unknown',
    safetyBudgetTokens: 6_000,
    usedTokens: 10,
    measurement: 'conservative-estimate',
    categories: { system: 4, tools: 3, conversation: 2, project: 1 },
    reserves: { continuation: 100 },
    compaction: { mode: 'none', status: 'not-needed', omissionCount: 0 },
  },
}

/**
 * The numbers agree with each other: 8,000 input tokens and the reserves of 1,000, 500 and 500
 * make up the 10,000 of contextTokens.
 */
const SNAPSHOT = {
  schema: 'provider-input-admission-v1',
  protocol: 'runtime-input-tokens-v1',
  requestDigest: 'b'.repeat(64),
  contextTokens: 10_000,
  admissionTokens: 2_001,
  maxInputTokens: 8_000,
  fits: true,
  inputTokenBudget: {
    protocol: 'runtime-input-tokens-v1',
    maxInputTokens: 8_000,
    outputReasoningReserveTokens: 1_000,
    toolContinuationReserveTokens: 500,
    runtimeReserveTokens: 500,
  },
  checkedAt: 1_100,
} as const

const COMMIT = { scope: RUN, modelCallRef: 'call-a', modelId: 'model', snapshot: SNAPSHOT }

it('writes what the service has counted once, beside the estimate', async () => {
  const { append, runStore } = await openRun()
  const { commit } = createAssistantProviderProcessInputAdmissionEventV1({ runtimeStore: { runStore } })
  await expect(commit(COMMIT)).rejects.toThrow('requires one matching context assembly event')
  await append('context-assembly-finalized', ASSEMBLY)
  await expect(commit({ ...COMMIT, modelId: 'other' })).rejects.toThrow('does not match the provider request')
  await expect(commit({ ...COMMIT, contextCheckpointId: 'other' })).rejects.toThrow(
    'does not match the provider request',
  )
  // The flag contradicts the counts, since 2,001 is well within 8,000.
  await expect(commit({ ...COMMIT, snapshot: { ...SNAPSHOT, fits: false } })).rejects.toThrow('result is invalid')

  const recorded = await commit(COMMIT)
  // 2,001 of 8,000 is 25.01 percent, so the expected 26 is a share rounded up, while the
  // categories are still those of the estimate.
  expect(recorded).toMatchObject({
    status: 'recorded',
    event: { contextUsage: { percent: 26, categories: { system: 4 } }, inputAdmission: { admissionTokens: 2_001 } },
  })
  expect(await commit(COMMIT)).toEqual({ ...recorded, status: 'already-recorded' })
  // The request digest stays the same, and with it the event id, so a different count meets the
  // stored event and conflicts.
  const changed = { ...SNAPSHOT, admissionTokens: 2_002 }
  await expect(commit({ ...COMMIT, snapshot: changed })).rejects.toThrow('input admission event identity conflicts')
  await append('context-assembly-finalized', { ...ASSEMBLY, eventId: 'second' })
  // The assembly is checked before a stored event is looked for, so even a commit that was
  // recorded earlier is refused now.
  await expect(commit(COMMIT)).rejects.toThrow('requires one matching context assembly event')
})

it('looks again when it was overtaken, but once', async () => {
  const { append, runStore } = await openRun()
  await append('context-assembly-finalized', ASSEMBLY)
  const appendEvent = vi.fn(runStore.appendEvent)
  const overtaken = codedError('RUN_STORE_CURSOR_CONFLICT')
  const { commit } = createAssistantProviderProcessInputAdmissionEventV1({
    runtimeStore: { runStore: { ...runStore, appendEvent } },
  })
  expect(await commit({ ...COMMIT, modelCallRef: ' ' })).toEqual({ status: 'not-applicable' })
  // Two conflicts use up both attempts, and the caller gets the store's own error object.
  appendEvent.mockRejectedValueOnce(overtaken).mockRejectedValueOnce(overtaken)
  await expect(commit(COMMIT)).rejects.toBe(overtaken)
  // The second attempt reaches the real append. The rejected calls wrote nothing, hence "recorded"
  // and not "already-recorded".
  appendEvent.mockRejectedValueOnce(overtaken)
  expect(await commit(COMMIT)).toMatchObject({ status: 'recorded' })
})
