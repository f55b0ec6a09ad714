/*
 * Turns a loaded canvas into a grant in two steps. Issuing stores a candidate for the page with a
 * snapshot of the storage, and activating takes a new snapshot, compares the two and puts a
 * context into the shared grant table. Each activation opens a switch, which has to be settled
 * before the page can be issued another candidate. The page's request only points at a candidate,
 * and the location comes from what was stored.
 */
import { randomUUID } from 'node:crypto'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { locatorKey, rootIdentityKey, snapshotsMatch } from '../identity/snapshot.ts'
import type { CanvasStorageLocator, CanvasStorageSnapshot, RootIdentityKey, StorageKind } from '../types.ts'
import { extendLife, type GrantTable, hasExpired } from './grant-table.ts'
import type { CanvasStorageTransitions } from './transitions.ts'

/** A canvas that was loaded for a page and that the page may now take. */
export interface ActivationCandidate {
  readonly activationId: string
  readonly expiresAt: number
  /**
   * Derived from the locator when the candidate is issued, and compared again at activation.
   */
  readonly key: string
  readonly locator: CanvasStorageLocator
  readonly ownerId: number
  readonly snapshot: CanvasStorageSnapshot
}

export interface ExpectedStorage {
  readonly primaryDigest?: string
  readonly snapshot?: CanvasStorageSnapshot
}

export interface ActivationResult {
  readonly grantId: string
  readonly epoch: number
  readonly rootIdentityKey: RootIdentityKey
  readonly storageKind: StorageKind
  readonly switchId: string
}

const CANDIDATE_GONE = '画布激活候选已经失效，请重新打开画布。'
const CANDIDATE_MISMATCH = '画布激活身份与主进程候选不匹配。'
/**
 * The page may repeat these fields, and a wrong value is refused instead of being ignored.
 */
const ECHOED_FIELDS = ['storageKind', 'canvasId', 'projectId'] as const

export function createActivations(table: GrantTable, switches: CanvasStorageTransitions, activationTtlMs: number) {
  // One candidate for each page: a newer load replaces the older one, whose id then stops working.
  const pending = new Map<number, ActivationCandidate>()
  /** Never lowered, so that no two contexts of a page share an epoch. */
  const epochs = new Map<number, number>()

  function issue(ownerId: number, locator: CanvasStorageLocator, expected: ExpectedStorage = {}): string {
    // Checked before any file is looked at, so a page in the middle of a switch keeps the
    // candidate table as it is.
    switches.assertIdle(ownerId)
    const key = locatorKey(locator)
    if (key === '') throw new Error('画布激活候选无效。')
    const snapshot = table.snapshotOf(locator)
    if (snapshot.locatorKey !== key) throw new Error(CANDIDATE_MISMATCH)
    if (expected.primaryDigest && expected.primaryDigest !== snapshot.primaryDigest) {
      throw new Error('画布激活候选与已加载主文件版本不匹配。')
    }
    // Closes the gap between the caller's load and the snapshot just taken.
    if (expected.snapshot && !snapshotsMatch(expected.snapshot, snapshot)) {
      throw new Error('画布激活候选与已加载存储身份不匹配。')
    }
    const activationId = randomUUID()
    const expiresAt = table.now() + activationTtlMs
    const candidate = { activationId, expiresAt, key, locator: Object.freeze({ ...locator }), ownerId, snapshot }
    pending.set(ownerId, Object.freeze(candidate))
    return activationId
  }

  function candidateOf(ownerId: number, activationId: unknown): ActivationCandidate {
    const candidate = pending.get(ownerId)
    if (!candidate || candidate.activationId !== activationId) throw new Error(CANDIDATE_GONE)
    return candidate
  }

  function activate(ownerId: number, request: CanvasStorageLocator & { activationId: string }): ActivationResult {
    const candidate = candidateOf(ownerId, request.activationId)
    const isExpired = hasExpired(table, candidate)
    // An expired candidate is dropped at once. One with a wrong key stays, since a correct request
    // may still follow.
    if (isExpired) pending.delete(ownerId)
    if (isExpired || candidate.key !== locatorKey(request)) throw new Error(CANDIDATE_GONE)
    const snapshot = table.snapshotOf(candidate.locator)
    if (!snapshotsMatch(snapshot, candidate.snapshot)) throw new Error('画布激活身份与已加载主文件版本不匹配。')

    // Starts at 1, and a page whose last epoch was 2 gets 3 even if that switch was rolled back.
    const epoch = (epochs.get(ownerId) ?? 0) + 1
    const identity = { epoch, grantId: randomUUID(), rootIdentityKey: rootIdentityKey(snapshot) }
    const context = extendLife(table, { ...snapshot, ...identity, expiresAt: 0, identityRevision: 0, ownerId })
    // Comes before the tables change: if it throws, the candidate is still there and the page
    // keeps its present context.
    const switchId = switches.begin(ownerId, table.contexts.get(ownerId) ?? null, context)
    pending.delete(ownerId)
    epochs.set(ownerId, epoch)
    // Both tables get the same object, because a lease is checked by comparing the two entries by
    // identity.
    table.contexts.set(ownerId, context)
    table.grants.set(context.grantId, context)
    return Object.freeze({ ...identity, storageKind: context.storageKind, switchId })
  }

  /** The page's own request: it names the candidate, and no path in it is ever used. */
  function activateIssued(ownerId: number, request: UnknownRecord): ActivationResult {
    const { locator, activationId } = candidateOf(ownerId, request.activationId)
    // A field that is left out is not compared, while one that is present has to be equal, even if
    // its value is null.
    if (ECHOED_FIELDS.some((field) => Object.hasOwn(request, field) && request[field] !== locator[field])) {
      throw new Error(CANDIDATE_MISMATCH)
    }
    // The stored locator is passed on, so nothing but the candidate id is taken from the request.
    return activate(ownerId, { ...locator, activationId })
  }

  return Object.freeze({ issue, activate, activateIssued, pending })
}
