/*
 * Captures a message's media into the run's store and records how that ended. A normal start does
 * this in the background and hands out a handle whose completion tells ready, stopped or failed;
 * older tasks capture inline and record no phase. Recovery reads what was stored before the
 * restart, then lets the run go on or settles it as failed. Start and recovery share nothing in
 * memory: the recorded intent and phase connect them.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { harnessUsesMessageMediaPreparation } from '../../records/registry/revisions.ts'
import type { MediaPreparationFailure } from '../../records/media/types.ts'
import type { RunStorageOwner } from '../../store/router-types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import type { MediaSourceMethods } from '../../records/harness/media-methods.ts'
import {
  type PreparationEnd,
  type PreparationStore,
  settleMessageMediaPreparationFailure,
} from './preparation-failure.ts'
import { failMedia } from './message-plan.ts'
import type { CaptureWork, MessageMediaPreparationWork } from './preparation-work.ts'

// Brings the media of a message into its run before the first turn, or ends the run with the reason.

export type PreparationOutcome = { readonly ready: true } | PreparationEnd

export interface PreparingStore extends PreparationStore {
  readonly runStore: PreparationStore['runStore'] &
    Pick<MediaSourceMethods, 'captureHarnessMessageMediaSource' | 'openHarnessMediaSource'>
}

export interface PreparationHandle {
  readonly completion: Promise<PreparationOutcome>
  readonly signal: AbortSignal
  readonly abort: () => void
}

interface OnRun {
  readonly runtimeStore: PreparingStore
  readonly scope: RunScope
  readonly clock: () => number
}

const READY = Object.freeze({ ready: true } as const)
const STOPPED = Object.freeze({ ready: false, stopped: true } as const)

/**
 * Goes by parts of the error code, in this order, so a code with both TIMEOUT and LIMIT is a
 * timeout. HARNESS_MESSAGE_MEDIA_REFERENCE_COUNT becomes source-limit, and an error without a code
 * becomes source-unavailable.
 */
function reasonOf(failure: unknown): MediaPreparationFailure {
  const code = errorCode(failure) ?? ''
  if (code.includes('TIMEOUT')) return 'source-timeout'
  if (code.includes('LIMIT') || code.includes('REFERENCE_COUNT')) return 'source-limit'
  return code.includes('SOURCE_CHANGED') ? 'source-changed' : 'source-unavailable'
}

/** Another record of the run may come in between. */
const writerOf =
  ({ runtimeStore, scope, clock }: OnRun): CaptureWork['write'] =>
  (medium) =>
    withRunCursor(() => runtimeStore.runStore.captureHarnessMessageMediaSource({ scope, ...medium, now: clock() }))

/** For tasks of a version that keeps no record of the preparation. What is not at hand is refused. */
export async function captureMessageMedia(work: MessageMediaPreparationWork, run: OnRun): Promise<void> {
  // Checked before the capture, so a message with even one remote medium is refused before any of
  // its media is written.
  if (work.remoteAttachmentRefDigests.length > 0) failMedia('SOURCE_NOT_CONNECTED')
  await work.capture({ signal: new AbortController().signal, write: writerOf(run) })
}

export function startMessageMediaPreparation({
  runtimeStore,
  scope,
  owner,
  work,
  clock,
  notify,
}: OnRun & {
  readonly owner: RunStorageOwner
  readonly work: MessageMediaPreparationWork
  readonly notify: () => void
}): PreparationHandle {
  const { runStore } = runtimeStore
  // The storage owner is retained before the work starts and released once completion settles,
  // whether it succeeds or fails.
  const retained = owner.retain()
  const stop = new AbortController()
  const { signal } = stop

  async function prepare(): Promise<PreparationOutcome> {
    try {
      await work.capture({ signal, onProgress: notify, write: writerOf({ runtimeStore, scope, clock }) })
      // A stop that came during the capture is honoured before ready is recorded. The phase is
      // then left as it is, and the run is not settled here.
      if (signal.aborted) return STOPPED
      // Recorded only after the capture has written all media, so ready does not stand for a
      // partial set.
      await withRunCursor(() =>
        runStore.finishHarnessMessageMediaPreparation({ scope, status: 'ready', reason: null, now: clock() }),
      )
      notify()
      return READY
    } catch (failure) {
      // Must come before the settlement: a stopped capture throws as well, with the code
      // HARNESS_MESSAGE_MEDIA_STOPPED, which reasonOf would turn into source-unavailable and so
      // fail a run that was only stopped.
      if (signal.aborted) return STOPPED
      const end = await settleMessageMediaPreparationFailure({ runtimeStore, scope, clock, reason: reasonOf(failure) })
      notify()
      return end
    }
  }

  const completion = retained.run(prepare).finally(() => retained.release())
  // A stop may come before anybody waits for it.
  completion.catch(() => {})
  // Aborting only raises the signal; completion still has to be awaited to know that the work has
  // ended.
  return Object.freeze<PreparationHandle>({ completion, signal, abort: () => stop.abort() })
}

/**
 * After a restart. Null when the run may go on; nothing is fetched a second time. A run of an earlier process that was
 * never offered to anybody has not begun, and never will.
 */
export async function recoverMessageMediaPreparation({
  runtimeStore,
  scope,
  clock,
  isAbandoned = false,
}: OnRun & { readonly isAbandoned?: boolean }): Promise<PreparationEnd | null> {
  const { runStore } = runtimeStore
  const { session, preparation } = await runStore.readHarnessMessageMediaPreparationEvidence({ scope })
  const { budgetOffer, dispatched } = session
  // Where an offer exists, its registry revision decides and isAbandoned is ignored. Only a run
  // without an offer depends on that flag.
  const isUsed = budgetOffer ? harnessUsesMessageMediaPreparation(budgetOffer.registryRevision) : isAbandoned
  if (!isUsed || dispatched) return null
  const { intent, phase, failure } = preparation

  async function readAll(): Promise<boolean> {
    // Without an intent there is no list of sources to check, and a failed phase cannot become
    // ready again.
    if (!intent || (phase !== 'preparing' && phase !== 'ready')) return false
    for (const { sourceId } of intent.sources) {
      const source = await runStore.openHarnessMediaSource({ scope, sourceId })
      // The bytes are read and dropped, only to show that the source can still be read. It is
      // closed even when the read throws.
      try {
        source.readBytes()
      } finally {
        source.close()
      }
    }
    // The process may have ended after the last write but before ready was recorded. All sources
    // are then readable and only this record is added.
    if (phase === 'preparing') {
      await runStore.finishHarnessMessageMediaPreparation({ scope, status: 'ready', reason: null, now: clock() })
    }
    return true
  }

  // An error in the check, also one from recording ready, counts as not whole and leads to the
  // settlement below.
  const isWhole = await readAll().catch(() => false)
  if (isWhole) return null
  const reason = failure ?? 'source-unavailable'
  // Without an intent the failure is not put down to the media: this code replaces the default,
  // which would be main-message-media-source-unavailable.
  const ending = intent ? {} : { reasonCode: 'main-task-preparation-failed' }
  return settleMessageMediaPreparationFailure({ runtimeStore, scope, clock, reason, ...ending })
}
