/*
 * Shows an update around the sidebar in three forms drawn from the same description: a card for
 * what waits on the user, a bar while work goes on, and a mark of one line. The card hides while
 * the work runs and the bar shows only then, so the two do not appear together. Cancelling,
 * installing and dismissing go to the shared updates object, and the way to the details leads to
 * the "about" settings.
 */
import { CircleAlert, CircleCheck, Download, TriangleAlert, X } from 'lucide-react'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { describeUpdate } from './description.ts'
import { UpdateActions } from './update-actions.tsx'
import './updates.css'

/**
 * Has an entry for each tone that a description uses; the card looks its icon up here.
 */
const ICONS = { info: Download, success: CircleCheck, warning: TriangleAlert, failure: CircleAlert }

/** Above the sidebar's footer: what there is to decide or to know. Work that goes on has its bar in the footer. */
export function UpdateCard() {
  const { updates, openSettings } = useApp()
  const state = useStore(updates)
  const { stage, version, tone, title, detail, isAtWork } = describeUpdate(state)
  // Only the offer of the quiet version is held back: with 2.1 quiet, an offer of 2.2 still shows,
  // and so does a failure while installing 2.1.
  if (stage === 'none' || isAtWork || (stage === 'offered' && version === state.quietVersion)) return null

  // The notes take the place of the detail only for an offer; at other stages the detail is shown
  // and repeated as the tooltip.
  const notes = stage === 'offered' ? state.offer?.notes : ''
  const Icon = ICONS[tone]
  return (
    <section className="update-card" data-tone={tone} role={tone === 'failure' ? 'alert' : 'status'}>
      <header>
        <Icon aria-hidden />
        <strong>{title}</strong>
        {stage !== 'paused' && (
          <IconButton
            icon={X}
            size="small"
            label={stage === 'offered' ? '稍后再说' : '知道了'}
            onClick={updates.dismiss}
          />
        )}
      </header>
      <p title={notes ? undefined : detail}>{notes || detail}</p>
      <footer>
        {(notes || stage === 'committed') && (
          <Button size="small" variant="quiet" onClick={() => openSettings('about')}>
            更新内容
          </Button>
        )}
        <UpdateActions size="small" />
      </footer>
    </section>
  )
}

/** The small bar over the account in the sidebar's footer. */
export function UpdateBar() {
  const { updates, openSettings } = useApp()
  const state = useStore(updates)
  // The fraction is undefined while a package is checked or installed, and the percentage is then
  // left out. It is rounded down, so 0.999 reads 99% and not 100%.
  const { stage, title, fraction, isAtWork } = describeUpdate(state)
  if (!isAtWork) return null
  return (
    <div className="update-bar">
      <button type="button" title="查看更新进度" onClick={() => openSettings('about')}>
        <span className="ui-ellipsis">{title}</span>
        {fraction !== undefined && <small>{`${Math.floor(fraction * 100)}%`}</small>}
      </button>
      {stage === 'downloading' && (
        <IconButton
          icon={X}
          size="small"
          label="取消下载"
          busy={state.isCancelling}
          onClick={() => void updates.cancel()}
        />
      )}
      <ProgressBar label={title} fraction={fraction} />
    </div>
  )
}

/** Stands in for both while the sidebar is folded away. */
export function UpdateMark() {
  const { updates, openSettings } = useApp()
  const state = useStore(updates)
  const { stage, version, title, fraction } = describeUpdate(state)
  // Unlike the card, the mark does not leave out work in progress, since it takes the bar's place
  // as well.
  if (stage === 'none' || (stage === 'offered' && version === state.quietVersion)) return null
  return (
    <Button variant="quiet" size="small" className="update-mark" onClick={() => openSettings('about')}>
      {title}
      {fraction !== undefined && ` ${Math.floor(fraction * 100)}%`}
    </Button>
  )
}
