import { codePointLength } from '#shared/kit/values.ts'
import { MAX_TEXT } from '#shared/assistant/presentation/user-thoughts.ts'
import type { ThoughtState } from '../model/types.ts'
import { safeParagraph } from './thought-rules.ts'

// Turns a model's reasoning, as it streams, into the thoughts that the user sees. Only whole paragraphs and sentences
// are judged, never a part of a word.

const MAX_PENDING = 8_192
export const MAX_RECEIVED = 131_072
const SLICE = 4_096

export const empty: ThoughtState = Object.freeze({ pending: '', skipping: false, text: '', full: false })

const SENTENCE_BREAK = /(?<=[。！？!?；;])\s*|(?<=\.)\s+(?=[A-Z"“])/u
const SENTENCE_END = /[。！？!?；;]|\.(?=\s|$)/gu

const safeSentences = (paragraph: string): string =>
  paragraph
    .split(SENTENCE_BREAK)
    .map(safeParagraph)
    .filter((sentence) => sentence !== '')
    .join(' ')

export function append(state: ThoughtState, delta: unknown, final = false): ThoughtState {
  if (state.full || typeof delta !== 'string') return state
  const paragraphs = (state.pending + delta).split(/\n\s*\n/u)
  const rest = final ? '' : paragraphs.pop()!
  let { skipping, text } = state
  for (const paragraph of paragraphs) {
    const isDropped = skipping || paragraph.length > MAX_PENDING
    skipping = false
    const kept = isDropped ? '' : safeSentences(paragraph)
    if (kept === '') continue
    const longer = text === '' ? kept : `${text}\n\n${kept}`
    if (codePointLength(longer) > MAX_TEXT) return { pending: '', skipping, text, full: true }
    text = longer
  }
  const isTooLong = rest.length > MAX_PENDING
  return { pending: isTooLong ? '' : rest, skipping: skipping || isTooLong, text, full: false }
}

/** For a summary, whose sentences need not wait for the end of their paragraph. */
export function appendSummary(state: ThoughtState, delta: unknown): ThoughtState {
  if (typeof delta !== 'string') return state
  const joined = state.pending + delta
  const end = [...joined.matchAll(SENTENCE_END)].at(-1)
  if (!end) return append(state, delta)
  const published = end.index + 1
  return append({ ...state, pending: '' }, `${joined.slice(0, published)}\n\n${joined.slice(published)}`)
}

/** The shown part of a whole text. The last paragraph of one that is too long stays unfinished. */
export function filter(text: unknown): string {
  if (typeof text !== 'string') return ''
  let state = empty
  for (let start = 0; start < Math.min(text.length, MAX_RECEIVED) && !state.full; start += SLICE) {
    state = append(state, text.slice(start, Math.min(start + SLICE, MAX_RECEIVED)))
  }
  return (text.length > MAX_RECEIVED ? state : append(state, '', true)).text
}
