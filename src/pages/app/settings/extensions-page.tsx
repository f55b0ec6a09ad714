/*
 * Lists the installed extensions and lets the user install one, switch it on or off, or go back to
 * its previous version. The page and its rows keep no state of their own: they draw what the list
 * from `extensionListOf` reports through `useStore`. A row builds a request, `send` hands it to
 * the list, and the result comes back as new rows or as an error.
 */
import { History, PackagePlus } from 'lucide-react'
import { useEffect } from 'react'
import type { ExtensionListRequest, ExtensionRow } from '#shared/bridge/extensions.ts'
import { extensionListOf } from '#pages/canvas/features/image-editor/image-editing.ts'
import { Button } from '#pages/ui/button.tsx'
import { Switch } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useApp } from '../app-context.ts'

/** What is installed here is at once among the picture tools of the canvas. */
export function ExtensionsPage() {
  const list = extensionListOf(useApp().bridge)
  const { rows, loaded, busy, error } = useStore(list)
  // Runs after the first render, so the waiting line shows until the list reports that it is
  // loaded.
  useEffect(() => list.ensureLoaded(), [list])
  // The promise is dropped because progress and errors are read from the list's state, not from
  // the call.
  const send = (request: ExtensionListRequest) => void list.loadExtensionList(request)
  // Offered with an error only while there are no rows; beside a filled list the error stands
  // alone.
  const again = (
    <Button size="small" onClick={() => send({ action: 'list' })}>
      重新读取
    </Button>
  )
  // The install button shows `busy` only once the list is loaded, since the waiting line already
  // tells of the first reading.
  return (
    <div className="settings-page">
      {error && (
        <Notice tone="failure" actions={rows.length === 0 && again}>
          {userSentence(error, '扩展管理操作没有完成。')}
        </Notice>
      )}
      <div className="settings-group">
        <ListRow title="安装或更新扩展" description="选择扩展包文件（.kelpex）。只接受受信任的官方发布。">
          <Button icon={PackagePlus} busy={busy && loaded} onClick={() => send({ action: 'install' })}>
            选择文件
          </Button>
        </ListRow>
      </div>
      <h4>已安装</h4>
      {!loaded && <Waiting>正在读取扩展…</Waiting>}
      {rows.length > 0 && (
        <div className="settings-group">
          {rows.map((row) => (
            <Extension key={row.id} row={row} busy={busy} onChange={send} />
          ))}
        </div>
      )}
    </div>
  )
}

interface ExtensionProps {
  readonly row: ExtensionRow
  readonly busy: boolean
  readonly onChange: (request: ExtensionListRequest) => void
}

function Extension({ row, busy, onChange }: ExtensionProps) {
  // Renamed so that it can go into the requests under the name they use.
  const { id: extensionId, title, version, description, available, builtIn, canRollback, enabled } = row
  const name = (
    <>
      {title}
      {available && <small className="settings-extension-mark">{version}</small>}
      {builtIn && <small className="settings-extension-mark">内置</small>}
    </>
  )
  // Going back depends on `canRollback` alone, while the switch also needs an extension that is
  // available and not built in. The switch shows the row's `enabled`, so it follows the list's
  // answer and not the click.
  return (
    <ListRow title={name} description={description}>
      {canRollback && (
        <Button
          variant="quiet"
          size="small"
          icon={History}
          busy={busy}
          aria-label={`${title}：恢复上一版本`}
          onClick={() => onChange({ action: 'rollback', extensionId })}
        >
          恢复上一版本
        </Button>
      )}
      {available && !builtIn && (
        <Switch
          label={`启用${title}`}
          value={enabled}
          disabled={busy}
          onChange={(value) => onChange({ action: 'set-enabled', extensionId, enabled: value })}
        />
      )}
    </ListRow>
  )
}
