import type { DesktopBridge } from '#shared/bridge/index.ts'
import { createStore } from '#shared/kit/store.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { shallowEqual } from '../../core/workspace-context.ts'
import { createNodeResourceReveal } from './node-resource-reveal.ts'
import { buildResourceEntries, type ResourceEntry } from './resource-entries.ts'
import { createResourceMarks, withMarks, type MarksBridge } from './resource-marks.ts'
import { createRetainedResults } from './retained-results.ts'

export interface PointedResource {
  readonly itemId: string
  /** The user asked for it by name, so a filter that hides it gives way. */
  readonly insistent?: boolean
}

/** What the resource panel lists and points at. The list is built only when it is asked for. */
export function createResources(
  core: WorkspaceCore,
  bridge: MarksBridge & Pick<DesktopBridge, 'listRetainedResources' | 'onRetainedResourcesChanged'>,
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
  let built: { readonly inputs: readonly unknown[]; readonly entries: readonly ResourceEntry[] } | undefined

  const marked = (entry: ResourceEntry) => withMarks(entry, marks.getSnapshot().get(entry.id))

  function getEntries(): readonly ResourceEntry[] {
    const [draft, { resources }] = [session.readDraft(), retained.getSnapshot()]
    const inputs = [draft.nodes, draft.edges, draft.artifactRuns, draft.mediaResources, resources, marks.getSnapshot()]
    if (!built || !shallowEqual(built.inputs, inputs))
      built = {
        inputs,
        entries: buildResourceEntries(draft, sceneStore.getSnapshot().nodesById, resources).map(marked),
      }
    return built.entries
  }

  const reveal = createNodeResourceReveal({
    readSnapshot: sceneStore.getSnapshot,
    getItems: getEntries,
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

  return Object.freeze({ getEntries, marks, pointed, retained, reveal, followRetained })
}
