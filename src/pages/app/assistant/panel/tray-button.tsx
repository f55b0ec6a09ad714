/*
 * Shows a button while the stored display mode is `tray`, and stores `panel` when it is clicked.
 * Its classes tell whether a run is active and whether there is news.
 */
import { Ghost } from 'lucide-react'
import { classNames, IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { useMember, useSurface } from './surface.ts'
import { usePanelLayout } from './use-panel-layout.ts'
import './tray-button.css'

/** Stands for the folded panel. The page's decoration gives it a face that follows these classes. */
export function TrayButton() {
  const { hasNews } = useSurface().assistant
  const isNew = useStore(hasNews)
  const canvas = useMember('canvas')
  const { change, stored } = usePanelLayout()
  if (stored.displayMode !== 'tray') return null
  // An active run in any thread of the canvas counts, not just in the shown one; without a canvas
  // it is false.
  const isReplying = canvas?.threads.some(({ activeRunId }) => activeRunId) ?? false
  return (
    <button
      type="button"
      className={classNames('agent-chat-tray', isReplying && 'replying', isNew && 'attention')}
      aria-label="展开助手"
      {...IGNORE_CANVAS_GESTURE}
      onClick={() => change({ displayMode: 'panel' })}
    >
      <Ghost aria-hidden />
    </button>
  )
}
