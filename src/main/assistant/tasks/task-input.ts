/*
 * Turns an unknown value into the frozen input of a model task, or throws an error with the code
 * for invalid public data. The outer object, the canvas reference and the capability are each
 * taken as a snapshot with a closed set of keys, and their values are checked afterwards. The
 * scope is read first, because the canvas reference is accepted only if it belongs to the same
 * canvas and thread.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { boundedText, PUBLIC_DATA_INVALID } from '#shared/assistant/formats/public-data.ts'
import { cleanChoice } from '#shared/assistant/runtime/execution-modes.ts'
import { normalizeAssistantRuntimeModeV1 } from '#shared/assistant/runtime/risk-policy.ts'
import { MAX_MESSAGE_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import { deepFreeze, type JsonObject, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, isOneOf, trimmedText } from '#shared/kit/values.ts'
import type { CanvasRuntimeReference, ModelTaskInput } from './model-task-runtime.ts'
import { attachmentList, fieldId, type RefuseField } from './task-fields.ts'

/**
 * Stricter than the default of 160 in the field helpers, and passed to them explicitly.
 */
const MAX_ID_CODE_POINTS = 128
const MAX_THREADS = 200
const REQUIRED_KEYS = [
  'scope',
  'sourceMessageId',
  'userMessage',
  'attachmentRefs',
  'safeCanvasSummary',
  'canvasRuntimeReference',
  'capability',
] as const
/**
 * The allowed values of each capability. The capability type is asserted after a check against
 * these lists, so they have to agree with it.
 */
const CAPABILITY = {
  answerStreaming: ['native', 'atomic-only'],
  reasoning: ['native', 'summary', 'none'],
  toolEvents: ['native', 'none'],
} as const

const refuse: RefuseField = (text) => {
  throw codedError(PUBLIC_DATA_INVALID, text)
}

/**
 * Copies a value while holding it to the named keys. Optional keys may be missing, but a key
 * outside both lists is refused, so a new field has to be added here before callers can send it.
 */
const exactly = <const Key extends string>(
  value: unknown,
  label: string,
  requiredKeys: readonly Key[],
  optional: readonly Key[] = [],
) => snapshotExact(value, [...requiredKeys, ...optional], { code: PUBLIC_DATA_INVALID, label, requiredKeys })

/** The list of threads must be that of the task's canvas, and name the task's thread once. */
function readCanvasReference(value: unknown, { threadId, ...canvas }: ThreadScope): CanvasRuntimeReference {
  const keys = ['schema', 'storeVersion', 'scopeDigest', 'activeThreadId', 'threadSummaries'] as const
  const reference = exactly<string>(value, 'Canvas runtime reference', keys, ['migration'])
  const threads = asList(reference['threadSummaries']).map(asRecord)
  const isOwn =
    reference['schema'] === 'assistant-runtime-canvas-ref-v1' &&
    reference['storeVersion'] === 1 &&
    reference['scopeDigest'] === scopeDigest(canvas) &&
    reference['activeThreadId'] === threadId &&
    threads.length >= 1 &&
    threads.length <= MAX_THREADS
  if (!isOwn) refuse('Canvas runtime reference is invalid or belongs to another Canvas')
  // Threads that share the id are gathered in "namesakes", so one match leaves that list empty and
  // two matches leave one entry in it.
  const [thread, ...namesakes] = threads.filter((each) => each.threadId === threadId)
  // With no match the time is undefined, which is not a safe integer, so a missing thread is
  // refused by the same test as a malformed one.
  const isNamed =
    trimmedText(thread?.title) !== '' && Number.isSafeInteger(thread?.updatedAt) && (thread!.updatedAt as number) >= 0
  if (!isNamed || namesakes.length > 0) refuse('Canvas runtime reference does not contain the active thread')
  return reference as unknown as CanvasRuntimeReference
}

function readCapability(value: unknown): ModelTaskInput['capability'] {
  const keys = ['answerStreaming', 'reasoning', 'toolEvents'] as const
  const capability = exactly(value, 'model capability', keys)
  // One value outside its list refuses the whole capability; none is replaced by a default.
  return keys.every((key) => isOneOf(capability[key], CAPABILITY[key]))
    ? (capability as ModelTaskInput['capability'])
    : refuse('model capability is invalid')
}

/** What a task is told, before any of it can reach a model. */
export function cleanAssistantModelTaskInputV1(value: unknown): ModelTaskInput {
  const input = exactly<string>(value, 'complex read-only input', REQUIRED_KEYS, ['assistantModeId', 'executionMode'])
  const scope = threadScope(input['scope'])
  // The execution mode appears in the result only if the input had that key, whereas the assistant
  // mode is always set. Freezing goes all the way down, so later holders cannot change what was
  // checked.
  return deepFreeze<ModelTaskInput>({
    scope,
    sourceMessageId: fieldId(input['sourceMessageId'], 'source message id', refuse, MAX_ID_CODE_POINTS),
    userMessage: boundedText(input['userMessage'], 'user message', MAX_MESSAGE_CODE_POINTS),
    attachmentRefs: attachmentList(input['attachmentRefs'], 'attachment references are invalid', refuse),
    safeCanvasSummary: cleanAssistantSafeCanvasSummaryV1(input['safeCanvasSummary']) as unknown as JsonObject,
    assistantModeId: normalizeAssistantRuntimeModeV1(input['assistantModeId']),
    ...('executionMode' in input && { executionMode: cleanChoice(input['executionMode']) }),
    canvasRuntimeReference: readCanvasReference(input['canvasRuntimeReference'], scope),
    capability: readCapability(input['capability']),
  })
}
