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

async function observe({ storage, jobs, store, watch }: PresentationNeeds, event: PageEvent, claim: Claim) {
  const { rootGrantId, request } = claim
  const resolve = (holdsGate = false) =>
    storage.authority.resolve(event.sender, rootGrantId, { touch: false, holdsGate })
  const before = { ...resolve() }
  // Opening a canvas asks this for every generated picture in view; most were made before anything was recorded.
  if (!store.hasSealed(watch.account())) return false

  const isSameGrant = ({ epoch, locatorKey }: typeof before) =>
    epoch === before.epoch && locatorKey === before.locatorKey
  let accountDigest: string | undefined
  const callbacks = {
    guard: () => isSameGrant(resolve(true)) || fail(),
    canObserve(generationAttemptId: string, taskId: string, kind: MediaKind): boolean {
      accountDigest = watch.account()
      return (
        accountDigest !== undefined && store.canObservePresentation(accountDigest, generationAttemptId, taskId, kind)
      )
    },
  }

  const lease = await acquireCanonicalObjects([before.rootPath], LONG_GATE_WAIT_MS, 'presentation-observation')
  if (!lease) return false
  try {
    const facts = await jobs.run('presentation-facts', { observationContext: locator(before), request }, callbacks)
    if (!facts || !accountDigest) return false
    const after = resolve(true)
    const isCurrent = isSameGrant(after) && after.primaryDigest === facts.primaryDigest
    if (!isCurrent || watch.account() !== accountDigest) return false
    const { generationAttemptId, taskId, kind } = facts
    return store.recordPresentation(accountDigest, generationAttemptId, taskId, kind, eventOf(request.stage, facts))
  } finally {
    lease.release()
  }
}

/** Believes a page only as far as the saved canvas and the result's file bear it out. One claim of a page at a time. */
export async function observePresentation(
  needs: PresentationNeeds,
  busyPages: Set<number>,
  event: PageEvent,
  request: unknown,
): Promise<boolean> {
  const claim = readClaim(request)
  const { id: pageId } = event.sender
  if (busyPages.has(pageId)) return false
  busyPages.add(pageId)
  try {
    return await observe(needs, event, claim)
  } finally {
    busyPages.delete(pageId)
  }
}
