/*
 * Derives media presentations from scene nodes and keeps them in a store. Each scene change is
 * reduced to the nodes whose content object was replaced, and a new list is published only if a
 * presentation was added, rebuilt or removed. Pictures stay out of the list and are projected on
 * request through `get`, with a cache checked against the node's content. The list is filled once
 * before it is returned, and later updates arrive through the scene subscription that `dispose`
 * ends.
 */
import {
  projectAudioPresentation,
  projectVideoPresentation,
} from '#shared/canvas/presentation/generation-presentations.ts'
import {
  buildAudioMediaPresentation,
  buildVideoMediaPresentation,
  projectMaterialMediaPresentation,
  type MediaPresentation,
  type MediaPresentationCallbacks,
} from '#shared/canvas/presentation/media-presentations.ts'
import type { RuntimeNode, SceneSnapshot, SceneStore } from '#shared/canvas/scene/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'

/** Of what can be played. A canvas may hold thousands of pictures, so theirs are made when somebody asks. */
export interface PresentationList extends ReadableStore<readonly MediaPresentation[]> {
  /** Of a picture too. */
  readonly get: (nodeId: string) => MediaPresentation | null
  readonly dispose: () => void
}

const isPicture = ({ content }: RuntimeNode) => content.kind === 'image'

/**
 * The media of a scene. It follows the nodes' content only, so that a drag changes nothing here: a presentation's frame
 * may be stale, and its node's frame holds.
 */
export function createPresentationList(
  sceneStore: Pick<SceneStore, 'getSnapshot' | 'subscribe'>,
  workflowScopeKey: string,
  callbacks: MediaPresentationCallbacks,
): PresentationList {
  const byNodeId = new Map<string, MediaPresentation>()
  // The content is stored beside the result to tell whether it still holds. A null result is kept
  // too, so a picture that yields nothing is not projected again until its content changes.
  const pictures = new Map<string, { readonly content: unknown; readonly presentation: MediaPresentation | null }>()
  const list = createStore<readonly MediaPresentation[]>([])
  let seen: SceneSnapshot['nodesById'] | undefined

  function present(node: RuntimeNode): MediaPresentation | null {
    const [video, audio] = [projectVideoPresentation(node), projectAudioPresentation(node)]
    if (video) return buildVideoMediaPresentation(video, workflowScopeKey, callbacks)
    if (audio) return buildAudioMediaPresentation(audio, workflowScopeKey, callbacks.onPresentationStatus)
    return isPicture(node) ? null : projectMaterialMediaPresentation(node, workflowScopeKey)
  }

  function presentPicture(nodeId: string): MediaPresentation | null {
    const node = sceneStore.getSnapshot().nodesById.get(nodeId)
    if (!node || !isPicture(node)) return null
    const known = pictures.get(nodeId)
    if (known?.content === node.content) return known.presentation
    const presentation = projectMaterialMediaPresentation(node, workflowScopeKey)
    pictures.set(nodeId, { content: node.content, presentation })
    return presentation
  }

  function follow(): void {
    const [before, nodes] = [seen, sceneStore.getSnapshot().nodesById]
    // An unchanged node map means nothing here can have changed, so other scene updates, such as
    // one that only touches the selection, end at this comparison.
    if (nodes === before) return
    seen = nodes
    let changed = false
    for (const nodeId of before ? nodes.changedKeys(before) : nodes.keys()) {
      const node = nodes.get(nodeId)
      // On the first pass there is no earlier map, so the nodes are compared with undefined and
      // taken in. A moved node keeps its content object and is skipped. A removed node reads as
      // undefined, differs from before, and is deleted below.
      if (node?.content === before?.get(nodeId)?.content) continue
      const presentation = node && present(node)
      // Having had a presentation counts as well as having one now, so removals are published.
      // Editing a node that had none and still has none leaves the list array as it was.
      changed ||= !!presentation || byNodeId.has(nodeId)
      if (presentation) byNodeId.set(nodeId, presentation)
      else byNodeId.delete(nodeId)
    }
    // Setting an existing key keeps its place in a Map, so a rebuilt presentation stays where it
    // was in the list.
    if (changed) list.set([...byNodeId.values()])
  }

  follow()
  return Object.freeze<PresentationList>({
    getSnapshot: list.getSnapshot,
    subscribe: list.subscribe,
    get: (nodeId) => byNodeId.get(nodeId) ?? presentPicture(nodeId),
    dispose: sceneStore.subscribe(follow),
  })
}
