import { type ComponentProps, type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { classNames, IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import { fitMenuBounds, type MenuBounds } from '#pages/ui/menu-placement.ts'
import { placeAtAnchor, type ToolbarAnchor } from '../../menus/popup-anchor.ts'
import '#pages/ui/menu.css'

type Dismissal = 'pointerdown' | 'focusin' | 'wheel' | 'resize' | 'blur'

export interface ToolbarPopupProps extends ComponentProps<'div'> {
  readonly anchor: ToolbarAnchor
  /** Names its class, `canvas-v3-NAME-menu`, and the properties that hold its place. */
  readonly name: string
  readonly dismissOn: readonly Dismissal[]
  /** Without it the popup takes the size of its content. */
  readonly size?: { readonly preferredWidth: number; readonly preferredMaxHeight: number }
  readonly onSized?: (popup: HTMLElement, bounds: MenuBounds) => void
  /** Selects what has the focus first; else the popup itself has it. */
  readonly firstFocus?: string
}

/** Closes a popup, without restoring the focus, on these events when they happen outside it and its trigger. */
export function useDismissal({ trigger, onClose }: ToolbarAnchor, dismissOn: readonly Dismissal[]): void {
  const dismiss = useEffectEvent(({ type, target }: Event) => {
    const isInside = target instanceof Element && (trigger?.contains(target) || target.closest('.ui-menu') !== null)
    if (!isInside && dismissOn.some((dismissal) => dismissal === type)) onClose(false)
  })
  useEffect(() => {
    const handle = (event: Event) => dismiss(event)
    return releaseAll(
      listen(window, { pointerdown: handle, focusin: handle, wheel: handle }, { capture: true, passive: true }),
      listen(window, { resize: handle, blur: handle }),
    )
  }, [])
}

/** Moves the focus among the enabled buttons by the steps that the keys stand for. The ends wrap around. */
export function stepFocus(event: KeyboardEvent<HTMLElement>, steps: Readonly<Record<string, number>>): void {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled)')]
  const [current, step] = [buttons.findIndex((button) => button === event.target), steps[event.key]]
  const ends: Record<string, number> = { Home: 0, End: -1 }
  const fromNone = step && (step > 0 ? 0 : -1)
  const index = ends[event.key] ?? (current < 0 ? fromNone : step && (current + step) % buttons.length)
  if (index === undefined) return
  event.preventDefault()
  buttons.at(index)?.focus()
}

export const UP_AND_DOWN = Object.freeze({ ArrowDown: 1, ArrowUp: -1 })
export const LEFT_AND_RIGHT = Object.freeze({ ArrowRight: 1, ArrowLeft: -1 })

function place(popup: HTMLElement, { anchor, name, size, onSized }: ToolbarPopupProps): boolean {
  return placeAtAnchor(popup, anchor, name, (boundary) => {
    if (!size) return true
    const bounds = fitMenuBounds({ boundary, ...size })
    if (!bounds) return false
    Object.assign(popup.style, { width: `${bounds.width}px`, maxHeight: `${bounds.maxHeight}px` })
    onSized?.(popup, bounds)
    return true
  })
}

export function ToolbarPopup(props: ToolbarPopupProps) {
  const { anchor, name, dismissOn, firstFocus, onKeyDown, size: _size, onSized: _onSized, ...element } = props
  const ref = useRef<HTMLDivElement>(null)
  const placeOrClose = useEffectEvent(() => {
    if (ref.current && !place(ref.current, props)) anchor.onClose(false)
  })
  useDismissal(anchor, dismissOn)
  useLayoutEffect(() => {
    const popup = ref.current!
    const resize = () => placeOrClose()
    resize()
    const first = (firstFocus && popup.querySelector<HTMLElement>(firstFocus)) || popup
    first.focus({ preventScroll: true })
    const observer = new ResizeObserver(resize)
    observer.observe(popup)
    return releaseAll(listen(window, { resize }), () => observer.disconnect())
  }, [firstFocus])

  function keepKey(event: KeyboardEvent<HTMLDivElement>): void {
    event.stopPropagation()
    if (event.key === 'Escape') anchor.onClose(true)
    else onKeyDown?.(event)
  }

  return createPortal(
    <div
      role="menu"
      tabIndex={-1}
      {...element}
      ref={ref}
      className={classNames('ui-menu canvas-v3-toolbar-popup', `canvas-v3-${name}-menu`)}
      style={{ left: `var(--canvas-v3-${name}-left, -9999px)`, top: `var(--canvas-v3-${name}-top, 0px)` }}
      data-positioned="false"
      {...IGNORE_CANVAS_GESTURE}
      onKeyDown={keepKey}
    />,
    document.body,
  )
}
