/*
 * Keeps the last accepted report about running work for each canvas and combines it with the
 * canvas file into one state per source. A report is accepted once the grant's context fits the
 * disk and the report proves newer than the one before it. When evidence is asked for, the stored
 * report must still be fresh and about the current file, or every source counts as missing. The
 * reports live in a map in memory, keyed by canvas id, and do not outlast the process.
 */
import { isAbsolute, join } from 'node:path'
import type { ManagedCanvasRecord, RunObservation } from '#shared/bridge/personal-canvases.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { managedMarkerPath } from '../../grants/identity/personal-marker.ts'
import type { RootIdentityKey } from '../../grants/types.ts'
import { isSingleLinkFile, linkStatus, samePath } from '#main/platform/files/paths.ts'
import { inspectMainDiskRunEvidence, type RunEvidence, type RunState } from '../../references/run-preflight.ts'
import { strictReadWorkflowFile, type StrictWorkflowText } from '../../projects/canvases/canvas-file.ts'
import { demand } from '../answers.ts'
import type { ManagedCanvasLifecycle } from '../lifecycle/lifecycle.ts'

/**
 * In milliseconds. A report that is exactly 8000 old still counts, one of 8001 does not.
 */
export const DEFAULT_FRESHNESS_MS = 8_000

const PAGE_SOURCES = ['renderer', 'removal', 'assistant'] as const
/**
 * The same object goes to each caller without usable evidence, so it is frozen against changes by
 * one of them.
 */
const MISSING = Object.freeze({ renderer: 'missing', removal: 'missing', assistant: 'missing', disk: 'missing' })

/** From the page's grant, never from what it sent. */
export interface EvidenceContext {
  readonly activeEpoch: number
  readonly activeRootIdentityKey: RootIdentityKey
  readonly activeRootPath: string
  readonly expectedPrimaryDigest: string
}

export interface ManagedCanvasRunEvidenceSnapshot
  extends Omit<EvidenceContext, 'activeRootPath'>, Record<(typeof PAGE_SOURCES)[number], RunObservation> {
  readonly canvasId: string
  readonly rendererSessionId: string
  readonly updatedAt: number
}

export type ReportAnswer =
  | { readonly ok: true; readonly status: 'registered'; readonly activeEpoch: number }
  | { readonly ok: false; readonly status: string; readonly error: string }

export interface BrokerNeeds {
  readonly managedCanvasLifecycle: Pick<ManagedCanvasLifecycle, 'personalParentPath' | 'getCanvas'>
  readonly now?: () => number
  readonly freshnessMs?: number
}

export type RunEvidenceBroker = ReturnType<typeof createManagedCanvasRunEvidenceBroker>

const refused = (status: string, error: string): ReportAnswer => ({ ok: false, status, error })
/**
 * Counting starts at 1. Zero, fractions and numbers beyond the safe integer range are rejected,
 * since larger ones could no longer be told apart reliably.
 */
const isCounter = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1

/**
 * Joins device and inode of the root with those of its marker: root 5:10 and marker 5:12 give
 * "5:10:5:12". A replaced folder or marker normally shows up as another key even though the path
 * is the same.
 */
export function canvasRootIdentityKey(rootPath: string): RootIdentityKey {
  const [root, marker] = [linkStatus(rootPath), linkStatus(managedMarkerPath(rootPath))]
  demand(root.isDirectory() && isSingleLinkFile(marker), '画布运行状态根身份无效。')
  return `${root.dev}:${root.ino}:${marker.dev}:${marker.ino}`
}

/**
 * Null for a malformed source. The frozen copy holds state and revision alone, so nothing else the
 * page sent is stored.
 */
function sourceEvidence(value: unknown): RunObservation | null {
  const { state, revision } = asRecord(value)
  const isValid = isOneOf(state, ['terminal', 'active', 'contradictory']) && isCounter(revision)
  return isValid ? Object.freeze({ state, revision }) : null
}

/** Makes a delayed or replayed report harmless. */
function staleness(previous: ManagedCanvasRunEvidenceSnapshot, next: ManagedCanvasRunEvidenceSnapshot) {
  // A higher epoch starts afresh: another session, another root identity and revisions that begin
  // at 1 again are all accepted.
  if (next.activeEpoch > previous.activeEpoch) return null
  if (next.activeEpoch < previous.activeEpoch) return refused('stale-epoch', '画布运行状态激活 epoch 已经过期。')
  if (
    next.rendererSessionId !== previous.rendererSessionId ||
    next.activeRootIdentityKey !== previous.activeRootIdentityKey
  ) {
    return refused('stale-session', '同一画布激活 epoch 不能更换渲染会话。')
  }
  // Each source must rise in each report, even if only one of them has news. After revisions 4, 7,
  // 2 a report with 5, 7, 3 is refused because of "removal".
  const repeated = PAGE_SOURCES.find((source) => next[source].revision <= previous[source].revision)
  return repeated ? refused('stale-revision', `${repeated} 运行状态修订号已经过期。`) : null
}

/** Throws when the canvas file is not the record's. */
export function readDiskEvidence({ rootPath, workflowFileName, primaryDigest }: ManagedCanvasRecord): RunState {
  return inspectMainDiskRunEvidence(strictReadWorkflowFile(join(rootPath, workflowFileName), primaryDigest).payload)
}

/** Keeps what each page last said about the work on its canvas. */
export function createManagedCanvasRunEvidenceBroker(needs: BrokerNeeds) {
  const { managedCanvasLifecycle: lifecycle, now = Date.now, freshnessMs = DEFAULT_FRESHNESS_MS } = needs
  const snapshots = new Map<string, ManagedCanvasRunEvidenceSnapshot>()

  // The canvas id comes from the page, so it is tied to the grant by its path: a report that names
  // another canvas fails there. An unreadable root yields null, which equals no key. The digest is
  // checked for its form alone; `evidenceFor` compares it with the canvas.
  function isCurrentIdentity(canvasId: string, context: EvidenceContext): boolean {
    const { activeRootPath } = context
    return (
      isAbsolute(activeRootPath) &&
      samePath(activeRootPath, join(lifecycle.personalParentPath, canvasId)) &&
      matches(context.expectedPrimaryDigest, HEX64_PATTERN) &&
      isCounter(context.activeEpoch) &&
      orNull(() => canvasRootIdentityKey(activeRootPath)) === context.activeRootIdentityKey
    )
  }

  function report(sent: UnknownRecord, context: EvidenceContext): ReportAnswer {
    const canvasId = asText(sent.canvasId)
    const { rendererSessionId } = sent
    if (!isCurrentIdentity(canvasId, context)) {
      return refused('stale-identity', '画布运行状态对应的激活身份或磁盘版本已经变化。')
    }
    if (!matches(rendererSessionId, /^[0-9a-f-]{36}$/i))
      return refused('invalid-evidence', '画布运行状态会话身份无效。')
    const [renderer, removal, assistant] = PAGE_SOURCES.map((source) => sourceEvidence(sent[source]))
    if (!renderer || !removal || !assistant) return refused('invalid-evidence', '画布运行状态证据无效。')
    // The identity fields come from the grant's context, and `activeRootPath` is left out of what
    // is stored.
    const { activeRootPath, ...identity } = context
    const next = { ...identity, canvasId, rendererSessionId, renderer, removal, assistant, updatedAt: now() }
    const previous = snapshots.get(canvasId)
    const stale = previous && staleness(previous, next)
    if (stale) return stale
    // A refused report does not get this far, so it neither replaces the earlier snapshot nor
    // renews its `updatedAt`.
    snapshots.set(canvasId, Object.freeze(next))
    return { ok: true, status: 'registered', activeEpoch: context.activeEpoch }
  }

  /** `primary` spares a second read to a caller that has the canvas file open. */
  function evidenceFor(canvas: ManagedCanvasRecord, primary?: Omit<StrictWorkflowText, 'raw'>): RunEvidence {
    // Judged by the record as it is now, not by the one passed in. Once a save has changed the
    // digest, the old report stops counting until the page reports under a context with the new
    // digest.
    const current = lifecycle.getCanvas(canvas.canvasId)
    const snapshot = snapshots.get(canvas.canvasId)
    if (!current || !snapshot || now() - snapshot.updatedAt > freshnessMs) return MISSING
    const isAboutThisFile =
      snapshot.expectedPrimaryDigest === current.primaryDigest &&
      snapshot.activeRootIdentityKey === orNull(() => canvasRootIdentityKey(current.rootPath)) &&
      samePath(current.rootPath, canvas.rootPath)
    if (!isAboutThisFile) return MISSING
    // The caller's payload is used only if its digest is the current one; otherwise the file is
    // read again. A read that fails gives "contradictory", so a broken file does not pass for one
    // without work.
    const disk =
      primary?.digest === current.primaryDigest
        ? inspectMainDiskRunEvidence(primary.payload)
        : (orNull(() => readDiskEvidence(current)) ?? 'contradictory')
    const { renderer, removal, assistant } = snapshot
    return { renderer: renderer.state, removal: removal.state, assistant: assistant.state, disk }
  }

  function forget(canvasId: string, epoch?: number): boolean {
    // With an epoch, only a report of that epoch is dropped, so a late call for an earlier
    // activation cannot remove a newer report: with epoch 3 stored, `forget(id, 2)` returns false
    // and deletes nothing.
    return (epoch === undefined || snapshots.get(canvasId)?.activeEpoch === epoch) && snapshots.delete(canvasId)
  }

  return Object.freeze({
    report,
    evidenceFor,
    forget,
    snapshots: snapshots as ReadonlyMap<string, ManagedCanvasRunEvidenceSnapshot>,
  })
}
