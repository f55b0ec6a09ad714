/*
 * Shows generation progress on the cards of running nodes and keeps it moving between paints. A
 * paint of a running node creates or refreshes its chrome, remembers what the estimate needs and
 * steps it once at once; after that, ticks step the visible entries of `running`. When the run is
 * over, a paint either removes the chrome or starts a fade, which the same ticks carry on to
 * removal. A single frame request or a calm timer drives all nodes together, and with nothing in
 * view the loop ends until `wake` is called again.
 */
import type { NodePresentation } from '#shared/canvas/presentation/node-presentation.ts'
import type { RunStage, Size } from '#shared/canvas/types.ts'
import { createTimer } from '../../frame/timer.ts'
import type { MaterialLayerNeeds } from '../../ports.ts'
import { cardRadius } from '../cards/card-painting.ts'
import { addBelow, type CardInput, type NodeDisplayState } from '../cards/node-display-state.ts'
import { destroyTree, FAR_ZOOM } from '../look.ts'
import { createRunLightTexturePool } from './light-field.ts'
import { createRunProgressEstimator, describeRunForProgress, type RunDescriptor } from './progress-estimator.ts'
import {
  animateRunChrome,
  createRunChrome,
  layoutRunChrome,
  readRunChromeTexts,
  updateRunChromeStatus,
} from './run-chrome.ts'
import { buildRunFrame } from './run-frame.ts'

const EXIT_DURATION_MS = 420
/** The lights drift slowly: every second display frame is enough. */
const STEP_INTERVAL_MS = 30
/** When motion is calm and in the far view only the percentage moves. */
const CALM_INTERVAL_MS = 500
/** After a frame this slow, as without a graphics card, the lights pause so that input and loading get their turn. */
const SLOW_FRAME_MS = 50

/**
 * What the last paint knew of a run. Ticks between paints sample the estimator with these same
 * values and a later time.
 */
interface ProgressContext {
  readonly descriptor: RunDescriptor
  readonly stage: RunStage
  readonly reported: number | null
}

export interface RunAnimatorNeeds extends MaterialLayerNeeds {
  readonly workflowScopeKey: string
  readonly isVisible: (nodeId: string) => boolean
}

export type RunAnimator = ReturnType<typeof createRunAnimator>

/** Gives running nodes their chrome and moves it, asking for frames only while one of them is in view. */
export function createRunAnimator(needs: RunAnimatorNeeds) {
  const estimator = createRunProgressEstimator()
  const { acquireRunLightTextures } = createRunLightTexturePool()
  // An entry outlives its run during the fade, so membership means that a chrome still needs
  // steps, not that work is going on.
  const running = new Map<NodeDisplayState, ProgressContext>()
  const calmTimer = createTimer()
  // Doubles as the mark of a pending request: while it is set, `wake` asks for no second frame.
  let cancelFrame: (() => void) | null = null
  // Minus infinity lets the very first tick step without waiting for the interval.
  let lastStepAt = -Infinity
  /** Null after a pause. */
  let lastTickAt: number | null = null

  const isFar = () => needs.getSnapshot().viewport.zoom <= FAR_ZOOM
  const isCalm = () => needs.isEndlessMotionCalm() || isFar()

  // Clears the field as well as destroying the tree, so a second call finds nothing to destroy and
  // a later run builds a new chrome.
  function removeChrome(state: NodeDisplayState): void {
    if (state.productionRunChrome) destroyTree(state.productionRunChrome.root)
    state.productionRunChrome = null
    running.delete(state)
  }

  /** Answers whether it looks different now. */
  function step(state: NodeDisplayState, { descriptor, stage, reported }: ProgressContext, now: number): boolean {
    const chrome = state.productionRunChrome
    if (!chrome) return false
    if (chrome.exitStartedAt !== null) {
      // Halfway, after 210 ms, alpha is 0.5. The upper bound matters when a frame's time lies
      // slightly before `exitStartedAt`, which would otherwise give more than 1.
      chrome.root.alpha = Math.min(1, 1 - (now - chrome.exitStartedAt) / EXIT_DURATION_MS)
      if (chrome.root.alpha <= 0) removeChrome(state)
      return true
    }
    const percent = estimator.sample(state.nodeId, descriptor, stage, reported, now)
    const before = readRunChromeTexts(chrome)
    const frame = buildRunFrame(now, percent === null ? null : percent / 100, stage)
    // A new figure rebuilds the draw list of the whole world, which a gesture would feel.
    if (chrome.lastTimestamp === null || needs.getSnapshot().interaction.kind === 'idle')
      updateRunChromeStatus(chrome, frame)
    // The first step must run even from afar: it sets `lastTimestamp` and gives the lights their
    // first position. Later far steps change only the texts.
    if (chrome.lastTimestamp === null || !isFar()) animateRunChrome(chrome, frame, !isCalm())
    // Moving lights count as a change by themselves; in calm the texts decide, so an unchanged
    // percentage causes no redraw.
    return !isCalm() || readRunChromeTexts(chrome) !== before
  }

  function tick(now: number): void {
    // After a pause there is no earlier tick to compare with, so the frame time is 0 and the pause
    // itself is not taken for a slow frame.
    const frameMs = now - (lastTickAt ?? now)
    cancelFrame = lastTickAt = null
    // The pause is twice the slow frame, at most half a second: 80 ms gives 160 ms, 400 ms gives
    // 500 ms.
    if (frameMs > SLOW_FRAME_MS) return calmTimer.start(wake, Math.min(CALM_INTERVAL_MS, 2 * frameMs))
    const shown = [...running].filter(([{ nodeId }]) => needs.isVisible(nodeId))
    if (shown.length === 0) return
    // At 60 frames a second ticks come about 16.7 ms apart: one is too early, the second, at about
    // 33 ms, passes.
    if (now - lastStepAt >= STEP_INTERVAL_MS) {
      lastStepAt = now
      const changed = shown.filter(([state, context]) => step(state, context, now))
      if (changed.length > 0) needs.markDirty('animation')
    }
    // Read after the steps, since a chrome whose fade has just ended is already null. A fade keeps
    // full frame rate even when motion is calm.
    const isFading = shown.some(([{ productionRunChrome }]) => productionRunChrome?.exitStartedAt)
    if (isCalm() && !isFading) return calmTimer.start(wake, CALM_INTERVAL_MS)
    lastTickAt = now
    wake()
  }

  /** To be called when other nodes have come into view. */
  function wake(): void {
    // A running calm timer holds back frames, so calls from paints cannot cut its pause short; it
    // calls `wake` itself when it ends.
    if (running.size > 0 && !calmTimer.isRunning()) cancelFrame ??= needs.scheduleBeforeFrame(tick)
  }

  // A run that starts again during the fade takes back the same chrome at full alpha. Layout comes
  // before the step because the status text depends on the kind that layout stores.
  function showRun(state: NodeDisplayState, card: Size, context: ProgressContext): void {
    const chrome = (state.productionRunChrome ??= createRunChrome(acquireRunLightTextures()))
    if (!chrome.root.parent) addBelow(state, state.border ?? state.identity.root, chrome.root)
    chrome.exitStartedAt = null
    chrome.root.alpha = 1
    layoutRunChrome(chrome, card, cardRadius(card), context.descriptor.kind)
    running.set(state, context)
    step(state, context, performance.now())
    wake()
  }

  function endRun(state: NodeDisplayState, card: Size, descriptor: RunDescriptor): void {
    const chrome = state.productionRunChrome
    // Told to the estimator even when the node has no chrome; its answer decides whether a fade is
    // deserved.
    const succeeded = estimator.complete(state.nodeId, descriptor, performance.now())
    if (!chrome) return
    layoutRunChrome(chrome, card, cardRadius(card))
    // Paints go on during the fade and must not set its start anew, or it would never end.
    if (chrome.exitStartedAt !== null) return
    if (!succeeded || needs.getReducedMotion() || isFar() || !needs.isVisible(state.nodeId)) return removeChrome(state)
    chrome.exitStartedAt = performance.now()
    updateRunChromeStatus(chrome, buildRunFrame(chrome.exitStartedAt, 1, 'materializing'))
    // Without this a waiting calm timer would make `wake` do nothing, and the fade could start up
    // to half a second late.
    calmTimer.stop()
    wake()
  }

  /** Part of every paint; the presentation is null for what is no generation node. */
  function paint(state: NodeDisplayState, { source, frame }: CardInput, presentation: NodePresentation | null): void {
    if (!presentation) return removeChrome(state)
    const { kind, phase, runStage, runProgress: reported } = presentation
    const descriptor = describeRunForProgress(source.content, needs.workflowScopeKey, kind)
    const stage = runStage ?? (source.content.runStatus === 'queued' ? 'queued' : 'processing')
    if (phase === 'running') showRun(state, frame, { descriptor, stage, reported })
    else endRun(state, frame, descriptor)
  }

  function dispose(): void {
    cancelFrame?.()
    calmTimer.stop()
    // With no entries left, a late `wake` asks for no frame.
    running.clear()
    estimator.dispose()
  }

  return Object.freeze({ paint, wake, removeChrome, forgetNode: estimator.reset, dispose })
}
