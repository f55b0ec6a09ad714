/*
 * Maps the keyboard to editor actions. handleKey asks in a fixed order: typing in a field, the
 * current tool, shortcuts with Ctrl or Command, deleting, filling, and last the letters that
 * choose a tool. The first that applies ends the search. The zoom functions read the current view,
 * work out a new one and set it.
 */
import {
  clearSelection,
  deleteLayer,
  duplicateLayer,
  fillSelection,
  groupLayer,
  paperOfDocument,
} from './layers/commands.ts'
import type { EditorCore } from './editor/create-editor.ts'
import type { EditorTool } from './editor/types.ts'
import { centreOf, fittedTo, nextScale, zoomedAt } from './drawing/view.ts'
import { invertedMask, maskOf } from './document/masks.ts'
import { filledMask } from './document/raster.ts'

export interface KeyNeeds {
  readonly editor: EditorCore
  readonly tools: readonly EditorTool[]
  readonly save: () => void
  readonly copy: () => void
  readonly paste: () => void
}

export function zoomTo(editor: EditorCore, scale: number): void {
  const view = editor.view.getSnapshot()
  // Scales about the middle of the view, so what stands there stays put.
  editor.view.set(zoomedAt(view, scale, centreOf(view)))
}

export const fit = (editor: EditorCore): void =>
  editor.view.set(fittedTo(editor.view.getSnapshot(), paperOfDocument(editor.state.getSnapshot().document)))

export const zoomStep = (editor: EditorCore, direction: 1 | -1): void =>
  zoomTo(editor, nextScale(editor.view.getSnapshot().scale, direction))

export function selectAll(editor: EditorCore): void {
  editor.change('全选', (scene) => {
    // artboardId has to name an artboard of the document; the mask is as large as that artboard
    // and lies at its corner.
    const { x, y, width, height } = scene.document.artboards.find(({ id }) => id === scene.artboardId)!
    return { ...scene, selection: maskOf(filledMask({ width, height }, 255), { left: x, top: y }) }
  })
}

/**
 * Sliders and radio buttons take no text, so shortcuts still work while one has the focus.
 */
const isTyping = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches('input:not([type="range"], [type="radio"]), textarea, select')

/** With Ctrl or Command; a capital letter asks for Shift, too. */
function commands({ editor, save, copy, paste }: KeyNeeds): Readonly<Record<string, () => void>> {
  const withLayer = (act: (id: string) => void) => () => {
    const { layerId } = editor.state.getSnapshot()
    if (layerId) act(layerId)
  }
  return {
    z: editor.undo,
    Z: editor.redo,
    y: editor.redo,
    s: save,
    c: copy,
    v: paste,
    a: () => selectAll(editor),
    d: () => editor.change('取消选区', (scene) => ({ ...scene, selection: null })),
    // With no selection there is nothing to invert, and it stays null.
    I: () =>
      editor.change('反选', (scene) => ({ ...scene, selection: scene.selection && invertedMask(scene.selection) })),
    j: withLayer((id) => duplicateLayer(editor, id)),
    g: withLayer((id) => groupLayer(editor, id)),
    '0': () => fit(editor),
    '1': () => zoomTo(editor, 1),
    '=': () => zoomStep(editor, 1),
    '+': () => zoomStep(editor, 1),
    '-': () => zoomStep(editor, -1),
  }
}

/** True when the key was used. */
export function handleKey(needs: KeyNeeds, event: KeyboardEvent): boolean {
  const { editor, tools } = needs
  if (event.isComposing || isTyping(event.target)) return false
  const tool = tools.find(({ id }) => id === editor.toolId.getSnapshot())
  // The tool in use comes before the shortcuts below, those with Ctrl included.
  if (tool?.keyDown?.(editor, event)) return true
  // Made from the Shift key and not from the character, so Caps Lock does not turn undo into redo:
  // "Z" without Shift becomes "z".
  const letter = event.shiftKey ? event.key.toUpperCase() : event.key.toLowerCase()
  if (event.ctrlKey || event.metaKey) {
    // Ctrl with Alt is left alone, as some keyboards report AltGr that way.
    const command = event.altKey ? undefined : commands(needs)[letter]
    command?.()
    return command !== undefined
  }
  if (event.altKey) return false
  if (event.key === 'Delete' || event.key === 'Backspace') {
    // A selection goes first; the layer itself is deleted only when nothing is selected. The key
    // counts as used even if there is neither.
    const { selection, layerId } = editor.state.getSnapshot()
    if (selection) void clearSelection(editor)
    else if (layerId) deleteLayer(editor, layerId)
    return true
  }
  if (letter === 'F' && event.shiftKey) {
    void fillSelection(editor)
    return true
  }
  // Tool keys are compared in lower case, and Shift rules them out.
  const chosen = event.shiftKey ? undefined : tools.find(({ key }) => key === letter)
  if (chosen) editor.toolId.set(chosen.id)
  return chosen !== undefined
}
