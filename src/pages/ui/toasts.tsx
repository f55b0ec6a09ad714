/*
 * Keeps a short list of messages in a store and draws it as a stack. Callers change the list
 * through what `createToasts` returns, `ToastStack` follows it with `useStore`, and each shown
 * toast runs its own timer that ends in `dismiss`. Showing compares texts, which keeps them unique
 * in the list and fit to be React keys, while dismissing compares objects.
 */
import { X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { Button, IconButton } from './button.tsx'
import { IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { Notice, type Tone } from './notice.tsx'
import { useStore } from './use-store.ts'
import './toasts.css'

export interface Toast {
  readonly text: string
  readonly tone?: Tone
  readonly action?: { readonly label: string; readonly run: () => void }
  /** It stays until its work has ended. */
  readonly waiting?: boolean
}

export interface Toasts extends ReadableStore<readonly Toast[]> {
  /** The same sentence again replaces the earlier one. */
  readonly show: (toast: Toast) => void
  readonly dismiss: (toast: Toast) => void
  /** Says what is going on for as long as work lasts beyond 300 ms. */
  readonly during: <Result>(text: string, work: Promise<Result>) => Promise<Result>
}

const UNANNOUNCED_WAIT_MS = 300
const MOST_AT_ONCE = 3
const SHOWN_MS = 4000
const SHOWN_MS_WHEN_IMPORTANT = 9000

export function createToasts(): Toasts {
  const { getSnapshot, subscribe, set } = createStore<readonly Toast[]>([])
  // A repeated sentence is taken out first and comes back at the end as the newest. With three on
  // show, a fourth text pushes out the oldest.
  const show = (toast: Toast) =>
    set([...getSnapshot().filter(({ text }) => text !== toast.text), toast].slice(-MOST_AT_ONCE))
  // Comparing objects lets a late dismissal of a replaced toast leave its successor with the same
  // text alone.
  const dismiss = (toast: Toast) => set(getSnapshot().filter((shown) => shown !== toast))

  function during<Result>(text: string, work: Promise<Result>): Promise<Result> {
    const toast = { text, waiting: true }
    const timer = setTimeout(() => show(toast), UNANNOUNCED_WAIT_MS)
    // `finally` passes the result or the rejection on to the caller. Work that ends after 200 ms
    // clears the timer before anything was shown, and `dismiss` then finds nothing to remove.
    return work.finally(() => {
      clearTimeout(timer)
      dismiss(toast)
    })
  }

  return Object.freeze({ getSnapshot, subscribe, show, dismiss, during })
}

export function ToastStack({ toasts }: { readonly toasts: Toasts }) {
  return (
    <div className="ui-toasts" aria-live="polite" {...IGNORE_CANVAS_GESTURE}>
      {useStore(toasts).map((toast) => (
        <ShownToast key={toast.text} toast={toast} dismiss={toasts.dismiss} />
      ))}
    </div>
  )
}

function ShownToast({ toast, dismiss }: { readonly toast: Toast; readonly dismiss: Toasts['dismiss'] }) {
  const [held, setHeld] = useState(false)

  useEffect(() => {
    // Leaving with the pointer starts the full time again, not the rest of it. A waiting toast
    // gets no timer here.
    if (held || toast.waiting) return undefined
    const isImportant = toast.tone === 'failure' || toast.tone === 'warning' || toast.action
    const timer = setTimeout(() => dismiss(toast), isImportant ? SHOWN_MS_WHEN_IMPORTANT : SHOWN_MS)
    return () => clearTimeout(timer)
  }, [held, toast, dismiss])

  function runAction() {
    // Goes first so that the toast is gone even if `run` throws.
    dismiss(toast)
    toast.action?.run()
  }

  const actions = (
    <>
      {toast.action && (
        <Button size="small" onClick={runAction}>
          {toast.action.label}
        </Button>
      )}
      <IconButton icon={X} label="关闭提示" size="small" onClick={() => dismiss(toast)} />
    </>
  )
  return (
    <div className="ui-toast" onPointerEnter={() => setHeld(true)} onPointerLeave={() => setHeld(false)}>
      <Notice tone={toast.tone} waiting={toast.waiting} actions={actions}>
        {toast.text}
      </Notice>
    </div>
  )
}
