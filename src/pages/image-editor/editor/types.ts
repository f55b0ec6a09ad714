// What a tool works with, and what a tool is.

import type { LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import type { ReadableStore, Store } from '#shared/kit/store.ts'
import type { Point } from '../document/geometry.ts'
import type { EditorDocument, Layer, Mask } from '../document/types.ts'
import type { EditorView } from '../drawing/view.ts'
import type { EditorHost } from '../frame/host.ts'
import type { EditorPort } from '../frame/port.ts'
import type { Rendering } from '../drawing/exact.ts'

import type { Stroke, StrokeStart } from '../painting/strokes.ts'

/** All that an undo step brings back. */
export interface Scene {
  readonly document: EditorDocument
  /** The layer that tools work on. */
  readonly layerId: string | null
  /** Painting goes to the layer's mask. */
  readonly onMask: boolean
  readonly artboardId: string
  /** In the document's pixels. Null: everything is selected. */
  readonly selection: Mask | null
}

export interface EditorState extends Scene {
  /** What the next undo and redo would do. Null: nothing. */
  readonly undo: string | null
  readonly redo: string | null
}

export interface ChangeOptions {
  /** Changes of the same key, one right after the other, are one step: typing, an arrow key held down. */
  readonly joins?: string
}

/** What runs in the background and can be cancelled. */
export interface RunningWork {
  readonly label: string
  readonly cancel: () => void
}

export interface Editor {
  readonly state: ReadableStore<EditorState>
  /** What is on the stage: the document, or what `preview` shows in its place. */
  readonly shown: ReadableStore<EditorDocument>
  readonly view: Store<EditorView>
  readonly color: Store<string>
  readonly toolId: Store<string>
  readonly fonts: readonly string[]
  /** Files, conversions, exports, clipboard and brush presets of the application around. */
  readonly host: EditorHost

  /** One undo step. A change that gives back the same scene is none. */
  readonly change: (label: string, change: (scene: Scene) => Scene, options?: ChangeOptions) => void
  /** Chooses another layer, mask or artboard, which is no undo step. */
  readonly select: (place: Partial<Pick<Scene, 'layerId' | 'onMask' | 'artboardId'>>) => void
  /** The usual change: of one layer, if it is still there and not locked. */
  readonly changeLayer: (
    label: string,
    layerId: string,
    change: (layer: Layer) => Layer,
    options?: ChangeOptions,
  ) => void
  /** Paints on a layer or its mask, within the selection. It is one undo step. */
  readonly beginStroke: (start: StrokeStart) => Stroke
  /** Red, green and blue of what is seen there on the stage; null where nothing is. */
  readonly colorAt: (at: Point) => readonly [number, number, number] | null
  /**
   * Shows another document until the next change, or until it is called with null: a slider that moves, a layer that is
   * dragged. Panels do not hear of it, only the stage.
   */
  readonly preview: (document: EditorDocument | null) => void
  readonly undo: () => void
  readonly redo: () => void

  /** A pixel job of the application. One runs at a time, the others wait. Rejects with `EDITOR_JOB_…`. */
  readonly compute: EditorPort['compute']
  readonly rendering: Rendering
  /**
   * Shows that something runs, with a button that cancels it, and tells the user when it fails. Check before applying the
   * result that the layer is still the one that the work began with. False when it failed or was cancelled.
   */
  readonly run: (label: string, work: (signal: AbortSignal) => Promise<void>) => Promise<boolean>
  readonly running: ReadableStore<RunningWork | null>
  /** Something is being made that the document does not have yet: closing the editor asks first. */
  readonly markDirty: () => void
  /** A sentence for the user, for a few seconds. */
  readonly say: (sentence: string, tone?: 'info' | 'failure') => void
}

export interface ToolPointer extends Point {
  readonly shift: boolean
  readonly alt: boolean
  readonly control: boolean
}

/** From the press to the release of a pointer. */
export interface ToolGesture {
  readonly move: (pointer: ToolPointer) => void
  readonly end: (pointer: ToolPointer) => void
  /** Escape, or the pointer was taken away: nothing is changed. */
  readonly cancel: () => void
}

export interface ToolProps {
  readonly editor: Editor
}

export interface EditorTool {
  readonly id: string
  /** 「画笔」 */
  readonly label: string
  readonly icon: LucideIcon
  /** A single letter, lower case. */
  readonly key?: string
  /** Tools of one section stand together in the toolbar, in the order of this list. */
  readonly section: 'move' | 'select' | 'paint' | 'retouch' | 'adjust' | 'insert' | 'output'
  /** A CSS cursor over the stage. */
  readonly cursor?: string
  /** Its settings, in the column at the right while the tool is chosen. */
  readonly Panel?: ComponentType<ToolProps>
  /** Lies over the stage; place things with `stagePoint` of `drawing/view.ts`. It takes no pointer unless it asks for it. */
  readonly Overlay?: ComponentType<ToolProps>
  /** A press on the stage, in the document's pixels. Null: it does nothing here. */
  readonly press?: (editor: Editor, pointer: ToolPointer) => ToolGesture | null
  readonly hover?: (editor: Editor, pointer: ToolPointer | null) => void
  /** Runs when the tool is chosen; what it answers, when it is left. */
  readonly enter?: (editor: Editor) => (() => void) | void
  /** A key that the editor itself has no use for, and Enter and Escape first of all. True when it was used. */
  readonly keyDown?: (editor: Editor, event: KeyboardEvent) => boolean
}
