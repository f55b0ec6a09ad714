import { diskRefusal } from '#shared/kit/errors.ts'
import { asRecord, asText } from '#shared/kit/values.ts'

const LEADING_CODE = /^(?:Error: )?(?:[A-Z][A-Z0-9_]+: )?/
const CHINESE = /\p{Script=Han}/u
const PATH_OR_ADDRESS = /[A-Za-z]:[\\/]|\/[^\s/]+\/|\\\\/

/** The sentence of a failure answer or a rejection when it is one for the user; else the surface's own, with the cause when it was the disk. */
export function userSentence(failure: unknown, fallback: string): string {
  const { error, message } = asRecord(failure)
  const sentence = asText(error ?? message ?? failure)
    .replace(LEADING_CODE, '')
    .trim()
  return CHINESE.test(sentence) && !PATH_OR_ADDRESS.test(sentence) ? sentence : fallback + diskRefusal(failure)
}
