/*
 * Builds the state behind the editor's page and the operations that change it. Edits and finished
 * strokes go through `record`, which compares the scene before and after, adds a step to the
 * history and lets `show` publish the result; undo and redo reach `show` through `travel`. There
 * are two stores for this: `state` for the panels and `shown` for the stage, so a preview can set
 * the second alone. Edits, undo, redo and `run` settle the strokes before they go on, so that they
 * start from a finished document.
 */
import { codedError } from '#shared/kit/errors.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { createStore } from '#shared/kit/store.ts'
import { createToasts, type Toasts } from '../../ui/toasts.tsx'
import { findLayer, isLocked, updateLayer } from '../document/layers.ts'
import type { EditorDocument, Layer } from '../document/types.ts'
import { createRendering } from '../drawing/exact.ts'
import type { Screen } from '../drawing/screen.ts'
import type { EditorView } from '../drawing/view.ts'
import { CANCELED, type EditorPort } from '../frame/port.ts'
import { isCanceled, sentenceOf } from '../frame/sentences.ts'
import { EMPTY_HISTORY, type History, stepBack, stepForward, withStep } from '../history/history.ts'
import { applyingStroke } from '../painting/apply-stroke.ts'
import { createStrokes, type Strokes } from '../painting/strokes.ts'
import type { Editor, EditorState, RunningWork, Scene } from './types.ts'

export interface EditorNeeds {
  readonly port: EditorPort
  readonly scene: Scene
  readonly fonts: readonly string[]
}

/** The editor as its own page sees it. */
export interface EditorCore extends Editor {
  readonly strokes: Strokes
  /** The stage, once it stands. */
  readonly attach: (screen: Pick<Screen, 'invalidate' | 'colorAt'>) => () => void
  readonly toasts: Toasts
  readonly dispose: () => void
}

const STROKE_LABELS = { paint: '画笔', erase: '橡皮擦', show: '蒙版显示', hide: '蒙版隐藏' }

export function createEditor({ port, scene, fonts }: EditorNeeds): EditorCore {
  const releases = createDisposalStore()
  const state = createStore<EditorState>({ ...scene, undo: null, redo: null })
  const shown = createStore<EditorDocument>(scene.document)
  const view = createStore<EditorView>({ scale: 1, x: 0, y: 0, width: 0, height: 0 })
  const running = createStore<RunningWork | null>(null)
  const toasts = createToasts()
  // Null until the stage is attached and after it has gone; until then invalidating does nothing
  // and `colorAt` answers null.
  let screen: Pick<Screen, 'invalidate' | 'colorAt'> | null = null
  const works: RunningWork[] = []
  let history: History<Scene> = EMPTY_HISTORY

  const strokes = releases.own(
    createStrokes({
      view,
      invalidate: (box) => screen?.invalidate(box),
      apply({ layerId, ...ink }, coverage) {
        // Read anew each time, as the layer may have been deleted or locked since the stroke
        // began; null then tells that there is nothing to paint on.
        const { document, selection } = state.getSnapshot()
        const layer = findLayer(document.layers, layerId)
        if (!layer || isLocked(document, layerId)) return null
        return applyingStroke(layer, coverage, ink, selection, document.artboards)
      },
      commit({ layerId, acts }, layer) {
        // Not through `change`, which would settle the strokes again in the middle of a commit.
        record(STROKE_LABELS[acts], (now) => ({ ...now, document: updateLayer(now.document, layerId, () => layer) }))
      },
    }),
  )

  // Reads the labels from `history`, so callers have to replace the history first.
  function show(next: Scene): void {
    const undo = history.done.at(-1)?.label ?? null
    const redo = history.undone.at(-1)?.label ?? null
    state.set(Object.freeze({ ...withExistingPlaces(next), undo, redo }))
    shown.set(next.document)
  }

  function record(label: string, change: (scene: Scene) => Scene, joins?: string): void {
    const before = sceneOf(state.getSnapshot())
    const after = change(before)
    // Compares by identity: a change that has nothing to do must hand back the same objects, as an
    // equal copy would count as a step. Even then the stage is set back, which ends a preview.
    if (Object.entries(after).every(([key, value]) => value === before[key as keyof Scene])) {
      shown.set(before.document)
      return
    }
    history = withStep(history, { label, joins, before, after })
    port.markDirty()
    show(after)
  }

  function change(label: string, apply: (scene: Scene) => Scene, { joins }: { readonly joins?: string } = {}): void {
    // Has to come before `record`, which takes the state it finds as the scene that undo returns
    // to.
    strokes.settle()
    record(label, apply, joins)
  }

  function travel(step: (history: History<Scene>) => History<Scene>, to: Scene | undefined): void {
    // There is no step in that direction, so nothing is marked as dirty.
    if (!to) return
    history = step(history)
    port.markDirty()
    show(to)
  }

  const say: Editor['say'] = (text, tone = 'info') => toasts.show({ text, tone })

  // Several works may overlap, and the one begun last is shown. With A and then B running, B is
  // shown; when B ends, A is shown again, and null after that. A failure of the work becomes false
  // and does not reject.
  async function run(label: string, work: (signal: AbortSignal) => Promise<void>): Promise<boolean> {
    const controller = new AbortController()
    // The abort carries the code of a cancellation, so work that rejects with the signal's reason
    // is recognised as cancelled.
    const own = { label, cancel: () => controller.abort(codedError(CANCELED)) }
    works.push(own)
    running.set(own)
    try {
      strokes.settle()
      await work(controller.signal)
      return true
    } catch (failure) {
      // A cancelled work ends without a message, whatever error it ends with.
      if (!controller.signal.aborted && !isCanceled(failure)) say(sentenceOf(failure), 'failure')
      return false
    } finally {
      // Looks for its own entry, because works need not end in the order they began.
      works.splice(works.indexOf(own), 1)
      running.set(works.at(-1) ?? null)
    }
  }

  return Object.freeze<EditorCore>({
    state,
    shown,
    view,
    // Seen on light and on dark, which a transparent design may lie on.
    color: createStore('#3e8ef7'),
    toolId: createStore('move'),
    fonts,
    host: port,
    change,
    // Leaves the history and the stage alone; the labels of undo and redo are carried over.
    select: (next) => state.set(Object.freeze({ ...state.getSnapshot(), ...next })),
    changeLayer(label, layerId, apply, options) {
      const { document } = state.getSnapshot()
      if (isLocked(document, layerId)) return say('图层已锁定，请先解锁。')
      const update = (layer: Layer) => apply(layer)
      // Takes the document from `now`, which may be newer than the one checked above if a stroke
      // was settled in between.
      change(label, (now) => ({ ...now, document: updateLayer(now.document, layerId, update) }), options)
    },
    preview: (document) => shown.set(document ?? state.getSnapshot().document),
    undo() {
      // Comes before the history is read: a stroke committed here is itself the step that is taken
      // back.
      strokes.settle()
      travel(stepBack, history.done.at(-1)?.before)
    },
    redo() {
      strokes.settle()
      travel(stepForward, history.undone.at(-1)?.after)
    },
    compute: port.compute,
    rendering: createRendering(port),
    run,
    running,
    markDirty: port.markDirty,
    say,
    toasts,
    strokes,
    attach(next) {
      screen = next
      return () => void (screen = null)
    },
    beginStroke: strokes.begin,
    colorAt: (at) => screen?.colorAt(at) ?? null,
    dispose: releases.dispose,
  })
}

/**
 * Picks the five fields of a scene, so that the undo and redo labels of the state don't get into
 * the history.
 */
const sceneOf = ({ document, layerId, onMask, artboardId, selection }: Scene): Scene =>
  Object.freeze({ document, layerId, onMask, artboardId, selection })

/** The chosen layer or artboard may just have been deleted. */
function withExistingPlaces(scene: Scene): Scene {
  const { layers, artboards } = scene.document
  // With layers a, b and c, deleting the chosen c leaves b chosen, the last in the list; without
  // any layer it is null. There has to be at least one artboard, as its id is read without a
  // check.
  const layer = findLayer(layers, scene.layerId) ?? layers.at(-1) ?? null
  const artboard = artboards.find(({ id }) => id === scene.artboardId) ?? artboards[0]!
  return { ...scene, layerId: layer?.id ?? null, onMask: scene.onMask && Boolean(layer?.mask), artboardId: artboard.id }
}
