import { mergeMediaResources, normalizeMediaResources } from '../../resources/media-resources.ts'
import type { CanvasDraft, MediaResource } from '../../types.ts'
import type { DraftAdapter, DraftFact } from '../adapter/draft-adapter.ts'
import { equalValues, freezeDeep, freezeShallow } from '../freeze.ts'
import type { SceneSnapshot } from '../types.ts'

/** Every draft that these make is deep-frozen and shares its unchanged records with the one before. */
export interface SessionDrafts {
  readonly projectDraftSnapshot: (snapshot: SceneSnapshot) => CanvasDraft
  /** The draft of the current scene with its media resources; changes nothing. */
  readonly flushDraft: () => CanvasDraft
  /** Makes that draft the current one and reports it. */
  readonly syncDraft: () => CanvasDraft
  /** Like `flushDraft`, but the same object for as long as nothing changed. */
  readonly readDraft: () => CanvasDraft
  readonly syncViewportDraft: () => CanvasDraft
  /** Takes from the draft everything that the scene does not hold. Reports nothing: sync afterwards. */
  readonly adoptDraftEnvelope: (draft: CanvasDraft, restoredFacts?: readonly DraftFact[]) => CanvasDraft
}

export interface DraftKeeper extends SessionDrafts {
  readonly currentDraft: () => CanvasDraft
  readonly addMediaResource: (resource: MediaResource) => void
}

export interface DraftKeeperNeeds {
  readonly draft: CanvasDraft
  readonly adapter: DraftAdapter
  readonly getSnapshot: () => SceneSnapshot
  readonly onDraftChange?: (draft: CanvasDraft) => void
}

/** The editor of a node that is gone is not published. */
function finishDraft(draft: CanvasDraft, { nodesById }: SceneSnapshot): CanvasDraft {
  const editorIsStale = draft.activeEditor && !nodesById.has(draft.activeEditor.nodeId)
  return editorIsStale ? freezeShallow({ ...draft, activeEditor: null }) : draft
}

/** `known` already holds all that the previous nodes give, so only nodes with other data can add to it. */
function extendResources(
  known: readonly MediaResource[],
  previous: CanvasDraft,
  next: CanvasDraft,
): readonly MediaResource[] {
  if (next.nodes === previous.nodes) return known
  let changed = next.nodes.filter(
    (node, index) => node !== previous.nodes[index] && node.data !== previous.nodes[index]?.data,
  )
  if (next.nodes.length < previous.nodes.length) {
    const previousNodes = new Set(previous.nodes)
    changed = changed.filter((node) => !previousNodes.has(node))
  }
  const paths = new Set(mergeMediaResources(changed).map(({ asset }) => asset.path))
  const concerned = paths.size > 0 ? known.filter(({ asset }) => paths.has(asset.path)) : []
  if (equalValues(mergeMediaResources(changed, concerned), concerned)) return known
  const merged = mergeMediaResources(changed, known)
  return freezeShallow(
    merged.map((resource, index) => (equalValues(resource, known[index]) ? known[index]! : freezeDeep(resource))),
  )
}

export function createDraftKeeper({
  draft: initial,
  adapter,
  getSnapshot,
  onDraftChange,
}: DraftKeeperNeeds): DraftKeeper {
  let current = initial
  /** The resources of the current draft and of its nodes; found when first needed. */
  let currentResources: readonly MediaResource[] | undefined
  let lastRead: { projected: CanvasDraft; current: CanvasDraft; draft: CanvasDraft } | undefined

  function assemble(projected: CanvasDraft): CanvasDraft {
    currentResources ??= freezeDeep(
      mergeMediaResources(current.nodes, current.mediaResources ?? projected.mediaResources),
    )
    const mediaResources = extendResources(currentResources, current, projected)
    const draft = finishDraft(projected, getSnapshot())
    return mediaResources.length > 0 ? freezeShallow({ ...draft, mediaResources }) : draft
  }

  function keep(draft: CanvasDraft, resources?: readonly MediaResource[]): CanvasDraft {
    current = draft
    currentResources = resources
    return draft
  }

  function publish(draft: CanvasDraft, resources?: readonly MediaResource[]): CanvasDraft {
    keep(draft, resources)
    onDraftChange?.(draft)
    return draft
  }

  const flushDraft = () => assemble(adapter.toDraft(getSnapshot()))

  return Object.freeze<DraftKeeper>({
    projectDraftSnapshot: (snapshot) => finishDraft(adapter.toDraft(snapshot), snapshot),
    flushDraft,
    syncDraft() {
      const draft = flushDraft()
      return publish(draft, draft.mediaResources ?? freezeDeep([]))
    },
    readDraft() {
      const projected = adapter.readDraft(getSnapshot())
      if (lastRead?.projected !== projected || lastRead.current !== current)
        lastRead = { projected, current, draft: assemble(projected) }
      return lastRead.draft
    },
    syncViewportDraft() {
      const { x, y, zoom } = getSnapshot().viewport
      const viewport = { ...current.viewport, scale: zoom, x, y }
      return equalValues(viewport, current.viewport)
        ? current
        : publish(freezeDeep({ ...current, viewport }), currentResources)
    },
    adoptDraftEnvelope: (draft, restoredFacts) =>
      keep(finishDraft(adapter.adoptDraftEnvelope(draft, getSnapshot(), restoredFacts), getSnapshot())),
    currentDraft: () => current,
    addMediaResource(resource) {
      keep({ ...current, mediaResources: normalizeMediaResources([...(current.mediaResources ?? []), resource]) })
    },
  })
}
