/*
 * Lays out the window's body: the sidebar, then either the shown canvas with its assistant or the
 * welcome page, and the dialogs. The stage store drives it: `shown` picks the main view, and
 * `entering` adds a progress overlay on top, so both can be set at once. One renderer-ahead object
 * lives as long as the shell, so it can begin while a canvas is still being opened and then be
 * handed to its frame.
 */
import { useEffect, useState } from 'react'
import { createRendererAhead } from '#pages/canvas/engine/renderer/renderer-ahead.ts'
import { classNames } from '#pages/ui/class-names.ts'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { AssistantMount } from '../assistant/assistant-mount.tsx'
import { OpenDialogs } from '../dialogs/open-dialogs.tsx'
import { Sidebar } from '../sidebar/sidebar.tsx'
import { CanvasFrame } from './canvas-frame.tsx'
import { Welcome } from './welcome.tsx'
import './shell.css'

export function Shell() {
  const { settings, stage, sidebarCollapsed, resourcePanelOpen } = useApp()
  const { shown, entering } = useStore(stage)
  const collapsed = useStore(sidebarCollapsed)
  const resourcesOpen = useStore(resourcePanelOpen)

  const [rendererAhead] = useState(createRendererAhead)
  useEffect(() => {
    // Read from the snapshot when the effect runs, so changing the setting alone starts nothing.
    const { canvasAcceleration } = settings.getSnapshot()
    if (entering !== null && canvasAcceleration !== 'compatibility') rendererAhead.begin()
  }, [entering, rendererAhead, settings])

  useEffect(() => {
    function saveOnShortcut(event: KeyboardEvent) {
      // Lowercasing the key also accepts "S", as sent with Shift or Caps Lock. The browser's own
      // save is suppressed even when no canvas is shown.
      if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return
      event.preventDefault()
      void stage.getSnapshot().shown?.autosave.save()
    }
    // Capturing on the window sees the key before an element below can stop it. The removal must
    // pass the same `true`, or the listener stays.
    addEventListener('keydown', saveOnShortcut, true)
    return () => removeEventListener('keydown', saveOnShortcut, true)
  }, [stage])

  return (
    <div
      className={classNames(
        'app-shell',
        !shown && 'welcome-view',
        collapsed && 'sidebar-collapsed',
        !resourcesOpen && 'inspector-collapsed',
      )}
    >
      <Sidebar />
      {shown ? <CanvasFrame key={shown.mountKey} canvas={shown} rendererAhead={rendererAhead} /> : <Welcome />}
      {shown && <AssistantMount canvas={shown} />}
      {entering !== null && (
        <div className="project-entry-overlay" role="status">
          <strong className="ui-ellipsis">{entering}</strong>
          <ProgressBar label="正在打开画布" />
          <p>正在打开画布…</p>
        </div>
      )}
      <OpenDialogs />
    </div>
  )
}
