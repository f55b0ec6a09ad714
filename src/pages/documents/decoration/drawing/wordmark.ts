/*
 * Runs the particle wordmark between two states. While settled, each frame copies a prepared layer
 * and adds the sheen; an active pointer ends that state, and every frame then moves and redraws
 * all particles until they are home again. Rebuilding samples the letters anew, fills the still
 * layer and settles, and it has to happen before anything can be drawn. The pointer handlers only
 * record position and velocity, which the next frame applies.
 */
import { clamp } from '#shared/kit/values.ts'
import { createAnimation, type Decoration, FRAME_MS, INERT, listen, measureBox, sizeCanvas } from './animation.ts'
import {
  type Box,
  type Particle,
  type Pointer,
  renderLetters,
  sampleParticles,
  sendHome,
  updateParticles,
} from './wordmark-particles.ts'
import type { WordmarkProfile } from './wordmark-profiles.ts'
import { drawCore, drawPhaseSweep, drawTrails } from './wordmark-strokes.ts'

/** The product word as a field of dashes that the pointer pushes aside. At rest it is one copy of a still layer. */
export function initParticles(stage: HTMLElement, canvas: HTMLCanvasElement, profile: WordmarkProfile): Decoration {
  const contexts = [canvas.getContext('2d'), document.createElement('canvas').getContext('2d')] as const
  if (!contexts[0] || !contexts[1]) return INERT
  const [main, still] = [contexts[0], contexts[1]]
  const pointer: Pointer = { active: false, x: 0, y: 0, velocityX: 0, velocityY: 0 }
  let particles: readonly Particle[] = []
  let built:
    | {
        readonly box: Box
        readonly hitMargin: number
        readonly radius: number
        readonly width: number
        readonly height: number
      }
    | undefined
  // Eases from 0 towards 1 while the pointer is active and back afterwards; it scales drift and
  // shimmer.
  let motionAmount = 0
  // Cleared by an active pointer and set again only by settle.
  let isSettled = true

  function drawStaticFrame(now: number): void {
    if (!built) return
    main.clearRect(0, 0, built.width, built.height)
    // The layer has more pixels than the box on a dense display; naming the size in CSS pixels
    // makes them match under the context's scale.
    main.drawImage(still.canvas, 0, 0, built.width, built.height)
    if (!animation.isMotionReduced()) drawPhaseSweep(main, now, built.box, profile)
  }

  // Puts the particles exactly on their homes, so that the still layer can take their place
  // without a visible jump.
  function settle(now: number): void {
    sendHome(particles)
    motionAmount = 0
    isSettled = true
    drawStaticFrame(now)
  }

  function rebuildParticles(): void {
    const { width, height } = measureBox(stage)
    // One mask pixel for each CSS pixel, so the ink box and the homes need no conversion.
    const mask = Object.assign(document.createElement('canvas'), { width, height }).getContext('2d', {
      willReadFrequently: true,
    })
    // The promise for the fonts can still call this after the drawing has been destroyed.
    if (!mask || animation.owned.isDisposed()) return
    for (const layer of [main, still]) {
      // Setting the size clears both layers and their transforms, so old dashes and scales do not
      // add up.
      const ratio = sizeCanvas(layer.canvas, width, height, profile.highestRatio)
      layer.scale(ratio, ratio)
    }
    const fontSize = profile.getFontSize(width)
    const box = renderLetters(mask, width, height, fontSize)
    built = { box, width, height, hitMargin: profile.getHitMargin(fontSize), radius: profile.getRadius(width) }
    particles = sampleParticles(mask.getImageData(0, 0, width, height), box, profile)
    // Must come after sampling and before any update, while all particles are at rest.
    drawCore(still, particles, profile)
    settle(performance.now())
    if (particles.length > 0 || profile.isReadyWithoutParticles) stage.classList.add(profile.readyClass)
  }

  function advance(now: number, elapsedMs: number): void {
    // The cap keeps one step after a slow frame from flinging the particles.
    const delta = Math.min(elapsedMs / FRAME_MS, 1.35)
    // One frame covers 18% of the remaining way: 0, 0.18, 0.33 and so on.
    motionAmount += (Number(pointer.active) - motionAmount) * (1 - 0.82 ** delta)
    isSettled &&= !pointer.active
    if (isSettled || !built) return drawStaticFrame(now)
    const atRest = updateParticles(
      particles,
      { now, delta, motionAmount, pointer, radius: built.radius },
      profile.motion,
    )
    // A pointer that stands still sends no events, so its velocity has to fade here or it would go
    // on dragging.
    pointer.velocityX *= 0.78 ** delta
    pointer.velocityY *= 0.78 ** delta
    // Waiting for motionAmount as well lets the shimmer die away before the still layer takes
    // over.
    if (atRest && !pointer.active && motionAmount < 0.002) return settle(now)
    main.clearRect(0, 0, built.width, built.height)
    drawTrails(main, particles, profile)
    drawCore(main, particles, profile)
    drawPhaseSweep(main, now, built.box, profile)
  }

  const deactivatePointer = () => void (pointer.active = false)

  function handlePointerMove({ clientX, clientY }: PointerEvent): void {
    if (!built || !animation.isMoving()) return
    const { box, hitMargin } = built
    const { left, top } = stage.getBoundingClientRect()
    const [x, y] = [clientX - left, clientY - top]
    if (x < box.left - hitMargin || x > box.right + hitMargin || y < box.top - hitMargin || y > box.bottom + hitMargin)
      return deactivatePointer()
    // On entry the last position is stale, so the first move counts as 0 and gives no kick. Later
    // ones are limited to longestMove.
    const moved = (distance: number) =>
      pointer.active ? clamp(distance, -profile.motion.longestMove, profile.motion.longestMove) : 0
    // Smooths uneven events: from 0, two moves of 10 pixels give 4.2 and then 6.6. The old x and y
    // are needed here, so they are replaced only afterwards.
    pointer.velocityX += (moved(x - pointer.x) - pointer.velocityX) * 0.42
    pointer.velocityY += (moved(y - pointer.y) - pointer.velocityY) * 0.42
    Object.assign(pointer, { x, y, active: true })
    animation.wake()
  }

  const animation = createAnimation({
    observed: stage,
    resize: rebuildParticles,
    advance,
    isFollowingPointer: () => pointer.active,
    rest(motionReduced) {
      deactivatePointer()
      // The time matters only to the sheen, which is left out while motion is calm, so 0 will do.
      if (motionReduced) settle(0)
    },
  })
  listen(animation.owned, stage, 'pointermove', handlePointerMove)
  for (const type of ['pointerleave', 'pointerup', 'pointercancel'] as const)
    listen(animation.owned, stage, type, deactivatePointer)
  // Letters painted before the fonts are loaded may have a fallback's shapes, so they are sampled
  // again.
  void document.fonts.ready.then(rebuildParticles)
  return animation
}
