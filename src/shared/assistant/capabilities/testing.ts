/*
 * Builds a summary that carries a given descriptor in its page form, with digests and revisions
 * that agree wherever they are repeated.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { CREATION_CONTEXT_SCHEMA } from '../formats/creation-context.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '../formats/safe-canvas-summary.ts'
import type { RendererDescriptor } from './renderer-descriptor.ts'
import { NODE_CAPABILITY_TRANSPORT_V2 } from './transport.ts'

// Fixtures for tests and benchmarks.

const HEX = 'a'.repeat(64)

/** A page's summary of an idle canvas that carries the descriptor. */
export function testCapabilitySummary({ mediaConfiguration, ...descriptor }: RendererDescriptor, revision = 3) {
  const { snapshotDigest } = mediaConfiguration
  // Spread into the summary, the binding and the context alike, since the consistency check in the
  // transport compares all three.
  const revisions = {
    contentRevision: revision,
    geometryRevision: revision,
    sceneRevision: revision,
    selectionRevision: revision,
  }
  // Must be complete before the digest at the end is taken, because contextDigest covers every
  // field here except itself.
  const context = {
    schema: CREATION_CONTEXT_SCHEMA,
    scopeDigest: HEX,
    workflowScopeKey: 'k',
    interactionKind: 'idle',
    ...revisions,
    viewportDigest: HEX,
    placementDigest: HEX,
    preservedSceneDigest: HEX,
    nodeConfigurationSnapshotDigest: snapshotDigest,
  }
  // The media snapshot travels beside the descriptor, not inside it; mediaSnapshotDigest ties the
  // two together.
  return {
    schema: SAFE_CANVAS_SUMMARY_SCHEMA,
    summary: '画布',
    scopeDigest: HEX,
    ...revisions,
    nodeConfigurationCapabilities: mediaConfiguration,
    nodeCapabilityDescriptorProtocol: NODE_CAPABILITY_TRANSPORT_V2,
    nodeCapabilityDescriptorBindingV2: {
      scopeDigest: HEX,
      ...revisions,
      nodeConfigurationSnapshotDigest: snapshotDigest,
    },
    nodeCapabilityDescriptorV1: { ...descriptor, mediaSnapshotDigest: snapshotDigest },
    creationContext: { ...context, contextDigest: digest(CREATION_CONTEXT_SCHEMA, context) },
  }
}
