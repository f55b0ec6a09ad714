/*
 * Simulates stars in perspective on a 2D canvas. Each star has a place in a space centred on the
 * view; a render step lowers its z, projects it and draws a streak from its last place, and a star
 * that came too close or left the view is replaced by a new one at the far end. The animation loop
 * calls render with a step in frames, a change of size rebuilds the field, and pointer moves only
 * set the target towards which the shared offset drifts.
 */
import { clamp } from '#shared/kit/values.ts'
import {
  createAnimation,
  createRandom,
  type Decoration,
  FRAME_MS,
  INERT,
  listen,
  measureBox,
  sizeCanvas,
  smoothstep,
} from './animation.ts'

export interface StarfieldProfile {
  /** The brightness of stars behind the screen's content. */
  readonly calmFloor: number
  readonly densityScale: number
  readonly intensity: number
  readonly trailIntensity: number
  /** More blue and gold. */
  readonly brandMix: boolean
}

interface Field {
  readonly width: number
  readonly height: number
  /**
   * The z at which replaced stars start, and the measure of nearness: a star at this depth has
   * nearness 0.
   */
  readonly depth: number
}

interface Point {
  x: number
  y: number
}

interface Star extends Point {
  z: number
  /**
   * Where the last render put it. Null for a new star, whose first streak therefore has no length.
   */
  previous: Point | null
  readonly phase: number
  readonly speed: number
  readonly alpha: number
  readonly spark: boolean
  readonly colour: string
}

const [PALE, BLUE, GOLD] = ['rgb(228 235 246)', 'rgb(42 102 238)', 'rgb(204 163 86)']

/**
 * With a density scale of 1, a box of 1280 by 800 gives 310 stars, 1200 by 800 gives 291 and is
 * raised to 300, and 1920 by 1080 gives 628 and is cut to 520.
 */
export function starCount({ width, height }: Omit<Field, 'depth'>, densityScale: number): number {
  return clamp(Math.round(((width * height) / 3300) * densityScale), 300, Math.round(520 * densityScale))
}

/**
 * The picture depends on the number and order of the random draws, so one more draw changes every
 * value after it. Only a star that may start anywhere draws its z.
 */
function seedStar(random: () => number, { width, height, depth }: Field, brandMix: boolean, anywhere: boolean): Star {
  const [x, y] = [(2 * random() - 1) * 1.35 * width, (2 * random() - 1) * 1.35 * height]
  const z = anywhere ? 8 + random() * Math.max(depth - 8, 1) : depth
  const [phase, speed, alpha, spark, tone] = [
    2 * Math.PI * random(),
    0.58 + 0.45 * random(),
    0.76 + 0.24 * random(),
    random() > 0.94,
    random(),
  ]
  // With brandMix 68% are pale, 22% blue and 10% gold; without it 74%, 18% and 8%.
  const colour = tone < (brandMix ? 0.68 : 0.74) ? PALE : tone < (brandMix ? 0.9 : 0.92) ? BLUE : GOLD
  return { x, y, z, previous: null, phase, speed, alpha, spark, colour }
}

function drawStar(
  context: CanvasRenderingContext2D,
  star: Star,
  at: Point,
  now: number,
  { width, height, depth }: Field,
  profile: StarfieldProfile,
): void {
  const nearness = clamp(1 - star.z / depth, 0, 1)
  const twinkle = 0.82 + 0.18 * Math.sin(0.00058 * now + star.phase)
  // Elliptical distance from a point just below the middle, 1 at 34% of the width or 42% of the
  // height. Up to 0.42 a star has only the calmFloor share of its brightness, from 1.14 on the
  // full one.
  const fromContent = Math.hypot(
    (at.x - 0.5 * width) / Math.max(0.34 * width, 1),
    (at.y - 0.52 * height) / Math.max(0.42 * height, 1),
  )
  const attenuation = profile.calmFloor + smoothstep(0.42, 1.14, fromContent) * (1 - profile.calmFloor)
  const brightness = (0.102 + 0.47 * nearness ** 1.28) * twinkle * star.alpha * attenuation * profile.intensity
  const from = star.previous ?? at
  const reach = 0.95 + 1.65 * nearness
  const side = 0.56 + 0.98 * nearness

  context.strokeStyle = context.fillStyle = star.colour
  context.globalAlpha = brightness * 0.58 * profile.trailIntensity
  context.lineWidth = 0.42 + 0.72 * nearness
  context.beginPath()
  // The streak starts behind the star by its last move times reach, which grows from 0.95 at the
  // far end towards 2.6 close by.
  context.moveTo(at.x - (at.x - from.x) * reach, at.y - (at.y - from.y) * reach)
  context.lineTo(at.x, at.y)
  context.stroke()

  // A star that moved less than 0.22 pixels has hardly a streak and gets a brighter dot instead.
  // The cap keeps near stars from becoming glaring.
  context.globalAlpha = Math.min(brightness * (Math.hypot(at.x - from.x, at.y - from.y) < 0.22 ? 1.22 : 1.04), 0.68)
  context.fillRect(at.x - side / 2, at.y - side / 2, side, side)
  if (!star.spark || nearness <= 0.28) return
  context.globalAlpha = brightness * 0.18
  context.beginPath()
  context.arc(at.x, at.y, 1.45 + 2.15 * nearness, 0, 2 * Math.PI)
  context.fill()
}

/** Stars that fly towards the viewer behind a screen's content. */
export function initWelcomeStarfield(
  host: HTMLElement,
  canvas: HTMLCanvasElement,
  profile: StarfieldProfile,
): Pick<Decoration, 'destroy'> {
  const found = canvas.getContext('2d')
  if (!found) return INERT
  const context = found
  let field: Field = { width: 0, height: 0, depth: 0 }
  let stars: Star[] = []
  let offset: Point = { x: 0, y: 0 }
  let target: Point = { x: 0, y: 0 }
  /** Hundreds of strokes take a software renderer tens of milliseconds, so a still picture is drawn once. */
  let isStill = false

  /** A step of 0 frames draws a still picture; any other lets the earlier ones fade into streaks. */
  function render(now: number, step: number): void {
    const { width, height, depth } = field
    // Judged before the offset moves below: only a picture drawn with step 0 and a centred offset
    // lets rest skip its redraw.
    isStill = step === 0 && offset.x === 0 && offset.y === 0
    // This mode takes alpha away instead of painting black, so the canvas stays transparent. At
    // 0.36 a frame keeps 64% of what was there, two frames 41%; a step of 0 wipes all.
    Object.assign(context, {
      globalCompositeOperation: 'destination-out',
      globalAlpha: step > 0 ? 0.36 : 1,
      fillStyle: 'black',
    }).fillRect(0, 0, width, height)
    Object.assign(context, { globalCompositeOperation: 'source-over', lineCap: 'round' })
    // The share of the remaining way to the target, 7.5% for one frame. As a power of the step it
    // is the same over equal time at other frame rates.
    const follows = 1 - 0.925 ** Math.max(step, 0.01)
    offset = { x: offset.x + (target.x - offset.x) * follows, y: offset.y + (target.y - offset.y) * follows }
    const focalLength = 0.55 * Math.min(width, height)
    // The time is part of the seed, so the same index does not bring back the same star on each
    // reset.
    const resetStar = (index: number, seed: number) =>
      (stars[index] = seedStar(createRandom(seed + Math.round(now)), field, profile.brandMix, false))

    for (const [index, flying] of stars.entries()) {
      flying.z -= 0.72 * flying.speed * step
      const star = flying.z <= 4 ? resetStar(index, index * 7919 + 104729) : flying
      // At 1280 by 800 the depth is 1497.6 and the focal length 440. A star with x 1000 starts 294
      // pixels from the centre and at z 500 would be 880 away, which is outside, so it is
      // replaced.
      const scale = focalLength / Math.max(star.z, 1)
      const at = { x: 0.5 * width + offset.x + star.x * scale, y: 0.47 * height + offset.y + star.y * scale }
      const isOutside = at.x < -48 || at.x > width + 48 || at.y < -48 || at.y > height + 48
      if (isOutside && star.z < 0.76 * depth) resetStar(index, index * 3571 + 65537)
      else drawStar(context, star, at, now, field, profile)
      // For a star replaced on the line above this writes to the discarded object, so the new one
      // keeps null and draws no streak across the screen.
      star.previous = at
    }
  }

  function rebuild(): void {
    const { width, height } = measureBox(host)
    // The observer also reports when it starts observing. Without this test an unchanged box would
    // lose its flying stars to a fresh set.
    if (field.width === width && field.height === height) return
    const ratio = sizeCanvas(canvas, width, height, 1.5)
    // The size is the seed, so the same box starts with the same stars.
    const random = createRandom(width * 29 + height * 17 + 314159)
    // Setting the canvas size has reset the transform, so the scale does not pile up over
    // rebuilds. All drawing is then in CSS pixels.
    context.scale(ratio, ratio)
    field = { width, height, depth: Math.max(640, 0.72 * (width + height)) }
    stars = Array.from({ length: starCount(field, profile.densityScale) }, () =>
      seedStar(random, field, profile.brandMix, true),
    )
    render(performance.now(), 0)
  }

  function followPointer({ clientX, clientY }: PointerEvent): void {
    const { left, top, width, height } = host.getBoundingClientRect()
    // At most 9 pixels sideways and 6 up or down: a pointer at a quarter of the width gives (0.25
    // - 0.5) * 18 = -4.5.
    target = {
      x: (clamp((clientX - left) / width, 0, 1) - 0.5) * 18,
      y: (clamp((clientY - top) / height, 0, 1) - 0.5) * 12,
    }
  }

  const animation = createAnimation({
    observed: host,
    resize: rebuild,
    // The upper bound keeps stars from leaping after a slow frame. The lower one keeps the step
    // above 0, which would mean a still picture.
    advance: (now, elapsedMs) => render(now, clamp(elapsedMs / FRAME_MS, 0.25, 1.8)),
    rest(motionReduced) {
      // A hidden or inactive field keeps its last frame; only calm motion swaps the streaks for a
      // still picture.
      if (!motionReduced || isStill) return
      offset = target = { x: 0, y: 0 }
      render(performance.now(), 0)
    },
  })
  listen(animation.owned, host, 'pointermove', followPointer)
  listen(animation.owned, host, 'pointerleave', () => (target = { x: 0, y: 0 }))
  // Comes before setActive, which can call rest at once: the field is then filled and a still
  // picture already drawn.
  rebuild()
  animation.setActive(true)
  return animation
}
