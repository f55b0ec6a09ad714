import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'

/** A press that was meant for what stood here a moment ago spends nothing. */
const UNREADY_MS = 600

export function useNow(until: number | undefined): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (until === undefined) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [until])
  return now
}

export function describeRemaining(milliseconds: number): string {
  const seconds = Math.ceil(milliseconds / 1000)
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')} 后失效`
}

interface DecisionCardProps {
  readonly title: string
  readonly aside?: ReactNode
  readonly children: ReactNode
  readonly actions: ReactNode
}

/** A question that holds a task up. It takes no focus by itself; Tab leads to it from the field below. */
export function DecisionCard({ title, aside, children, actions }: DecisionCardProps) {
  return (
    <section className="chat-card" aria-label={title}>
      <header>
        <h3>{title}</h3>
        {aside && <small>{aside}</small>}
      </header>
      <div className="chat-card-body" tabIndex={-1}>
        {children}
      </div>
      <footer>{actions}</footer>
    </section>
  )
}

interface DecisionButtonProps {
  readonly label: string
  readonly variant?: 'primary' | 'secondary' | 'quiet'
  readonly disabled?: boolean
  /** It may cost points or replace something: it takes a deliberate press only, not one in the first moment. */
  readonly isGrave?: boolean
  readonly decide: () => Promise<unknown>
}

/** A key that is still held from elsewhere decides nothing. */
export function DecisionButton({
  label,
  variant = 'secondary',
  disabled,
  isGrave = false,
  decide,
}: DecisionButtonProps) {
  const shownAt = useRef(0)
  const [busy, setBusy] = useState(false)
  useEffect(() => void (shownAt.current = performance.now()), [])

  function press(): void {
    if (isGrave && performance.now() - shownAt.current < UNREADY_MS) return
    setBusy(true)
    void decide().finally(() => setBusy(false))
  }
  const refuseHeldKey = (event: KeyboardEvent) => event.repeat && event.preventDefault()
  return (
    <Button
      className={isGrave ? 'chat-grave' : undefined}
      variant={variant}
      busy={busy}
      disabled={disabled}
      onClick={press}
      onKeyDown={refuseHeldKey}
    >
      {label}
    </Button>
  )
}
