/*
 * Performs an action under observation and turns what was observed into the capture that a report
 * keeps. `observe` supplies frames, work counters and the detail budget, while the scene, the
 * document and the media sessions are read here once the action is over. If the action or its
 * observation rejects, there is no capture at all.
 */
import { isMediaKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import type { StandardCapture } from '#shared/measuring/standard-report.ts'
import type { StandardScenarioId } from '#shared/measuring/ids.ts'
import type { RunTurn } from '../producers.ts'
import { observe, sumOf } from './observe.ts'

/**
 * Searches the whole document, so elements of the shell around the canvas count too.
 */
const countElements = (selector: string) => document.querySelectorAll(selector).length

/** Does something with the canvas, and answers what is reported of every run. */
export async function captureRun<Result>(
  { canvas, runIndex }: RunTurn,
  act: () => Promise<Result>,
): Promise<{ readonly result: Result; readonly capture: StandardCapture }> {
  const { session, workspace, context, timeToInteractiveMs } = canvas
  const startedAt = new Date().toISOString()
  const { result, metric, diagnostics } = await observe(canvas, act)
  // Everything not named here goes into `renderTrace` through `work`. A field that is added to the
  // metric turns up in the report by itself unless it is taken out here.
  const { frames, frameCount, durationMs, detailBudget, ...work } = metric
  const { peak, end } = detailBudget
  // Read after the action, so the declared counts are those of the canvas it leaves behind.
  const { nodesById, edgesById } = session.sceneStore.getSnapshot()
  const { sessionStore } = workspace.media
  // Plain counts of activity are those at the end, and the ones with `max` are peaks over the
  // observation. `memorySamples` stays empty here; a memory round puts its own list in its place.
  const capture: StandardCapture = {
    schemaVersion: 1,
    captureId: crypto.randomUUID(),
    runIndex,
    scenarioId: context.request.scenarioId as StandardScenarioId,
    startedAt,
    endedAt: new Date().toISOString(),
    durationMs,
    timeToInteractiveMs,
    visibility: document.visibilityState,
    declaredCounts: {
      nodeCount: nodesById.size,
      edgeCount: edgesById.size,
      mediaCount: [...nodesById.values()].filter((node) => isMediaKind(resolveNodeKind(node))).length,
    },
    metrics: { frameCount, frames },
    renderTrace: {
      ...work,
      nodeMounts: sumOf(diagnostics.residentMountKinds),
      nodeUnmounts: sumOf(diagnostics.residentUnmountKinds),
    },
    activity: {
      mountedNodes: end.mountedNodes,
      maxMountedNodes: peak.maxMountedNodes,
      effectiveVisibleNodes: end.effectiveVisibleNodes,
      maxEffectiveVisibleNodes: peak.maxEffectiveVisibleNodes,
    },
    dom: {
      elements: countElements('*'),
      canvases: countElements('canvas'),
      videos: countElements('video'),
      sounds: countElements('audio'),
    },
    mediaPlayback: {
      elements: sessionStore.getRetainedSessionKeys().size,
      playing: end.activeMediaNodes,
      maxPlaying: peak.maxActiveMediaNodes,
    },
    memorySamples: [],
  }
  return { result, capture }
}
