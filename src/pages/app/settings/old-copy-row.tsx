/*
 * Shows one old copy with its size and path, and has it moved to the recycle bin after a
 * confirmation. The button in the row only opens the dialog; the bridge is called from the
 * dialog's own button, through the work hook that supplies `busy` and `error`.
 */
import { useState } from 'react'
import type { CleanupListing } from '#shared/bridge/storage-locations.ts'
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useApp } from '../app-context.ts'
import { succeeded } from '../state/succeeded.ts'
import { useWork } from '../state/use-work.ts'

/** The place that a verified move left behind. */
export function OldCopyRow({ proof }: { readonly proof: CleanupListing }) {
  const { bridge, toasts } = useApp()
  const [asking, setAsking] = useState(false)
  const { busy, error, run } = useWork('旧副本没有丢失，但暂时无法送入回收站；可以稍后重试。')
  const close = () => setAsking(false)

  // The toast and `close` come after the answer has passed `succeeded`, so the dialog stays open
  // to show an error if the release fails.
  async function release() {
    const { preservedCount } = succeeded(
      await bridge.releaseOldStorage({ transactionId: proof.transactionId, confirmed: true }),
    )
    // A count of zero adds nothing to the toast; with 3, it also says that 3 changed files remain
    // in the old place.
    const preserved = preservedCount ? `迁移后有变化的 ${preservedCount} 个文件仍留在原位置。` : ''
    toasts.show({ tone: 'success', text: `旧副本已移到回收站。${preserved}` })
    close()
  }

  const actions = (
    <>
      <Button data-autofocus disabled={busy} onClick={close}>
        取消
      </Button>
      <Button variant="danger" busy={busy} onClick={() => run(release)}>
        移到回收站
      </Button>
    </>
  )
  return (
    <>
      <ListRow title={`旧副本 · ${formatFileSize(proof.totalBytes)}`} description={proof.sourcePath}>
        <Button onClick={() => setAsking(true)}>释放旧副本</Button>
      </ListRow>
      {asking && (
        <Dialog
          title="释放旧副本？"
          description="新位置已通过核验。旧位置里已迁移的文件会移到系统回收站，迁移后有变化的文件会留在原处。"
          onClose={busy ? undefined : close}
          actions={actions}
        >
          {error && <Notice tone="failure">{error}</Notice>}
        </Dialog>
      )}
    </>
  )
}
