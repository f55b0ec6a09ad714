/*
 * Wraps the shared popup for toolbar menus, placing it at the anchor of the button that opened it
 * and, on request, fitting its size to the available boundary. The popup's place callback runs the
 * size step inside placeAtAnchor, and the resulting position reaches the element through CSS
 * properties named after the menu.
 */
import { fitMenuBounds, type MenuBounds } from '#pages/ui/menu-placement.ts'
import { Popup, type PopupProps } from '#pages/ui/popup.tsx'
import { placeAtAnchor, type ToolbarAnchor } from '../../menus/popup-anchor.ts'

export interface ToolbarPopupProps extends Omit<PopupProps, 'place' | 'onClose' | 'trigger'> {
  readonly anchor: ToolbarAnchor
  /** Names its class, `canvas-v3-NAME-menu`, and the properties that hold its place. */
  readonly name: string
  /** Without it the popup takes the size of its content. */
  readonly size?: { readonly preferredWidth: number; readonly preferredMaxHeight: number }
  readonly onSized?: (popup: HTMLElement, bounds: MenuBounds) => void
}

export function ToolbarPopup({ anchor, name, size, onSized, ...popup }: ToolbarPopupProps) {
  const place = (element: HTMLElement) =>
    placeAtAnchor(element, anchor, name, (boundary) => {
      if (!size) return true
      const bounds = fitMenuBounds({ boundary, ...size })
      // No bounds means that the menu does not fit; returning false leaves the element's size as
      // it was.
      if (!bounds) return false
      Object.assign(element.style, { width: `${bounds.width}px`, maxHeight: `${bounds.maxHeight}px` })
      // Called after the width and height limit are set, so the callback measures the popup at its
      // final size.
      onSized?.(element, bounds)
      return true
    })

  // Until the left property exists the fallback of -9999px keeps the popup off screen. A caller
  // may replace the role, which stands before the spread, but not the class, style or placement.
  return (
    <Popup
      role="menu"
      {...popup}
      className={`canvas-v3-toolbar-popup canvas-v3-${name}-menu`}
      style={{ left: `var(--canvas-v3-${name}-left, -9999px)`, top: `var(--canvas-v3-${name}-top, 0px)` }}
      data-positioned="false"
      place={place}
      trigger={anchor.trigger}
      onClose={anchor.onClose}
    />
  )
}
