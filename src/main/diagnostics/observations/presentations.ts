import type { PresentationObservation } from '#shared/bridge/diagnostics.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { exactRecord } from '#shared/kit/records.ts'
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
/** Showing pictures is no sign of a user, so it does not renew the page's grant. */
const UNTOUCHED = { touch: false } as const

/** Believes a page only as far as the saved canvas and the result's file bear it out. One claim of a page at a time. */
export function createPresentationObserver({ storage, jobs, store, watch }: PresentationNeeds) {
  const busyPages = new Set<number>()
  /** Results of unknown attempts. A page asks three times, and for every generated picture in view of a new canvas. */
  const strangers = new Set<string>()

  async function observe(event: PageEvent, { rootGrantId, request }: Claim): Promise<boolean> {
    const resolve = () => storage.authority.resolve(event.sender, rootGrantId, UNTOUCHED)
    const before = { ...resolve() }
    const accountDigest = watch.account()
    const name = [accountDigest, before.primaryDigest, request.nodeId, request.contentSha256].join(':')
    if (!accountDigest || !store.hasSealed(accountDigest) || strangers.has(name)) return false

    const isSameGrant = ({ epoch, locatorKey }: typeof before) =>
      epoch === before.epoch && locatorKey === before.locatorKey
    const callbacks = {
      // By the grant alone: a save may be under way, and what the worker has seen is older than it.
      guard: () => isSameGrant(storage.authority.resolveEvidenceLease(event.sender, rootGrantId, UNTOUCHED)) || fail(),
      canObserve(...attempt: [generationAttemptId: string, taskId: string, kind: MediaKind]): boolean {
        const isKnown = store.canObservePresentation(accountDigest, ...attempt)
        if (!isKnown) strangers.add(name)
        const [oldest = ''] = strangers
        if (strangers.size > MAX_STRANGERS) strangers.delete(oldest)
        return isKnown
      },
    }

    // Nobody waits for this look at the files. When one of them changes meanwhile, the page asks again.
    const facts = await jobs.run('presentation-facts', { observationContext: locator(before), request }, callbacks)
    if (!facts) return false
    const after = resolve()
    const isCurrent = isSameGrant(after) && after.primaryDigest === facts.primaryDigest
    if (!isCurrent || watch.account() !== accountDigest) return false
    const { generationAttemptId, taskId, kind } = facts
    return store.recordPresentation(accountDigest, generationAttemptId, taskId, kind, eventOf(request.stage, facts))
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
