import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, type Fail, matching } from '#shared/kit/records.ts'
import { isShownText } from './fields.ts'

export const MAX_CHARACTERS = 16_000

/** The reply of the model's current turn while it streams. */
export interface PublicReply {
  readonly id: string
  /** The progress note of the same turn. */
  readonly noteId: string
  readonly text: string
  readonly current: boolean
  /** The reply stopped growing before its end. */
  readonly truncated: boolean
}

const fail: Fail = () => {
  throw codedError('MAIN_PUBLIC_REPLY_INVALID')
}

/** The very same record, not a copy. */
export function clean(value: unknown): PublicReply {
  const reply = exactRecord(value, ['id', 'noteId', 'text', 'current', 'truncated'], fail)
  matching(reply.id, /^main-reply-[0-9a-f]{32}$/, fail)
  matching(reply.noteId, /^main-note-[0-9a-f]{32}$/, fail)
  if (!isShownText(reply.text, MAX_CHARACTERS)) fail()
  boolean(reply.current, fail)
  boolean(reply.truncated, fail)
  return value as PublicReply
}
