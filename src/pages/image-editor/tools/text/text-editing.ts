/*
 * Keeps a text that is being typed apart from the document until it is closed, and restyles texts
 * that are merely chosen. A draft starts from a new or an existing layer, takes changes from the
 * field and the panel, and ends in close, which adds, redraws or removes a layer. Without a draft,
 * restyle sends passing slider values through show as previews and the final value through redraw
 * as a real change.
 */
import { createStore, type ReadableStore, type Store } from '#shared/kit/store.ts'
import { findLayer, isLocked, removeLayer, updateLayer } from '../../document/layers.ts'
import { emptyRaster, finish } from '../../document/raster.ts'
import { inTurns } from '../../document/turns.ts'
import type { Place, Raster, TextSettings } from '../../document/types.ts'
import type { Editor } from '../../editor/types.ts'
import { chosenLayer, withLayers } from '../../layers/commands.ts'
import { drawingText, layoutText } from './draw-text.ts'
import { isText, nameOfText, newTextLayer, type TextLayer, withText } from './text-layer.ts'

/** A text that is being typed. */
export interface Draft {
  /** Where it stands. Of a new text, the document does not have this layer yet. */
  readonly layer: TextLayer
  /**
   * May run ahead of `layer.drawnFrom`; the two are brought together when the draft is closed.
   */
  readonly settings: TextSettings
}

export type TextStyle = Omit<TextSettings, 'kind' | 'text'>

export interface TextEditing {
  readonly draft: ReadableStore<Draft | null>
  /** What the next text begins with. */
  readonly style: Store<TextStyle>
  readonly begin: (at: Place) => void
  readonly open: (editor: Editor, layer: TextLayer) => void
  readonly type: (editor: Editor, text: string) => void
  /** Puts what was typed into the document, as one undo step. */
  readonly close: (editor: Editor) => void
  /** Changes the text that is typed or chosen. `isDone` is false while a slider still moves. */
  readonly restyle: (editor: Editor, change: Partial<TextStyle>, isDone: boolean) => void
}

export function createTextEditing(style: Store<TextStyle>): TextEditing {
  const draft = createStore<Draft | null>(null)
  /** Draws for the stage while a slider moves; the last value goes first once the one before it is drawn. */
  let preview: { next: TextSettings | null; readonly controller: AbortController } | null = null
  /** Letting the slider go needs no new drawing. */
  let drawn: { readonly settings: TextSettings; readonly raster: Raster } | null = null

  function open(editor: Editor, layer: TextLayer): void {
    const { document } = editor.state.getSnapshot()
    // Refused before anything is touched, so style, selection and draft stay as they were.
    if (isLocked(document, layer.id)) return editor.say('图层已锁定，请先解锁。')
    const { kind: _kind, text: _text, ...own } = layer.drawnFrom
    style.set(own)
    editor.select({ layerId: layer.id, onMask: false })
    // The draft keeps the layer as the document has it. It is hidden in the preview alone, so
    // redrawing from this layer does not leave it invisible.
    draft.set({ layer, settings: layer.drawnFrom })
    // The field shows the text in its place.
    editor.preview(updateLayer(document, layer.id, (shown) => ({ ...shown, visible: false })))
  }

  function close(editor: Editor): void {
    const typed = draft.getSnapshot()
    if (!typed) return
    // Emptied before the document changes, so that a second call to close finds no draft and does
    // nothing.
    draft.set(null)
    editor.preview(null)
    const { layer } = typed
    const settings = { ...typed.settings, text: typed.settings.text.replaceAll('\t', '    ') }
    // Looked up in the present document. A text from begin is not found there, nor is one whose
    // layer has gone since; both are put in as a new layer.
    const before = findLayer(editor.state.getSnapshot().document.layers, layer.id)
    // Blank text removes an existing layer, while a new text of nothing but spaces leaves no trace
    // and no undo step.
    if (settings.text.trim() === '') {
      if (before) {
        editor.change('删除文字', (scene) => ({ ...scene, document: removeLayer(scene.document, layer.id) }))
      }
    } else if (!before) {
      const next = withText(layer, settings, finish(drawingText(settings)))
      editor.change('文字', (scene) => withLayers(scene, [{ ...next, name: nameOfText(settings.text) }]))
    } else if (isText(before) && !isSame(settings, before.drawnFrom)) redraw(editor, layer, settings)
  }

  function redraw(editor: Editor, layer: TextLayer, settings: TextSettings): void {
    // The raster follows from the settings alone, so a previewed one will do if every setting is
    // equal. Otherwise the text is drawn here in one go.
    const raster = drawn && isSame(drawn.settings, settings) ? drawn.raster : finish(drawingText(settings))
    drawn = null
    const next = withText(layer, settings, raster)
    editor.changeLayer('文字', layer.id, () => next)
  }

  async function show(editor: Editor, layer: TextLayer, settings: TextSettings): Promise<void> {
    if (preview) {
      // The running loop picks this up. If sizes 40, 41 and 42 arrive while 39 is being drawn, 42
      // is drawn next and the others are skipped.
      preview.next = settings
      return
    }
    const own = { next: settings as TextSettings | null, controller: new AbortController() }
    preview = own
    // Each preview of the loop starts from this document and the same layer, so the rounded shifts
    // of withText do not add up while the slider moves.
    const { document } = editor.state.getSnapshot()
    try {
      while (own.next) {
        const wanted: TextSettings = own.next
        own.next = null
        const raster = await inTurns(drawingText(wanted), own.controller.signal)
        drawn = { settings: wanted, raster }
        editor.preview(updateLayer(document, layer.id, () => withText(layer, wanted, raster)))
      }
    } catch (failure) {
      // Being aborted is the expected end when the slider is let go; other failures are passed on.
      if (!own.controller.signal.aborted) throw failure
    } finally {
      // After an abort a newer loop may already hold the slot, and it must not be cleared by the
      // older one.
      if (preview === own) preview = null
    }
  }

  return Object.freeze<TextEditing>({
    draft,
    style,
    begin(at) {
      const settings = { kind: 'text', text: '', ...style.getSnapshot() } as const
      draft.set({ layer: newTextLayer(settings, at), settings })
    },
    open,
    type(editor, text) {
      const typed = draft.getSnapshot()
      if (!typed) return
      // Compared before the draft takes the new text, so the first keystroke marks the editor
      // dirty and later ones usually skip it.
      if (typed.settings.text === typed.layer.drawnFrom.text) editor.markDirty()
      draft.set({ ...typed, settings: { ...typed.settings, text } })
    },
    close,
    restyle(editor, change, isDone) {
      const typed = draft.getSnapshot()
      const chosen = chosenLayer(editor.state.getSnapshot())
      // While a slider moves over a chosen text, the style for the next text waits for the final
      // value. With a draft it follows at once.
      if (isDone || typed) style.set({ ...style.getSnapshot(), ...change })
      if (typed) {
        // From here on the text grows from where it now stands.
        const layer = change.align
          ? withText(typed.layer, typed.settings, emptyRaster(layoutText(typed.settings)))
          : typed.layer
        draft.set({ layer, settings: { ...typed.settings, ...change } })
      } else if (isText(chosen)) {
        const settings = { ...chosen.drawnFrom, ...change }
        if (!isDone) return void show(editor, chosen, settings)
        // The running drawing is stopped and the slot freed first, so that no late preview covers
        // the final change and the next slider move starts its own loop.
        preview?.controller.abort()
        preview = null
        redraw(editor, chosen, settings)
      }
    },
  })
}

const isSame = (a: TextSettings, b: TextSettings): boolean =>
  Object.entries(a).every(([key, value]) => value === b[key as keyof TextSettings])
