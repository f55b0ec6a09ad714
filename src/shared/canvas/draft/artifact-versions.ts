/*
 * Creates, titles, numbers and stores the versions of a node's output. A result becomes a version,
 * which is put before the stored ones, and the whole list then goes through one normalizer that
 * repairs entries, removes repeated content, sorts and cuts.
 */
import { asList, asRecord, isRecord, trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { ArtifactVersion, AssetType, MediaAsset } from '../types.ts'
import { cutText, filled, finite, nonBlank, nonEmpty, positive } from './fields.ts'
import { normalizeMediaAssets } from './media-assets.ts'

export const MAX_ARTIFACT_VERSIONS = 100

const DEFAULT_ASSET_NAMES: Readonly<Record<AssetType, string>> = {
  image: '图片',
  video: '视频',
  audio: '音频',
  text: '文本',
  document: '文档',
  file: '文件',
}

export interface VersionedNode {
  readonly id: string
  readonly title?: string
  readonly artifactVersions?: unknown
}

export interface VersionContent {
  readonly output?: unknown
  readonly assets?: unknown
  readonly createdAt?: number
  readonly roundIndex?: number
  readonly prompt?: string
  readonly modelTitle?: string
}

/**
 * Rounds down and treats anything below one as absent: 2.7 gives 2, 0.5 gives undefined.
 */
const wholeCount = (value: unknown): number | undefined => Math.floor(positive(value) ?? 0) || undefined

/** Newest first. */
export function normalizeArtifactVersions(stored: unknown): ArtifactVersion[] {
  const byContent = new Map<string, ArtifactVersion>()
  for (const [position, entry] of asList(stored).entries()) {
    const version = normalizeVersion(entry, position)
    if (!version) continue
    // Two versions are the same when their text and the paths and hashes of their assets agree;
    // id, title and time do not count. The first in the list is kept, which after
    // addArtifactVersion is the new one.
    const key = JSON.stringify([version.output, version.assets?.map((asset) => [asset.path, asset.contentSha256])])
    if (!byContent.has(key)) byContent.set(key, version)
  }
  return [...byContent.values()].sort((a, b) => b.createdAt - a.createdAt).slice(0, MAX_ARTIFACT_VERSIONS)
}

function normalizeVersion(stored: unknown, position: number): ArtifactVersion | undefined {
  if (!isRecord(stored)) return undefined
  const output = trimmedText(stored.output)
  const assets = filled(normalizeMediaAssets(stored.assets))
  if (!output && !assets) return undefined
  // An entry without a time is dated one millisecond further back for each place in the list, so
  // that such entries tend to keep their order in the sort.
  const createdAt = finite(stored.createdAt) ?? Date.now() - position
  return withoutAbsent<ArtifactVersion>({
    id: nonEmpty(stored.id) ?? `node-artifact-version-${createdAt}-${position}`,
    createdAt,
    roundIndex: wholeCount(stored.roundIndex),
    title: nonEmpty(stored.title) ?? '节点产物版本',
    output,
    prompt: nonEmpty(stored.prompt),
    assets,
    modelTitle: nonEmpty(stored.modelTitle),
  })
}

export function nextVersionRound(versions: unknown): number {
  const rounds = asList(versions).map((version) => wholeCount(asRecord(version).roundIndex) ?? 0)
  // Counting starts from the number of versions, so that those without a round count too. Three
  // versions of which one has round 1 give 4; rounds 7 and 2 give 8.
  return rounds.reduce((highest, round) => Math.max(highest, round), rounds.length) + 1
}

export function createArtifactVersion(node: VersionedNode, result: VersionContent): ArtifactVersion | undefined {
  const output = trimmedText(result.output)
  const assets = normalizeMediaAssets(result.assets)
  // An empty result makes no version. addArtifactVersion accepts the undefined and still returns
  // the stored list normalized.
  if (!output && assets.length === 0) return undefined
  const createdAt = finite(result.createdAt) ?? Date.now()
  const roundIndex = wholeCount(result.roundIndex) ?? nextVersionRound(node.artifactVersions)
  return withoutAbsent<ArtifactVersion>({
    id: `node-version-${node.id}-${createdAt}`,
    createdAt,
    roundIndex,
    title: titleArtifactVersion(node, output, assets, createdAt, roundIndex),
    output,
    prompt: nonEmpty(result.prompt),
    assets: filled(assets),
    modelTitle: nonEmpty(result.modelTitle),
  })
}

export function addArtifactVersion(versions: unknown, version: ArtifactVersion | undefined): ArtifactVersion[] {
  return normalizeArtifactVersions([version, ...asList(versions)])
}

/**
 * Cases go from the most to the least specific content: several assets give the round and their
 * number, one asset gives its own title, text gives its first line that is not blank, and
 * otherwise the time is used.
 */
export function titleArtifactVersion(
  node: Pick<VersionedNode, 'title'>,
  output: string,
  assets: readonly MediaAsset[],
  createdAt: number,
  round: number,
): string {
  const base = node.title || '节点产物'
  const numbered = `${base} · 第${round}版`
  if (assets.length > 1) return `${numbered} · ${assets.length} 个媒体文件`
  if (assets[0]) return assets[0].title || numbered
  const firstLine = output.split('\n').find(nonBlank)
  // Heading marks of up to three levels are removed, so `## 开场` becomes `开场`.
  if (firstLine !== undefined) return firstLine.trim().replace(/^#{1,3}\s+/, '') || base
  return `${numbered} · ${new Date(createdAt).toLocaleString('zh-CN', { hour12: false })}`
}

export function titleGeneratedAsset(
  baseName: unknown,
  kind: AssetType,
  round?: number,
  candidateIndex?: number,
  candidateTotal?: number,
): string {
  // White space is collapsed before the cut, so that it does not use up the 36 places.
  const base = cutText(trimmedText(baseName).replace(/\s+/g, ' '), 36) || DEFAULT_ASSET_NAMES[kind]
  const title = `${base} · 第${wholeCount(round) ?? 1}版`
  const total = wholeCount(candidateTotal) ?? 1
  // The candidate's place shows only when there are several. A blank name, kind image, round 2 and
  // candidate 3 of 4 give `图片 · 第2版 · 3/4`.
  return total > 1 ? `${title} · ${wholeCount(candidateIndex) ?? 1}/${total}` : title
}
