/*
 * Shows the phase, the byte counts and the cancel button of a move, kept current by storage events
 * from the bridge. Until a move is known, from `initial` or from an event, there is only the
 * waiting text and no button.
 */
import { useEffect, useState } from 'react'
import type { StorageMigrationProgress } from '#shared/bridge/storage-locations.ts'
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Button } from '#pages/ui/button.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useApp } from '../app-context.ts'
import './storage.css'

const PHASE_TEXTS: Record<StorageMigrationProgress['phase'], string> = {
  preparing: '正在清点文件…',
  copying: '正在复制…',
  verifying: '正在核对副本…',
  switching: '正在准备新位置…',
}

/** Follows the running move. `initial` is one that began before this was shown. */
export function MoveProgress({
  waitingText,
  initial,
}: {
  readonly waitingText: string
  readonly initial?: StorageMigrationProgress
}) {
  const { bridge } = useApp()
  const [move, setMove] = useState(initial)
  // An event without moves keeps the last known one, so the text does not fall back to waiting
  // once the list is empty.
  useEffect(() => bridge.onStorageChanged(({ moves }) => setMove((last) => moves[0] ?? last)), [bridge])

  // Only copying has a fraction: 50 of 200 bytes gives 0.25. Other phases leave it undefined, and
  // so does a total of zero, which would otherwise be a divisor.
  const fraction = move?.phase === 'copying' && move.totalBytes > 0 ? move.copiedBytes / move.totalBytes : undefined
  const text = move?.cancelRequested ? '正在取消…' : move ? PHASE_TEXTS[move.phase] : waitingText
  return (
    <div className="storage-progress">
      <div>
        <p role="status">
          {text}
          {!!move?.totalBytes && (
            <span>{`${formatFileSize(move.copiedBytes)} / ${formatFileSize(move.totalBytes)}`}</span>
          )}
        </p>
        <ProgressBar label="迁移进度" fraction={fraction} />
      </div>
      {move && (
        <Button
          size="small"
          disabled={!move.canCancel || move.cancelRequested}
          onClick={() => void bridge.cancelStorageMove({ transactionId: move.transactionId }).catch(() => {})}
        >
          取消迁移
        </Button>
      )}
    </div>
  )
}
