/*
 * Puts a ghost into the assistant's tray button and keeps its label, data attributes and mood in
 * step with the button's classes. A mutation observer calls applyState on class changes, and
 * pointer moves write tilt and shift as CSS properties. destroy ends the listeners, the observer
 * and the ghost together.
 */
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { listen, reducedMotionQuery } from '../drawing/animation.ts'
import type { GhostMood } from '../login/liquid-ghost.ts'

const LABELS: Record<GhostMood, string> = {
  message: 'Tessary助手有新回复，点击查看',
  thinking: 'Tessary助手正在思考，点击展开',
  idle: '展开Tessary助手',
}

/**
 * The attention class wins when both are present.
 */
const assistantGhostState = ({ classList }: HTMLElement): GhostMood =>
  classList.contains('attention') ? 'message' : classList.contains('replying') ? 'thinking' : 'idle'

/** Gives the assistant's tray button its ghost, whose mood follows the button's classes. */
export function decorateAssistantTray(tray: HTMLElement) {
  const owned = createDisposalStore()
  // The factory may be absent; then the tray still gets its class and mounted mark, but no mood or
  // label.
  const ghost = window.__tessaryLiquidGhostFactory?.mount(tray, {
    className: 'tle-assistant-shader-ghost',
    decorative: true,
  })

  function applyState(): void {
    // Writing the class also when it is there would wake the observer again, without end.
    if (!tray.classList.contains('tle-assistant-ghost-tray')) tray.classList.add('tle-assistant-ghost-tray')
    tray.dataset['tleGhostMounted'] = 'true'
    if (!ghost) return
    const mood = assistantGhostState(tray)
    Object.assign(tray.dataset, { tleAssistantState: mood, tooltip: LABELS[mood] })
    tray.setAttribute('aria-label', LABELS[mood])
    ghost.element.dataset['tleMood'] = mood
    ghost.setMood(mood)
  }

  function tilt(degrees: string, shiftX: string, shiftY: string): void {
    tray.style.setProperty('--tle-assistant-tilt', `${degrees}deg`)
    tray.style.setProperty('--tle-assistant-shift-x', `${shiftX}px`)
    tray.style.setProperty('--tle-assistant-shift-y', `${shiftY}px`)
  }

  listen(owned, tray, 'pointermove', ({ clientX, clientY }) => {
    const { left, top, width, height } = tray.getBoundingClientRect()
    // A tray that is not laid out measures 0 and would divide by zero below.
    if (!width || !height || reducedMotionQuery().matches) return
    // −1 at the left or top edge, 0 in the middle, 1 at the other; the right edge thus tilts by
    // 4.2 degrees and shifts by 1.8 px.
    const [x, y] = [clamp((2 * (clientX - left)) / width - 1, -1, 1), clamp((2 * (clientY - top)) / height - 1, -1, 1)]
    tilt((x * 4.2).toFixed(2), (x * 1.8).toFixed(2), (y * 1.15).toFixed(2))
  })
  for (const type of ['pointerleave', 'blur'] as const) listen(owned, tray, type, () => tilt('0', '0', '0'))
  const classes = new MutationObserver(applyState)
  classes.observe(tray, { attributeFilter: ['class'] })
  owned.add(() => {
    classes.disconnect()
    ghost?.destroy()
  })
  // The observer reports later changes, so the present state is applied by hand.
  applyState()
  return { element: ghost?.element, destroy: owned.dispose }
}
