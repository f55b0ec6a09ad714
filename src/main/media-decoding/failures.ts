import { codedError } from '../../shared/errors.ts'
import type { Fail } from '../../shared/records.ts'

/** A refusal whose message is its code alone, whatever reason a reader gives. */
export function failing(code: string): Fail {
  return () => {
    throw codedError(code)
  }
}
