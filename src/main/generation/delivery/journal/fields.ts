/*
 * These checks turn values parsed from the stored journal into plain texts, numbers and records. A
 * value that fails ends in the one journal error code, so the schema reader can chain the calls
 * without testing their answers.
 */
import { isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { hasOnlyKeys } from '../../records/results/plain-data.ts'

export const JOURNAL_INVALID = 'GENERATION_PENDING_JOURNAL_INVALID'

export const invalidJournal = (message = '生成 pending journal 损坏或无效。'): Error =>
  fileError(JOURNAL_INVALID, message)

/** Stored numbers may be decimal texts; anything else is not a number. */
export function storedNumber(value: unknown): number {
  // Blank text has to be caught before the conversion: Number('') is 0 and would pass as a real
  // size or time.
  return typeof value === 'number' || trimmedText(value) !== '' ? Number(value) : NaN
}

export function assertJournalText(record: UnknownRecord, field: string): string {
  const text = trimmedText(record[field])
  if (text === '') throw invalidJournal(`生成 pending journal ${field} 缺失。`)
  return text
}

export function assertJournalNumber(record: UnknownRecord, field: string): number {
  const number = storedNumber(record[field])
  if (!Number.isFinite(number) || number < 0) throw invalidJournal(`生成 pending journal ${field} 无效。`)
  return number
}

/**
 * The minimum itself passes: 1 refuses a file of no bytes, while 0 still allows a time of zero.
 */
export function assertWholeNumber(value: unknown, min: number): number {
  const number = storedNumber(value)
  if (!Number.isSafeInteger(number) || number < min) throw invalidJournal()
  return number
}

export function assertOnlyJournalKeys(value: unknown, allowed: readonly string[]): UnknownRecord {
  if (!isRecord(value) || !hasOnlyKeys(value, allowed)) throw invalidJournal()
  return value
}

export const areDistinct = (values: readonly string[]): boolean => new Set(values).size === values.length
