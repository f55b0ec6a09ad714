import { JSON_PIECE_LENGTH, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { isFrozenCopy, isPlainRecord } from '#shared/canvas/scene/freeze.ts'
import { startSlices } from '#shared/kit/slices.ts'

/** The canvas's lists lie this deep in the payload; what they hold is written record by record. */
const RECORD_DEPTH = 4

export type CanvasWriter = (payload: WorkflowPayload) => Promise<string[]>

/**
 * Gives the pieces of `workflowJsonPieces` without holding the page. It keeps the text of each frozen record, which
 * drafts share until an edit touches it. What is not frozen must not change meanwhile.
 */
export function createCanvasWriter(): CanvasWriter {
  const texts = new WeakMap<object, string>()

  function textOf(value: unknown): string | undefined {
    if (!isFrozenCopy(value)) return JSON.stringify(value)
    const known = texts.get(value) ?? JSON.stringify(value)
    texts.set(value, known)
    return known
  }

  function* write(value: unknown, depth: number, lead: string): Generator<string> {
    if (depth === RECORD_DEPTH || !(Array.isArray(value) || isPlainRecord(value))) {
      const text = textOf(value)
      if (text !== undefined) yield lead + text
    } else if (Array.isArray(value)) {
      yield `${lead}[`
      for (const [index, item] of value.entries())
        yield* write(item === undefined ? null : item, depth + 1, index > 0 ? ',' : '')
      yield ']'
    } else {
      yield `${lead}{`
      let separator = ''
      for (const [key, member] of Object.entries(value)) {
        if (member === undefined) continue
        yield* write(member, depth + 1, `${separator}${JSON.stringify(key)}:`)
        separator = ','
      }
      yield '}'
    }
  }

  return async (payload) => {
    const slices = startSlices()
    const pieces: string[] = []
    let waiting: string[] = []
    let length = 0
    // Joined here: a text that was only appended to is put together by its first reader, all pieces in one task.
    function endPiece(): void {
      pieces.push(waiting.join(''))
      waiting = []
      length = 0
    }
    for (const text of write(payload, 0, '')) {
      waiting.push(text)
      length += text.length
      if (length >= JSON_PIECE_LENGTH) endPiece()
      if (slices.isOver()) await slices.next()
    }
    endPiece()
    return pieces
  }
}
