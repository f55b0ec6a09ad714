import type { RunProjection, ThreadProjection } from '#shared/bridge/assistant-projection.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { ActionSource } from '#pages/assistant/cloud-actions/driver.ts'
import type { Conversation } from './conversation/conversation.ts'

export interface ThreadWatchNeeds {
  readonly bridge: Pick<DesktopBridge, 'assistantRuntimeCommand' | 'onAssistantRuntimeProjection'>
  readonly conversation: Pick<Conversation, 'getSnapshot'>
  readonly onThread: (source: ActionSource) => void
  readonly wait?: (milliseconds: number) => Promise<unknown>
}

/** An answer that streams in another thread must cost the page next to nothing. */
const READ_AGAIN_AFTER = 250
const MAX_FAILURES = 6
/** Older ones are looked at when the user opens them. */
const MAX_FIRST_READS = 20

const isOpen = (run: Pick<RunProjection, 'kind' | 'status'>) =>
  run.kind === 'model-task' && !isOneOf(run.status, TERMINAL_STATUSES)

/** Reads the threads that the panel does not show, as far as cloud runs may want something of the canvas in them. */
export function createThreadWatch({ bridge, conversation, onThread, wait = pause }: ThreadWatchNeeds) {
  /** With how often they could not be read. */
  const wanted = new Map<string, number>()
  /** They have other ways to the canvas, and many notices. */
  const loopRuns = new Set<string>()
  const openThreads = new Set<string>()
  let isStopped = false
  let isReading = false
  let wasListed = false
  let shownBefore = ''

  function noteOpen(threadId: string, runs: readonly Pick<RunProjection, 'kind' | 'status'>[]): void {
    if (runs.some(isOpen)) openThreads.add(threadId)
    else openThreads.delete(threadId)
  }

  /** False when something could not be read. The notice of an action is the last for as long as that waits. */
  function take(projection: ThreadProjection): boolean {
    if (projection.readFailed) return false
    const { runs = {}, thread } = projection
    if (!thread) return true
    const found: RunProjection[] = []
    for (const [runId, detail] of Object.entries(runs)) {
      if (detail.readFailed) return false
      if (detail.runtimeProtocol) loopRuns.add(runId)
      else found.push(detail.projection)
    }
    const { scope } = thread
    noteOpen(scope.threadId, found)
    onThread({ scope, runs: found, recoveries: thread })
    return true
  }

  async function read(): Promise<void> {
    if (isReading) return
    isReading = true
    for (const [threadId, failures] of wanted) {
      const { place, threadId: shown } = conversation.getSnapshot()
      if (isStopped || !place) break
      wanted.delete(threadId)
      if (threadId === shown) continue
      const command = { type: 'read-thread', scope: { ...place.scope, threadId } } as const
      const answer = await bridge.assistantRuntimeCommand(command).catch(() => null)
      if (isStopped) break
      const wasRead = answer?.ok === true && take(answer.projection)
      await wait(READ_AGAIN_AFTER * 2 ** failures)
      if (!wasRead && failures < MAX_FAILURES && !wanted.has(threadId)) wanted.set(threadId, failures + 1)
    }
    isReading = false
  }

  const stopListening = bridge.onAssistantRuntimeProjection(({ canvasScopeDigest, runId, threadId }) => {
    const { canvasScopeDigest: shown, threadId: shownThread } = conversation.getSnapshot()
    if (canvasScopeDigest !== shown || threadId === shownThread || loopRuns.has(runId ?? '')) return
    wanted.set(threadId, 0)
    void read()
  })

  return Object.freeze({
    /** Whenever the conversation has changed. */
    follow(): void {
      const { canvas, harnessRuns, phase, runs, thread, threadId } = conversation.getSnapshot()
      const active = thread?.activeRunId ?? ''
      const run = harnessRuns.has(active) ? undefined : runs[active]
      noteOpen(threadId, run ? [run] : [])
      // What the panel was about to read of the thread before is read here.
      if (shownBefore !== threadId && shownBefore) wanted.set(shownBefore, 0)
      shownBefore = threadId
      // The application may have ended in the middle of an action.
      if (!wasListed && phase === 'ready' && canvas) {
        wasListed = true
        for (const each of canvas.threads.slice(0, MAX_FIRST_READS)) wanted.set(each.threadId, 0)
      }
      void read()
    },
    hasOpenRun: () => openThreads.size > 0,
    stop(): void {
      isStopped = true
      stopListening()
    },
  })
}
