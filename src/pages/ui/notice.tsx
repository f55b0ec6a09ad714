import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Spinner } from './progress.tsx'
import './notice.css'

const TONE_ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, failure: CircleAlert }

export type Tone = keyof typeof TONE_ICONS

/** A sentence in its place, with what can be done about it. */
export function Notice({
  tone = 'info',
  waiting = false,
  actions,
  children,
}: {
  readonly tone?: Tone
  readonly waiting?: boolean
  readonly actions?: ReactNode
  readonly children: ReactNode
}) {
  const Icon = TONE_ICONS[tone]
  return (
    <div className="ui-notice" data-tone={tone} role={tone === 'failure' ? 'alert' : 'status'}>
      {waiting ? <Spinner /> : <Icon aria-hidden />}
      <p>{children}</p>
      {actions}
    </div>
  )
}

export function EmptyState({
  icon: Icon,
  title,
  hint,
  children,
}: {
  readonly icon: LucideIcon
  readonly title: string
  readonly hint?: string
  readonly children?: ReactNode
}) {
  return (
    <div className="ui-empty">
      <Icon aria-hidden />
      <strong>{title}</strong>
      {hint && <p>{hint}</p>}
      {children}
    </div>
  )
}

/** One line of a list or a settings page: what it is on the left, its controls on the right. */
export function ListRow({
  title,
  description,
  children,
}: {
  readonly title: ReactNode
  readonly description?: ReactNode
  readonly children?: ReactNode
}) {
  return (
    <div className="ui-list-row">
      <div>
        <strong>{title}</strong>
        {description && <p>{description}</p>}
      </div>
      {children}
    </div>
  )
}
