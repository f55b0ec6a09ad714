import {
  type ComponentProps,
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react'
import { createPortal } from 'react-dom'
import { classNames, IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { consume } from './events.ts'
import { type FocusWalk, takeFocus, walkFocus } from './focus.ts'
import { listen, releaseAll } from './listeners.ts'
import './menu.css'

export type Dismissal = 'pointerdown' | 'focusin' | 'wheel' | 'resize' | 'blur'

export interface PopupProps extends ComponentProps<'div'> {
  /** Runs after each render and when its own or the window's size changes. False when there is no room: it closes. */
  readonly place?: (popup: HTMLElement) => boolean | void
  readonly onClose?: (restoreFocus: boolean) => void
  readonly closesOn?: readonly string[]
  /** Closes it, without restoring the focus, when it happens outside the popup and its trigger. */
  readonly dismissOn?: readonly Dismissal[]
  readonly trigger?: Element | null
  /** The first selector that finds something says what has the focus first; else the popup has it. Null moves no focus. */
  readonly firstFocus?: readonly string[] | null
  /** Gives the focus back to what had it before, however the popup goes. */
  readonly returnsFocus?: boolean
  readonly walk?: FocusWalk
  /** Keys without a use here go on to the elements around. */
  readonly passesKeys?: boolean
  /** Lies in its parent instead of the page's body. */
  readonly inParent?: boolean
}

const ESCAPE = ['Escape']
export const ESCAPE_OR_TAB = ['Escape', 'Tab']
const POPUP_ITSELF: readonly string[] = []

function useDismissal(popup: { readonly current: HTMLElement | null }, props: PopupProps): void {
  const dismiss = useEffectEvent(({ type, target }: Event) => {
    const { trigger, dismissOn = [], onClose } = props
    const isInside = target instanceof Node && (popup.current?.contains(target) || trigger?.contains(target))
    if (!isInside && dismissOn.some((dismissal) => dismissal === type)) onClose?.(false)
  })
  useEffect(() => {
    const handle = (event: Event) => dismiss(event)
    return releaseAll(
      listen(window, { pointerdown: handle, focusin: handle, wheel: handle }, { capture: true, passive: true }),
      listen(window, { resize: handle, blur: handle }),
    )
  }, [])
}

/** Whatever floats over the page until it is used or left. A key whose event `onKeyDown` stops is done with. */
export function Popup(props: PopupProps) {
  const { ref, place, onClose, closesOn = ESCAPE, dismissOn: _events, trigger: _trigger, ...rest } = props
  const { firstFocus = POPUP_ITSELF, returnsFocus, walk, passesKeys, inParent, className, onKeyDown, ...element } = rest
  const popup = useRef<HTMLDivElement>(null)
  useImperativeHandle(ref, () => popup.current!)
  useDismissal(popup, props)

  const placeOrClose = useEffectEvent(() => {
    if (popup.current && place?.(popup.current) === false) onClose?.(false)
  })
  useLayoutEffect(() => placeOrClose())
  useEffect(() => {
    const resize = () => placeOrClose()
    const observer = new ResizeObserver(resize)
    observer.observe(popup.current!)
    return releaseAll(listen(window, { resize }), () => observer.disconnect())
  }, [])

  const focusFirst = useEffectEvent(() => {
    if (!firstFocus) return undefined
    const surface = popup.current!
    const found = firstFocus.map((selector) => surface.querySelector<HTMLElement>(selector)).find((each) => each)
    const giveBack = takeFocus(found ?? surface)
    return returnsFocus ? giveBack : undefined
  })
  useEffect(() => focusFirst(), [])

  function handleKey(event: KeyboardEvent<HTMLDivElement>): void {
    onKeyDown?.(event)
    if (event.isPropagationStopped()) return
    if (onClose && closesOn.includes(event.key)) {
      consume(event)
      onClose(true)
    } else if ((walk && walkFocus(event, walk)) || !passesKeys) event.stopPropagation()
  }

  const surface = (
    <div
      tabIndex={-1}
      {...IGNORE_CANVAS_GESTURE}
      {...element}
      ref={popup}
      className={classNames('ui-menu', className)}
      onKeyDown={handleKey}
    />
  )
  return inParent ? surface : createPortal(surface, document.body)
}
