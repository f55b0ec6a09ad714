import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { createStore, type ReadableStore, type Store } from '#shared/kit/store.ts'
import type { DirtyKind } from '../engine/frame/frame-scheduler.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import type { CanvasInputController } from '../engine/input/canvas-input-controller.ts'
import type { PaintedNodeLayer } from '../engine/painters/material-node-layer.ts'
import type { CanvasRuntime } from '../engine/runtime/runtime-types.ts'
import { createCameraMoves, type CameraMoves } from './focus/camera-moves.ts'
import { createPointerMenuStore, type PointerMenuStore } from './pointer-menu-store.ts'
import { createNodeElementRegistry, type NodeElementRegistry } from './overlay/node-element-registry.ts'
import type { WorkspaceHost } from './workspace-host.ts'
import { createDraftFlushCoordinator, type DraftFlushCoordinator } from './draft-flush.ts'
import { createModelCatalog, type ModelCatalog } from './model-catalog.ts'
import { createNodePreferences, type NodePreferences } from './node-preferences.ts'
import { createPresentedFrameSource, type PresentedFrameSource } from './presented-frames.ts'
import { createSlotBoard, type SlotBoard } from './slots.ts'

export type WorkspaceEngine = CanvasRuntime<PaintedNodeLayer>

export type EditorKind = 'production' | 'table' | 'text' | 'rename'
/** The node that each kind of editor is open on, or "". */
export type OpenEditors = Readonly<Record<EditorKind, string>>

/** Can be given to an element as its `ref`. */
export interface ElementCell {
  current: HTMLDivElement | null
}

/** What every feature of one shown canvas builds on. */
export interface WorkspaceCore extends SlotBoard {
  readonly host: WorkspaceHost
  readonly session: CanvasSceneSession
  readonly sceneStore: SceneStore
  /** What a feature adds here is released when the canvas is left. */
  readonly owned: DisposalStore
  readonly modelCatalog: ReadableStore<ModelCatalog>
  readonly manualNodePreferences: NodePreferences

  /** The focusable element that the engine draws in; local points are relative to it. */
  readonly rootRef: ElementCell
  /** The engine places these in its frames. */
  readonly toolbarRefs: Readonly<Record<'node' | 'group' | 'multiSelection' | 'selectionOutline', ElementCell>>
  /** Null until it has mounted; another one after "重试显示". */
  readonly engine: Store<WorkspaceEngine | null>
  readonly getController: () => CanvasInputController | null
  readonly nodeElements: NodeElementRegistry
  readonly presentedFrames: PresentedFrameSource
  /** Edits of the scene are drawn by themselves. This is for a change that the scene does not show. */
  readonly markDirty: (kind: DirtyKind, ids?: readonly string[]) => void

  readonly draftFlush: DraftFlushCoordinator
  readonly openEditors: ReadableStore<OpenEditors>
  /** Each editor tells when it opens, and with "" when it closes. */
  readonly setOpenEditor: (kind: EditorKind, nodeId: string) => void
  readonly pointerMenuStore: PointerMenuStore
  readonly camera: CameraMoves
  /** While true, the workspace takes no input. */
  readonly blocked: ReadableStore<boolean>

  /** A locked canvas is neither panned nor zoomed, and no node is created on it. */
  readonly isCanvasLocked: () => boolean
  readonly canEditNode: (nodeId: string) => boolean
  readonly focusCanvas: () => void
  /** False once this canvas has been left: ask after every wait. */
  readonly isCurrent: () => boolean
}

export function createWorkspaceCore(host: WorkspaceHost): WorkspaceCore {
  const { session, settings, runtime } = host
  const { sceneStore } = session
  const owned = createDisposalStore((error) => reportError(error))
  const board = createSlotBoard()
  const cell = (): ElementCell => ({ current: null })
  const rootRef = cell()
  const engine = createStore<WorkspaceEngine | null>(null)
  const openEditors = createStore<OpenEditors>({ production: '', table: '', text: '', rename: '' })
  const getLayer = () => engine.getSnapshot()?.materialNodeLayer ?? null
  const getController = () => engine.getSnapshot()?.interactionController ?? null

  const presentedFrames = createPresentedFrameSource(
    { subscribe: (listener) => releaseAll(sceneStore.subscribe(listener), engine.subscribe(listener)) },
    getLayer,
  )
  const nodeElements = createNodeElementRegistry({
    getSnapshot: sceneStore.getSnapshot,
    getPresentedFrame: presentedFrames.getNodeFrame,
    getPresentedSlice: (nodeId) => getLayer()?.getPresentedSlice(nodeId) ?? null,
    isNodePresented: (nodeId) => getLayer()?.isNodePresented(nodeId) ?? true,
    queryNodeIds: (frame) => (engine.getSnapshot()?.spatialIndex.query(boundsOfFrame(frame)) ?? []).map(({ id }) => id),
  })
  const draftFlush = createDraftFlushCoordinator(session.flushDraft, host.onTyping)
  owned.add(
    host.registerDraftFlush({
      leave() {
        if (draftFlush.tryFlush().status === 'flushed') return
        // An input that loses the focus ends its composition and keeps what it shows.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
        draftFlush.flush()
      },
      write: () => draftFlush.writeAndStay().leftOut.length === 0,
      writeBeside() {
        const { leftOut } = draftFlush.writeAndStay()
        const open: Readonly<Record<string, string>> = openEditors.getSnapshot()
        return leftOut.flatMap((kind) => open[kind] || [])
      },
    }),
  )

  return Object.freeze<WorkspaceCore>({
    ...board,
    host,
    session,
    sceneStore,
    owned,
    modelCatalog: createModelCatalog(settings),
    manualNodePreferences: createNodePreferences(settings),
    rootRef,
    toolbarRefs: { node: cell(), group: cell(), multiSelection: cell(), selectionOutline: cell() },
    engine,
    getController,
    nodeElements,
    presentedFrames,
    markDirty: (kind, ids) => engine.getSnapshot()?.markDirty(kind, ids),
    draftFlush,
    openEditors,
    setOpenEditor(kind, nodeId) {
      const open = openEditors.getSnapshot()
      if (open[kind] !== nodeId) openEditors.set({ ...open, [kind]: nodeId })
    },
    pointerMenuStore: createPointerMenuStore(),
    camera: createCameraMoves({
      sceneStore,
      getRoot: () => rootRef.current,
      getController,
      getPresentedFrame: presentedFrames.getNodeFrame,
    }),
    blocked: host.navigationSuspended ?? createStore(false),
    isCanvasLocked: () => settings.getSnapshot().canvasTools.canvasLocked,
    canEditNode: (nodeId) => sceneStore.getSnapshot().nodesById.has(nodeId) && !board.slots.isNodeHeld(nodeId),
    focusCanvas: () => rootRef.current?.focus({ preventScroll: true }),
    isCurrent: () => !owned.isDisposed() && runtime.getCurrentMountKey() === runtime.mountKey,
  })
}
