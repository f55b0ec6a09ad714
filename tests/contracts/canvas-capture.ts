/*
 * Takes one capture through both sides in a single process, for tests and timings. The page begins
 * it and answers with an inventory, from which the main side derives a descriptor and references.
 * The page then completes the capture under those references, and the main side cleans the source
 * that comes back. Both answers of the page pass through overWire.
 */
import { createAssistantCanvasQueryReferencesV2 } from '#main/assistant/context/query-references.ts'
import { cleanAssistantCanvasQuerySourceV2 } from '#main/assistant/context/query-source.ts'
import { createQueryCaptures } from '#pages/assistant/gateway/capture/query-captures.ts'
import type { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { cleanMainQueryCapturePayload } from '#shared/assistant/formats/query-capture.ts'
import { HEX } from '#shared/assistant/plans/testing.ts'

type TestPage = ReturnType<typeof testCanvasHost>

/**
 * The round trip through JSON drops properties that are undefined and yields a fresh copy, so the
 * two sides share no object.
 */
export const overWire = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value
const ref = (word: string) => `${word}-${'a'.repeat(48)}`
export const queryScope = {
  workspaceRef: ref('workspace'),
  projectRef: ref('project'),
  canvasRef: ref('canvas'),
  threadRef: ref('thread'),
  runRef: ref('run'),
}

/** The main process takes a capture of a page's canvas. */
export function captureCanvas(page: TestPage) {
  const captures = createQueryCaptures(() => 4)
  const scope = { ...page.scope, threadId: 'thread', runId: 'run' }
  const identity = { scope, sourceDigest: HEX, captureId: 'capture-1' }
  // Both sides are given this same pair of times, one minute apart.
  const [readAt, expiresAt] = [Date.now(), Date.now() + 60_000]
  const inventory = overWire(captures.begin(page.take()!, { ...identity, queryScope, readAt, expiresAt }))
  const descriptor = readAssistantNodeCapabilityDescriptorV2(cleanAssistantSafeCanvasSummaryV1(inventory.summary))
  const references = createAssistantCanvasQueryReferencesV2(identity)
  // The page knows its entries by private id only, so each reference travels back beside the id
  // that it was made for.
  const named = inventory.entries.map(({ kind, privateId }) => ({
    kind,
    privateId,
    ref: references.ref(kind, privateId),
  }))
  const complete = { phase: 'complete', request: { ...identity, references: named } } as const
  cleanMainQueryCapturePayload(complete, identity)
  const answer = overWire(captures.complete(complete.request))
  const options = { descriptor, references, scope: queryScope, readAt, expiresAt } as never
  const source = cleanAssistantCanvasQuerySourceV2(answer.source, options)
  return { captures, descriptor, identity, inventory, references, source, options }
}
