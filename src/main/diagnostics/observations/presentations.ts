import type { PresentationObservation } from '#shared/bridge/diagnostics.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { exactRecord } from '#shared/kit/records.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { PresentationFacts } from '#main/generation/delivery/recovery/presentation-facts.ts'
import type { GenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import { locator } from '#main/generation/delivery/worker/observation-scope.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { digest, enumeration, fail, id } from './schema.ts'
import type { GenerationObservationStore, NewObservation } from './store.ts'
import type { GenerationWatch } from './watch.ts'

export interface PresentationNeeds {
  readonly storage: Pick<CanvasStorageRuntime, 'authority'>
  readonly jobs: Pick<GenerationFileJobs, 'run'>
  readonly store: GenerationObservationStore
  readonly watch: Pick<GenerationWatch, 'account'>
}

interface Claim {
  readonly rootGrantId: unknown
  readonly request: PresentationObservation
}

const STAGES = ['media-source-ready', 'media-render-frame', 'image-render-frame', 'failed'] as const

function readClaim(value: unknown): Claim {
  const { rootGrantId, ...claim } = exactRecord(value, ['rootGrantId', 'nodeId', 'contentSha256', 'stage'], fail)
  const request = {
    nodeId: id(claim.nodeId),
    contentSha256: digest(claim.contentSha256),
    stage: enumeration(claim.stage, STAGES),
  }
  return { rootGrantId, request }
}

function eventOf(
  stage: PresentationObservation['stage'],
  { kind, failureCategory }: PresentationFacts,
): NewObservation {
  const operation = 'presentation'
  if (stage === 'failed') {
    const presentationEvidence = kind === 'image' ? 'image-render-frame' : 'media-source-ready'
    return { operation, phase: 'interrupted', presentationEvidence, category: failureCategory }
  }
  return { operation, phase: stage === 'media-source-ready' ? 'pending' : 'succeeded', presentationEvidence: stage }
}

const MAX_STRANGERS = 512

/** Believes a page only as far as the saved canvas and the result's file bear it out. One claim of a page at a time. */
export function createPresentationObserver({ storage, jobs, store, watch }: PresentationNeeds) {
  const busyPages = new Set<number>()
  /** Results of unknown attempts. A page asks three times, and for every generated picture in view of a new canvas. */
  const strangers = new Set<string>()

  async function observe(event: PageEvent, { rootGrantId, request }: Claim): Promise<boolean> {
    const resolve = (holdsGate = false) =>
      storage.authority.resolve(event.sender, rootGrantId, { touch: false, holdsGate })
    const before = { ...resolve() }
    const accountDigest = watch.account()
    const name = [accountDigest, before.primaryDigest, request.nodeId, request.contentSha256].join(':')
    if (!accountDigest || !store.hasSealed(accountDigest) || strangers.has(name)) return false

    const isSameGrant = ({ epoch, locatorKey }: typeof before) =>
      epoch === before.epoch && locatorKey === before.locatorKey
    const callbacks = {
      guard: () => isSameGrant(resolve(true)) || fail(),
      canObserve(...attempt: [generationAttemptId: string, taskId: string, kind: MediaKind]): boolean {
        const isKnown = store.canObservePresentation(accountDigest, ...attempt)
        if (!isKnown) strangers.add(name)
        const [oldest = ''] = strangers
        if (strangers.size > MAX_STRANGERS) strangers.delete(oldest)
        return isKnown
      },
    }

    const lease = await acquireCanonicalObjects([before.rootPath], LONG_GATE_WAIT_MS, 'presentation-observation')
    if (!lease) return false
    try {
      const facts = await jobs.run('presentation-facts', { observationContext: locator(before), request }, callbacks)
      if (!facts) return false
      const after = resolve(true)
      const isCurrent = isSameGrant(after) && after.primaryDigest === facts.primaryDigest
      if (!isCurrent || watch.account() !== accountDigest) return false
      const { generationAttemptId, taskId, kind } = facts
      return store.recordPresentation(accountDigest, generationAttemptId, taskId, kind, eventOf(request.stage, facts))
    } finally {
      lease.release()
    }
  }

  return async (event: PageEvent, request: unknown): Promise<boolean> => {
    const claim = readClaim(request)
    const { id: pageId } = event.sender
    if (busyPages.has(pageId)) return false
    busyPages.add(pageId)
    try {
      return await observe(event, claim)
    } finally {
      busyPages.delete(pageId)
    }
  }
}
