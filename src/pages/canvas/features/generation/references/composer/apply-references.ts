/*
 * Turns a wished set of reference sources into one write to the canvas draft. The kind's rules
 * decide the links first; the aspect ratio, the mention, the reference prompt and the adaptive
 * ratios are then worked out on plain node lists, each step taking the result of the one before.
 * The bridge is called once at the end, so a refusal on the way leaves the links and nodes
 * unwritten.
 */
import {
  applyAdaptiveAspectRatios,
  patchDraftNodeData,
  syncReferencePrompt,
} from '#shared/canvas/connections/reference-sync.ts'
import { applyAspectRatioPatch, deriveConnectedAspectRatio } from '#shared/canvas/nodes/connected-aspect-ratio.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { DraftGraph } from '#shared/canvas/connections/reference-graph.ts'
import type { CanvasDraftEdge, CanvasDraftNode, GenerationDraftNode } from '#shared/canvas/types.ts'
import { unique } from '#shared/kit/values.ts'
import type { ComposerKind } from './kinds.ts'
import { sourcesLinkedTo } from './selections.ts'
import type { ComposerOptions, Outcome } from './types.ts'

type Nodes = readonly CanvasDraftNode[]

export interface ReferenceChange {
  readonly targetId: string
  readonly sourceIds: readonly string[]
  readonly importedNodes?: Nodes
  readonly manageableIds?: ReadonlySet<string>
  readonly mention?: { readonly itemId: string; readonly label: string; readonly prompt?: string }
}

/**
 * A node of another kind counts as missing, so a composer cannot change targets that belong to
 * another one.
 */
export function findTarget(rules: ComposerKind, { nodes }: DraftGraph, id: string): GenerationDraftNode | undefined {
  const node = nodes.find((each) => each.id === id)
  return node && isGenerationNode(node) && node.data.kind === rules.kind ? node : undefined
}

function adoptAspectRatio(
  { nodes, edges }: DraftGraph,
  newLinks: readonly CanvasDraftEdge[],
  { imageModelOptions, videoModelOptions }: ComposerOptions,
): Nodes {
  // Each new link is judged against the links that precede it, as if they were made one by one.
  // With new links from a and b, a is judged with neither present; b is judged only if a yields no
  // patch, and then a counts as linked. The first patch wins.
  const currentEdges = edges.filter((edge) => !newLinks.includes(edge))
  for (const link of newLinks) {
    const [sourceNode, targetNode] = [link.source, link.target].map((id) => nodes.find((node) => node.id === id))
    const patch =
      sourceNode &&
      targetNode &&
      deriveConnectedAspectRatio({ currentEdges, nodes, sourceNode, targetNode, imageModelOptions, videoModelOptions })
    if (patch) return applyAspectRatioPatch(nodes, patch)
    currentEdges.push(link)
  }
  return nodes
}

function recordMention(nodes: Nodes, target: GenerationDraftNode, mention: ReferenceChange['mention']): Nodes {
  if (!mention) return nodes
  // Without a prompt in the mention the target keeps its own. Hints are keyed by label, so
  // mentioning the same label again replaces its item id.
  const { itemId, label, prompt = target.data.prompt } = mention
  const referenceMentionHints = { ...target.data.referenceMentionHints, [label]: itemId }
  return nodes.map((node) =>
    node.id === target.id ? patchDraftNodeData(node, { prompt, referenceMentionHints }) : node,
  )
}

const sameMembers = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((member, index) => member === b[index])

/** Links, aspect ratio, reference notes and mention hint, as one step of the undo history. */
export function applyReferences(rules: ComposerKind, options: ComposerOptions, change: ReferenceChange): Outcome {
  const { targetId, sourceIds, importedNodes = [], manageableIds, mention } = change
  const draft = options.bridge.flushDraft()
  const target = findTarget(rules, draft, targetId)
  if (!target) return 'failed'
  // A node already in the draft is not added a second time under the same id.
  const imported = importedNodes.filter(({ id }) => !draft.nodes.some((node) => node.id === id))
  const graph = { nodes: [...draft.nodes, ...imported], edges: draft.edges, groups: draft.groups }
  const edges = rules.link({ graph, target, sourceIds, manageableIds }, rules.modelsOf(options))
  if (!edges) return 'failed'

  const previousIds = sourcesLinkedTo(draft.edges, targetId)
  const newLinks = edges.filter((edge) => edge.target === targetId && !previousIds.includes(edge.source))
  const mentioned = recordMention(adoptAspectRatio({ ...graph, edges }, newLinks, options), target, mention)
  const seeded = syncReferencePrompt(targetId, mentioned, edges, draft.groups)
  const { nodes } = applyAdaptiveAspectRatios({ ...graph, nodes: seeded, edges })
  // Members are compared by identity and position: a mere reordering of links is a change, while
  // steps that hand back the same objects cause no write.
  if (sameMembers(nodes, draft.nodes) && sameMembers(edges, draft.edges)) return 'unchanged'
  if (!options.bridge.applyReferenceGraph(nodes, edges)) return 'failed'
  // Former sources are reported too, since a link that was removed also alters the scene around
  // its source.
  options.onSceneChange?.(unique([targetId, ...imported.map(({ id }) => id), ...sourceIds, ...previousIds]))
  return 'changed'
}
