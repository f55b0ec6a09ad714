/*
 * Keeps one memory file per user, with four lists of statements and the history of the candidates
 * they came from. A batch from the assistant is accepted at once and sorted into lists by its
 * words, while a single candidate can also be accepted or dismissed by the user, and list items
 * can be edited or deleted. Every operation that changes something reads the file afresh, computes
 * new lists and replaces the file whole, so no state is kept between calls. Times are taken once
 * per operation, so the stamps of one change agree.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  type CoreAssistantMemory,
  PERSONAL_MEMORY_LISTS,
  type PersonalMemoryBundle,
  type PersonalMemoryList,
  type ResolutionAnswer,
} from '#shared/bridge/memory.ts'
import { asList, asRecord, asText, isOneOf, trimmedText, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { replaceJsonDurable } from '#main/platform/files/text-files.ts'
import {
  findCandidate,
  mergeCandidates,
  normalizePersonalCandidate,
  patchCandidates,
  retainCountOf,
} from './candidates.ts'
import { appendUniqueText, itemText, readMemoryFile } from './memory-record.ts'
import { memoryDecisionOf } from './memory-writes.ts'

export const CORE_ASSISTANT_MEMORY_FILE = 'core-assistant.memory.json'
const MAX_ITEM = 800
const NOTHING_TO_DELETE = '缺少要删除的我的助手记忆。'
const NOTHING_TO_UPDATE = '缺少要更新的我的助手记忆。'
const REASONS = {
  system: '系统自动沉淀到我的助手记忆，用户可在设置中删除。',
  user: '用户确认保存到我的助手记忆。',
  dismiss: '用户忽略这条我的助手记忆候选。',
}

/** The first list of which a word occurs. */
const LIST_WORDS: readonly (readonly [PersonalMemoryList, RegExp])[] = [
  ['modelPreferences', /模型|model|GPT|Claude|DeepSeek|Gemini|默认/],
  ['aestheticPreferences', /审美|风格|画面|色彩|镜头|构图|质感|排版|字体/],
  ['collaborationHabits', /协作|沟通|回复|先|不要|别|每次|以后|流程|验收|截图|打包/],
]

/**
 * The order of the word lists decides: 默认先截图 has words of the model list and of the habits, and
 * goes to modelPreferences because that is tried first. Text without any listed word goes to
 * preferences.
 */
const targetFieldForCandidate = (content: string): PersonalMemoryList =>
  LIST_WORDS.find(([, words]) => words.test(content))?.[0] ?? 'preferences'

/**
 * Items are cut before duplicates are removed, so two long texts that share their first 800
 * characters become one. Blank items go last, once everything is text.
 */
const stringList = (value: unknown) =>
  unique(asList(value).map((item) => itemText(item).slice(0, MAX_ITEM))).filter(Boolean)

/**
 * Builds the record from known fields, so anything else in the stored file is gone after the next
 * write. Lists that are missing become empty, and missing times become the present one.
 */
export function normalizeCoreAssistantMemory(value: unknown): CoreAssistantMemory {
  const stored = asRecord(value)
  const now = new Date().toISOString()
  return {
    version: 1,
    scope: 'application',
    title: '我的助手长期记忆',
    preferences: stringList(stored.preferences),
    aestheticPreferences: stringList(stored.aestheticPreferences),
    collaborationHabits: stringList(stored.collaborationHabits),
    modelPreferences: stringList(stored.modelPreferences),
    candidateSchemaVersion: 2,
    candidates: asList(stored.candidates) as CoreAssistantMemory['candidates'],
    createdAt: asText(stored.createdAt, now),
    updatedAt: asText(stored.updatedAt, now),
  }
}

/** The memory of the user's own assistant, the same in all projects. */
export function createPersonalMemory(userDataPath: string) {
  const memoryPath = join(userDataPath, CORE_ASSISTANT_MEMORY_FILE)

  function write(memory: UnknownRecord | CoreAssistantMemory): void {
    mkdirSync(userDataPath, { recursive: true })
    replaceJsonDurable(memoryPath, memory)
  }
  // The first read also writes the file. Otherwise createdAt would be a new time at each load
  // until something was saved.
  function read(): CoreAssistantMemory {
    const memory = normalizeCoreAssistantMemory(readMemoryFile(memoryPath, () => ({})))
    if (!existsSync(memoryPath)) write(memory)
    return memory
  }
  const change = (
    memory: CoreAssistantMemory,
    changes: Partial<Record<keyof CoreAssistantMemory, unknown>>,
    time: string,
  ) => write({ ...memory, ...changes, updatedAt: time })

  function load(): PersonalMemoryBundle {
    const memory = read()
    return { version: 1, loadedAt: Date.now(), layout: { memoryPath }, memory }
  }

  function appendCandidates(batch: UnknownRecord) {
    const time = Date.now()
    const now = new Date(time).toISOString()
    // The scope is checked before positions are given out, so positions count the statements for
    // the assistant alone. Those that cannot be normalized drop out, and an empty result leaves
    // the file unread.
    const candidates = asList(batch.candidates)
      .filter((candidate) => asRecord(candidate).scope === 'application')
      .flatMap((candidate, position) => normalizePersonalCandidate(candidate, batch, position, time) ?? [])
    if (candidates.length === 0) return { ok: true, savedCount: 0 } as const
    const memory = read()
    // Holds the lists as changed so far in this batch. Each candidate builds on it before falling
    // back to the stored list, or the second statement for a list would undo the first. With MODEL
    // sent twice, the first saves 1 item and the second 0.
    const lists: Partial<Record<PersonalMemoryList, readonly unknown[]>> = {}
    const accepted = candidates.map((candidate) => {
      const field = targetFieldForCandidate(candidate.content)
      const before = lists[field] ?? memory[field]
      const after = (lists[field] = appendUniqueText(before, candidate.content))
      const facts = { decidedBy: 'system', decision: 'confirm', reason: REASONS.system } as const
      return {
        ...candidate,
        status: 'accepted',
        acceptedAt: now,
        acceptedScope: 'application',
        classificationStatus: 'confirmed',
        memoryDecision: memoryDecisionOf(candidate.id, { ...facts, targetScope: 'core-assistant' }, time),
        savedItemCount: after.length - before.length,
      }
    })
    const merged = mergeCandidates(memory.candidates, accepted, retainCountOf(batch.retainCount))
    change(memory, { ...lists, candidates: merged }, now)
    return { ok: true, savedCount: accepted.length, memoryPath } as const
  }

  function resolveCandidate(request: UnknownRecord): ResolutionAnswer {
    const time = Date.now()
    const now = new Date(time).toISOString()
    const candidateId = trimmedText(request.candidateId)
    if (candidateId === '') return { ok: false, error: '缺少候选记忆 ID。' }
    const memory = read()
    const candidate = findCandidate(memory.candidates, candidateId)
    if (!candidate) return { ok: false, error: '没有找到这条候选记忆。' }
    // Any action other than dismiss counts as acceptance, also a missing one.
    const isDismissal = request.action === 'dismiss'
    const decision = memoryDecisionOf(
      candidateId,
      {
        decidedBy: 'user',
        decision: isDismissal ? 'dismiss' : 'confirm',
        reason: isDismissal ? REASONS.dismiss : REASONS.user,
        targetScope: 'core-assistant',
      },
      time,
    )
    const patch = isDismissal
      ? { status: 'dismissed', dismissedAt: now, classificationStatus: 'dismissed' }
      : { status: 'accepted', acceptedAt: now, acceptedScope: 'application', classificationStatus: 'confirmed' }
    const candidates = patchCandidates(memory.candidates, ({ id }) => id === candidateId, {
      ...patch,
      memoryDecision: decision,
    })
    // For a dismissal the field is an empty string, which carries through the next lines: no list
    // is computed, the count is 0, and spreading it into the changes adds nothing. Only the
    // candidate is then patched.
    const targetField = isDismissal ? '' : targetFieldForCandidate(asText(candidate.content))
    const list = targetField && appendUniqueText(memory[targetField], candidate.content)
    const savedItemCount = targetField && list ? list.length - memory[targetField].length : 0
    change(memory, { ...(targetField && { [targetField]: list }), candidates }, now)
    const action = isDismissal ? 'dismiss' : 'accept'
    return { ok: true, action, candidateId, decision, savedItemCount, targetField, targetScope: 'application' }
  }

  function deleteItem(request: UnknownRecord) {
    const [key, value] = [trimmedText(request.key), trimmedText(request.value)]
    if (value === '' || !isOneOf(key, PERSONAL_MEMORY_LISTS)) return { ok: false, error: NOTHING_TO_DELETE } as const
    const now = new Date().toISOString()
    const memory = read()
    // The items were already turned into trimmed text by read(), so plain comparison is enough
    // here. The candidates are stored as they came, which is why their content is trimmed before
    // comparing.
    const left = memory[key].filter((item) => item !== value)
    const isDeleted = ({ content }: UnknownRecord) => trimmedText(content) === value
    const patch = { status: 'deleted', classificationStatus: 'deleted', deletedAt: now }
    // The file is written even when the list had no such item, because a candidate with this text
    // may still have to be marked as deleted.
    change(memory, { [key]: left, candidates: patchCandidates(memory.candidates, isDeleted, patch) }, now)
    return { ok: true, deletedCount: memory[key].length - left.length, key, scope: 'application' } as const
  }

  function updateItem(request: UnknownRecord) {
    const { sourceValues, oldValue, sourceValue } = request
    const key = trimmedText(request.key)
    const value = trimmedText(request.value).slice(0, MAX_ITEM)
    // Several sources come from an entry that stands for more than one stored item. Without an
    // array, oldValue counts, and sourceValue steps in where that is blank.
    const given = Array.isArray(sourceValues) ? sourceValues : [trimmedText(oldValue) || sourceValue]
    const sources = given.map(itemText).filter(Boolean)
    if (!isOneOf(key, PERSONAL_MEMORY_LISTS) || value === '' || sources.length === 0) {
      return { ok: false, error: NOTHING_TO_UPDATE } as const
    }
    const memory = read()
    const position = memory[key].findIndex((item) => sources.includes(item))
    // Drops the sources and also an existing copy of the new value, so it cannot occur twice. From
    // a, b, c with sources a and c and the value d, only b is left, d goes to position 0, and the
    // result is d, b with a count of 2.
    const left = memory[key].filter((item) => item !== value && !sources.includes(item))
    // Without a match the value goes to the end. The other bound is for a list that became shorter
    // than the old position: in n, b, c, changing c to n finds position 2, leaves b alone and
    // inserts at 1.
    const at = position < 0 ? left.length : Math.min(position, left.length)
    change(memory, { [key]: left.toSpliced(at, 0, value) }, new Date().toISOString())
    return { ok: true, key, scope: 'application', updatedCount: memory[key].length - left.length } as const
  }

  return Object.freeze({ load, appendCandidates, resolveCandidate, deleteItem, updateItem })
}
