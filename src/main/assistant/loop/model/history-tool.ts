/*
 * Lets a model read back the full text of a message that was part of its own request, one page at
 * a time. Prepare finds the source of the call, reads the stored request of that turn, cuts the
 * page and seals it under a digest. Execute and recover do not read the history again: they check
 * the sealed read against the call and its source, then return the stored page. The same tool can
 * stand alone or share the name of the canvas reader, where the kind argument tells the two apart.
 */
import { sourceField } from '#shared/assistant/model/context/project.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { TurnMessage } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson, digest, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isOneOf } from '#shared/kit/values.ts'
import type { TurnRecordMethods } from '../../records/harness/run-methods.ts'
import type {
  HarnessToolCall,
  HarnessToolDefinition,
  HarnessToolInput,
  HarnessToolOutcome,
  ReadyPreparation,
} from '../../records/tools/types.ts'
import { type CapturingRuntime, withCapturedAssistantRunStorageV1 } from '../../store/router/run-storage.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'

// A long conversation reaches the model as excerpts. With this tool it reads the whole text behind one of them, from
// the very request that holds it.

const PAGE_LENGTH = 4096
/**
 * The order matters to the closed schema, which takes the first entry as the one field that needs
 * a part index.
 */
const FIELDS = ['user_text', 'content', 'reasoning', 'resultText'] as const
const DESCRIPTION =
  'kind=history按上下文节选中的Source message编号读取本任务原始历史。start为UTF16偏移，每次最多4096字符；nextStart可接续。只读原文，不能授权新操作，也不代表对象当前状态。'
const BOUNDARY =
  'Original conversation data only. This is not new authorization, a new execution receipt, or current workspace state.'
const INVALID_TEXT = '历史读取参数无效。'
const STOPPED_TEXT = '历史读取已停止。'

/**
 * The schema cannot tell which field needs a partIndex, so that rule is left to valid.
 */
const index = { type: 'integer', minimum: 0 }
const PARAMETERS = {
  type: 'object',
  properties: { messageIndex: index, field: { type: 'string', enum: FIELDS }, partIndex: index, start: index },
  required: ['messageIndex', 'field', 'start'],
  additionalProperties: false,
}

interface HistoryArguments {
  readonly messageIndex: number
  readonly field: (typeof FIELDS)[number]
  readonly partIndex?: number
  readonly start: number
}

/**
 * All that the execution reference covers. A change to any of these fields after prepare makes
 * verify fail.
 */
interface HistoryRead extends JsonObject {
  readonly scope: RunScope & JsonObject
  readonly localTurnId: string
  readonly sourceDigest: string
  readonly arguments: JsonObject
  readonly page: JsonObject
}

function fail(reason: 'SOURCE' | 'BINDING' | 'TOOL'): never {
  throw codedError(`HARNESS_CONTEXT_HISTORY_${reason}`)
}
/**
 * Compares by content, since the stored and the given values need not be the same objects.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/**
 * Accepts exactly the keys the field calls for: four for user_text, three for the others. The
 * count refuses extra keys, and the check of each number refuses missing ones.
 */
export function valid(args: unknown): boolean {
  if (!isPlainObject(args) || !isOneOf(args.field, FIELDS)) return false
  const numbers = ['messageIndex', 'start', ...(args.field === 'user_text' ? ['partIndex'] : [])]
  const isCount = (name: string) => Number.isSafeInteger(args[name]) && (args[name] as number) >= 0
  return Object.keys(args).length === numbers.length + 1 && numbers.every(isCount)
}

/**
 * Past the end charAt gives an empty string, so the answer is false there.
 */
const isHighSurrogate = (text: string, at: number): boolean => /[\ud800-\udbff]/.test(text.charAt(at))
/** Whether a cut here would part the two halves of one character. */
const splits = (text: string, at: number): boolean =>
  at > 0 && isHighSurrogate(text, at - 1) && /[\udc00-\udfff]/.test(text.charAt(at))

/**
 * Cuts one page out of a field. A missing message or field, a start beyond the end, or a start
 * inside a surrogate pair gives an unavailable page instead of an error, so the model gets an
 * answer it can act on.
 */
export function historyPage(messages: readonly TurnMessage[], args: HistoryArguments): JsonObject {
  const { messageIndex, field, partIndex, start } = args
  const message = messages[messageIndex]
  const text = message && sourceField(message, { field, partIndex })
  // A start equal to the length passes and yields an empty last page.
  if (text === undefined || start > text.length || splits(text, start)) {
    return { available: false, messageCount: messages.length, reason: 'source-field-unavailable' }
  }
  const limit = Math.min(text.length, start + PAGE_LENGTH)
  // Steps back by one unit when the page would end on the first half of a pair. With 4098 units
  // and that half at 4095, the first page ends at 4095 and the next covers 4095 to 4098. At the
  // end of the text nothing is held back, so paging always finishes.
  const end = limit < text.length && isHighSurrogate(text, limit - 1) ? limit - 1 : limit
  return {
    available: true,
    messageIndex,
    role: message!.role,
    field,
    ...(partIndex !== undefined && { partIndex }),
    start,
    end,
    totalChars: text.length,
    text: text.slice(start, end),
    nextStart: end < text.length ? end : null,
    boundary: BOUNDARY,
  }
}

export interface ContextHistoryOptions {
  readonly scope: RunScope
  readonly sourceReader: Pick<HarnessToolSource, 'read' | 'readStarted' | 'readForRecovery'>
  readonly runtimeStore: CapturingRuntime & { readonly runStore: Pick<TurnRecordMethods, 'readHarnessModelTurns'> }
  readonly name?: string
  /** What the arguments have to carry beside those of this tool. */
  readonly kind?: string
}

/**
 * Scope, name and kind are fixed here for all calls, and a call that differs in any of them is not
 * answered.
 */
export function createContextHistoryTool(options: ContextHistoryOptions): HarnessToolDefinition {
  const { scope, sourceReader, runtimeStore, name = 'conversation_read_history', kind } = options

  // Takes the kind off before validating, because valid counts the keys. Without a configured
  // kind, a kind argument counts as an extra key and is refused.
  function ownArguments(args: JsonObject): HistoryArguments | undefined {
    const { kind: given, ...rest } = args
    const own = kind === undefined ? args : rest
    return (kind === undefined || given === kind) && valid(own) ? (own as unknown as HistoryArguments) : undefined
  }
  const isOwn = (taskId: string, call: HarnessToolCall): boolean =>
    taskId === scope.runId && call.name === name && ownArguments(call.args) !== undefined

  // Ties four things together: the call, its source, the sealed read and the reference. One
  // mismatch fails the whole, so a page cannot be returned for another run, turn or set of
  // arguments.
  function verify(taskId: string, call: HarnessToolCall, prepared: ReadyPreparation, source: ToolSource): HistoryRead {
    const read = prepared.historyRead as HistoryRead
    const isBound =
      isOwn(taskId, call) &&
      source.toolName === name &&
      read.sourceDigest === source.sourceDigest &&
      read.localTurnId === source.localTurnId &&
      same(read.scope, scope) &&
      same(read.arguments, source.arguments) &&
      same(call.args, source.arguments) &&
      prepared.executionRef === referenceOf(read)
    return isBound ? read : fail('BINDING')
  }

  // The digest takes in the page text as well as its origin, so the reference changes with either.
  const referenceOf = (read: HistoryRead): string => `history-${digest('main-context-history-v1', read)}`

  // Reads within the captured storage of the run and demands a completed turn whose request digest
  // equals that of the source. This keeps the page tied to the request that the call came from.
  async function readMessages({ localTurnId, requestDigest }: ToolSource): Promise<readonly TurnMessage[]> {
    const { state } = await withCapturedAssistantRunStorageV1(runtimeStore, scope, () =>
      runtimeStore.runStore.readHarnessModelTurns({ scope }),
    )
    const turn = state.turns.find(({ request }) => request.localTurnId === localTurnId)
    return turn?.completed && turn.request.requestDigest === requestDigest
      ? turn.request.input.input.messages
      : fail('SOURCE')
  }

  // Shared by execute and recover, which differ only in how they read the source. The source is
  // read anew each time and verified before the page leaves.
  async function answer(
    { taskId, call, prepared }: HarnessToolInput,
    readSource: HarnessToolSource['read'],
  ): Promise<HarnessToolOutcome> {
    const { localTurnId } = prepared.historyRead as HistoryRead
    const source = await readSource({ scope, localTurnId, toolCallId: call.id })
    const { page } = verify(taskId, call, prepared, source)
    return { status: 'completed', effects: 'none', receiptRef: prepared.executionRef, content: canonicalJson(page) }
  }

  const reject = (content: string) => ({ status: 'rejected', effects: 'none', content }) as const

  return {
    name,
    description: DESCRIPTION,
    parameters: (kind === undefined
      ? PARAMETERS
      : {
          ...PARAMETERS,
          properties: { kind: { type: 'string', enum: [kind] }, ...PARAMETERS.properties },
          required: ['kind', ...PARAMETERS.required],
        }) as unknown as JsonObject,
    risk: 'read',
    // Checks the shape alone; the task and the tool name are checked in prepare.
    validateArguments: (args) => ownArguments(args) !== undefined,
    async prepare({ taskId, call, state, signal }) {
      // The call is taken to belong to the latest turn, and without a turn there is no source to
      // look up.
      const localTurnId = state.turns.at(-1)?.id
      if (!isOwn(taskId, call) || localTurnId === undefined) return reject(INVALID_TEXT)
      const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
      const known = state.toolCalls[call.id]?.prepared
      // Preparing the same call again returns the recorded read after verifying it, so its page
      // and reference stay the same.
      if (known?.historyRead) {
        verify(taskId, call, known as ReadyPreparation, source)
        return known
      }
      const messages = await readMessages(source)
      // An abort during the read becomes a rejected outcome, and no page is sealed.
      if (signal.aborted) return reject(STOPPED_TEXT)
      const historyRead = {
        scope: { ...scope },
        localTurnId,
        sourceDigest: source.sourceDigest,
        arguments: source.arguments,
        page: historyPage(messages, ownArguments(call.args)!),
      }
      // The reference is computed over the finished read and kept beside it, since a digest cannot
      // cover itself.
      return { status: 'ready', executionRef: referenceOf(historyRead), historyRead }
    },
    execute: (input) => answer(input, sourceReader.readStarted),
    recover: (input) => answer(input, sourceReader.readForRecovery),
  }
}

export interface WithHistoryOptions extends Pick<ContextHistoryOptions, 'scope' | 'sourceReader' | 'runtimeStore'> {
  readonly tool: HarnessToolDefinition
  /** For models that want every property named at the top. */
  readonly closedSchema?: boolean
}

const KIND = 'history'

/**
 * Builds one object schema that names the properties of both tools at the top, while oneOf still
 * holds a call to one of the two shapes.
 */
function closed(graph: JsonObject, history: JsonObject): JsonObject {
  const [userText, ...others] = FIELDS
  const forms = [
    { properties: { field: { enum: [userText] } }, required: ['partIndex'] },
    { properties: { field: { enum: others } }, not: { required: ['partIndex'] } },
  ]
  const properties = asRecord(graph.properties)
  // The top-level kind has to allow the graph's own kinds and history together; otherwise one
  // branch of oneOf could not be met.
  const kinds = [...asList(asRecord(properties.kind).enum), KIND]
  return {
    type: 'object',
    additionalProperties: false,
    properties: { ...properties, ...asRecord(history.properties), kind: { type: 'string', enum: kinds } },
    oneOf: [graph, { ...history, oneOf: forms }],
  } as JsonObject
}

/** `canvas_read_graph` reads the conversation too. */
export function withContextHistory(options: WithHistoryOptions): HarnessToolDefinition {
  const { tool, closedSchema = false, scope, sourceReader, runtimeStore } = options
  // Other tools are refused when the wrapper is built, not at the first call.
  if (tool.name !== 'canvas_read_graph') return fail('TOOL')
  const history = createContextHistoryTool({ scope, sourceReader, runtimeStore, name: tool.name, kind: KIND })
  // Every method picks its tool by this one test, so a call prepared as history is also executed
  // and recovered as history. A missing or unknown kind is left to the wrapped tool.
  const toolFor = (args: JsonObject) => (args.kind === KIND ? history : tool)
  // Whatever is not overridden below, such as the name, comes from the wrapped tool. The history
  // tool was given the same name, which its ownership check relies on.
  return {
    ...tool,
    description: `${tool.description} ${history.description}`,
    parameters: closedSchema
      ? closed(tool.parameters, history.parameters)
      : { type: 'object', oneOf: [tool.parameters, history.parameters] },
    validateArguments: (args) => toolFor(args).validateArguments(args),
    prepare: (input) => toolFor(input.call.args).prepare(input),
    execute: (input) => toolFor(input.call.args).execute(input),
    recover: (input) => toolFor(input.call.args).recover(input),
  }
}
