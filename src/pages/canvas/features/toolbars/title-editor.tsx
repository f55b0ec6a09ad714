/*
 * Shows a text field over the title of the node or group being renamed, inside the layer that
 * moves with the canvas. The field is uncontrolled: its text lives in the DOM and goes to the
 * renaming commands when editing ends, or earlier when a draft flush asks for it. Enter, Escape, a
 * blur and a press outside all lead to one function that takes effect once.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { identityLayout } from '../../engine/painters/cards/identity-label.ts'
import { useSurfaceOutsideExit } from '../editing/editor-exit.ts'
import { WorldLayer } from '../../core/overlay/world-layer.tsx'
import { useWorkspace } from '../use-workspace.ts'
import { useScene, useSelected } from '../../core/workspace-context.ts'

const MAX_NAME_LENGTH = 160
const WIDTH_ON_SCREEN = { least: 140, most: 280 }

export function TitleEditor() {
  // The id also serves as the key below, so moving on to another title mounts a new field with its
  // own text and its own ended flag.
  const id = useSelected(useWorkspace().openEditors, ({ rename }) => rename)
  return <WorldLayer className="canvas-v3-title-world">{id && <TitleInput key={id} id={id} />}</WorldLayer>
}

function TitleInput({ id }: { readonly id: string }) {
  const { toolbars, draftFlush, focusCanvas } = useWorkspace()
  const { renaming } = toolbars
  const input = useRef<HTMLInputElement>(null)
  // Ending moves focus to the canvas, which blurs the field and calls end again. Without this
  // flag, the blur after Escape would save the name just given up.
  const hasEnded = useRef(false)
  const zoom = useScene(({ viewport }) => viewport.zoom)

  // The flag is set before anything else, so a call made while the name is being written returns
  // at once. The value is read before renaming.end() closes the editor.
  function end(keep: boolean): true {
    if (hasEnded.current) return true
    hasEnded.current = true
    if (keep) renaming.write(id, input.current!.value)
    renaming.end()
    draftFlush.noteTyping()
    return true
  }

  useSurfaceOutsideExit({ ownerId: `title:${id}`, surfaceRef: input, onExit: () => end(true) })
  useEffect(() => {
    const field = input.current
    field?.focus({ preventScroll: true })
    field?.select()
    // The starting value counts as written, so a name that was not touched is nothing new to a
    // flush.
    let written = field?.value
    function flush(): void {
      if (!field || hasEnded.current) return
      written = field.value
      renaming.write(id, written)
    }
    // Escape gives the name up, so nobody but the user may write it before that.
    const hasNothingNew = () => hasEnded.current || field?.value === written
    // The function that register returns becomes the cleanup of the effect, which ends the
    // registration on unmount.
    return draftFlush.register('rename', flush, hasNothingNew)
  }, [draftFlush, renaming, id])

  function onKeyDown({ key, nativeEvent }: KeyboardEvent): void {
    // While an input method is composing, Enter and Escape belong to it, as when Enter confirms
    // Chinese characters.
    if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return
    end(key === 'Enter')
    focusCanvas()
  }

  const title = renaming.titleOf(id)
  if (!title) return null
  const { frame } = title
  const { offsetY } = identityLayout(title.kind, zoom)
  // Scaling by 1 / zoom cancels the zoom of the layer. The width follows the frame within limits:
  // a frame 400 wide gives 200 at zoom 0.5, but 140 at 0.25 and 280 at 1. A blur ends editing only
  // while the document has focus, so switching to another window leaves the field open.
  return (
    <input
      ref={input}
      className="canvas-v3-title-editor"
      aria-label={title.kind === 'group' ? '编组名称' : '节点名称'}
      defaultValue={title.name}
      maxLength={MAX_NAME_LENGTH}
      spellCheck={false}
      // It keeps its size on screen, so that a name can be typed at any zoom.
      style={{
        width: Math.min(WIDTH_ON_SCREEN.most, Math.max(WIDTH_ON_SCREEN.least, frame.width * zoom)),
        transform: `translate(${frame.x}px, ${frame.y + offsetY / 4}px) scale(${1 / zoom}) translateY(-100%)`,
      }}
      {...IGNORE_CANVAS_GESTURE}
      onKeyDown={onKeyDown}
      onInput={draftFlush.noteTyping}
      onBlur={() => document.hasFocus() && end(true)}
    />
  )
}
