/*
 * Draws the button that starts, cancels or repeats a generation. The state picks icon, caption and
 * accessible name from one table, while `busy` lays a spinner over whatever state is current. What
 * a click means is left to the caller; the button just filters out clicks and keys that must not
 * count.
 */
import { LoaderCircle, RefreshCw, RotateCcw, Sparkles, Square } from 'lucide-react'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { classNames } from '#pages/ui/class-names.ts'
import './controls.css'

/**
 * Captions are the short visible words; labels also name the kind of media and serve as accessible
 * name and tooltip.
 */
const STATES = {
  idle: { Icon: Sparkles, caption: '生成', label: (word: string) => `生成${word}` },
  preparing: { Icon: Square, caption: '取消', label: (word: string) => `取消${word}生成准备` },
  running: { Icon: LoaderCircle, caption: '生成中', label: (word: string) => `${word}生成中` },
  retry: { Icon: RotateCcw, caption: '重试', label: (word: string) => `重试生成${word}` },
  regenerate: { Icon: RefreshCw, caption: '重新生成', label: (word: string) => `重新生成${word}` },
}

export type ActionState = keyof typeof STATES

export interface ProductionActionButtonProps {
  readonly kind: MediaKind
  readonly state: ActionState
  /**
   * Blocks the button like the running state, but keeps the caption and class of the current
   * state.
   */
  readonly busy?: boolean
  readonly disabled?: boolean
  readonly label?: string
  /** The word on the button, where it is not the state's own. */
  readonly caption?: string
  readonly onInvoke: () => void
}

export function ProductionActionButton(props: ProductionActionButtonProps) {
  const { kind, state, busy = false, disabled = false } = props
  const isWorking = busy || state === 'running'
  // A blank label counts as none and falls back to the state's own, whereas an empty caption is
  // kept because it is tested with `??`.
  const label = props.label?.trim() || STATES[state].label(CONTENT_KIND_LABELS[kind])
  const Icon = isWorking ? LoaderCircle : STATES[state].Icon
  const iconClass = isWorking
    ? 'canvas-v3-production-action-spinner'
    : state === 'idle' && 'canvas-v3-production-generate-icon'
  // A click made from the keyboard has detail 0 and passes the test below, so Space still works;
  // the second and later clicks of a quick series have 2 or more and are dropped.
  return (
    <button
      type="button"
      className={classNames('canvas-v3-production-action-button', `is-${state}`, busy && 'is-quoting')}
      data-state={state}
      aria-label={label}
      title={label}
      disabled={disabled || isWorking}
      aria-disabled={disabled || isWorking || undefined}
      aria-busy={isWorking || undefined}
      // The first click of a double click has begun what the second would cancel, or asked what it would confirm unread.
      onClick={({ detail }) => detail < 2 && props.onInvoke()}
      // A stray Enter must never spend points.
      onKeyDown={(event) => {
        if (event.key !== 'Enter') return
        // Cancelling the keydown keeps the browser from turning Enter into a click, and stopping
        // it keeps handlers further up from acting on it.
        event.preventDefault()
        event.stopPropagation()
      }}
    >
      <Icon aria-hidden className={iconClass || undefined} />
      {props.caption ?? STATES[state].caption}
    </button>
  )
}
