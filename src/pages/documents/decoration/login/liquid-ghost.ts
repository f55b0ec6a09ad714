/*
 * Draws a ghost whose body is a shader picture clipped to an outline and whose eyes are SVG
 * ellipses that blink and lean towards the pointer. mountGhost puts the elements into the
 * container, initGhost ties them to one animation, and the mood sets how fast the shader clock
 * runs. Pointer moves are stored and wake the animation; the eyes are moved later, in its frames.
 */
import { orNull } from '#shared/kit/records.ts'
import { clamp } from '#shared/kit/values.ts'
import { GHOST_OUTLINE } from '#pages/ui/ghost-outline.ts'
import { createAnimation, type Decoration, listen } from '../drawing/animation.ts'
import { HIDDEN, html, svg } from '../drawing/elements.ts'
import { createShaderSurface } from '../drawing/shader-surface.ts'

export type GhostMood = 'idle' | 'thinking' | 'message'

export interface Ghost extends Decoration {
  readonly element: HTMLElement
  readonly setMood: (mood?: GhostMood) => void
}

export interface GhostOptions {
  readonly className?: string
  readonly decorative?: boolean
  readonly mood?: GhostMood
}

const PLAYBACK_RATES: Record<GhostMood, number> = { idle: 0.6, thinking: 2.2, message: 1.2 }
const EYES = [
  { side: 'left', x: 80 },
  { side: 'right', x: 150 },
]

const LIQUID = `
void main() {
  vec2 p = 2.6 * gl_FragCoord.xy / resolution;
  for (int i = 1; i < 5; i++) p += 0.55 / float(i) * sin(float(i) * 1.3 * p.yx + time + vec2(0.0, 1.7));
  vec3 blue = mix(vec3(0.0, 0.11, 0.42), vec3(0.16, 0.4, 0.93), 0.5 + 0.5 * sin(p.x + p.y));
  gl_FragColor = vec4(mix(blue, vec3(0.89, 0.72, 0.4), smoothstep(0.45, 1.0, sin(1.4 * p.x - p.y))), 1.0);
}`

/** The eyes close for 144 ms and open for as long, once in 3.6 seconds. */
export function eyeHeight(now: number): number {
  // At 3312 ms the formula gives 3 + 27 = 30, the open height, so the blink starts without a jump;
  // at 3456 ms it gives 3, the smallest.
  const cycle = (now % 3600) / 3600
  return cycle < 0.92 ? 30 : 3 + (27 * Math.abs(cycle - 0.96)) / 0.04
}

function createGhost() {
  const canvas = html('canvas', HIDDEN)
  const eyes = EYES.map(({ side, x }) =>
    svg('ellipse', {
      class: `tle-ghost-eye tle-ghost-eye-${side}`,
      cx: x,
      cy: 120,
      rx: 20,
      ry: 30,
      fill: 'currentColor',
    }),
  )
  const figure = svg(
    'svg',
    { class: 'tle-ghost-svg', viewBox: '0 0 231 289', width: 231, height: 289, ...HIDDEN },
    svg('clipPath', { id: 'tle-ghost-clip' }, svg('path', { d: GHOST_OUTLINE })),
    svg(
      'foreignObject',
      { width: 231, height: 289, 'clip-path': 'url(#tle-ghost-clip)' },
      html('div', { class: 'tle-ghost-surface' }, canvas),
    ),
    ...eyes,
  )
  return { canvas, eyes, figure }
}

const EYES_SETTLE_MS = 600

/** Without a GPU the style sheet's still colours show through, and the eyes live all the same. */
function initGhost({ canvas, eyes, figure }: ReturnType<typeof createGhost>) {
  const surface = orNull(() => createShaderSurface(canvas, LIQUID, 1.8))
  // NaN stands for a pointer not yet seen; the || 0 in updateEyes then turns the target into 0,
  // the centred position.
  const axes = [0, 1].map(() => ({ pointer: NaN, offset: 0, velocity: 0 }))
  let seconds = 0
  let pointerMovedAt = -Infinity
  let playbackRate = PLAYBACK_RATES.idle
  canvas.hidden = !surface

  function updateEyes(step: number, now: number): void {
    const { left, top, width, height } = figure.getBoundingClientRect()
    const centre = [left + width / 2, top + height / 2]
    const [x, y] = axes.map((axis, index) => {
      // The lean is 8 % of the distance from the figure's centre, up to 8 units: 50 px to the
      // right gives 4, and 100 px or more gives 8.
      const target = clamp((axis.pointer - centre[index]!) * 0.08, -8, 8) || 0
      // A damped spring. The velocity is renewed before the offset uses it, and with steps of at
      // most 0.05 s one pull from rest covers no more than 150 × 0.05² = 0.375 of the gap, so a
      // slow frame does not fling the eyes past the target.
      axis.velocity = (axis.velocity + (target - axis.offset) * 150 * step) * Math.exp(-15 * step)
      return (axis.offset += axis.velocity * step)
    })
    for (const [index, eye] of eyes.entries()) {
      eye.setAttribute('cx', String(EYES[index]!.x + x!))
      eye.setAttribute('cy', String(120 + y!))
      eye.setAttribute('ry', String(eyeHeight(now)))
    }
  }

  const animation = createAnimation({
    observed: canvas,
    resize() {
      surface?.resize()
      surface?.draw(seconds)
    },
    advance(now, elapsedMs) {
      const step = Math.min(elapsedMs / 1000, 0.05)
      updateEyes(step, now)
      surface?.draw((seconds += step * playbackRate))
    },
    // Time 0 lies in the open part of the blink, so this pass leaves the eyes at height 30.
    rest: () => updateEyes(1 / 60, 0),
    isFollowingPointer: () => performance.now() - pointerMovedAt < EYES_SETTLE_MS,
  })
  animation.owned.add(() => surface?.release())
  listen(animation.owned, window, 'pointermove', ({ clientX, clientY }) => {
    ;[axes[0]!.pointer, axes[1]!.pointer] = [clientX, clientY]
    pointerMovedAt = performance.now()
    animation.wake()
  })
  // A new mood alters the rate and leaves seconds as it is, so the liquid changes speed without
  // jumping.
  return { ...animation, setMood: (mood: GhostMood = 'idle') => void (playbackRate = PLAYBACK_RATES[mood]) }
}

export function mountGhost(
  container: unknown,
  { className = '', decorative = false, mood }: GhostOptions = {},
): Ghost | null {
  // Lets a caller pass the result of a failed lookup: anything but an Element gives null and adds
  // nothing.
  if (!(container instanceof Element)) return null
  const parts = createGhost()
  const element = html(
    'div',
    {
      class: `tle-ghost-wrap ${className}`.trim(),
      ...(decorative ? HIDDEN : { role: 'img', 'aria-label': '蓝金液态Tessary幽灵' }),
    },
    parts.figure,
  )
  container.append(element)
  const renderer = initGhost(parts)
  renderer.owned.add(() => element.remove())

  function setActive(active: boolean): void {
    element.classList.toggle('is-active', active)
    renderer.setActive(active)
  }

  renderer.setMood(mood)
  setActive(true)
  return { element, setActive, setMood: renderer.setMood, destroy: renderer.destroy }
}
