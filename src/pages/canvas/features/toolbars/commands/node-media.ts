/*
 * Decides what a full-screen preview of a node can show and starts one for a video. A picture
 * target comes from the node's own image result first and from its media presentation second, and
 * is dropped if it has already failed to load. A video target exists only while its playback
 * session is ready, and the session store then carries out the request. A separate check compares
 * a presentation with the node's present content, so that a presentation made for earlier content
 * can be told apart.
 */
import { sha256Text } from '#shared/canvas/draft/fields.ts'
import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import {
  currentAsset,
  projectAudioPresentation,
  projectImagePresentation,
  projectVideoPresentation,
  type ImageCandidate,
  type ImagePresentation,
} from '#shared/canvas/presentation/generation-presentations.ts'
import {
  projectMaterialMediaPresentation,
  type MediaPresentation,
} from '#shared/canvas/presentation/media-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { actionError, SUCCESS, type ActionResult } from '#pages/canvas/core/action-result.ts'
import type { MediaSessionStore } from '../../media/sessions/media-session-store.ts'

export interface ImagePreviewTarget {
  readonly kind: 'image'
  readonly nodeId: string
  readonly sourceIdentity: string
  readonly src: string
  readonly title: string
  readonly mjCandidates?: readonly ImageCandidate[]
  readonly selectedMjCandidateId?: string
}

export type FullscreenTarget =
  | ImagePreviewTarget
  | { readonly kind: 'video'; readonly nodeId: string; readonly sessionKey: string; readonly title: string }

export type FullscreenSessions = Pick<MediaSessionStore, 'getPublicState' | 'requestFullscreen'>

export interface FullscreenContext {
  readonly mediaPresentation: MediaPresentation | null
  readonly mediaSessionStore: FullscreenSessions
  /**
   * Holds keys as imagePreviewKey builds them; a picture whose key is in here gets no target.
   */
  readonly failedImagePreviewKeys: ReadonlySet<string>
  readonly workflowScopeKey: string
}

const FULLSCREEN_FAILED = '无法打开视频全屏预览，请重试'

/**
 * The source is part of the key, so a failure counts against one picture only: node n1 with source
 * a failing does not block n1 with source b.
 */
export const imagePreviewKey = ({ nodeId, sourceIdentity }: Pick<ImagePreviewTarget, 'nodeId' | 'sourceIdentity'>) =>
  `${nodeId}\n${sourceIdentity}`

/**
 * A session without public state counts as not ready, and a failed one is refused even if it was
 * ready before.
 */
export function isReadyForFullscreen(sessionKey: string, sessions: FullscreenSessions): boolean {
  const state = sessions.getPublicState(sessionKey)
  return state !== null && state.ready && !state.failed
}

export function imagePreviewTargetFromResult(image: ImagePresentation | null): ImagePreviewTarget | null {
  const src = image?.resultUrl.trim()
  // An address of nothing but spaces is trimmed to nothing and counts as no result, as does a
  // result without a source identity.
  if (!image?.resultSourceIdentity || !src) return null
  const { nodeId, title, resultSourceIdentity: sourceIdentity, mjCandidates, selectedMjCandidateId } = image
  // For an image without the midjourney flag the spread below adds nothing, so the target carries
  // no candidate fields and the viewer shows one picture.
  const candidates = image.midjourney && { mjCandidates, selectedMjCandidateId }
  return { kind: 'image', nodeId, sourceIdentity, src, title, ...candidates }
}

function imagePreviewTargetFromMedia(media: MediaPresentation | null): ImagePreviewTarget | null {
  if (media?.kind !== 'image' || media.missing || !media.sourceUrl.trim()) return null
  const { nodeId, sourceIdentity, title } = media
  return { kind: 'image', nodeId, sourceIdentity, src: media.sourceUrl.trim(), title }
}

export function resolveFullscreenTarget(node: RuntimeNode, context: FullscreenContext): FullscreenTarget | null {
  const { mediaPresentation: media } = context
  const kind = resolveNodeKind(node)
  if (kind === 'image') {
    // The failure check comes after the choice between the two sources. A result that failed to
    // load therefore gives null and does not fall back to the media picture.
    const target =
      imagePreviewTargetFromResult(projectImagePresentation(node, context.workflowScopeKey)) ??
      imagePreviewTargetFromMedia(media)
    return target && !context.failedImagePreviewKeys.has(imagePreviewKey(target)) ? target : null
  }
  // Both the node and its presentation must be video, since the session key is taken from the
  // presentation.
  if (kind !== 'video' || media?.kind !== 'video') return null
  const { nodeId, sessionKey, title } = media
  return isReadyForFullscreen(sessionKey, context.mediaSessionStore) ? { kind, nodeId, sessionKey, title } : null
}

/** Whether a presentation still shows what its node holds now. */
export function matchesMediaPresentation(node: RuntimeNode, media: MediaPresentation, workflowScopeKey: string) {
  if (media.nodeId !== node.id) return false
  const material = projectMaterialMediaPresentation(node, workflowScopeKey)
  if (material) {
    // Only a picture is identified by its digest; a playable file is identified by its address.
    const digest = material.kind === 'image' ? sha256Text(node.content.contentSha256) : undefined
    // A presentation with a production phase belongs to a generated result and cannot stand for
    // material. The digest only has to occur within sourceIdentity, not equal it.
    return (
      media.productionPhase === undefined &&
      (['kind', 'sourceUrl', 'missing'] as const).every((field) => media[field] === material[field]) &&
      media.sourceIdentity.includes(digest ?? '')
    )
  }
  // The first projection that is not null decides the kind to compare; if all three are null, the
  // kinds differ and the answer is false.
  const result =
    projectImagePresentation(node, workflowScopeKey) ?? projectVideoPresentation(node) ?? projectAudioPresentation(node)
  if (media.kind !== result?.kind || media.productionPhase === undefined) return false
  // An image asset without a recorded digest is matched by resource and address alone. Video,
  // audio and images with a digest must also agree on the source identity.
  const isIdentityBinding = result.kind !== 'image' || currentAsset(node.content, 'image')?.contentSha256 !== undefined
  return (
    media.resourceId === result.resultResourceId &&
    media.sourceUrl === result.resultUrl &&
    (!isIdentityBinding || media.sourceIdentity === result.resultSourceIdentity)
  )
}

export async function openVideoFullscreenPreview(
  sessionKey: string,
  sessions: FullscreenSessions,
): Promise<ActionResult> {
  // Failure is asked first because a failed session is also not ready, and would otherwise be
  // reported as still being prepared.
  if (sessions.getPublicState(sessionKey)?.failed) return actionError('视频无法读取，请检查源文件')
  if (!isReadyForFullscreen(sessionKey, sessions)) return actionError('视频仍在准备中，请稍后再试')
  try {
    // A refused request and a rejected one both end as an error result, so a caller need not catch
    // anything here.
    return (await sessions.requestFullscreen(sessionKey)) ? SUCCESS : actionError(FULLSCREEN_FAILED)
  } catch (failure) {
    return actionError(failure, FULLSCREEN_FAILED)
  }
}
