/*
 * Connects a page's capture requests to the archive or feedback that comes out of them. The broker
 * pairs begin with complete and calls back for the canvas authority, the ledger's high watermark,
 * the lock on the root and the export itself. The export projects the candidate against the
 * ledger, builds the archive and writes it, giving up the main loop between these steps.
 * Registration adds the channels and the opening of the file manager, and turns failures into
 * answers for the page.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { DIAGNOSTICS_CHANNELS } from '#shared/bridge/diagnostics.ts'
import { diagnosticsFailure, safeFailure } from '#shared/diagnostics/failures.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { assertSameDirectories, directoryEvidence } from '#main/platform/files/scoped-directories.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { Owner } from '#main/storage/grants/types.ts'
import { answerRevealed, type Revealed } from '../archives/reveal.ts'
import {
  type AssistantMaterial,
  buildSafeDiagnosticsArchive,
  type GenerationMaterial,
  type SafeArchiveReceipt,
  createSafeDiagnosticsArchive,
} from './safe-archive.ts'
import { type FeedbackOptions, type FeedbackReceipt, writeLocalFeedback } from '../feedback/local-feedback.ts'
import type { SafeGenerationDiagnostics } from '../ledger/types.ts'
import { type CanvasAuthority, resolveCanvasAuthority } from '../captures/canvas-authority.ts'
import { createSafeDiagnosticsCaptureBroker } from '../captures/capture-broker.ts'
import { projectCandidate } from './projection.ts'
import type { CaptureExport, SafeDiagnosticsAuthority } from '../captures/types.ts'

/**
 * The two optional readers add parts to an archive; without them the export goes through and
 * simply lacks those parts.
 */
export interface CaptureNeeds extends FeedbackOptions {
  readonly storage: Pick<CanvasStorageRuntime, 'authority' | 'resolveStorageIdentity' | 'flushSaveObservations'>
  /** The ledgers of a canvas root. */
  readonly openLedger: (rootPath: string) => SafeGenerationDiagnostics
  readonly readAssistantMaterial?: (authority: SafeDiagnosticsAuthority) => AssistantMaterial
  /** With the service's own ids: asked for only after the user's consent. */
  readonly readGenerationMaterial?: (exportedAt: string) => GenerationMaterial
}

/** The disk fails with codes of its own. Without one of ours, it would look as if others held the canvas. */
function refuseExport(failure: unknown): never {
  throw diagnosticsFailure(safeFailure(failure).errorCode)
}

type ArchiveReceipt = FeedbackReceipt | SafeArchiveReceipt
type CaptureAnswer = Revealed<ArchiveReceipt>

export type SafeDiagnosticsMainRuntime = ReturnType<typeof createSafeDiagnosticsMainRuntime>

export function createSafeDiagnosticsMainRuntime(needs: CaptureNeeds) {
  // Export and broker share this clock, so a test that replaces it moves both.
  const { storage, openLedger, now = Date.now } = needs

  const resolveCanvas = (page: Owner, request: UnknownRecord): CanvasAuthority =>
    resolveCanvasAuthority(storage, page, request.rootGrantId)

  /** A damaged ledger has none. To fail here would look as if the canvas had changed; the export can tell the truth. */
  const highWatermarkOf = (rootPath: string): number => orNull(() => openLedger(rootPath).getHighWatermark()) ?? 0

  // Joins the canvas behind the page's grant with the ledger's state at this moment. The result is
  // frozen, so the two cannot drift apart later.
  function resolveAuthority(page: Owner, request: UnknownRecord): SafeDiagnosticsAuthority {
    const canvas = resolveCanvas(page, request)
    return Object.freeze({ ...canvas, ledgerHighWatermark: highWatermarkOf(canvas.rootPath) })
  }

  // Work on the same root waits for its turn and does not fail because another operation holds it.
  const runWithAuthorityLock = <Value>(
    { rootPath }: Pick<CanvasAuthority, 'rootPath'>,
    work: () => Value | Promise<Value>,
  ) => runExclusiveProjectFileOperation(rootPath, work, { wait: true })

  /** The ledger is read at once, as it was just proved to stand. After that the main loop turns between the steps. */
  async function completeExport(
    capture: CaptureExport,
  ): Promise<{ readonly ok: true; readonly receipt: ArchiveReceipt }> {
    const { authority, candidate, feedback, includeServiceCorrelations } = capture
    // Asked first, so that an export without build metadata ends before the ledger is read or
    // anything is written.
    const build = needs.readBuildMetadata()
    if (!build) throw diagnosticsFailure('SAFE_DIAGNOSTICS_BUILD_METADATA_UNAVAILABLE')
    // Taken before the first pause; the comparison ahead of the write depends on this earlier
    // state.
    const root = directoryEvidence(authority.rootPath)
    // One time serves projection, generation material and archive. Ages in the verdict therefore
    // agree with the export time that the archive states.
    const exportedAt = new Date(now()).toISOString()
    const projection = projectCandidate(authority, candidate, openLedger(authority.rootPath), exportedAt)
    await nextTurn()
    const assistant = needs.readAssistantMaterial?.(authority)
    const generation = includeServiceCorrelations ? needs.readGenerationMaterial?.(exportedAt) : undefined
    await nextTurn()
    const archive = buildSafeDiagnosticsArchive(
      {
        ...projection,
        exportedAt,
        appVersion: needs.appVersion,
        build,
        platform: needs.platform ?? process.platform,
        ...(assistant && { assistant }),
      },
      generation,
    )
    await nextTurn()
    // Feedback takes the finished archive and returns here, so the check of the canvas folders
    // concerns only the archive written into the root.
    if (feedback) return { ok: true, receipt: writeLocalFeedback(needs, feedback, archive) }
    // A write would make a folder again that was moved away meanwhile.
    assertSameDirectories(root)
    return { ok: true, receipt: createSafeDiagnosticsArchive(authority.rootPath, archive) }
  }

  const broker = createSafeDiagnosticsCaptureBroker<Owner>({
    getSenderId: ({ id }) => String(id),
    resolveAuthority: (page, request) => ({ ...resolveAuthority(page, request) }),
    // Reads the watermark afresh by the same helper as the authority did, so a ledger that stays
    // damaged gives 0 both times and does not look changed.
    getLedgerHighWatermark: ({ rootPath }) => highWatermarkOf(rootPath as string),
    async runWithAuthorityLock(authority, work) {
      // The turn is given up before the lock is asked for, so the pause does not lengthen the time
      // it is held.
      await nextTurn()
      return runWithAuthorityLock(authority, work)
    },
    // Failures get their code here, inside the broker's call, before the broker can see the raw
    // error of the disk.
    completeExport: (capture) => completeExport(capture).catch(refuseExport),
    now,
  })
  return Object.freeze({ broker, resolveCanvas, resolveAuthority, runWithAuthorityLock })
}

/** The page's two requests of a capture. */
export function registerCaptures(
  registrar: Registrar,
  needs: CaptureNeeds & { readonly assertTrustedFeedbackFrame: (event: PageEvent) => void },
): SafeDiagnosticsMainRuntime {
  const runtime = createSafeDiagnosticsMainRuntime(needs)
  const { broker } = runtime
  /** By the broker's receipt, which a repeated completion gets again. The file manager opens once, with no lock held. */
  const answers = new WeakMap<object, Promise<CaptureAnswer>>()

  async function complete(event: PageEvent, request: unknown): Promise<CaptureAnswer> {
    // Only a completion that brings feedback needs this check, and it comes before any saving or
    // export begins.
    if (asRecord(request).feedback !== undefined) needs.assertTrustedFeedbackFrame(event)
    // Pending save observations are settled first, so the broker compares the canvas with what
    // storage really knows.
    await needs.storage.flushSaveObservations()
    const completed = await broker.complete(event.sender, request)
    // No await stands between this lookup and the set below. Two completions with the same receipt
    // therefore share one promise and cannot both open the file manager.
    const answer = answers.get(completed) ?? answerRevealed(needs.system, completed.receipt as ArchiveReceipt)
    answers.set(completed, answer)
    return answer
  }

  // A failure is resolved as a value with an error code, so the page gets an answer and no
  // rejected request.
  registrar.handle(DIAGNOSTICS_CHANNELS.beginDiagnosticsCapture, ({ sender }, request) =>
    broker.begin(sender, request).catch(safeFailure),
  )
  registrar.handle(DIAGNOSTICS_CHANNELS.completeDiagnosticsCapture, (event, request) =>
    complete(event, request).catch(safeFailure),
  )
  return runtime
}
