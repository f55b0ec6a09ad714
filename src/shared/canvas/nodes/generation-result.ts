/*
 * Turns the outcome of a generation run into a patch for its node and into an entry for the run
 * history. Installing first checks the result's shape and content, then settles which assets
 * count, names them after the node and round, and records them as a new version. The history entry
 * prepares the assets in the same way from the same earlier node, so both carry the same round.
 * Selecting an older version produces a patch of the same type, without adding a version. Nothing
 * here changes the node itself; callers apply what is returned.
 */
import { codedError } from '#shared/kit/errors.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { artifactRunTitle, insertArtifactRun, nextArtifactRunIndex, summarizeArtifact } from '../draft/artifact-runs.ts'
import {
  addArtifactVersion,
  createArtifactVersion,
  nextVersionRound,
  titleGeneratedAsset,
} from '../draft/artifact-versions.ts'
import { filled, finite, nonBlank } from '../draft/fields.ts'
import { contentTypeOfAssets, isMidjourneyAsset, isUsableAsset, normalizeMediaAssets } from '../draft/media-assets.ts'
import { isSameFile } from '../draft/result-fields.ts'
import type {
  ArtifactRun,
  ArtifactVersion,
  GenerationDraftNode,
  GenerationNodeFields,
  ImageNodeData,
  MediaAsset,
  MediaKind,
  ResultPolicy,
  RunMode,
} from '../types.ts'
import { CONTENT_KIND_LABELS, mediaNodeDisplayTitle } from './display-names.ts'

export interface GenerationRunResult {
  readonly completedAt: number
  readonly output: string
  readonly asset?: MediaAsset
  /**
   * Under media-result-v1 this list is the complete group, and the primary asset must be found in
   * it; with no policy the primary is put in front of it.
   */
  readonly assets: readonly MediaAsset[]
  readonly modelTitle?: string
  readonly routeLineId?: string
  readonly routeLineName?: string
  readonly generationResultPolicy?: ResultPolicy
}

export type ResultOutputKind = MediaKind | 'audio-transcription'

/** A member that is present and undefined clears the node's field. */
export type GenerationResultPatch = Partial<
  GenerationNodeFields & Pick<ImageNodeData, 'runOutcomeCode' | 'visualSummary'>
>

const MAX_OUTPUT_LENGTH = 100_000
const MAX_RESULT_ASSETS = 64

/**
 * The policy decides how strict this is: text-result-v1 allows no media and needs text,
 * media-result-v1 takes the list unaltered or throws, and without either the primary and the list
 * are merged and normalised.
 */
export function resolveResultAssets(result: GenerationRunResult): MediaAsset[] {
  const { asset: primary, assets: given, generationResultPolicy: policy } = result
  if (policy === 'text-result-v1') {
    if (primary || given.length > 0 || !nonBlank(result.output)) throw codedError('GENERATION_RESULT_TEXT_CHANGED')
    return []
  }
  if (policy !== 'media-result-v1') return normalizeMediaAssets([...(primary ? [primary] : []), ...given])
  const assets = normalizeMediaAssets(given)
  // Normalising must neither drop, reorder nor rename an entry. If three assets go in and two come
  // out, the lengths differ and the whole group is refused instead of being stored in part.
  const keepsGroup = assets.length === given.length && assets.every(({ id }, index) => id === given[index]?.id)
  // The primary is matched by file and type, not by id, and is not added when it is absent.
  const holdsPrimary = !primary || assets.some((asset) => isSameFile(asset, primary) && asset.type === primary.type)
  if (assets.length === 0 || !keepsGroup || !holdsPrimary) throw codedError('GENERATION_RESULT_ASSET_GROUP_CHANGED')
  return assets
}

/** The result's assets, named after the node and its round. A Midjourney grid and its tiles keep their own names. */
function prepareAssets({ data }: GenerationDraftNode, result: GenerationRunResult) {
  // Counted from the versions the node holds now, so the node must not yet contain this result.
  const roundIndex = nextVersionRound(data.artifactVersions)
  const resolved = resolveResultAssets(result)
  const assets = resolved.map((asset) => {
    if (isMidjourneyAsset(asset)) return asset
    const siblings = resolved.filter(({ type }) => type === asset.type)
    // Places count within a type: for image, video, image the images are 1 and 2 of 2 and the
    // video is 1 of 1. The lookup goes by object identity, which holds because the siblings come
    // from the same array.
    const place = siblings.indexOf(asset) + 1
    return { ...asset, title: titleGeneratedAsset(data.displayName, asset.type, roundIndex, place, siblings.length) }
  })
  return { assets, roundIndex }
}

/**
 * Falls back to the first asset of another kind, and to undefined for an empty list.
 */
const primaryAmong = (assets: readonly MediaAsset[], kind: MediaKind) =>
  assets.find(({ type }) => type === kind) ?? assets[0]

export function buildGenerationResultPatch(
  node: GenerationDraftNode,
  result: GenerationRunResult,
): GenerationResultPatch {
  const { data } = node
  const { completedAt, generationResultPolicy, modelTitle } = result
  const { assets, roundIndex } = prepareAssets(node, result)
  const output = trimmedText(result.output)
  const version = createArtifactVersion(
    { id: node.id, title: mediaNodeDisplayTitle(data) },
    { assets, createdAt: completedAt, modelTitle, output, prompt: trimmedText(data.prompt), roundIndex },
  )
  // Looked up among the prepared assets so that the node gets the copy with the new title. A
  // primary of another kind than the node's is passed over.
  const namedPrimary = assets.find(({ id, type }) => id === result.asset?.id && type === data.kind)
  // When only the node has a policy, the member is present but undefined, which clears the old
  // one; when neither has one it is left out. The output is stored trimmed as artifactOutput, but
  // as received in runMessage.
  return {
    artifactOutput: output || undefined,
    ...((generationResultPolicy ?? data.generationResultPolicy) ? { generationResultPolicy } : {}),
    artifactVersions: addArtifactVersion(data.artifactVersions, version),
    generatedAsset: namedPrimary ?? primaryAmong(assets, data.kind),
    generatedAssets: filled(assets),
    generatedAt: completedAt,
    runMessage: result.output,
    runModelTitle: modelTitle,
    runStatus: 'done',
    routeLineId: result.routeLineId,
    routeLineName: result.routeLineName,
    visualSummary: undefined,
  }
}

function assertInstallable(node: GenerationDraftNode, result: GenerationRunResult, outputKind: ResultOutputKind): void {
  const { completedAt, output, assets } = result
  // The order matters: the types of output and assets are confirmed before their lengths are read.
  // A transcription is accepted on an audio node; any other output must match the node's kind.
  const isWellFormed =
    Number.isSafeInteger(completedAt) &&
    completedAt > 0 &&
    typeof output === 'string' &&
    output.length <= MAX_OUTPUT_LENGTH &&
    Array.isArray(assets) &&
    assets.length <= MAX_RESULT_ASSETS &&
    node.data.kind === (outputKind === 'audio-transcription' ? 'audio' : outputKind)
  if (!isWellFormed) throw new Error('生成结果格式不完整，已保留原结果。')
  // A transcript needs text and its assets are not looked at. Media needs one usable asset of the
  // requested kind, either as the primary or in the list, and its text may be empty.
  if (outputKind === 'audio-transcription') {
    if (!nonBlank(output)) throw new Error('本次转写没有返回文字，已保留原结果。')
  } else if (![result.asset, ...result.assets].some((asset) => asset?.type === outputKind && isUsableAsset(asset))) {
    throw new Error('本次生成没有返回可用媒体，已保留原结果。')
  }
}

/** The patch that makes a result the node's current one. Throws a sentence for the user when the result is unfit. */
export function installGenerationResult(
  node: GenerationDraftNode,
  result: GenerationRunResult,
  outputKind: ResultOutputKind,
): GenerationResultPatch {
  // Runs on the result as received, before the primary or the list is taken away below.
  assertInstallable(node, result, outputKind)
  const isTranscript = outputKind === 'audio-transcription'
  // An image result with a list ignores the separate primary, so the first image in the list
  // becomes the node's asset. Video and audio keep the primary they were given.
  const listDecides = isTranscript || (outputKind === 'image' && result.assets.length > 0)
  const installed = {
    ...result,
    asset: listDecides ? undefined : result.asset,
    assets: isTranscript ? [] : result.assets,
  }
  // These members follow the spread so that they win: the identity is cleared, and so is a
  // transcript mark left by an earlier run when the new result is media.
  return {
    ...buildGenerationResultPatch(node, installed),
    generationResultIdentity: undefined,
    artifactOutputKind: isTranscript ? 'transcript' : undefined,
  }
}

export interface ArtifactRunRequest {
  readonly activeWorkflowTitle?: string
  /** The node as it was before the result was installed. */
  readonly node: GenerationDraftNode
  readonly result: GenerationRunResult
  readonly runMode: RunMode
  readonly startedAt: number
}

/**
 * If the node already held the result, the round would be worked out from a list that includes it,
 * and the titles here would no longer agree with the stored version.
 */
export function appendArtifactRun(runs: readonly ArtifactRun[], request: ArtifactRunRequest): readonly ArtifactRun[] {
  const { node, result, runMode, startedAt } = request
  const { completedAt } = result
  const { assets, roundIndex } = prepareAssets(node, result)
  const output = trimmedText(result.output)
  // With neither text nor assets the given array itself is returned, so nothing is recorded.
  if (!output && assets.length === 0) return runs
  const baseName = mediaNodeDisplayTitle(node.data)
  // Only the result's own policy makes the entry a text; otherwise the content type follows from
  // the assets and the node's kind.
  const isText = result.generationResultPolicy === 'text-result-v1'
  return insertArtifactRun(runs, {
    id: `v2-artifact-run-${completedAt}-${nextArtifactRunIndex(runs)}`,
    title: artifactRunTitle(request.activeWorkflowTitle, 'V2 产物记录'),
    trigger: 'primary-node',
    runMode,
    startedAt,
    completedAt,
    status: 'partial',
    artifacts: [
      {
        id: `v2-primary-node:${node.id}:${completedAt}`,
        kind: 'primary-node',
        contentType: isText ? 'text' : contentTypeOfAssets(assets, node.data.kind),
        output,
        prompt: nonBlank(node.data.prompt),
        assets,
        sourcePrimaryNodeId: node.id,
        sourceTitle: baseName,
        summary: summarizeArtifact(output, assets, `${baseName}产物`),
        title: titleGeneratedAsset(baseName, node.data.kind, roundIndex),
      },
    ],
  })
}

/** The patch that makes an earlier version the node's current result. */
export function buildVersionSelectionPatch(kind: MediaKind, version: ArtifactVersion): GenerationResultPatch {
  // Stored assets are normalised again, and the primary is chosen anew by kind, since a version
  // does not say which asset it was.
  const assets = normalizeMediaAssets(version.assets)
  const output = nonBlank(version.output)
  // Route and version members are absent, so the node keeps them as they are, while runOutcomeCode
  // is present and undefined and is cleared. Without text the run message is the version's title.
  return {
    artifactOutput: output,
    generatedAsset: primaryAmong(assets, kind),
    generatedAssets: filled(assets),
    generatedAt: finite(version.createdAt),
    runMessage: output ?? version.title,
    runModelTitle: version.modelTitle,
    runOutcomeCode: undefined,
    runStatus: 'done',
    visualSummary: undefined,
  }
}

/**
 * The key type is unknown so that an unchecked stage can be looked up directly; one that is not
 * listed gets the general text for the kind.
 */
const STAGE_TEXTS: ReadonlyMap<unknown, string> = new Map([
  ['reconciling', '正在核对生成结果…'],
  ['submitting', '正在提交生成任务…'],
  ['queued', '云端任务已建立，正在排队…'],
  ['dispatching', '生成请求处理中…'],
  ['materializing', '正在接收生成结果…'],
])

export function describeRunStage(stage: unknown, kind: MediaKind): string {
  return STAGE_TEXTS.get(stage) ?? `正在处理${CONTENT_KIND_LABELS[kind]}生成任务…`
}
