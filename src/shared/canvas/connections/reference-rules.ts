/*
 * Binds the reference checks to one set of model needs and offers them as a frozen object of
 * rules. To connect, a check first gives a verdict, and only an allowed one is turned into new
 * edges and nodes for the caller to apply. Revalidating a group works the other way round: its
 * links already stand in the draft, and the first that fails is thrown as an error. Drafts and
 * models come with each call and are not kept between calls.
 */
import { NODE_TYPES } from '../constants.ts'
import { applyAspectRatioPatch, deriveConnectedAspectRatio } from '../nodes/connected-aspect-ratio.ts'
import type { CanvasDraftEdge, CanvasDraftNode } from '../types.ts'
import type { ReferenceModel, ReferenceModelNeeds } from './model-needs.ts'
import { buildLinkEdge, indexGraph, type DraftGraph } from './reference-graph.ts'
import {
  imageReferenceLimit,
  imageReferenceResolver,
  judgeAudioReference,
  videoReferenceResolver,
  type ImageReferenceResolver,
  type VideoReferenceResolver,
} from './reference-resolvers.ts'
import { syncReferencePrompt } from './reference-sync.ts'
import { PrivateGraphPlanError, type ReferenceVerdict } from './verdict.ts'

export interface ReferenceRequest {
  readonly draft: DraftGraph
  readonly sourceNodeId: string
  readonly targetNodeId: string
}

/** What `applyReferenceGraph` of the scene session takes; the new link is the last of `edges`. */
export interface ReferenceConnection {
  readonly changedIds: readonly string[]
  readonly edges: readonly CanvasDraftEdge[]
  readonly nodes: readonly CanvasDraftNode[]
}

export type ConfigurationBundle<Model> = Readonly<
  Record<'imageModels' | 'videoModels' | 'audioModels', readonly { readonly rawModel: Model }[]>
>

export const rawModelsOf = <Model>(entries: readonly { readonly rawModel: Model }[]): Model[] =>
  entries.map(({ rawModel }) => rawModel)

/**
 * Builds the key from the kind: Options<'image', Model> holds imageModelOptions, and a union of
 * kinds gives one key for each.
 */
type Options<Kind extends string, Model> = Readonly<Record<`${Kind}ModelOptions`, readonly Model[]>>

/** The rules for links into generation nodes. None changes the scene. */
export interface ReferenceRules<Model> {
  readonly getImageReferenceLimit: (node: CanvasDraftNode | undefined, imageModelOptions: readonly Model[]) => number
  readonly createImageReferenceResolver: (options: DraftGraph & Options<'image', Model>) => ImageReferenceResolver
  readonly createVideoReferenceResolver: (options: DraftGraph & Options<'video', Model>) => VideoReferenceResolver
  readonly checkAudioReferenceConnection: (request: ReferenceRequest & Options<'audio', Model>) => ReferenceVerdict
  readonly connectImageReference: (request: ReferenceRequest & Options<'image', Model>) => ReferenceConnection | null
  readonly connectVideoReference: (
    request: ReferenceRequest & Options<'video', Model> & Partial<Options<'image', Model>>,
  ) => ReferenceConnection | null
  readonly connectAudioReference: (request: ReferenceRequest & Options<'audio', Model>) => ReferenceConnection | null
  /** Throws `PrivateGraphPlanError` unless every link that leaves the group still holds. */
  readonly revalidateGroupReferences: (draft: DraftGraph, groupId: string, bundle?: ConfigurationBundle<Model>) => void
}

const edgeOf = ({ sourceNodeId, targetNodeId }: ReferenceRequest) =>
  buildLinkEdge({ source: sourceNodeId, target: targetNodeId })

export function createReferenceRules<Model extends ReferenceModel>(
  needs: ReferenceModelNeeds<Model>,
): ReferenceRules<Model> {
  // The model lists default to empty because requests bring only some of them; an audio request
  // brings neither.
  function connect(
    {
      draft,
      imageModelOptions = [],
      videoModelOptions = [],
    }: ReferenceRequest & Partial<Options<'image' | 'video', Model>>,
    verdict: ReferenceVerdict,
  ): ReferenceConnection | null {
    // A refusal becomes null here, so its reason is lost; callers that need it must ask the
    // resolver or the audio check.
    if (verdict.status !== 'allowed') return null
    const { edge } = verdict
    const [sourceNode, targetNode] = [edge.source, edge.target].map((id) => draft.nodes.find((node) => node.id === id))
    // The patch needs both end nodes and is worked out from the edges as they were before the new
    // link.
    const ratioPatch =
      sourceNode &&
      targetNode &&
      deriveConnectedAspectRatio({
        currentEdges: draft.edges,
        nodes: draft.nodes,
        imageModelOptions,
        sourceNode,
        targetNode,
        videoModelOptions,
      })
    const edges = [...draft.edges, edge]
    const nodes = ratioPatch ? applyAspectRatioPatch(draft.nodes, ratioPatch) : draft.nodes
    // The prompt sync comes last, on the patched nodes and the extended edges, so the returned
    // nodes carry both changes.
    return {
      changedIds: [edge.source, edge.target, edge.id],
      edges,
      nodes: syncReferencePrompt(edge.target, nodes, edges, draft.groups),
    }
  }

  /** The members are tried one by one, as if each had a link of its own. */
  function refuseImageGroupLink(
    draft: DraftGraph,
    link: CanvasDraftEdge,
    imageModelOptions: readonly Model[],
  ): string | null {
    const memberIds = indexGraph(draft).expand([link.source])
    // An empty group expands to an empty list, not null, so its link passes.
    if (!memberIds) return 'unsupported-source'
    // The group's own link is taken out first, as it would make every member a duplicate. It is
    // matched by identity, so it must be the very object from the draft. The filtered copy can
    // grow below without changing the draft.
    const edges = draft.edges.filter((edge) => edge !== link)
    for (const source of memberIds) {
      // A resolver indexes the edges when it is built, so each member needs a new one to see the
      // links pushed before it. With a limit of 3, one image already linked and a group of three,
      // two members pass and the third gets 'reference-limit'.
      const resolver = imageReferenceResolver(needs, { ...draft, edges, imageModelOptions })
      const verdict = resolver.resolve(buildLinkEdge({ source, target: link.target }))
      if (verdict.status === 'rejected') return verdict.reason
      edges.push(verdict.edge)
    }
    return null
  }

  function refuseGroupLink(
    draft: DraftGraph,
    link: CanvasDraftEdge,
    bundle: ConfigurationBundle<Model>,
  ): string | null {
    const targetType = draft.nodes.find(({ id }) => id === link.target)?.type
    if (targetType === NODE_TYPES.image) return refuseImageGroupLink(draft, link, rawModelsOf(bundle.imageModels))
    // Only image and video targets can hold a group link; an audio target or a missing node is
    // refused.
    if (targetType !== NODE_TYPES.video) return 'group-reference-owner-unavailable'
    const resolver = videoReferenceResolver(needs, { ...draft, videoModelOptions: rawModelsOf(bundle.videoModels) })
    // Covers all reference links into the video node, so another link there can also be the cause
    // of a refusal.
    const verdict = resolver.validateTargetReferences(link.target)
    return verdict.status === 'rejected' ? verdict.reason : null
  }

  const rules: ReferenceRules<Model> = {
    getImageReferenceLimit: (node, imageModelOptions) => imageReferenceLimit(needs, node, imageModelOptions),
    createImageReferenceResolver: (options) => imageReferenceResolver(needs, options),
    createVideoReferenceResolver: (options) => videoReferenceResolver(needs, options),
    checkAudioReferenceConnection: (request) =>
      judgeAudioReference(request.draft, edgeOf(request), request.audioModelOptions),
    // The draft is spread because the resolver reads nodes, edges and groups beside the model
    // options.
    connectImageReference: (request) =>
      connect(request, imageReferenceResolver(needs, { ...request.draft, ...request }).resolve(edgeOf(request))),
    connectVideoReference: (request) =>
      connect(request, videoReferenceResolver(needs, { ...request.draft, ...request }).resolve(edgeOf(request))),
    // Reads rules only when called, by which time the constant is assigned.
    connectAudioReference: (request) => connect(request, rules.checkAudioReferenceConnection(request)),
    revalidateGroupReferences(draft, groupId, bundle) {
      const links = draft.edges.filter(({ source }) => source === groupId)
      for (const link of links) {
        // Tested inside the loop, so a group without outgoing links passes without a bundle. The
        // error names all its links, since none can be judged.
        if (!bundle)
          throw new PrivateGraphPlanError(
            'node-capability-required',
            links.map(({ id }) => id),
          )
        const reason = refuseGroupLink(draft, link, bundle)
        if (reason) throw new PrivateGraphPlanError(reason, [link.id])
      }
    },
  }
  return Object.freeze(rules)
}
