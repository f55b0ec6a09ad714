/*
 * Follows a generated file from its status event to the first drawn frame in which its node is on
 * screen. A status that fits the current snapshot puts the node in the waiting map and requests a
 * frame; the frame call then tests the waiting nodes against the viewport and issues the final
 * stage. Issued stages are remembered by key, so repeated events send nothing new while the key is
 * kept. Reports pass through one queue, and the facts are checked again before each attempt,
 * except for failures.
 */
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { currentAsset } from '#shared/canvas/presentation/generation-presentations.ts'
import type { PresentedSource } from '#shared/canvas/presentation/media-presentations.ts'
import { presentedSourceIdentity, projectNodePresentation } from '#shared/canvas/presentation/node-presentation.ts'
import type { RuntimeNode, SceneSnapshot, SceneViewport } from '#shared/canvas/scene/types.ts'
import { frameToScreen } from '#shared/canvas/scene/viewport.ts'
import type { Frame, MediaKind } from '#shared/canvas/types.ts'
import { createQueue } from '#shared/kit/waiting.ts'

// Tells the main process when a generated file became ready and when a frame showing it was drawn on screen.

export type ObservationStage = 'media-source-ready' | 'image-render-frame' | 'media-render-frame' | 'failed'

export interface PresentationFrameObserverNeeds {
  readonly snapshot: () => Pick<SceneSnapshot, 'nodesById'>
  readonly scopeKey: string
  /**
   * An answer that is not ok and a rejection both lead to the next attempt.
   */
  readonly report: (nodeId: string, contentSha256: string, stage: ObservationStage) => Promise<{ readonly ok: boolean }>
  readonly wait: (milliseconds: number) => Promise<void>
  readonly requestFrame: (nodeId: string) => void
}

type View = Omit<SceneViewport, 'deviceScaleFactor'>

export interface PresentationFrameObserver {
  /** Answers whether it took the event. */
  readonly status: (event: PresentedSource & { readonly status: string }) => boolean
  /** Called for every drawn frame; the providers are asked only while a node waits. */
  readonly frame: (
    viewport: View,
    visibleNodeIds: () => Iterable<string>,
    frameOfNode: (nodeId: string) => Frame | null | undefined,
  ) => void
  readonly flush: () => Promise<void>
  readonly dispose: () => void
}

interface MediaFacts extends PresentedSource {
  readonly digest: string
  readonly kind: MediaKind
}

const MAX_WAITING_NODES = 128
const MAX_ISSUED_KEYS = 512
/** The wait before each attempt. */
const ATTEMPT_DELAYS_MS = [0, 500, 1000]

function mediaFactsOf(node: RuntimeNode, scopeKey: string): MediaFacts | undefined {
  const { kind, pendingGeneratedArtifact } = node.content
  if (!isMediaKind(kind)) return undefined
  // A generated result that is still pending goes before the asset in the node's content.
  const asset = currentAsset(pendingGeneratedArtifact, kind) ?? currentAsset(node.content, kind)
  // Without an attempt, a parent task and a digest there is nothing to report against, so such
  // media are not observed.
  if (!asset?.generationAttemptId || !asset.parentTaskId || !asset.contentSha256) return undefined
  const presentation = projectNodePresentation(node, scopeKey)
  if (!presentation) return undefined
  return { nodeId: node.id, sourceIdentity: presentedSourceIdentity(presentation), digest: asset.contentSha256, kind }
}

const frameStageOf = ({ kind }: MediaFacts): ObservationStage =>
  kind === 'image' ? 'image-render-frame' : 'media-render-frame'

/**
 * The frame is already in screen coordinates, so the view is compared as a plain rectangle with
 * its corner at 0, 0.
 */
const isOnScreen = (frame: Frame, view: View) => framesIntersect(frameToScreen(frame, view), { ...view, x: 0, y: 0 })

/**
 * Removes one key at most, which is enough because it follows each single insertion: the 513th
 * issued key pushes out the first.
 */
function dropOldestBeyond(limit: number, keyed: Set<string> | Map<string, unknown>): void {
  const [oldest] = keyed.keys()
  if (oldest !== undefined && keyed.size > limit) keyed.delete(oldest)
}

export function createPresentationFrameObserver(needs: PresentationFrameObserverNeeds): PresentationFrameObserver {
  // Keyed by node id, so a newer source of the same node replaces the older one.
  const waiting = new Map<string, MediaFacts>()
  const issued = new Set<string>()
  // `frame` runs for every drawn frame, so the facts of an unchanged node are not worked out again.
  const factsByNode = new WeakMap<RuntimeNode, MediaFacts | undefined>()
  const inTurn = createQueue()
  let disposed = false

  function currentFacts({ nodeId, sourceIdentity }: PresentedSource): MediaFacts | undefined {
    const node = needs.snapshot().nodesById.get(nodeId)
    if (!node) return undefined
    // Tests with has, because undefined is a remembered answer too. This relies on a changed node
    // being a new object; one altered in place would keep its old facts.
    if (!factsByNode.has(node)) factsByNode.set(node, mediaFactsOf(node, needs.scopeKey))
    const facts = factsByNode.get(node)
    return facts?.sourceIdentity === sourceIdentity ? facts : undefined
  }

  async function send(facts: MediaFacts, stage: ObservationStage): Promise<void> {
    // The first attempt goes out at once, the second 500 ms after a failure and the third 1000 ms
    // after the next. Then the stage is given up without an error.
    for (const delay of ATTEMPT_DELAYS_MS) {
      if (delay > 0) await needs.wait(delay)
      // The node may have taken another source during the wait, and then the report is pointless.
      // A failure is still told, whatever the node shows by now.
      if (disposed || (stage !== 'failed' && !currentFacts(facts))) return
      try {
        if ((await needs.report(facts.nodeId, facts.digest, stage)).ok) return
      } catch {
        // Counts as a failed attempt.
      }
    }
  }

  const keyOf = ({ nodeId, sourceIdentity }: MediaFacts, stage: ObservationStage) =>
    [nodeId, sourceIdentity, stage].join(':')

  function issue(facts: MediaFacts, stage: ObservationStage): void {
    const key = keyOf(facts, stage)
    if (issued.has(key)) return
    // Recorded before sending, so a stage is not queued again while its report waits its turn, nor
    // after its attempts have run out.
    issued.add(key)
    dropOldestBeyond(MAX_ISSUED_KEYS, issued)
    // The wait stands outside the try block and may reject; the catch keeps that from becoming an
    // unhandled rejection.
    inTurn(() => send(facts, stage)).catch(() => {})
  }

  return Object.freeze<PresentationFrameObserver>({
    status(event) {
      const facts = disposed ? undefined : currentFacts(event)
      if (!facts) return false
      if (event.status === 'failed') {
        waiting.delete(facts.nodeId)
        issue(facts, 'failed')
        return true
      }
      // In a collapsed group and without WebGL each frame paints the node, which says again that its picture is there.
      const isAwaited = waiting.get(facts.nodeId)?.sourceIdentity === facts.sourceIdentity
      // Without this check every repaint would request another frame, which would paint the node
      // and bring the same event again.
      if (isAwaited || issued.has(keyOf(facts, frameStageOf(facts)))) return true
      // Deleting first moves the node to the end of the map, where it counts as the newest.
      waiting.delete(facts.nodeId)
      waiting.set(facts.nodeId, facts)
      dropOldestBeyond(MAX_WAITING_NODES, waiting)
      // Images skip this stage and are reported only once drawn.
      if (facts.kind !== 'image') issue(facts, 'media-source-ready')
      needs.requestFrame(facts.nodeId)
      return true
    },
    frame(viewport, visibleNodeIds, frameOfNode) {
      if (waiting.size === 0) return
      const visible = new Set(visibleNodeIds())
      for (const [nodeId, facts] of waiting) {
        const frame = visible.has(nodeId) ? frameOfNode(nodeId) : undefined
        // Outdated facts are dropped even when the node is out of sight. Nodes that are current
        // but not on screen stay for a later frame. Deleting from a Map while looping over it is
        // allowed.
        if (!currentFacts(facts)) waiting.delete(nodeId)
        else if (frame && isOnScreen(frame, viewport)) {
          issue(facts, frameStageOf(facts))
          waiting.delete(nodeId)
        }
      }
    },
    // An empty task at the end of the queue finishes after the reports queued before it.
    flush: () => inTurn(() => {}),
    dispose() {
      // A report between two attempts sees this flag after its wait and stops.
      disposed = true
      waiting.clear()
      issued.clear()
    },
  })
}
