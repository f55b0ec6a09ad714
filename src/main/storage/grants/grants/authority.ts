/*
 * Keeps, for each page, the one canvas it may work on, and checks each use of that grant against
 * the files on disk. A page is bound on its first activation request, and its navigation or
 * destruction ends what it holds. Activation, switches and source access work on one shared table,
 * so ending a grant reaches them all. Writes of this process are announced through a wrapper, so
 * that half-done saves are not taken for foreign changes. After a save the grant moves forward in
 * place instead of being issued again.
 */
import { asText, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { rootIdentityKey, sameStorageOwner, snapshotsMatch, storageIdentityOf } from '../identity/snapshot.ts'
import type { StorageIdentityResolver } from '../identity/storage-identity.ts'
import { consumeSavedCanvasPublication, type PublicationToken } from '../saved-publication.ts'
import { createSourceCapabilities, type SourceLimits } from '../sources/source-capabilities.ts'
import type {
  CanvasStorageLocator,
  CanvasStorageSnapshot,
  Owner,
  RevocationListener,
  RevocationReason,
  Sender,
  StorageGrantContext,
  StorageIdentity,
} from '../types.ts'
import { type ActivationCandidate, createActivations, type ExpectedStorage } from './activations.ts'
import { endGrant, extendLife, type GrantTable, hasExpired, type LiveContext, ownerIdOf } from './grant-table.ts'
import { refreshSiblingProjectMarkers, renewProjectMarkers } from './marker-renewal.ts'
import { createCanvasStorageTransitions, type StorageSwitchTransition, type SwitchCommit } from './transitions.ts'

export const ACTIVATION_TTL_MS = 60_000
export const CONTEXT_IDLE_TTL_MS = 8 * 60 * 60 * 1_000

/** The page goes on showing its canvas, and may take a new grant for it. */
export const GRANT_LOSSES: readonly RevocationReason[] = [
  'expired',
  'identity-changed',
  'save-unsettled',
  'rollback-identity-changed',
]

export interface AuthorityNeeds extends SourceLimits {
  readonly identity: Pick<StorageIdentityResolver, 'snapshot' | 'snapshotOf' | 'rememberSaved'>
  readonly now?: () => number
  readonly onRevoke?: RevocationListener
  readonly activationTtlMs?: number
  readonly contextIdleTtlMs?: number
}

export interface ResolveOptions {
  /** Renews the grant's idle life; true unless given. */
  readonly touch?: boolean
  /** The caller holds the root's file gate, so no write of this process is half done there. */
  readonly holdsGate?: boolean
}

/**
 * Holds the very transition that was checked, so that the commit can tell whether it is still the
 * current one.
 */
export interface PreparedCommit {
  readonly ownerId: number
  readonly switchId: string
  readonly transition: StorageSwitchTransition
}

/** Proves a live binding, never a right to read, save or run. */
export interface ObservationContext {
  readonly authorityEpoch: number
  readonly grantId: string
  readonly rootIdentity: StorageIdentity
  readonly rootPath: string
  readonly workflowFileName: string
}

export interface RefreshInput {
  readonly rootPath: string
  readonly expectedPrimaryDigest?: string
  /**
   * If given, the saved snapshot is taken from here and the storage is not looked at again. It can
   * be consumed once.
   */
  readonly publication?: PublicationToken
}

export type CanvasStorageAuthority = ReturnType<typeof createCanvasStorageAuthority>

/** Which canvas each page may work on. Nothing waits in here, and nothing is kept on disk. */
export function createCanvasStorageAuthority(needs: AuthorityNeeds) {
  const { identity, now = Date.now, onRevoke, contextIdleTtlMs = CONTEXT_IDLE_TTL_MS } = needs
  if (!identity) throw new Error('存储 authority 缺少主进程身份解析器。')
  // Keyed by page, while the next map is keyed by grant id. During a switch the older grant may
  // still be listed by its id, but it is no longer its page's context and is refused.
  const contexts = new Map<number, LiveContext>()
  const grants = new Map<string, LiveContext>()
  const sources = createSourceCapabilities(now, needs)
  const table: GrantTable = { contexts, grants, sources, now, contextIdleTtlMs, onRevoke: noteEnd, ...identity }
  const switches = createCanvasStorageTransitions(table)
  const activations = createActivations(table, switches, needs.activationTtlMs ?? ACTIVATION_TTL_MS)
  /** What each page showed when its grant ended though the page went on showing it. */
  const lostContexts = new Map<number, LiveContext>()
  const boundPages = new Set<number>()
  // Each write adds its own object. With plain paths, the first of two overlapping writes to a
  // root would clear the mark of the second.
  const ownWrites = new Set<{ readonly root: string }>()
  const isBeingWritten = (rootPath: string) => [...ownWrites].some(({ root }) => samePath(root, rootPath))

  function noteEnd(context: LiveContext, reason: RevocationReason): void {
    // Kept so that a later load can tell whether the file is still the version this page shows.
    // Reasons outside both groups leave the earlier entry alone.
    if (isOneOf(reason, GRANT_LOSSES)) lostContexts.set(context.ownerId, context)
    else if (reason === 'navigation' || reason === 'destroyed') lostContexts.delete(context.ownerId)
    onRevoke?.(context, reason)
  }

  function revokeSender(sender: Owner, reason: RevocationReason = 'revoked'): boolean {
    const ownerId = ownerIdOf(sender)
    // Has to run before the entry is deleted below, since an open switch can hold a further
    // context that must end too.
    const revoked = switches.takeRevokedContexts(ownerId, contexts.get(ownerId))
    contexts.delete(ownerId)
    activations.pending.delete(ownerId)
    for (const context of revoked) endGrant(table, context, reason)
    return revoked.length > 0
  }

  function bindPage(sender: Sender): number {
    const ownerId = ownerIdOf(sender)
    // Listeners are added once for each page, however many canvases it activates.
    if (boundPages.has(ownerId)) return ownerId
    boundPages.add(ownerId)
    sender.on('navigation', ({ isMainFrame }) => {
      // A navigation inside an embedded frame leaves the page and its canvas in place.
      if (isMainFrame) revokeSender(sender, 'navigation')
    })
    // The page's traces are removed here even if it held no grant at that moment, since without a
    // grant no end is reported.
    sender.on('destroyed', () => {
      revokeSender(sender, 'destroyed')
      boundPages.delete(ownerId)
      lostContexts.delete(ownerId)
    })
    return ownerId
  }

  // Shows that the grant belongs to this page and has not run out, from memory alone. An id that
  // is known but belongs to another page gets the same error as an unknown one.
  function leaseOf(sender: Owner, grantId: unknown): LiveContext {
    const ownerId = ownerIdOf(sender)
    sources.sweepExpired()
    const context = grants.get(asText(grantId))
    if (!context || contexts.get(ownerId) !== context) throw new Error('画布存储授权无效。')
    if (!hasExpired(table, context)) return context
    // The grant is ended and not just refused, so a later request with the same id finds nothing.
    revokeSender(sender, 'expired')
    throw new Error('画布存储授权已经过期，请重新打开画布。')
  }

  /**
   * A save replaces files before its grant moves forward, and other requests arrive in between. They go by the lease
   * alone; whoever then touches the root takes its gate and checks again.
   */
  function assertUnchanged(context: LiveContext, look: () => CanvasStorageSnapshot, holdsGate = false): void {
    if (isBeingWritten(context.rootPath)) {
      // Files may be half replaced at this moment, so a comparison would end a grant that is in
      // order.
      if (!holdsGate) return
      // With the gate held the files are settled, but the stored markers may be older than this
      // process's own write. They are renewed first, so that the comparison finds foreign changes
      // and not our own.
      renewProjectMarkers(table, activations.pending, context.rootPath)
    }
    // The look is passed as a function, so no file is read when the check returns early above. If
    // it throws, the grant stays.
    if (snapshotsMatch(look(), context)) return
    revokeSender({ id: context.ownerId }, 'identity-changed')
    throw new Error('画布存储身份已经变化，请重新打开画布。')
  }

  /** Around every write of this process to a root's canvas files or marker. */
  async function duringOwnWrite<Result>(root: string, write: () => Result | Promise<Result>): Promise<Result> {
    const entry = { root }
    ownWrites.add(entry)
    try {
      return await write()
    } finally {
      // Runs after a failed write too. The mark is removed and the markers are renewed without a
      // pause in between, so no request can meet the new files with the old markers.
      ownWrites.delete(entry)
      renewProjectMarkers(table, activations.pending, root)
    }
  }

  /** The full check. A storage that cannot be resolved fails the request; one that changed also ends the grant. */
  function resolve(sender: Owner, grantId: unknown, options: ResolveOptions = {}): StorageGrantContext {
    const context = leaseOf(sender, grantId)
    assertUnchanged(context, () => identity.snapshotOf(context), options.holdsGate)
    // Without the touch a background check would keep an unused grant alive for another eight
    // hours.
    return options.touch === false ? context : extendLife(table, context)
  }

  /** The lease check: it reads no file. */
  function resolveEvidenceLease(sender: Owner, grantId: unknown, { touch = true } = {}): StorageGrantContext {
    const context = leaseOf(sender, grantId)
    return touch ? extendLife(table, context) : context
  }

  function resolveObservationContext(sender: Owner, grantId: unknown): ObservationContext {
    const context = leaseOf(sender, grantId)
    // The idle life is not renewed here, so observing a canvas does not count as using it.
    assertUnchanged(context, () => identity.snapshot(context))
    return Object.freeze({
      authorityEpoch: context.epoch,
      grantId: context.grantId,
      rootIdentity: storageIdentityOf(context.rootIdentity),
      rootPath: context.rootPath,
      workflowFileName: context.workflowFileName,
    })
  }

  function prepareActivationCommit(sender: Owner, switchId: unknown): PreparedCommit {
    const transition = switches.get(ownerIdOf(sender), switchId)
    // The new canvas is checked once more before the way back is given up. If it has changed, this
    // throws and nothing is committed.
    resolve(sender, transition.next.grantId, { touch: false })
    return Object.freeze({ ownerId: transition.ownerId, switchId: transition.switchId, transition })
  }

  function commitPreparedActivation(sender: Owner, prepared: PreparedCommit): SwitchCommit {
    const transition = switches.get(ownerIdOf(sender), prepared.switchId)
    // The switch may have been replaced between preparing and committing. Comparing the object
    // itself catches that, which comparing the page alone would not.
    if (prepared.ownerId !== sender.id || prepared.transition !== transition) {
      throw new Error('画布切换提交凭据已经失效。')
    }
    return switches.commit(prepared.ownerId, prepared.switchId)
  }

  /** Moves the page's grant forward to its own saved canvas; grant id and epoch stay. */
  function refreshAfterSave(sender: Owner, { rootPath, expectedPrimaryDigest, publication }: RefreshInput): boolean {
    const context = contexts.get(ownerIdOf(sender))
    // The page may have moved to another root while the save ran, and a late save must not alter
    // the grant it has now.
    if (!context || !samePath(context.rootPath, rootPath)) return false
    const saved = publication ? consumeSavedCanvasPublication(publication) : identity.snapshotOf(context)
    // The storage holds another version than the one just saved, so the grant stays where it was
    // and the caller gets false.
    if (expectedPrimaryDigest && expectedPrimaryDigest !== saved.primaryDigest) return false
    if (!sameStorageOwner(saved, context) || !samePath(saved.rootPath, context.rootPath)) return false
    // The save has already reached the file, so a failure to remember it must not make the request
    // fail.
    if (publication) ignoringFailure(() => identity.rememberSaved(saved))
    // Copied because the context is changed in place below, and the siblings are renewed by
    // comparing the old state with the new.
    const before = { ...context }
    // The noted digest is cleared, because the saved version now becomes the grant's own digest.
    const progress = {
      identityRevision: before.identityRevision + 1,
      rootIdentityKey: rootIdentityKey(saved),
      sentDigest: undefined,
    }
    // Assigning into the existing object moves the grant in both maps at once. A new object would
    // break the identity check of the lease.
    extendLife(table, Object.assign(context, saved, progress))
    refreshSiblingProjectMarkers(table, before, saved)
    return true
  }

  // Records what a save is about to leave in the file. If the save stops before the grant moves,
  // the page can still be recognised as the source of that version.
  function noteSentVersion(sender: Owner, digest: string): void {
    const context = contexts.get(ownerIdOf(sender))
    if (context) context.sentDigest = digest
  }

  /** What the page shows, whether or not it may write it just now. */
  const shownContextOf = (sender: Owner): StorageGrantContext | undefined =>
    contexts.get(ownerIdOf(sender)) ?? lostContexts.get(ownerIdOf(sender))

  /** Whether a canvas is still as this page last loaded, saved or sent it, whatever became of the page's grant. */
  function holdsVersionOf(sender: Owner, found: CanvasStorageSnapshot): boolean {
    // Falls back to the context that was lost, because this question is mostly asked after a grant
    // has ended.
    const shown = shownContextOf(sender)
    // A page that loaded version 1 and sent version 2 holds both, and a file with version 3 is
    // foreign. A page that has shown nothing holds none, as its missing storage kind matches no
    // canvas.
    return (
      shown?.storageKind === found.storageKind &&
      shown.canvasId === found.canvasId &&
      shown.workflowFileName === found.workflowFileName &&
      [shown.primaryDigest, shown.sentDigest].includes(found.primaryDigest)
    )
  }

  function currentContextForSender(sender: Owner, { touch = false } = {}): StorageGrantContext | null {
    const context = contexts.get(ownerIdOf(sender))
    // Answers null without ending the grant, so asking has no side effect. The next check of the
    // lease ends it.
    if (!context || hasExpired(table, context)) return null
    return touch ? extendLife(table, context) : context
  }

  return Object.freeze({
    // This and the two activation calls below bind the page first, so a grant cannot exist for a
    // page whose navigation goes unheard.
    issueActivation: (sender: Sender, locator: CanvasStorageLocator, expected?: ExpectedStorage) =>
      activations.issue(bindPage(sender), locator, expected),
    activate: (sender: Sender, request: CanvasStorageLocator & { activationId: string }) =>
      activations.activate(bindPage(sender), request),
    activateIssued: (sender: Sender, request: UnknownRecord) => activations.activateIssued(bindPage(sender), request),
    prepareActivationCommit,
    commitPreparedActivation,
    // Both steps in one go, for callers that have nothing to do between the check and the commit.
    commitActivation: (sender: Owner, switchId: unknown) =>
      commitPreparedActivation(sender, prepareActivationCommit(sender, switchId)),
    rollbackActivation: (sender: Owner, switchId: unknown) => switches.rollback(ownerIdOf(sender), switchId),
    resolveEvidenceLease,
    resolve,
    resolveObservationContext,
    duringOwnWrite,
    isBeingWritten,
    refreshAfterSave,
    noteSentVersion,
    holdsVersionOf,
    shownContextOf,
    currentContextForSender,
    revokeSender,
    sources,
    contexts: contexts as ReadonlyMap<number, StorageGrantContext>,
    grants: grants as ReadonlyMap<string, StorageGrantContext>,
    pending: activations.pending as ReadonlyMap<number, ActivationCandidate>,
    transitions: switches.transitions as ReadonlyMap<number, StorageSwitchTransition>,
  })
}
