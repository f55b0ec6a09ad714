/*
 * Keeps one record per applied image, so that a later texture status can be matched to the attempt
 * and token it belongs to. A node's attempt may be announced with beginAttempt;
 * trackRuntimeApplied sends the first report and stores an entry, and handleTextureStatus settles
 * that entry once and sends the second report. The maps hold the entries, the newest entry of a
 * node and its current attempt, and change together. Reports run in the background, and the second
 * one waits until the first has settled.
 */
import { computePresentationSourceIdentity } from '#shared/canvas/presentation/source-identity.ts'
import type { MediaAsset, RunOutcomeCode } from '#shared/canvas/types.ts'
import { isFiniteNumber, trimmedText, withoutAbsent } from '#shared/kit/values.ts'

// Tells the main process whether a delivered image was applied to its node, and then whether it was really shown.

export type PresentationReport =
  | { readonly stage: 'runtime-applied'; readonly assetReferenceChanged?: boolean; readonly contentChanged?: boolean }
  | { readonly stage: 'runtime-rejected' }
  | { readonly stage: 'presentation-confirmed' | 'presentation-failed'; readonly sourceIdentityMatched: boolean }

export interface PresentedAttempt {
  readonly attemptId: string
  readonly nodeId: string
  readonly sourceIdentity: string
}

export interface RuntimeOutcome {
  readonly attemptId: string
  readonly nodeId: string
  readonly presentationToken: string
}

export interface RuntimeApplied extends RuntimeOutcome, PresentedAttempt {
  readonly assetReferenceChanged?: boolean
  readonly contentChanged?: boolean
}

export interface TextureStatusEvent {
  readonly kind: string
  readonly status: string
  readonly nodeId: string
  readonly sourceIdentity: string
}

export interface PresentationConfirmationNeeds {
  readonly reportPresentation: (presentationToken: string, report: PresentationReport) => unknown
  /**
   * Asked twice for a texture status: when the event arrives and again after the runtime report
   * has settled, because the node may change in between.
   */
  readonly isCurrentPresentation: (attempt: PresentedAttempt) => boolean
  /**
   * Limits both the stored entries and the nodes with a current attempt.
   */
  readonly maxPending?: number
}

export interface PresentationConfirmationTracker {
  readonly beginAttempt: (nodeId: string, attemptId: string) => boolean
  readonly trackRuntimeApplied: (applied: RuntimeApplied) => boolean
  readonly trackRuntimeRejected: (rejected: RuntimeOutcome) => boolean
  readonly handleTextureStatus: (event: TextureStatusEvent) => { readonly matched: boolean; readonly queued: boolean }
  readonly isNodeAwaitingRuntime: (nodeId: string) => boolean
  readonly size: () => number
  /** Settles when no report is in flight. */
  readonly flush: () => Promise<void>
  readonly dispose: () => void
}

/** What is told of an image node's run: a token comes with each delivered image, unless none could be had. */
export type ImageReports = Pick<
  PresentationConfirmationTracker,
  'beginAttempt' | 'trackRuntimeApplied' | 'trackRuntimeRejected'
>

/** The report on an image that its node has just taken. */
export function appliedImage(image: {
  readonly nodeId: string
  readonly attemptId: string
  readonly presentationToken: string | undefined
  readonly workflowScopeKey: string
  readonly asset: MediaAsset | undefined
  readonly runOutcomeCode: RunOutcomeCode
}): RuntimeApplied {
  const { nodeId, attemptId, presentationToken = '', runOutcomeCode } = image
  // Other outcome codes leave contentChanged undefined, so "unknown" is not mistaken for "same
  // content", which gives false.
  const isKnown = runOutcomeCode === 'content-updated' || runOutcomeCode === 'same-content'
  return {
    nodeId,
    attemptId,
    presentationToken,
    sourceIdentity: computePresentationSourceIdentity(image),
    contentChanged: isKnown ? runOutcomeCode === 'content-updated' : undefined,
  }
}

interface Entry {
  readonly attempt: PresentedAttempt
  readonly key: string
  readonly presentationToken: string
  /**
   * Fulfils even when the report failed, so waiting for it cannot throw.
   */
  readonly runtimeReport: Promise<void>
  /**
   * Leaves the empty state once, at the first matching texture status; an entry that has left it
   * may be evicted to make room.
   */
  terminalStatus: '' | 'ready' | 'failed'
}

const DEFAULT_CAPACITY = 128
const NOT_MATCHED = Object.freeze({ matched: false, queued: false })

export function createPresentationConfirmationTracker({
  reportPresentation,
  isCurrentPresentation,
  maxPending,
}: PresentationConfirmationNeeds): PresentationConfirmationTracker {
  // Fractions are cut and the result is at least 1: 2.9 gives 2, and 0 or -5 gives 1.
  const capacity = isFiniteNumber(maxPending) ? Math.max(1, Math.trunc(maxPending)) : DEFAULT_CAPACITY
  const entries = new Map<string, Entry>()
  const latestEntries = new Map<string, Entry>()
  // Insertion order serves as age here, so a renewed node is deleted before it is set again.
  const currentAttempts = new Map<string, string>()
  const inFlight = new Set<Promise<void>>()
  let disposed = false

  const accepts = (...ids: string[]) => !disposed && ids.every((id) => trimmedText(id) !== '')

  // Runs the work at once and keeps its promise in inFlight until it settles. The returned promise
  // never rejects.
  function launch(work: () => unknown): Promise<void> {
    const settle = () => void inFlight.delete(flight)
    // Calling work inside the Promise constructor turns a synchronous throw into a rejection,
    // which settle handles like a success. By the time settle runs, flight has been assigned.
    const flight: Promise<void> = new Promise((resolve) => resolve(work())).then(settle, settle)
    inFlight.add(flight)
    return flight
  }

  function forgetNode(nodeId: string): void {
    currentAttempts.delete(nodeId)
    latestEntries.delete(nodeId)
  }

  function beginAttempt(nodeId: string, attemptId: string): boolean {
    if (!accepts(nodeId, attemptId)) return false
    forgetNode(nodeId)
    currentAttempts.set(nodeId, attemptId)
    // The map holds at least this node, so the default only satisfies the type. With a capacity of
    // 128, announcing a 129th node drops the one renewed longest ago, along with its entry.
    const [oldestNodeId = nodeId] = currentAttempts.keys()
    if (currentAttempts.size > capacity) {
      entries.delete(latestEntries.get(oldestNodeId)?.key ?? '')
      forgetNode(oldestNodeId)
    }
    return true
  }

  // Evicts the oldest settled entry when the store is full. Entries still waiting for a texture
  // status are kept, and if there are no others the answer is false.
  function makeRoom(): boolean {
    if (entries.size < capacity) return true
    const finished = [...entries.values()].find((entry) => entry.terminalStatus !== '')
    if (!finished) return false
    entries.delete(finished.key)
    // If the node has since begun another attempt, this entry is no longer its latest, and
    // forgetting the node would lose the newer attempt.
    if (latestEntries.get(finished.attempt.nodeId) === finished) forgetNode(finished.attempt.nodeId)
    return true
  }

  function trackRuntimeApplied(applied: RuntimeApplied): boolean {
    const { attemptId, nodeId, presentationToken, sourceIdentity, assetReferenceChanged, contentChanged } = applied
    if (!accepts(attemptId, nodeId, presentationToken, sourceIdentity)) return false
    // A node without an announced attempt accepts whichever attempt comes first; otherwise the ids
    // must agree.
    if ((currentAttempts.get(nodeId) ?? attemptId) !== attemptId) return false
    // JSON keeps the two ids apart: "a,b" with "c" and "a" with "b,c" give different keys.
    const key = JSON.stringify([attemptId, presentationToken])
    // A repeated delivery counts as accepted but sends no second report.
    if (entries.has(key)) return true
    // Comes before the launch, so a refused image is not reported.
    if (!makeRoom()) return false
    const report = withoutAbsent({ stage: 'runtime-applied', assetReferenceChanged, contentChanged } as const)
    const runtimeReport = launch(() => reportPresentation(presentationToken, report))
    const attempt = { attemptId, nodeId, sourceIdentity }
    const entry: Entry = { attempt, key, presentationToken, runtimeReport, terminalStatus: '' }
    forgetNode(nodeId)
    entries.set(key, entry)
    latestEntries.set(nodeId, entry)
    currentAttempts.set(nodeId, attemptId)
    return true
  }

  function trackRuntimeRejected({ attemptId, nodeId, presentationToken }: RuntimeOutcome): boolean {
    if (!accepts(attemptId, nodeId, presentationToken)) return false
    void launch(() => reportPresentation(presentationToken, { stage: 'runtime-rejected' }))
    // The rejection is reported even for an outdated attempt, but it must not clear the state of a
    // newer one.
    if (currentAttempts.get(nodeId) === attemptId) forgetNode(nodeId)
    return true
  }

  function handleTextureStatus({ kind, status, nodeId, sourceIdentity }: TextureStatusEvent) {
    const entry = latestEntries.get(nodeId)
    // A retry is not final, so the entry stays open for the next status. Past this line, any
    // status other than "ready" counts as a failure.
    if (kind !== 'image-texture' || status === 'retrying' || !entry || entry.terminalStatus) return NOT_MATCHED
    if (entry.attempt.sourceIdentity !== sourceIdentity || !isCurrentPresentation(entry.attempt)) return NOT_MATCHED
    const queued = inFlight.has(entry.runtimeReport)
    const isShown = status === 'ready'
    // Set before the launch, so a second event for the same picture finds the entry settled.
    entry.terminalStatus = isShown ? 'ready' : 'failed'
    void launch(async () => {
      await entry.runtimeReport
      if (!isCurrentPresentation(entry.attempt)) return
      const stage = isShown ? 'presentation-confirmed' : 'presentation-failed'
      await reportPresentation(entry.presentationToken, { stage, sourceIdentityMatched: isShown })
    })
    return { matched: true, queued }
  }

  return Object.freeze<PresentationConfirmationTracker>({
    beginAttempt,
    trackRuntimeApplied,
    trackRuntimeRejected,
    handleTextureStatus,
    // True from beginAttempt until the image is applied or rejected, or the node is forgotten.
    isNodeAwaitingRuntime: (nodeId) => currentAttempts.has(nodeId) && !latestEntries.has(nodeId),
    size: () => entries.size,
    async flush() {
      // Work that is launched during the wait joins the set, hence the loop.
      while (inFlight.size > 0) await Promise.all(inFlight)
    },
    dispose() {
      // Launched reports are not cancelled and stay in inFlight, so flush can still wait for them.
      disposed = true
      entries.clear()
      latestEntries.clear()
      currentAttempts.clear()
    },
  })
}
