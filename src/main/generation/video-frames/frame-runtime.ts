/*
 * Runs the life of a frame extraction from `start` to `commit`. A start reads the video, records
 * the operation as prepared, has the frames captured, stages them and promotes them to final
 * images; `commit` follows in a later call, when the saved canvas shows them. The slow parts,
 * reading and decoding, run outside the root's turn, so each later turn reads the record again and
 * checks the signal or the source before it goes on. `recover` and `resume` enter the same path at
 * its last part, `materialize`. The set `running` tells a prepared record that is still being
 * worked on from an abandoned one.
 */
import type { LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import { verifyFramesInstalled } from '#shared/canvas/derived/frame-result.ts'
import type { OriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import type { FrameMode } from '#shared/media/decoding/jobs.ts'
import { findCanvas } from '../delivery/results/saved-canvas.ts'
import { workflowPayloadDigest } from '#main/storage/projects/canvases/canvas-file.ts'
import type { FrameCanvasOwner } from './canvas-owner.ts'
import type { CaptureVideoFrames } from './capture-view.ts'
import { fail } from '../records/video-frames/failures.ts'
import * as frameFiles from './frame-files.ts'
import { cleanup, type OperationContext, promote, verifyFrameFiles } from './frame-files.ts'
import { listOperations } from './frame-store.ts'
import { isPausable, isSameValue, SCHEMA } from '../records/video-frames/operation-record.ts'
import { readOriginalVideo, type ReadRemoteMedia } from './source-video.ts'

export interface FrameRuntimeNeeds {
  readonly captureVideoFrames: CaptureVideoFrames
  /** Without it, only a video inside the canvas root can be used. */
  readonly readRemoteMedia?: ReadRemoteMedia
  /**
   * Clock for `startedAt` and `completedAt`; `Date.now` when left out.
   */
  readonly now?: () => number
}

export interface StartOrder {
  readonly operationId: string
  readonly nodeId: string
  readonly mode: FrameMode
  /** For a caller that has planned with a certain video. */
  readonly expectedSelection?: OriginalVideoSelection
}

type Step = (owner: FrameCanvasOwner, operationId: string) => Promise<LocalFrameOperation>

/** Each operation answers the record as it stands afterwards. */
export interface LocalFrameRuntime {
  readonly start: (owner: FrameCanvasOwner, order: StartOrder, signal: AbortSignal) => Promise<LocalFrameOperation>
  /**
   * Finishes a staged operation that is not paused. A prepared one that no start is working on is
   * recorded as stopped, and the call then fails with `STOPPED`.
   */
  readonly recover: Step
  /**
   * Like `recover`, but lifts a pause first.
   */
  readonly resume: Step
  /**
   * Pauses a record that can be paused; one that is still prepared is stopped for good instead.
   */
  readonly pause: Step
  /** After the page has saved the canvas with the frames' nodes. */
  readonly commit: Step
  readonly list: (owner: FrameCanvasOwner) => Promise<LocalFrameOperation[]>
}

type RecordStep = (context: OperationContext, record: LocalFrameOperation) => LocalFrameOperation

/** An operation that was stopped early enough has no record at all. */
function withRecord(owner: FrameCanvasOwner, operationId: string, step: RecordStep): Promise<LocalFrameOperation> {
  // `withRoot` may hand over a context without a store, which no step here can work with. The step
  // gets a context whose `store` is certain, along with the record as stored at this moment.
  return owner.withRoot(operationId, (context) => {
    const store = context.store ?? fail('IDENTITY')
    return step({ ...context, store }, store.read() ?? fail('STOPPED'))
  })
}

/** Marks a failure that comes after `beginWriting`: files or the record may then have changed without proof. */
async function trackingEffects<Value>(work: (beginWriting: () => void) => Promise<Value>): Promise<Value> {
  // Set by the callback handed to `work`, so the point at which effects begin is chosen by the
  // caller.
  let isWriting = false
  try {
    return await work(() => void (isWriting = true))
  } catch (failure) {
    // The mark goes onto the same error object, which keeps its code and message. A thrown value
    // that is not an `Error` passes unmarked.
    throw isWriting && failure instanceof Error ? Object.assign(failure, { effects: 'unknown' }) : failure
  }
}

/**
 * Used after a wait or in a later call, when the node may have come to show another video. The
 * selections are compared by value.
 */
function assertSameSource({ readSource }: Pick<OperationContext, 'readSource'>, nodeId: string, selection: unknown) {
  if (!isSameValue(readSource(nodeId).selection, selection)) fail('SOURCE_CHANGED')
}

function refuseStopped(signal: AbortSignal): void {
  if (signal.aborted) fail('STOPPED')
}

/**
 * A record past `prepared` comes back unchanged, so this can be applied without knowing the state.
 */
const stopIfPrepared: RecordStep = ({ store }, record) =>
  record.state === 'prepared' ? store.append(record.revision, { type: 'stopped' }) : record

/**
 * A record of another schema, one that cannot be paused or one already paused falls through to
 * `stopIfPrepared`. Pausing twice therefore appends nothing the second time.
 */
const pauseStep: RecordStep = (context, record) =>
  record.schema === SCHEMA && isPausable(record) && !record.paused
    ? context.store.append(record.revision, { type: 'paused' })
    : stopIfPrepared(context, record)

/**
 * Brings a staged record to `materialized`. `before` may first append an event, and what it
 * returns, not the stored record, decides how to go on.
 */
function materialize(owner: FrameCanvasOwner, operationId: string, before: RecordStep = (_, record) => record) {
  return trackingEffects((beginWriting) =>
    withRecord(owner, operationId, (context, stored) => {
      const record = before(context, stored)
      // A paused record counts as stopped for the caller, although its staging copies remain and
      // `resume` can still finish it.
      if (record.state === 'stopped' || (record.state === 'staged' && record.paused)) fail('STOPPED')
      // A record that is already materialized or committed is the answer as it stands, which makes
      // repeated calls harmless. A prepared one that a running start still holds comes back the
      // same way.
      if (record.state !== 'staged') return record
      assertSameSource(context, record.sourceNodeId, record.sourceSelection)
      // Follows the source check, so a changed source is not reported as a failure with unknown
      // effects.
      beginWriting()
      return promote(context, record)
    }),
  )
}

const commit: Step = (owner, operationId) =>
  trackingEffects((beginWriting) =>
    withRecord(owner, operationId, (context, record) => {
      // A second commit answers the stored record without looking at the canvas again.
      if (record.state === 'committed') return record
      if (record.state !== 'materialized') fail('STATE')
      // Read once and used twice: the digest recorded below then describes the very payload in
      // which the frames were found.
      const payload = context.read()
      if (!verifyFramesInstalled(findCanvas(payload), record.result)) fail('SAVE_UNCONFIRMED')
      verifyFrameFiles(context.rootPath, record.result)
      beginWriting()
      const savedDigest = workflowPayloadDigest(payload)
      const committed = context.store.append(record.revision, { type: 'committed', savedDigest })
      // Follows the append, because `cleanup` acts on a committed record and the staging copies
      // should outlast a failed commit.
      cleanup(context, committed)
      return committed
    }),
  )

export function createLocalFrameRuntime(needs: FrameRuntimeNeeds): LocalFrameRuntime {
  const { captureVideoFrames, readRemoteMedia, now = Date.now } = needs
  // Keys of the starts in progress. It lives in memory, so after a restart it is empty and a
  // record left prepared counts as abandoned.
  const running = new Set<string>()
  const keyOf = ({ target }: FrameCanvasOwner, operationId: string) => `${target.storageIdentity}:${operationId}`

  // Takes the root twice: once to learn the selection, once to record the operation. The video is
  // read and hashed between the two turns.
  async function prepare(owner: FrameCanvasOwner, order: StartOrder, signal: AbortSignal) {
    const { operationId, nodeId, mode, expectedSelection } = order
    // An empty operation id, since this turn looks at the canvas and needs no record.
    const source = await owner.withRoot('', ({ rootPath, readSource }) => ({
      rootPath,
      selection: readSource(nodeId).selection,
    }))
    const { selection } = source
    if (expectedSelection && !isSameValue(selection, expectedSelection)) fail('SOURCE_CHANGED')
    const { bytes, sha256 } = await readOriginalVideo({ ...source, signal, readRemoteMedia })
    const record = await owner.withRoot(operationId, ({ store = fail('IDENTITY') }) => {
      refuseStopped(signal)
      const fields = { sourceNodeId: nodeId, sourceSelection: selection, sourceSha256: sha256 }
      const earlier = store.read()
      // Lays the new source over the earlier record: the two are equal only when node, selection
      // and hash have stayed the same.
      if (earlier && !isSameValue({ ...earlier, ...fields }, earlier)) fail('SOURCE_CHANGED')
      // The earlier `startedAt` is kept because `capture` compares it too. A fresh time would turn
      // a repeated start into `IDENTITY_CHANGED`.
      return store.capture({ ...fields, mode, startedAt: earlier?.startedAt ?? now() })
    })
    return { bytes, record }
  }

  async function captureAndStage(owner: FrameCanvasOwner, order: StartOrder, bytes: Uint8Array, signal: AbortSignal) {
    refuseStopped(signal)
    const frames = await captureVideoFrames(bytes, order.mode, signal)
    return trackingEffects((beginWriting) =>
      withRecord(owner, order.operationId, (context, record) => {
        refuseStopped(signal)
        // While the frames were being captured, the record may have been stopped by a pause. The
        // frames are then dropped and the record is answered.
        if (record.state !== 'prepared') return record
        assertSameSource(context, record.sourceNodeId, record.sourceSelection)
        beginWriting()
        // The clock may have been set back meanwhile.
        return frameFiles.stage(context, record, frames, Math.max(now(), record.startedAt))
      }),
    )
  }

  async function extract(owner: FrameCanvasOwner, order: StartOrder, signal: AbortSignal) {
    const { bytes, record } = await prepare(owner, order, signal)
    // An earlier start may have brought the record further. Its frames are then not captured
    // again, and `materialize` deals with the state it finds.
    if (record.state === 'prepared') {
      // Without this a failed capture would leave the record prepared. The stop is recorded first,
      // and the caller still gets the original failure.
      await captureAndStage(owner, order, bytes, signal).catch(async (failure: unknown) => {
        // When this cannot be recorded either, the next `recover` does it.
        await withRecord(owner, order.operationId, stopIfPrepared).catch(() => undefined)
        throw failure
      })
    }
    refuseStopped(signal)
    const materialized = await materialize(owner, order.operationId)
    // A signal that came during `materialize` makes the start fail with `STOPPED`, though the
    // record and the images stay as they are.
    refuseStopped(signal)
    return materialized
  }

  /** Nothing will ever take up a prepared operation whose start has ended. */
  function recover(owner: FrameCanvasOwner, operationId: string, { resumes = false } = {}) {
    return materialize(owner, operationId, (context, record) => {
      // The resumed record goes straight on to `promote` in the same turn on the root.
      if (resumes && record.paused) return context.store.append(record.revision, { type: 'resumed' })
      // A start in progress keeps its prepared record. Otherwise the record is stopped here, and
      // `materialize` throws `STOPPED` on seeing it.
      return running.has(keyOf(owner, operationId)) ? record : stopIfPrepared(context, record)
    })
  }

  return Object.freeze<LocalFrameRuntime>({
    start(owner, order, signal) {
      const key = keyOf(owner, order.operationId)
      // Added before any waiting, so a `recover` that comes right after already sees the start.
      // The `finally` takes it out after success and failure alike.
      running.add(key)
      return extract(owner, order, signal).finally(() => running.delete(key))
    },
    recover: (owner, operationId) => recover(owner, operationId),
    resume: (owner, operationId) => recover(owner, operationId, { resumes: true }),
    pause: (owner, operationId) => withRecord(owner, operationId, pauseStep),
    commit,
    list: (owner) => owner.withRoot('', listOperations),
  })
}
