/*
 * Registers who answers table commands in the command store: an open editor, or the single
 * selected table while no editor is active. Both owners read their state through
 * `readTableCommandState` and publish again when the scene's revision changes. The editor's owner
 * lasts until it is released, whereas the passive one replaces its registration as the selection
 * moves. Each registering function returns a release that ends its subscriptions and its
 * registration.
 */
import { isTableNode } from '#shared/canvas/nodes/node-types.ts'
import type { SceneSnapshot, SceneStore } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { ReadableStore } from '#shared/kit/store.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { CANCELED, successIf } from '#pages/canvas/core/action-result.ts'
import { isOnlySelected } from '../../editing/mode-switch.ts'
import type { TableCommandOwner, TableCommandRegistration, TableEditorCommandStore } from './table-command-store.ts'
import { readTableCommandState, runTableCommand } from './table-commands.ts'
import type { TableEditor } from './table-editor.ts'
import type { TableNodeController } from './table-node-controller.ts'

interface OwnerNeeds {
  readonly commandStore: TableEditorCommandStore
  readonly sceneStore: SceneStore
}

/** Reading a table's state is costly, and the scene changes in every frame of a pan. */
function onSceneRevision(sceneStore: SceneStore, listener: () => void): Release {
  let seen = sceneStore.getSnapshot().sceneRevision
  return sceneStore.subscribe(() => {
    const { sceneRevision } = sceneStore.getSnapshot()
    if (sceneRevision === seen) return
    // Stored before the call, so that a notification caused by the listener at the same revision
    // does not run it again.
    seen = sceneRevision
    listener()
  })
}

export function registerTableEditorCommandOwner(
  { commandStore, sceneStore }: OwnerNeeds,
  editor: TableEditor,
): Release {
  const { publish, unregister } = commandStore.register({
    mode: 'editor',
    nodeId: editor.nodeId,
    getRevision: () => sceneStore.getSnapshot().sceneRevision,
    getState: () => readTableCommandState(editor.getSession(), editor.getSnapshot()),
    run: editor.run,
  })
  // The editor is followed too, since its active cell and full screen state can change without a
  // new scene revision.
  return releaseAll(editor.subscribe(publish), onSceneRevision(sceneStore, publish), unregister)
}

export interface PassiveOwnerNeeds extends OwnerNeeds {
  readonly host: ReadableStore<{ readonly activeTableNodeId: string }>
  readonly controller: TableNodeController
  readonly canEditNode: (nodeId: string) => boolean
  readonly openTableEditor: (nodeId: string, options: { readonly fullscreen: boolean }) => boolean
}

export function resolvePassiveTableTarget(
  scene: SceneSnapshot,
  activeTableNodeId: string,
  canEditNode: (nodeId: string) => boolean,
): string {
  const [nodeId = ''] = scene.selection.nodeIds
  // An empty string means that there is no target: an editor is active, or the selection is not
  // exactly one node.
  if (activeTableNodeId || !isOnlySelected(scene, nodeId)) return ''
  return canEditNode(nodeId) && isTableNode(scene.nodesById.get(nodeId)) ? nodeId : ''
}

/** Serves the one selected table while no editor is open. Each command is a transaction of its own. */
export function registerPassiveTableCommandOwner(needs: PassiveOwnerNeeds): Release {
  const { commandStore, sceneStore, host, controller, canEditNode } = needs
  // Worked out anew at each call, so that the checks around a running command see the selection of
  // that moment.
  const target = () =>
    resolvePassiveTableTarget(sceneStore.getSnapshot(), host.getSnapshot().activeTableNodeId, canEditNode)
  const getRevision = () => sceneStore.getSnapshot().sceneRevision
  const withoutEditor = { activeCell: null, fullscreen: false }
  // The node id that `registration` stands for; empty exactly when there is none.
  let served = ''
  let registration: TableCommandRegistration | null = null

  const ownerOf = (nodeId: string): TableCommandOwner => ({
    mode: 'passive',
    nodeId,
    getRevision,
    getState: () => readTableCommandState(controller.createEditSession(nodeId), withoutEditor),
    async run(command) {
      // Remembered so that a scene that changes while the session is being created cancels the
      // command instead of running it on stale data.
      const revision = getRevision()
      if (target() !== nodeId) return CANCELED
      // Handled before a session is created, as opening the editor edits nothing.
      if (command.kind === 'toggle-fullscreen') return successIf(needs.openTableEditor(nodeId, { fullscreen: true }))
      const session = controller.createEditSession(nodeId)
      if (getRevision() !== revision || target() !== nodeId) return CANCELED
      const flushAfterMutation = command.kind !== 'export'
      const result = await runTableCommand({ ...withoutEditor, session, flushAfterMutation }, command)
      // The selection may move on during the wait. The command has run by then; just the reported
      // result becomes canceled.
      return result.status === 'success' && target() !== nodeId ? CANCELED : result
    },
  })

  function follow(): void {
    // Runs at every notification of both stores, so it leaves early while the target stays the
    // same.
    if (target() === served) return
    served = target()
    // The old owner goes first, so the two passive owners are never registered side by side.
    registration?.unregister()
    registration = served ? commandStore.register(ownerOf(served)) : null
  }

  // The subscriptions report later changes only; a table that is already selected is picked up
  // here.
  follow()
  // The last two callbacks look up `registration` when they run, because `follow` replaces it.
  return releaseAll(
    sceneStore.subscribe(follow),
    host.subscribe(follow),
    onSceneRevision(sceneStore, () => registration?.publish()),
    () => registration?.unregister(),
  )
}
