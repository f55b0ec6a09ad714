/*
 * Turns a word into small particles and moves them. The letters are painted into a mask, whose
 * alpha is sampled on a grid to give each particle its home; from then on every update changes the
 * particles in place, with a spring pulling them home while a slow drift and the pointer disturb
 * them. Velocities count pixels per 60 Hz frame. The random sequence is seeded by the size of the
 * mask, so the same ink at the same size gives the same particles.
 */
import { createRandom } from './animation.ts'
import type { WordmarkProfile } from './wordmark-profiles.ts'

export interface Particle {
  readonly homeX: number
  readonly homeY: number
  readonly length: number
  readonly phase: number
  /** The colour of its trail: gold, silver or blue. */
  readonly tone: number
  x: number
  y: number
  velocityX: number
  velocityY: number
  /** Excitation by the pointer, 0 at rest. */
  energy: number
  /** The shimmer that stretches its dash, 0.5 at rest. */
  signal: number
}

export interface Pointer {
  active: boolean
  x: number
  y: number
  velocityX: number
  velocityY: number
}

export interface Box {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
}

const WORD = 'TESSARY'
/**
 * New particles start in this state and sendHome restores it, so a layer drawn right after
 * sampling still matches them once they are home.
 */
const AT_REST = { velocityX: 0, velocityY: 0, energy: 0, signal: 0.5 }

/** Draws the word in the middle of the mask and answers the box of its ink. */
export function renderLetters(mask: CanvasRenderingContext2D, width: number, height: number, fontSize: number): Box {
  mask.font = `700 ${fontSize}px Inter, "Segoe UI", sans-serif`
  // Negative, so the letters move together: by 5.5 pixels at a font size of 100. The width counts
  // it once less than there are letters, as none follows the last.
  const tracking = -0.055 * fontSize
  const letters = [...WORD].map((letter) => ({ letter, metrics: mask.measureText(letter) }))
  const textWidth = letters.reduce((sum, { metrics }) => sum + metrics.width, tracking * (letters.length - 1))
  // A missing or zero measurement falls back to a share of the font size.
  const ascent = Math.max(...letters.map(({ metrics }) => metrics.actualBoundingBoxAscent || 0.74 * fontSize))
  const descent = Math.max(...letters.map(({ metrics }) => metrics.actualBoundingBoxDescent || 0.2 * fontSize))
  // Centres the ink and not the line. With a height of 200, an ascent of 74 and a descent of 2 the
  // baseline is 136, and the ink from 62 to 138 leaves 62 on both sides.
  const baseline = (height + ascent - descent) / 2
  let pen = (width - textWidth) / 2
  for (const { letter, metrics } of letters) {
    mask.fillText(letter, pen, baseline)
    pen += metrics.width + tracking
  }
  return {
    left: Math.max(0, Math.floor((width - textWidth) / 2 - 2)),
    right: Math.min(width, Math.ceil((width + textWidth) / 2 + 2)),
    top: Math.max(0, Math.floor(baseline - ascent - 2)),
    bottom: Math.min(height, Math.ceil(baseline + descent + 2)),
  }
}

export function sampleParticles(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  box: Box,
  profile: WordmarkProfile,
): Particle[] {
  const { tones, jitter, dash } = profile
  const step = profile.getSamplingStep(width)
  const random = createRandom(width * 31 + height * 17 + 2026)
  // Reads the alpha byte. An x past the right edge would land in the next row, hence the test; a y
  // below the last row finds nothing and counts as 0.
  const coverageAt = (x: number, y: number) => (x < width ? (data[(y * width + x) * 4 + 3] ?? 0) : 0)
  const particles: Particle[] = []
  // The step is a fraction, so places are rounded only to look up a pixel; homes keep the exact
  // value.
  for (let y = box.top; y < box.bottom; y += step) {
    for (let x = box.left; x < box.right; x += step) {
      // The draw happens only for points with enough ink, and thins them by 0.8%.
      if (coverageAt(Math.round(x), Math.round(y)) < 96 || random() < 0.008) continue
      const toneDraw = random()
      const tone = toneDraw < tones.goldBelow ? 0 : toneDraw > tones.blueAbove ? 2 : 1
      const [homeX, homeY] = [x + (random() - 0.5) * jitter, y + (random() - 0.5) * jitter]
      particles.push({
        homeX,
        homeY,
        x: homeX,
        y: homeY,
        tone,
        length: dash.shortest + dash.spread * random(),
        phase: 2 * Math.PI * random(),
        ...AT_REST,
      })
    }
  }
  return particles
}

export function sendHome(particles: readonly Particle[]): void {
  for (const particle of particles) Object.assign(particle, AT_REST, { x: particle.homeX, y: particle.homeY })
}

export interface Step {
  readonly now: number
  /** In frames. */
  readonly delta: number
  readonly motionAmount: number
  readonly pointer: Pointer
  readonly radius: number
}

function pushAside(
  particle: Particle,
  { pointer, radius, delta }: Step,
  { push, orbit, drag }: WordmarkProfile['motion'],
): void {
  // The floor avoids a division by zero when the pointer is exactly on the particle.
  const distance = Math.max(Math.hypot(particle.x - pointer.x, particle.y - pointer.y), 0.001)
  if (distance >= radius) return
  const proximity = 1 - distance / radius
  // Squared, so the push is soft at the rim: at half the radius it has a quarter of its full
  // strength.
  const force = proximity * proximity * delta
  const [awayX, awayY] = [(particle.x - pointer.x) / distance, (particle.y - pointer.y) / distance]
  // The sideways part of the push turns round with the pointer's horizontal direction.
  const swirl = pointer.velocityX >= 0 ? orbit : -orbit
  particle.velocityX += (push * awayX - swirl * awayY + drag * pointer.velocityX) * force
  particle.velocityY += (push * awayY + swirl * awayX + drag * pointer.velocityY) * force
  // Takes the larger value instead of adding, so energy stays at 1 or below however long the
  // pointer remains.
  particle.energy = Math.max(particle.energy, proximity)
}

/** Moves every particle by one step and answers whether all have come to rest at home. */
export function updateParticles(
  particles: readonly Particle[],
  step: Step,
  motion: WordmarkProfile['motion'],
): boolean {
  const { now, delta, motionAmount, pointer } = step
  // Powers of delta make the loss depend on time and not on the frame rate: two steps of 0.5 keep
  // 0.845 of the velocity, just like one of 1.
  const [damping, energyKept] = [0.845 ** delta, 0.9 ** delta]
  let atRest = true
  for (const particle of particles) {
    const { homeX, homeY, phase } = particle
    // The drift shrinks with motionAmount. At 0 the target is home itself, without which the
    // particles might not come to rest.
    const targetX = homeX + motion.driftX * motionAmount * Math.sin(0.00052 * now + phase)
    const targetY = homeY + motion.driftY * motionAmount * Math.cos(0.00043 * now + phase)
    particle.signal =
      0.5 + motion.shimmer * motionAmount * Math.sin(0.00105 * now + 0.045 * homeX + 0.018 * homeY + 0.12 * phase)
    if (pointer.active) pushAside(particle, step, motion)
    particle.velocityX = (particle.velocityX + (targetX - particle.x) * motion.spring * delta) * damping
    particle.velocityY = (particle.velocityY + (targetY - particle.y) * motion.spring * delta) * damping
    particle.x += particle.velocityX * delta
    particle.y += particle.velocityY * delta
    particle.energy *= energyKept
    // Once one particle is found moving the distances of the rest are not computed, but all of
    // them are still moved above.
    atRest &&=
      Math.hypot(particle.x - homeX, particle.y - homeY) < 0.12 &&
      Math.hypot(particle.velocityX, particle.velocityY) < 0.025
  }
  return atRest
}
