/*
 * Leads from a chosen image, or a point for a blank design, to an open editor session. The canvas
 * is saved, the bridge is asked for a session, and the props for the surface go into the store;
 * closing puts `IDLE` back. `isOpening` and the store's `editor` together bar a second session,
 * and `isMounted` makes the canvas stale once the host is disposed. With several tools, `open`
 * only notes the image, and `openImageWithTool` does the work after the pick.
 */
import type { ExtensionRow, SessionRequest } from '#shared/bridge/extensions.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import type { Point } from '#shared/canvas/types.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { createEditorCanvas, refuse, type EditorCanvasNeeds } from './editor-canvas.ts'
import { createEditorSession, type SessionRecord } from './editor-session.ts'
import { imageToolsOf, isBuiltInEditor, type ExtensionListStore } from './extension-list.ts'
import type { EditorSurfaceProps } from './ports.ts'

export interface ImageEditorState {
  readonly editor: EditorSurfaceProps | null
  /** The image for which a tool is being picked, or "". */
  readonly pickerNodeId: string
}

/** Opens one editing session at a time. Every failure is an error whose message is a sentence for the user. */
export interface ImageEditorHost extends ReadableStore<ImageEditorState> {
  readonly getTools: () => readonly ExtensionRow[]
  readonly isAvailable: () => boolean
  readonly canCreateBlank: () => boolean
  /** Shows the picker first when there is more than one tool. */
  readonly open: (nodeId: string) => Promise<void>
  readonly openImageWithTool: (nodeId: string, tool: ExtensionRow) => Promise<void>
  readonly closePicker: () => void
  readonly createBlank: (anchor: Point) => Promise<void>
  readonly dispose: () => void
}

const IDLE: ImageEditorState = Object.freeze({ editor: null, pickerNodeId: '' })
const BLANK_DIMENSIONS = Object.freeze({ width: 1024, height: 1024 })
const MAX_TITLE_LENGTH = 160

/**
 * Control characters become spaces before the trim, so a title of newline, "Cat", tab ends as
 * "Cat". A missing title gives empty text, which lets the image title fall back to its default.
 */
const cleanTitle = (title = '') => cutText(title.replaceAll(/[\u0000-\u001f\u007f]/g, ' ').trim(), MAX_TITLE_LENGTH)

export function createImageEditorHost(needs: EditorCanvasNeeds, extensionList: ExtensionListStore): ImageEditorHost {
  const { runtime, bridge } = needs
  const { getSnapshot, subscribe, set } = createStore(IDLE)
  let isMounted = true
  let isOpening = false
  // After disposal each check through this canvas fails, so an opening still under way stops at
  // its next step.
  const canvas = createEditorCanvas({ ...needs, isCurrent: () => isMounted && needs.isCurrent() })
  const getTools = () => imageToolsOf(extensionList.getSnapshot().rows)
  // `editor` is set only at the end of an opening, after several waits. Without `isOpening`, two
  // quick clicks would both get through.
  const isOccupied = () => isOpening || getSnapshot().editor !== null
  if (bridge.extensions) extensionList.ensureLoaded()

  async function opening(prepare: () => Promise<SessionRecord>): Promise<void> {
    isOpening = true
    try {
      // The record is awaited before the store changes. A failure therefore leaves an open picker
      // standing, while success clears it by way of `IDLE`.
      set({ ...IDLE, editor: createEditorSession(canvas, await prepare(), () => set(IDLE)) })
    } finally {
      isOpening = false
    }
  }

  async function startSession(request: SessionRequest<'open' | 'create'>, whenMissing: string) {
    const session = (await canvas.send(request)).session ?? refuse(whenMissing)
    // The canvas may have been left while the answer was on its way. The session then exists
    // without a surface that could close it, so it is abandoned before the refusal.
    if (canvas.isCurrent()) return session
    canvas.abandon(session.sessionId)
    return refuse('画布已切换。')
  }

  async function openImageWithTool(nodeId: string, tool: ExtensionRow): Promise<void> {
    if (isOccupied() || !canvas.canEditNode(nodeId)) refuse('请先关闭当前扩展，或解锁这张图片。')
    await opening(async () => {
      const before = canvas.readSource(nodeId)
      await canvas.saveFormally()
      // The picture can change during the save. Equal readings before and after it ensure that
      // `before` describes the source for which the session is opened.
      if (canvas.readSource(nodeId) !== before) refuse('图片来源已变化，请重新选择。')
      const session = await startSession({ action: 'open', extensionId: tool.id, nodeId }, '扩展没有返回有效会话。')
      const node = canvas.session.sceneStore.getSnapshot().nodesById.get(nodeId)
      const displayContext = {
        imageTitle: cleanTitle(resolveNodeDisplayName(node)?.displayName) || '未命名图片',
        projectTitle: cleanTitle(runtime.editorProjectTitle),
        canvasTitle: cleanTitle(runtime.activeWorkflowTitle),
      }
      return { session, before, anchor: { x: 0, y: 0 }, displayContext }
    })
  }

  async function createBlank(anchor: Point): Promise<void> {
    const editor = getTools().find(isBuiltInEditor)
    // The anchor later becomes a node position, so NaN and Infinity are turned away before a
    // session exists.
    if (!editor || !canvas.isCurrent() || isOccupied() || ![anchor.x, anchor.y].every(Number.isFinite))
      refuse('空白设计暂未就绪。')
    await opening(async () => {
      await canvas.saveFormally()
      const request = { action: 'create' as const, extensionId: editor.id, dimensions: BLANK_DIMENSIONS }
      const session = await startSession(request, '编辑器没有返回会话。')
      const { editorProjectTitle: projectTitle, activeWorkflowTitle: canvasTitle } = runtime
      return { session, before: null, anchor, displayContext: { imageTitle: '空白设计图', projectTitle, canvasTitle } }
    })
  }

  return Object.freeze<ImageEditorHost>({
    getSnapshot,
    subscribe,
    getTools,
    openImageWithTool,
    createBlank,
    // Needs at least one usable tool, a runtime that can persist and a bridge that knows sessions,
    // since opening uses all three.
    isAvailable: () => getTools().length > 0 && runtime.persistCanvasArtifactsAvailable && !!bridge.extensionSession,
    canCreateBlank: () =>
      !getSnapshot().editor && getTools().some(isBuiltInEditor) && runtime.persistCanvasArtifactsAvailable,
    async open(nodeId) {
      // Two entries are enough to tell none, one and several apart: one tool opens at once, a
      // second brings up the picker.
      const [tool, another] = getTools()
      if (!tool || !canvas.isCurrent()) refuse('图片编辑暂未就绪，请稍后重试。')
      if (another) set({ ...getSnapshot(), pickerNodeId: nodeId })
      else await openImageWithTool(nodeId, tool)
    },
    closePicker: () => set({ ...getSnapshot(), pickerNodeId: '' }),
    dispose() {
      const { editor } = getSnapshot()
      // The `isMounted` test keeps a second disposal from sending a second close. An opening still
      // waiting is not in `editor` yet; `startSession` abandons it when its answer arrives.
      if (isMounted && editor) canvas.abandon(editor.session.sessionId)
      isMounted = false
    },
  })
}
