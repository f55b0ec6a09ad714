/*
 * Decides whether a link may join a source to an image, video or audio node. The image and video
 * resolvers index the draft once, bring each connection into source-to-target order, and then
 * judge it against what already comes in and what the target's model takes. Both remember facts
 * per target for as long as they live, so a changed draft needs a new resolver. The audio check
 * works on one finished edge and indexes the draft at each call. Refusals are returned as verdicts
 * with a reason, not thrown.
 */
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { NODE_TYPES, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../constants.ts'
import type { CanvasDraftEdge, CanvasDraftNode, DraftNodeOf } from '../types.ts'
import { specOfNode, specOfRoute } from '../nodes/model-options.ts'
import { referencePolicyOf, type ReferenceModel, type ReferenceModelNeeds } from './model-needs.ts'
import {
  buildLinkEdge,
  hasCommonHandles,
  indexGraph,
  isAudioReferenceSource,
  isImageReferenceSource,
  mediumOfNode,
  type Connection,
  type DraftGraph,
} from './reference-graph.ts'
import { ALLOWED, allowedReference, rejected, type ConnectionVerdict, type ReferenceVerdict } from './verdict.ts'

/** Answers for the draft that it was built over, and for no later one. */
export interface ImageReferenceResolver {
  readonly resolve: (connection: Connection) => ReferenceVerdict
}

export interface VideoReferenceResolver extends ImageReferenceResolver {
  readonly validateTargetReferences: (targetNodeId: string) => ConnectionVerdict
  /** The nodes that a node or group would bring into the target; nothing when the target takes not all of them. */
  readonly getExpandedSourceIds: (sourceId: string, targetNodeId: string) => readonly string[] | null
}

/** A connection may be drawn from either end; `judge` gets the link that it stands for. */
function resolveOriented(connection: Connection, judge: (edge: CanvasDraftEdge) => ReferenceVerdict): ReferenceVerdict {
  // A link drawn from the input of B to the output of A arrives with its handles swapped and
  // becomes the edge from A to B. Two outputs or two inputs fit neither order and are refused.
  const reversed = connection.sourceHandle === V2_INPUT_HANDLE_ID && connection.targetHandle === V2_OUTPUT_HANDLE_ID
  if (!reversed && !hasCommonHandles(connection)) return rejected('invalid-ports')
  const [source, target] = reversed ? [connection.target, connection.source] : [connection.source, connection.target]
  if (!source) return rejected('missing-source')
  if (!target) return rejected('unsupported-target')
  // The edge is rebuilt with the common handles, so both drawing directions give the same id and
  // the duplicate checks can find it.
  return source === target ? rejected('self') : judge(buildLinkEdge({ source, target }))
}

/**
 * Returns 0 when the node takes no image: it is no image node, its model is not among the options,
 * or a hinted count belongs to a route other than the stored one.
 */
export function imageReferenceLimit<Model extends ReferenceModel>(
  needs: ReferenceModelNeeds<Model>,
  node: CanvasDraftNode | undefined,
  imageModelOptions: readonly Model[],
): number {
  if (node?.type !== NODE_TYPES.image) return 0
  const { modelId, lineId, specId } = node.data
  const model = imageModelOptions.find(({ id }) => id === modelId)
  if (!model) return 0
  const route = resolveModelRouteSelection(model, { lineId, specId })
  const spec = specOfRoute(route)
  const hintedCount = needs.findUniqueImageReferenceCount(model.generationInputHints, route.specId, route.lineId)
  // Without a hinted count the limit of the model's policy applies, and the comparisons below are
  // skipped.
  if (typeof hintedCount !== 'number') return referencePolicyOf('image', model, spec).limits.image
  // An unset specId is no mismatch. A node that stores 'a' while the route resolves to 'b' gets 0,
  // not the count hinted for 'b'.
  const otherSpec = specId && specId !== route.specId
  const otherLine = route.routingMode === 'user_select' && lineId && lineId !== route.lineId
  return !route.available || !spec || otherSpec || otherLine ? 0 : hintedCount
}

export function imageReferenceResolver<Model extends ReferenceModel>(
  needs: ReferenceModelNeeds<Model>,
  options: DraftGraph & { readonly imageModelOptions: readonly Model[] },
): ImageReferenceResolver {
  const graph = indexGraph(options)
  const limits = new Map<string, number>()

  function judge(edge: CanvasDraftEdge): ReferenceVerdict {
    const [source, target] = [graph.node(edge.source), graph.node(edge.target)]
    // A group id finds no node and ends here too, so this resolver accepts only single nodes as
    // sources.
    if (!source) return rejected('missing-source')
    if (!isImageReferenceSource(source)) return rejected('unsupported-source')
    if (target?.type !== NODE_TYPES.image) return rejected('unsupported-target')
    // Links from groups are expanded, so a group of three counts as three, and a member can't be
    // linked again on its own.
    const broughtIn = graph.expand(graph.referenceLinksInto(target.id).map((link) => link.source)) ?? []
    if (graph.hasEdge(edge.id) || broughtIn.includes(source.id)) return rejected('duplicate')
    // The ?? operator keeps a remembered 0, which || would work out again.
    const limit = limits.get(target.id) ?? imageReferenceLimit(needs, target, options.imageModelOptions)
    limits.set(target.id, limit)
    if (limit === 0) return rejected('unsupported-capability')
    // With a limit of 4 and 3 images brought in, the link is allowed; with 4 it is refused.
    return broughtIn.length >= limit ? rejected('reference-limit') : allowedReference(edge)
  }

  return Object.freeze<ImageReferenceResolver>({ resolve: (connection) => resolveOriented(connection, judge) })
}

export function videoReferenceResolver<Model extends ReferenceModel>(
  needs: ReferenceModelNeeds<Model>,
  options: DraftGraph & { readonly videoModelOptions: readonly Model[] },
): VideoReferenceResolver {
  const graph = indexGraph(options)
  const targets = new Map<string, VideoTarget>()
  type VideoTarget = ReturnType<typeof describeTarget>

  function describeTarget({ id, data }: DraftNodeOf<'video'>) {
    const { generateAudio, lineId, specId, videoInputMode: inputMode, videoReferenceMode: referenceMode } = data
    const selection = { generateAudio, inputMode, lineId, referenceMode, specId }
    const model = options.videoModelOptions.find((option) => option.id === data.modelId)
    // An unknown model leaves the accepted kinds empty, so expand then turns away every source.
    const policy = model && referencePolicyOf('video', model, specOfNode([model], data), inputMode)
    return { id, model, selection, acceptedKinds: [...(policy?.acceptedKinds ?? [])] }
  }

  function findTarget(id: string): VideoTarget | undefined {
    const node = graph.node(id)
    // Only video nodes enter the map, so the lookup below gives undefined for any other id.
    if (node?.type === NODE_TYPES.video && !targets.has(id)) targets.set(id, describeTarget(node))
    return targets.get(id)
  }

  // All or nothing: null when one member has a medium that isn't accepted, when the target itself
  // is a member, or when the group is empty.
  function expand(sourceId: string, target: VideoTarget): string[] | null {
    const ids = graph.expand([sourceId])
    const isCandidate = (id: string) => id !== target.id && isOneOf(mediumOfNode(graph.node(id)), target.acceptedKinds)
    return ids?.length && ids.every(isCandidate) ? ids : null
  }

  function checkLinks(target: VideoTarget, links: readonly CanvasDraftEdge[]): ConnectionVerdict {
    const broughtIn = new Set<string>()
    for (const link of links) {
      const ids = expand(link.source, target)
      if (!ids) return rejected('unsupported-capability')
      // A node linked directly and again through its group is brought in twice, which counts as a
      // duplicate.
      if (ids.some((id) => broughtIn.has(id))) return rejected('duplicate')
      for (const id of ids) broughtIn.add(id)
    }
    const { model, selection } = target
    const { status, reason } = needs.checkVideoReferenceAdmission({
      model,
      referenceItems: graph.referenceItems(links),
      selection,
    })
    if (status === 'allowed') return ALLOWED
    // Two reasons are passed on as they are; any other becomes 'unsupported-capability'.
    return rejected(isOneOf(reason, ['reference-limit', 'unsupported-source']) ? reason : 'unsupported-capability')
  }

  function judge(edge: CanvasDraftEdge): ReferenceVerdict {
    const target = findTarget(edge.target)
    if (!target) return rejected('unsupported-target')
    if (!graph.node(edge.source) && !graph.group(edge.source)) return rejected('missing-source')
    const ids = expand(edge.source, target)
    if (!ids) return rejected('unsupported-capability')
    const links = graph.referenceLinksInto(target.id)
    const broughtIn = graph.expand(links.map(({ source }) => source)) ?? []
    if (graph.hasEdge(edge.id) || ids.some((id) => broughtIn.includes(id))) return rejected('duplicate')
    // Admission depends on the whole set of references, so the new link is judged together with
    // those already there.
    const verdict = checkLinks(target, [...links, edge])
    return verdict.status === 'allowed' ? allowedReference(edge) : verdict
  }

  return Object.freeze<VideoReferenceResolver>({
    resolve: (connection) => resolveOriented(connection, judge),
    // Judges the links that already stand, without a new one. A target with no links still goes
    // through the admission check, with an empty list.
    validateTargetReferences(targetNodeId) {
      const target = findTarget(targetNodeId)
      return target ? checkLinks(target, graph.referenceLinksInto(targetNodeId)) : rejected('unsupported-target')
    },
    getExpandedSourceIds(sourceId, targetNodeId) {
      const target = findTarget(targetNodeId)
      return target ? expand(sourceId, target) : null
    },
  })
}

/** An audio node takes exactly one reference. */
export function judgeAudioReference(
  draft: DraftGraph,
  edge: CanvasDraftEdge,
  audioModelOptions: readonly ReferenceModel[],
): ReferenceVerdict {
  // The edge comes here without passing resolveOriented, so a link to itself has to be caught at
  // this point.
  if (edge.source === edge.target) return rejected('self')
  const graph = indexGraph(draft)
  const target = graph.node(edge.target)
  if (target?.type !== NODE_TYPES.audio) return rejected('unsupported-target')
  if (!isAudioReferenceSource(graph.node(edge.source))) return rejected('unsupported-source')
  const model = audioModelOptions.find(({ id }) => id === target.data.modelId)
  const policy = model && referencePolicyOf('audio', model, specOfNode([model], target.data))
  if (!policy?.acceptedKinds.has('audio')) return rejected('unsupported-capability')
  // Looks at all links into the target, including those on other handles that referenceLinksInto
  // leaves out.
  if (graph.linksInto(target.id).some(({ source }) => source === edge.source)) return rejected('duplicate')
  // Links from the same source are already ruled out, so one reference from another source is
  // enough to fill the node.
  return graph.referenceLinksInto(target.id).length > 0 ? rejected('reference-limit') : allowedReference(edge)
}
