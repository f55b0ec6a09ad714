/*
 * Admits commit leases to the ledger that both entry points share. beginLease resolves the storage
 * context, checks identity, binding and authority, and records the new lease. restoreSealedOutcome
 * first verifies the seal, then looks for a lease in the ledger that already holds the result, and
 * only failing that admits a new one and binds the stored outcome to it. Settlement is scheduled
 * once the outcome, token and sealed id are all on the lease.
 */
import type { GenerationLeaseContext, Sender } from '#main/storage/grants/types.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import type { LeaseRequest } from '#main/storage/grants/work/generation-leases.ts'
import {
  assertExecutionIdentity,
  assertMaterializedRecord,
  assertTrustedContext,
  authorityMatches,
  exactBinding,
  sameWorkflowIdentity,
} from '../../records/results/lease-checks.ts'
import { assertOnlyKeys } from '../../records/results/plain-data.ts'
import { normalizeOutcome, outcomeRecordOf, sealedOutcomeDigest } from '../../records/results/sealed-outcome.ts'
import type { SealedGenerationOutcome } from '../../records/results/types.ts'
import { assertLive, journaledLeaseId, type LeaseLedger } from './lease-ledger.ts'
import type { Settlement } from './settlement.ts'
import type { BrokerNeeds, GenerationCommitLease as Lease, SealTokens } from './types.ts'

// How a lease enters the ledger: for a new run, or for a sealed result that was read back from the journal.

/** Epoch, base digest and owner belong to the page's grant, and may be new. */
const RESTORED_FACTS = [
  'canvasIdentity',
  'generationAttemptId',
  'inputSignature',
  'kind',
  'locatorKey',
  'nodeId',
  'nodeType',
  'resultPolicy',
  'rootIdentity',
  'rootPath',
  'storageIdentity',
  'taskId',
  'workflowScopeKey',
] as const

/**
 * Without a presentation token the key is absent from the result, not present as undefined.
 */
export function tokensOf({ commitToken, generationPresentationToken }: Lease): SealTokens {
  return Object.freeze({ commitToken, ...(generationPresentationToken && { generationPresentationToken }) })
}

/**
 * Reads the lease's normalizedOutcome, so that must be set before the call. Other node types and
 * unsuccessful outcomes leave the lease as it is, and without the diagnostics hook the token stays
 * undefined.
 */
export function issuePresentation(needs: BrokerNeeds, sender: Sender, lease: Lease): void {
  const outcome = lease.normalizedOutcome
  if (lease.nodeType !== 'image' || outcome?.status !== 'succeeded') return
  const { contentSha256 } = outcome.assets[0]!
  lease.generationPresentationToken = needs.generationDiagnostics?.issuePresentation?.(sender, lease, contentSha256)
}

/**
 * Recomputes the digest from the sealed record's own context, which shows that the record agrees
 * with itself. Whether it fits the page's new lease is tested later, in bindRestoredOutcome.
 */
function assertRestorable(sealed: SealedGenerationOutcome) {
  const context = assertTrustedContext(sealed.lease)
  const isSound =
    trimmedText(sealed.lease.commitLeaseId) !== '' &&
    Array.isArray(sealed.normalizedOutcome.assets) &&
    sealedOutcomeDigest(context, sealed.normalizedOutcome) === sealed.outcomeDigest
  if (!isSound) throw new Error('restored media outcome is invalid.')
  return context
}

function bindRestoredOutcome(lease: Lease, context: GenerationLeaseContext, sealed: SealedGenerationOutcome) {
  const isSameStorage = RESTORED_FACTS.every((key) => lease[key] === context[key])
  if (!isSameStorage || !sameWorkflowIdentity(lease.workflowIdentity, context.workflowIdentity)) {
    throw new Error('restored media authority changed.')
  }
  // Fills the lease's materialized map, which normalizeOutcome reads below, so this loop has to
  // come first. A repeated receipt id would silently replace the earlier entry, hence the check
  // before set.
  for (const stored of sealed.normalizedOutcome.assets) {
    const record = assertMaterializedRecord(stored, lease)
    if (lease.materialized.has(record.materializedAssetReceiptId)) throw new Error('restored media receipt repeated.')
    lease.materialized.set(record.materializedAssetReceiptId, record)
  }
  const outcome = normalizeOutcome(outcomeRecordOf(lease, sealed.normalizedOutcome), lease, lease.materialized)
  // The same outcome is digested again under the new lease; a different digest means that the
  // lease does not stand for what was sealed.
  if (sealedOutcomeDigest(lease, outcome) !== sealed.outcomeDigest) throw new Error('restored media seal changed.')
  return outcome
}

export function createAdmission(needs: BrokerNeeds, ledger: LeaseLedger, settlement: Settlement) {
  async function admit(request: LeaseRequest): Promise<Lease> {
    assertOnlyKeys(request, ['binding', 'executionIdentity', 'sender', 'storageContext'], 'begin lease')
    const senderId = needs.getSenderId(request.sender)
    // Compares with undefined and not for truthiness, so a sender id of 0 is accepted.
    if (senderId === undefined) throw new Error('sender identity is unavailable.')
    // Turns a full ledger away before the waits; the second check below is the one that counts for
    // adding.
    ledger.assertCapacity(senderId)
    const context = assertTrustedContext(await needs.resolveLeaseContext(request))
    const { executionRequestId, expectedTaskId } = assertExecutionIdentity(request.executionIdentity, context)
    // The lease starts with an empty token, digest and materialized map. Its task id comes from
    // the context, or from the execution identity when the context has an empty one.
    const lease: Lease = {
      ...context,
      commitLeaseId: ledger.createLeaseId(),
      senderId,
      executionRequestId,
      taskId: context.taskId || expectedTaskId,
      state: 'issued',
      issuedAt: ledger.now(),
      materialized: new Map(),
      sealPersistenceAttempted: false,
      outcomeDigest: '',
      commitToken: '',
      retryAttempt: 0,
      releasing: false,
    }
    if (!lease.commitLeaseId || !exactBinding(request.binding, lease, false)) {
      throw new Error('binding does not match the Main storage context.')
    }
    if (!(await ledger.hasAuthority(lease))) throw new Error('Main storage authority changed before lease issuance.')
    // Other admissions may have passed during the waits.
    ledger.assertCapacity(senderId)
    // No await separates the capacity check from this call, so another admission cannot take the
    // place in between. The lease is in the ledger before its journal record is written, which is
    // why it is checked for being live after that wait.
    ledger.add(lease)
    await ledger.record(lease, { stage: 'accepted', status: 'pending', reasonCode: 'NONE' })
    assertLive(lease, 'generation lease changed during admission.')
    return lease
  }

  /** The lease that this page can go on with. Every other one of the same result is retired. */
  async function takeOverFromLedger({ sender, binding }: LeaseRequest, sealed: SealedGenerationOutcome) {
    // filter returns a new array, so deleting leases inside the loop does not disturb the
    // iteration.
    for (const lease of ledger.all().filter((held) => journaledLeaseId(held) === sealed.lease.commitLeaseId)) {
      // The same sealed id with another digest would mean two results under one id, so the restore
      // stops.
      if (lease.outcomeDigest !== sealed.outcomeDigest) throw new Error('restored media outcome changed.')
      const authority = await needs.isLeaseCurrent(lease)
      const isReusable =
        (lease.state === 'issued' || lease.receipt?.status === 'disk-committed') &&
        lease.senderId === needs.getSenderId(sender) &&
        authorityMatches(lease, authority) &&
        exactBinding(binding, lease)
      if (isReusable) return lease
      // A lease that this page cannot reuse blocks the restore while it is issued and its
      // authority is active. In other cases it is deleted and the search goes on.
      if (lease.state === 'issued' && authority.state === 'active') {
        throw new Error('original media result owner is still active.')
      }
      ledger.deleteLease(lease)
    }
    return undefined
  }

  /** No file, request or seal is repeated, and the journal keeps the id under which the result was sealed. */
  async function restoreSealedOutcome(given: LeaseRequest, sealed: SealedGenerationOutcome): Promise<SealTokens> {
    const context = assertRestorable(sealed)
    // The spread comes first, so the sealed task id replaces whatever task id the caller gave in
    // either record.
    const request = {
      ...given,
      binding: { ...asRecord(given.binding), taskId: context.taskId },
      executionIdentity: { ...asRecord(given.executionIdentity), expectedTaskId: context.taskId },
    }
    // Looked up before admit, so a result that already has a usable lease gets that lease's tokens
    // and no second one.
    const held = await takeOverFromLedger(request, sealed)
    if (held) return tokensOf(held)

    const lease = await admit(request)
    // The lease is already in the ledger here, so any failure up to the return has to remove it
    // again.
    try {
      lease.normalizedOutcome = bindRestoredOutcome(lease, context, sealed)
      ledger.allocateToken(lease, 'restore token allocation failed.')
      // admit gave the lease a fresh commitLeaseId, so the sealed id is carried in a field of its
      // own.
      lease.pendingCommitLeaseId = sealed.lease.commitLeaseId
      lease.outcomeDigest = sealed.outcomeDigest
      lease.sealPersistenceAttempted = true
      settlement.scheduleSettlement(lease)
      // Must run before tokensOf, which copies the presentation token from the lease.
      issuePresentation(needs, request.sender, lease)
      return tokensOf(lease)
    } catch (error) {
      ledger.deleteLease(lease)
      throw error
    }
  }

  // Hands out just the id and kind; the mutable lease stays with the ledger.
  async function beginLease(request: LeaseRequest) {
    const { commitLeaseId, kind } = await admit(request)
    return Object.freeze({ commitLeaseId, kind })
  }

  return Object.freeze({ beginLease, restoreSealedOutcome })
}
