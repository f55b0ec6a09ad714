/*
 * Opens a canvas for a page. The request is reduced to a checked identity, the lease on the canvas
 * root is awaited, and under it come the read-ahead, the evidence check, the reading of the record
 * and finally the callbacks that register the opening and prepare its candidate. A check that
 * fails ends the path with a refusal. The lease is released however the work under it ends.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { exactRecord, HEX64_PATTERN, orNull, refuse } from '#shared/kit/records.ts'
import { asText, choiceOr } from '#shared/kit/values.ts'
import { acquireCanonicalObjects, DEFAULT_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { PreparedActivation } from '../../projects/storage-needs.ts'
import {
  type Answer,
  BUSY_TRY_LATER,
  CANVAS_UNREADABLE,
  EVIDENCE_UNCONFIRMED,
  type Refusal,
  refusal,
} from '../answers.ts'
import { isPresent } from '../journal/durable-json.ts'
import { expectedDeleteRoot, isUuidV4, type PersonalStore } from '../store.ts'
import { type ActivationIdentity, inspectEvidence } from './activation-evidence.ts'
import { located, type LocatedCanvas } from './canvas-record.ts'
import { getCanvas } from './canvas-roots.ts'

// Evidence check and activation candidate share one lease: no save, delete or recovery can come between them.

export type ActivationRequest = Partial<Omit<ActivationIdentity, 'rootPath'>>
export type ActivationAnswer = Answer<'opened', LocatedCanvas & PreparedActivation>

export interface ActivationCallbacks {
  /** Reads the canvas under the lease. What it cannot read, the checks after it judge. */
  readonly readAhead?: (rootPath: string) => Promise<void>
  /** False when the requesting page is gone. */
  readonly isCurrent?: () => boolean
  /** Must succeed before the candidate is issued. */
  readonly beforeActivation?: (canvas: ManagedCanvasRecord) => Answer<string>
  /**
   * Called last, after the checks and `beforeActivation` have passed. If it throws, the opening is
   * refused.
   */
  readonly prepareActivation: (canvas: ManagedCanvasRecord) => PreparedActivation
}

export const CANDIDATE_NOT_ISSUED = '画布激活候选无法安全签发。'

/**
 * The root path is derived from the canvas id and is not accepted from the request. An id without
 * such a path is refused, and so is a digest or recovery id that is neither empty nor well formed.
 */
function normalizeRequest(store: PersonalStore, request: unknown): ActivationIdentity {
  const fields = exactRecord(request, [], refuse('request-shape'), ['canvasId', 'primaryDigest', 'allowedRecoveryId'])
  const [canvasId, primaryDigest] = [asText(fields.canvasId), asText(fields.primaryDigest)]
  const allowedRecoveryId = asText(fields.allowedRecoveryId)
  const rootPath = expectedDeleteRoot(store, canvasId)
  const isWellFormed =
    (primaryDigest === '' || HEX64_PATTERN.test(primaryDigest)) &&
    (allowedRecoveryId === '' || isUuidV4(allowedRecoveryId))
  if (!rootPath || !isWellFormed) return refuse('request-identity')()
  return { canvasId, rootPath, primaryDigest, allowedRecoveryId }
}

/** The callback's own text never reaches the page. */
function sanitizeCallbackFailure(failure: Refusal, { allowedRecoveryId }: ActivationIdentity): Refusal {
  // A status outside this list, such as "conflict", becomes "recovery-required".
  const status = choiceOr(failure.status, ['busy', 'blocked', 'blocked-evidence'], 'recovery-required')
  const sentence = status === 'busy' ? BUSY_TRY_LATER : '画布激活登记尚未安全完成，请重试。'
  return refusal(status, sentence, failure.recoveryId ?? allowedRecoveryId)
}

function evidenceRefusal(store: PersonalStore, identity: ActivationIdentity): Refusal | null {
  try {
    return inspectEvidence(store, identity)
  } catch {
    return refusal('blocked-evidence', EVIDENCE_UNCONFIRMED, identity.allowedRecoveryId)
  }
}

/**
 * Runs without an await from the evidence check to the candidate. Making it asynchronous would let
 * other work of this process in between.
 */
function activate(
  store: PersonalStore,
  identity: ActivationIdentity,
  callbacks: ActivationCallbacks,
): ActivationAnswer {
  // Evidence comes before the canvas is read, so that an open transaction is reported as such and
  // not as an unreadable or changed canvas.
  const refused = evidenceRefusal(store, identity)
  if (refused) return refused
  const canvas = getCanvas(store, identity.canvasId)
  if (!canvas) return refusal('blocked', CANVAS_UNREADABLE)
  // An empty digest skips the comparison. Otherwise a changed canvas is refused before a callback
  // can register anything.
  if (identity.primaryDigest && identity.primaryDigest !== canvas.primaryDigest) {
    return refusal('conflict', '画布已被更新，请重新打开。')
  }
  const before = callbacks.beforeActivation?.(canvas)
  if (before && !before.ok) return sanitizeCallbackFailure(before, identity)
  const prepared = orNull(() => callbacks.prepareActivation(canvas))
  if (!prepared) return refusal('blocked', CANDIDATE_NOT_ISSUED, identity.allowedRecoveryId)
  return { ok: true, status: 'opened', ...located(canvas), ...prepared }
}

export async function activateCanvasWhenAvailable(
  store: PersonalStore,
  request: ActivationRequest,
  callbacks: ActivationCallbacks,
): Promise<ActivationAnswer> {
  const admitted = orNull(() => {
    const identity = normalizeRequest(store, request)
    // If the canvas folder is missing, the parent is leased in its place. The request still
    // reaches the evidence check, which can then report an unfinished delete.
    return { identity, target: isPresent(identity.rootPath) ? identity.rootPath : store.personalParentPath }
  })
  if (!admitted) return refusal('blocked', '画布重水合请求格式或磁盘身份无效。')
  // A rejected wait becomes "replaced", and an empty result means that the lease was not obtained.
  // Both return before the `try`, as there is nothing to release.
  const lease = await acquireCanonicalObjects(
    [admitted.target],
    DEFAULT_GATE_WAIT_MS,
    'managed-canvas-activation',
  ).catch(() => 'replaced' as const)
  if (lease === 'replaced') return refusal('blocked-evidence', '画布磁盘身份在等待期间发生变化，请重新打开。')
  if (!lease) return refusal('busy', BUSY_TRY_LATER)
  try {
    await callbacks.readAhead?.(admitted.identity.rootPath).catch(() => {})
    // Asked only after both waits, because the page may go away during either. Without the
    // callback the request counts as current.
    if (callbacks.isCurrent?.() === false) return refusal('blocked', '画布打开请求已失效。')
    return activate(store, admitted.identity, callbacks)
  } finally {
    lease.release()
  }
}
