/*
 * Throws a coded error, prefixing the given reason with `LOCAL_FRAME_`.
 */
import { codedError } from '#shared/kit/errors.ts'

export function fail(reason: string): never {
  throw codedError(`LOCAL_FRAME_${reason}`)
}
