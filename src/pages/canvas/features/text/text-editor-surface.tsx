/*
 * Renders the editor over a text node and connects its textarea to the input binding, which holds
 * the draft, measures the height and commits. React supplies only the starting text; later changes
 * of the node reach the input through followNode. Finish keys, a press outside and a draft flush
 * all end in the binding's exit, which commits before it reports the exit.
 */
import { type KeyboardEvent, type PointerEvent, useLayoutEffect, useRef, useState } from 'react'
import { projectTextPresentation } from '#shared/canvas/presentation/text-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import { asText } from '#shared/kit/values.ts'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { keepInside } from '#pages/ui/events.ts'
import type { EditorFlush } from '../../core/draft-flush.ts'
import { useSurfaceOutsideExit } from '../editing/editor-exit.ts'
import { isFinishKey, isSaveKey } from '../editing/editor-keys.ts'
import { useScreenPixel } from '../../core/overlay/world-hooks.ts'
import { useNodeElement } from '../../core/workspace-context.ts'
import { bindTextInput, type TextInputBinding } from './text-input-binding.ts'
import { TEXT_NODE_WIDTH } from './text-node-controller.ts'
import './text-editor.css'

export interface TextNodeEditorProps {
  readonly node: RuntimeNode
  /** All that one stay in the editor commits is one `step`. */
  readonly onCommit: (nodeId: string, text: string, height: number, step: string) => boolean
  /** `nextFocus` is null when a key or a flush ended the editing. */
  readonly onExit: (nodeId: string, nextFocus: EventTarget | null) => void
  readonly onRegisterDraftFlush: (flush: EditorFlush, write: EditorFlush) => Release
  readonly onTyping?: () => void
  readonly onDraftContentPresence?: (nodeId: string, present: boolean) => void
}

/** Lies exactly over a text node's card, in the node's own type, and grows with the text. */
export function TextNodeEditorSurface(props: TextNodeEditorProps) {
  const { node, onCommit, onExit, onRegisterDraftFlush, onTyping, onDraftContentPresence } = props
  const { id: nodeId } = node
  const surfaceRef = useNodeElement(nodeId, { syncSize: false })
  const inputRef = useRef<HTMLTextAreaElement>(null)
  const binding = useRef<TextInputBinding>(null)
  // The initializer runs once per mount, so the step survives every render and a newly mounted
  // editor gets its own.
  const [step] = useState(() => crypto.randomUUID())
  const presentation = projectTextPresentation(node)
  const { fontSizePx, lineHeightPx, textAlign } = presentation?.textLayout ?? {}
  const text = asText(node.content.text)

  // Callers should pass callbacks with a stable identity: a changed one disposes the binding,
  // which commits the draft, and builds a new one that takes the focus again.
  useLayoutEffect(() => {
    const [surface, input] = [surfaceRef.current, inputRef.current]
    if (!surface || !input) return
    const bound = (binding.current = bindTextInput({
      surface,
      input,
      onCommit: (typed, height) => onCommit(nodeId, typed, height, step),
      onExit: (nextFocus) => onExit(nodeId, nextFocus),
      onContentPresence: (present) => onDraftContentPresence?.(nodeId, present),
      onTyping,
    }))
    // The first function ends the editing, the second commits and leaves the editor open. Both
    // answer false during a composition.
    const withdrawFlush = onRegisterDraftFlush(() => bound.exit(), bound.write)
    return () => {
      bound.dispose()
      withdrawFlush()
    }
  }, [nodeId, step, surfaceRef, onCommit, onExit, onRegisterDraftFlush, onTyping, onDraftContentPresence])

  // Has to stay below the effect that creates the binding: effects run in the order they are
  // declared, so on mount the binding already exists here.
  useLayoutEffect(() => binding.current?.followNode(text, node.frame.height), [text, node.frame.height])
  // Another font size or line height changes the space the text needs although the text is the
  // same.
  useLayoutEffect(() => binding.current?.measure(), [fontSizePx, lineHeightPx, textAlign])
  useScreenPixel(surfaceRef)
  useSurfaceOutsideExit({ ownerId: nodeId, surfaceRef, onExit: () => binding.current?.exit() ?? false })

  // The save key without Shift passes on to handlers further out; other keys stop here. A key
  // pressed during a composition belongs to the input method, so Escape or a finish key does not
  // leave then. Otherwise Escape commits just as a finish key does; it discards nothing.
  function onKeyDown(event: KeyboardEvent): void {
    if (isSaveKey(event) && !event.shiftKey) return
    event.stopPropagation()
    if (event.nativeEvent.isComposing || binding.current?.isComposing()) return
    if (event.key !== 'Escape' && !isFinishKey(event)) return
    event.preventDefault()
    binding.current?.exit()
  }

  /** A press on the card's margin must not take the focus from the input. */
  function onPointerDown(event: PointerEvent): void {
    event.stopPropagation()
    if (event.target !== inputRef.current) event.preventDefault()
  }

  // Stands after the hooks, which must run in the same order on every render. Without a card the
  // refs stay empty and no binding is made.
  if (!presentation) return null
  return (
    <div
      ref={surfaceRef}
      className="canvas-v3-editor-card canvas-v3-text-editor"
      {...IGNORE_CANVAS_GESTURE}
      data-canvas-v3-node-id={nodeId}
      data-canvas-v3-text-editor={nodeId}
      data-canvas-v3-text-editor-wheel="true"
      style={{ width: TEXT_NODE_WIDTH, zIndex: Math.max(1, node.zIndex + 2) }}
      onPointerDown={onPointerDown}
      onDoubleClick={keepInside}
      onWheel={keepInside}
    >
      <textarea
        ref={inputRef}
        className="canvas-v3-editor-input canvas-v3-editor-scroll"
        aria-label={`${presentation.title}正文`}
        defaultValue={text}
        placeholder={presentation.placeholder}
        spellCheck={false}
        style={{ fontSize: fontSizePx, lineHeight: `${lineHeightPx}px`, textAlign }}
        onKeyDown={onKeyDown}
      />
    </div>
  )
}
