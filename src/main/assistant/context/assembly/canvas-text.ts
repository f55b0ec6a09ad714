/*
 * Turns a canvas summary into JSON text for a model, in the most detailed of three forms that the
 * token ceiling allows. The full projection is tried first, then a form that keeps the selection
 * and shortened lists, and last a form with counts and a short excerpt. Values of an unexpected
 * type become undefined and are dropped, so a malformed field costs only itself.
 */
import { projectAssistantInitialCanvasSummaryV1 } from '#shared/assistant/capabilities/capability-view.ts'
import { asList, asRecord, isRecord, withoutAbsent } from '#shared/kit/values.ts'
import { utf8Excerpt } from '../continuity-excerpt.ts'
import { tokenUpperBound } from './context-sources.ts'

const MAX_LISTED = 16
const MAX_NODES = 8
const MAX_EXCERPT_BYTES = 240

const textOr = (value: unknown) => (typeof value === 'string' ? value : undefined)
/**
 * Zero is a valid count and is kept; fractions and numeric strings are not.
 */
const countOr = (value: unknown) => (Number.isSafeInteger(value) ? (value as number) : undefined)
const recordOr = (value: unknown) => (isRecord(value) ? value : undefined)

/** The canvas as a model may know it: all of it, or what matters most within the room there is. */
export function boundedCanvasContextText(summary: unknown, tokenCeiling: number): string {
  const whole = asRecord(projectAssistantInitialCanvasSummaryV1(asRecord(summary)))
  const fits = (content: string) => tokenUpperBound(content) <= tokenCeiling
  const full = JSON.stringify(whole)
  if (fits(full)) return full

  const overview = asRecord(whole.canvasOverview)
  const counts = { nodeCount: countOr(overview.nodeCount), edgeCount: countOr(overview.edgeCount) }
  // The list is cut before anything is measured, so the compact form has a bounded number of
  // references.
  const selectedNodeRefs = asList(whole.selectedNodeRefs).slice(0, MAX_LISTED)
  const head = {
    schema: textOr(whole.schema),
    sceneRevision: countOr(whole.sceneRevision),
    contextDigest: textOr(whole.contextDigest),
  }
  // The reported count wins over the list's length, because the list may have been cut: 40
  // selected nodes are still given as 40 although 16 are listed.
  const selectedNodeCount = countOr(whole.selectedNodeCount) ?? selectedNodeRefs.length
  const nodeConfigurationCapabilityOverview = recordOr(whole.nodeConfigurationCapabilityOverview)
  // Nodes are filtered by selection before the cut to eight, so unselected ones can't use up the
  // places. The truncated flag tells the model that the list is partial.
  const compact = JSON.stringify(
    withoutAbsent({
      ...head,
      summary: textOr(whole.summary),
      selectedNodeCount,
      selectedNodeRefs,
      viewport: recordOr(whole.viewport),
      nodeConfigurationCapabilityOverview,
      canvasOverview: withoutAbsent({
        ...counts,
        typeCounts: Array.isArray(overview.typeCounts) ? overview.typeCounts.slice(0, MAX_LISTED) : undefined,
        nodes: asList(overview.nodes)
          .filter((node) => asRecord(node).selected === true)
          .slice(0, MAX_NODES),
        truncated: true,
      }),
    }),
  )
  if (fits(compact)) return compact
  // The last resort gives up the references, viewport and nodes, but still says how much there is.
  return JSON.stringify(
    withoutAbsent({
      ...head,
      summary: utf8Excerpt(textOr(whole.summary) ?? '', MAX_EXCERPT_BYTES),
      selectedNodeCount,
      nodeConfigurationCapabilityOverview,
      canvasOverview: withoutAbsent({ ...counts, truncated: true }),
    }),
  )
}
