import { type RefObject, useEffect, useRef } from 'react'
import { Dialog } from '#pages/ui/dialog.tsx'
import { ProgressBar } from '#pages/ui/progress.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'

const INPUT_EVENTS = [
  'keydown',
  'keyup',
  'beforeinput',
  'paste',
  'cut',
  'dragover',
  'drop',
  'pointerdown',
  'mousedown',
  'click',
  'dblclick',
  'contextmenu',
  'wheel',
]

function refuse(event: Event): void {
  if (event.cancelable) event.preventDefault()
  event.stopImmediatePropagation()
}

/** Takes every input from the page while the application saves for the last time and ends. */
export function UpdateHold() {
  const { updates, closeSave } = useApp()
  const { isHeld, attempt } = useStore(updates)
  const isClosing = useStore(closeSave) !== null
  const lastPointer = useRef(0)
  useEffect(() => {
    const note = ({ pointerId }: PointerEvent) => void (lastPointer.current = pointerId)
    addEventListener('pointerdown', note, true)
    return () => removeEventListener('pointerdown', note, true)
  }, [])
  // A question about closing the window has to be answered.
  return isHeld && !isClosing ? <HeldPage version={attempt.toVersion ?? ''} lastPointer={lastPointer} /> : null
}

function HeldPage({ version, lastPointer }: { readonly version: string; readonly lastPointer: RefObject<number> }) {
  useEffect(() => {
    // A drag would otherwise end, and change the canvas, after it has been saved.
    dispatchEvent(new PointerEvent('pointercancel', { pointerId: lastPointer.current }))
    for (const name of INPUT_EVENTS) addEventListener(name, refuse, { capture: true, passive: false })
    return () => {
      for (const name of INPUT_EVENTS) removeEventListener(name, refuse, true)
    }
  }, [lastPointer])
  return (
    <Dialog
      title={`正在安装 ${version}`}
      description="正在保存画布。应用随后会自动关闭，安装完成后重新打开。"
      width={400}
    >
      <ProgressBar label="正在安装更新" />
    </Dialog>
  )
}
