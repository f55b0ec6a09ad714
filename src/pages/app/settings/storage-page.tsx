/*
 * Shows where the canvases and the cache are kept, how much they take up, and what moves are
 * running or have left behind. The page loads one overview through the bridge and hands it down;
 * the sections only read it and call back to have it loaded again. A change of place goes from the
 * folder choice in `Location` to the confirmation in `MoveDialog`, and closing that dialog reloads
 * the overview.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type {
  CleanupListing,
  LocationKind,
  LocationOverview,
  SelectedLocation,
  StorageOverview,
} from '#shared/bridge/storage-locations.ts'
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Button } from '#pages/ui/button.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { succeeded } from '../state/succeeded.ts'
import { useLoaded } from '../state/use-loaded.ts'
import { useWork } from '../state/use-work.ts'
import { MoveDialog } from './move-dialog.tsx'
import { MoveProgress } from './move-progress.tsx'
import { OldCopyRow } from './old-copy-row.tsx'
import { RestartButton } from './restart-button.tsx'
import './storage.css'

const TITLES = { personal: '我的画布', cache: '缓存' }
const PENDING_TEXTS = {
  personal: '点“立即重启”后改用新位置；直接退出不会切换，画布仍保存在当前位置。',
  cache: '重新启动后改用新位置。',
}

async function readStorage({ bridge }: App) {
  // Verification comes first, so the overview is read after it has finished. Its error does not
  // fail the load but travels with the overview, and the page can still show the locations below
  // the message.
  const verification = await bridge.verifyStorageAfterRestart()
  return { ...(await bridge.getStorageOverview()), verificationError: verification.ok ? '' : verification.error }
}

/**
 * The checks build on each other: a size is looked at only for a chosen place, and its bytes only
 * if it is available. An incomplete count is a lower bound, so the text says that at least this
 * much is used.
 */
function sizeText({ chosen, size }: LocationOverview): string {
  if (!chosen) return '还没有选择位置'
  if (!size.available) return size.reason === 'permission' ? '没有权限读取这个位置' : '这个位置当前不可用'
  return `已使用 ${formatFileSize(size.bytes)}${size.complete ? '' : ' 以上'}`
}

/** The move that brought a location to where it is now. */
function lastMoveOf(overview: StorageOverview, kind: LocationKind): CleanupListing | undefined {
  // Proofs of moves to other folders are passed over because their target is not the current path.
  // Paths are compared as plain strings, and the first match wins.
  return overview.proofs.find((proof) => proof.kind === kind && proof.targetPath === overview[kind].path)
}

/**
 * Only these two states offer the release; in any other, such as 'awaiting-restart', the old copy
 * gets no button.
 */
const isReleasable = ({ state }: CleanupListing): boolean => state === 'eligible' || state === 'cleanup-pending'

/** Whoever moves the conversations of a canvas keeps their old copy until he releases it. */
function OldConversations({ proofs }: Pick<StorageOverview, 'proofs'>) {
  // `Location` covers only the canvases and the cache, so conversations are listed here. Every
  // releasable proof gets a row, not just the one that led to a current path.
  const releasable = proofs.filter((proof) => proof.kind === 'assistant' && isReleasable(proof))
  if (releasable.length === 0) return null
  return (
    <section aria-label="已迁移的旧对话">
      <h4>已迁移的旧对话</h4>
      <div className="settings-group">
        {releasable.map((proof) => (
          <OldCopyRow key={proof.transactionId} proof={proof} />
        ))}
      </div>
    </section>
  )
}

export function StoragePage() {
  const { assistant, bridge } = useApp()
  const { canvas } = useStore(assistant.conversation)
  const { busy: isMoving, run } = useWork('')
  const { value: overview, error, reload } = useLoaded(readStorage, '存储信息读取失败，请重新打开设置。')
  // Progress events are left out: `MoveProgress` follows them itself, and a reload would run the
  // verification again at each of them. Without a dependency list the subscription is renewed
  // after every render and so calls the current `reload`.
  useEffect(() => bridge.onStorageChanged(({ reason }) => reason !== 'migration-progress' && reload()))

  // A failed load comes before a failed verification, and only one of them is shown.
  const problem = error ?? overview?.verificationError
  // Only the first move is followed, as in `MoveProgress`.
  const [move] = overview?.moves ?? []
  return (
    <div className="settings-page storage-page">
      {problem && <Notice tone="failure">{problem}</Notice>}
      {!overview && !error && <Waiting>正在核验存储位置…</Waiting>}
      {canvas?.migrationRequired && (
        <Notice
          tone="warning"
          actions={
            <Button size="small" busy={isMoving} onClick={() => run(assistant.moveOldRecords)}>
              迁移
            </Button>
          }
        >
          当前画布的旧对话还在以前的位置，迁移后就能继续使用。
        </Notice>
      )}
      {move && <MoveProgress initial={move} waitingText="正在准备…" />}
      {overview && (
        <>
          <Location kind="personal" overview={overview} onChanged={reload}>
            {overview.retainedCopies.map((path) => (
              <ListRow key={path} title="重启前的备用副本（不再需要时可自行删除）" description={path} />
            ))}
          </Location>
          <Location kind="cache" overview={overview} onChanged={reload}>
            <ClearCacheRow onCleared={reload} />
          </Location>
          <OldConversations proofs={overview.proofs} />
        </>
      )}
    </div>
  )
}

/**
 * One section for either place; `kind` picks its part of the overview and its texts, and
 * `children` adds the rows that only one kind has. The button for changing the place is disabled
 * as soon as the overview lists any move, whichever kind that move belongs to.
 */
function Location({
  kind,
  overview,
  onChanged,
  children,
}: {
  readonly kind: LocationKind
  readonly overview: StorageOverview
  readonly onChanged: () => void
  readonly children: ReactNode
}) {
  const { bridge } = useApp()
  const { busy, error, run } = useWork('这个位置暂时不能使用，请选择另一个文件夹。')
  // Holding a selection is what keeps `MoveDialog` open.
  const [selection, setSelection] = useState<SelectedLocation>()
  const location = overview[kind]
  const lastMove = lastMoveOf(overview, kind)

  async function choose() {
    const answer = await bridge.selectStorageLocation({ kind })
    // A cancelled folder choice changes nothing here; any other answer has to pass `succeeded`
    // before the dialog opens.
    if (answer.status !== 'cancelled') setSelection(succeeded(answer))
  }

  // The overview is loaded again however the dialog ended, because nothing tells this function
  // whether a move took place.
  function closeDialog() {
    setSelection(undefined)
    onChanged()
  }

  // The warning about a failed check and the row for releasing the old copy exclude each other,
  // since `isReleasable` accepts neither of the two states that bring up the warning.
  return (
    <section aria-label={TITLES[kind]}>
      <h4>{TITLES[kind]}</h4>
      <div className="settings-group">
        <ListRow
          title={sizeText(location)}
          description={location.chosen ? location.path : '第一次新建画布时会询问，也可以现在选择。'}
        >
          {location.chosen && location.size.available && (
            <Button
              variant="quiet"
              onClick={() => run(async () => succeeded(await bridge.showStorageLocation({ kind })))}
            >
              打开位置
            </Button>
          )}
          <Button busy={busy} disabled={overview.moves.length > 0} onClick={() => run(choose)}>
            {location.chosen ? '更改位置' : '选择位置'}
          </Button>
        </ListRow>
        {error && <Notice tone="failure">{error}</Notice>}
        {location.restartPending && (
          <Notice tone="warning" actions={<RestartButton size="small" />}>
            {PENDING_TEXTS[kind]}
            <small>{location.pendingPath}</small>
          </Notice>
        )}
        {(lastMove?.state === 'awaiting-restart' || lastMove?.state === 'recovery-required') && (
          <Notice tone="warning">
            这个位置没有通过迁移后的核验，程序不会释放旧副本。
            <small>{lastMove.sourcePath}</small>
          </Notice>
        )}
        {lastMove && isReleasable(lastMove) && <OldCopyRow proof={lastMove} />}
        {children}
      </div>
      {selection && <MoveDialog kind={kind} selection={selection} onClose={closeDialog} />}
    </section>
  )
}

/**
 * It has a work hook of its own, so its busy state and error stay apart from those of changing the
 * place.
 */
function ClearCacheRow({ onCleared }: { readonly onCleared: () => void }) {
  const { bridge, toasts } = useApp()
  const { busy, error, run } = useWork('缓存没有清理完成，请重试。')

  async function clear() {
    // `finally` reloads the overview after success and failure alike, as a clearing that failed
    // may already have removed a part. It hangs on the bridge's promise and so runs before
    // `succeeded` judges the answer.
    const { releasedBytes } = succeeded(await bridge.clearCache().finally(onCleared))
    toasts.show({ tone: 'success', text: `缓存已清理，释放了 ${formatFileSize(releasedBytes)}。` })
  }

  return (
    <>
      <ListRow title="清理缓存" description="缩略图和临时文件会在需要时重新生成，画布和素材不受影响。">
        <Button busy={busy} aria-label="清理缓存" onClick={() => run(clear)}>
          清理
        </Button>
      </ListRow>
      {error && <Notice tone="failure">{error}</Notice>}
    </>
  )
}
