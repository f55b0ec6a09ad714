/*
 * Holds the leases of this process in memory, with an index from commit token to lease. Lookups
 * demand the right sender and sweep out expired leases first, so a caller does not get one that
 * has just run out. Deleting a lease stops its timer, marks it revoked and removes it from both
 * maps. Work that still holds the object learns of this from its state, which is why the liveness
 * check belongs after waits.
 */
import { randomUUID } from 'node:crypto'
import { trimmedText } from '#shared/kit/values.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import type { LifecycleEvent } from '../diagnostics.ts'
import { authorityMatches } from '../../records/results/lease-checks.ts'
import type { BrokerLimits, BrokerNeeds, GenerationCommitLease as Lease } from './types.ts'

/**
 * An unsealed lease lasts 35 minutes from its issue, a consumed one 5 minutes from its end.
 */
const DEFAULT_LIMITS: BrokerLimits = {
  maxLeases: 512,
  maxLeasesPerSender: 64,
  maxLeaseTtlMs: 2_100_000,
  terminalTtlMs: 300_000,
  retryDelaysMs: [100, 250, 500, 1_000, 2_000],
  durableRetryDelayMs: 60_000,
}

export type LeaseLedger = ReturnType<typeof createLeaseLedger>

function readLimits(given: Partial<BrokerLimits>): BrokerLimits {
  // A safe integer below 1 is raised to 1, and anything that is not a safe integer takes the
  // default: for maxLeases, 0 becomes 1 while 2.5 or a missing value becomes 512.
  const whole = (name: Exclude<keyof BrokerLimits, 'retryDelaysMs'>) =>
    Number.isSafeInteger(given[name]) ? Math.max(1, given[name]!) : DEFAULT_LIMITS[name]
  const delays = given.retryDelaysMs?.length ? given.retryDelaysMs : DEFAULT_LIMITS.retryDelaysMs
  const retryDelaysMs = delays.map((delay) => Math.max(1, Number(delay) || 1))
  // The long-term delay is never shorter than the last of the listed ones: a list ending in 90,000
  // with the default of 60,000 gives 90,000.
  return {
    maxLeases: whole('maxLeases'),
    maxLeasesPerSender: whole('maxLeasesPerSender'),
    maxLeaseTtlMs: whole('maxLeaseTtlMs'),
    terminalTtlMs: whole('terminalTtlMs'),
    retryDelaysMs,
    durableRetryDelayMs: Math.max(whole('durableRetryDelayMs'), retryDelaysMs.at(-1)!),
  }
}

/**
 * A lease being released is not live although its state may still be issued. After a failed
 * release it stays that way until a later one succeeds.
 */
export const isLive = (lease: Lease): boolean => lease.state !== 'revoked' && !lease.releasing

/**
 * The journal entry may be filed under another id than the lease's own; where pendingCommitLeaseId
 * is set, it wins.
 */
export const journaledLeaseId = (lease: Lease): string => lease.pendingCommitLeaseId ?? lease.commitLeaseId

/** After every wait: the lease may have been revoked or released meanwhile. */
export function assertLive(lease: Lease, failure: string): void {
  if (!isLive(lease)) throw new Error(failure)
}

export function succeeded(stage: string, reasonCode = 'NONE', facts: Partial<LifecycleEvent> = {}): LifecycleEvent {
  return { stage, status: 'succeeded', reasonCode, ...facts }
}

/** The leases and their tokens. There is no sweep timer: every lookup sweeps. */
export function createLeaseLedger(needs: BrokerNeeds) {
  const { createId = randomUUID, clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout) } = needs
  // A computer that learns the right date in the middle of a run would otherwise drop the run's lease.
  const { now = () => performance.now() } = needs
  const limits = readLimits(needs)
  const leases = new Map<string, Lease>()
  const leaseIdByToken = new Map<string, string>()
  // Returns a copy, so callers can delete leases while they go through the list.
  const all = () => [...leases.values()]

  function disarm(lease: Lease): void {
    if (lease.retryTimer !== undefined) clearTimer(lease.retryTimer)
    lease.retryTimer = undefined
  }

  /** Never touches the journal. */
  function deleteLease(lease: Lease): void {
    disarm(lease)
    // Set on the object itself, because a commit or seal in progress still holds it and can no
    // longer find out from the map.
    lease.state = 'revoked'
    leases.delete(lease.commitLeaseId)
    leaseIdByToken.delete(lease.commitToken)
    lease.materialized.clear()
  }

  function sweep(time = now()): number {
    // A consumed lease ages from its end, any other from its issue. One that tried to seal and is
    // not yet consumed does not expire at all, since its result may stand in the journal. A
    // missing terminalAt counts as now, which gives an age of 0.
    const expired = all().filter(({ state, terminalAt = time, issuedAt, sealPersistenceAttempted }) =>
      state === 'consumed'
        ? time - terminalAt >= limits.terminalTtlMs
        : !sealPersistenceAttempted && time - issuedAt >= limits.maxLeaseTtlMs,
    )
    expired.forEach(deleteLease)
    return expired.length
  }

  function assertCapacity(senderId: number): void {
    // Sweeping first keeps expired leases from using up room. The limits are inclusive: with 64
    // leases held, a page's 65th is refused.
    sweep()
    if (leases.size >= limits.maxLeases) throw new Error('generation lease ledger is full.')
    if (all().filter((lease) => lease.senderId === senderId).length >= limits.maxLeasesPerSender) {
      throw new Error('sender generation lease limit reached.')
    }
  }

  function ownedLease(sender: Sender, leaseId: unknown): Lease {
    sweep()
    const lease = leases.get(trimmedText(leaseId))
    // An unknown id and another page's lease give the same message, so a page cannot learn from it
    // that the lease exists.
    if (!lease || lease.senderId !== needs.getSenderId(sender))
      throw new Error('sender does not own this generation lease.')
    if (lease.state === 'revoked') throw new Error('generation lease is revoked.')
    return lease
  }

  function leaseOfToken(sender: Sender, token: unknown): Lease {
    sweep()
    const leaseId = leaseIdByToken.get(trimmedText(token))
    if (!leaseId) throw new Error('opaque commit token is invalid.')
    // The token alone is not enough: the sender must also own the lease it points to.
    const lease = ownedLease(sender, leaseId)
    if (!lease.normalizedOutcome) throw new Error('sealed generation outcome is unavailable.')
    return lease
  }

  function allocateToken(lease: Lease, failure: string): void {
    const token = trimmedText(createId())
    // An empty or already used token is refused before either the lease or the index changes.
    if (!token || leaseIdByToken.has(token)) throw new Error(failure)
    lease.commitToken = token
    leaseIdByToken.set(token, lease.commitLeaseId)
  }

  return Object.freeze({
    limits,
    now,
    all,
    createLeaseId: () => trimmedText(createId()),
    add: (lease: Lease) => void leases.set(lease.commitLeaseId, lease),
    disarm,
    deleteLease,
    sweep,
    assertCapacity,
    ownedLease,
    leaseOfToken,
    allocateToken,
    // Asks storage anew at every call. The answer holds for that moment only, so it must be asked
    // for again after longer work.
    hasAuthority: async (lease: Lease) => authorityMatches(lease, await needs.isLeaseCurrent(lease)),
    record: async (lease: Lease, event: LifecycleEvent): Promise<unknown> =>
      needs.generationDiagnostics?.recordEvent?.(lease, event),
  })
}
