/*
 * Reduces a canvas summary to the frozen object given to a task's first turn: its text, its
 * whole-number counts and, where the registry revision calls for it, the workspace facts.
 */
import { publicData } from '#shared/assistant/formats/public-data.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { harnessUsesReliableContext } from '../registry/revisions.ts'
import { workspaceFacts } from './workspace-facts.ts'

/** What a task's first turn is told of the canvas. Made again from itself, it comes out the same. */
export function harnessInitialContext(safeCanvasSummary: unknown, registryRevision: string): JsonObject {
  const summary = publicData(safeCanvasSummary, 'safe Canvas summary')
  const { nodeCount, edgeCount } = asRecord(summary.canvasOverview)
  // A count that is no safe integer, 2.5 for instance, is left out rather than rounded; a summary
  // that is not text becomes empty.
  return Object.freeze<JsonObject>({
    summary: typeof summary.summary === 'string' ? summary.summary : '',
    canvasOverview: Object.freeze({
      ...(Number.isSafeInteger(nodeCount) && { nodeCount: nodeCount as number }),
      ...(Number.isSafeInteger(edgeCount) && { edgeCount: edgeCount as number }),
    }),
    ...(harnessUsesReliableContext(registryRevision) && { workspaceFacts: workspaceFacts(summary) }),
  })
}
