/*
 * Leads a generation result from its task through asset binding and sealing to a commit or a
 * release. The ledger holds the shared leases, and the settlement does the committing. A run binds
 * its task, then its assets if the result has them, then seals; sealing schedules the settlement,
 * and a page may also ask for the commit with its token. Because a lease can be revoked or
 * released during any wait, the binding and sealing steps check it again before they go on.
 * Whether a seal was attempted decides the ending: before it a lease may simply be dropped,
 * afterwards its journal entry must be released.
 */
import { trimmedText } from '#shared/kit/values.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import { LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { LifecycleEvent } from '../diagnostics.ts'
import { assertMaterializedRecord } from '../../records/results/lease-checks.ts'
import { sameContent } from '../../records/results/plain-data.ts'
import { isAssistantAttempt, isTextResult } from '../../records/results/result-policy.ts'
import { normalizeOutcome, sealedOutcomeDigest } from '../../records/results/sealed-outcome.ts'
import type { GenerationResultBinding } from '../../records/results/types.ts'
import { createAdmission, issuePresentation, tokensOf } from './admission.ts'
import { assertLive, createLeaseLedger, isLive, journaledLeaseId, succeeded } from './lease-ledger.ts'
import { createSettlement } from './settlement.ts'
import type { BrokerNeeds, GenerationCommitLease as Lease, Later, Revoked, SealTokens } from './types.ts'

/**
 * Tested when the broker is built, so that a missing hook fails there and not in the middle of a
 * run. Hooks called with ?. elsewhere, such as yieldToInput and readCommitState, are optional and
 * therefore not listed.
 */
const REQUIRED_HOOKS = [
  'getSenderId',
  'resolveLeaseContext',
  'isLeaseCurrent',
  'runExclusiveProjectFileOperation',
  'withoutHiddenPage',
  'strictReadProject',
  'strictReadPersonal',
  'durableSaveProject',
  'savePersonalCanvas',
  'persistSealedOutcome',
  'finalizePendingAssets',
  'releasePendingOutcome',
  'discardPendingAssets',
] as const

const REVOKED: Revoked = Object.freeze({ revoked: true })
const AUTHORITY_STALE = 'generation lease authority is stale.'
const RELEASED_WHILE_SEALING = 'generation lease was released during sealing.'

export type GenerationResultCommitBroker = ReturnType<typeof createGenerationResultCommitBroker>

/**
 * The work starts at once and runs up to its first wait before this returns. The async wrapper
 * also turns a synchronous throw into a rejection, which is dropped like any other.
 */
const inBackground = (work: () => unknown): void => void (async () => work())().catch(() => undefined)

const counted = (assetCount: number) => ({ assetCount, orderedAssetCount: assetCount })

function bindRecords(lease: Lease, records: unknown): void {
  // A text result must come with an empty list and any other result with at least one record; the
  // two sides differ exactly when that is broken.
  if (!Array.isArray(records) || (records.length === 0) !== isTextResult(lease)) {
    throw new Error('materialized assets do not match the result policy.')
  }
  for (const given of records) {
    const record = assertMaterializedRecord(given, lease)
    // Binding a receipt again with the same content is harmless and keeps the first record. The
    // same receipt id with other content is refused, because the outcome is later checked against
    // these records.
    const bound = lease.materialized.get(record.materializedAssetReceiptId)
    if (bound && !sameContent(bound, record)) throw new Error('materialized receipt identity conflict.')
    lease.materialized.set(record.materializedAssetReceiptId, bound ?? record)
  }
}

function materializationEvents({ materialized, nodeType }: Lease): LifecycleEvent[] {
  // The totals cover everything bound to the lease so far, not just the latest call: two records
  // of 3 and 5 bytes give a byteCount of 8 and an assetCount of 2.
  const byteCount = [...materialized.values()].reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
  const facts = { ...counted(materialized.size), byteCount, mimeFamily: nodeType }
  return [succeeded('materialized', 'NONE', facts), succeeded('staged', 'NONE', { ...facts, journalState: 'prepared' })]
}

/** Owns every result from the admission of its run until it stands in the saved canvas file. It touches no file itself. */
export function createGenerationResultCommitBroker(needs: BrokerNeeds) {
  const missing = REQUIRED_HOOKS.find((name) => typeof needs[name] !== 'function')
  if (missing) throw new Error(`generation commit dependency ${missing} is required.`)
  const ledger = createLeaseLedger(needs)
  const settlement = createSettlement(needs, ledger)
  const { ownedLease, record } = ledger

  async function bindTask(sender: Sender, leaseId: string, givenTaskId: unknown) {
    const lease = ownedLease(sender, leaseId)
    const taskId = trimmedText(givenTaskId)
    if (!taskId) throw new Error('Main-confirmed task identity is required.')
    if (!(await ledger.hasAuthority(lease))) throw new Error(AUTHORITY_STALE)
    // The comparison and the assignment have no wait between them, so two overlapping calls with
    // different task ids cannot both pass. Repeating the same id is accepted.
    if (lease.taskId && lease.taskId !== taskId) throw new Error('generation task identity conflict.')
    lease.taskId = taskId
    await needs.yieldToInput?.()
    // Looked up afresh because other work ran during the yield: a lease deleted meanwhile throws
    // here, before a task-bound event is recorded for it.
    await record(ownedLease(sender, leaseId), succeeded('task-bound'))
    assertLive(lease, 'generation lease changed during task binding.')
    return { bound: true, taskId } as const
  }

  async function bindMaterializedAssets(sender: Sender, leaseId: string, records: unknown) {
    const lease = ownedLease(sender, leaseId)
    if (!lease.taskId) throw new Error('generation task must be Main-bound before materialization.')
    if (!(await ledger.hasAuthority(lease))) throw new Error(AUTHORITY_STALE)
    bindRecords(lease, records)
    const events = materializationEvents(lease)
    // The batch hook takes both events in one call; without it they are recorded one after the
    // other, materialized before staged.
    const recordEvents = needs.generationDiagnostics?.recordEvents
    if (recordEvents) await recordEvents(lease, events)
    else for (const event of events) await record(lease, event)
    assertLive(lease, 'generation lease changed during materialization.')
    return { bound: true, count: lease.materialized.size } as const
  }

  /** The token exists only once the seal is durable: no page ever holds one for a result that a crash could lose. */
  async function sealOutcome(sender: Sender, leaseId: string, given: unknown): Promise<SealTokens> {
    const lease = ownedLease(sender, leaseId)
    if (!lease.taskId) throw new Error('generation task must be Main-bound before sealing outcome.')
    const outcome = normalizeOutcome(given, lease, lease.materialized)
    const digest = sealedOutcomeDigest(lease, outcome)
    // A repeated seal of the same outcome is answered with the tokens already issued. A different
    // outcome for a sealed lease is an error, since the journal holds the first one.
    if (lease.outcomeDigest === digest) return tokensOf(lease)
    if (lease.outcomeDigest) throw new Error('sealed outcome identity conflict.')
    // Marked but without a digest means that an earlier attempt failed or is still running. The
    // journal may or may not hold that seal, so the way out of a failed attempt is a release, not
    // a second write.
    if (lease.sealPersistenceAttempted) {
      throw new Error('generation outcome seal is indeterminate and must be safely released.')
    }
    // Set before the wait, so that both an overlapping call and a failed write find it. From here
    // on the sweep no longer expires the lease by its age of issue, revokeSender passes it over,
    // and revoke releases instead of discarding.
    lease.sealPersistenceAttempted = true
    await needs.persistSealedOutcome(lease, outcome, digest)
    await needs.yieldToInput?.()
    assertLive(lease, RELEASED_WHILE_SEALING)
    // Token, outcome and digest are set without a wait between them, so no other call sees a token
    // whose outcome is not there yet. If the allocation throws, the digest stays unset and the
    // lease must be released.
    ledger.allocateToken(lease, 'opaque commit token allocation failed.')
    lease.normalizedOutcome = outcome
    lease.outcomeDigest = digest
    issuePresentation(needs, sender, lease)
    const assetCount = outcome.status === 'succeeded' ? outcome.assets.length : 0
    await record(lease, succeeded('sealed', 'OUTCOME_SEALED', { ...counted(assetCount), journalState: 'sealed' }))
    assertLive(lease, RELEASED_WHILE_SEALING)
    // Comes after the outcome is stored, because scheduleSettlement ignores a lease without one.
    // The result is thus settled even if no page ever sends the token back.
    settlement.scheduleSettlement(lease)
    return tokensOf(lease)
  }

  async function commitStoredOutcome(sender: Sender, token: unknown) {
    const lease = ledger.leaseOfToken(sender, token)
    await record(lease, succeeded('commit-ack', 'COMMIT_ACKNOWLEDGED'))
    // If the timer has already started an attempt, this joins it and gets the same receipt.
    return settlement.commitLease(lease)
  }

  async function drop(lease: Lease, facts?: Partial<LifecycleEvent>): Promise<Revoked> {
    // The recording starts while the lease still has its state and records, and is awaited only
    // after the deletion. The lease is therefore out of the ledger before drop first waits.
    const recorded = record(lease, succeeded('released', 'RELEASED', facts))
    ledger.deleteLease(lease)
    await recorded
    return REVOKED
  }

  /** When the hook fails the lease stays, releasing: commits answer "stale" and a later release tries again. */
  function releaseLease(lease: Lease): Promise<Revoked> {
    async function release(): Promise<Revoked> {
      lease.releasing = true
      await needs.releasePendingOutcome(lease)
      return drop(lease, { journalState: 'released' })
    }
    // Overlapping releases share one promise. It is cleared when the release ends, even by
    // failure, so that a later call can start a new one.
    lease.runningRelease ??= release().finally(() => (lease.runningRelease = undefined))
    return lease.runningRelease
  }

  async function revoke(sender: Sender, leaseId: string): Promise<Revoked> {
    const lease = ownedLease(sender, leaseId)
    if (lease.sealPersistenceAttempted) return releaseLease(lease)
    const dropped = drop(lease)
    // The lease is already gone from the ledger, so the page's answer neither waits for the file
    // work nor fails with it.
    inBackground(() => needs.discardPendingAssets(lease))
    return dropped
  }

  /** Leases that tried to seal outlive their page, and so do those of a task, which works without one. */
  function revokeSender(sender: Sender): number {
    const senderId = needs.getSenderId(sender)
    const isPages = ({ generationAttemptId, sealPersistenceAttempted }: Lease) =>
      !sealPersistenceAttempted && !isAssistantAttempt(generationAttemptId)
    const unsealed = ledger.all().filter((lease) => lease.senderId === senderId && isPages(lease))
    // The deletion happens before drop's first wait, so these leases are gone by the time the
    // count is returned.
    for (const lease of unsealed) inBackground(() => drop(lease))
    return unsealed.length
  }

  async function withFileLease<Value>(
    sender: Sender,
    leaseId: string,
    operation: (lease: Lease, guard: () => void) => Later<Value>,
  ): Promise<Value> {
    const lease = ownedLease(sender, leaseId)
    // Run inside the gate, since authority may be lost while waiting for it, and again after the
    // operation, so that a value obtained under a lost grant is not handed back. The guard given
    // to the operation is the quick check for its own waits: it looks at the lease only, not at
    // storage.
    async function assertAuthority(): Promise<void> {
      if (lease.releasing || !(await ledger.hasAuthority(lease))) throw new Error('generation file authority changed.')
    }
    async function run(): Promise<Value> {
      await assertAuthority()
      const value = await operation(lease, () => assertLive(lease, 'generation file lease revoked.'))
      await assertAuthority()
      return value
    }
    const gated = await needs.runExclusiveProjectFileOperation(lease, run, {
      wait: true,
      waitTimeoutMs: LONG_GATE_WAIT_MS,
    })
    if (!gated.acquired) throw new Error('generation file root is busy.')
    return gated.value
  }

  function recordLifecycleEvent(sender: Sender, leaseId: string, event: LifecycleEvent) {
    const lease = ownedLease(sender, leaseId)
    // Ownership is checked before this and throws to the caller. The recording itself is not
    // waited for, and its failure is dropped.
    inBackground(() => record(lease, event))
    return { recorded: true } as const
  }

  // Consumed leases stay in the ledger until a sweep takes them, so they must be filtered out
  // wherever a run still in progress is meant.
  const issued = () => ledger.all().filter(({ state }) => state === 'issued')

  return Object.freeze({
    ...createAdmission(needs, ledger, settlement),
    bindTask,
    bindMaterializedAssets,
    sealOutcome,
    commitStoredOutcome,
    // Goes straight to the release: a token exists only after a durable seal, so there is an entry
    // in the journal to give up.
    revokeStoredOutcome: async (sender: Sender, token: unknown) => releaseLease(ledger.leaseOfToken(sender, token)),
    revoke,
    revokeSender,
    withFileLease,
    recordLifecycleEvent,
    // Counts consumed leases too, and does not sweep first.
    size: () => ledger.all().length,
    sweep: ledger.sweep,
    /** Whether the journal entries of this lease id still belong to a run of this process. */
    ownsEntriesOf: (commitLeaseId: string) => issued().some((lease) => journaledLeaseId(lease) === commitLeaseId),
    /** Whether a run of this attempt is still on its way to the seal. */
    isDelivering: ({ workflowScopeKey, nodeId, generationAttemptId }: GenerationResultBinding) =>
      issued()
        .filter((lease) => isLive(lease) && !lease.commitToken && lease.workflowScopeKey === workflowScopeKey)
        .some((lease) => lease.nodeId === nodeId && lease.generationAttemptId === generationAttemptId),
    /** Stops every settlement; the journal keeps what is sealed. */
    dispose: () => ledger.all().forEach(ledger.deleteLease),
  })
}
