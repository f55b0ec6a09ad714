/*
 * Shows the app's name, version and release notes, offers a check for updates, and exports the two
 * co-creation resources. App info is loaded through the bridge, while the state of an update comes
 * from the shared `updates` store. Each export row keeps its own folder, progress and errors, so
 * one row's failure leaves the other alone.
 */
import { useState } from 'react'
import type { CoCreationResourceId } from '#shared/bridge/user-files.ts'
import { Button } from '#pages/ui/button.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'
import { BrandGhost } from '../login/brand-ghost.tsx'
import { succeeded } from '../state/succeeded.ts'
import { useLoaded } from '../state/use-loaded.ts'
import { useWork } from '../state/use-work.ts'
import { describeUpdate } from '../updates/description.ts'
import { UpdateSection } from '../updates/update-section.tsx'

/**
 * Stands outside the component, so `useLoaded` gets the same function at every render.
 */
const readAppInfo = ({ bridge }: App) => bridge.getAppInfo()

/**
 * Until the info has arrived, name and version stay blank and the notes are left out. The check
 * button is busy during a check and gives way altogether while an update is at work.
 */
export function AboutPage() {
  const { updates } = useApp()
  const state = useStore(updates)
  const { value: info, error } = useLoaded(readAppInfo, '版本信息读取失败，请重新打开设置。')
  return (
    <div className="settings-page">
      <div className="settings-summary">
        <BrandGhost />
        <div>
          <strong>{info?.appName}</strong>
          <span>{info && `版本 ${info.version}`}</span>
        </div>
        {!describeUpdate(state).isAtWork && (
          <Button busy={state.check === 'running'} onClick={() => void updates.look('by-user')}>
            检查更新
          </Button>
        )}
      </div>
      {error && <Notice tone="failure">{error}</Notice>}
      <UpdateSection />
      {info?.releaseNotes && (
        <>
          <h4>{`${info.version} 的更新内容`}</h4>
          <p className="settings-notes">{info.releaseNotes}</p>
        </>
      )}
      <h4>共创</h4>
      <div className="settings-group">
        <CoCreationRow resourceId="guide" title="共创说明包" description="如何与他人一起用 Tessary 完成一部作品。" />
        <CoCreationRow
          resourceId="delivery-template"
          title="交付包模板"
          description="整理剧本、分镜和成片的文件夹模板。"
        />
      </div>
    </div>
  )
}

/**
 * Copies one resource and then offers to open where it went. Exporting and opening are separate
 * pieces of work, so each has its own sentence for a failure.
 */
function CoCreationRow({
  resourceId,
  title,
  description,
}: {
  readonly resourceId: CoCreationResourceId
  readonly title: string
  readonly description: string
}) {
  const { bridge } = useApp()
  // Path of the last export that succeeded. A failed repeat leaves it in place, but its notice is
  // hidden as long as the export error stands.
  const [folder, setFolder] = useState('')
  const exporting = useWork('导出没有完成，请重试。')
  const opening = useWork('文件无法打开。')
  // One notice serves both; the export error goes first.
  const error = exporting.error || opening.error

  const copyToDocuments = async () => setFolder(succeeded(await bridge.exportCoCreation({ resourceId })).path)
  // Needs a path, which holds because its button exists only inside the notice that `folder`
  // brings up.
  const openFolder = async () => succeeded(await bridge.openPath(folder))

  return (
    <>
      <ListRow title={title} description={description}>
        <Button busy={exporting.busy} aria-label={`导出${title}`} onClick={() => exporting.run(copyToDocuments)}>
          导出
        </Button>
      </ListRow>
      {folder && !exporting.error && (
        <Notice
          tone="success"
          actions={
            <Button size="small" onClick={() => opening.run(openFolder)}>
              打开文件夹
            </Button>
          }
        >
          {`“${title}”已保存到文档文件夹。`}
        </Notice>
      )}
      {error && <Notice tone="failure">{error}</Notice>}
    </>
  )
}
