import { randomUUID } from 'node:crypto'
import { diagnosticsFailure } from '#shared/diagnostics/failures.ts'
import { cleanFeedbackReport } from '#shared/diagnostics/feedback.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isPlainObject, matches } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { sha256 } from '#primitives'
import { CAPTURE_ID_PATTERN, IDENTITY_PATTERN, normalizeCandidate } from './candidate.ts'
import type { CaptureExport, SafeDiagnosticsAuthority } from './types.ts'

export type CaptureReceipt = Readonly<UnknownRecord> & { readonly ok: true }

type Awaitable<Value> = Value | Promise<Value>

export interface CaptureBrokerNeeds<Page> {
  /** "" when the page cannot be told apart from others. */
  readonly getSenderId: (page: Page) => string
  readonly resolveAuthority: (page: Page, request: { readonly rootGrantId: string }) => Awaitable<UnknownRecord>
  readonly getLedgerHighWatermark: (authority: UnknownRecord) => Awaitable<number>
  /** Holds the canvas's folder while `work` runs. */
  readonly runWithAuthorityLock: (
    authority: SafeDiagnosticsAuthority,
    work: () => Promise<unknown>,
  ) => Promise<{ readonly acquired: false } | { readonly acquired: true; readonly value: unknown }>
  readonly completeExport: (capture: CaptureExport) => Awaitable<unknown>
  readonly createId?: (kind: 'capture' | 'boundary') => string
  readonly now?: () => number
  readonly ttlMs?: number
}

interface CaptureRecord {
  readonly captureBoundary: string
  readonly authority: SafeDiagnosticsAuthority
  readonly rootGrantId: string
  readonly ownerId: string
  readonly createdAt: number
  state: 'issued' | 'completing' | 'completed' | 'expired'
  /** Of the capture that is completed or being completed. */
  digest: string
  outcome: Promise<CaptureReceipt> | null
}

export const DEFAULT_CAPTURE_TTL_MS = 60_000
/** What ended so long ago is forgotten. */
const MAX_RECORDS = 64
const IDENTITIES = [
  'canvasId',
  'grantId',
  'locatorKey',
  'primaryDigest',
  'rootIdentity',
  'workflowFileName',
  'workflowId',
] as const

function refuse(suffix: string): never {
  throw diagnosticsFailure(`SAFE_DIAGNOSTICS_${suffix}`)
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

function normalizeAuthority(given: UnknownRecord): SafeDiagnosticsAuthority {
  const { storageKind, rootPath, workflowId, canvasId } = given
  const authority = { ...given, canvasId: canvasId || workflowId } as UnknownRecord
  const isSound =
    (storageKind === 'project' || storageKind === 'personal') &&
    isCount(given.authorityEpoch) &&
    isCount(given.ledgerHighWatermark) &&
    typeof rootPath === 'string' &&
    rootPath !== '' &&
    IDENTITIES.every((key) => matches(authority[key], IDENTITY_PATTERN))
  if (!isSound) return refuse('AUTHORITY_STALE')
  const { authorityEpoch, ledgerHighWatermark } = given
  const identities = Object.fromEntries(IDENTITIES.map((key) => [key, authority[key]]))
  return Object.freeze({
    authorityEpoch,
    ledgerHighWatermark,
    rootPath,
    storageKind,
    ...identities,
  }) as unknown as SafeDiagnosticsAuthority
}

const sameAuthority = (a: SafeDiagnosticsAuthority, b: SafeDiagnosticsAuthority): boolean =>
  Object.entries(a).every(([key, value]) => b[key as keyof SafeDiagnosticsAuthority] === value)

/**
 * Joins what a page shows with what the main process has recorded, and proves that both are of one moment: the export
 * runs only while the canvas, its grant and its ledger stand as they did when the capture began.
 */
export function createSafeDiagnosticsCaptureBroker<Page>(needs: CaptureBrokerNeeds<Page>) {
  const { ttlMs = DEFAULT_CAPTURE_TTL_MS } = needs
  const { createId = (kind) => `${kind}_${randomUUID().replaceAll('-', '')}` } = needs
  const captures = new Map<string, CaptureRecord>()

  function now(): number {
    const time = (needs.now ?? Date.now)()
    return Number.isFinite(time) ? time : refuse('CAPTURE_CLOCK_INVALID')
  }

  const identify = (page: Page): string => needs.getSenderId(page) || refuse('CAPTURE_FORBIDDEN')

  async function freezeAuthority(page: Page, rootGrantId: string): Promise<SafeDiagnosticsAuthority> {
    try {
      const given = await needs.resolveAuthority(page, { rootGrantId })
      const authority = normalizeAuthority(given)
      const watermark = await needs.getLedgerHighWatermark(given)
      if (authority.grantId === rootGrantId && watermark === authority.ledgerHighWatermark) return authority
    } catch {
      // Whatever it was, the canvas no longer stands as it did.
    }
    return refuse('AUTHORITY_STALE')
  }

  /** Nobody asks for them again: a token lives for a minute. */
  function forgetOldest(): void {
    for (const [token, { state, createdAt }] of captures) {
      if (captures.size < MAX_RECORDS) return
      if (state !== 'completing' && now() - createdAt > ttlMs) captures.delete(token)
    }
  }

  async function begin(page: Page, request: unknown) {
    const rootGrantId = isPlainObject(request) && Object.keys(request).length === 1 ? request.rootGrantId : null
    if (!matches(rootGrantId, IDENTITY_PATTERN)) return refuse('CAPTURE_REQUEST_INVALID')
    const ownerId = identify(page)
    const authority = await freezeAuthority(page, rootGrantId)
    const captureToken = createId('capture')
    const captureBoundary = createId('boundary')
    const isFresh = matches(captureToken, CAPTURE_ID_PATTERN) && !captures.has(captureToken)
    if (!isFresh || !matches(captureBoundary, CAPTURE_ID_PATTERN)) return refuse('CAPTURE_ID_INVALID')
    forgetOldest()
    const common = { authority, captureBoundary, ownerId, rootGrantId, createdAt: now() }
    captures.set(captureToken, { ...common, state: 'issued', digest: '', outcome: null })
    return Object.freeze({ captureToken, captureBoundary })
  }

  async function execute(
    page: Page,
    record: CaptureRecord,
    capture: Omit<CaptureExport, 'authority'>,
  ): Promise<CaptureReceipt> {
    if (now() - record.createdAt > ttlMs) {
      record.state = 'expired'
      return refuse('CAPTURE_EXPIRED')
    }
    async function prove(): Promise<SafeDiagnosticsAuthority> {
      const authority = await freezeAuthority(page, record.rootGrantId)
      return sameAuthority(authority, record.authority) ? authority : refuse('AUTHORITY_STALE')
    }
    const outcome = await needs
      .runWithAuthorityLock(await prove(), async () => needs.completeExport({ authority: await prove(), ...capture }))
      .catch((failure: unknown) => {
        throw errorCode(failure)?.startsWith('SAFE_DIAGNOSTICS_')
          ? failure
          : diagnosticsFailure('SAFE_DIAGNOSTICS_AUTHORITY_BUSY')
      })
    if (!outcome.acquired) return refuse('AUTHORITY_BUSY')
    const receipt = asRecord(outcome.value)
    if (receipt.ok !== true) return refuse('EXPORT_FAILED')
    record.state = 'completed'
    return Object.freeze({ ...receipt, ok: true })
  }

  function start(page: Page, record: CaptureRecord, digest: string, capture: Omit<CaptureExport, 'authority'>) {
    const outcome = execute(page, record, capture).catch((failure: unknown) => {
      if (record.state === 'completing') Object.assign(record, { state: 'issued', digest: '', outcome: null })
      throw failure
    })
    Object.assign(record, { state: 'completing', digest, outcome })
    return outcome
  }

  async function complete(page: Page, request: unknown): Promise<CaptureReceipt> {
    const members = ['captureToken', 'candidate', 'feedback', 'includeServiceCorrelations']
    if (!isPlainObject(request) || !Object.keys(request).every((key) => members.includes(key))) {
      return refuse('CAPTURE_REQUEST_INVALID')
    }
    const record = captures.get(request.captureToken as string)
    if (record?.ownerId !== identify(page)) return refuse('CAPTURE_FORBIDDEN')
    const candidate = normalizeCandidate(request.candidate, record.captureBoundary)
    const feedback = request.feedback === undefined ? undefined : cleanFeedbackReport(request.feedback)
    const { includeServiceCorrelations: asksForIds } = request
    if (asksForIds !== undefined && asksForIds !== true) return refuse('CAPTURE_REQUEST_INVALID')
    const captured = feedback ? { candidate, feedback } : candidate
    const digest = sha256(JSON.stringify(asksForIds ? { captured, includeServiceCorrelations: true } : captured))
    if (record.state === 'expired') return refuse('CAPTURE_EXPIRED')
    if (record.state === 'issued') {
      return start(page, record, digest, { candidate, feedback, includeServiceCorrelations: asksForIds === true })
    }
    return record.digest === digest ? record.outcome! : refuse('CAPTURE_REPLAY_CONFLICT')
  }

  return Object.freeze({ begin, complete })
}
