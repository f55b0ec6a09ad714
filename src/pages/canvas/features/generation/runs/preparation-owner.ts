/*
 * Shows a node as queued while its quote is being settled, and puts the earlier run fields back
 * when no run takes over. Each node gets one quote owner on first use, and that owner calls back
 * into begin, finish and onRefused. One map keeps the owners, the other the preparations in
 * progress, and the token given to begin must come back to finish. Callbacks that change a node
 * read it afresh first, so a run that has started meanwhile is left alone.
 */
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { GenerationNodeData } from '#shared/canvas/types.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { createQuoteOwner, type QuoteOwner } from '../quotes/quote-owner.ts'
import { liveNodeData, untilNoGesture } from './node-access.ts'
import { endedRunPatch, isBusy, NO_PROGRESS, restingStatus, type RunPatch, writeNodeRunPatch } from './run-patches.ts'

export interface PreparationOwner {
  /** A node's quote owner outlives its editor. */
  readonly get: (nodeId: string) => QuoteOwner
  /** When the user asked for the run, so that the node's timer does not start again. */
  readonly runRequestedAt: (nodeId: string, now: number, preferStored?: boolean) => number
  /** Takes the mark from nodes that show a preparation which nobody owns, as after a reload. */
  readonly clearAbandoned: (nodeIds: Iterable<string>) => void
  readonly dispose: () => void
}

interface ActivePreparation {
  readonly token: object
  readonly startedAt: number
  readonly previous: RunPatch
}

/**
 * A queued node that already has a key, a task or an assistant as its owner counts as busy, so it
 * belongs to a run and not to a preparation.
 */
const isOnlyPrepared = (data: GenerationNodeData | undefined): data is GenerationNodeData =>
  data?.runStatus === 'queued' && !isBusy(data)

/**
 * A node that is already queued carries a leftover mark. Restoring that would leave it queued for
 * good, so it goes to 'done' or 'idle' instead.
 */
function fieldsToRestore(data: GenerationNodeData): RunPatch {
  if (data.runStatus === 'queued') return { ...NO_PROGRESS, runMessage: undefined, runStatus: restingStatus(data) }
  const { runStatus, runStage, runMessage, runProgress, runStartedAt, runRequestedAt } = data
  return { runStatus, runStage, runMessage, runProgress, runStartedAt, runRequestedAt }
}

/** Marks nodes of one canvas while their price is confirmed, and takes the mark back when no run follows. */
export function createNodeRunPreparationOwner(session: CanvasSceneSession): PreparationOwner {
  const quoteOwners = new Map<string, QuoteOwner>()
  const active = new Map<string, ActivePreparation>()
  let disposed = false

  // After dispose each node reads as absent, which makes begin refuse and keeps finish and
  // onRefused from writing.
  const read = (nodeId: string) => (disposed ? undefined : liveNodeData(session, nodeId))

  function begin(nodeId: string, token: object): boolean {
    const data = read(nodeId)
    // One preparation per node: a second begin is refused until finish has removed the first.
    if (!data || isBusy(data) || active.has(nodeId)) return false
    const startedAt = Date.now()
    active.set(nodeId, { token, startedAt, previous: fieldsToRestore(data) })
    const mark: RunPatch = {
      runStatus: 'queued',
      runStage: 'submitting',
      runMessage: '正在准备生成…',
      runStartedAt: startedAt,
      runRequestedAt: startedAt,
      runProgress: undefined,
    }
    const marked = session.patchNodeContent(nodeId, mark, { persistence: 'persistent-system', immediate: true })
    // Without this, a patch that the scene did not take would leave an entry that blocks the
    // node's next begin.
    if (!marked) active.delete(nodeId)
    return marked
  }

  function finish(nodeId: string, token: object): void {
    const preparation = active.get(nodeId)
    // A late finish with an older token must not end the preparation that replaced it.
    if (preparation?.token !== token) return
    active.delete(nodeId)
    const data = read(nodeId)
    // The start time doubles as the mark's signature: if the node is busy or shows another request
    // time, the old fields would overwrite newer ones.
    if (isOnlyPrepared(data) && data.runRequestedAt === preparation.startedAt)
      writeNodeRunPatch(session, nodeId, preparation.previous)
  }

  function createFor(nodeId: string): QuoteOwner {
    const owner = createQuoteOwner({
      begin: (token) => begin(nodeId, token),
      finish: (token) => finish(nodeId, token),
      isCurrent: () => isOnlyPrepared(read(nodeId)),
      isHandoffBlocked: () => session.sceneStore.hasActiveGesture(),
      untilHandoffFree: () => untilNoGesture(session),
      onRefused(sentence) {
        const data = read(nodeId)
        if (data && !isBusy(data))
          writeNodeRunPatch(
            session,
            nodeId,
            endedRunPatch(userSentence(sentence, '暂时无法确认费用，本次没有生成，请重试。')),
          )
      },
    })
    quoteOwners.set(nodeId, owner)
    return owner
  }

  return Object.freeze<PreparationOwner>({
    get: (nodeId) => quoteOwners.get(nodeId) ?? createFor(nodeId),
    runRequestedAt(nodeId, now, preferStored = false) {
      const data = read(nodeId)
      const prepared = isOnlyPrepared(data) ? active.get(nodeId)?.startedAt : undefined
      const stored = preferStored ? (data?.runRequestedAt ?? data?.runStartedAt) : undefined
      // The preparation's time goes before the stored one, and zero or a future time is passed
      // over. With now at 1000, a preparation at 900 gives 900; with none and a stored 1200, the
      // answer is 1000.
      return [prepared, stored].find((time) => time !== undefined && time > 0 && time <= now) ?? now
    },
    clearAbandoned(nodeIds) {
      for (const nodeId of nodeIds) {
        const data = read(nodeId)
        if (active.has(nodeId) || !isOnlyPrepared(data)) continue
        writeNodeRunPatch(session, nodeId, {
          ...NO_PROGRESS,
          runStatus: restingStatus(data),
          runMessage: '上次准备已结束，可重新发送。',
        })
      }
    },
    dispose() {
      // Set before the owners are disposed, so that a callback they make on the way out finds no
      // node to write to.
      disposed = true
      for (const owner of quoteOwners.values()) owner.dispose()
      quoteOwners.clear()
      active.clear()
    },
  })
}
