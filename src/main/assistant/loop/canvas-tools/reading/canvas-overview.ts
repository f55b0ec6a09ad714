/*
 * Reduces an untrusted canvas summary to the few overview fields that may reach the model. The
 * value is cleaned first, then its counts and each node are checked, and the frozen result is
 * built from named fields only, so further fields of a node are left out. A missing overview or
 * one unsound node fails the whole read.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { codedError } from '#shared/kit/errors.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'

export interface CanvasOverviewText {
  readonly summary: string
  readonly nodeCount: number
  readonly edgeCount: number
  readonly truncated: boolean
  readonly nodes: readonly {
    readonly name: string
    readonly kind: string
    readonly status: string
    readonly contentSummary: string
    readonly selected: boolean
  }[]
  readonly mediaRead: false
}

function fail(): never {
  throw codedError('HARNESS_CANVAS_READ_UNAVAILABLE')
}

/** Of all that the page says of its canvas, what the model may have. */
export function projectOverview(value: unknown): CanvasOverviewText {
  const { summary, canvasOverview } = cleanAssistantSafeCanvasSummaryV1(value)
  if (!canvasOverview) return fail()
  const { nodeCount, edgeCount, truncated, nodes } = canvasOverview
  const isCount = (count: unknown) => Number.isSafeInteger(count) && (count as number) >= 0
  // Fewer nodes than nodeCount is allowed, more is not: 3 nodes with a count of 10 pass, 11 with a
  // count of 10 fail.
  const isSound =
    isCount(nodeCount) && isCount(edgeCount) && typeof truncated === 'boolean' && nodes.length <= nodeCount
  if (!isSound) fail()
  const shown = nodes.map(({ displayName: name, kind, status, contentSignal: contentSummary, selected }) => {
    const hasTexts = [name, kind, status, contentSummary].every((text) => typeof text === 'string')
    return hasTexts && typeof selected === 'boolean' ? { name, kind, status, contentSummary, selected } : fail()
  })
  return deepFreeze({ summary, nodeCount, edgeCount, truncated, nodes: shown, mediaRead: false })
}
