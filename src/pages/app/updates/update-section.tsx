import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Notice } from '#pages/ui/notice.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { describeUpdate } from './description.ts'
import { UpdateActions } from './update-actions.tsx'
import './updates.css'

/** In the settings: the whole of an update, with all that the new version brings. */
export function UpdateSection() {
  const { updates } = useApp()
  const state = useStore(updates)
  const { stage, version, tone, title, detail, fraction, isAtWork } = describeUpdate(state)
  if (state.check === 'failed' && !isAtWork) return <Notice tone="failure">{state.checkError}</Notice>
  if (stage === 'none') return state.check === 'up-to-date' ? <Notice tone="success">已经是最新版本。</Notice> : null

  const { offer } = state
  const brings = offer?.version === version && stage !== 'committed' ? offer : null
  const size = stage === 'offered' && brings?.sizeBytes ? `${formatFileSize(brings.sizeBytes)}。` : ''
  return (
    <section className="update-section settings-group" aria-label="更新" data-tone={tone}>
      <div>
        <div role="status">
          <strong>{title}</strong>
          <p>{size + detail}</p>
        </div>
        <UpdateActions />
      </div>
      {(isAtWork || stage === 'paused') && <ProgressBar label={title} fraction={fraction} />}
      {brings?.notes && (
        <div className="update-notes" tabIndex={0} aria-label={`${version} 的更新内容`}>
          {brings.notes}
        </div>
      )}
    </section>
  )
}
