/*
 * Queues scene changes and page errors and hands them to the bridge as batches under one activity
 * token. `add` merges a change into the last entry or appends it and arms one timer; `flush` takes
 * the whole queue once there is a token, no batch is on its way and no gesture is in the way;
 * `send` arms the timer again for what came in meanwhile. Entries that overflow or fail to arrive
 * are only counted, and the count travels on a later batch.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { SceneStore, TransactionActivity } from '#shared/canvas/scene/types.ts'
import { createDisposalStore, type Release } from '#shared/kit/disposal.ts'
import { unique } from '#shared/kit/values.ts'
import type { RenderFailureRecord } from '../../../engine/renderer/render-failure-report.ts'

// Tells the main process in small batches what happened on the shown canvas: which kinds of changes, and errors of the
// page without their texts. Nobody is told when that fails.

const MAX_QUEUED = 32
const MAX_NODE_IDS = 32
const MAX_DROPPED = 999_999
const FLUSH_MS = 1_000
const RETRY_MS = 1_000
const MAX_ATTEMPTS = 5
const GESTURE_PAUSE_MS = 100
const MAX_DEFERRED_MS = 3_000
const POSITION = /:(\d+):(\d+)$/

interface PageError {
  readonly stage: 'client-error'
  readonly source: 'renderer'
  readonly status: 'failed'
  readonly code: 'RENDERER_ERROR' | 'UNHANDLED_REJECTION'
  readonly rendererPhase: RenderFailureRecord['phase'] | 'global' | 'promise-rejection'
  readonly errorKind?: RenderFailureRecord['errorName']
  readonly scriptPositions?: readonly { readonly line: number; readonly column: number }[]
}

type CanvasChange = TransactionActivity & { readonly stage: 'canvas-change' }

interface QueueFacts {
  readonly rendererAt: number
  readonly monotonicMs: number
  readonly eventCount?: number
  readonly elapsedMs?: number
  readonly droppedEventCount?: number
}

type Queued = (CanvasChange | PageError) & QueueFacts

/**
 * Revisions and node names are left out on purpose: they differ between changes that may still
 * merge.
 */
const SAME = ['stage', 'source', 'status', 'code', 'contentChanged', 'geometryChanged', 'selectionChanged'] as const

const isLike = (last: Queued | undefined, next: CanvasChange): last is CanvasChange & QueueFacts =>
  last?.stage === 'canvas-change' && SAME.every((key) => last[key] === next[key])

export interface ActivityRecorderNeeds {
  readonly bridge: Partial<Pick<DesktopBridge, 'beginDiagnosticActivity' | 'recordDiagnosticActivity'>>
  readonly scene: Pick<SceneStore, 'observeTransactions' | 'hasActiveGesture' | 'getSnapshot'>
  /** The page's errors. */
  readonly page: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>
}

export interface ActivityRecorder {
  readonly onRendererFailure: (failure: RenderFailureRecord | null) => void
  readonly stop: Release
}

export function attachDiagnosticActivityRecorder({ bridge, scene, page }: ActivityRecorderNeeds): ActivityRecorder {
  const { beginDiagnosticActivity, recordDiagnosticActivity } = bridge
  if (!beginDiagnosticActivity || !recordDiagnosticActivity) return { onRendererFailure() {}, stop() {} }
  // Function declarations are hoisted, so TypeScript does not carry the check above into them;
  // these constants hold the narrowed types.
  const record = recordDiagnosticActivity
  const begin = beginDiagnosticActivity
  const owned = createDisposalStore()
  let token = ''
  let isStopped = false
  let queue: Queued[] = []
  let dropped = 0
  let isSending = false
  let flushTimer: ReturnType<typeof setTimeout> | undefined
  let beginTimer: ReturnType<typeof setTimeout> | undefined

  const monotonic = () => Math.round(performance.now())
  // Counts queue entries, so an entry merged from three changes adds 1. The sum stays at
  // MAX_DROPPED once it gets there.
  const drop = (count: number) => void (dropped = Math.min(MAX_DROPPED, dropped + count))

  function armFlush(delayMs = FLUSH_MS): void {
    // A timer that already runs is kept, so a steady flow of events cannot push the flush further
    // and further back.
    flushTimer ??= setTimeout(flush, delayMs)
  }

  function merged(next: CanvasChange): boolean {
    // Only the newest entry is a candidate, which keeps the order of events. The merged entry
    // keeps the first change's times and `sceneRevisionBefore` and takes the last one's
    // `sceneRevisionAfter`: revisions 1 to 2 and 2 to 3 become 1 to 3 with an `eventCount` of 2.
    const last = queue.at(-1)
    if (!isLike(last, next)) return false
    const nodeIds = unique([...last.nodeIds, ...next.nodeIds])
    if (nodeIds.length > MAX_NODE_IDS) return false
    queue[queue.length - 1] = {
      ...last,
      sceneRevisionAfter: next.sceneRevisionAfter,
      nodeIds,
      eventCount: (last.eventCount ?? 1) + 1,
      elapsedMs: Math.max(0, monotonic() - last.monotonicMs),
    }
    return true
  }

  function add(event: CanvasChange | PageError): void {
    if (isStopped || (event.stage === 'canvas-change' && merged(event))) return
    // When full, the oldest entry gives way, so the queue holds the latest 32.
    if (queue.length >= MAX_QUEUED) {
      queue.shift()
      drop(1)
    }
    queue.push({ ...event, rendererAt: Date.now(), monotonicMs: monotonic() })
    armFlush()
  }

  const isInGesture = () => scene.hasActiveGesture() || scene.getSnapshot().interaction.kind !== 'idle'

  function flush(): void {
    clearTimeout(flushTimer)
    // Without this reset `armFlush` would take the spent timer for a running one and never arm
    // again.
    flushTimer = undefined
    const [oldest] = queue
    // No new timer is needed here: `start` flushes when the token comes, and `send` arms one when
    // it is done.
    if (!token || isSending || !oldest) return
    // The age of the oldest entry decides, so one long gesture, or several in a row, delays a
    // batch by about three seconds at most. After a stop there is no later chance, so the gesture
    // is ignored.
    if (!isStopped && isInGesture() && monotonic() - oldest.monotonicMs < MAX_DEFERRED_MS) {
      armFlush(GESTURE_PAUSE_MS)
      return
    }
    const batch = queue
    queue = []
    // The count rides on the batch's last entry. That entry exists, because an empty queue has
    // returned above.
    if (dropped > 0) batch.push({ ...batch.pop()!, droppedEventCount: dropped })
    dropped = 0
    void send(batch)
  }

  async function send(events: readonly Queued[]): Promise<void> {
    isSending = true
    try {
      const answer = await record({ activityToken: token, events })
      if (!answer.ok) drop(events.length)
    } catch {
      drop(events.length)
    }
    isSending = false
    if (!isStopped && queue.length > 0) armFlush()
  }

  async function start(attempt = 0): Promise<void> {
    // A rejected call counts like a refusal. Attempts run from 0 to 4, a second apart; after the
    // fifth the token stays empty and nothing is sent.
    const answer = await begin({}).catch(() => undefined)
    // The page may have let go of the recorder while the answer was on its way.
    if (isStopped) return
    if (answer?.ok && answer.activityToken) {
      token = answer.activityToken
      flush()
    } else if (attempt + 1 < MAX_ATTEMPTS) {
      beginTimer = setTimeout(() => void start(attempt + 1), RETRY_MS)
    }
  }

  function addError(error: Pick<PageError, 'code' | 'rendererPhase' | 'errorKind' | 'scriptPositions'>): void {
    add({ stage: 'client-error', source: 'renderer', status: 'failed', ...error })
  }

  function listen(type: string, error: Parameters<typeof addError>[0]): void {
    // The listener ignores the event it gets, so neither message nor stack can slip into the
    // entry.
    const listener = () => addError(error)
    page.addEventListener(type, listener)
    owned.add(() => page.removeEventListener(type, listener))
  }

  owned.add(scene.observeTransactions((activity) => add({ ...activity, stage: 'canvas-change' })))
  listen('error', { code: 'RENDERER_ERROR', rendererPhase: 'global' })
  listen('unhandledrejection', { code: 'UNHANDLED_REJECTION', rendererPhase: 'promise-rejection' })
  void start()

  return {
    onRendererFailure(failure) {
      if (!failure) return
      const { phase: rendererPhase, errorName: errorKind, locations } = failure
      const scriptPositions = locations.flatMap((location) => {
        const [, line, column] = POSITION.exec(location) ?? []
        return line && column ? [{ line: Number(line), column: Number(column) }] : []
      })
      addError({ code: 'RENDERER_ERROR', rendererPhase, errorKind, scriptPositions })
    },
    stop() {
      // Set before the flush, which then no longer waits for a gesture. The entries already queued
      // still go out if there is a token and no batch is on its way.
      isStopped = true
      owned.dispose()
      clearTimeout(beginTimer)
      flush()
    },
  }
}
