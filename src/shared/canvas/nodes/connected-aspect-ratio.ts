/*
 * Lets a new link from a picture or a material set the aspect ratio of the image or video node it
 * reaches. The source is first reduced to a number, width over height, with 0 for none. The target
 * then has to be free to change: no explicit choice, no result or run, no earlier link that
 * settled it. What comes out is a small patch or undefined, and a second step applies that patch
 * to the node list, returning new objects and leaving its input untouched.
 */
import { ADAPTIVE_ASPECT_RATIO, NODE_TYPES } from '../constants.ts'
import type { CanvasDraftEdge, CanvasDraftNode, DraftNodeOf } from '../types.ts'
import {
  closestAspectRatio,
  normalizeAspectRatioAuthority,
  parseAspectRatio,
  resultAssetOf,
  sizeRatio,
} from './aspect-ratio.ts'
import { aspectRatioOptions, specOfNode, specSupportsAdaptiveRatio, type NodeModelOption } from './model-options.ts'
import { isPictureNode } from './node-types.ts'
import { mediaFrameForRatio } from './size-policies.ts'

export interface AspectRatioPatch {
  readonly nodeId: string
  readonly aspectRatio: string
}

export interface NewLink {
  /** The links before the new one. */
  readonly currentEdges: readonly Pick<CanvasDraftEdge, 'source' | 'target'>[]
  /**
   * The source gives the ratio; the target is the node that may be changed.
   */
  readonly sourceNode: CanvasDraftNode
  readonly targetNode: CanvasDraftNode
  readonly imageModelOptions?: readonly NodeModelOption[]
  readonly videoModelOptions?: readonly NodeModelOption[]
  /** When given, earlier links from texts, tables and sounds do not settle the ratio. */
  readonly nodes?: readonly CanvasDraftNode[]
}

/**
 * Gives 0 for sounds, for nodes that are neither material nor picture, and for picture nodes
 * without a result, even when they have a ratio set.
 */
export function readSourceAspectRatio(node: CanvasDraftNode): number {
  if (node.type === NODE_TYPES.material) {
    return node.data.kind === 'audio' ? 0 : sizeRatio(node.data.previewWidth, node.data.previewHeight)
  }
  if (!isPictureNode(node)) return 0
  const asset = resultAssetOf({ ...node.data })
  // The setting stands in only when there is a result whose size is missing or not positive.
  return asset ? sizeRatio(asset.width, asset.height) || parseAspectRatio(node.data.aspectRatio) : 0
}

/** A node that has a result, or is making one, keeps the ratio it was run with. */
function holdsItsRatio({ data }: DraftNodeOf<'image' | 'video'>): boolean {
  return (
    normalizeAspectRatioAuthority(data.aspectRatioAuthority) !== 'automatic' ||
    resultAssetOf({ ...data }) !== undefined ||
    data.runStatus === 'running' ||
    data.runStatus === 'queued'
  )
}

/** The first picture linked into a node decides its ratio. */
function isSettledByEarlierLink({ currentEdges, nodes, targetNode }: NewLink): boolean {
  return currentEdges.some(({ source, target }) => {
    if (target !== targetNode.id) return false
    // Without the node list, or when the source is not found in it, the earlier link counts as
    // having settled the ratio.
    const earlier = nodes?.find(({ id }) => id === source)
    return !earlier || readSourceAspectRatio(earlier) > 0
  })
}

export function deriveConnectedAspectRatio(link: NewLink): AspectRatioPatch | undefined {
  const { sourceNode, targetNode, imageModelOptions = [], videoModelOptions = [] } = link
  const sourceRatio = readSourceAspectRatio(sourceNode)
  if (!isPictureNode(targetNode) || !sourceRatio) return undefined
  if (holdsItsRatio(targetNode) || isSettledByEarlierLink(link)) return undefined
  const { data } = targetNode
  const spec = specOfNode(data.kind === 'image' ? imageModelOptions : videoModelOptions, data)
  // A video already set to adaptive stays so, whatever the source measures.
  if (data.kind === 'video' && data.aspectRatio === ADAPTIVE_ASPECT_RATIO) return undefined
  const adapts = data.kind === 'video' && sourceNode.data.kind === 'image' && specSupportsAdaptiveRatio(spec)
  // With the default options, a 1000 by 800 source (1.25) gives an image node 4:3 and a video node
  // 1:1, the nearest that each list holds.
  const aspectRatio = adapts
    ? ADAPTIVE_ASPECT_RATIO
    : closestAspectRatio(aspectRatioOptions(data.kind, spec), sourceRatio)
  // Undefined also when no option can be read as a ratio or the node already has the chosen one,
  // so a patch stands for a real change.
  return aspectRatio && aspectRatio !== data.aspectRatio ? { nodeId: targetNode.id, aspectRatio } : undefined
}

export function applyAspectRatioPatch(
  nodes: readonly CanvasDraftNode[],
  { nodeId, aspectRatio }: AspectRatioPatch,
): CanvasDraftNode[] {
  // The new frame is spread after the old style so that its members win; otherwise the node would
  // keep the shape of its former ratio.
  const withRatio = <Node extends DraftNodeOf<'image' | 'video'>>(node: Node): Node => ({
    ...node,
    data: { ...node.data, aspectRatio },
    style: { ...node.style, ...mediaFrameForRatio(aspectRatio) },
  })
  return nodes.map((node) => (node.id === nodeId && isPictureNode(node) ? withRatio(node) : node))
}
