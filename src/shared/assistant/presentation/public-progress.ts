/*
 * Checks the notes of a run as one list, because several rules span the notes: rising ordinals,
 * distinct ids and a limit on the characters of all together. The ordinal limit also bounds the
 * main activities.
 */
import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, type Fail, list, matching, safeInteger } from '#shared/kit/records.ts'
import { ACTIVITY_ID, characters, isShownText } from './fields.ts'

export { characters }
export const MAX_NOTE_CHARACTERS = 120
export const MAX_RUN_CHARACTERS = 1200
export const MAX_NOTES = 16
export const MAX_ORDINAL = 20_000

/** A short note by which a working run says how far it is. */
export interface PublicNote {
  readonly id: string
  readonly ordinal: number
  readonly text: string
  readonly current: boolean
  readonly activityId?: string
}

const fail: Fail = () => {
  throw codedError('MAIN_PUBLIC_PROGRESS_INVALID')
}

export function clean(value: unknown): readonly PublicNote[] {
  let lastOrdinal = 0
  let runCharacters = 0
  const notes = list(
    value,
    { max: MAX_NOTES },
    (item): PublicNote => {
      const note = exactRecord(item, ['id', 'ordinal', 'text', 'current'], fail, ['activityId'])
      // Measuring comes first, since it throws on anything but a well-formed string and so keeps
      // the sum a number. Each note may have 120 characters, yet ten such notes already use up the
      // 1200 of the run.
      runCharacters += characters(note.text)
      if (!isShownText(note.text, MAX_NOTE_CHARACTERS) || runCharacters > MAX_RUN_CHARACTERS) return fail()
      lastOrdinal = safeInteger(note.ordinal, { min: lastOrdinal + 1, max: MAX_ORDINAL }, fail)
      return Object.freeze({
        id: matching(note.id, /^main-note-[0-9a-f]{32}$/, fail),
        ordinal: lastOrdinal,
        text: note.text,
        current: boolean(note.current, fail),
        ...('activityId' in note && { activityId: matching(note.activityId, ACTIVITY_ID, fail) }),
      })
    },
    fail,
  )
  const areDistinct = new Set(notes.map(({ id }) => id)).size === notes.length
  // Every note but the last must be finished. An empty list passes.
  return areDistinct && !notes.slice(0, -1).some(({ current }) => current) ? notes : fail()
}
