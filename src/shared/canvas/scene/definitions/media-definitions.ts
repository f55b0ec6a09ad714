/*
 * Makes the definitions of media nodes: one frozen definition for materials, and a factory that
 * takes a media kind and a default name. Both spread `commonMembers` for identity, frame, ports
 * and drafts, then add an overview projection and an assistant summary. The two views are worked
 * out from the node's content when they are called, with the same display name and media kind in
 * both, and they store nothing between calls.
 */
import { asText, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_DEFINITION_IDS } from '../../constants.ts'
import { materialDisplayUrl } from '../../draft/media-paths.ts'
import { resultAssetOf } from '../../nodes/aspect-ratio.ts'
import {
  createControlledContentPatch,
  createMediaSessionRequest,
  type ControlledPatchRequest,
} from '../../nodes/node-requests.ts'
import { isMediaKind } from '../../nodes/node-types.ts'
import type { MediaKind } from '../../types.ts'
import { freezeDeep } from '../freeze.ts'
import {
  boundedText,
  commonMembers,
  frozenRecord,
  MEDIA_BUDGET,
  mediaDisplayName,
  NAME_LENGTH,
  pickFields,
  PRESERVING_FALLBACK,
  summarizeAnnotations,
  SUMMARY_LENGTH,
  SURFACE_BUDGET,
} from './members.ts'
import type { DefinedNode, NodeDefinition, OverviewProjection } from './registry.ts'

const MATERIAL_NAME = '素材'
const mediaKindOf = (content: UnknownRecord): MediaKind => (isMediaKind(content.kind) ? content.kind : 'image')

/**
 * `freezeDeep` copies this literal and passes its functions through as they are. The `fallback` at
 * the end replaces the common one whole, so it spreads `PRESERVING_FALLBACK` again; without
 * `preserveOpaquePayload` the registry would refuse the definition.
 */
export const materialNodeDefinition = freezeDeep({
  ...commonMembers('material', ['source']),
  referenceBoundary: {
    read: ({ content }: DefinedNode) => pickFields(content, ['referenceAnnotation']),
    relationAuthority: 'scene-edge-and-explicit-reference-data',
    promptMentionsAreNotRelations: true,
  },
  artifactBoundary: {
    read: ({ content }: DefinedNode) =>
      pickFields(content, ['filePath', 'thumbnailPath', 'objectUrl', 'contentSha256']),
    runtimePlaybackIsNotPersisted: true,
    storageAuthority: 'existing-artifact-storage',
  },
  // `frame` is the node's own, not the result of `geometry.getFrame`, and goes in by reference,
  // since the freeze covers the top level alone. A thumbnail is enough to make `hasPresentation`
  // true.
  overviewProjection: ({ content, frame }: DefinedNode): OverviewProjection =>
    Object.freeze({
      definitionId: NODE_DEFINITION_IDS.material,
      displayName: mediaDisplayName(content, MATERIAL_NAME),
      frame,
      hasPresentation: Boolean(materialDisplayUrl(content) || asText(content.thumbnailPath)),
      kind: 'content',
      mediaKind: mediaKindOf(content),
      sourceMissing: content.sourceMissing === true,
    }),
  activeSurface: {
    activateWhen: ['selected', 'playing', 'scrubbing', 'fullscreen'],
    handoff: 'prepare-then-swap',
    kind: 'content-source',
    mediaVariants: ['image-viewer', 'video-player', 'audio-player'],
    ownership: 'surface-lease-and-media-session',
    resourceKind: 'dom-or-media',
  },
  // A duration of 1234.6 is reported as 1235 and one of -20 as 0, so a reader gets a whole number
  // that is not negative.
  assistantSummary: ({ content }: DefinedNode) =>
    frozenRecord({
      displayName: mediaDisplayName(content, MATERIAL_NAME),
      durationMs: Math.max(0, Math.round(finiteOr(content.durationMs, 0))),
      kind: 'material',
      mediaKind: mediaKindOf(content),
      mimeType: boundedText(content.mimeType, NAME_LENGTH) || undefined,
      sourceMissing: content.sourceMissing === true,
      ...summarizeAnnotations(content),
    }),
  controlledCommandFactory: (request: ControlledPatchRequest) =>
    createControlledContentPatch(NODE_DEFINITION_IDS.material, request),
  resourceBudget: MEDIA_BUDGET,
  fallback: { ...PRESERVING_FALLBACK, recovery: 'retain-resource-references-and-artifact-fields' },
})

export function generationNodeDefinition(kind: MediaKind, defaultName: string): NodeDefinition {
  // Both views spread this, so they agree on the name, the result and the run status of a node.
  const describe = (content: UnknownRecord) => ({
    displayName: mediaDisplayName(content, defaultName),
    hasResult: resultAssetOf(content) !== undefined,
    mediaKind: kind,
    runStatus: asText(content.runStatus, 'idle'),
  })
  return freezeDeep<NodeDefinition>({
    ...commonMembers(kind, ['target', 'source']),
    // Here `kind` is the broad class 'production' and the media kind travels as `mediaKind`; in
    // the summary below, `kind` is the media kind itself.
    overviewProjection: ({ content, frame }) =>
      Object.freeze({ ...describe(content), definitionId: NODE_DEFINITION_IDS[kind], frame, kind: 'production' }),
    assistantSummary: ({ content }) =>
      frozenRecord({
        ...describe(content),
        kind,
        prompt: boundedText(content.prompt, SUMMARY_LENGTH) || undefined,
        ...summarizeAnnotations(content),
      }),
    resourceBudget: kind === 'image' ? SURFACE_BUDGET : MEDIA_BUDGET,
  })
}

export const createAudioMediaSessionRequest = (node: Pick<DefinedNode, 'id' | 'content'>) =>
  createMediaSessionRequest('audio', node)
