/*
 * Throws a coded error under one prefix; returning never lets callers use it inside expressions.
 */
import { codedError } from '#shared/kit/errors.ts'

export function fail(reason: string): never {
  throw codedError(`MANUAL_GENERATION_${reason}`)
}
