/*
 * Turns runtime image, video and audio nodes into frozen data for display. Each projector answers
 * null for a node of another kind, picks and normalizes the asset, derives its address and
 * identity, and passes both to `commonFields` for the part that the kinds share. Image nodes add
 * an ordered list of candidates, and video nodes add a source that may run ahead of the current
 * result. Everything is computed anew from the node on each call.
 */
import { asList, asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import { finite, summarizeText } from '../draft/fields.ts'
import { normalizeRunOutcomeCode, normalizeRunProgress, normalizeRunStage } from '../draft/generation-data.ts'
import { normalizeMediaAsset, normalizeMediaAssets } from '../draft/media-assets.ts'
import { assetDisplayUrl, displayUrl, materialDisplayUrl } from '../draft/media-paths.ts'
import { CONTENT_KIND_LABELS, resolveNodeDisplayName } from '../nodes/display-names.ts'
import { productionNodeKind } from '../nodes/node-types.ts'
import { presentedFrame } from '../nodes/size-policies.ts'
import type { RuntimeNode } from '../scene/types.ts'
import type { Frame, MediaAsset, MediaKind, RunOutcomeCode, RunStage } from '../types.ts'
import {
  computePresentationSourceIdentity,
  joinIdentity,
  readCloudMediaOrigin,
  type CloudMediaOrigin,
} from './source-identity.ts'

export type ProductionPhase = 'empty' | 'running' | 'failed' | 'ready'

interface GenerationPresentation<Kind extends MediaKind> {
  readonly frame: Frame
  readonly kind: Kind
  readonly modelId: string
  readonly nodeId: string
  readonly phase: ProductionPhase
  readonly prompt: string
  readonly promptSummary: string
  readonly resultResourceId: string
  readonly resultSourceIdentity: string
  /** Empty without a result. */
  readonly resultUrl: string
  readonly runMessage: string
  readonly runProgress: number | null
  readonly runStage: RunStage | undefined
  readonly specId: string
  readonly title: string
  readonly zIndex: number
}

export interface ImageCandidate {
  readonly id: string
  readonly role: 'grid' | 'candidate'
  /**
   * Absent for a grid. Plain images count from 1 by their place in the list, while Midjourney
   * tiles keep the index stored with the asset.
   */
  readonly candidateIndex?: number
  readonly src: string
  readonly sourceIdentity: string
  readonly originLocator: CloudMediaOrigin | undefined
  readonly title: string
}

export interface ImagePresentation extends GenerationPresentation<'image'> {
  readonly imageCandidates: readonly ImageCandidate[]
  readonly midjourney: boolean
  /**
   * Empty when the node has no Midjourney images; otherwise the same array as `imageCandidates`.
   */
  readonly mjCandidates: readonly ImageCandidate[]
  readonly runOutcomeCode: RunOutcomeCode | undefined
  readonly selectedMjCandidateId: string
}

export interface VideoPresentation extends GenerationPresentation<'video'> {
  readonly posterUrl: string
  /** The `source` members name the video to play: the pending one while it is being handed over. */
  readonly sourceHandoffToken: string
  readonly sourcePosterUrl: string
  readonly sourceResultIdentity: string
  readonly sourceResultUrl: string
}

export interface AudioPresentation extends GenerationPresentation<'audio'> {
  readonly transcript: string
}

/**
 * The run status outranks the result: a node that is generating again is 'running' although its
 * earlier result is still there, and a failed run is 'failed' even with one.
 */
export function productionPhase(runStatus: unknown, hasResult: boolean): ProductionPhase {
  if (runStatus === 'running' || runStatus === 'queued') return 'running'
  if (runStatus === 'error') return 'failed'
  return hasResult ? 'ready' : 'empty'
}

function commonFields<Kind extends MediaKind>(
  node: RuntimeNode,
  kind: Kind,
  resultUrl: string,
  resultSourceIdentity: string,
): GenerationPresentation<Kind> {
  const { content } = node
  // The phase depends on the address, not on the asset, so a result that has no address to show
  // counts as 'empty' once no run is active or failed.
  return {
    frame: presentedFrame(node.definitionId, node.frame, content),
    kind,
    modelId: trimmedText(content.modelId),
    nodeId: node.id,
    phase: productionPhase(content.runStatus, resultUrl !== ''),
    prompt: asText(content.prompt),
    promptSummary: summarizeText(content.prompt),
    resultResourceId: `${node.id}:generated-${kind}`,
    resultSourceIdentity,
    resultUrl,
    runMessage: trimmedText(content.runMessage),
    runProgress: normalizeRunProgress(content.runProgress) ?? null,
    runStage: normalizeRunStage(content.runStage),
    specId: trimmedText(content.specId) || trimmedText(content.resolution) || trimmedText(content.qualityId),
    title: resolveNodeDisplayName(node)?.displayName ?? CONTENT_KIND_LABELS[kind],
    zIndex: node.zIndex,
  }
}

/** The primary asset when it is of the kind, else the first listed one that is. */
export function currentAsset(result: unknown, kind: MediaKind): MediaAsset | undefined {
  const { generatedAsset, generatedAssets } = asRecord(result)
  const primary = normalizeMediaAsset(generatedAsset)
  // A primary asset of another kind is passed over, not returned, so callers can rely on the type
  // of what they get.
  return primary?.type === kind ? primary : normalizeMediaAssets(generatedAssets).find(({ type }) => type === kind)
}

export const ONLY_ON_THE_WEB = '这份素材只有网址，没有自动加载。选中节点后，可以在浏览器中打开。'

/** Of a node that has no file of its own. A page loads such an address by itself only when it belongs to the user's work. */
export function shownWebAddress(node: RuntimeNode): string {
  const kind = productionNodeKind(node)
  const address = kind ? assetDisplayUrl(currentAsset(node.content, kind)) : materialDisplayUrl(node.content)
  // Addresses of other forms, such as a local path, give an empty string, which here means that
  // there is no web address to offer.
  return /^https?:/i.test(address) ? address : ''
}

export function projectImagePresentation(node: RuntimeNode, workflowScopeKey = ''): ImagePresentation | null {
  if (productionNodeKind(node) !== 'image') return null
  const { content } = node
  const identify = (asset: MediaAsset | undefined) =>
    computePresentationSourceIdentity({ asset, nodeId: node.id, workflowScopeKey })
  const primary = normalizeMediaAsset(content.generatedAsset)
  const images = displayedImages(content)
  // The chosen image supplies the result even when it is not first in the list, because
  // `displayedImages` may order by arrival.
  const current = primary ?? images[0]
  const mjCandidates = Object.freeze(midjourneyCandidates(images, identify))
  const plainCandidate = (asset: MediaAsset, position: number) =>
    imageCandidate(asset, identify(asset), `图片 ${position + 1}`, { role: 'candidate', candidateIndex: position + 1 })
  return Object.freeze({
    ...commonFields(node, 'image', assetDisplayUrl(current), identify(current)),
    imageCandidates: mjCandidates.length ? mjCandidates : Object.freeze(images.map(plainCandidate)),
    midjourney: mjCandidates.length > 0,
    mjCandidates,
    runOutcomeCode: normalizeRunOutcomeCode(content.runOutcomeCode),
    selectedMjCandidateId: primary?.id ?? mjCandidates[0]?.id ?? '',
  })
}

/**
 * Saving moves the chosen image to the front of the list. The version that holds these images still has the order in
 * which they arrived, so the candidates do not change places when another one is chosen.
 */
export function displayedImages(content: unknown): MediaAsset[] {
  const { generatedAsset, generatedAssets, artifactVersions } = asRecord(content)
  // The chosen asset is added at the end, so that it is among the images even when the stored list
  // lacks it.
  const stored = [...asList(generatedAssets), generatedAsset].map(asRecord)
  // Titles are read back from the stored records and stay empty where those have none.
  // `imageCandidate` relies on that to put in its own default title.
  const images = normalizeMediaAssets(stored)
    .filter(({ type }) => type === 'image')
    .map((asset) => ({ ...asset, title: trimmedText(stored.find(({ id }) => id === asset.id)?.title) }))
  // Finds the first version whose paths include every image shown. If images were stored as b, a,
  // c and that version lists a, b, c, the result is a, b, c; without such a version the stored
  // order stands.
  const arrival = asList(artifactVersions)
    .map((version) => asList(asRecord(version).assets).map((asset) => asRecord(asset).path))
    .find((paths) => images.every(({ path }) => paths.includes(path)))
  return arrival ? images.sort((a, b) => arrival.indexOf(a.path) - arrival.indexOf(b.path)) : images
}

function midjourneyCandidates(images: readonly MediaAsset[], identify: (asset: MediaAsset) => string) {
  // At most one grid is shown, the first in display order.
  const grids = images.filter(({ semanticRole }) => semanticRole === 'mj-grid').slice(0, 1)
  // `filter` makes a new array, so sorting the tiles does not disturb `images`. A tile without an
  // index sorts as 0, ahead of tile 1.
  const tiles = images
    .filter(({ semanticRole }) => semanticRole === 'mj-candidate')
    .sort((a, b) => (a.candidateIndex ?? 0) - (b.candidateIndex ?? 0))
  return [
    ...grids.map((grid) => imageCandidate(grid, identify(grid), 'MJ 四宫格', { role: 'grid' })),
    ...tiles.map((tile) => {
      const { candidateIndex } = tile
      // Trimming removes the trailing space that a tile without an index would leave in its title.
      const title = `MJ 单图 ${candidateIndex ?? ''}`.trim()
      return imageCandidate(tile, identify(tile), title, { role: 'candidate', candidateIndex })
    }),
  ]
}

function imageCandidate(
  asset: MediaAsset,
  sourceIdentity: string,
  defaultTitle: string,
  place: Pick<ImageCandidate, 'role' | 'candidateIndex'>,
): ImageCandidate {
  return Object.freeze({
    id: asset.id,
    ...place,
    src: assetDisplayUrl(asset),
    sourceIdentity,
    originLocator: readCloudMediaOrigin(asset),
    title: asset.title || defaultTitle,
  })
}

function videoSource(result: unknown) {
  const asset = currentAsset(result, 'video')
  const url = assetDisplayUrl(asset)
  const poster = displayUrl(asset?.thumbnailPath)
  // The generation time goes in beside the id and path, so two results that share both can still
  // have different identities.
  const identity = joinIdentity(['generated-video', asset?.id, asset?.path, finite(asRecord(result).generatedAt)])
  // A thumbnail with the same address as the video is not a separate picture, so it is not offered
  // as a poster.
  return { identity, poster: poster === url ? '' : poster, url }
}

export function projectVideoPresentation(node: RuntimeNode): VideoPresentation | null {
  if (productionNodeKind(node) !== 'video') return null
  const pendingArtifact = asRecord(node.content.pendingGeneratedArtifact)
  const current = videoSource(node.content)
  const pending = videoSource(pendingArtifact)
  // A pending artifact takes over only once it has an address to play; until then the source is
  // the current result and the token stays empty.
  const source = pending.url ? pending : current
  return Object.freeze({
    ...commonFields(node, 'video', current.url, current.identity),
    posterUrl: current.poster,
    sourceHandoffToken: pending.url ? trimmedText(pendingArtifact.token) : '',
    sourcePosterUrl: source.poster,
    sourceResultIdentity: source.identity,
    sourceResultUrl: source.url,
  })
}

export function resolveAudioResultUrl(data: unknown): string {
  const url = assetDisplayUrl(currentAsset(data, 'audio'))
  // Only an absolute address passes: '/a.mp3' alone does not parse and gives an empty string. A
  // `data:` address must also be of an audio type, so 'data:text/plain,x' is dropped while one
  // starting with 'data:audio/' is kept.
  return URL.canParse(url) && !/^data:(?!audio\/)/i.test(url) ? url : ''
}

export function projectAudioPresentation(node: RuntimeNode): AudioPresentation | null {
  if (productionNodeKind(node) !== 'audio') return null
  const { content } = node
  const asset = currentAsset(content, 'audio')
  // Unlike the identity of a video, this one includes the web address as well as the path.
  const identity = joinIdentity(['generated-audio', asset?.id, asset?.path, asset?.url, finite(content.generatedAt)])
  // The output text is shown as a transcript only when it is marked as one; any other output
  // leaves `transcript` empty.
  return Object.freeze({
    ...commonFields(node, 'audio', resolveAudioResultUrl(content), identity),
    transcript: content.artifactOutputKind === 'transcript' ? trimmedText(content.artifactOutput) : '',
  })
}
