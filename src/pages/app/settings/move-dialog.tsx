/*
 * Asks for confirmation of a chosen folder, runs the move and, if the selection requires it, ends
 * by asking about the restart. The work hook supplies `busy` and `error` for the first dialog, and
 * `hasMoved` replaces that dialog with the second. The component never reopens itself: when
 * `onClose` is called, the owner has to drop the selection.
 */
import { useState } from 'react'
import type { LocationKind, SelectedLocation } from '#shared/bridge/storage-locations.ts'
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useApp } from '../app-context.ts'
import { succeeded } from '../state/succeeded.ts'
import { useWork } from '../state/use-work.ts'
import { MoveProgress } from './move-progress.tsx'
import { RestartButton } from './restart-button.tsx'

/**
 * `size` labels the same figure, `estimatedBytes`, for both kinds: for the canvases it is the
 * amount to copy, for the cache only what exists now.
 */
const TEXTS = {
  personal: {
    title: '更改“我的画布”的位置',
    size: '需要复制',
    restart: '画布已复制到新位置并通过核对。也可以先继续创作：点“立即重启”时会再同步一次最新内容，然后改用新位置。',
  },
  cache: {
    title: '更改缓存位置',
    size: '现有缓存（不会复制）',
    restart: '重新启动后改用新位置，缓存会在使用中重新生成。',
  },
}

/** From the confirmation of a chosen folder, through the move, to the question of restarting. */
export function MoveDialog({
  kind,
  selection,
  onClose,
}: {
  readonly kind: LocationKind
  readonly selection: SelectedLocation
  readonly onClose: () => void
}) {
  const { bridge } = useApp()
  const { busy, error, run } = useWork('迁移没有完成，原位置仍然保留且可以继续使用。')
  const [hasMoved, setHasMoved] = useState(false)
  const texts = TEXTS[kind]

  async function move() {
    const answer = await bridge.startStorageMove({ kind, selectionId: selection.selectionId })
    // Cancelling is settled before `succeeded` looks at the answer, so it closes the dialog and
    // shows no error.
    if (answer.status === 'cancelled') return onClose()
    succeeded(answer)
    if (selection.requiresRestart) setHasMoved(true)
    else onClose()
  }

  // Closing the restart dialog counts as putting the restart off, so it takes the same path as the
  // button. The dialog closes even if the bridge call fails.
  function restartLater() {
    void bridge.deferStorageRestart().then(onClose, onClose)
  }

  if (hasMoved) {
    const actions = (
      <>
        <Button onClick={restartLater}>稍后重启</Button>
        <RestartButton />
      </>
    )
    return (
      <Dialog
        key="restart"
        title="重启后使用新位置"
        description={texts.restart}
        onClose={restartLater}
        actions={actions}
      />
    )
  }

  // A selection is good for one try.
  const actions = error ? (
    <Button onClick={onClose}>知道了</Button>
  ) : (
    <>
      <Button onClick={onClose}>取消</Button>
      <Button variant="primary" data-autofocus onClick={() => run(move)}>
        {selection.requiresMigration ? '开始迁移' : '使用这个位置'}
      </Button>
    </>
  )
  // The key changes when work starts or stops, so React mounts a new Dialog instead of updating
  // the old one. While busy it gets no close handler and no actions; cancelling is left to the
  // button in `MoveProgress`.
  return (
    <Dialog
      key={busy ? 'moving' : 'asking'}
      title={texts.title}
      description={selection.warning}
      width={520}
      onClose={busy ? undefined : onClose}
      actions={!busy && actions}
    >
      <dl className="storage-facts">
        <dt>新位置</dt>
        <dd>{selection.displayPath}</dd>
        {selection.requiresRestart && (
          <>
            <dt>{texts.size}</dt>
            <dd>{formatFileSize(selection.estimatedBytes)}</dd>
          </>
        )}
        <dt>可用空间</dt>
        <dd>{formatFileSize(selection.availableBytes)}</dd>
      </dl>
      {busy && <MoveProgress waitingText="正在准备…" />}
      {error && <Notice tone="failure">{error}</Notice>}
    </Dialog>
  )
}
