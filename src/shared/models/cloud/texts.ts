import { asList } from '#shared/kit/values.ts'

export const isNonBlankText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** The entries of a list that are texts with something in them, as they stand. */
export const nonBlankTexts = (value: unknown): string[] => asList(value).filter(isNonBlankText)

/** A text, number or true as text; everything else is empty. */
export function scalarText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' || value === true ? String(value) : ''
}
