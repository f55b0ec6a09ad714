/*
 * Supplies the three rule sets, for image, video and audio targets, that the shared composer code
 * works through. Each set answers how much a target takes, which sources fit, how a single
 * connection is judged and what the whole list of links becomes after a wish. The link functions
 * write nothing: they return a new list, the old one when nothing changes, or null as a refusal.
 * Images are limited by count, videos by validating the finished result, and audio by replacement.
 */
import { referencePolicyOf } from '#shared/canvas/connections/model-needs.ts'
import {
  buildLinkEdge,
  indexGraph,
  isImageReferenceSource,
  reconcileReferenceEdges,
  type DraftGraph,
} from '#shared/canvas/connections/reference-graph.ts'
import { judgeAudioReference, type ImageReferenceResolver } from '#shared/canvas/connections/reference-resolvers.ts'
import type { ReferenceConnection, ReferenceRequest } from '#shared/canvas/connections/reference-rules.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import {
  createDefaultAudioNode,
  createDefaultImageNode,
  createDefaultVideoNode,
} from '#shared/canvas/nodes/default-nodes.ts'
import { specOfNode } from '#shared/canvas/nodes/model-options.ts'
import type { GroupReferenceCard } from '#shared/canvas/resources/reference-items.ts'
import type { CanvasDraftEdge, CanvasDraftGroup, GenerationDraftNode, MediaKind, Point } from '#shared/canvas/types.ts'
import { videoReferencePolicy } from '#shared/generation/capabilities/video-references.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { referenceRules } from '#shared/generation/selection/reference-rules.ts'
import { joinParts } from '../reference-views.ts'
import { orderReferenceEdges } from './selections.ts'
import type { ComposerOptions } from './types.ts'

// Where the composers of the three node kinds differ.

type Models = readonly PageCatalogModel[]
type Edges = readonly CanvasDraftEdge[]

export interface LinkWish {
  /** With the imported nodes. */
  readonly graph: DraftGraph
  readonly target: GenerationDraftNode
  /**
   * May hold group ids as well as node ids; the image rules expand them to members before
   * counting.
   */
  readonly sourceIds: readonly string[]
  /** Given when the sources are the whole choice: links from the other ones of these go. */
  readonly manageableIds?: ReadonlySet<string>
}

export interface ComposerKind {
  readonly kind: MediaKind
  readonly sourceKinds: readonly MediaKind[]
  readonly modelsOf: (options: ComposerOptions) => Models
  readonly createNode: (id: string, centre: Point, models: Models) => GenerationDraftNode
  /**
   * Capacity is the number of references the target takes in total, not the places still free.
   */
  readonly intake: (target: GenerationDraftNode, models: Models) => { capacity: number; kinds: readonly MediaKind[] }
  readonly createResolver: (graph: DraftGraph, models: Models) => ImageReferenceResolver
  readonly connect: (request: ReferenceRequest, options: ComposerOptions) => ReferenceConnection | null
  /** The whole new list of links, or null when the model does not take the sources. */
  readonly link: (wish: LinkWish, models: Models) => Edges | null
  /** The card of a group whose members the model takes, or nothing when it is not offered. */
  readonly offerGroup: (card: GroupReferenceCard, group: CanvasDraftGroup, fits: boolean) => GroupReferenceCard | null
}

const modelOf = ({ data }: GenerationDraftNode, models: Models) => models.find(({ id }) => id === data.modelId)

/**
 * Without manageableIds only the wished sources themselves are managed, so links from other
 * sources stay and the wish can only add.
 */
const reconciled = ({ graph, target, sourceIds, manageableIds = new Set(sourceIds) }: LinkWish): Edges =>
  reconcileReferenceEdges({
    edges: graph.edges,
    targetNodeId: target.id,
    sourceIds,
    manageableSourceIds: manageableIds,
  }).edges

/** An over-full choice may shrink but never grow. */
function linkImages(wish: LinkWish, models: Models): Edges | null {
  const { graph, target, sourceIds, manageableIds } = wish
  const index = indexGraph(graph)
  const chosen = index.expand(sourceIds)
  // A failed expansion refuses the wish just as a link to itself or a source that is no image
  // does.
  if (!chosen?.every((id) => id !== target.id && isImageReferenceSource(index.node(id)))) return null
  // Links from groups count by their members, so a group of three uses three places.
  const linked = index.expand(index.referenceLinksInto(target.id).map(({ source }) => source)) ?? []
  const added = chosen.filter((id) => !linked.includes(id))
  // A whole choice is counted by itself, since it replaces what was there; an addition is counted
  // on top of the existing links.
  const count = manageableIds ? chosen.length : linked.length + added.length
  // The limit applies only when something is added. With a limit of 2 and a, b, c, d linked,
  // choosing a, b, c adds nothing and passes although 3 exceeds 2; choosing a, b, e adds e and is
  // refused.
  if (added.length > 0 && count > referenceRules.getImageReferenceLimit(target, models)) return null
  if (manageableIds) return reconciled(wish)
  // A picture that already arrives through a linked group gets no second link of its own.
  return reconciled({ ...wish, sourceIds: sourceIds.filter((id) => !linked.includes(id)) })
}

function linkVideoSources(wish: LinkWish, videoModelOptions: Models): Edges | null {
  const { graph, target, sourceIds, manageableIds } = wish
  const linked = reconciled(wish)
  // Only a whole choice says something about order; an addition leaves the existing order alone.
  const edges = manageableIds ? orderReferenceEdges(linked, target.id, manageableIds, sourceIds) : linked
  // The same array means that nothing changed, so links that the current model would refuse do not
  // block a step such as recording a mention.
  if (edges === graph.edges) return edges
  // The resolver is built on the new links, so that it judges the references in their final
  // combination and not one by one.
  const resolver = referenceRules.createVideoReferenceResolver({ ...graph, edges, videoModelOptions })
  return resolver.validateTargetReferences(target.id).status === 'allowed' ? edges : null
}

/** An audio node has one reference, so a new one takes the place of the old. */
function linkAudio({ graph, target, sourceIds: [source, ...more], manageableIds }: LinkWish, models: Models) {
  const others = graph.edges.filter((edge) => edge.target !== target.id)
  // An empty whole choice clears the reference, while an empty addition, as for a mention of a
  // linked source, keeps it.
  if (source === undefined) return manageableIds ? others : graph.edges
  const edge = buildLinkEdge({ source, target: target.id })
  if (more.length > 0) return null
  // Choosing the linked source again returns the same array, which the caller recognises as no
  // change.
  if (graph.edges.some(({ id }) => id === edge.id)) return graph.edges
  // The old link is left out before judging; otherwise it would count against the one that
  // replaces it.
  return judgeAudioReference({ ...graph, edges: others }, edge, models).status === 'allowed' ? [...others, edge] : null
}

export const IMAGE_REFERENCES: ComposerKind = {
  kind: 'image',
  sourceKinds: ['image'],
  modelsOf: (options) => options.imageModelOptions ?? [],
  createNode: createDefaultImageNode,
  intake: (target, models) => ({ capacity: referenceRules.getImageReferenceLimit(target, models), kinds: ['image'] }),
  createResolver: (graph, imageModelOptions) =>
    referenceRules.createImageReferenceResolver({ ...graph, imageModelOptions }),
  connect: (request, { imageModelOptions = [] }) =>
    referenceRules.connectImageReference({ ...request, imageModelOptions }),
  link: linkImages,
  // The card is withheld unless the members fit; a locked group is still offered and only marked
  // as such.
  offerGroup: (card, { locked }, fits) =>
    fits
      ? {
          ...card,
          subtitle: joinParts(`${card.memberCount} 张图片`, locked && '已锁定'),
          textPreview: `组内 ${card.memberCount} 张真实图片会一并加入当前节点`,
        }
      : null,
}

export const VIDEO_REFERENCES: ComposerKind = {
  kind: 'video',
  sourceKinds: MEDIA_KINDS,
  modelsOf: (options) => options.videoModelOptions ?? [],
  createNode: createDefaultVideoNode,
  intake(target, models) {
    const model = modelOf(target, models)
    // A model missing from the list gives a capacity of 0, so the target takes nothing until its
    // model is known.
    if (!model || target.data.kind !== 'video') return { capacity: 0, kinds: [] }
    const policy = videoReferencePolicy(model, { ...target.data, inputMode: target.data.videoInputMode })
    // Filtering MEDIA_KINDS keeps the kinds in that fixed order, whatever the order in the policy.
    return { capacity: policy.totalLimit, kinds: MEDIA_KINDS.filter((kind) => policy.acceptedKinds.has(kind)) }
  },
  createResolver: (graph, videoModelOptions) =>
    referenceRules.createVideoReferenceResolver({ ...graph, videoModelOptions }),
  connect: (request, { imageModelOptions, videoModelOptions = [] }) =>
    referenceRules.connectVideoReference({ ...request, imageModelOptions, videoModelOptions }),
  link: linkVideoSources,
  offerGroup: (card) => card,
}

export const AUDIO_REFERENCES: ComposerKind = {
  kind: 'audio',
  sourceKinds: ['audio'],
  modelsOf: (options) => options.audioModelOptions ?? [],
  createNode: createDefaultAudioNode,
  intake(target, models) {
    const model = modelOf(target, models)
    const policy = model && referencePolicyOf('audio', model, specOfNode(models, target.data))
    // The kind is named even at capacity 0, so the capacity alone tells whether this model takes a
    // reference.
    return { capacity: policy?.acceptedKinds.has('audio') ? 1 : 0, kinds: ['audio'] }
  },
  createResolver: (graph, models) => ({
    // Nothing is prepared ahead here: each call judges one link against the graph that was passed
    // in.
    resolve: (connection) => judgeAudioReference(graph, buildLinkEdge(connection), models),
  }),
  connect: (request, { audioModelOptions = [] }) =>
    referenceRules.connectAudioReference({ ...request, audioModelOptions }),
  link: linkAudio,
  offerGroup: () => null,
}
