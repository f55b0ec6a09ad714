/*
 * Turns an unchecked stored list and one request into a new list and an outcome. The mutation
 * function first normalizes what was stored, then checks the request's scope, and only then
 * creates, updates or deletes. Stored entries and newly created ones pass through the same reader,
 * so a new item meets the conditions it will face at the next load. Lists and items are copied
 * instead of changed in place, and a rejection also carries the normalized list. A change lasts
 * only if the caller stores the returned promotions.
 */
import { createHash } from 'node:crypto'
import { MAX_PROJECT_MEMORY_CONTENT_CHARS, type ProjectMemoryPromotion } from '#shared/bridge/memory.ts'
import {
  asList,
  asRecord,
  asText,
  compareTexts,
  isRecord,
  trimmedText,
  type UnknownRecord,
  withoutAbsent,
} from '#shared/kit/values.ts'

// Statements that the user took over from a conversation. Nothing here reads or writes a file.

export const MAX_PROJECT_MEMORY_PROMOTIONS_V2 = 200
const MAX_ID_LENGTH = 160
const RESERVED_IDS = ['__proto__', 'constructor', 'prototype']

/**
 * The lookbehind keeps a match from starting inside a longer word: 'runId: 7' is caught, 'myrunId:
 * 7' is not. Without a g flag the patterns remember no position between calls of test.
 */
const EXECUTABLE_STATE = [
  /<tessary-(?:actions|plan)>/i,
  /(?<![a-z0-9_])(?:runId|actionId|confirmationId|canvasTransactionId|executionKey)\s*[:=]/i,
  /(?<![a-z0-9_])v2_[a-z0-9_]+/i,
]
const TRANSIENT_STATE = [
  /当前选中|当前选择|鼠标位置|当前视口|按这个来|确认执行|拒绝执行|撤销这次移动/,
  /向[右左上下]移动\s*\d+\s*(?:像素|px)/i,
]

type PromotionIssue = 'content-empty-or-oversized' | 'executable-state-forbidden' | 'transient-task-state-forbidden'

/**
 * An id that is too long or reserved becomes the empty string, which callers treat as invalid.
 * Reserved names already mean something on plain objects; the comparison ignores case, so
 * 'Constructor' is refused too.
 */
function exactId(value: unknown): string {
  const id = trimmedText(value)
  return id.length > MAX_ID_LENGTH || RESERVED_IDS.includes(id.toLowerCase()) ? '' : id
}

/**
 * Oversized text becomes empty instead of being cut, so half a statement is never kept. The length
 * is measured after blanks are collapsed and empty lines dropped.
 */
function cleanContent(value: unknown): string {
  const lines = asText(value)
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => line.replace(/[ \t]+/g, ' ').trim())
  const content = lines.filter(Boolean).join('\n').trim()
  return content.length > MAX_PROJECT_MEMORY_CONTENT_CHARS ? '' : content
}

/**
 * Cleaning text twice changes nothing, so raw and already cleaned content get the same verdict.
 * Executable state is reported first when both kinds of pattern match.
 */
export function projectMemoryPromotionContentIssue(value: unknown): PromotionIssue | '' {
  const content = cleanContent(value)
  if (content === '') return 'content-empty-or-oversized'
  if (EXECUTABLE_STATE.some((pattern) => pattern.test(content))) return 'executable-state-forbidden'
  return TRANSIENT_STATE.some((pattern) => pattern.test(content)) ? 'transient-task-state-forbidden' : ''
}

function readPromotion(value: unknown): ProjectMemoryPromotion | undefined {
  const stored = asRecord(value)
  const [createdAt, updatedAt] = [Number(stored.createdAt), Number(stored.updatedAt)]
  const promotion = {
    content: cleanContent(stored.content),
    createdAt,
    memoryId: exactId(stored.memoryId),
    projectId: exactId(stored.projectId),
    scope: 'project',
    sourceCanvasId: exactId(stored.sourceCanvasId),
    sourceMessageId: exactId(stored.sourceMessageId),
    sourceRunId: exactId(stored.sourceRunId) || undefined,
    sourceThreadId: exactId(stored.sourceThreadId),
    updatedAt,
    version: 2,
    workspaceId: exactId(stored.workspaceId),
  } as const
  const hasIds = Object.values(promotion).every((member) => member !== '')
  // Missing times become NaN and fail the finite check; an update may share the moment of creation
  // but not precede it.
  const hasTimes = Number.isFinite(createdAt) && Number.isFinite(updatedAt) && createdAt > 0 && updatedAt >= createdAt
  return hasIds && hasTimes && !projectMemoryPromotionContentIssue(promotion.content)
    ? withoutAbsent<ProjectMemoryPromotion>(promotion)
    : undefined
}

export function normalizeProjectMemoryPromotionsV2(value: unknown): readonly ProjectMemoryPromotion[] {
  const stored = asList(value)
  // A list of more than 400 raw entries is given up as a whole, before any entry is read.
  if (stored.length > 2 * MAX_PROJECT_MEMORY_PROMOTIONS_V2) return []
  const byId = new Map<string, ProjectMemoryPromotion>()
  for (const entry of stored) {
    const promotion = readPromotion(entry)
    // The first valid entry with an id wins; an invalid one does not block a later entry with the
    // same id.
    if (promotion && !byId.has(promotion.memoryId)) byId.set(promotion.memoryId, promotion)
  }
  // Sorting oldest first makes the negative slice keep the newest 200. The id settles equal times,
  // so the order does not depend on how the list was stored.
  return [...byId.values()]
    .sort((a, b) => a.createdAt - b.createdAt || compareTexts(a.memoryId, b.memoryId))
    .slice(-MAX_PROJECT_MEMORY_PROMOTIONS_V2)
}

/**
 * The same parts give the same id. The separator keeps ['ab', 'c'] apart from ['a', 'bc'], and the
 * 42 characters of the result fit the limit for ids.
 */
const memoryIdOf = (parts: readonly string[]) =>
  `project-memory-v2:${createHash('sha256').update(parts.join('\u001f')).digest('hex').slice(0, 24)}`

interface Mutation {
  readonly promotions: readonly ProjectMemoryPromotion[]
}

export type PromotionMutation = Mutation &
  (
    | { readonly ok: false; readonly error: string; readonly status: 'rejected' }
    | {
        readonly ok: true
        readonly status: 'created' | 'duplicate' | 'updated' | 'unchanged' | 'deleted'
        readonly item?: ProjectMemoryPromotion
        readonly deletedCount?: 1
      }
  )

export function applyProjectMemoryPromotionMutationV2(
  stored: unknown,
  sent: unknown,
  now = Date.now(),
): PromotionMutation {
  const promotions = normalizeProjectMemoryPromotionsV2(stored)
  const reject = (error: string): PromotionMutation => ({ ok: false, error, promotions, status: 'rejected' })
  if (!isRecord(sent) || sent.explicitUserAction !== true || !(Number.isFinite(now) && now > 0)) {
    return reject('explicit-user-action-required')
  }
  const request: UnknownRecord = sent
  const [workspaceId, projectId] = [exactId(request.workspaceId), exactId(request.projectId)]
  if (!workspaceId || !projectId) return reject('project-scope-invalid')
  const content = cleanContent(request.content)
  // Found for every action but used only by create and update, so a delete needs no content.
  const issue = projectMemoryPromotionContentIssue(content)
  const isInProject = (each: ProjectMemoryPromotion) => each.workspaceId === workspaceId && each.projectId === projectId

  function create(): PromotionMutation {
    const [canvas, thread, message] = [request.sourceCanvasId, request.sourceThreadId, request.sourceMessageId].map(
      exactId,
    )
    if (issue) return reject(issue)
    if (!canvas || !thread || !message) return reject('source-invalid')
    const isSame = (each: ProjectMemoryPromotion) =>
      isInProject(each) &&
      each.sourceThreadId === thread &&
      each.sourceMessageId === message &&
      each.content === content
    const duplicate = promotions.find(isSame)
    // Looked for before the limit is tested, so repeating a create on a full list still answers
    // 'duplicate'.
    if (duplicate) return { ok: true, item: duplicate, promotions, status: 'duplicate' }
    if (promotions.length >= MAX_PROJECT_MEMORY_PROMOTIONS_V2) return reject('promotion-limit-reached')
    const parts = [workspaceId, projectId, canvas, thread, message, content]
    // The statement that first had this id may have been edited since: the two must not share it.
    const isTaken = promotions.some(({ memoryId }) => memoryId === memoryIdOf(parts))
    // Goes through the reader for stored entries, which also drops an unusable run id instead of
    // rejecting the statement.
    const item = readPromotion({
      content,
      createdAt: now,
      memoryId: memoryIdOf(isTaken ? [...parts, String(now)] : parts),
      projectId,
      sourceCanvasId: canvas,
      sourceMessageId: message,
      sourceRunId: request.sourceRunId,
      sourceThreadId: thread,
      updatedAt: now,
      workspaceId,
    })
    if (!item) return reject('promotion-invalid')
    return { ok: true, item, promotions: [...promotions, item], status: 'created' }
  }

  function update(item: ProjectMemoryPromotion): PromotionMutation {
    if (issue) return reject(issue)
    if (item.content === content) return { ok: true, item, promotions, status: 'unchanged' }
    // The time grows even if the clock went back: with 1000 stored and 900 now, it becomes 1001.
    const updated = { ...item, content, updatedAt: Math.max(now, item.updatedAt + 1) }
    const changed = promotions.map((each) => (each === item ? updated : each))
    return { ok: true, item: updated, promotions: changed, status: 'updated' }
  }

  if (request.action === 'create') return create()
  const memoryId = exactId(request.memoryId)
  // A statement of another project is answered as not found, even when its id is right.
  const item = promotions.find((each) => each.memoryId === memoryId && isInProject(each))
  if (!item) return reject('promotion-not-found')
  if (request.action === 'update') return update(item)
  if (request.action !== 'delete') return reject('action-invalid')
  return { ok: true, deletedCount: 1, promotions: promotions.filter((each) => each !== item), status: 'deleted' }
}
