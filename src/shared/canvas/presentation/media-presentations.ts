/*
 * Turns a media material, or the result of a video or audio node, into one frozen record that a
 * media session can play. A builder returns null for input it does not cover, so callers must
 * handle that case. The session key joins workflow id, node id and resource id; a material's
 * resource id is hashed here from its source, while a generated result brings its own. Playback
 * reports go back through optional callbacks, which only the video and audio builders copy into
 * the record.
 */
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { nonBlank } from '../draft/fields.ts'
import { displayUrl } from '../draft/media-paths.ts'
import { resolveNodeDisplayName } from '../nodes/display-names.ts'
import { isMediaKind, nodeKindOfType } from '../nodes/node-types.ts'
import type { RuntimeNode } from '../scene/types.ts'
import type { Frame, MediaKind, RunStage } from '../types.ts'
import type { AudioPresentation, ProductionPhase, VideoPresentation } from './generation-presentations.ts'
import { computePresentationSourceIdentity } from './source-identity.ts'

/**
 * Node and identity travel together, so a report about a source that has since been replaced can
 * be told from one about the current source.
 */
export interface PresentedSource {
  readonly nodeId: string
  readonly sourceIdentity: string
}

export interface PresentationStatusEvent extends PresentedSource {
  readonly status: 'ready' | 'failed'
}

export interface SourceHandoffEvent extends PresentedSource {
  readonly token: string
}

export interface MediaPresentationCallbacks {
  readonly onIntrinsicSize?: (event: PresentedSource & { readonly width: number; readonly height: number }) => void
  /** Answers whether it took the report. */
  readonly onPresentationStatus?: (event: PresentationStatusEvent) => boolean
  readonly onSourceReady?: (event: SourceHandoffEvent) => void
  readonly onSourceError?: (event: SourceHandoffEvent & { readonly reason?: string }) => void
}

/** What a media session needs to play one node. */
export interface MediaPresentation extends MediaPresentationCallbacks {
  readonly frame: Frame
  readonly kind: MediaKind
  readonly missing: boolean
  readonly nodeId: string
  /**
   * The picture itself for an image material, the thumbnail for other materials, and empty for an
   * audio result.
   */
  readonly posterUrl: string
  readonly resourceId: string
  readonly sessionKey: string
  readonly sourceIdentity: string
  readonly sourceUrl: string
  readonly title: string
  readonly workflowId: string
  readonly zIndex: number
  /** Absent for a material. */
  readonly productionPhase?: ProductionPhase
  readonly productionRunProgress?: number | null
  readonly productionRunStage?: RunStage
  /**
   * Set only for a video that carries a token; the two handoff callbacks are present under the
   * same condition.
   */
  readonly sourceHandoffToken?: string
}

/** A short id part without separators; a source may be a data address of many megabytes. */
export function encodeIdPart(text: string): string {
  // Two 32-bit hashes run side by side, the second seeded with the length. Every character is
  // read, yet the result stays at 16 hex digits: empty text gives 811c9dc500000000. Different
  // texts can in principle collide, so this is no proof of equal content.
  let [first, second] = [0x811c9dc5, text.length]
  for (let index = 0; index < text.length; index += 1) {
    // Math.imul keeps the exact low 32 bits; a plain product could pass the range in which numbers
    // are exact.
    first = Math.imul(first ^ text.charCodeAt(index), 0x01000193)
    second = Math.imul(second ^ (second >>> 15) ^ text.charCodeAt(index), 0x85ebca6b)
  }
  // The xor and imul results are signed, so the shift by zero makes them unsigned before printing;
  // a negative half would otherwise carry a minus sign.
  return [first, second].map((half) => (half >>> 0).toString(16).padStart(8, '0')).join('')
}

export function workflowIdOfScope(workflowScopeKey: string): string {
  // A blank scope, "local" and " local " all give the same workflow id.
  return `workflow-${encodeIdPart(workflowScopeKey.trim() || 'local')}`
}

export function projectMaterialMediaPresentation(node: RuntimeNode, workflowScopeKey = ''): MediaPresentation | null {
  const { id: nodeId, content } = node
  const { kind } = content
  if (nodeKindOfType(node.definitionId) !== 'material' || !isMediaKind(kind)) return null
  const path = trimmedText(content.filePath) || trimmedText(content.objectUrl)
  const sourceUrl = displayUrl(path)
  const thumbnailPath = nonBlank(content.thumbnailPath)
  const contentSha256 = nonBlank(content.contentSha256)
  const asset = { contentSha256, id: nonBlank(content.assetId) ?? nodeId, path, thumbnailPath }
  // An image takes the shared identity, which can rest on its content digest. Other kinds hash the
  // address, so a moved video counts as a new source; without an address the node id keeps missing
  // sources apart.
  const sourceIdentity =
    kind === 'image'
      ? computePresentationSourceIdentity({ asset, nodeId, workflowScopeKey })
      : `source-${encodeIdPart(sourceUrl || `${nodeId}:missing`)}`
  const workflowId = workflowIdOfScope(workflowScopeKey)
  // The node id is part of the hash, so two nodes that show one file still get separate resources.
  // A new source identity changes this id and, through it, the session key.
  const resourceId = `resource-${encodeIdPart([workflowId, nodeId, sourceIdentity].join(':'))}`
  // A material without an address still yields a record, marked missing, whereas the result
  // builders below return null.
  return Object.freeze({
    frame: node.frame,
    kind,
    missing: content.sourceMissing === true || sourceUrl === '',
    nodeId,
    posterUrl: kind === 'image' ? sourceUrl : displayUrl(thumbnailPath),
    resourceId,
    sessionKey: [workflowId, nodeId, resourceId].join(':'),
    sourceIdentity,
    sourceUrl,
    title: resolveNodeDisplayName(node)?.displayName ?? '',
    workflowId,
    zIndex: node.zIndex,
  })
}

function resultFields(presentation: VideoPresentation | AudioPresentation, workflowScopeKey: string) {
  const { frame, kind, nodeId, resultResourceId, title, zIndex } = presentation
  const workflowId = workflowIdOfScope(workflowScopeKey)
  // The result can be called present here because both callers have already returned null for an
  // empty address.
  return {
    frame,
    kind,
    missing: false,
    nodeId,
    productionPhase: presentation.phase,
    productionRunProgress: presentation.runProgress,
    productionRunStage: presentation.runStage,
    resourceId: resultResourceId,
    sessionKey: [workflowId, nodeId, resultResourceId].join(':'),
    title,
    workflowId,
    zIndex,
  }
}

export function buildVideoMediaPresentation(
  video: VideoPresentation,
  workflowScopeKey: string,
  { onIntrinsicSize, onPresentationStatus, onSourceError, onSourceReady }: MediaPresentationCallbacks = {},
): MediaPresentation | null {
  const { sourceHandoffToken } = video
  // The source fields are used rather than the result fields, since a pending video may be playing
  // while the older one is still the node's result.
  if (!video.sourceResultUrl) return null
  return Object.freeze(
    withoutAbsent<MediaPresentation>({
      ...resultFields(video, workflowScopeKey),
      onIntrinsicSize,
      onPresentationStatus,
      ...(sourceHandoffToken ? { onSourceError, onSourceReady, sourceHandoffToken } : {}),
      posterUrl: video.sourcePosterUrl,
      sourceIdentity: video.sourceResultIdentity,
      sourceUrl: video.sourceResultUrl,
    }),
  )
}

export function buildAudioMediaPresentation(
  audio: AudioPresentation,
  workflowScopeKey: string,
  onPresentationStatus?: MediaPresentationCallbacks['onPresentationStatus'],
): MediaPresentation | null {
  if (!audio.resultUrl) return null
  return Object.freeze(
    withoutAbsent<MediaPresentation>({
      ...resultFields(audio, workflowScopeKey),
      onPresentationStatus,
      posterUrl: '',
      sourceIdentity: audio.resultSourceIdentity,
      sourceUrl: audio.resultUrl,
    }),
  )
}
