/*
 * Checks a chat turn from its request down to the envelopes that a listener gets, with fakes in
 * place of the text runs and the agent coordinator. The first suite goes through `runAgentChat`
 * and looks at which fake was called, what came back and how the answer was cut. The second builds
 * prompts without sending them and looks at their text, their clipping and their measured size.
 * `openChat` makes new fakes and a new list of envelopes at each call, so the counts of one test
 * do not reach another.
 */
import { describe, expect, it, vi } from 'vitest'
import { modelConfigOf } from '#shared/generation/requests/testing.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { runAgentChat, type AgentChat } from './agent-chat.ts'
import type { AnswerEnvelope, ChatResult, ChatRuns } from './answer-delivery.ts'
import { buildCloudPrompt } from './chat-prompt.ts'
import { clipCloudContextText } from './context-clip.ts'
import type { AgentRunCoordinator } from './chat-route.ts'
import { runtimePromptLimit } from './prompt-usage.ts'

/**
 * With this on the model, a task's turn leaves the ordinary text run and needs a coordinator; a
 * turn without that purpose is not affected.
 */
const processStream = { protocol: 'provider-stream-v1', reasoning: 'native', answerStreaming: true, toolEvents: true }
const settings = (binding: object) => {
  const runtime = { appId: 'app', modelId: 'writer', ...binding }
  return modelConfigOf([{ id: 'writer', title: '写手', capability: 'assistant', specs: [], runtime } as never])
}

/**
 * `result` is spread last in both fakes, so a test can override the answer whichever way the turn
 * goes. The `run` fake names no delivery capability, so its answer is handled as a whole one: its
 * charges are taken out and it is cut into pieces.
 */
function openChat(model: object = {}, result: Partial<ChatResult> = {}) {
  const envelopes: AnswerEnvelope[] = []
  const run = vi.fn(async (): Promise<ChatResult> => ({ ok: true, output: '好的\n扣点：2，余额：∞', ...result }))
  const stream = vi.fn(async (_run: object, onDelta: (delta: string) => void): Promise<ChatResult> => {
    onDelta('好')
    return { ok: true, deliveryCapability: 'streaming', output: '好', ...result }
  })
  const runs: ChatRuns = { run, stream }
  const chat = (
    request: AgentChat['request'],
    options: AgentChat['options'] = {},
    providerProcessStream?: AgentRunCoordinator,
  ) =>
    runAgentChat(
      { runs, ...(providerProcessStream && { providerProcessStream }) },
      {
        modelSettings: settings(model),
        cloudSettings: {} as CloudSettings,
        request,
        options,
        onEnvelope: (envelope) => envelopes.push(envelope),
      },
    )
  return { chat, envelopes, run, stream }
}

describe('a turn with the assistant’s cloud model', () => {
  it('streams its answer, or hands a long one over in pieces without its charges', async () => {
    const { chat, envelopes } = openChat()
    expect(await chat({ userMessage: '你好' })).toMatchObject({
      ok: true,
      output: '好',
      diagnostic: { provider: 'tessary-cloud' },
    })
    // The empty final envelope follows once the stream has ended, since no delta can be known as
    // the last while it arrives.
    expect(envelopes.map(({ delta, final }) => [delta, final])).toEqual([
      ['好', false],
      ['', true],
    ])

    // An attached image rules out streaming, so this turn goes through `run`. Without its charge
    // line the answer has 5000 characters, which at 4000 a piece gives 4000 and 1000, the second
    // marked final.
    const whole = openChat({ inputCapabilities: { image: true } }, { output: `${'长'.repeat(5000)}\n扣点：2，余额：∞` })
    const answer = await whole.chat({ userMessage: '看图', referenceAssets: [{ type: 'image' }] })
    expect(answer.output).toBe('长'.repeat(5000))
    expect(whole.envelopes.map(({ delta, final }) => [delta.length, final])).toEqual([
      [4000, false],
      [1000, true],
    ])
  })

  it('sends nothing that the model cannot take or that is not whole', async () => {
    const { chat, run, stream } = openChat()
    expect(await chat({ referenceAssets: [{ type: 'image' }] })).toMatchObject({
      ok: false,
      error: expect.stringContaining('图片'),
    })
    // A goal without an action contract is refused while the prompt is composed, so `diagnostic`
    // carries the delivery report although nothing was sent.
    expect(await chat({ userMessage: '做', canonicalGoal: '目标' })).toMatchObject({ ok: false, diagnostic: {} })
    expect([run, stream].map((each) => each.mock.calls.length)).toEqual([0, 0])
  })

  it('becomes a run of the cloud agent when it belongs to a task', async () => {
    const { chat, stream } = openChat({ processStream })
    const task = { modelPurpose: 'task', userMessage: '做' }
    const handled = { run: vi.fn(async () => ({ handled: true, result: { ok: true } })) }
    // This turn stops before it reaches either fake, which is why the counts below are one each:
    // the handled task and the ordinary chat.
    expect(await chat(task)).toMatchObject({ code: 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE' })
    expect(await chat(task, {}, handled)).toMatchObject({ ok: true })
    expect(await chat({ userMessage: '聊' }, {}, handled)).toMatchObject({ output: '好' })
    expect([handled.run.mock.calls.length, stream.mock.calls.length]).toEqual([1, 1])
  })
})

describe('the text of a turn', () => {
  // Together these fields make a request formal. Without one of the ids or records,
  // `buildCloudPrompt` returns no projection and the `projection!` below would not hold.
  const formal = {
    modelPurpose: 'task',
    streamScope: { runId: 'run' },
    modelCallRef: 'call',
    contextCheckpointId: 'checkpoint',
    contextModel: { modelId: 'writer', status: 'reported', contextTokens: 8192 },
    contextBudget: { totalTokens: 8000, reserveOutputTokens: 192 },
    contextCompaction: { mode: 'none', status: 'not-needed', omissionCount: 0 },
    userMessage: '你好',
  }
  it('tells a model that may change nothing so, and who said what', () => {
    // Written out, this is `phase=forbid` and `allowedActionTypes=none`. The sentence expected
    // below appears when that text equals `ACTION_CONTRACT` and no tool names are given.
    const actionContract = { phase: 'forbid', allowedActionTypes: [] }
    const recentMessages = [
      { speaker: 'user', body: '早' },
      { speaker: 'assistant', assistantId: 'gone', body: '早安' },
    ]
    const prepared = buildCloudPrompt({ actionContract, recentMessages, userMessage: '你好' })
    if (!prepared.ok) throw new Error(prepared.error)
    expect(prepared.prompt).toContain('本轮没有声明可执行工具，只能分析和回答。')
    expect(prepared.prompt).toContain('1. 用户：早\n\n2. 助手：历史助手发言（历史助手）：\n早安')
    expect(prepared.projection).toBeUndefined()
  })

  it('keeps the beginning of what matters most when its facts are too long', () => {
    const index = `V2 当前对话引用：图片1\n${'图'.repeat(3000)}`
    const pack = `## 杂项\n${'杂'.repeat(900)}\n## V2 画布索引\n${index}\n## 项目记忆\n${'忆'.repeat(900)}`
    const clipped = clipCloudContextText(pack, 2900)
    expect(clipped.match(/^## .*$/gm)).toEqual(['## V2 画布索引', '## 项目记忆'])
    // The sum is 2741, under the 2900 asked for; the first section of the pack is gone although it
    // came before the others.
    expect(clipped).toHaveLength(2400 + 320 + 12 + 9)
    expect(clipCloudContextText(pack, 10_000)).toBe(pack)
    expect(clipCloudContextText('', 10)).toBe('')

    const contextBudget = { totalTokens: 12_000 }
    // Facts without a `## ` heading are cut in the middle and not by section, so both the first
    // and the last character must survive.
    const contextText = `起${'事'.repeat(50_000)}止`
    const prepared = buildCloudPrompt({ contextText, contextBudget, userMessage: '你好' })
    expect(prepared.ok && prepared.prompt).toMatch(/起事{1000,}\s+……[^]+……\s+事{500,}止/)
  })

  it('is measured for a task, under a digest that any other tool changes', () => {
    const usageOf = (fields: object) => {
      const { projection, promptDigest } = buildCloudPrompt({ ...formal, ...fields })
      return { projection: projection!, promptDigest }
    }
    const { projection, promptDigest } = usageOf({})
    const { conversation, project, system, tools } = projection.categories
    expect(system + tools + conversation + project).toBe(projection.usedTokens)
    expect(projection).toMatchObject({ capacityStatus: 'reported', safetyBudgetTokens: 8000 })
    // No contract is given here, so tool names change nothing in the prompt's text; the digest has
    // to take them, and their order, from the request.
    expect(usageOf({ toolNames: ['a', 'b'] }).promptDigest).not.toBe(usageOf({ toolNames: ['b', 'a'] }).promptDigest)
    expect(usageOf({}).promptDigest).toBe(promptDigest)
  })

  // Each row holds the budget asked for and the total that comes of it: 600,000 is held at
  // 480,000, 511 gives way to the default in the last argument, and 8000 stays.
  it.each([
    [600_000, 480_000],
    [511, 128_000],
    [8000, 8000],
  ])('has room by its budget of %d tokens', (totalTokens, total) => {
    // The tools are said to fill the whole total, and the prompt still gets 1. A 0 would be read
    // by `composeCloudAgentPrompt` as no limit given, and its own default would apply.
    expect(runtimePromptLimit({ contextBudget: { totalTokens } }, total, 128_000)).toMatchObject({ total, prompt: 1 })
  })
})
