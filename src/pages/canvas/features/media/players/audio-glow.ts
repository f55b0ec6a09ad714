/*
 * Animates the glow lights of registered audio players by writing transforms and opacities
 * straight to their elements. Players report playing and selection through `update`; shared
 * observers report visibility and size. Such changes, apart from size, lead to `restart`, which
 * settles glows that need no easing and starts a frame loop if any glow has to move. The loop
 * eases, draws and ends by itself once all its glows are at rest. Observers start with the first
 * registration and stop with the last disposal.
 */
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { clamp } from '#shared/kit/values.ts'
import { isEndlessMotionCalm, watchEndlessMotion } from '#pages/ui/endless-motion.ts'
import {
  createGlowLightTransform,
  GLOW_LIGHT_SIZE,
  layoutAudioGlowLight,
} from '#pages/canvas/engine/painters/run/glow-lights.ts'

/**
 * On a 60 Hz display two frames take about 33.3 ms, just short of this, so a glow is drawn on each
 * third frame, about 20 times a second.
 */
const FRAME_INTERVAL_MS = 34
/**
 * Bounds the time one step may cover: after a stall of 2 seconds the glow still advances by just
 * 0.05.
 */
const LONGEST_STEP_SECONDS = 0.05
const EASING_SECONDS = { rate: 0.45, opacity: 0.18 }
const RESTING_RATE = 0.002
const EASED_PER_FRAME = 4

export interface GlowElements {
  readonly root: HTMLElement
  readonly field: HTMLElement
  readonly lights: readonly HTMLElement[]
}

export interface AudioGlow {
  readonly update: (playing: boolean, selected: boolean) => void
  readonly dispose: () => void
}

export interface AudioGlows {
  readonly registerAudioGlow: (elements: GlowElements) => AudioGlow
}

interface Glow extends GlowElements {
  width: number
  height: number
  radius: number
  visible: boolean
  playing: boolean
  selected: boolean
  clock: number
  rate: number
  opacity: number
}

const cornerRadius = (root: Element, fallback: number) =>
  Number.parseFloat(getComputedStyle(root).borderTopLeftRadius) || fallback
const canMove = (glow: Glow) => glow.visible && !document.hidden
const isAlive = (glow: Glow) => glow.playing || glow.rate > 0 || glow.opacity > 0

function draw({ field, lights, width, height, radius, clock, opacity }: Glow): void {
  // Without a size there is nothing to lay out. The size observer draws the glow again when it
  // gets one.
  if (!width || !height) return
  field.style.opacity = String(opacity)
  field.hidden = opacity === 0
  const light = createGlowLightTransform()
  for (const [index, { style }] of lights.entries()) {
    layoutAudioGlowLight(light, index, clock, width, height, radius, 0, 1)
    const corner = `${light.x - light.width / 2}px, ${light.y - light.height / 2}px`
    style.transform = `translate(${corner}) scale(${light.width / GLOW_LIGHT_SIZE}, ${light.height / GLOW_LIGHT_SIZE})`
    style.opacity = String(light.alpha)
  }
}

function jump(glow: Glow): void {
  glow.rate = glow.opacity = Number(glow.playing)
}

function ease(glow: Glow, seconds: number): void {
  // Exponential easing depends on elapsed time, not on the number of frames. Over 0.05 seconds
  // opacity covers 1 - exp(-0.05 / 0.18), about 24% of what is left, and the slower rate about
  // 11%.
  for (const value of ['rate', 'opacity'] as const)
    glow[value] += (Number(glow.playing) - glow[value]) * (1 - Math.exp(-seconds / EASING_SECONDS[value]))
  // The easing only approaches zero. Without this snap a stopped glow would count as alive long
  // after it had faded, and the loop would go on.
  if (!glow.playing && glow.rate < RESTING_RATE) jump(glow)
  glow.clock += seconds * glow.rate
}

/** One loop for the glows of all players. It runs, and observes, only while there is something to show. */
export function createAudioGlows(): AudioGlows {
  const glows = new Map<Element, Glow>()
  let watchers: ReturnType<typeof startWatching> | null = null
  let pendingFrame = 0
  let lastFrameAt: number | null = null

  const moving = () => [...glows.values()].filter((glow) => canMove(glow) && isAlive(glow))

  function startWatching() {
    const owned = createDisposalStore()
    const intersections = new IntersectionObserver((entries) => {
      // An entry may arrive for an element that is no longer registered; the assignment then lands
      // on a throwaway object.
      for (const { target, isIntersecting } of entries)
        Object.assign(glows.get(target) ?? {}, { visible: isIntersecting })
      restart()
    })
    const sizes = new ResizeObserver((entries) => {
      for (const {
        target,
        contentRect: { width, height },
      } of entries) {
        const glow = glows.get(target)
        if (glow) draw(Object.assign(glow, { width, height, radius: cornerRadius(target, 14) }))
      }
    })
    const observers = [intersections, sizes]
    for (const observer of observers) owned.add(() => observer.disconnect())
    owned.add(watchEndlessMotion(restart))
    document.addEventListener('visibilitychange', restart)
    owned.add(() => document.removeEventListener('visibilitychange', restart))
    return { observers, dispose: owned.dispose }
  }

  function restart(): void {
    cancelAnimationFrame(pendingFrame)
    // Forgets the last frame time, so the first frame of the new loop measures 0 seconds instead
    // of the pause before it.
    lastFrameAt = null
    const reducedMotion = isEndlessMotionCalm()
    for (const glow of glows.values()) {
      glow.root.dataset.glowMoving = String(canMove(glow))
      // A glow that can move jumps only under reduced motion. One that cannot move jumps only if
      // it has stopped; while playing out of view it keeps its rate and opacity and goes on from
      // there when it returns.
      if (!isAlive(glow) || !(canMove(glow) ? reducedMotion : !glow.playing)) continue
      jump(glow)
      draw(glow)
    }
    if (!reducedMotion && moving().length > 0) pendingFrame = requestAnimationFrame(onFrame)
  }

  function onFrame(time: number): void {
    if (lastFrameAt === null || time - lastFrameAt >= FRAME_INTERVAL_MS) {
      const seconds = clamp((time - (lastFrameAt ?? time)) / 1000, 0, LONGEST_STEP_SECONDS)
      const visited = moving().sort((a, b) => Number(b.selected) - Number(a.selected))
      lastFrameAt = time
      for (const [index, glow] of visited.entries()) {
        // Selected glows come first, so they are favoured for easing. Those past the fourth take
        // their end values at once, and as `jump` leaves the clock alone, their lights stand
        // still.
        if (index < EASED_PER_FRAME) ease(glow, seconds)
        else jump(glow)
        draw(glow)
      }
      // Easing may just have brought the last glow to rest. The loop then requests no further
      // frame, and only `restart` can begin it again.
      if (!visited.some(isAlive)) return
    }
    pendingFrame = requestAnimationFrame(onFrame)
  }

  function registerAudioGlow(elements: GlowElements): AudioGlow {
    const { root } = elements
    const size = { width: root.clientWidth, height: root.clientHeight, radius: cornerRadius(root, 16) }
    // Starts as not visible. The intersection observer reports once after `observe`, and that
    // report sets the real value and restarts the loop.
    const glow: Glow = {
      ...elements,
      ...size,
      visible: false,
      playing: false,
      selected: false,
      clock: 0,
      rate: 0,
      opacity: 0,
    }
    glows.set(root, glow)
    const { observers } = (watchers ??= startWatching())
    for (const observer of observers) observer.observe(root)
    root.dataset.glowMoving = 'false'
    draw(glow)

    return Object.freeze<AudioGlow>({
      update(playing, selected) {
        if (playing === glow.playing && selected === glow.selected) return
        Object.assign(glow, { playing, selected })
        restart()
      },
      dispose() {
        for (const observer of observers) observer.unobserve(root)
        glows.delete(root)
        // The watchers stay the same while any glow is registered, so the observers captured by
        // the remaining glows stay valid.
        if (glows.size === 0) {
          watchers?.dispose()
          watchers = null
        }
        restart()
      },
    })
  }

  return Object.freeze({ registerAudioGlow })
}
