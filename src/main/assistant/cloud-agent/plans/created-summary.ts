/*
 * Works out the canvas summary as it stands after a verified creation, from the earlier summary
 * and the context that came with the result. The overview's counts go up by one, the revisions
 * move to those of the context, and a selection that was readable before gets a new context
 * digest. The capability transport is then advanced over both summaries, and the outcome is
 * cleaned again before it is returned.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2 } from '#shared/assistant/capabilities/transport.ts'
import {
  type CreationContext,
  REVISIONS,
  SELECTED_LAYOUT_CONTEXT_SCHEMA,
} from '#shared/assistant/formats/creation-context.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, list, orNull, plainRecord, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { compareTexts, pickMembers } from '#shared/kit/values.ts'
import { cleanAssistantProviderCanvasContextV2 } from '../catalogue/canvas-context.ts'

// The model learns of the node that it made from the verified result alone; the page is not asked again.

/** As the page's overview counts them. */
const TYPE_LABELS = {
  text: '文本基础节点',
  table: '表格基础节点',
  image: '图片基础节点',
  video: '视频基础节点',
  audio: '音频基础节点',
} as const
export type CreatedKind = keyof typeof TYPE_LABELS

const FAMILY = 'ASSISTANT_PROVIDER_CANVAS_CONTINUATION_'
const failFact: Fail = () => {
  throw codedError(`${FAMILY}FACT_INVALID`, 'Canvas overview cannot take the created node')
}

/**
 * At the largest exact integer adding one would no longer be reliable, so the count is refused
 * instead.
 */
function increased(count: number): number {
  if (count < Number.MAX_SAFE_INTEGER) return count + 1
  throw codedError(`${FAMILY}REVISION_INVALID`, 'Canvas overview count cannot advance safely')
}

const count = (value: unknown) => safeInteger(value, { min: 0 }, failFact)

function overviewWith(value: unknown, kind: CreatedKind) {
  const overview = plainRecord(value, failFact)
  // hasOwn keeps inherited names such as toString from passing as a kind.
  if (!Object.hasOwn(TYPE_LABELS, kind) || !Array.isArray(overview.nodes)) return failFact()
  const typeCounts = list(
    overview.typeCounts,
    {},
    (each) => {
      const entry = exactRecord(each, ['count', 'type'], failFact)
      return { count: count(entry.count), type: text(entry.type, {}, failFact) }
    },
    failFact,
  )
  const type = TYPE_LABELS[kind]
  // A type that was not yet on the canvas starts from a fresh entry with count 0. That object is
  // not in the list, so the filter below removes nothing and the type is simply added.
  const known = typeCounts.find((entry) => entry.type === type) ?? { count: 0, type }
  // With 2 text nodes among 5, the text entry becomes 3 and nodeCount becomes 6.
  const counted = { count: increased(known.count), type }
  // Only checks that the number is valid. A new node brings no edge, so the value itself is
  // carried over.
  count(overview.edgeCount)
  return {
    ...overview,
    nodeCount: increased(count(overview.nodeCount)),
    typeCounts: [...typeCounts.filter((entry) => entry !== known), counted].sort((a, b) =>
      compareTexts(a.type, b.type, 'zh-CN'),
    ),
    // The new node is not listed.
    truncated: true,
  }
}

export function projectAssistantVerifiedCreatedSummary(
  summary: SafeCanvasSummary,
  context: CreationContext,
  kind: CreatedKind,
): SafeCanvasSummary {
  const canvasOverview = overviewWith(summary.canvasOverview, kind)
  // Null when the summary holds no readable selection. The creation still goes on, only without a
  // new context digest.
  const selected = orNull(() => cleanAssistantProviderCanvasContextV2(summary))
  const revisions = pickMembers(context, REVISIONS)
  const next = { ...summary, ...revisions, interactionKind: context.interactionKind, creationContext: context }
  // The digest is computed over the old selection with the new revisions, since the selected nodes
  // stay the same while the canvas has moved on.
  const facts = selected && {
    schema: SELECTED_LAYOUT_CONTEXT_SCHEMA,
    ...pickMembers(selected, [
      'scopeDigest',
      'interactionKind',
      'selectedNodeRefs',
      'selectedEdgeRefs',
      'selectedGroupRefs',
      'nodes',
      'visibleEdges',
    ]),
    revisions,
  }
  const advanced = advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2(
    summary,
    { ...next, canvasOverview, ...(facts && { contextDigest: digest(SELECTED_LAYOUT_CONTEXT_SCHEMA, facts) }) },
    kind,
  )
  const projected = cleanAssistantSafeCanvasSummaryV1(advanced)
  // A summary that had a readable selection must still have one after the change, otherwise this
  // throws.
  if (selected) cleanAssistantProviderCanvasContextV2(projected)
  return projected
}
