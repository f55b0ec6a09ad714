/*
 * Leads the view from one medium to the next and counts, by kind, how many were seen and how many
 * became ready. Status events collect in `told` from the start, and each look joins them with what
 * the page's elements and the engine's layer say. One look takes in everything visible, so the
 * tour passes over media that an earlier stop has already shown. The counts are made from the sets
 * once the listener has stopped.
 */
import type { MediaKind } from '#shared/media/media-kinds.ts'
import type { MediaVisualMetrics } from '#shared/measuring/v3-report.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { listMediaNodes, readActivity, readElements, type MediaNode } from '../media/media-snapshot.ts'
import { nextFrame } from '../script/frames.ts'
import { centreOf, rest, showView } from '../script/stage.ts'

const ZOOM = 0.4
/** A medium that does not show by then is left for the next. */
const LONGEST_LOOK_MS = 5_000
/** A user's canvas may have hundreds of them. */
const LONGEST_TOUR_MS = 60_000

/** Media load only near the view, so this goes to see them all. */
export async function seeMedia(canvas: MeasuredCanvas): Promise<MediaVisualMetrics> {
  const { root, workspace } = canvas
  const media = listMediaNodes(canvas)
  const told = new Map<string, 'loading' | 'ready' | 'failed'>()
  const stop = canvas.listen({ onMediaVisualStatus: (nodeId, _kind, status) => void told.set(nodeId, status) })
  const [observed, ready, failed] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const startedAt = performance.now()

  function show({ node }: MediaNode): void {
    const { x, y } = centreOf(node.frame)
    const { clientHeight, clientWidth } = root
    // The view's x and y are offsets in pixels of the root. With a root 1000 wide and a centre at
    // 500, x is 500 - 500 * 0.4 = 300, which puts the centre at 500 * 0.4 + 300 = 500, the middle.
    showView(canvas, { x: clientWidth / 2 - x * ZOOM, y: clientHeight / 2 - y * ZOOM, zoom: ZOOM })
  }

  /** Answers whether all that is in view has come or failed. */
  function look(): boolean {
    const recognizable = new Set(
      readElements(canvas).nodes.flatMap((node) => (node.recognizable.total > 0 ? node.nodeId : [])),
    )
    const layer = workspace.engine.getSnapshot()?.materialNodeLayer
    const inView = readActivity(canvas).nodes.filter(({ viewportLevel }) => viewportLevel === 'visible')
    for (const { nodeId } of inView) {
      observed.add(nodeId)
      // Either sign of success is enough, and both are asked before failure, so a medium that can
      // be recognized is ready whatever its last status was.
      if (recognizable.has(nodeId) || told.get(nodeId) === 'ready') ready.add(nodeId)
      else if (told.get(nodeId) === 'failed' || layer?.hasFailedTexture(nodeId)) failed.add(nodeId)
    }
    // With nothing visible this is true at once, so such a stop does not use up its time.
    return inView.every(({ nodeId }) => ready.has(nodeId) || failed.has(nodeId))
  }

  try {
    for (const each of media) {
      if (observed.has(each.node.id)) continue
      // Asked only between two media, so the tour can last longer than this by one stop.
      if (performance.now() - startedAt > LONGEST_TOUR_MS) break
      show(each)
      await rest(canvas)
      const lookedAt = performance.now()
      // At least one look is made at each stop, and then one a frame until all is settled or time
      // is up.
      while (!look() && performance.now() - lookedAt < LONGEST_LOOK_MS) await nextFrame()
    }
  } finally {
    stop()
  }
  const count = (wanted: MediaKind, among: ReadonlySet<string>) =>
    media.filter(({ kind, node }) => kind === wanted && among.has(node.id)).length
  return {
    failed: failed.size,
    imageObserved: count('image', observed),
    videoObserved: count('video', observed),
    audioObserved: count('audio', observed),
    imageReady: count('image', ready),
    videoReady: count('video', ready),
    audioReady: count('audio', ready),
  }
}
