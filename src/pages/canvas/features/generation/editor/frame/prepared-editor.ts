/*
 * Keeps the id of one node whose editor is open ahead of a view move, and tells the caller when
 * that move may happen. prepare stores or clears the id and answers from the store's earlier value
 * and the DOM, so a cue that gets false has to be tried again after the editor has rendered or
 * gone. attachments then measures the rendered editor, while a press or a scene change ends the
 * preparation.
 */
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import {
  measureFocusOverlayInsets,
  roomForEditor,
  type FocusAttachments,
} from '#pages/canvas/core/focus/attachments.ts'

export interface PreparedEditorNeeds {
  readonly session: Pick<CanvasSceneSession, 'sceneStore' | 'selectNode'>
  readonly canEditNode: (nodeId: string) => boolean
  readonly getRoot: () => Element | null
  readonly setUserEditor: (nodeId: string) => void
}

/** The editor that an assistant's focus cue opens before the view moves. Its snapshot is the node's id, or "". */
export interface PreparedProductionEditor extends ReadableStore<string> {
  /** Whether the node may be revealed now. */
  readonly prepare: (nodeId: string, presentation: 'inspect' | 'edit-prompt') => boolean
  readonly attachments: (nodeId: string) => FocusAttachments
  /** For every press in the canvas area. */
  readonly onPointerDown: (target: EventTarget | null) => void
  readonly dispose: () => void
}

export function createPreparedProductionEditor(needs: PreparedEditorNeeds): PreparedProductionEditor {
  const { session, canEditNode, getRoot } = needs
  const prepared = createStore('')
  // Permission is asked at each read, so a node that gets locked reads as "" at once, even while
  // the store still holds its id.
  const getSnapshot = () => (canEditNode(prepared.getSnapshot()) ? prepared.getSnapshot() : '')
  const hasEditor = (nodeId: string) => productionNodeKind(session.sceneStore.getSnapshot().nodesById.get(nodeId))

  function layerOf(nodeId: string): HTMLElement | undefined {
    // Comparing the dataset value instead of building a selector from nodeId means that ids need
    // no escaping.
    const layers = getRoot()?.querySelectorAll<HTMLElement>('.canvas-v3-production-editor-layer') ?? []
    return [...layers].find(({ dataset }) => dataset.canvasV3ProductionEditor === nodeId)
  }

  function visibleEditorBox(nodeId: string): DOMRect | undefined {
    const box = layerOf(nodeId)?.querySelector('section.canvas-v3-production-editor')?.getBoundingClientRect()
    return box && box.width > 0 && box.height > 0 ? box : undefined
  }

  return Object.freeze<PreparedProductionEditor>({
    getSnapshot,
    subscribe: prepared.subscribe,
    prepare(nodeId, presentation) {
      // Read before the store changes, because both answers below depend on what an earlier call
      // had prepared.
      const before = prepared.getSnapshot()
      if (presentation === 'inspect' || !hasEditor(nodeId)) {
        prepared.set('')
        // An edit cue for a node without an editor has nothing to wait for and passes. An inspect
        // cue passes only if nothing was prepared and the node shows no editor, so the call that
        // does the closing answers false.
        return presentation !== 'inspect' || (before === '' && !visibleEditorBox(nodeId))
      }
      if (!canEditNode(nodeId)) return false
      prepared.set(nodeId)
      // The first call for a node is false even if its box is already visible; a repeat passes
      // once the box has a size.
      return before === nodeId && visibleEditorBox(nodeId) !== undefined
    },
    attachments(nodeId) {
      const measured = measureFocusOverlayInsets(getRoot(), nodeId)
      const box = nodeId === getSnapshot() ? visibleEditorBox(nodeId) : undefined
      if (!box) return measured
      return {
        ...measured,
        bottom: roomForEditor(box.height),
        minWidth: Math.max(measured.minWidth, box.width),
      }
    },
    onPointerDown(target) {
      const nodeId = getSnapshot()
      // Must run before the store is cleared below, since layerOf needs the id. A press inside the
      // layer makes the editor the user's own; any other press just closes it.
      if (nodeId && target instanceof Node && layerOf(nodeId)?.contains(target)) {
        session.selectNode(nodeId)
        needs.setUserEditor(nodeId)
      }
      prepared.set('')
    },
    dispose: session.sceneStore.subscribe(() => {
      // Takes the raw store value, not getSnapshot: that one already reads "" for a locked node,
      // and the stale id would then stay in the store and reappear on unlocking.
      const nodeId = prepared.getSnapshot()
      if (nodeId && !(hasEditor(nodeId) && canEditNode(nodeId))) prepared.set('')
    }),
  })
}
