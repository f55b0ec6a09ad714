import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import { relinkResourceItemSources } from '#shared/canvas/resources/resource-list.ts'
import { createStore } from '#shared/kit/store.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { shallowEqual } from '../../core/workspace-context.ts'
import { createNodeResourceReveal } from './node-resource-reveal.ts'
import {
  createProjectFiles,
  favoriteItemsOf,
  type ProjectFilesBridge,
  withoutCachedThumbnail,
} from './project-files.ts'
import { buildFileEntries, buildResourceEntries, type ResourceEntry, withFileEntries } from './resource-entries.ts'
import { createResourceMarks, withMarks, type MarksBridge } from './resource-marks.ts'
import { createRetainedResults } from './retained-results.ts'

export interface PointedResource {
  readonly itemId: string
  /** The user asked for it by name, so a filter that hides it gives way. */
  readonly insistent?: boolean
}

/** Builds anew only when an input has changed. */
function remembering<Value>(): (inputs: readonly unknown[], build: () => Value) => Value {
  let last: { readonly inputs: readonly unknown[]; readonly value: Value } | undefined
  return (inputs, build) => {
    if (!last || !shallowEqual(last.inputs, inputs)) last = { inputs, value: build() }
    return last.value
  }
}

/** What the resource panel lists and points at. The list is built only when it is asked for. */
export function createResources(
  core: WorkspaceCore,
  bridge: MarksBridge &
    ProjectFilesBridge &
    Pick<DesktopBridge, 'listRetainedResources' | 'onRetainedResourcesChanged'>,
) {
  const { host, session, sceneStore } = core
  const { rootPath: projectFolderPath, storageKind, canvasId, workflowFileName } = host.canvas
  const panelOpen = host.resourcePanelOpen
  const pointed = createStore<PointedResource | null>(null)
  const retained = createRetainedResults(() =>
    bridge.listRetainedResources({
      projectFolderPath,
      ...(storageKind === 'personal' ? { canvasId } : { workflowFileName }),
    }),
  )
  const marks = createResourceMarks(bridge)
  /** A personal canvas has none. */
  const files = storageKind === 'project' ? createProjectFiles(bridge, projectFolderPath) : null
  const own = remembering<readonly ResourceEntry[]>()
  const inFolder = remembering<readonly ResourceEntry[]>()
  const together = remembering<readonly ResourceEntry[]>()
  const favorites = remembering<readonly CanvasResourceItem[]>()

  const marked = (entry: ResourceEntry) => withMarks(entry, marks.getSnapshot().get(entry.id))

  /** Without the files that are only in the project's folder. */
  function getCanvasEntries(): readonly ResourceEntry[] {
    const [draft, { resources }] = [session.readDraft(), retained.getSnapshot()]
    const inputs = [draft.nodes, draft.edges, draft.artifactRuns, draft.mediaResources, resources, marks.getSnapshot()]
    return own(inputs, () => buildResourceEntries(draft, sceneStore.getSnapshot().nodesById, resources).map(marked))
  }

  function getEntries(): readonly ResourceEntry[] {
    const found = files?.getSnapshot().files ?? []
    const [onCanvas, fileEntries] = [
      getCanvasEntries(),
      inFolder([found, marks.getSnapshot()], () => buildFileEntries(found).map(marked)),
    ]
    return together([onCanvas, fileEntries], () => withFileEntries(onCanvas, fileEntries))
  }

  /** What the reference pickers offer: a favourite that lies on the canvas is its node. */
  function getFavorites(): readonly CanvasResourceItem[] {
    const { nodes } = session.readDraft()
    const library = files?.library.getSnapshot() ?? null
    return favorites([library, nodes], () =>
      relinkResourceItemSources(
        favoriteItemsOf(library).map(withoutCachedThumbnail),
        nodes,
        new Map(nodes.map((node) => [node.id, node])),
      ),
    )
  }

  /** Answers the sentence of a failure, or "". */
  async function setFavorite(entry: ResourceEntry, favorite: boolean): Promise<string> {
    const itemId = entry.standing === 'file' ? entry.id : marks.getSnapshot().get(entry.id)?.itemId
    if (!itemId) return '资源信息正在读取，请稍后重试。'
    const failure = (await files?.setFavorite(itemId, favorite, entry)) ?? ''
    if (!failure) marks.take(entry.id, files?.library.getSnapshot()?.items[itemId])
    return failure
  }

  const reveal = createNodeResourceReveal({
    readSnapshot: sceneStore.getSnapshot,
    getItems: getCanvasEntries,
    onReveal(itemId, options) {
      pointed.set({ itemId, insistent: options?.openPanel })
      if (options?.openPanel) panelOpen.set(true)
    },
  })

  /** For as long as the panel is open: a closed one costs nothing. */
  function followRetained() {
    const refresh = () => void retained.refresh()
    refresh()
    return bridge.onRetainedResourcesChanged(refresh)
  }

  if (files) {
    // The first open editor may soon ask for favourites; until then a canvas opens without them.
    const stopWaiting = core.openEditors.subscribe(() => {
      if (core.openEditors.getSnapshot().production === '') return
      stopWaiting()
      if (!files.library.getSnapshot()) void files.loadLibrary()
    })
    core.owned.add(stopWaiting)
  }

  return Object.freeze({
    getCanvasEntries,
    getEntries,
    getFavorites,
    setFavorite,
    files,
    marks,
    pointed,
    retained,
    reveal,
    followRetained,
  })
}
