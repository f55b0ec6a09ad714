/*
 * Lists the paid results that a page's canvas has not taken in yet. A request is checked, bound to
 * the storage context granted at that moment, and answered from the journal after each listed
 * asset has been verified on disk. The journal is then read a second time, and the context is
 * compared again before the answer leaves. Failures on the way become an answer with an error
 * code, and a page can have one listing running at a time.
 */
import { join } from 'node:path'
import type { RetainedGenerationResource, RetainedResourcesAnswer } from '#shared/bridge/generation.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { sameStorageOwner } from '#main/storage/grants/identity/snapshot.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { DeliveryDiagnostics, ResourceReadFacts } from '../diagnostics.ts'
import { JOURNAL_INVALID } from '../journal/fields.ts'
import type { PaidEntry } from '../../records/results/journal-types.ts'
import { hasOnlyKeys, pick } from '../../records/results/plain-data.ts'
import type { MaterializedAssetRecord } from '../../records/results/types.ts'
import type { GenerationFileJobs } from '../worker/file-jobs.ts'
import { locator } from '../worker/observation-scope.ts'
import { RESOURCE_INTEGRITY } from './retained-files.ts'

/**
 * Counts the assets of the entries as they are read, whether or not their files prove good.
 */
export const MAX_RESOURCES = 256

const REQUEST_INVALID = 'GENERATION_RESOURCES_REQUEST_INVALID'
const BUSY = 'GENERATION_RESOURCES_BUSY'
const CONTEXT_CHANGED = 'GENERATION_RESOURCES_CONTEXT_CHANGED'
const UNAVAILABLE = 'GENERATION_RESOURCES_UNAVAILABLE'

/**
 * Only these fields of an asset reach the page; `projectResource` adds the type from the record.
 */
const ASSET_FIELDS = [
  'id',
  'path',
  'title',
  'mimeType',
  'width',
  'height',
  'durationMs',
  'sizeBytes',
  'contentSha256',
] as const

export interface RetainedResourceNeeds {
  readonly storage: Pick<CanvasStorageRuntime, 'resolveGrantedCanvasContext'>
  readonly jobs: Pick<GenerationFileJobs, 'run'>
  readonly assertTrustedFeedbackFrame: (event: PageEvent) => void
  readonly diagnostics: Pick<DeliveryDiagnostics, 'resourceRead' | 'resourceReadGap'>
}

type RetainedFiles = ReturnType<typeof openRetainedFiles>

/**
 * Either name of the canvas will do at this point. Which one is needed depends on the kind of
 * storage granted, and `openRetainedFiles` checks that.
 */
function isListingRequest(request: unknown): request is UnknownRecord {
  return (
    isRecord(request) &&
    hasOnlyKeys(request, ['rootGrantId', 'projectFolderPath', 'workflowFileName', 'canvasId']) &&
    typeof request.rootGrantId === 'string' &&
    trimmedText(request.projectFolderPath) !== '' &&
    (typeof request.workflowFileName === 'string' || typeof request.canvasId === 'string')
  )
}

/**
 * The digest is part of the key, so an entry whose outcome changed between the two readings does
 * not pass for the same one.
 */
const resourceKey = (entry: PaidEntry) => `${entry.journalId}:${entry.recoveryEnvelope.outcomeDigest}`

export function projectResource(entry: PaidEntry, record: MaterializedAssetRecord): RetainedGenerationResource {
  return {
    id: `retained:${entry.generationAttemptId}:${record.asset.id}`,
    sourceNodeId: entry.nodeId,
    source: 'generated',
    asset: { ...pick(record.asset, ASSET_FIELDS), type: record.mediaType },
    createdAt: entry.recoveryEnvelope.normalizedOutcome.completedAt,
  }
}

/** Each job takes the gate for itself, so that a long listing does not hold up saves and runs. */
function openRetainedFiles({ storage, jobs }: RetainedResourceNeeds, event: PageEvent, request: UnknownRecord) {
  const resolve = (holdsGate = false) =>
    orNull(() => storage.resolveGrantedCanvasContext(request, event, { holdsGate }))
  const granted = resolve()
  // The request must name the canvas in the way its storage kind does. For a personal canvas a
  // request with only `workflowFileName` has no `canvasId` to compare and is refused.
  const nameKey = granted?.storageKind === 'personal' ? 'canvasId' : 'workflowFileName'
  if (!granted || granted[nameKey] !== request[nameKey]) throw codedError(CONTEXT_CHANGED)
  // The copy keeps the values from the time of opening, against which every later `guard`
  // compares.
  const context = { ...granted }
  const { rootPath } = context
  const observationContext = locator(context)
  // Jobs run inside `gated`, so their guard has to resolve the context as a holder of the gate.
  // Calls from outside use the default of false.
  const callbacks = { guard: () => guard(true) }

  // Resolves the grant anew and throws unless epoch, root path and storage owner are all the same
  // as at the start.
  function guard(holdsGate = false): void {
    const now = resolve(holdsGate)
    const isSame = now?.epoch === context.epoch && now.rootPath === rootPath && sameStorageOwner(now, context)
    if (!isSame) throw codedError(CONTEXT_CHANGED)
  }

  async function gated<Value>(job: () => Promise<Value>): Promise<Value> {
    const lease = await acquireCanonicalObjects([rootPath], LONG_GATE_WAIT_MS, 'resource-metadata')
    if (!lease) throw codedError(BUSY)
    // The gate is given back whether the job succeeds or fails.
    return job().finally(lease.release)
  }

  /** A renamed folder has taken its files along, while the seal still names the old place. */
  function recordsOf({ assets, recoveryEnvelope }: PaidEntry): MaterializedAssetRecord[] {
    return recoveryEnvelope.normalizedOutcome.assets.map((record, ordinal) => ({
      ...record,
      asset: { ...record.asset, path: join(rootPath, assets[ordinal]!.promotedRelativePath) },
    }))
  }

  return {
    guard,
    recordsOf,
    readEntries: () => gated(() => jobs.run('retained-entries', { observationContext }, callbacks)),
    verify: (record: MaterializedAssetRecord) =>
      gated(() => jobs.run('verify-retained', { rootPath, record, observationContext }, callbacks)),
  }
}

async function proveRecords(files: RetainedFiles, records: readonly MaterializedAssetRecord[]) {
  const proven: MaterializedAssetRecord[] = []
  let firstFailure: Pick<ResourceReadFacts, 'category' | 'assetIndex'> | undefined
  // Each file waits for the gate on its own, so other work can come in between two verifications.
  for (const [assetIndex, record] of records.entries()) {
    try {
      await files.verify(record)
      proven.push(record)
    } catch (error) {
      // Tells a changed context from a bad file. If the context changed, this throws and ends the
      // whole listing; otherwise only this asset is left out, even if it was the gate that stayed
      // busy.
      files.guard()
      // Only the first failure is kept, with its position within the entry.
      firstFailure ??= { category: errorCode(error) === RESOURCE_INTEGRITY ? 'integrity' : 'storage', assetIndex }
    }
  }
  return { proven, firstFailure }
}

async function listProven(
  { diagnostics }: RetainedResourceNeeds,
  files: RetainedFiles,
): Promise<RetainedResourcesAnswer> {
  const found = new Map<string, RetainedGenerationResource[]>()
  let room = MAX_RESOURCES
  let unavailableCount = 0
  for (const entry of await files.readEntries()) {
    const all = files.recordsOf(entry)
    // With room for 56, an entry of 60 assets has its first 56 verified, and `room` then falls to
    // -4.
    const records = all.slice(0, room)
    const { proven, firstFailure } = await proveRecords(files, records)
    const resources = proven.map((record) => projectResource(entry, record))
    found.set(resourceKey(entry), resources)
    // Assets cut off for lack of room are not counted here; they show only in `truncated`.
    unavailableCount += records.length - proven.length
    // Subtracting the full count makes `room` negative exactly when something was cut off. At 0
    // the list is full but still complete, so the loop goes on to see whether more assets follow.
    room -= all.length
    // A failed file outranks a cut: 'pending' is reported only if everything that was checked
    // proved good.
    const phase = firstFailure ? 'interrupted' : room < 0 ? 'pending' : 'succeeded'
    diagnostics.resourceRead?.(entry, { operation: 'resource-read', phase, assetCount: all.length, ...firstFailure })
    if (room < 0) break
  }
  // A result that reached the canvas meanwhile drops out.
  const stillRetained = new Set((await files.readEntries()).map(resourceKey))
  files.guard()
  const resources = [...found].flatMap(([key, listed]) => (stillRetained.has(key) ? listed : []))
  return { ok: true, resources, unavailableCount, truncated: room < 0 }
}

/** Answers a page's request for the paid results of its canvas that are safe on disk but not on the canvas. */
export function createRetainedResourceListing(needs: RetainedResourceNeeds) {
  const listingPages = new Set<number>()

  async function list(event: PageEvent, request: unknown): Promise<RetainedResourcesAnswer> {
    needs.assertTrustedFeedbackFrame(event)
    if (!isListingRequest(request)) throw codedError(REQUEST_INVALID)
    // There is no `await` between this check and the `add` below, so two requests of one page
    // cannot both pass. The ID is added after opening, since a throw there would come before the
    // `finally` that removes it.
    if (listingPages.has(event.sender.id)) throw codedError(BUSY)
    const files = openRetainedFiles(needs, event, request)
    listingPages.add(event.sender.id)
    try {
      return await listProven(needs, files)
    } catch (error) {
      const code = errorCode(error)
      const reason = code === JOURNAL_INVALID ? 'journal' : code === BUSY ? 'busy' : 'storage'
      // A changed context is not recorded as a gap. Refusals before the `try` do not get here at
      // all.
      if (code !== CONTEXT_CHANGED) needs.diagnostics.resourceReadGap?.(reason)
      throw error
    } finally {
      listingPages.delete(event.sender.id)
    }
  }

  return (event: PageEvent, request: unknown): Promise<RetainedResourcesAnswer> =>
    list(event, request).catch((error: unknown): RetainedResourcesAnswer => {
      const code = errorCode(error)
      // Only these three codes reach the page as they are. Others, an invalid journal among them,
      // become the general one.
      return {
        ok: false,
        errorCode: isOneOf(code, [REQUEST_INVALID, BUSY, CONTEXT_CHANGED] as const) ? code : UNAVAILABLE,
      }
    })
}
