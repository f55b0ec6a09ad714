/*
 * Tests how a run's context is estimated, measured, shortened and put into a prompt, and how model
 * runs of one thread exclude each other. Most cases start from one valid object and change a few
 * fields, so a refusal can be traced to the change. Where sizes matter the expected values are
 * exact, so a changed constant or rounding shows up here.
 */
import { describe, expect, it } from 'vitest'
import { utf8Length } from '#primitives'
import { defer } from '#shared/kit/waiting.ts'
import { createCloudInputTokenBudgetDigest } from '#shared/models/cloud/assistant-context.ts'
import {
  cleanAssistantContextEventEvidenceV2,
  cleanAssistantContextUsageV1,
  normalizeAssistantRuntimeTokenUsageV1,
  projectAssistantContextUsageV2,
} from '../records/runs/context-usage.ts'
import { composeCloudAgentPrompt } from './chat/cloud-prompt.ts'
import { buildLocalSummary, localSummaryReserveTokens, utf8Excerpt } from './continuity-excerpt.ts'
import {
  createAssistantModelRunActivityV1,
  withRetainedModelRunStorageV1,
  type ActiveModelRuns,
} from './run-activity.ts'
import { estimateAssistantContextTokensV1 } from './token-estimate.ts'

// Neither bytes nor characters alone explain these results: 海港 has 6 UTF-8 bytes but counts 2. The
// last case fits 2, 3 and 4 bytes for é, € and 😀 plus one each for 한 and ア, which makes 11. The
// value false adds nothing to its overhead of 16.
it.each<[unknown, number | undefined, number]>([
  ['', undefined, 0],
  [false, 16, 16],
  ['abc', undefined, 3],
  ['海港', undefined, 2],
  ['é€😀한ア', undefined, 11],
])('%j counts as tokens with an overhead of %s', (text, overhead, tokens) => {
  expect(estimateAssistantContextTokensV1(text, overhead)).toBe(tokens)
})

describe('how much context a run used', () => {
  // The numbers agree with each other: the categories add up to the 1 used token, which is 1
  // percent of the safety budget of 100, and that budget lies within the capacity of 8192.
  // Changing one number alone breaks one of these relations.
  const estimate = {
    schema: 'assistant-context-usage-v1',
    snapshotId: 'snapshot',
    modelId: 'model',
    capacityStatus: 'reported',
    capacityTokens: 8192,
    percent: 1,
    safetyBudgetTokens: 100,
    usedTokens: 1,
    measurement: 'conservative-estimate',
    categories: { system: 1, tools: 0, conversation: 0, project: 0 },
    reserves: { continuation: 5 },
    compaction: { mode: 'none', status: 'not-needed', omissionCount: 0 },
  }
  it.each<[object, string | null]>([
    [{}, null],
    [{ usedTokens: 101 }, 'context usage exceeds its safe budget'],
    [{ percent: 2 }, 'context percentage is invalid'],
    [{ safetyBudgetTokens: 8193 }, 'context capacity exceeds the public client contract'],
    [{ capacityStatus: 'unknown' }, 'unknown context capacity cannot carry a percentage'],
    [{ usedTokens: 0, percent: 0 }, 'context categories do not reconcile'],
    [{ reserves: { answer: 10, toolResults: 10, protocol: 0 } }, 'context reserves do not describe the safe boundary'],
  ])('is estimated consistently: %j', (fields, refusal) => {
    // The spread is shallow, so a case that gives reserves replaces the whole object and
    // continuation is gone.
    const clean = () => cleanAssistantContextUsageV1({ ...estimate, ...fields })
    if (refusal) expect(clean).toThrow(refusal)
    else expect(clean()).toEqual(estimate)
  })

  it('is counted by the service, and stands on its own event only', () => {
    // The reserves add up with the input limit: 10,000 tokens of context less 1000, 500 and 500
    // leave 8000. The admission below needs 9000, so it does not fit, and its 112.5 percent is
    // shown as 100.
    const inputTokenBudget = {
      protocol: 'runtime-input-tokens-v1',
      maxInputTokens: 8000,
      outputReasoningReserveTokens: 1000,
      toolContinuationReserveTokens: 500,
      runtimeReserveTokens: 500,
    } as const
    const inputAdmission = {
      schema: 'assistant-input-admission-v1',
      requestDigest: 'a'.repeat(64),
      modelId: 'model',
      budgetDigest: createCloudInputTokenBudgetDigest('model', 10_000, inputTokenBudget)!,
      protocol: 'runtime-input-tokens-v1',
      contextTokens: 10_000,
      admissionTokens: 9000,
      maxInputTokens: 8000,
      fits: false,
      inputTokenBudget,
      checkedAt: 1,
    } as const
    const contextUsage = projectAssistantContextUsageV2(inputAdmission, estimate.categories)
    expect(contextUsage).toMatchObject({ fits: false, percent: 100 })
    const event = { modelCallRef: 'call', modelPurpose: 'task', contextCheckpointId: 'checkpoint', inputAdmission }
    // Refusals are collected instead of thrown, so the comparisons below also prove that no second
    // one was reported.
    const refusalsOf = (fields: object) => {
      const refusals: string[] = []
      cleanAssistantContextEventEvidenceV2({ ...event, ...fields }, (text) => refusals.push(text))
      return refusals
    }
    const evidenceDigest = inputAdmission.requestDigest
    expect(refusalsOf({ kind: 'input-admission-checked', contextUsage, evidenceDigest })).toEqual([])
    // Only the usage differs from the accepted event above: a local estimate stands where the
    // projection of the admission belongs.
    expect(refusalsOf({ kind: 'input-admission-checked', contextUsage: estimate, evidenceDigest })).toEqual([
      'input admission event requires one matching provider projection',
    ])
    expect(refusalsOf({ kind: 'context-assembly-finalized', contextUsage: estimate, evidenceDigest })).toEqual([
      'input admission is only valid on its admission event',
    ])
  })

  // 10 and 5 do not make 16, and 11 cached tokens cannot be part of 10 input tokens. A total of 7
  // with 3 input tokens passes, since no output count contradicts it. With no counts at all there
  // is nothing to report.
  it.each<[object, boolean]>([
    [{ inputTokens: 10, outputTokens: 5, totalTokens: 16 }, false],
    [{ inputTokens: 3, totalTokens: 7 }, true],
    [{}, false],
    [{ inputTokens: 10, cachedInputTokens: 11 }, false],
  ])('is believed of a model only when its numbers agree: %j', (counts, isReported) => {
    const usage = normalizeAssistantRuntimeTokenUsageV1({ status: 'reported', ...counts })
    // A report that is not believed loses all its counts, not just the wrong one.
    expect(usage).toEqual(isReported ? { status: 'reported', ...counts } : { status: 'unknown' })
  })
})

describe('the memory of a conversation that is too long', () => {
  // The ellipsis takes 3 bytes. Of 8 bytes 5 remain, 4 for the head and 1 for the tail; of 3 none
  // remain, so the text is cut without a mark. Of 12 bytes 9 remain, 7 for the head and 2 for the
  // tail: two characters of 3 bytes fit the head and none fits the tail.
  it.each([
    ['abcdefghij', 8, 'abcd…j'],
    ['abcdefghij', 3, 'abc'],
    ['一二三四五六', 12, '一二…'],
    [' a \n b ', 9, 'a b'],
  ])('cuts %j to %d bytes', (text, bytes, excerpt) => expect(utf8Excerpt(text, bytes)).toBe(excerpt))

  it('keeps goal, latest correction and what is asked now, within its bytes', () => {
    const said = new Map([
      [3, '目标是做一部关于灯塔的短片'],
      [50, '不要下雨，改成晴天'],
      [70, '主角的船叫海燕号，停在北码头'],
    ])
    // Odd sequences are answers, except 3, which said turns into a user message because goals are
    // sought among those only. The filler 好的 matches no signal and is too slight to count as a
    // short fact.
    const sources = Array.from({ length: 100 }, (_, sequence) => ({
      sequence,
      role: sequence % 2 === 1 && !said.has(sequence) ? 'assistant' : 'user',
      text: said.get(sequence) ?? '好的',
    }))
    // 1639 times 0.75 is 1229.25, rounded down to the 1229 bytes checked below. With the 96 tokens
    // of the frame the reserve is 1325.
    const budget = { historyTokens: 1639 }
    expect(localSummaryReserveTokens(budget)).toBe(1325)
    const summary = buildLocalSummary(sources, budget, 100, '北码头在哪里')!
    expect(summary).toMatch(/^本地连续性记忆（覆盖较早100条/)
    // Only the first six characters are compared, since an excerpt may lose its middle.
    for (const [sequence, text] of said) expect(summary).toContain(`M${sequence}U:${text.slice(0, 6)}`)
    expect(utf8Length(summary)).toBeLessThanOrEqual(1229)
    expect(buildLocalSummary([], budget, 0, '')).toBeUndefined()
  })
})

describe('the prompt of a cloud model', () => {
  // The markers of the source name it once as A and once as a, yet it counts as complete and is
  // listed as a: case does not matter.
  const whole = {
    systemText: '系统',
    skillProcedure: '规程',
    actionContract: 'version=1;phase=plan\nallowedActionTypes=v2_move_node,v2_create_node',
    canonicalGoal: '目标',
    modelEnvelope: '说明',
    turnStateText: '状态',
    requiredContextText: '[AssistantSourceDeliveryProof:A:begin]事实[AssistantSourceDeliveryProof:a:end]',
    userMessage: '请做',
  }
  // A goal of blanks counts as missing, and xphase= does not pass for phase=. The last two cases
  // differ in what is too long: the protected sections alone, or the whole once 8000 characters of
  // conversation are added.
  it.each<[string, object, string]>([
    [
      'lacks what a change needs',
      { canonicalGoal: ' ', skillProcedure: '' },
      'protected-section-missing:canonicalGoal,skillProcedure',
    ],
    [
      'lost the end of a source',
      { requiredContextText: '[AssistantSourceDeliveryProof:a:begin]' },
      'required-context-incomplete',
    ],
    ['has a contract without a phase', { actionContract: 'xphase=plan' }, 'action-contract-phase-invalid'],
    ['has facts but no contract', { actionContract: '' }, 'protected-section-missing:actionContract'],
    ['is too long for its facts', { runtimeLimit: 60 }, 'protected-contract-overflow'],
    ['is too long for its conversation', { historyText: '话'.repeat(8000) }, 'canonical-context-overflow'],
  ])('is refused when it %s', (_name, fields, error) => {
    expect(composeCloudAgentPrompt({ ...whole, ...fields })).toMatchObject({ ok: false, error })
  })

  it('holds everything in order, and shortens only what may be', () => {
    const given = { ...whole, historyText: '对话', legacyActionInstructions: 'x'.repeat(2000) }
    const result = composeCloudAgentPrompt(given)
    if (!result.ok) throw new Error(result.error)
    // Takes the first four characters of each second-level heading, enough to tell the sections
    // apart and to check their order.
    const titles = [...result.prompt.matchAll(/^## (.{4})/gm)].map(([, title]) => title)
    expect(titles).toEqual([
      '系统指令',
      '当前专业',
      '当前回合',
      '兼容动作',
      '当前工作',
      '本轮主机',
      '当前计划',
      '当前来源',
      '最近对话',
      '用户本次',
    ])
    // The 2000 characters of legacy instructions come out as 1400, and ordinaryTruncated reports
    // the cut.
    expect(result.delivery).toMatchObject({
      allowedActionTypes: ['v2_move_node', 'v2_create_node'],
      ordinaryTruncated: true,
      requiredSourceProofs: ['a'],
      sectionCharacters: { legacyActionInstructions: 1400 },
    })
    // A message alone is accepted, so the sections missed above are not required of every prompt.
    expect(composeCloudAgentPrompt({ userMessage: '你好' })).toMatchObject({ ok: true, truncated: false })
  })
})

it('one run of a thread works with a model at a time, in the folder that accepted it', async () => {
  const calls: string[] = []
  // retain returns the same owner, so the releases of the run and of later holders land in one
  // list and can be counted together.
  const owner = {
    run: <Result>(operation: () => Promise<Result>) => operation(),
    retain: () => owner,
    release: () => void calls.push('release'),
  }
  const runtime = { captureRunStorageOwner: () => owner } as never
  const scope = {} as never
  const active: ActiveModelRuns = new Map()
  const first = createAssistantModelRunActivityV1(runtime, scope)
  // The promise stays open until reject, which keeps the first run active while the others try.
  const { promise, reject } = defer()
  const work = first.run(active, 'thread', () => promise)
  const second = createAssistantModelRunActivityV1(runtime, scope)
  await expect(second.run(active, 'thread', async () => {})).rejects.toThrow('ALREADY_ACTIVE')
  await expect(first.run(active, 'thread', async () => {})).rejects.toThrow('ALREADY_ACTIVE')
  // Two attempts were refused but only one release was made, and the first run still holds the
  // thread.
  expect([calls.length, active.get('thread')]).toEqual([1, first])
  expect(await withRetainedModelRunStorageV1(first, async () => 'steered')).toBe('steered')
  reject(new Error('gone'))
  await expect(work).rejects.toThrow('gone')
  // The final counts are read only after settled, because the rejection of work alone does not
  // show that the cleanup is over.
  await first.settled
  expect([calls.length, active.size]).toEqual([3, 0])
})
