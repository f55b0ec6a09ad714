/*
 * Draws the buttons that fit an update's stage: cancelling for a running or paused download,
 * installing or trying again where the description has a label and a version, and a new check for
 * a failure without a label. It keeps no state of its own; clicks go to the shared updates object,
 * whose changes bring the next set of buttons.
 */
import { Button } from '#pages/ui/button.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { describeUpdate } from './description.ts'

/** What can be done about an update where it stands. */
export function UpdateActions({ size }: { readonly size?: 'small' }) {
  const { updates } = useApp()
  const state = useStore(updates)
  const { stage, version, installLabel } = describeUpdate(state)
  // A retry after a failure or a rollback keeps the secondary look.
  const isMain = stage === 'offered' || stage === 'paused'
  const isDownload = stage === 'downloading' || stage === 'paused'
  return (
    <>
      {isDownload && (
        <Button size={size} variant="quiet" busy={state.isCancelling} onClick={() => void updates.cancel()}>
          取消下载
        </Button>
      )}
      {installLabel && version && (
        <Button size={size} variant={isMain ? 'primary' : 'secondary'} onClick={() => void updates.install(version)}>
          {installLabel}
        </Button>
      )}
      {stage === 'failed' && !installLabel && (
        <Button size={size} busy={state.check === 'running'} onClick={() => void updates.look('by-user')}>
          重新检查
        </Button>
      )}
    </>
  )
}
