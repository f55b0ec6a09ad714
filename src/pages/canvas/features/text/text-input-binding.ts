import { listen } from '#pages/ui/listeners.ts'
import { createTextEditSession } from './text-edit-session.ts'
import { clampTextHeight, TEXT_NODE_MAX_HEIGHT } from './text-node-controller.ts'

/** The surface's padding above and below the input. */
const SURFACE_PADDING = 34
const HEIGHT_TOLERANCE = 0.5

export interface TextInputNeeds {
  readonly surface: HTMLElement
  /** Holds the node's text. */
  readonly input: HTMLTextAreaElement
  readonly onCommit: (text: string, height: number) => boolean
  readonly onExit: (nextFocus: EventTarget | null) => void
  readonly onContentPresence: (present: boolean) => void
  /** The input holds something that was not committed yet. */
  readonly onTyping?: () => void
}

export interface TextInputBinding {
  /** Takes the node's height, and its text unless the user has typed another. */
  readonly followNode: (text: string, frameHeight: number) => void
  readonly measure: () => void
  readonly isComposing: () => boolean
  /** Commits and leaves the input alone; false during a composition. */
  readonly write: () => boolean
  /** Commits and leaves; false during a composition. */
  readonly exit: (nextFocus?: EventTarget | null) => boolean
  /** Commits what the input holds, even in the middle of a composition. */
  readonly dispose: () => void
}

function contentHeight(input: HTMLTextAreaElement): number {
  const { scrollTop, style } = input
  const { height, minHeight, maxHeight } = style
  Object.assign(style, { height: '0', minHeight: '0', maxHeight: 'none' })
  const { scrollHeight } = input
  Object.assign(style, { height, minHeight, maxHeight })
  input.scrollTop = scrollTop
  return scrollHeight
}

/** Typing never passes through React: the input holds the text, and the surface's height is written directly. */
export function bindTextInput({
  surface,
  input,
  onCommit,
  onExit,
  onContentPresence,
  onTyping,
}: TextInputNeeds): TextInputBinding {
  let [height, committedHeight, pendingMeasure] = [0, 0, 0]
  let nodeText = input.value
  const startBuffer = () => createTextEditSession(nodeText, (text) => onCommit(text, height))
  let buffer = startBuffer()

  function measure(): void {
    cancelAnimationFrame(pendingMeasure)
    pendingMeasure = 0
    height = clampTextHeight(contentHeight(input) + SURFACE_PADDING)
    surface.style.height = `${height}px`
    input.style.overflowY = height >= TEXT_NODE_MAX_HEIGHT ? 'auto' : 'hidden'
  }

  function takeInput(): void {
    buffer.updateLocalText(input.value)
    onContentPresence(buffer.isComposing() || input.value.trim() !== '')
    onTyping?.()
    pendingMeasure ||= requestAnimationFrame(measure)
  }

  function commit(): boolean {
    if (buffer.isComposing()) return false
    buffer.updateLocalText(input.value)
    if (pendingMeasure) measure()
    if (buffer.flush()) nodeText = buffer.getText()
    else if (Math.abs(height - committedHeight) > HEIGHT_TOLERANCE) onCommit(buffer.getText(), height)
    committedHeight = height
    return true
  }

  function exit(nextFocus: EventTarget | null = null): boolean {
    if (!commit()) return false
    onExit(nextFocus)
    return true
  }

  const stopListening = listen(input, {
    compositionstart() {
      buffer.beginComposition()
      onContentPresence(true)
    },
    compositionend() {
      buffer.endComposition()
      takeInput()
    },
    input: takeInput,
    blur: ({ relatedTarget }) => exit(relatedTarget),
  })
  input.focus({ preventScroll: true })
  input.setSelectionRange(input.value.length, input.value.length)

  return Object.freeze<TextInputBinding>({
    followNode(text, frameHeight) {
      if (input.value === nodeText && text !== nodeText) {
        input.value = text
        nodeText = input.value
        buffer = startBuffer()
      }
      const opening = committedHeight === 0
      committedHeight = clampTextHeight(frameHeight)
      measure()
      if (opening) input.scrollTop = input.scrollHeight
    },
    measure,
    isComposing: () => buffer.isComposing(),
    write: commit,
    exit,
    dispose() {
      stopListening()
      buffer.endComposition()
      commit()
      onContentPresence(false)
    },
  })
}
