/*
 * Draws the particles in three layers: light dashes as the core, coloured trails behind those the
 * pointer has stirred, and a moving sheen over both. Dashes are collected into shared paths, so a
 * whole field costs a few strokes. The sweep tints only pixels that exist, so it has to come last.
 */
import type { Box, Particle } from './wordmark-particles.ts'
import type { WordmarkProfile } from './wordmark-profiles.ts'

/**
 * Bare channels, so that an alpha can be added after a slash.
 */
const [GOLD, SILVER, BLUE, WHITE] = ['164 123 49', '214 222 236', '0 47 167', '255 255 255']
/**
 * The index is the tone of a particle.
 */
const TRAIL_COLOURS = [GOLD, SILVER, BLUE]
/**
 * One colour for each entry of sheen.stops, in the same order.
 */
const SHEEN_COLOURS = [GOLD, GOLD, WHITE, BLUE, BLUE]

export function drawCore(
  target: CanvasRenderingContext2D,
  particles: readonly Particle[],
  { dash }: WordmarkProfile,
): void {
  target.beginPath()
  for (const { x, y, phase, length, signal, energy } of particles) {
    // Between -0.24 and 0 radians, fixed for each particle: the dashes lie flat or rise slightly
    // to the right.
    const angle = -0.12 + 0.12 * Math.sin(phase)
    // A length of 1.2 at rest gives a half of 0.6; with an energy of 1 and a stretch of 2.05 it
    // becomes 1.625.
    const half = (length * (0.95 + 0.1 * signal) + dash.stretchByEnergy * energy) / 2
    target.moveTo(x - Math.cos(angle) * half, y - Math.sin(angle) * half)
    target.lineTo(x + Math.cos(angle) * half, y + Math.sin(angle) * half)
  }
  Object.assign(target, { lineCap: 'square', lineWidth: 0.94, strokeStyle: 'rgb(250 250 248 / 0.985)' }).stroke()
}

export function drawTrails(
  target: CanvasRenderingContext2D,
  particles: readonly Particle[],
  { trail }: WordmarkProfile,
): void {
  // A path has one stroke style, so each tone needs a pass of its own.
  for (const [drawnTone, colour] of TRAIL_COLOURS.entries()) {
    target.beginPath()
    for (const { x, y, velocityX, velocityY, energy, tone } of particles) {
      // Both energy and speed are needed for a trail. Speed counts in full from 2.5 pixels a
      // frame.
      const strength = tone === drawnTone ? energy * Math.min(0.4 * Math.hypot(velocityX, velocityY), 1) : 0
      if (strength < 0.025) continue
      const scale = trail.scale + trail.scaleByStrength * strength
      target.moveTo(x - velocityX * scale, y - velocityY * scale)
      target.lineTo(x, y)
    }
    Object.assign(target, {
      lineCap: 'butt',
      lineWidth: trail.width,
      strokeStyle: `rgb(${colour} / ${trail.alphas[drawnTone]})`,
    }).stroke()
  }
}

/** A leaning band of gold, white and blue that only tints what is drawn already. */
export function drawPhaseSweep(
  target: CanvasRenderingContext2D,
  now: number,
  { left, right, top, bottom }: Box,
  { sheen }: WordmarkProfile,
): void {
  const width = Math.max(right - left, 1)
  // The centre travels from 25% of the width before the word to 25% behind it, then starts again.
  // A rate of 0.00016 makes a round last 6250 ms.
  const centre = left + (-0.25 + 1.5 * ((sheen.rate * now + 0.12) % 1)) * width
  const half = sheen.getHalfWidth(width)
  const band = target.createLinearGradient(centre - half, bottom, centre + half, top)
  for (const [index, [place, alpha]] of sheen.stops.entries())
    band.addColorStop(place, `rgb(${SHEEN_COLOURS[index]} / ${alpha})`)
  Object.assign(target, { globalCompositeOperation: 'source-atop', fillStyle: band }).fillRect(
    left - 4,
    top - 4,
    width + 8,
    bottom - top + 8,
  )
  // The other layers draw in whatever mode they find, so the usual one has to be restored.
  target.globalCompositeOperation = 'source-over'
}
