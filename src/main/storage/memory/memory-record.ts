import { readFileSync } from 'node:fs'
import { errorCode } from '#shared/kit/errors.ts'
import { asList, clamp, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { recordOrSetAside } from '#main/platform/files/damaged-files.ts'

// What all memory files have in common. Each is read whole, changed and replaced whole, under the owner's gate.

/** Only a missing file gives the defaults; one that is damaged is kept beside the new one. */
export function readMemoryFile(path: string, defaults: () => UnknownRecord): UnknownRecord {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return defaults()
    throw error
  }
  return recordOrSetAside(path, text) ?? defaults()
}

/** Of an item that another program may have written as a number. */
export const itemText = (item: unknown): string => (typeof item === 'number' ? `${item}` : trimmedText(item))

export function appendUniqueText(list: unknown, text: unknown): readonly unknown[] {
  const items = asList(list)
  const added = trimmedText(text)
  return added === '' || items.some((item) => itemText(item) === added) ? items : [...items, added]
}

export function removeStringItem(list: unknown, text: string): readonly unknown[] {
  return asList(list).filter((item) => itemText(item) !== text.trim())
}

/** As a number where it reads as one, within the bounds. */
export function clampNumber(value: unknown, min: number, max: number, fallback: number): number {
  const number = typeof value === 'symbol' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? clamp(number, min, max) : fallback
}
