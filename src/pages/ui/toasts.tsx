import { X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createStore, type ReadableStore } from '../../shared/store.ts'
import { Button, IconButton } from './button.tsx'
import { IGNORE_CANVAS_GESTURE } from './class-names.ts'
import { Notice, type Tone } from './notice.tsx'
import { useStore } from './use-store.ts'
import './toasts.css'

export interface Toast {
  readonly text: string
  readonly tone?: Tone
  readonly action?: { readonly label: string; readonly run: () => void }
}

export interface Toasts extends ReadableStore<readonly Toast[]> {
  /** The same sentence again replaces the earlier one. */
  readonly show: (toast: Toast) => void
  readonly dismiss: (toast: Toast) => void
}

const MOST_AT_ONCE = 3
const SHOWN_MS = 4000
const SHOWN_MS_WHEN_IMPORTANT = 9000

export function createToasts(): Toasts {
  const { getSnapshot, subscribe, set } = createStore<readonly Toast[]>([])
  return Object.freeze<Toasts>({
    getSnapshot,
    subscribe,
    show: (toast) => set([...getSnapshot().filter(({ text }) => text !== toast.text), toast].slice(-MOST_AT_ONCE)),
    dismiss: (toast) => set(getSnapshot().filter((shown) => shown !== toast)),
  })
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
    if (held) return undefined
    const timer = setTimeout(
      () => dismiss(toast),
      toast.tone === 'failure' || toast.action ? SHOWN_MS_WHEN_IMPORTANT : SHOWN_MS,
    )
    return () => clearTimeout(timer)
  }, [held, toast, dismiss])

  function runAction() {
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
      <Notice tone={toast.tone} actions={actions}>
        {toast.text}
      </Notice>
    </div>
  )
}
