/*
 * Builds the opening screen and runs the ring shader behind it. createIntro makes the elements and
 * returns them unstarted; initIntroShader then takes the shader canvas and the fallback note from
 * that result and returns a decoration the caller can switch. If the shader surface cannot be
 * made, the canvas gives way to the note and the caller gets INERT, so it needs no second path.
 */
import { createAnimation, type Decoration, INERT } from '../drawing/animation.ts'
import { HIDDEN, html, svg } from '../drawing/elements.ts'
import { createShaderSurface } from '../drawing/shader-surface.ts'

// Thin rings that grow from the centre in bursts; each colour channel runs a hundredth of a cycle behind the last.
const RINGS = `
const vec3 INK = vec3(0.016, 0.024, 0.043);
const vec3 GOLD = vec3(0.643, 0.482, 0.192);
const vec3 COBALT = vec3(0.027, 0.118, 0.388);
const vec3 KLEIN = vec3(0.0, 0.184, 0.655);
void main() {
  vec2 p = (2.0 * gl_FragCoord.xy - resolution) / min(resolution.x, resolution.y);
  vec3 glow = vec3(0.0);
  for (int i = 0; i < 5; i++) {
    vec3 radius = 5.0 * fract(0.195 * time - vec3(0.0, 0.01, 0.02) + 0.01 * float(i));
    glow += 0.002 * float(i * i) / max(abs(radius - length(p) + mod(p.x + p.y, 0.2)), 0.0007);
  }
  vec3 colour = INK + GOLD * min(glow.x, 2.4) * 0.72 + COBALT * min(glow.y, 2.2) * 0.46 + KLEIN * min(glow.z, 2.5) * 0.84
    + COBALT * min(0.333 * (glow.x + glow.y + glow.z), 1.5) * 0.10;
  gl_FragColor = vec4(1.0 - exp(-1.10 * colour), 1.0);
}`

function createEnterIcon(): SVGSVGElement {
  const stop = (offset: number, colour: string, opacity: number) =>
    svg('stop', { offset, 'stop-color': `rgb(${colour})`, 'stop-opacity': opacity })
  const gradient = svg(
    'linearGradient',
    { id: 'tle-enter-gradient', gradientUnits: 'userSpaceOnUse', x1: 6, x2: 58, y1: 0, y2: 0 },
    stop(0, '164 123 49', 0.62),
    stop(0.5, '242 234 215', 0.94),
    stop(1, '0 57 199', 0.72),
  )
  // The paths start at y 6, 19 and 32 and run from x 6 to 58, the span of the gradient, so the
  // three share one sweep of colour.
  const chevrons = ['one', 'two', 'three'].map((name, index) =>
    svg('path', {
      class: `tle-enter-chevron tle-enter-chevron-${name}`,
      d: `M6 ${6 + 13 * index}l22 11.5q4 3 8 0l22-11.5`,
      stroke: 'url(#tle-enter-gradient)',
    }),
  )
  return svg('svg', { class: 'tle-enter-icon', viewBox: '0 0 64 52', ...HIDDEN }, gradient, ...chevrons)
}

export function createIntro() {
  const shaderCanvas = html('canvas', { class: 'tle-intro-shader', ...HIDDEN })
  const particleCanvas = html('canvas', { class: 'tle-intro-particles', ...HIDDEN })
  const fallbackNote = html(
    'p',
    { class: 'tle-intro-fallback', role: 'status', hidden: '' },
    'WebGL 不可用，已切换为静态背景。',
  )
  const element = html(
    'section',
    { id: 'tle-intro', 'aria-label': 'TessaryCorvelune启动画面' },
    shaderCanvas,
    html('div', { class: 'tle-intro-aura', ...HIDDEN }),
    html('h1', { class: 'tle-intro-word' }, 'TESSARY'),
    particleCanvas,
    html('button', { class: 'tle-enter-cue', type: 'button', 'aria-label': '进入登录界面' }, createEnterIcon()),
    fallbackNote,
  )
  return { element, shaderCanvas, particleCanvas, fallbackNote }
}

function tryRings(canvas: HTMLCanvasElement) {
  try {
    return createShaderSurface(canvas, RINGS, 1.6)
  } catch (error) {
    console.warn('TESSARY intro shader unavailable:', error)
    return null
  }
}

export function initIntroShader(canvas: HTMLCanvasElement, fallbackNote: HTMLElement): Decoration {
  const surface = tryRings(canvas)
  // One of the two is shown at a time: a missing surface hides the canvas and uncovers the note.
  canvas.hidden = !surface
  fallbackNote.hidden = !canvas.hidden
  if (!surface) return INERT
  // At 0.333 s the ring with i = 4 has a first-channel radius of 5 × (0.065 + 0.04), about 0.52,
  // so the very first picture shows rings near the centre.
  let seconds = 0.333

  const resize = () => {
    surface.resize()
    surface.draw(seconds)
  }
  const animation = createAnimation({
    observed: canvas,
    resize,
    // A gap between frames counts for 0.05 s at most; uncapped, two seconds away would throw the
    // rings 0.39 of a cycle ahead.
    advance: (_, elapsedMs) => surface.draw((seconds += Math.min(elapsedMs / 1000, 0.05))),
  })
  animation.owned.add(surface.release)
  resize()
  return animation
}
