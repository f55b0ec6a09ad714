/*
 * Registers the built-in node definitions and finds the one that serves a node's definition id and
 * version. A draft type name is first turned into its canonical id, and the registry is asked with
 * that. A failed lookup still returns a usable fallback definition next to the id that was asked
 * for, so an unfamiliar node can be placed and shown. The lookups use one shared registry unless
 * they are given another.
 */
import { orNull } from '#shared/kit/records.ts'
import { NODE_DEFINITION_IDS, UNKNOWN_FALLBACK_DEFINITION_ID } from '../../constants.ts'
import { nodeKindOfType } from '../../nodes/node-types.ts'
import { freezeDeep } from '../freeze.ts'
import type { RuntimeNode } from '../types.ts'
import { generationNodeDefinition, materialNodeDefinition } from './media-definitions.ts'
import { COPYING_DRAFT_ADAPTER, PRESERVING_FALLBACK, sidePort } from './members.ts'
import {
  NodeDefinitionRegistry,
  type DefinitionReference,
  type NodeDefinition,
  type ResolvedDefinition,
  type UnknownDefinition,
} from './registry.ts'
import { documentNodeDefinition, tableNodeDefinition, textNodeDefinition } from './structure-definitions.ts'

/**
 * Relies on the node's frame alone and never reads its content, so it works for a node whose data
 * nobody here understands. The zero budget means that it claims no surfaces, media or textures.
 */
export const unknownFallbackDefinition = freezeDeep<NodeDefinition>({
  definitionId: UNKNOWN_FALLBACK_DEFINITION_ID,
  version: 1,
  legacyKinds: [],
  draftAdapter: COPYING_DRAFT_ADAPTER,
  geometry: {
    getFrame: ({ frame }) => frame,
    getPorts: ({ frame }) => [sidePort(frame, 'target'), sidePort(frame, 'source')],
  },
  overviewProjection: ({ frame }) =>
    Object.freeze({ definitionId: UNKNOWN_FALLBACK_DEFINITION_ID, displayName: '未知节点', frame, kind: 'unknown' }),
  assistantSummary: () => Object.freeze({ kind: 'unknown' }),
  resourceBudget: { domSurfaces: 0, mediaElements: 0, textures: 0 },
  fallback: PRESERVING_FALLBACK,
})

export function createBuiltinRegistry(): NodeDefinitionRegistry {
  const registry = new NodeDefinitionRegistry()
  const definitions: readonly NodeDefinition[] = [
    materialNodeDefinition,
    documentNodeDefinition,
    textNodeDefinition,
    tableNodeDefinition,
    generationNodeDefinition('image', '图片'),
    generationNodeDefinition('video', '视频'),
    generationNodeDefinition('audio', '音频'),
    unknownFallbackDefinition,
  ]
  // `register` throws on a definition that it refuses. As the default registry is built on import,
  // a faulty built-in would stop this module from loading.
  for (const definition of definitions) registry.register(definition)
  return registry
}

/** Tests share a process: one that registers definitions takes its own `createBuiltinRegistry()`. */
export const defaultNodeDefinitionRegistry = createBuiltinRegistry()

/**
 * `status` tells the two cases apart; the fallback definition is there only when the lookup
 * failed.
 */
export type NodeDefinitionResolution = { readonly requestedDefinitionId: string } & (
  | ResolvedDefinition
  | (UnknownDefinition & { readonly fallbackDefinition: NodeDefinition })
)

/**
 * A string without a known node kind comes back unchanged, so definitions registered under other
 * ids can still be found.
 */
export function canonicalDefinitionId(definitionIdOrDraftType: string): string {
  const kind = nodeKindOfType(definitionIdOrDraftType)
  return kind ? NODE_DEFINITION_IDS[kind] : definitionIdOrDraftType
}

export function resolveNodeDefinition(
  reference: DefinitionReference,
  registry = defaultNodeDefinitionRegistry,
): NodeDefinitionResolution {
  const requestedDefinitionId = reference.definitionId
  const resolution = registry.resolve({ ...reference, definitionId: canonicalDefinitionId(requestedDefinitionId) })
  if (resolution.status === 'resolved') return Object.freeze({ ...resolution, requestedDefinitionId })
  // The requested id replaces the canonical one here, so an unresolved node keeps the name that it
  // came with.
  return Object.freeze({
    ...resolution,
    definitionId: requestedDefinitionId,
    fallbackDefinition: unknownFallbackDefinition,
    requestedDefinitionId,
  })
}

/** The definition of a runtime node, or nothing when no definition serves its id and version. */
export function definitionOfNode(node: RuntimeNode, registry = defaultNodeDefinitionRegistry): NodeDefinition | null {
  const { definitionId, definitionVersion, content } = node
  const resolution = resolveNodeDefinition({ definitionId, definitionVersion, opaquePayload: content }, registry)
  // The fallback is not returned, so a caller can tell an unknown node from a known one and has to
  // choose the fallback itself, as `projectNodeOverview` does.
  return resolution.status === 'resolved' ? resolution.definition : null
}

/** What an overview shows of a node; the fallback's view when its definition is unknown or throws. */
export function projectNodeOverview(node: RuntimeNode, registry = defaultNodeDefinitionRegistry) {
  const { definitionId, definitionVersion } = node
  // A definition that throws and one that is missing both end in the fallback below, so one broken
  // definition cannot break a whole overview.
  const projection = orNull(() => definitionOfNode(node, registry)?.overviewProjection(node))
  if (projection) return Object.freeze({ ...projection, definitionVersion, resolutionStatus: 'resolved' } as const)
  const fallback = unknownFallbackDefinition.overviewProjection(node)
  // The node's own id overrides the fallback's, so the overview still names what the node claims
  // to be.
  return Object.freeze({ ...fallback, definitionId, definitionVersion, resolutionStatus: 'unknown' } as const)
}
