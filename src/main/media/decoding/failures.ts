import { codedError } from '#shared/kit/errors.ts'
import type { Fail } from '#shared/kit/records.ts'

/** A refusal whose message is its code alone, whatever reason a reader gives. */
export function failing(code: string): Fail {
  return () => {
    throw codedError(code)
  }
}
