/*
 * Checks how a task's context is put together, from dividing a token window to choosing sources
 * and summarising what was left out. The first tests call contextBudget, selectSources and
 * messageContextText directly with small inputs. The later ones assemble whole contexts from
 * generated threads and feed a finalized checkpoint into the next assembly, because a summary is
 * reused or refused only across two runs. The last one uses a model that publishes its own input
 * budget.
 */
import { describe, expect, it } from 'vitest'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import { createCloudInputTokenBudgetDigest } from '#shared/models/cloud/assistant-context.ts'
import { cleanCheckpoint, cleanFinalize } from '../../records/threads/clean-checkpoint.ts'
import type { ContextCheckpoint, ThreadMessage } from '../../records/threads/types.ts'
import { measureAssistantPromptEnvelopeV1 } from '../chat/prompt-envelope.ts'
import {
  assembleAssistantRuntimeContextV1,
  assistantContextNeedsHistorySummaryV1,
  finalizeAssistantRuntimeContextV1,
  type AssemblyInput,
} from './assemble-context.ts'
import { contextBudget } from './context-budget.ts'
import { messageContextText, selectSources, type ContextSourceEntry } from './context-sources.ts'

const scope: RunScope = {
  workspaceId: 'w',
  projectId: 'p',
  canvasId: 'c',
  workflowScopeKey: 'k',
  threadId: 't',
  runId: 'r',
}
const UNKNOWN: AssistantModelContextCapability = { status: 'unknown', modelId: 'model' }

// Each row gives a capacity, the reserves and the part of the budget to check. In the first, 8192
// less a fifth rounded up (1639) leaves 6553. Taking 4096 for the system leaves 2457, of which a
// sixth is 409 and the conversation gets 2457 - 818 = 1639. In the last, the envelope asks for
// 9036 tokens, more than the window holds, so the output reserve drops to its floor of 256 and one
// token is left for history.
it.each<[number | undefined, object, object]>([
  [
    undefined,
    {},
    {
      effectiveContextTokens: 8192,
      reserveOutputTokens: 1639,
      totalTokens: 6553,
      systemTokens: 4096,
      memoryTokens: 409,
      historyTokens: 1639,
    },
  ],
  [
    200_000,
    {},
    {
      effectiveContextTokens: 128_000,
      reserveOutputTokens: 25_600,
      systemTokens: 4096,
      canvasTokens: 16_384,
      historyTokens: 65_536,
    },
  ],
  [2048, {}, { reserveOutputTokens: 410, systemTokens: 1031, memoryTokens: 101, historyTokens: 405 }],
  [
    undefined,
    { reservedSystemTokens: 6000, reservedToolTokens: 1000 },
    { reserveOutputTokens: 936, totalTokens: 7256, systemTokens: 7000, memoryTokens: 42, historyTokens: 172 },
  ],
  [
    undefined,
    { reservedSystemTokens: 6000, reservedToolTokens: 1500, reservedMediaTokens: 1536 },
    { reserveOutputTokens: 256, systemTokens: 7935, memoryTokens: 0, historyTokens: 1 },
  ],
])('a context of %s tokens with %j is shared out', (capacity, reserves, budget) => {
  // toMatchObject ignores fields that a row doesn't name, so a row can leave out shares that add
  // nothing to its case.
  expect(contextBudget(capacity, reserves)).toMatchObject(budget)
})

it('leaves out an older part of a conversation, never a message between two others', () => {
  // Entries default to 30 tokens at sequence 0, so a case names just what matters to it.
  const entry = (sourceId: string, fields: Partial<ContextSourceEntry>): ContextSourceEntry => ({
    sourceType: 'thread-message',
    sourceId,
    sourceDigest: 'a'.repeat(64),
    priority: 'normal',
    tokenCount: 30,
    sequence: 0,
    text: '',
    ...fields,
  })
  const canvas = entry('canvas', { sourceType: 'canvas-summary', priority: 'high', tokenCount: 50 })
  // The canvas ranks higher and takes 50 of 100. Message b is newer than a but needs 80 and
  // doesn't fit. Message a would fit with its 30, yet it is left out too, since keeping it would
  // hide the gap where b was.
  const { sources } = selectSources([entry('a', {}), entry('b', { tokenCount: 80, sequence: 1 }), canvas], 100)
  expect(sources.map(({ included }) => included)).toEqual([false, false, true])
})

it('a message is read with the prompts that it showed', () => {
  // The blank label makes the heading fall back to 提示词.
  const artifact = { schema: 'assistant-presentation-artifact-v1', kind: 'prompt', content: '海港', label: ' ' }
  expect(messageContextText({ body: '看', presentationArtifacts: [artifact] })).toBe('看\n\n[提示词]\n海港')
  // A blank body without prompts leaves nothing to read, which is an error and not an empty text.
  expect(() => messageContextText({ body: ' ' })).toThrow('thread message has no model context content')
})

describe('the context of a task', () => {
  // Ids follow the index and roles alternate from the user on, so a test can tell a message's
  // place from its id.
  const message = (index: number, body: string): ThreadMessage => ({
    schema: 'assistant-thread-message-v1',
    scope: { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k', threadId: 't' },
    messageId: `m${index}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    body,
    source: 'user' as never,
    attachmentRefs: [],
    createdAt: index,
  })
  // The last body serves both as the newest stored message and as the question asked now. The two
  // must agree, so a test changes the bodies and not these fields.
  const inputOf = (bodies: readonly string[], fields: Partial<AssemblyInput> = {}): AssemblyInput => ({
    scope,
    goalRevision: 1,
    checkpointId: 'checkpoint',
    messages: bodies.map((body, index) => message(index, body)),
    sourceMessageId: `m${bodies.length - 1}`,
    userMessage: bodies.at(-1)!,
    safeCanvasSummary: { schema: 'assistant-safe-canvas-summary-v1', summary: '当前画布为空。' },
    model: UNKNOWN,
    reserves: {},
    createdAt: 1,
    ...fields,
  })
  // Carries an assembly through to a finalized checkpoint, as a later task would receive it. An
  // outcome is passed only when a summary was planned, and the finalization's fields are then laid
  // over the cleaned checkpoint. The result of cleanFinalize is dropped: the call matters only if
  // it throws.
  const finalized = (assembled: ReturnType<typeof assembleAssistantRuntimeContextV1>) => {
    const outcome = assembled.summaryPlan && ({ status: 'local-completed' } as const)
    const { finalization } = finalizeAssistantRuntimeContextV1(assembled, outcome, 2)
    const { finalizedAt, mode, omissionCount, status, summary } = finalization
    const checkpoint = {
      ...assembled.checkpoint,
      state: 'finalized',
      compaction: { mode, status, omissionCount },
      finalizedAt,
    }
    cleanFinalize(finalization)
    return { ...cleanCheckpoint(assembled.checkpoint), ...checkpoint, ...(summary && { summary }) } as ContextCheckpoint
  }

  it('holds all of a short conversation, without what is asked now', () => {
    const { checkpoint, contextText, recentMessages } = assembleAssistantRuntimeContextV1(
      inputOf(['早', '早安', '画海']),
    )
    // The third message is the current question, so it is missing here although it is part of the
    // thread.
    expect(recentMessages).toEqual([
      { speaker: 'user', body: '早' },
      { speaker: 'assistant', body: '早安' },
    ])
    expect(contextText).toContain('当前画布为空。')
    expect([checkpoint.compaction.mode, assistantContextNeedsHistorySummaryV1(checkpoint)]).toEqual(['none', false])
  })

  it('says what the older part of a long one was about, anew for every task', () => {
    // The goal stands only in the very first message, which is the first to go when room runs out.
    // Finding 灯塔 later therefore shows that the summary kept it.
    const long = [
      '目标是做灯塔短片',
      ...Array.from({ length: 40 }, (_, index) => `第${index}句${'话'.repeat(150)}`),
      '下一步？',
    ]
    const assembled = assembleAssistantRuntimeContextV1(inputOf(long))
    expect(assistantContextNeedsHistorySummaryV1(assembled.checkpoint)).toBe(true)
    expect(assembled.summaryPlan).toMatchObject({
      text: expect.stringContaining('灯塔'),
      sourceRange: { firstMessageId: 'm0' },
    })
    expect(assembled.contextText).toContain('灯塔')
    // The omitted ids must be m0, m1, m2 and so on without a gap, which proves that the omitted
    // part is one unbroken run from the start.
    const omitted = assembled.checkpoint.sources.filter(({ included }) => !included)
    expect(omitted.map(({ sourceId }) => sourceId)).toEqual(omitted.map((_, index) => `m${index}`))
    const previousCheckpoint = finalized(assembled)
    // The previous summary was made locally, and a local excerpt isn't carried over. The second
    // assembly therefore has to plan the same summary again from the messages themselves.
    const next = assembleAssistantRuntimeContextV1(inputOf(long, { previousCheckpoint, checkpointId: 'next' }))
    expect(next.summaryPlan).toEqual(assembled.summaryPlan)

    // Only the mode differs from the checkpoint above, so this shows that the mode decides whether
    // a summary is carried over.
    const carried = { ...previousCheckpoint, compaction: { ...previousCheckpoint.compaction, mode: 'model-summary' } }
    const short = assembleAssistantRuntimeContextV1(
      inputOf(long, { checkpointId: 'short', previousCheckpoint: carried as ContextCheckpoint }),
    )
    expect(finalized(short).compaction.mode).toBe('carried-summary')
    // A checkpoint of another thread is an error and isn't just ignored, as its summary would
    // bring in a foreign conversation.
    const elsewhere = { ...previousCheckpoint, scope: { ...scope, threadId: 'other' } }
    expect(() => assembleAssistantRuntimeContextV1(inputOf(long, { previousCheckpoint: elsewhere }))).toThrow('escaped')
  })

  it('leaves the counting to a service that does it', () => {
    // The four counts add up to 10,000, the context size reported below. A budget with any other
    // sum is refused.
    const inputTokenBudget = {
      protocol: 'runtime-input-tokens-v1',
      maxInputTokens: 8000,
      outputReasoningReserveTokens: 1000,
      toolContinuationReserveTokens: 500,
      runtimeReserveTokens: 500,
    } as const
    const budgetDigest = createCloudInputTokenBudgetDigest('model', 10_000, inputTokenBudget)!
    const model = {
      status: 'reported',
      modelId: 'model',
      contextTokens: 10_000,
      inputTokenBudget,
      budgetDigest,
    } as const
    // The long first message stays in: with a published budget nothing is omitted and no summary
    // is made here.
    const { checkpoint } = assembleAssistantRuntimeContextV1(inputOf(['话'.repeat(9000), '好', '继续'], { model }))
    expect(checkpoint).toMatchObject({ policyVersion: 2, compaction: { mode: 'none', omissionCount: 0 } })
    // The same model also changes the envelope: no tokens are reserved for tools, while the video
    // still counts as media.
    const envelope = { scope, contextModel: model, userMessage: '继续', referenceAssets: [{ type: 'video' }] }
    expect(measureAssistantPromptEnvelopeV1(envelope)).toMatchObject({
      reservedToolTokens: 0,
      reservedMediaTokens: 3072,
    })
  })
})
