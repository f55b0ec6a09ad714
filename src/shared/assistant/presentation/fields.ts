import { codedError } from '#shared/kit/errors.ts'
import { codePointLength } from '#shared/kit/values.ts'

// What the records of a working run, as the page shows them, have in common.

export const ACTIVITY_ID = /^main-activity-[0-9a-f]{32}$/

const FORBIDDEN_CHARACTERS = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

/** A text without half a character has a length; any other fails, whatever record it belongs to. */
export function characters(value: unknown): number {
  if (typeof value === 'string' && !/\p{Surrogate}/u.test(value)) return codePointLength(value)
  throw codedError('MAIN_PUBLIC_PROGRESS_INVALID')
}

export function isShownText(value: unknown, maxCharacters: number): value is string {
  const length = characters(value)
  return length <= maxCharacters && (value as string).trim() !== '' && !FORBIDDEN_CHARACTERS.test(value as string)
}
