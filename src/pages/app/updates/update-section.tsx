/*
 * Shows how the last check went and, where there is an update to tell of, its title, detail,
 * progress, buttons and notes. Whether there is one is decided by the stage of the same
 * description the sidebar uses, so both places agree.
 */
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { Notice } from '#pages/ui/notice.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { describeUpdate } from './description.ts'
import { UpdateActions } from './update-actions.tsx'
import type { UpdatesState } from './updates.ts'
import './updates.css'

/** In the settings: how the check went, and the whole of an update with all that the new version brings. */
export function UpdateSection() {
  const state = useStore(useApp().updates)
  // The notice of being up to date needs this too, so that it does not stand beside an attempt
  // that has just finished or failed.
  const isNone = describeUpdate(state).stage === 'none'
  return (
    <>
      {state.check === 'failed' && <Notice tone="failure">{state.checkError}</Notice>}
      {state.check === 'up-to-date' && isNone && <Notice tone="success">已经是最新版本。</Notice>}
      {!isNone && <FoundUpdate state={state} />}
    </>
  )
}

function FoundUpdate({ state }: { readonly state: UpdatesState }) {
  const { stage, version, tone, title, detail, fraction, isAtWork } = describeUpdate(state)
  const { offer } = state
  // An offer counts only for the version being described: while 2.0 is downloading and 2.1 is on
  // offer, the notes of 2.1 are not shown under 2.0.
  const brings = offer?.version === version && stage !== 'committed' ? offer : null
  // An unknown or zero size gives an empty text, and the detail then stands alone.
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
