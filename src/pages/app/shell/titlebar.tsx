/*
 * Draws the title bar in two layers. `BareTitlebar` holds the window buttons and takes its bridge
 * as a prop without reading the app context, so it also works where no app is provided. `Titlebar`
 * fills it with the sidebar toggle and, while a canvas is shown, the way home, the title and the
 * resource panel's toggle. `CanvasTitle` joins the library's entry for the canvas with the state
 * of its autosave.
 */
import { Check, CircleAlert, Copy, House, Images, PanelLeft, Square, X } from 'lucide-react'
import { type ReactNode, useSyncExternalStore } from 'react'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { allEntries } from '../library/entries.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import { UpdateMark } from '../updates/update-card.tsx'
import './titlebar.css'

/**
 * The keys must cover the statuses of the autosave store: `CanvasTitle` destructures the lookup
 * and would throw on one that is absent. A null icon leaves the text alone.
 */
const SAVE_STATES = {
  saved: { icon: Check, text: '已保存' },
  unsaved: { icon: null, text: '有改动' },
  saving: { icon: null, text: '保存中' },
  failed: { icon: CircleAlert, text: '未保存' },
}

function onResize(listener: () => void): () => void {
  addEventListener('resize', listener)
  return () => removeEventListener('resize', listener)
}

/**
 * Judged by size, not by a window flag. With 1920 × 1040 available, a window of 1920 × 1040 counts
 * as maximized and one of 1919 × 1040 does not.
 */
const fillsScreen = () => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight

// The decoration script writes classes into the bar and its toggle: keep `className` constant on both.
export function BareTitlebar({ bridge, children }: { readonly bridge: DesktopBridge; readonly children?: ReactNode }) {
  // The size is compared again on each resize, and the bar renders anew when the answer flips. The
  // icon thus follows the window itself, also when it is maximized by other means than this
  // button.
  const maximized = useSyncExternalStore(onResize, fillsScreen)
  return (
    <header className="app-titlebar">
      {children}
      <div className="titlebar-window-buttons">
        <IconButton
          icon={maximized ? Copy : Square}
          label={maximized ? '还原窗口' : '最大化窗口'}
          onClick={() => void bridge.toggleMaximizeWindow()}
        />
        <IconButton icon={X} label="关闭窗口" onClick={() => void bridge.closeWindow()} />
      </div>
    </header>
  )
}

export function Titlebar() {
  const { bridge, stage, sidebarCollapsed, resourcePanelOpen } = useApp()
  const { shown } = useStore(stage)
  const collapsed = useStore(sidebarCollapsed)
  const resourcesOpen = useStore(resourcePanelOpen)
  const toggleLabel = collapsed ? '展开侧栏' : '收起侧栏'
  return (
    <BareTitlebar bridge={bridge}>
      <button
        type="button"
        className="titlebar-sidebar-toggle"
        aria-label={toggleLabel}
        title={toggleLabel}
        aria-expanded={!collapsed}
        onClick={() => sidebarCollapsed.set(!collapsed)}
      >
        <PanelLeft aria-hidden />
      </button>
      {shown && <IconButton icon={House} label="回到首页" onClick={() => void stage.leave()} />}
      {collapsed && <UpdateMark />}
      {shown && (
        <>
          <CanvasTitle canvas={shown} />
          <Button
            variant="quiet"
            className="titlebar-resources"
            icon={Images}
            aria-pressed={resourcesOpen}
            onClick={() => resourcePanelOpen.set(!resourcesOpen)}
          >
            画布资源
          </Button>
        </>
      )}
    </BareTitlebar>
  )
}

function CanvasTitle({ canvas }: { readonly canvas: ShownCanvas }) {
  // The library's title wins over the canvas's own. While the library does not list this scope
  // key, `canvas.title()` stands in and no place name shows.
  const entry = allEntries(useStore(useApp().library)).find(({ scopeKey }) => scopeKey === canvas.scopeKey)
  const { status } = useStore(canvas.autosave)
  const { icon: Icon, text } = SAVE_STATES[status]
  return (
    <div className="titlebar-title">
      {entry && <span className="ui-ellipsis">{entry.placeName}</span>}
      <h1 className="ui-ellipsis">{entry?.title ?? canvas.title()}</h1>
      <small data-save-state={status}>
        {Icon && <Icon aria-hidden />}
        {text}
      </small>
    </div>
  )
}
