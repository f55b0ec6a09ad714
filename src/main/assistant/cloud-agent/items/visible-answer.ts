import type { TokenUsage, FinishReason } from '#shared/assistant/runtime/run-terms.ts'
import { codePointChunks } from '#shared/kit/values.ts'
import { OPEN as MARKER } from '../../records/clarifications/prompt.ts'
import { MAX_DELTA_CODE_POINTS } from '../../records/runs/clean-item.ts'
import type { RunItem } from '../../records/runs/types.ts'
import type { ProviderProjectionIdentity } from '../../records/streams/projection-identity.ts'
import type { ItemPiece } from '../../store/types.ts'
import type { ItemWriter } from './item-writer.ts'

// The answer as the user sees it grow. A question to the user starts with a marker, and nothing from there on is shown.

export interface VisibleAnswerNeeds {
  readonly finalItemId: string
  readonly items: ItemWriter
  readonly findItem: (itemId: string) => Promise<RunItem | undefined>
  readonly onText: () => void
  readonly refuse: (message: string) => never
  readonly refuseRecovery: (message: string) => never
}

/** How much of the end could be the beginning of the marker. */
function heldLength(text: string): number {
  let length = Math.min(text.length, MARKER.length - 1)
  while (!MARKER.startsWith(text.slice(text.length - length))) length -= 1
  return length
}

export function createVisibleAnswer(needs: VisibleAnswerNeeds) {
  const { finalItemId, findItem, items, onText, refuse, refuseRecovery } = needs
  let item: RunItem | undefined
  let [received, held, asks] = ['', '', false]
  /** As far as this call has shown it. After a crash the stored text is ahead of it until the replay has caught up. */
  let shown = ''
  /** Pieces of the item that came together with the next. */
  let waiting: ItemPiece[] = []

  /** What the stored text still lacks of the next piece. */
  function missingOf(piece: string, stored: string): string {
    if (stored.length === shown.length) return piece
    const expected = shown + piece
    if (stored.startsWith(expected)) return ''
    if (expected.startsWith(stored)) return expected.slice(stored.length)
    return refuseRecovery('streamed answer and completed answer do not match')
  }

  async function store(): Promise<void> {
    const [first, ...others] = waiting
    if (!first) return
    waiting = []
    item = await items.append(item!, first, ...others)
    onText()
  }

  async function show(text: string, projection?: ProviderProjectionIdentity): Promise<void> {
    item ??= await findItem(finalItemId)
    item ??= await items.start({ itemId: finalItemId, kind: 'final-answer', source: 'provider-answer' })
    const pieces = codePointChunks(text, MAX_DELTA_CODE_POINTS)
    for (const [index, piece] of pieces.entries()) {
      // The identity stands for one piece: the last, without which the text is not whole.
      if (projection && index === pieces.length - 1) {
        waiting.push({ delta: piece, providerProjection: projection })
      } else {
        await store()
        const delta = missingOf(piece, item.content)
        if (delta !== '') waiting.push({ delta })
        await store()
      }
      shown += piece
    }
  }

  async function take({ delta, providerProjection }: ItemPiece): Promise<void> {
    received += delta
    if (asks || delta === '') return
    const text = held + delta
    const marker = text.indexOf(MARKER)
    asks = marker !== -1
    const end = asks ? marker : text.length - heldLength(text)
    held = asks ? '' : text.slice(end)
    if (end > 0) await show(text.slice(0, end), providerProjection)
  }

  /** Answers once everything is stored that can be shown by now. */
  async function accept(pieces: readonly ItemPiece[]): Promise<void> {
    for (const piece of pieces) await take(piece)
    await store()
  }

  return Object.freeze({
    accept,
    asks: () => asks,
    /** Takes what did not come as a stream, which may be all of it. */
    async reconcile(output: string): Promise<void> {
      if (!output.startsWith(received)) refuse('streamed answer and completed answer do not match')
      await accept([{ delta: output.slice(received.length) }])
      if (held.length > 1) refuse('clarification wrapper is incomplete')
      if (held !== '') await show(held)
      held = ''
    },
    /** Null unless exactly this is shown. */
    async complete(output: string, finishReason: FinishReason, usage: TokenUsage): Promise<RunItem | null> {
      if (item?.content !== output) return null
      return (item = await items.complete(item, finishReason, usage))
    },
    /** What was said before the question. */
    async cancel(): Promise<void> {
      if (item) item = await items.complete(item, 'canceled', { status: 'unknown' })
    },
  })
}
