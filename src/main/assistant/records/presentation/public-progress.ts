/*
 * Collects what the model said in turns that also called tools, as short notes for the page. It
 * walks the turns from the newest back, within limits on the characters and the number of notes,
 * and returns them oldest first.
 */
import {
  clean,
  MAX_NOTE_CHARACTERS,
  MAX_NOTES,
  MAX_RUN_CHARACTERS,
  type PublicNote,
} from '#shared/assistant/presentation/public-progress.ts'
import { codePointLength } from '#shared/kit/values.ts'
import type { DerivedRunState } from '../runs/types.ts'
import { noteIdOf } from './public-reply.ts'
import { isOver, turnOrdinals } from './streamed-text.ts'

/** A model says what it is about to do before it calls its tools. The newest of these words, as far as they fit. */
export function projectPublicProgressNotes(derived: DerivedRunState): readonly PublicNote[] | undefined {
  const { record, modelTurns, modelSession } = derived
  const ordinals = turnOrdinals(derived)
  const notes: PublicNote[] = []
  let left = MAX_RUN_CHARACTERS
  for (const { request, completed } of (modelTurns?.turns ?? []).toReversed()) {
    const said = modelSession?.turns[request.localTurnId]?.publicReply?.text ?? ''
    const ordinal = ordinals.get(request.localTurnId)
    const hasCalls = (completed?.calls.length ?? 0) > 0
    const text = [...said.trim()].slice(0, MAX_NOTE_CHARACTERS).join('').trim()
    if (!hasCalls || ordinal === undefined || text === '') continue
    left -= codePointLength(text)
    // The first note that does not fit ends the walk, even if an older one would be short enough,
    // so the notes kept have no gap.
    if (left < 0 || notes.length === MAX_NOTES) break
    // A note is current only if its turn is the run's last and the run is not over.
    const isLast = modelTurns!.turns.at(-1)!.request === request
    notes.unshift({ id: noteIdOf(request), ordinal, text, current: isLast && !isOver(record) })
  }
  return notes.length > 0 ? clean(notes) : undefined
}
