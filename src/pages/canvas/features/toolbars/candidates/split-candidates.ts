/*
 * Turns the candidates of one image node into independent image nodes, as draft data that the
 * caller inserts. `splittableCandidates` decides whether a split is allowed and finds the stored
 * asset behind each shown picture. `splitImageCandidates` asks it first, so a caller that skipped
 * the check still gets an empty list for a refused node.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { placeDerivedNodes } from '#shared/canvas/derived/derived-commit.ts'
import { normalizeMediaAssets } from '#shared/canvas/draft/media-assets.ts'
import { createDefaultImageNode } from '#shared/canvas/nodes/default-nodes.ts'
import { mediaFrameForRatio } from '#shared/canvas/nodes/size-policies.ts'
import { projectImagePresentation } from '#shared/canvas/presentation/generation-presentations.ts'
import { runtimeNodeFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { CanvasDraft, DraftNodeOf, MediaAsset } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'

type ImageNode = DraftNodeOf<'image'>

/** Null for a node that cannot be split. The candidates are in the order in which the node shows them. */
export function splittableCandidates({ nodes, groups }: CanvasDraft, nodeId: string) {
  const source = nodes.find(({ id }) => id === nodeId)
  if (source?.type !== NODE_TYPES.image || source.data.runStatus === 'running' || source.data.locked) return null
  // A lock on a group also bars splitting any node in it, even if the node itself is not locked.
  if (groups.some(({ locked, nodeIds }) => locked && nodeIds.includes(nodeId))) return null
  const runtimeNode = runtimeNodeFromDraft(source, 0)
  const shown = (runtimeNode && projectImagePresentation(runtimeNode)?.imageCandidates) ?? []
  const assets = normalizeMediaAssets([source.data.generatedAsset, ...(source.data.generatedAssets ?? [])])
  // The shown candidates set the order, the stored assets supply the data. A candidate without a
  // stored asset drops out and does not count towards the two that a split needs.
  const candidates = shown.flatMap((candidate) => assets.find(({ id }) => id === candidate.id) ?? [])
  return candidates.length < 2 ? null : { source, candidates }
}

function candidateNode(source: ImageNode, asset: MediaAsset, number: number, id: string): ImageNode {
  const { modelId, specId, resolution, aspectRatio, prompt, generatedAt, displayName } = source.data
  // The position is only a start value, as `placeDerivedNodes` places the nodes later. Just the
  // fields listed below are taken from the source; the rest keeps the defaults of a new node.
  const blank = createDefaultImageNode(id, { x: 0, y: 0 }, [])
  return {
    ...blank,
    style: mediaFrameForRatio(aspectRatio),
    data: withoutAbsent({
      ...blank.data,
      modelId,
      specId,
      resolution,
      aspectRatio,
      prompt,
      generatedAt,
      autoFocus: false,
      displayName: `${displayName || '图片'} · ${number}`,
      imageCandidateSourceNodeId: source.id,
      generatedAsset: { ...asset },
      generatedAssets: [{ ...asset }],
      runStatus: 'done',
    }),
  }
}

/** Independent nodes for all candidates or for the shown one, placed beside their source; none when refused. */
export function splitImageCandidates(
  draft: CanvasDraft,
  nodeId: string,
  all: boolean,
  newId: () => string,
): ImageNode[] {
  const splittable = splittableCandidates(draft, nodeId)
  if (!splittable) return []
  const { source, candidates } = splittable
  // The number is the place in the full list, also when a single picture is split off: the second
  // candidate of an unnamed node becomes 图片 · 2. Without a current asset, a split of the shown
  // picture yields nothing.
  const nodes = candidates.flatMap((asset, index) =>
    all || asset.id === source.data.generatedAsset?.id ? candidateNode(source, asset, index + 1, newId()) : [],
  )
  return placeDerivedNodes(draft, nodeId, nodes, [])
}
