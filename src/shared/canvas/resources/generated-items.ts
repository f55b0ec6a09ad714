/*
 * Builds resource items for generated content from three origins: an artifact of a run, the
 * current result of a node, and a stored version. Each builder returns undefined when there is
 * neither an asset nor output text. They share the content and source fields and then lay their
 * own fields on top, so the order of the spreads matters. Since one result can arrive by several
 * of these ways, a separate key tells which items are the same resource.
 */
import { summarizeText } from '../draft/fields.ts'
import { contentTypeOfAssets, normalizeMediaAssets } from '../draft/media-assets.ts'
import { fileNameOfPath, pathKey } from '../draft/media-paths.ts'
import { CONTENT_KIND_LABELS, draftNodeTitle } from '../nodes/display-names.ts'
import { isGenerationNode, isMediaKind } from '../nodes/node-types.ts'
import type {
  Artifact,
  ArtifactContentType,
  ArtifactRun,
  ArtifactVersion,
  CanvasDraftNode,
  GenerationDraftNode,
  MediaAsset,
} from '../types.ts'
import type { ReferenceItem } from './reference-items.ts'
import { BARE_ITEM, type CanvasResourceItem } from './resource-item.ts'

type References = readonly ReferenceItem[]

function contentFields(assets: readonly MediaAsset[], output: string, fallbackType: ArtifactContentType) {
  const contentType = contentTypeOfAssets(assets, fallbackType)
  // When no asset has the content type, the first one leads. With no assets this is undefined, and
  // so are the file name and path.
  const primaryAsset = assets.find(({ type }) => type === contentType) ?? assets[0]
  return {
    ...BARE_ITEM,
    assets,
    contentType,
    output,
    primaryAsset,
    resourceSource: 'generated',
    resourceStatus: 'generated',
    sourceFileName: fileNameOfPath(primaryAsset?.path) || undefined,
    sourcePath: primaryAsset?.path,
  } as const
}

function sourceFields(node: GenerationDraftNode, references: References) {
  return {
    modelTitle: node.data.runModelTitle,
    references,
    sourceNodeId: node.id,
    sourceNodeKind: node.data.kind,
    sourceTitle: draftNodeTitle(node),
    versions: node.data.artifactVersions ?? [],
  }
}

/** The version that holds a file, else the one made at a time. */
function findRound(versions: readonly ArtifactVersion[], time: number, asset: MediaAsset | undefined) {
  // Both paths pass through pathKey, so they are compared in the same form. Without an asset no
  // version matches and the time decides.
  const holdsAsset = (version: ArtifactVersion) =>
    asset && version.assets?.some(({ path }) => pathKey(path) === pathKey(asset.path))
  // The file is tried over all versions before the time, because a result may hold a file from an
  // older version while its own time points elsewhere.
  return versions.find(holdsAsset) ?? versions.find(({ createdAt }) => createdAt === time)
}

function resultSummary({ contentType, output, primaryAsset }: ReturnType<typeof contentFields>, fallback: string) {
  const label = contentType === 'mixed' ? '混合内容' : CONTENT_KIND_LABELS[contentType]
  // With a primary asset the second argument is its title and type label; the caller's fallback
  // serves only items without one.
  return summarizeText(output, primaryAsset ? `${primaryAsset.title} · ${label}` : fallback)
}

export function buildRunArtifactResourceItem(
  run: ArtifactRun,
  artifact: Artifact,
  sourceNode: CanvasDraftNode | undefined,
  references: References = [],
): CanvasResourceItem | undefined {
  const { assets = [], output, sourcePrimaryNodeId } = artifact
  if (assets.length === 0 && !output) return undefined
  const content = contentFields(assets, output, artifact.contentType)
  // Only a generation node has versions and a model to offer. For any other node the item still
  // gets its title below, but no round and no references.
  const source = sourceNode && isGenerationNode(sourceNode) ? sourceFields(sourceNode, references) : undefined
  const round = source && findRound(source.versions, run.completedAt, content.primaryAsset)
  // Later fields win: sourceNodeId is the one the artifact names, even if that is undefined. The
  // node counts as missing only when the artifact names one and none was passed in. Model title
  // and prompt may come from the matching version.
  return {
    ...content,
    ...source,
    id: `run:${run.id}:${artifact.id}`,
    itemSource: 'run',
    title: artifact.title || '运行产物',
    summary: summarizeText(artifact.summary || output, '运行产物'),
    completedAt: run.completedAt,
    artifactRoundIndex: round?.roundIndex,
    modelTitle: round?.modelTitle ?? source?.modelTitle,
    prompt: artifact.prompt ?? round?.prompt,
    runTitle: run.title,
    sourceNodeId: sourcePrimaryNodeId,
    sourceNodeMissing: sourcePrimaryNodeId !== undefined && !sourceNode,
    sourceTitle: sourceNode ? draftNodeTitle(sourceNode) : artifact.sourceTitle,
  }
}

export function buildCurrentResultResourceItem(
  node: GenerationDraftNode,
  references: References = [],
): CanvasResourceItem | undefined {
  const { generatedAsset, generatedAssets = [], generatedAt = 0, artifactOutput = '', prompt } = node.data
  // The chosen asset is put ahead of the rest; it may be absent.
  const assets = normalizeMediaAssets([generatedAsset, ...generatedAssets])
  if (assets.length === 0 && !artifactOutput) return undefined
  const content = contentFields(assets, artifactOutput, 'text')
  const source = sourceFields(node, references)
  const round = findRound(source.versions, generatedAt, content.primaryAsset)
  // The id contains the time, so a new result gets a new id. Without a matching version, a result
  // with files counts as round 1 and a text-only one has no round. An empty prompt becomes
  // undefined.
  return {
    ...content,
    ...source,
    id: `current:${node.id}:${generatedAt}`,
    itemSource: 'current',
    title: round?.title ?? `${source.sourceTitle}当前结果`,
    summary: resultSummary(content, `${source.sourceTitle}产物`),
    completedAt: generatedAt,
    artifactRoundIndex: round?.roundIndex ?? (assets.length ? 1 : undefined),
    prompt: round?.prompt ?? (prompt || undefined),
  }
}

export function buildVersionResourceItem(
  node: GenerationDraftNode,
  version: ArtifactVersion,
  references: References = [],
): CanvasResourceItem | undefined {
  const { assets = [], output } = version
  if (assets.length === 0 && !output) return undefined
  const content = contentFields(assets, output, 'text')
  const source = sourceFields(node, references)
  // No search for a round is needed, as the version itself supplies time, index and prompt; only
  // its model title can fall back to that of the node.
  return {
    ...content,
    ...source,
    id: `version:${node.id}:${version.id}`,
    itemSource: 'version',
    title: version.title || `${source.sourceTitle}历史结果`,
    summary: resultSummary(content, `${source.sourceTitle}历史产物`),
    completedAt: version.createdAt,
    artifactRoundIndex: version.roundIndex,
    modelTitle: version.modelTitle ?? source.modelTitle,
    prompt: version.prompt,
  }
}

/** A run, the current result and a version that hold the same files (or the same text) are one resource. */
export function generatedItemKey({ assets, output, sourceNodeId }: CanvasResourceItem): string {
  const paths = assets.filter(({ type }) => isMediaKind(type)).map(({ path }) => pathKey(path))
  // Sorting makes the order of files irrelevant, and touches only the fresh array, not the item.
  // File keys leave out the node, so the same files under two nodes are one resource; text keys
  // include it, so equal text from two nodes stays apart.
  return JSON.stringify(paths.length ? paths.sort() : [sourceNodeId, output.trim()])
}
