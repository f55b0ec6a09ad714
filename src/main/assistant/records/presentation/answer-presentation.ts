import { isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { HarnessJournalState } from '../journal/types.ts'

// A model knows the canvas by references that mean nothing to the user and end with their task. Where one slips into
// an answer, the user reads the title behind it.

export interface AnswerPresentation {
  /** By reference. */
  readonly titles: Readonly<Record<string, string>>
}

const REFERENCE = /\b(node|group|edge|port|row|column)-[0-9a-f]{48,64}\b/g
/** A reference that is still being written. */
const UNFINISHED = /\b(?:node|group|edge|port|row|column)-[0-9a-f]{0,64}$/

const NAMELESS: Readonly<Record<string, string>> = {
  node: '该节点',
  group: '该编组',
  edge: '该连线',
  port: '该端口',
  row: '该行',
  column: '该列',
}

const MAX_TITLE = 60

function* recordsIn(value: unknown): Generator<UnknownRecord> {
  if (Array.isArray(value)) for (const item of value) yield* recordsIn(item)
  else if (isRecord(value)) {
    yield value
    for (const member of Object.values(value)) yield* recordsIn(member)
  }
}

function parsed(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    return undefined
  }
}

/** From what the run's tools told the model. */
export function buildMainAnswerPresentation({ toolCalls }: Pick<HarnessJournalState, 'toolCalls'>): AnswerPresentation {
  const titles: Record<string, string> = {}
  for (const { result } of Object.values(toolCalls)) {
    if (!result) continue
    for (const record of recordsIn([result, parsed(result.content)])) {
      const { ref = record.nodeRef, title = record.label } = record
      const isNamed = typeof ref === 'string' && typeof title === 'string' && title.trim() !== ''
      if (isNamed && hasMainAnswerReference(ref)) titles[ref] = [...title.trim()].slice(0, MAX_TITLE).join('')
    }
  }
  return Object.freeze({ titles: Object.freeze(titles) })
}

export const hasMainAnswerReference = (text: string): boolean => text.search(REFERENCE) >= 0

export function presentMainAnswer(text: string, presentation?: AnswerPresentation, isStreaming = false): string {
  const shown = text.replace(REFERENCE, (reference, kind: string) => {
    const title = presentation && Object.hasOwn(presentation.titles, reference) && presentation.titles[reference]
    return title ? `「${title}」` : NAMELESS[kind]!
  })
  return isStreaming ? shown.replace(UNFINISHED, '') : shown
}
