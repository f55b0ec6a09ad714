/*
 * Pairs four tool names with an argument check and an execution: two read the canvas facts bound
 * to the request, two write to the thread. The reads answer with JSON that is held to a size
 * limit. The writes share one commit step, which runs under the lease if there is one and passes
 * the thread's current cursor to the store. Foreseen refusals come back as rejected or failed
 * answers, while faults that leave the outcome open are thrown. Each execution parses its
 * arguments again and so does not depend on the check having run.
 */
import {
  cleanNodeCapabilityQuery,
  projectAssistantCanvasReadContextV1,
  QUERY_INVALID,
  readAssistantNodeCapabilityViewV1,
} from '#shared/assistant/capabilities/capability-view.ts'
import { SNAPSHOT_INVALID } from '#shared/assistant/capabilities/media-snapshot.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunLease, SharedThreadStore } from '../../store/types.ts'
import * as names from '../catalogue/tool-names.ts'
import { type GrantRecords, readBoundSafeCanvasSummary, uncertain } from './frozen-grant.ts'
import {
  answerOf,
  cleanPromptContent,
  cleanPromptLabel,
  cleanSuggestedTitle,
  cleanText,
  failIntake,
  parseArguments,
  type ToolAnswerV1,
  type ToolRequestV1,
} from './tool-request.ts'

// The four tools of the first catalogue that need no page. A thread takes the same call only once, however often it is
// carried out.

const ATTEMPTS = 3
const CHOICES = ['kind', 'modelChoiceId', 'specChoiceId'] as const
const PROMPT = ['kind', 'content', 'label'] as const

export interface MainToolsStore {
  readonly providerProcessRuns: GrantRecords
  /**
   * The three optional operations may be absent. They are taken off the store and called on their
   * own, so an implementation must not depend on `this`.
   */
  readonly threadStore: Pick<SharedThreadStore, 'getThread'> &
    Partial<
      Pick<SharedThreadStore, 'suggestThreadTitle' | 'appendPresentationArtifact' | 'readPresentationArtifactCommit'>
    >
  /**
   * Without a lease the commit runs directly, outside any turn of the run.
   */
  readonly withProviderLocalToolExecutionLease?: RunLease
}

interface MainTool {
  /** Refuses arguments that the call may not have. */
  readonly check: (request: ToolRequestV1) => unknown
  readonly execute: (request: ToolRequestV1) => Promise<ToolAnswerV1>
}

/**
 * The texts for a thread that does not exist and for a run that is blocked.
 */
interface ThreadRefusals {
  readonly missing: string
  readonly stopped: string
}

const readNothing = ({ input }: ToolRequestV1) => parseArguments(input.argumentsText, [], [])
const readChoices = ({ input }: ToolRequestV1) => parseArguments(input.argumentsText, CHOICES, ['kind'])

/**
 * Names a write by thread, model call and tool call. Nothing in it changes between attempts; the
 * cursor and the time are added at the moment of writing.
 */
const callOf = ({ input, scope, toolCallId }: ToolRequestV1) => ({
  scope: threadScopeOf(scope),
  modelCallRef: cleanText(input.modelCallRef, 'model call reference'),
  toolCallId,
})

function readTitle(request: ToolRequestV1) {
  const { title } = parseArguments(request.input.argumentsText, ['title'], ['title'])
  return { ...callOf(request), runId: request.scope.runId, title: cleanSuggestedTitle(title) }
}

function readPrompt(request: ToolRequestV1) {
  const call = callOf(request)
  const given = parseArguments(request.input.argumentsText, PROMPT, ['kind', 'content'])
  if (given.kind !== 'prompt') failIntake('ARGUMENTS_INVALID', 'presentation is of no known kind')
  const shown = { content: cleanPromptContent(given.content), label: cleanPromptLabel(given.label) }
  return withoutAbsent({ ...call, sourceRunId: request.scope.runId, kind: 'prompt' as const, ...shown })
}

/**
 * The limit counts UTF-8 bytes, not characters: 100 Chinese characters take about 300 bytes. An
 * answer that is too long is replaced by the given text and not cut, since cut JSON could not be
 * parsed.
 */
function readAnswer({ receiptId }: ToolRequestV1, members: object, tooLarge: string): ToolAnswerV1 {
  const resultText = JSON.stringify({ ok: true, mode: 'read-only', ...members })
  return Buffer.byteLength(resultText) <= PROVIDER_STREAM_V1_LIMITS.toolResultBytes
    ? answerOf('succeeded', receiptId, resultText)
    : answerOf('failed', receiptId, tooLarge)
}

/**
 * Keeps no state between calls. The clock is read inside the write callback, so a repeated attempt
 * gets its own time.
 */
export function createMainTools(store: MainToolsStore, now: () => number): Readonly<Record<string, MainTool>> {
  const { providerProcessRuns: records, threadStore, withProviderLocalToolExecutionLease: lease } = store

  async function readContext(request: ToolRequestV1): Promise<ToolAnswerV1> {
    readNothing(request)
    const { input, name: tool, receiptId } = request
    const { schema } = (input.safeCanvasSummary ?? {}) as { readonly schema?: unknown }
    // Tested before the records are read, so a missing or foreign summary gives a failed answer
    // and not an exception.
    if (schema !== SAFE_CANVAS_SUMMARY_SCHEMA) {
      return answerOf('failed', receiptId, '本地 Canvas owner 无法读取本轮绑定的安全画布摘要。')
    }
    // Includes what earlier calls of the run changed, so the model does not read a canvas from
    // before its own actions.
    const canvasSummary = projectAssistantCanvasReadContextV1(await readBoundSafeCanvasSummary(records, request))
    return readAnswer(request, { tool, canvasSummary }, '本地 Canvas owner 读取的安全画布摘要超过工具结果上限。')
  }

  async function readCapabilities(request: ToolRequestV1): Promise<ToolAnswerV1> {
    const query = readChoices(request)
    const { input, name: tool, receiptId } = request
    try {
      // Uses the summary as the request carries it, without the advance over earlier calls that
      // readContext makes.
      const capabilityView = readAssistantNodeCapabilityViewV1(input.safeCanvasSummary, query)
      return readAnswer(request, { tool, capabilityView }, '本地 Canvas owner 读取的节点设置超过工具结果上限。')
    } catch (error) {
      // Two codes are expected and become answers: a query that does not fit is rejected, so that
      // the model can ask again, and an unusable snapshot has failed. Anything else is passed on
      // to the caller.
      const code = errorCode(error)
      if (code === QUERY_INVALID) {
        const text = '节点设置读取条件与本轮冻结快照不匹配，请从节点类型这一层重新读取，不能猜测或近似匹配。'
        return answerOf('rejected', receiptId, text)
      }
      if (code !== SNAPSHOT_INVALID) throw error
      return answerOf('failed', receiptId, '本轮绑定的节点设置快照不可用，不能使用旧设置或猜测值。')
    }
  }

  /** In the run's turn, so that a stop comes before the commit or after it. */
  async function commit<Committed extends { readonly status: string; readonly receiptId: string }>(
    request: ToolRequestV1,
    write: (expected: NonNullable<Awaited<ReturnType<typeof threadStore.getThread>>>['cursor']) => Promise<Committed>,
    { missing, stopped }: ThreadRefusals,
  ): Promise<Committed | ToolAnswerV1> {
    const { receiptId, scope } = request
    // The thread is read inside the repeated step. Reading it once outside would make a second
    // attempt write against the same outdated cursor.
    const operation = () =>
      atCurrentCursor(ATTEMPTS, async () => {
        const thread = await threadStore.getThread({ scope: threadScopeOf(scope) })
        return thread ? write(thread.cursor) : answerOf('rejected', receiptId, missing)
      })
    // The lease spans the reading of the cursor as well as the write. A blocked outcome becomes a
    // rejected answer with the "stopped" text; other outcomes pass through unchanged.
    const committed = await (lease ? lease({ scope }, operation) : operation())
    return committed.status === 'blocked'
      ? answerOf('rejected', receiptId, stopped)
      : (committed as Committed | ToolAnswerV1)
  }

  async function suggestTitle(request: ToolRequestV1): Promise<ToolAnswerV1> {
    const { suggestThreadTitle } = threadStore
    if (!suggestThreadTitle) return answerOf('failed', request.receiptId, '本地对话命名能力当前不可用。')
    const title = readTitle(request)
    const committed = await commit(request, (expected) => suggestThreadTitle({ ...title, expected, now: now() }), {
      missing: '本地 Harness 拒绝了这个命名请求：目标对话不存在。',
      stopped: '本地 Harness 拒绝了这个命名请求：当前运行已经停止。',
    })
    // Refusals and commits share one return type and are told apart by this member, so a commit of
    // the store must not have a member named resultText.
    if ('resultText' in committed) return committed
    // Success carries the receipt of the store, whereas refusals carry the one of the request.
    const receiptId = cleanText(committed.receiptId, 'title receipt id')
    // Any other status leaves open whether the title was taken, so it is thrown and not reported
    // as a failure.
    if (committed.status !== 'accepted') throw uncertain()
    const text = JSON.stringify({ ok: true, kind: 'thread-title', status: 'accepted', receiptId })
    return answerOf('succeeded', receiptId, text)
  }

  async function presentPrompt(request: ToolRequestV1): Promise<ToolAnswerV1> {
    const { appendPresentationArtifact, readPresentationArtifactCommit } = threadStore
    if (!appendPresentationArtifact) return answerOf('failed', request.receiptId, '本地提示词展示能力当前不可用。')
    const card = readPrompt(request)
    const refusals = {
      missing: '本地 Harness 拒绝了这个展示请求：目标对话不存在。',
      stopped: '本地 Harness 拒绝了这个展示请求：当前运行已经停止。',
    }
    const write = commit(request, (expected) => appendPresentationArtifact({ ...card, expected, now: now() }), refusals)
    // After an I/O fault the append may still have been stored, so the same card is looked up. If
    // it is absent, the call has failed and can be repeated; if it is accepted, the flow goes on
    // as though the append had returned it. For any other status, or when the lookup itself fails,
    // the first error is thrown, because that is the one that explains the trouble.
    const committed = await write.catch(async (error: unknown) => {
      if (errorCode(error) !== 'THREAD_STORE_IO_FAILED' || !readPresentationArtifactCommit) throw error
      const found = await readPresentationArtifactCommit(card).catch(() => Promise.reject(error))
      if (found.status === 'absent') {
        return answerOf('failed', request.receiptId, '提示词框未保存，可重新发送本次要求。')
      }
      return found.status === 'accepted' ? found : Promise.reject(error)
    })
    if ('resultText' in committed) return committed
    const receiptId = cleanText(committed.receiptId, 'presentation receipt id')
    const artifactId = cleanText(committed.artifact.artifactId, 'artifact id')
    const contentDigest = cleanText(committed.artifact.contentDigest, 'artifact digest')
    // The commit can come from the append or from the lookup, and both have to be accepted before
    // success is told.
    if (committed.status !== 'accepted') throw uncertain()
    const text = JSON.stringify({ ok: true, kind: 'prompt-presentation', artifactId, contentDigest, receiptId })
    return answerOf('succeeded', receiptId, text)
  }

  // The keys are the names the model calls. Each check uses the same parser as its execution, so
  // both accept the same argument text.
  return {
    [names.READ_CONTEXT_TOOL_NAME]: { check: readNothing, execute: readContext },
    [names.READ_NODE_CAPABILITIES_TOOL_NAME]: {
      check: (request) => cleanNodeCapabilityQuery(readChoices(request)),
      execute: readCapabilities,
    },
    [names.THREAD_TITLE_TOOL_NAME]: { check: readTitle, execute: suggestTitle },
    [names.PRESENT_PROMPT_TOOL_NAME]: { check: readPrompt, execute: presentPrompt },
  }
}
