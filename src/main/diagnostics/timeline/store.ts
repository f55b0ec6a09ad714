import { randomUUID } from 'node:crypto'
import { dirname, join } from 'node:path'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { canonicalObjectIdentity, tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { writeScopedTextDurable } from '#main/platform/files/scoped-files.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { orNull } from '#shared/kit/records.ts'
import { unique } from '#shared/kit/values.ts'
import { type OpenSafeLedger, SAFE_DIAGNOSTICS_FOLDER } from '../ledger/safe-ledger.ts'
import type { RefFor, SafeGenerationDiagnostics } from '../ledger/types.ts'
import type { WriteTurns } from '../writes/write-turns.ts'
import { admitEvent, fittingText, growing, type GrowingTimeline, noteDropped, type ObservedEvent } from './admission.ts'
import { type DetailEntry, recordDeveloperDetails } from './details.ts'
import { emptyTimeline, validateTimeline } from './schema.ts'
import type { AssistantDiagnosticsTimeline, TimelineInput, TimelineLocation } from './types.ts'

// Watching costs the watched work a list entry. Once a second what was observed gets its references and is written, and
// only while nobody holds the canvas's folder. Until then it stays in memory.

export const MAX_BYTES = 524_288
const MAX_WAITING = 512
const MAX_KEPT = 8
const WRITE_EVERY_MS = 1_000
const TRY_AGAIN_MS = 150

export const timelinePath = (rootPath: string, workflowRef: string): string =>
  join(rootPath, ...SAFE_DIAGNOSTICS_FOLDER, 'timelines', `timeline-${workflowRef}.json`)

/** The same nodes come again and again, and each reference is a digest. */
function rememberRefs(refFor: RefFor): RefFor {
  const known = new Map<string, string>()
  return (kind, identity) => {
    const key = `${kind}\0${identity}`
    const ref = known.get(key) ?? refFor(kind, identity)
    known.set(key, ref)
    return ref as ReturnType<typeof refFor<typeof kind>>
  }
}

/** An entry for the developer's file of a run. */
export interface ObservedDetail extends DetailEntry {
  readonly runId: string
}

interface Kept extends TimelineLocation {
  readonly rootIdentity: string
  waiting: ObservedEvent[]
  details: ObservedDetail[]
  /** Observed, but not kept until it could be written. */
  lost: number
  /** Read at the first write. Null when the file cannot be used: it stays as it is. */
  timeline?: GrowingTimeline | null
  isChanged: boolean
  /** The last write failed: the disk gets no more of it until something new is observed. */
  isResting: boolean
}

export interface TimelineStoreNeeds {
  readonly openLedger: OpenSafeLedger
  readonly turns: Pick<WriteTurns, 'run'>
  /** How many runs of a canvas keep a developer's file. */
  readonly readRetainCount: () => number
  readonly now?: () => number
}

export type AssistantDiagnosticsStore = ReturnType<typeof createAssistantDiagnosticsStore>

/** Undefined for a folder that is gone or cannot be reached: whoever observes something must not hear of that. */
function identityOf(rootPath: string): string | undefined {
  const identityKey = orNull(() => canonicalObjectIdentity(rootPath))?.identityKey
  return identityKey?.startsWith('future:') ? undefined : identityKey
}

export function createAssistantDiagnosticsStore(needs: TimelineStoreNeeds) {
  const { openLedger, turns, readRetainCount, now = Date.now } = needs
  const canvases = new Map<string, Kept>()
  /** Deleted ones: what is still told of them, like their being left, must not bring their files back. */
  const ended = new Set<string>()
  /** Tells the tasks of one start of the application from those of another. */
  const processId = randomUUID()
  let timer: NodeJS.Timeout | undefined

  const keyOf = (rootIdentity: string, { rootPath, workflowId }: TimelineLocation) =>
    JSON.stringify([rootIdentity, rootPath, workflowId])

  /** Undefined for a folder that is gone, or is not the expected one. */
  function find({ rootPath, workflowId }: TimelineLocation, expectedRoot?: string): Kept | undefined {
    const rootIdentity = identityOf(rootPath)
    if (!rootIdentity || !workflowId || (expectedRoot ?? rootIdentity) !== rootIdentity) return undefined
    const key = keyOf(rootIdentity, { rootPath, workflowId })
    if (ended.has(key)) return undefined
    const known = canvases.get(key)
    if (known) return known
    const kept: Kept = {
      rootPath,
      workflowId,
      rootIdentity,
      waiting: [],
      details: [],
      lost: 0,
      isChanged: false,
      isResting: false,
    }
    canvases.set(key, kept)
    return kept
  }

  const hasNews = ({ waiting, details, lost, isChanged, isResting }: Kept) =>
    !isResting && (isChanged || lost > 0 || waiting.length > 0 || details.length > 0)

  /** What was written long ago can be read again. */
  function forgetOldest(): void {
    for (const [key, kept] of canvases) {
      if (canvases.size <= MAX_KEPT) return
      if (!hasNews(kept)) canvases.delete(key)
    }
  }

  const pathOf = ({ rootPath, workflowId }: Kept, ledger: SafeGenerationDiagnostics) =>
    timelinePath(rootPath, ledger.refFor('workflow', workflowId))

  function load(path: string): GrowingTimeline | null {
    if (!linkStatusIfPresent(path)) return growing(emptyTimeline())
    const { bytes } = stableReadFile(path, { maxBytes: MAX_BYTES })
    return orNull(() => growing(validateTimeline(JSON.parse(bytes.toString('utf8')))))
  }

  /** Takes what was observed into the timeline. Writes nothing but the root's key, when there is none yet. */
  function takeUp(kept: Kept, ledger: SafeGenerationDiagnostics): GrowingTimeline | null {
    if (kept.timeline === undefined) kept.timeline = load(pathOf(kept, ledger))
    const { timeline, waiting, lost } = kept
    kept.waiting = []
    kept.lost = 0
    if (!timeline) return null
    if (waiting.length === 0 && lost === 0) return timeline
    noteDropped(timeline, lost)
    ledger.withReferenceBatch((refFor) => {
      const remembered = rememberRefs(refFor)
      for (const event of waiting) admitEvent(timeline, event, remembered)
    })
    kept.isChanged = true
    return timeline
  }

  function writeDetails(kept: Kept, ledger: SafeGenerationDiagnostics): void {
    const { rootPath, workflowId, details } = kept
    kept.details = []
    for (const runId of unique(details.map((detail) => detail.runId))) {
      const entries = details.filter((detail) => detail.runId === runId).map(({ runId: _runId, ...entry }) => entry)
      const runRef = ledger.refFor('run', runId)
      ignoringFailure(() =>
        recordDeveloperDetails({ rootPath, workflowId, runRef, runId, entries, retainCount: readRetainCount() }),
      )
    }
  }

  /** The folder must be the one that was observed: nothing here makes a folder again that is gone. */
  function write(kept: Kept): void {
    const ledger = openLedger(kept.rootPath, kept.rootIdentity)
    const timeline = takeUp(kept, ledger)
    writeDetails(kept, ledger)
    if (!timeline || !kept.isChanged) return
    const path = pathOf(kept, ledger)
    const text = fittingText(timeline, MAX_BYTES)
    ensureScopedDirectory(kept.rootPath, dirname(path))
    writeScopedTextDurable(kept.rootPath, path, text)
    kept.isChanged = false
  }

  /** False while somebody holds the folder. */
  function tryToWrite(kept: Kept): boolean {
    // Its canvas was deleted while the write waited for its turn.
    if (![...canvases.values()].includes(kept)) return true
    if (identityOf(kept.rootPath) !== kept.rootIdentity) {
      forget(kept)
      return true
    }
    const lease = tryAcquireCanonicalObjects([kept.rootPath], 'assistant-diagnostics')
    if (!lease) return false
    try {
      write(kept)
    } catch {
      kept.isResting = true
    } finally {
      lease.release()
    }
    return true
  }

  function forget(kept: Kept): void {
    for (const [key, each] of canvases) if (each === kept) canvases.delete(key)
  }

  function schedule(delayMs = WRITE_EVERY_MS): void {
    if (timer !== undefined) return
    timer = setTimeout(() => {
      timer = undefined
      void writeNext()
    }, delayMs)
    timer.unref()
  }

  /** One canvas in a turn. */
  async function writeNext(): Promise<void> {
    const changed = [...canvases.values()].filter(hasNews)
    const results = await Promise.allSettled(changed.map((kept) => turns.run(() => tryToWrite(kept))))
    forgetOldest()
    const isHeld = results.some((result) => result.status === 'rejected' || !result.value)
    if (isHeld) schedule(TRY_AGAIN_MS)
    else if ([...canvases.values()].some(hasNews)) schedule()
  }

  function keepLast<Item>(items: Item[], max: number): number {
    return items.splice(0, Math.max(0, items.length - max)).length
  }

  return Object.freeze({
    /** Answers whether the canvas's folder is there, and the expected one. */
    record(
      location: TimelineLocation,
      inputs: readonly TimelineInput[],
      { expectedRoot, detail }: { readonly expectedRoot?: string; readonly detail?: ObservedDetail } = {},
    ): boolean {
      // A deleted canvas that is shown again has come back from the recycle bin.
      if (inputs.some(({ stage }) => stage === 'canvas-mount'))
        ended.delete(keyOf(identityOf(location.rootPath) ?? '', location))
      const kept = find(location, expectedRoot)
      if (!kept) return false
      kept.isResting = false
      const at = now()
      const mainMonotonicMs = Math.round(performance.now())
      kept.waiting.push(...inputs.map((input) => ({ input, at, mainMonotonicMs, processId })))
      kept.lost += keepLast(kept.waiting, MAX_WAITING)
      if (detail) kept.details.push(detail)
      keepLast(kept.details, MAX_WAITING)
      schedule()
      return true
    },
    /** For an export, which holds the folder. */
    read(location: TimelineLocation): AssistantDiagnosticsTimeline {
      const timeline = orNull(() => {
        const kept = find(location)
        return kept ? takeUp(kept, openLedger(kept.rootPath, kept.rootIdentity)) : null
      })
      return timeline ? structuredClone(timeline) : emptyTimeline('unavailable')
    },
    /** Of a canvas that is deleted. */
    end(location: TimelineLocation): void {
      const key = keyOf(identityOf(location.rootPath) ?? '', location)
      canvases.delete(key)
      ended.add(key)
    },
    /** For the end of the process. */
    flush(): void {
      for (const kept of [...canvases.values()].filter(hasNews)) ignoringFailure(() => tryToWrite(kept))
    },
  })
}
