/*
 * Builds and updates the display objects that a run lays over its card. Layout fixes positions and
 * the media kind, status updates write the texts and the ring value, and animation eases the
 * lights towards the mood of the current stage. The mutable fields of the chrome carry this state
 * from one frame to the next, so the functions need no store of their own. Layout has to come
 * before the first status update, because the text names the stored kind.
 */
import { Container, type Text } from 'pixi.js'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import type { MediaKind, RunStage, Size } from '#shared/canvas/types.ts'
import { clamp } from '#shared/kit/values.ts'
import { createLabel, fontOf, setRasterFactor } from '../fonts.ts'
import { cardSize, FAR_ZOOM } from '../look.ts'
import { createLightField, type LightField, type RunLightTextures } from './light-field.ts'
import {
  createProgressRing,
  layoutProgressRing,
  setProgressRingValue,
  turnProgressRing,
  type ProgressRing,
} from './progress-ring.ts'
import { RUN_STATUS_TEXTS, type RunFrame } from './run-frame.ts'

/** A stalled page must not make the lights jump. */
const LONGEST_STEP_SECONDS = 0.09
/**
 * `rate` scales the speed of the light clock; `energy` and `settle` are handed to the light field.
 * These are targets that the chrome's own values approach.
 */
const WAITING = { rate: 0.48, energy: 0.42, settle: 0 }
const WORKING = { rate: 1, energy: 1, settle: 0 }
const MOODS: Readonly<Record<RunStage, typeof WORKING>> = {
  submitting: WAITING,
  queued: WAITING,
  reconciling: WAITING,
  dispatching: WORKING,
  processing: WORKING,
  materializing: { rate: 0.4, energy: 0.82, settle: 1 },
}

/** What a running generation shows on its card: drifting lights, a progress ring and a status line. */
export interface RunChrome {
  readonly root: Container
  readonly lightField: LightField
  readonly progressRing: ProgressRing
  readonly statusLabel: Text
  kind: MediaKind
  layoutSignature: string
  clock: number
  lastTimestamp: number | null
  rate: number
  energy: number
  settle: number
  exitStartedAt: number | null
}

/**
 * The empty signature matches no real layout, so the first layout call always does its work. The
 * null timestamp marks a chrome that has not been animated yet.
 */
export function createRunChrome(textures: RunLightTextures): RunChrome {
  const lightField = createLightField(textures)
  const progressRing = createProgressRing()
  const statusLabel = createLabel(fontOf({ size: 11.5 }), {
    text: RUN_STATUS_TEXTS.submitting,
    anchor: { x: 0, y: 1 },
    alpha: 0.86,
  })
  return {
    root: new Container({ children: [lightField.view, progressRing.root, statusLabel] }),
    lightField,
    progressRing,
    statusLabel,
    kind: 'image',
    layoutSignature: '',
    clock: 0,
    lastTimestamp: null,
    ...WORKING,
    exitStartedAt: null,
  }
}

export function layoutRunChrome(chrome: RunChrome, size: Size, cornerRadius: number, kind = chrome.kind): void {
  const card = cardSize(size)
  const { width, height } = card
  const radius = clamp(cornerRadius, 0, Math.min(width, height) / 2)
  // Repeated paints with the same size, radius and kind stop here, which spares the ring and the
  // light field a new layout.
  const layoutSignature = [width, height, radius, kind].join(':')
  if (layoutSignature === chrome.layoutSignature) return
  Object.assign(chrome, { layoutSignature, kind })
  // The smallest bound wins: a card of 200 by 100 gets min(18, 12, 16) = 12, so the label,
  // anchored at its bottom left, sits at (12, 88).
  const inset = Math.min(18, 0.06 * width, 0.16 * height)
  chrome.statusLabel.position.set(inset, height - inset)
  layoutProgressRing(chrome.progressRing, card, kind)
  chrome.lightField.layout(card, radius)
}

/**
 * From afar the texts are not rendered and the lights hold still; compatibility mode stills the
 * lights at any zoom but leaves the near texts.
 */
export function fitRunChromeToZoom(chrome: RunChrome, zoom: number, isCompatibility: boolean): void {
  const near = zoom > FAR_ZOOM
  const { percentageLabel, percentSign } = chrome.progressRing
  chrome.lightField.setStill(!near || isCompatibility)
  for (const label of [chrome.statusLabel, percentageLabel, percentSign]) label.renderable = near
}

/** Without `animate` the lights take the mood of the stage at once and stand still. */
export function animateRunChrome(chrome: RunChrome, { stage, timestamp }: RunFrame, animate: boolean): void {
  // The first call has no earlier time and gives a step of 0. A stall of two seconds counts as
  // 0.09 s, and time running backwards as 0.
  const step = clamp((timestamp - (chrome.lastTimestamp ?? timestamp)) / 1000, 0, LONGEST_STEP_SECONDS)
  const approach = (value: keyof typeof WORKING, seconds: number) => {
    // Exponential easing makes the result independent of the frame rate: two steps of 30 ms reach
    // the same value as one of 60. For `rate`, 30 ms covers 1 - exp(-0.05), about 4.9 % of the
    // remaining distance.
    chrome[value] += (MOODS[stage][value] - chrome[value]) * (animate ? 1 - Math.exp(-step / seconds) : 1)
  }
  chrome.lastTimestamp = timestamp
  approach('rate', 0.6)
  approach('energy', 0.5)
  approach('settle', 0.75)
  if (animate) {
    // The clock sums up scaled steps instead of using the time itself, so a change of rate alters
    // the speed but never makes the position jump.
    chrome.clock += step * chrome.rate * 1.6
    turnProgressRing(chrome.progressRing, step)
  }
  chrome.lightField.move(chrome.clock, chrome.settle, chrome.energy)
}

export function updateRunChromeStatus({ statusLabel, progressRing, kind }: RunChrome, frame: RunFrame): void {
  statusLabel.text = frame.stage === 'processing' ? `正在生成${CONTENT_KIND_LABELS[kind]}` : frame.statusText
  // A share of 0.426 is shown as 43; null tells the ring that there is no figure.
  setProgressRingValue(progressRing, frame.progressDeterminate ? Math.round(frame.progressValue * 100) : null)
}

/** All that moves while motion is calm. */
export const readRunChromeTexts = ({ statusLabel, progressRing }: RunChrome): string =>
  `${statusLabel.text} ${progressRing.percentageLabel.text}`

/** Answers whether the factor changed. */
export function setRunChromeResolution({ statusLabel, progressRing }: RunChrome, factor: number): boolean {
  setRasterFactor(progressRing.percentageLabel, factor)
  setRasterFactor(progressRing.percentSign, factor)
  return setRasterFactor(statusLabel, factor)
}
