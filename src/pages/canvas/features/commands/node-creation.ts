/*
 * Turns menu choices, released connection drags and double clicks into calls on the manual
 * creation owner. The owner calls back: prepareInteraction may refuse the action, and activate
 * opens the editor that suits the kind. Revealing the new node happens at once, or waits in
 * pendingReveal until onEditorClaimed reports the production editor. The set of nodes with draft
 * content is shared too: editors report into it and the owner asks it.
 */
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { consume } from '#pages/ui/events.ts'
import { CANVAS_ATTRIBUTES } from '../../engine/constants.ts'
import { isExcludedOverlay, localPoint, PRIMARY_BUTTON, type ClientPoint } from '../../engine/interaction/pointer.ts'
import type { ConnectionRelease } from '../../engine/ports.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import type { PendingConnection } from '../../core/pointer-menu-store.ts'
import { createManualNodeCreation, type ManualNodeCreation } from './manual-node-creation.ts'
import type { CreatableKind } from './manual-node-record.ts'

type DoubleClick = ClientPoint & Pick<MouseEvent, 'button' | 'target' | 'preventDefault' | 'stopPropagation'>

/** The ways in which the user makes a node, and what follows: its editor opens and it comes into view. */
export interface NodeCreation extends ManualNodeCreation {
  readonly createFromMenu: (kind: CreatableKind, point: Point, connection?: PendingConnection | null) => void
  readonly onConnectionRelease: (release: ConnectionRelease) => void
  readonly handleCanvasDoubleClick: (event: DoubleClick) => boolean
  /** An editor has appeared; `revision` is the user's interaction revision just before. */
  readonly onEditorClaimed: (nodeId: string, revision: number) => void
  /** An editor tells whether it holds content that its node lacks. Such a node offers no other kind. */
  readonly reportDraftContent: (nodeId: string, hasContent: boolean) => void
  readonly nodesWithDraftContent: ReadableStore<ReadonlySet<string>>
}

export function createNodeCreation(core: WorkspaceCore): NodeCreation {
  const { session, slots, camera, rootRef, getController } = core
  const nodesWithDraftContent = createStore<ReadonlySet<string>>(new Set())
  // A function and not a value, because the lock and the blocked state can change between two
  // attempts.
  const canCreate = () => !core.isCanvasLocked() && !core.blocked.getSnapshot()
  // The created node whose reveal may still be waiting for its editor, with the interaction
  // revision at that moment. There is one slot, so a later activation replaces the earlier one.
  let pendingReveal: { readonly nodeId: string; readonly revision: number } | null = null

  // Pending drafts are flushed first. If that is blocked the answer is false and the transient
  // interactions stay as they are.
  function prepareInteraction(): boolean {
    if (core.draftFlush.tryFlush().status === 'blocked') return false
    getController()?.dismissTransientInteractions()
    return true
  }

  function activate(nodeId: string, kind: CreatableKind, reason: 'create' | 'switch'): void {
    const editor = kind === 'text' || kind === 'table' ? kind : 'production'
    // Has to be read before the editor is opened below, since afterwards the answer would be true
    // in any case.
    const wasOpen = core.openEditors.getSnapshot()[editor] === nodeId
    // Set before the editor opens, so that a claim made during opening already finds it. A switch
    // of kind clears it, and so never moves the camera here.
    pendingReveal =
      reason === 'create' ? { nodeId, revision: getController()?.getUserInteractionRevision() ?? -1 } : null
    if (editor !== 'text') slots.closeTextEditor()
    const open = {
      text: slots.openTextEditor,
      table: slots.openTableEditor,
      production: slots.activateProductionEditor,
    }
    open[editor](nodeId)
    // Only a generation node's editor takes a while to appear, and it tells when it has.
    if (pendingReveal && (wasOpen || editor !== 'production')) camera.revealSelectedNode(nodeId)
  }

  const owner = createManualNodeCreation({
    session,
    getCatalog: core.modelCatalog.getSnapshot,
    preferences: core.manualNodePreferences,
    canCreate,
    canEditNode: core.canEditNode,
    hasDraftContent: (nodeId) => nodesWithDraftContent.getSnapshot().has(nodeId),
    prepareInteraction,
    activate,
    onNotice: (text) => core.host.toasts.show({ text }),
  })

  function onConnectionRelease(release: ConnectionRelease): void {
    const box = rootRef.current?.getBoundingClientRect()
    const { x, y } = release.releaseScreen
    // The release point is relative to the root's box, with the right and bottom edges excluded:
    // in a box 800 wide, x = 799 counts and x = 800 does not. elementFromPoint wants client
    // coordinates, hence the box offset below.
    if (!box || x < 0 || y < 0 || x >= box.width || y >= box.height) return
    const element = document.elementFromPoint(box.left + x, box.top + y)
    if (isExcludedOverlay(element)) return
    if (getController()?.resolvePointerTargetAtWorld(release.releaseWorld, element).kind === 'blank')
      owner.createFromConnection(release)
  }

  function handleCanvasDoubleClick(event: DoubleClick): boolean {
    const [root, controller] = [rootRef.current, getController()]
    // Each early false leaves the event unconsumed, so other handlers can still act on it.
    if (event.button !== PRIMARY_BUTTON || isExcludedOverlay(event.target) || !root || !controller) return false
    if (core.isCanvasLocked() || controller.isCanvasGestureActive() || controller.isSpacePanActive()) return false
    const point = screenToWorld(localPoint(event, root.getBoundingClientRect()), core.sceneStore.getSnapshot().viewport)
    // The engine captures the pointer, so the event's own target is the root even over a port.
    const element = document.elementFromPoint(event.clientX, event.clientY)
    // A port has answered the first click with its menu.
    if (element?.closest(`[${CANVAS_ATTRIBUTES.connectionPortId}]`)) return false
    const target = controller.resolvePointerTargetAtWorld(point, element)
    if (target.kind === 'node') {
      camera.focusNode(target.id)
      // The table editor gets the first try, with the point that was clicked; the text editor is
      // the fallback. The result of the fallback is ignored, so a double click on any node counts
      // as handled.
      if (!slots.openTableEditor(target.id, { at: point })) slots.openTextEditor(target.id)
    } else if (!slots.renameAt(point)) {
      // Renaming was tried first. A target that is neither a node nor blank is left alone, and
      // blank canvas gets a node of the remembered kind.
      if (target.kind !== 'blank') return false
      owner.createRemembered(point)
    }
    consume(event)
    return true
  }

  return Object.freeze<NodeCreation>({
    ...owner,
    nodesWithDraftContent,
    onConnectionRelease,
    handleCanvasDoubleClick,
    createFromMenu(kind, point, connection) {
      // A table asked for from a connection's menu is not created; without a connection it is.
      if (kind !== 'table' || !connection) owner.create(kind, point, connection)
    },
    onEditorClaimed(nodeId, revision) {
      const pending = pendingReveal
      // Any claim uses up the pending reveal, even one for another node. A node created at
      // revision 12 is revealed if the claim also says 12; a claim with 13 means that the user has
      // acted since, and the camera stays put.
      pendingReveal = null
      if (pending?.nodeId === nodeId && pending.revision === revision) camera.revealSelectedNode(nodeId)
    },
    reportDraftContent(nodeId, hasContent) {
      // Works on a copy, because the set in the store is read-only to its subscribers and a
      // changed set must be a new object.
      const ids = new Set(nodesWithDraftContent.getSnapshot())
      if (!nodeId || ids.has(nodeId) === hasContent) return
      // The state is known to differ here, so this is a toggle: delete returns false for an absent
      // id, which is then added.
      if (!ids.delete(nodeId)) ids.add(nodeId)
      nodesWithDraftContent.set(ids)
    },
  })
}
