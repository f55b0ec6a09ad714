/*
 * Checks the thoughts of a run and hands the caller's own list back. Since nothing is copied or
 * frozen, the caller must not change the list after the check.
 */
import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, type Fail, list, matching } from '#shared/kit/records.ts'
import { ACTIVITY_ID, isShownText } from './fields.ts'

export const MAX_TEXT = 2400
export const MAX_THOUGHTS = 16

/** What the model thinks, in words meant for the user. */
export interface UserThought {
  readonly id: string
  readonly activityId: string
  readonly text: string
  readonly current: boolean
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_USER_THOUGHTS_INVALID')
}

/** The very same list, not a copy. */
export function clean(value: unknown): readonly UserThought[] {
  // Checks the whole thought but returns its id alone. The list built from these ids is dropped,
  // as only the check matters.
  const readId = (item: unknown) => {
    const thought = exactRecord(item, ['id', 'activityId', 'text', 'current'], fail)
    matching(thought.activityId, ACTIVITY_ID, fail)
    boolean(thought.current, fail)
    return isShownText(thought.text, MAX_TEXT) ? matching(thought.id, /^main-thought-[0-9a-f]{32}$/, fail) : fail()
  }
  list(value, { max: MAX_THOUGHTS, distinct: true }, readId, fail)
  return value as readonly UserThought[]
}
