/*
 * Makes a new payload from a canvas payload and a request: one change sets the title, the other
 * adds a question and its answer to the thread of a role. Each first requires that the request
 * names the canvas that the payload holds, then checks the fields it uses, and copies the objects
 * along the changed path instead of writing into its input. Both take their time from one rule,
 * which moves `updatedAt` beyond the stored value.
 */
import {
  asList,
  asRecord,
  asText,
  finiteOr,
  isOneOf,
  isRecord,
  trimmedText,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'

// The two changes that the main process makes to a canvas file by itself. Both are pure.

type PayloadMutation = (payload: WorkflowPayload, request: UnknownRecord, now?: number) => WorkflowPayload

/**
 * Counted in UTF-16 units of the JSON text, not in bytes: a common Chinese character counts as 1,
 * though UTF-8 needs three bytes for it.
 */
const MAX_MESSAGE_JSON_LENGTH = 2_097_152
const GENERAL_ROLE = 'general'

/**
 * The limit applies to the trimmed text, which is also what is returned. A text of exactly
 * `maxLength` passes.
 */
function boundedText(value: unknown, maxLength: number, label: string): string {
  const text = trimmedText(value)
  if (text === '' || text.length > maxLength) throw new Error(`${label}无效。`)
  return text
}

/**
 * Anything that is not a finite number counts as 0, as does a negative one, so a damaged time
 * can't turn the maximum into NaN.
 */
const time = (value: unknown): number => Math.max(0, finiteOr(value, 0))

/** Always later than what the file holds. */
function nextUpdateTime(payload: WorkflowPayload, now: number | undefined, ...lowerBounds: unknown[]): number {
  // A `now` that is NaN, infinite or negative gives way to the real clock.
  const clock = now !== undefined && Number.isFinite(now) && now >= 0 ? now : Date.now()
  // With 5,000 stored, a clock at 4,000 and a bound of 3,000 the result is 5,001; a bound of 9,000
  // would make it 9,000.
  return Math.max(time(payload.workflow.updatedAt) + 1, clock, ...lowerBounds.map(time))
}

function assertSameCanvas(payload: WorkflowPayload, request: UnknownRecord): void {
  const requested = boundedText(request.workflowId, 256, '工作流身份')
  // A missing id on either side throws in `boundedText`, so two empty ids never count as a match.
  if (requested !== boundedText(payload.workflow?.id, 256, '磁盘工作流身份')) {
    throw new Error('工作流身份已经变化，拒绝写入旧结果。')
  }
}

export const applyWorkflowMetadataMutation: PayloadMutation = (payload, request, now) => {
  assertSameCanvas(payload, request)
  const title = boundedText(request.title, 512, '工作流标题')
  const updatedAt = nextUpdateTime(payload, now, request.updatedAt)
  return { ...payload, version: 1, workflow: { ...payload.workflow, title, updatedAt } }
}

function readChatMessage(value: unknown, label: string): UnknownRecord {
  const message = asRecord(value)
  // Called for its refusal only; the message keeps its id as it was sent.
  boundedText(message.id, 256, `${label}消息身份`)
  if (!isOneOf(message.speaker, ['agent', 'user'])) throw new Error(`${label}消息角色无效。`)
  if (typeof message.body !== 'string') throw new Error(`${label}消息内容无效。`)
  const json = JSON.stringify(message)
  if (json.length > MAX_MESSAGE_JSON_LENGTH) throw new Error(`${label}消息过大。`)
  // The copy made through JSON shares no objects with the request and holds exactly the text whose
  // length was checked.
  return asRecord(JSON.parse(json))
}

function readTurn(request: UnknownRecord) {
  const roleId = boundedText(request.roleId, 128, '助手角色')
  boundedText(request.assistantId, 128, '助手身份')
  const statusMessageId = boundedText(request.statusMessageId, 256, '助手状态消息')
  const question = readChatMessage(request.userMessage, '用户')
  return { roleId, statusMessageId, question, answer: readChatMessage(request.message, '助手') }
}

/** The answer takes the place of its status placeholder; committing a turn twice leaves one copy of each message. */
function withTurn(
  current: readonly UnknownRecord[],
  { statusMessageId, question, answer }: ReturnType<typeof readTurn>,
) {
  const messages = current.some(({ id }) => id === question.id) ? current : [...current, question]
  const isReplaced = ({ id }: UnknownRecord) => id === statusMessageId || id === answer.id
  // `place` is the index of the first message to be replaced. Nothing before it is filtered out,
  // so it is also right in `kept`: from question, status, later it is 1, and the answer lands
  // between question and later. Without a match the answer goes to the end.
  const place = messages.findIndex(isReplaced)
  const kept = messages.filter((message) => !isReplaced(message))
  return kept.toSpliced(place < 0 ? kept.length : place, 0, answer)
}

export const applyDetachedAgentTurnMutation: PayloadMutation = (payload, request, now) => {
  assertSameCanvas(payload, request)
  const { draft } = payload
  if (!isRecord(draft)) throw new Error('工作流草稿不存在，拒绝写入后台助手结果。')
  const turn = readTurn(request)
  const { roleId, question, answer } = turn
  const sessions = asRecord(draft.agentProjectSessions)
  const thread = asRecord(asRecord(sessions.threads)[roleId])
  const own = asList(thread.messages).filter(isRecord)
  // The general thread takes over the draft's flat list only while it has no messages of its own;
  // other roles start empty.
  const inherits = own.length === 0 && roleId === GENERAL_ROLE
  const messages = withTurn(inherits ? asList(draft.agentChatMessages).filter(isRecord) : own, turn)

  // The thread must move forward too, even when it is ahead of the canvas: a thread at 7,000 gives
  // at least 7,001. The result is also no earlier than either message.
  const lowerBounds = [time(thread.updatedAt) + 1, question.createdAt, answer.createdAt, request.updatedAt]
  const updatedAt = nextUpdateTime(payload, now, ...lowerBounds)
  const threads = { ...asRecord(sessions.threads), [roleId]: { ...thread, messages, roleId, updatedAt } }
  const agentProjectSessions = {
    ...sessions,
    activeRoleId: asText(sessions.activeRoleId, roleId),
    assistantModeId: asText(sessions.assistantModeId, 'ask-each-step'),
    threads,
    version: 1,
  }
  // The flat list follows the general thread whenever that has a message list, whichever role the
  // turn belongs to. Otherwise the draft's own list stays.
  const general = asRecord(threads[GENERAL_ROLE]).messages
  const agentChatMessages = asList(Array.isArray(general) ? general : draft.agentChatMessages)
  return {
    ...payload,
    version: 1,
    workflow: { ...payload.workflow, updatedAt },
    draft: { ...draft, agentChatMessages, agentProjectSessions },
  }
}

export const PAYLOAD_MUTATIONS = Object.freeze({
  metadata: applyWorkflowMetadataMutation,
  agentTurn: applyDetachedAgentTurnMutation,
})

export type PayloadMutationName = keyof typeof PAYLOAD_MUTATIONS
