/*
 * Checks a list of media references, at most 128, and returns frozen copies of its items. A single
 * bad field, unknown key or repeated id refuses the whole list with one error code.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, list, matching, oneOf, text } from '#shared/kit/records.ts'
import { ACTIVITY_ID } from './fields.ts'

/** A medium that an activity used or made. The page asks for its bytes by run and id. */
export interface ActivityReference {
  readonly id: string
  readonly activityId: string
  readonly kind: 'image' | 'video' | 'audio'
  /** Empty when the medium belongs to no node. */
  readonly nodeId: string
  readonly title: string
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_ACTIVITY_REFERENCES_INVALID')
}

/**
 * Empty is allowed, but tabs and line breaks are refused here, unlike in the shown texts of
 * fields.ts.
 */
function lineOf(value: unknown, maxLength: number): string {
  const read = text(value, { maxLength, allowEmpty: true }, fail)
  return /[\u0000-\u001f]/.test(read) ? fail() : read
}

export function clean(value: unknown): readonly ActivityReference[] {
  const references = list(
    value,
    { max: 128 },
    (item): ActivityReference => {
      const reference = exactRecord(item, ['id', 'activityId', 'kind', 'nodeId', 'title'], fail)
      return Object.freeze({
        id: matching(reference.id, /^activity-ref-[0-9a-f]{48}$/, fail),
        activityId: matching(reference.activityId, ACTIVITY_ID, fail),
        kind: oneOf(reference.kind, ['image', 'video', 'audio'], fail),
        nodeId: lineOf(reference.nodeId, 512),
        title: lineOf(reference.title, 120),
      })
    },
    fail,
  )
  // Two references with the same id leave a set of 1 against a length of 2, which fails.
  return new Set(references.map(({ id }) => id)).size === references.length ? references : fail()
}
