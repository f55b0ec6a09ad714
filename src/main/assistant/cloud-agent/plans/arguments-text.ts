import { text, type Fail } from '#shared/kit/records.ts'

export const MAX_ARGUMENT_BYTES = 65_536

/** What the model has written for its call. */
export function parseArguments(argumentsText: unknown, fail: Fail, maxBytes = MAX_ARGUMENT_BYTES): unknown {
  const source = text(argumentsText, { maxBytes }, fail)
  try {
    return JSON.parse(source)
  } catch {
    return fail('arguments are not JSON')
  }
}
