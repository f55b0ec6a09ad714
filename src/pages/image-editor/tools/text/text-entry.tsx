import { type KeyboardEvent, useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { type Handlers, listen } from '../../../ui/listeners.ts'
import { useStore } from '../../../ui/use-store.ts'
import { emptyRaster } from '../../document/raster.ts'
import type { ToolProps } from '../../editor/types.ts'
import { onStage } from '../../stage/css-matrix.ts'
import { fontFamily, layoutText } from './draw-text.ts'
import type { Draft, TextEditing } from './text-editing.ts'
import { withText } from './text-layer.ts'
import './text.css'

interface EntryProps extends ToolProps {
  readonly editing: TextEditing
}

/** Where a text is typed: on the picture, as it will look. */
export function TextEntry({ editor, editing }: EntryProps) {
  const draft = useStore(editing.draft)
  return draft && <TextArea key={draft.layer.id} editor={editor} editing={editing} draft={draft} />
}

/** A press here is still about the text that is typed. */
const OWN_PLACES = '.editor-text, .editor-tool-panel, .ui-menu, .editor-stage'

/** Something else takes what is typed. */
const isOccupied = (element: EventTarget | null): boolean =>
  element instanceof Element && element.closest('input:not([type="range"]), textarea, select, .ui-menu') !== null

function TextArea({ editor, editing, draft: { layer, settings } }: EntryProps & { readonly draft: Draft }) {
  const view = useStore(editor.view)
  const field = useRef<HTMLTextAreaElement>(null)
  const { placed, layout } = useMemo(() => {
    const size = layoutText(settings)
    return { layout: size, placed: withText(layer, settings, emptyRaster(size)) }
  }, [layer, settings])

  const closeFrom = useEffectEvent((event: PointerEvent) => {
    if (!(event.target instanceof Element && event.target.closest(OWN_PLACES))) editing.close(editor)
  })
  useEffect(() => {
    const element = field.current!
    element.focus()
    element.setSelectionRange(element.value.length, element.value.length)
    const handlers: Handlers = {
      pointerdown: (event) => closeFrom(event),
      // After its style was changed, typing goes on.
      click: () => !isOccupied(document.activeElement) && element.focus(),
      change: () => element.focus(),
      keydown(event) {
        const { key, ctrlKey, metaKey, altKey } = event
        const isTyped = key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey
        if (!isTyped || isOccupied(event.target)) return
        element.focus()
        event.stopPropagation()
      },
    }
    return listen(window, handlers, { capture: true })
  }, [])

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): void {
    // While a word is still being composed, the keys belong to the input method.
    if (event.nativeEvent.isComposing) return
    const isCommand = event.ctrlKey || event.metaKey
    if (event.key !== 'Escape' && !(isCommand && ['Enter', 's'].includes(event.key))) return
    event.preventDefault()
    event.stopPropagation()
    editing.close(editor)
    // Saving goes on with the text in its place.
    if (event.key === 's') window.dispatchEvent(new window.KeyboardEvent('keydown', { key: 's', ctrlKey: true }))
  }

  // Laid out in the stage's own pixels, so that the caret stays visible at every zoom.
  const { scale } = view
  const { align, font, size, bold, italic, color } = settings
  const margin = `${layout.margin * scale}px`
  return (
    <textarea
      ref={field}
      className="editor-text"
      aria-label="文字内容"
      spellCheck={false}
      defaultValue={settings.text}
      onInput={(event) => editing.type(editor, event.currentTarget.value)}
      onKeyDown={onKeyDown}
      style={{
        width: layout.width * scale,
        height: layout.height * scale,
        paddingBlock: margin,
        paddingLeft: align === 'left' ? margin : 0,
        paddingRight: align === 'right' ? margin : 0,
        transform: onStage(view, placed, scale),
        color,
        fontFamily: fontFamily(font),
        fontSize: size * scale,
        fontWeight: bold ? 'bold' : 'normal',
        fontStyle: italic ? 'italic' : 'normal',
        lineHeight: `${layout.lineHeight * scale}px`,
        textAlign: align,
      }}
    />
  )
}
