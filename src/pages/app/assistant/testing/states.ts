/*
 * Builds the panel's sample states from a small shared story: a finished first run, a follow-up
 * request and some other threads. Helpers layer on each other: `shown` makes a whole state,
 * `working` and `ended` add a second run to it, and `confirming` puts a confirmation on a working
 * run. `STATES` holds functions, so time limits start when a state is asked for, not at load.
 * Messages share one module clock, so the order in which they are built decides their ids and
 * times.
 */
import type { OpenThread, ProjectedMessage, RunProjection } from '#shared/bridge/assistant-projection.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import {
  AUDIO_SCHEMA,
  clean as cleanReview,
  IMAGE_V2_SCHEMA,
  summary as reviewSummary,
} from '#shared/assistant/formats/generation-confirmation.ts'
import {
  clean as cleanPause,
  SCHEMA as PAUSE_SCHEMA,
  summary as pauseSummary,
} from '#shared/assistant/formats/material-limit-pause.ts'
import {
  clean as cleanBudget,
  SCHEMA as BUDGET_SCHEMA,
  summary as budgetSummary,
} from '#shared/assistant/formats/model-budget-confirmation.ts'
import {
  clean as cleanConsent,
  SCHEMA as VOICE_SCHEMA,
  summary as consentSummary,
  TERMS,
} from '#shared/assistant/formats/voice-consent-confirmation.ts'
import type { MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import type { ActivityPhase } from '#shared/assistant/presentation/activity-phases.ts'
import type { MutationConfirmation } from '#shared/assistant/plans/mutation-confirmation.ts'
import {
  cleanAssistantProviderCanvasConfirmationReferenceV2,
  CONFIRMATION_V2_MAX_AGE,
  CONFIRMATION_V2_SCHEMA,
  GENERATION_V2_PREFIX,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { CANVAS_SCOPE, openThread, runProjection, type StandInState } from './stand-in-runtime.ts'

// Every state of the panel, for looking at it and for tests.

const MINUTE = 60_000
/**
 * Fills ids to a fixed length with one repeated character; different letters keep the kinds of
 * sample apart.
 */
const id = (character: string, length: number) => character.repeat(length)

const ANSWER = `这张画布现在有 **12 个节点**，分成三组：

1. **角色设定**：林小满、周叔，各有一张定妆图
2. **第一场 雨夜便利店**：剧本已写好，分镜表有 8 行
3. **配乐**：一段 30 秒的钢琴小样

还缺两样东西：

- 第 5、6 镜没有参考图，描述里提到的*霓虹招牌*也没有设定
- 周叔的声音还没有选

| 镜号 | 景别 | 画面 | 时长 |
| --- | --- | --- | --- |
| 1 | 全景 | 雨中的街角，便利店灯箱忽明忽暗 | 4 秒 |
| 2 | 中景 | 林小满推门进来，抖落伞上的水 | 3 秒 |

图片提示词可以从这里开始：

\`\`\`
雨夜街角的便利店，冷绿色灯箱，积水反光，电影感，35mm
\`\`\`

需要的话我先补上第 5、6 镜的提示词。更多构图参考见 [分镜构图指南](https://example.com/guide)。`

/**
 * Moves forward one minute with each message and is never reset. Constants that read it, such as
 * `OTHERS`, depend on standing after the messages above them.
 */
let clock = 1_790_000_000_000
/**
 * The clock is advanced inside `messageId` and read again for `createdAt`, so the id must stay
 * first for both to carry the same time. As the clock never goes back, ids stay unique even when a
 * state is built twice.
 */
const message = (
  role: 'user' | 'assistant',
  body: string,
  change: Partial<ProjectedMessage> = {},
): ProjectedMessage => ({
  messageId: `m${(clock += MINUTE)}`,
  role,
  source: role === 'user' ? 'user-input' : 'run-final-answer',
  body,
  attachmentRefs: [],
  createdAt: clock,
  runId: null,
  ...change,
})

/**
 * Only the ordinal enters the id: ordinal 5 gives 31 zeros and a 5, whatever the phase. Thoughts
 * and editors can thus point to an activity by building one with the same ordinal.
 */
const activity = (ordinal: number, phase: ActivityPhase, label = ''): MainActivity => ({
  id: `main-activity-${String(ordinal).padStart(32, '0')}`,
  ordinal,
  phase,
  label,
})

const ACTIVITIES = [
  activity(1, 'model-completed'),
  activity(2, 'found', '找到 12 个节点'),
  activity(3, 'read-node', '第一场 雨夜便利店'),
  activity(4, 'media-read', '林小满 定妆图'),
]

/**
 * Tied to the first activity through its id, so reordering `ACTIVITIES` moves this thought to
 * another step.
 */
const THOUGHTS = [
  {
    id: `main-thought-${id('1', 32)}`,
    activityId: ACTIVITIES[0]!.id,
    text: '先看清画布上有哪些内容，再判断分镜和素材之间缺什么。',
    current: false,
  },
]

/**
 * Index 3 is the `media-read` step, whose label is the title of the same image.
 */
const REFERENCES = [
  {
    id: `activity-ref-${id('a', 48)}`,
    activityId: ACTIVITIES[3]!.id,
    kind: 'image' as const,
    nodeId: 'node-1',
    title: '林小满 定妆图',
  },
]

const attachmentRef = encodeAssistantAttachmentRef({
  kind: 'image',
  label: '图片1',
  nodeId: 'node-1',
  nodeTitle: '林小满 定妆图',
  createdAt: 1,
})!

/**
 * The run behind the first question and answer. `shown` adds it to the runs of each state it
 * builds, since `ANSWERED` refers to it by `run-1`.
 */
const finished = runProjection('run-1', {
  status: 'succeeded',
  activities: ACTIVITIES,
  mainUserThoughts: THOUGHTS,
  activityReferences: REFERENCES,
  undo: 'available',
})

const ASKED = message('user', '看看这张画布，告诉我现在有什么、还缺什么', {
  runId: 'run-1',
  attachmentRefs: [attachmentRef],
})
const ANSWERED = [ASKED, message('assistant', ANSWER, { runId: 'run-1' })]
/**
 * Built after `ANSWERED`, so it is one minute newer than the answer.
 */
const NEXT = message('user', '给第 5、6 镜各画一张参考图，冷色调', { runId: 'run-2' })

/**
 * Times are fixed at load relative to the clock, which keeps these threads older than `thread-1`.
 * `run-9` has no run in the state: the list can mark the thread as busy, but reading the thread
 * brings no details for it.
 */
const OTHERS = {
  'thread-2': openThread('thread-2', {
    title: '第二场的对白修改',
    updatedAt: clock - 200 * MINUTE,
    activeRunId: 'run-9',
  }),
  'thread-3': openThread('thread-3', {
    title: '配乐参考和节奏安排，以及片尾字幕的长标题',
    updatedAt: clock - 3000 * MINUTE,
  }),
  'thread-4': openThread('thread-4', { title: '旧的角色设定', state: 'archived', updatedAt: clock - 9000 * MINUTE }),
}

/**
 * Takes the default limits and overrides those for image and video.
 */
const OFFER = {
  schema: 'assistant-execution-modes-v2' as const,
  offerId: `execution-modes-${id('b', 48)}`,
  materialLimits: { ...DEFAULT_LIMITS, image: '50', video: '200' },
  maxGenerationRequests: 8,
}

/**
 * Fields in `thread` win over the defaults for `thread-1`. Its `runIds` hold only the runs passed
 * in, although `finished` is stored in any case; a run passed with the same id replaces the stored
 * one.
 */
function shown(
  thread: Partial<OpenThread>,
  runs: readonly RunProjection[] = [],
  change: Partial<StandInState> = {},
): StandInState {
  const main = openThread('thread-1', {
    title: '雨夜便利店的分镜',
    updatedAt: clock,
    runIds: runs.map(({ runId }) => runId),
    ...thread,
  })
  return {
    threads: { 'thread-1': main, ...OTHERS },
    runs: Object.fromEntries([finished, ...runs].map((run) => [run.runId, run])),
    offer: OFFER,
    ...change,
  }
}

const working = (run: Partial<RunProjection>, thread: Partial<OpenThread> = {}) =>
  shown({ messages: [...ANSWERED, NEXT], activeRunId: 'run-2', ...thread }, [
    finished,
    runProjection('run-2', { activities: ACTIVITIES.slice(0, 3), ...run }),
  ])

/**
 * Adds a fifth, waiting step after the four shared ones. `change` comes last and may replace even
 * the status or the activities.
 */
const confirming = (confirmation: NonNullable<RunProjection['confirmation']>, change: Partial<RunProjection> = {}) =>
  working({
    status: 'waiting-confirmation',
    confirmation,
    activities: [...ACTIVITIES, activity(5, 'waiting-confirmation')],
    ...change,
  })

/**
 * Unlike `working`, it sets no active run, so the thread counts as at rest while `run-2` carries
 * the outcome.
 */
const ended = (run: Partial<RunProjection>) =>
  shown({ messages: [...ANSWERED, NEXT] }, [finished, runProjection('run-2', { activities: ACTIVITIES, ...run })])

/**
 * Defaults describe a dropped connection that may be retried; states with another cause override
 * the class, disposition or `retryable`.
 */
const failure = (message: string, change: Partial<NonNullable<RunProjection['failure']>> = {}) => ({
  stage: 'stream',
  failureClass: 'connection',
  disposition: 'terminal',
  retryable: true,
  message,
  ...change,
})

/**
 * Builds an image or an audio review, valid for 300 seconds from `createdAt`. `confirm-expired`
 * passes a time 400 seconds back, so its review ran out 100 seconds ago.
 */
function review(schema: typeof IMAGE_V2_SCHEMA | typeof AUDIO_SCHEMA, createdAt: number) {
  const isAudio = schema === AUDIO_SCHEMA
  const fields = {
    schema,
    confirmationId: `generate-confirm-${id('c', 48)}`,
    goalRevision: 1,
    nodeTitle: isAudio ? '周叔 旁白' : '第 5 镜 参考图',
    modelTitle: isAudio ? '声音工坊' : '光影 2',
    specLabel: isAudio ? '朗读' : '高清',
    costPoints: isAudio ? 3.5 : 12,
    createdAt,
    expiresAt: createdAt + 300_000,
    review: {
      kind: isAudio ? ('audio' as const) : ('image' as const),
      count: isAudio ? 1 : 4,
      countMin: isAudio ? 1 : 2,
      quoteKind: 'upper_bound' as const,
      aspectRatio: isAudio ? null : '16:9',
      specLabel: isAudio ? '朗读' : '高清',
      durationSeconds: null,
      prompt:
        '雨夜街角的便利店，冷绿色灯箱忽明忽暗，积水里倒映着霓虹招牌，林小满站在屋檐下收伞，回头看向镜头外。电影感，35mm，浅景深。',
      chargePoints: isAudio ? '3.5' : '12',
      ...(isAudio && {
        audioSettings: {
          purpose: 'speech' as const,
          format: 'mp3' as const,
          voice: 'v1',
          voiceLabel: '沉稳男声',
          voiceDescription: null,
          language: null,
        },
      }),
    },
  }
  // The summary is derived from the very fields it goes with, so an edit above cannot leave it out
  // of step.
  return cleanReview({ ...fields, summary: reviewSummary(fields) })
}

/**
 * Both reasons show 20 of 20 points spent and a next charge of 12. They differ in the requests: 8
 * of 8 for `request-limit`, 3 of 8 for `limit-reached`.
 */
function pause(reason: 'limit-reached' | 'request-limit') {
  const fields = {
    schema: PAUSE_SCHEMA,
    confirmationId: `material-pause-${id('d', 48)}`,
    goalRevision: 1,
    kind: 'image' as const,
    limitPoints: '20',
    spentPoints: '20',
    heldPoints: '0',
    unresolvedPoints: '0',
    nextChargePoints: '12',
    requests: reason === 'request-limit' ? 8 : 3,
    requestLimit: 8,
    reason,
    createdAt: 1,
  } as const
  return cleanPause({ ...fields, summary: pauseSummary(fields) })
}

/**
 * The titles are kept apart because the summary is made from them alone; the terms come from the
 * shared format and are not retyped here.
 */
function consent(createdAt: number) {
  const titles = { nodeTitle: '周叔 旁白', sampleTitle: '试音 3.wav' }
  const fields = { schema: VOICE_SCHEMA, confirmationId: `voice-consent-${id('e', 48)}`, goalRevision: 1, terms: TERMS }
  return cleanConsent({
    ...fields,
    ...titles,
    createdAt,
    expiresAt: createdAt + 300_000,
    summary: consentSummary(titles),
  })
}

/**
 * The summary depends only on `maxChargePoints`, which is written twice; change both together.
 */
function budget(createdAt: number) {
  const fields = {
    schema: BUDGET_SCHEMA,
    confirmationId: `model-budget-${id('f', 48)}`,
    goalRevision: 1,
    maxChargePoints: '6',
    maxTurns: 16,
  }
  return cleanBudget({
    ...fields,
    createdAt,
    expiresAt: createdAt + 300_000,
    summary: budgetSummary({ maxChargePoints: '6' }),
  })
}

/**
 * Fourteen lines, so the text confirmation has a long body to lay out.
 */
const newText = Array.from({ length: 14 }, (_, index) => `第 ${index + 1} 镜：雨声渐强，镜头缓缓推近灯箱。`).join('\n')
/**
 * The summary repeats the whole new text, and both read `newText`, so they cannot differ.
 */
const mutation = (createdAt: number): MutationConfirmation => ({
  schema: 'assistant-main-mutation-confirmation-v1',
  confirmationId: `mutation-confirm-${id('a', 48)}`,
  goalRevision: 1,
  nodeTitle: '第一场 雨夜便利店',
  text: newText,
  createdAt,
  expiresAt: createdAt + 300_000,
  summary: `替换「第一场 雨夜便利店」的全部文字；可通过撤销恢复。\n\n新内容：\n${newText}`,
})

function cloudGeneration(createdAt: number) {
  const fields = {
    schema: CONFIRMATION_V2_SCHEMA,
    scope: { ...CANVAS_SCOPE, threadId: 't1', runId: 'r2' },
    requestId: 'request',
    providerRunId: 'provider-run',
    modelCallRef: 'model-call',
    toolCallId: 'tool-call',
    actionId: 'action',
    executionKey: 'execution',
    confirmationId: `confirmation-v2-${id('b', 48)}`,
    intentDigest: id('b', 64),
    toolName: 'tessary_canvas_run_generation',
    capabilityId: 'canvas-run-generation-v2',
    riskLevel: 'paid',
    summary: `${GENERATION_V2_PREFIX}第 5 镜 · 绘境 · 速写 · 1K；2 积分（exact）`,
    goalRevision: 1,
    createdAt,
    expiresAt: createdAt + CONFIRMATION_V2_MAX_AGE,
  }
  // The digest covers all the fields above, summary and times included, and is added only
  // afterwards. A field changed after this line would no longer match it.
  const summaryDigest = digest(CONFIRMATION_V2_SCHEMA, fields)
  return cleanAssistantProviderCanvasConfirmationReferenceV2({ ...fields, summaryDigest })
}

/**
 * The classification follows from the state: `queued` is a queued task, `waiting-choice` is still
 * pending.
 */
const submission = (submissionId: string, body: string, state: 'waiting-choice' | 'queued') => ({
  submissionId,
  body,
  classification: state === 'queued' ? ('queued-task' as const) : ('pending' as const),
  state,
  targetRunId: null,
  createdAt: clock,
})

/**
 * States that use these repeat the ids in `queueOrder`, so a submission added here needs its id
 * added there too.
 */
const QUEUED = [
  submission('s1', '把分镜表导出成适合打印的版本，并检查每一镜的时长是否合计 90 秒', 'queued'),
  submission('s2', '给周叔选一个低沉一点的声音', 'queued'),
  submission('s3', '写三个片名', 'queued'),
]

/**
 * 31 characters repeated 640 times, 19,840 in all, to show how the panel copes with a very long
 * user message.
 */
const SCRIPT = '雨下得很大。便利店的灯箱一闪一闪。林小满推开门，铃铛响了一声。'.repeat(640)

/**
 * Gives 250 pairs, 500 messages, of which each fifth answer is the long one, starting with the
 * first. At 50 messages per read the runtime needs ten reads for all of them. The `old-…` runs are
 * not in the state.
 */
const manyMessages = () =>
  Array.from({ length: 250 }, (_, index) => [
    message('user', `第 ${index + 1} 个问题：这一镜怎么拍更好？`, { runId: `old-${index}` }),
    message('assistant', index % 5 === 0 ? ANSWER : '可以先用全景交代环境，再切到近景。\n\n- 灯光偏冷\n- 雨声渐强', {
      runId: `old-${index}`,
    }),
  ]).flat()

/**
 * The ids are fixed, so a text that grows under them stays the same reply.
 */
const reply = (text: string, current: boolean) => ({
  id: `main-reply-${id('1', 32)}`,
  noteId: `main-note-${id('1', 32)}`,
  text,
  current,
  truncated: false,
})

/**
 * `satisfies` checks each entry but keeps the literal keys, from which `StateName` is derived.
 */
export const STATES = {
  idle: () => shown({ messages: ANSWERED }, [finished]),
  'new-thread': () => ({ threads: {}, runs: {}, offer: OFFER }),
  // Replaces the fourth shared step with one that is still writing. The thought finds it although
  // it is built with another phase, since the id depends on the ordinal alone.
  working: () =>
    working({
      activities: [...ACTIVITIES.slice(0, 3), activity(4, 'writing-prompt', '第 5 镜')],
      mainUserThoughts: [
        {
          ...THOUGHTS[0]!,
          activityId: activity(4, 'model').id,
          current: true,
          text: '第 5 镜需要和第 1 镜的灯箱颜色一致，先把“冷绿色灯箱”写进提示词，再补上雨水和反光。人物站位沿用定妆图里的服装。',
        },
      ],
      mainPublicNotes: [{ id: `main-note-${id('1', 32)}`, ordinal: 9, text: '正在给第 5 镜写提示词', current: true }],
    }),
  // The reply is marked as current and holds the full answer; the page of states shortens and
  // regrows it when asked to stream.
  streaming: () => working({ activities: ACTIVITIES, mainPublicReply: reply(ANSWER, true) }),
  'confirm-image': () => confirming(review(IMAGE_V2_SCHEMA, Date.now()), { canSupplement: true }),
  'confirm-expired': () =>
    confirming(review(IMAGE_V2_SCHEMA, Date.now() - 400_000), { canRefreshGenerationQuote: true }),
  'confirm-edit': () => {
    // Held in a constant because the editor must carry the confirmation's own id and prompt; a
    // second call could also give other times.
    const intent = review(IMAGE_V2_SCHEMA, Date.now())
    return confirming(intent, {
      generationEditor: {
        activityId: activity(5, 'model').id,
        confirmationId: intent.confirmationId,
        operation: 'image.generate',
        profile: {
          specId: 'hd',
          lineId: null,
          operation: 'image.generate',
          parameterSchema: {
            aspectRatio: { type: 'enum', values: ['1:1', '16:9', '9:16'], default: '16:9' },
            imageCount: { type: 'number', min: 1, max: 4, precision: 0, default: 4 },
          },
          referenceRules: [],
          inputLimits: { maxReferences: 0, maxTotalBytes: 0, allowEmptyPrompt: false, maxPromptUtf8Bytes: 8000 },
        },
        referenceRoles: [],
        selection: {
          modelId: 'light-2',
          specId: 'hd',
          prompt: intent.review!.prompt,
          parameters: { aspectRatio: '16:9', imageCount: 4 },
        },
      },
    })
  },
  'confirm-audio': () => confirming(review(AUDIO_SCHEMA, Date.now())),
  'confirm-voice': () => confirming(consent(Date.now())),
  'confirm-budget': () => confirming(budget(Date.now())),
  'confirm-text': () => confirming(mutation(Date.now())),
  'confirm-cloud-generation': () => confirming(cloudGeneration(Date.now())),
  'limit-reached': () => confirming(pause('limit-reached')),
  'request-limit': () => confirming(pause('request-limit')),
  // The run stays active while it waits for an answer; only the last choice accepts free text.
  question: () =>
    working({
      status: 'waiting-clarification',
      clarification: {
        clarificationId: 'q1',
        question: '第 5、6 镜要沿用林小满的定妆图作为参考吗？',
        choices: [
          { choiceId: 'c1', label: '沿用定妆图', allowsFreeText: false },
          { choiceId: 'c2', label: '不用，重新设计服装', allowsFreeText: false },
          { choiceId: 'c3', label: '其他想法', allowsFreeText: true },
        ],
      },
    }),
  'waiting-message': () =>
    working(
      {},
      {
        submissions: [submission('s0', '人物再往左一点', 'waiting-choice'), ...QUEUED],
        queueOrder: ['s1', 's2', 's3'],
      },
    ),
  // Here the queue stands without an active run, whereas `waiting-message` shows it behind a
  // working one.
  queue: () => shown({ messages: ANSWERED, submissions: QUEUED, queueOrder: ['s1', 's2', 's3'] }, [finished]),
  // Only the flag is set: the run keeps its waiting status and stays the thread's active run.
  interrupted: () => working({ interrupted: true }),
  // Canceled, not retryable, yet with undo available for what the run had already done.
  stopped: () =>
    ended({
      status: 'canceled',
      failure: failure('本轮任务已经取消，不会继续等待或执行新的工具动作。', { retryable: false }),
      undo: 'available',
    }),
  // Relies on the defaults of `failure`, so this is the retryable case.
  failed: () => ended({ status: 'failed', failure: failure('连接中断，本轮没有继续执行画布操作。可以直接重试。') }),
  'undo-refused': () =>
    ended({ kind: 'run-control', status: 'failed', failure: failure('本轮未能完成。可以直接重试。') }),
  'too-large': () =>
    ended({
      status: 'failed',
      failure: failure(
        '当前任务需要的上下文超过了这个模型的安全容量。原对话仍已保存；可以精简本次资料，或切换到上下文更大的模型后重试。',
        { failureClass: 'context-too-large', disposition: 'user-review' },
      ),
    }),
  // The outcome is unknown, so retrying is off and the user is asked to look at the results first.
  recovery: () =>
    ended({
      status: 'recovery-required',
      failure: failure(
        '画布操作的最终执行状态尚未确认，本轮已停止。请先核对已有结果，再决定下一步；系统不会自动重做。',
        { retryable: false, disposition: 'user-review' },
      ),
    }),
  'long-text': () =>
    shown({
      title: '一个很长很长的对话标题，用来检查标题栏会不会被撑开或者换行',
      messages: [
        message('user', SCRIPT, { runId: 'run-1' }),
        message('assistant', `没有空格的长串：${id('https', 60)}\n\n\`${id('x', 200)}\``, { runId: 'run-1' }),
        message('user', '这条消息没有开始'),
      ],
    }),
  'many-messages': () => shown({ messages: manyMessages() }),
  'many-threads': () => {
    // Also turns on the notices for two unreadable threads and a pending storage move.
    const state = shown({ messages: ANSWERED }, [finished], { unreadableThreadCount: 2, migrationRequired: true })
    const more = Array.from({ length: 200 }, (_, index) =>
      openThread(`more-${index}`, { title: `第 ${index + 1} 个对话`, updatedAt: clock - index * 90 * MINUTE }),
    )
    // Makes 204 threads. `more-0` has the same time as `thread-1`, but the earlier ones are spread
    // first and the runtime sorts stably, so `thread-1` still opens by default.
    return {
      ...state,
      threads: { ...state.threads, ...Object.fromEntries(more.map((thread) => [thread.scope.threadId, thread])) },
    }
  },
  // With `thread-1` archived, the newest active thread is `thread-2`, and that is what opens by
  // default.
  archived: () => shown({ messages: ANSWERED, state: 'archived' }, [finished]),
  'broken-limits': () => shown({ messages: ANSWERED }, [finished], { offer: null }),
  'no-canvas': () => shown({}),
} satisfies Readonly<Record<string, () => StandInState>>

export type StateName = keyof typeof STATES
export const STREAMED_ANSWER = ANSWER
