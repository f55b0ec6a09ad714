/*
 * Reads a stored action log of unknown shape into entries with bounded texts. Entries lacking a
 * required field are dropped before the last twelve are taken, so they use up no place. Nothing is
 * sorted: the stored order must already run from oldest to newest.
 */
import { asList, asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { filled, positive } from '../draft/fields.ts'
import { shortText, shortTexts } from './readers.ts'
import type { ActionLogEntry } from './types.ts'

const MAX_ENTRIES = 12

function normalizeEntry(value: unknown): ActionLogEntry | undefined {
  const entry = asRecord(value)
  const [id, actionType] = [shortText(entry.id, 120), shortText(entry.actionType, 80)]
  const createdAt = positive(entry.createdAt)
  const summary = shortText(entry.summary, 220)
  if (!id || !actionType || !createdAt || !summary) return undefined
  return withoutAbsent({ id, actionType, createdAt, summary, targets: filled(shortTexts(entry.targets, 80, 4)) })
}

/** Oldest first, the newest twelve. */
export const normalizeAssistantActionLog = (stored: unknown): ActionLogEntry[] =>
  asList(stored)
    .flatMap((entry) => normalizeEntry(entry) ?? [])
    .slice(-MAX_ENTRIES)
