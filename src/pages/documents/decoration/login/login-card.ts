/*
 * Dresses the login form as a card and tilts it under the pointer. enhanceLoginPanel adds the
 * layers and the heading, records an undo step in one disposal store and, unless reduced motion is
 * asked for, passes that store to tiltWithPointer. There the mouse listeners set target angles,
 * and a frame callback eases the current angles towards them and writes them as CSS properties.
 */
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { listen, oncePerFrame, reducedMotionQuery } from '../drawing/animation.ts'
import { HIDDEN, html } from '../drawing/elements.ts'

const TILT_PROPERTIES = ['--tle-card-rotate-x', '--tle-card-rotate-y']

const block = (className: string, ...children: Node[]) => html('div', { class: className }, ...children)

function createBorderLayers(): HTMLElement {
  const beams = ['top', 'right', 'bottom', 'left'].map((side) => block(`tle-auth-edge-beam tle-auth-edge-beam-${side}`))
  const corners = ['top-left', 'top-right', 'bottom-right', 'bottom-left'].map((corner) =>
    block(`tle-auth-corner-glow tle-auth-corner-${corner}`),
  )
  return html(
    'div',
    { class: 'tle-auth-border-fx', ...HIDDEN },
    block('tle-auth-bottom-aura'),
    block('tle-auth-card-glow'),
    block('tle-auth-edge-track', ...beams, ...corners),
    block('tle-auth-hover-border'),
  )
}

function tiltWithPointer(panel: HTMLElement, owned: DisposalStore): void {
  let angles = [0, 0]
  let targets = [0, 0]

  const frame = oncePerFrame(owned, () => {
    const follows = panel.classList.contains('tle-auth-card-hovered') ? 0.24 : 0.16
    // A frame closes 24 % of the gap under the pointer, 16 % otherwise: from 0 towards 10 the
    // hovered card goes to 2.4, then 4.22.
    angles = angles.map((angle, axis) => angle + (targets[axis]! - angle) * follows)
    // Easing alone would not quite arrive, so within 0.01 degrees on both axes the angles take the
    // targets and no further frame is asked for.
    if (angles.every((angle, axis) => Math.abs(targets[axis]! - angle) < 0.01)) angles = targets
    else frame.request()
    for (const [axis, property] of TILT_PROPERTIES.entries())
      panel.style.setProperty(property, `${angles[axis]!.toFixed(3)}deg`)
  })

  function aim(hovered: boolean, offsets: readonly number[]): void {
    // One degree for 30 px, up to 10: a pointer 150 px above the centre gives 5 on the x axis.
    targets = offsets.map((offset) => clamp(offset / 30, -10, 10))
    panel.classList.toggle('tle-auth-card-hovered', hovered)
    frame.request()
  }

  listen(owned, panel, 'mousemove', ({ clientX, clientY }) => {
    const { left, top, width, height } = panel.getBoundingClientRect()
    aim(true, [top + height / 2 - clientY, clientX - left - width / 2])
  })
  listen(owned, panel, 'mouseleave', () => aim(false, [0, 0]))
}

/** Gives the login card its heading, its border lights and its tilt. */
export function enhanceLoginPanel(loginShell: HTMLElement): { readonly destroy: () => void } {
  const owned = createDisposalStore()
  const panel = loginShell.querySelector('.login-panel')
  if (!(panel instanceof HTMLFormElement)) return { destroy: owned.dispose }

  // Read before it is overwritten; null means that cleanup must remove the attribute, not set it.
  const labelledBy = panel.getAttribute('aria-labelledby')
  const added = [
    createBorderLayers(),
    html(
      'header',
      { class: 'tle-auth-header' },
      block('tle-auth-copy', html('h1', { id: 'tle-auth-title' }, '你好！创作者！')),
    ),
  ]
  panel.prepend(...added)
  panel.classList.add('tle-auth-card')
  panel.setAttribute('aria-labelledby', 'tle-auth-title')
  owned.add(() => {
    for (const element of added) element.remove()
    for (const property of TILT_PROPERTIES) panel.style.removeProperty(property)
    panel.classList.remove('tle-auth-card', 'tle-auth-card-hovered')
    if (labelledBy === null) panel.removeAttribute('aria-labelledby')
    else panel.setAttribute('aria-labelledby', labelledBy)
  })
  // The preference is read once, so a later change neither starts nor stops the tilt.
  if (!reducedMotionQuery().matches) tiltWithPointer(panel, owned)
  return { destroy: owned.dispose }
}
