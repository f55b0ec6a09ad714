/*
 * Drives the extraction of frames from a video node and brings the pictures onto the canvas. Each
 * piece of work is a turn, and `takeTurn` admits one at a time: `extract` saves the canvas and
 * sends 'start', `takeBack` sends 'recover' or 'resume', and both pass the answer to `bringHome`.
 * That installs the pictures, saves, and only then commits, so that work which breaks off earlier
 * stays pending and can be taken back. `current` holds the running turn, the store what the page
 * shows.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import {
  FRAME_SOURCE_CHANGED,
  type FrameAnswer,
  type FrameCommand,
  FRAMES_FAILED,
  FRAMES_UNSAVED,
  isFinished,
  type LocalFrameOperation,
  PAGE_OPERATION_PREFIX,
} from '#shared/bridge/video-frames.ts'
import type { DerivedArtifactSession } from '#shared/canvas/derived/derived-commit.ts'
import { installDerivedFrameArtifacts } from '#shared/canvas/derived/frame-install.ts'
import { frameRecords } from '#shared/canvas/derived/frame-result.ts'
import type { FrameMode } from '#shared/media/decoding/jobs.ts'
import { orNull } from '#shared/kit/records.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'

const CANVAS_UNSAVED = '画布尚未保存，请保存后再抽帧。'
const NOT_PLACED = '抽帧图片暂时无法放入画布，请稍后接回结果。'

export interface FrameCaptureSnapshot {
  readonly busyNodeId: string | null
  /** Begun on this canvas and neither committed nor stopped. */
  readonly pending: readonly LocalFrameOperation[]
  readonly errorNodeId: string | null
  readonly error: string
}

/**
 * `isCurrent` and `canEditNode` are asked again after waiting, so they must answer for the present
 * moment. `persist` answers false when the canvas could not be saved.
 */
export interface FrameCaptureNeeds {
  readonly session: DerivedArtifactSession
  readonly scopeKey: string
  readonly getClient: () => DesktopBridge['localVideoFrames'] | undefined
  readonly isCurrent: () => boolean
  readonly canEditNode: (nodeId: string) => boolean
  readonly persist: (scopeKey: string) => Promise<boolean>
  readonly getTitle: () => string
  readonly getInteractionRevision: () => number | null
  /** The scene takes no new nodes in the middle of a gesture. */
  readonly untilGestureEnds: () => Promise<void>
  readonly onSceneChange: (nodeIds: readonly string[]) => void
  readonly onActivity: (isRunning: boolean) => void
  readonly focus: (nodeIds: readonly string[], interactionRevision: number) => void
}

/** One extraction is under way at a time. The operations never reject: a failure shows in the snapshot. */
export interface VideoFrameCaptureController extends ReadableStore<FrameCaptureSnapshot> {
  readonly extract: (nodeId: string, mode: FrameMode) => Promise<void>
  readonly stop: () => Promise<void>
  /** Takes back the node's oldest pending result, a stopped one too. */
  readonly recoverNode: (nodeId: string) => Promise<void>
  /** Finishes what a crash or a change of canvas interrupted. What the user stopped stays pending. */
  readonly recoverPending: () => Promise<void>
  readonly dispose: () => void
}

interface Turn {
  readonly operationId: string
  readonly nodeId: string
  /** Null for work that the user did not ask for just now: the camera then stays. */
  readonly interactionRevision: number | null
  isStopped: boolean
}

/** A sentence for the user; the empty text when the work has ended well, or was stopped. */
type Problem = string

const problemOf = (answer: FrameAnswer): Problem => (answer.ok || answer.stopped ? '' : answer.error)

export function createVideoFrameCaptureController(needs: FrameCaptureNeeds): VideoFrameCaptureController {
  const { session, scopeKey } = needs
  const store = createStore<FrameCaptureSnapshot>({ busyNodeId: null, pending: [], errorNodeId: null, error: '' })
  const update = (change: Partial<FrameCaptureSnapshot>) => store.set({ ...store.getSnapshot(), ...change })
  // To be asked after an await and before touching the scene: the user may have stopped or left
  // meanwhile.
  const mayGoOn = (turn: Turn) => needs.isCurrent() && !turn.isStopped
  let current: Turn | null = null

  async function send(command: FrameCommand): Promise<FrameAnswer> {
    // Without a client the whole chain, `catch` included, is skipped and gives undefined. That and
    // a rejected call both end as the plain failure below, so callers need no `try`.
    const answer = await needs
      .getClient()?.({ ...command, workflowScopeKey: scopeKey })
      .catch(() => undefined)
    return answer ?? { ok: false, error: FRAMES_FAILED, stopped: false, recoveryRequired: false }
  }

  async function refreshPending(): Promise<void> {
    if (!needs.isCurrent()) return
    const answer = await send({ action: 'list' })
    // When the list cannot be had, the last known one stays.
    if (answer.ok && answer.operations) update({ pending: answer.operations.filter((known) => !isFinished(known)) })
  }

  async function bringHome(turn: Turn, answer: FrameAnswer): Promise<Problem> {
    if (!answer.ok) return problemOf(answer)
    const { operation } = answer
    // An operation in another state has no pictures to place, which is not an error.
    if (operation?.state !== 'materialized' || !operation.result) return ''
    const { result, startedAt, operationId } = operation
    await needs.untilGestureEnds()
    // Last point at which a stop or a change of canvas leaves the scene untouched. The result
    // stays uncommitted and shows up as pending.
    if (!mayGoOn(turn)) return ''
    if (!needs.canEditNode(turn.nodeId)) return NOT_PLACED
    const isInstalled = orNull(() => installDerivedFrameArtifacts(session, result, startedAt, needs.getTitle()))
    // Null and false are different failures and get different sentences.
    if (!isInstalled) return isInstalled === null ? FRAME_SOURCE_CHANGED : NOT_PLACED

    const nodeIds = frameRecords(result).map(({ nodeId }) => nodeId)
    needs.onSceneChange(nodeIds)
    if (turn.interactionRevision !== null) needs.focus(nodeIds, turn.interactionRevision)
    // From here on a stop comes too late: the pictures are on the canvas.
    if (!(await needs.persist(scopeKey))) return FRAMES_UNSAVED
    // The commit tells the main process that the result is no longer needed for recovery, so it
    // must follow a successful save.
    return needs.isCurrent() ? problemOf(await send({ action: 'commit', operationId })) : ''
  }

  // Returns without a word when another turn runs; callers that want their work done have to wait
  // for that turn.
  async function takeTurn(order: Omit<Turn, 'isStopped'>, work: (turn: Turn) => Promise<Problem>): Promise<void> {
    if (current || !needs.isCurrent()) return
    // Set before the first await, so a second call in the same moment already finds it.
    current = { ...order, isStopped: false }
    update({ busyNodeId: order.nodeId, errorNodeId: null, error: '' })
    needs.onActivity(true)
    const error = await work(current).catch(() => FRAMES_FAILED)
    // The list is renewed while the turn still counts as busy, so the node is not shown as free
    // beside an outdated list.
    await refreshPending()
    current = null
    update({ busyNodeId: null, errorNodeId: error ? order.nodeId : null, error })
    needs.onActivity(false)
  }

  async function extract(nodeId: string, mode: FrameMode): Promise<void> {
    if (!needs.canEditNode(nodeId)) return
    // Named here and not by the main process, so that `stop` can refer to the operation while
    // 'start' is still unanswered.
    const operationId = `${PAGE_OPERATION_PREFIX}${crypto.randomUUID()}`
    // The interaction revision is taken before the save and the extraction, so `focus` learns at
    // which point the user asked.
    await takeTurn({ operationId, nodeId, interactionRevision: needs.getInteractionRevision() }, async (turn) => {
      // The main process takes the video from the saved canvas.
      const isSaved = await needs.persist(scopeKey)
      if (!mayGoOn(turn)) return ''
      return isSaved ? bringHome(turn, await send({ action: 'start', operationId, nodeId, mode })) : CANVAS_UNSAVED
    })
  }

  function takeBack(operation: LocalFrameOperation, action: 'recover' | 'resume'): Promise<void> {
    const { operationId, sourceNodeId: nodeId } = operation
    // 'resume' is the user's own request and may move the camera; 'recover' runs unasked and
    // passes null.
    const interactionRevision = action === 'resume' ? needs.getInteractionRevision() : null
    return takeTurn({ operationId, nodeId, interactionRevision }, async (turn) =>
      bringHome(turn, await send({ action, operationId })),
    )
  }

  return Object.freeze<VideoFrameCaptureController>({
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    extract,
    async stop() {
      if (!current || current.isStopped) return
      // Marked before the message goes out, so the turn places nothing even if its pictures arrive
      // before the pause is answered. The turn then ends by itself, with no error.
      current.isStopped = true
      await send({ action: 'pause', operationId: current.operationId })
      await refreshPending()
    },
    async recoverNode(nodeId) {
      const operation = store.getSnapshot().pending.find(({ sourceNodeId }) => sourceNodeId === nodeId)
      if (operation && needs.canEditNode(nodeId)) await takeBack(operation, 'resume')
    },
    async recoverPending() {
      await refreshPending()
      // The loop walks the list as it was at the start; each turn replaces the one in the store.
      // Every turn is awaited, because `takeTurn` would turn away the next one otherwise.
      for (const operation of store.getSnapshot().pending) {
        // A prepared operation has no pictures to place, so it can be settled even when its node
        // is not editable.
        const canBeSettled = operation.state === 'prepared' || needs.canEditNode(operation.sourceNodeId)
        if (canBeSettled && !operation.paused) await takeBack(operation, 'recover')
      }
    },
    dispose() {
      // Not awaited; `send` turns a rejection into an answer, so none is left unhandled.
      if (current) void send({ action: 'cancel', operationId: current.operationId })
    },
  })
}
