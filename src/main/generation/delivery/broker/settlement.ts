/*
 * Brings a sealed result into the saved canvas file, or finds out that it is already there. Each
 * attempt looks at the lease's authority: with an active page it only watches the file for the
 * page's own save, and with a detached lease it may patch and save the file itself. A commit is
 * reported only when a read of the file shows the result, whatever the save answered. The
 * retryMode of the receipt then decides between ending the lease and arming the next timer. The
 * state kept on the lease ensures one running attempt and one pending timer at a time.
 */
import type { CommitStatus, GenerationCommitReceipt } from '#shared/bridge/generation.ts'
import { digestPrefixOf } from '../diagnostics.ts'
import { createPatch } from '../results/commit-patch.ts'
import { authorityMatches } from '../../records/results/lease-checks.ts'
import { isMediaResult, requiresCanvasResultOwner } from '../../records/results/result-policy.ts'
import { outcomeApplied, validateLatest } from '../results/saved-canvas.ts'
import { baseReceipt, RECEIPT_RETRY } from '../../records/results/sealed-outcome.ts'
import type { SavedCanvasRead, SucceededOutcome } from '../../records/results/types.ts'
import { isLive, type LeaseLedger, succeeded } from './lease-ledger.ts'
import type { BrokerNeeds, GenerationCommitLease as Lease, SaveAnswer } from './types.ts'

type Receipt = GenerationCommitReceipt

export type Settlement = ReturnType<typeof createSettlement>

/**
 * A conflict means that the file moved on between the read and the save, so it is reported as busy
 * and not as a failure. A status not listed here, such as saved, is no refusal in itself.
 */
const SAVE_REFUSALS = new Map<string | undefined, CommitStatus>([
  ['busy', 'busy'],
  ['conflict', 'busy'],
  ['blocked', 'identity-conflict'],
  ['recovery-required', 'recovery-required'],
])

/**
 * A gate that was not acquired counts before anything else, then the status, then ok. So { ok:
 * false, status: 'conflict' } gives busy, { ok: false } alone gives failed, and a missing answer
 * gives no refusal and leaves the verdict to the reread.
 */
function refusalOf({ acquired, ok, status }: SaveAnswer = {}): CommitStatus | undefined {
  if (acquired === false) return 'busy'
  return SAVE_REFUSALS.get(status) ?? (ok === false ? 'failed' : undefined)
}

function receiptOf(lease: Lease, status: CommitStatus, resultingPrimaryDigest?: string): Receipt {
  const { completedAt } = lease.normalizedOutcome ?? {}
  return baseReceipt(lease, status, lease.outcomeDigest, { completedAt, resultingPrimaryDigest })
}

function committedIn(latest: SavedCanvasRead, lease: Lease, outcome: SucceededOutcome): Receipt | undefined {
  return outcomeApplied(latest, lease, outcome) ? receiptOf(lease, 'disk-committed', latest.digest) : undefined
}

/** Brings a sealed lease to its end: waits for the page's save, or writes the result when no page shows the canvas. */
export function createSettlement(needs: BrokerNeeds, ledger: LeaseLedger) {
  // unref keeps a pending retry from holding the process open; the journal still has the sealed
  // result.
  const { setTimer = (fire, delayMs) => setTimeout(fire, delayMs).unref() } = needs
  const readLatest = async (lease: Lease) =>
    lease.kind === 'project' ? needs.strictReadProject(lease) : needs.strictReadPersonal(lease)
  // Authority is awaited first, so that state and releasing are read after the wait and not before
  // it.
  const mayStillWrite = async (lease: Lease) =>
    (await ledger.hasAuthority(lease)) && lease.state === 'issued' && !lease.releasing

  async function finishTerminal(lease: Lease, receipt: Receipt): Promise<Receipt> {
    // A lease deleted during the attempt must not be turned back into a consumed one; the caller
    // still gets the receipt.
    if (lease.state === 'revoked') return receipt
    lease.receipt = receipt
    lease.state = 'consumed'
    // Starts the time after which the sweep removes the consumed lease. Until then a repeated
    // commit can still be answered as a duplicate.
    lease.terminalAt = ledger.now()
    ledger.disarm(lease)
    needs.recordDiagnostic?.({
      code: receipt.status,
      digestPrefix: digestPrefixOf(lease.outcomeDigest),
      stage: 'commit',
    })
    if (receipt.status !== 'disk-committed') return receipt

    let journalState = 'finalized'
    try {
      await needs.finalizePendingAssets(lease)
    } catch {
      // The canvas file already holds the result, so the receipt stays disk-committed. Only the
      // recorded event tells that the journal still needs recovery.
      journalState = 'recovery-required'
    }
    await needs.yieldToInput?.()
    await ledger.record(lease, succeeded('durable-committed', 'DURABLE_COMMIT_COMPLETED', { journalState }))
    return receipt
  }

  async function watchLiveOwner(lease: Lease, outcome: SucceededOutcome, known?: SavedCanvasRead): Promise<Receipt> {
    const latest = known ?? (await readLatest(lease).catch(() => undefined))
    if (!latest || lease.state === 'revoked') return receiptOf(lease, 'live-owner-required')
    const committed = committedIn(latest, lease, outcome)
    if (committed) return committed
    // For a media result, a target whose status allows no retry ends the wait. Any other status,
    // and any result that is not media, goes on waiting for the page's save.
    const status = isMediaResult(lease) ? validateLatest(latest, lease).status : undefined
    return receiptOf(lease, status && RECEIPT_RETRY[status] === 'none' ? status : 'live-owner-required')
  }

  /** Whatever a save answered or threw, only the file says whether the result is there. */
  async function proveSave(lease: Lease, outcome: SucceededOutcome, whenAbsent: CommitStatus): Promise<Receipt> {
    const latest = await readLatest(lease).catch(() => undefined)
    // An unreadable file proves neither success nor failure, so whenAbsent does not apply.
    if (!latest) return receiptOf(lease, 'recovery-required')
    return committedIn(latest, lease, outcome) ?? receiptOf(lease, whenAbsent)
  }

  async function commitInsideOwner(lease: Lease, outcome: SucceededOutcome): Promise<Receipt> {
    if (lease.state !== 'issued' || !(await mayStillWrite(lease))) return receiptOf(lease, 'stale')
    const latest = await readLatest(lease)
    const committed = committedIn(latest, lease, outcome)
    // The result may have been saved by the page or by an earlier attempt whose answer was lost;
    // patching again would apply it twice.
    if (committed) return committed
    const target = validateLatest(latest, lease)
    if (target.status) return receiptOf(lease, target.status)
    if (requiresCanvasResultOwner(lease)) return receiptOf(lease, 'live-owner-required')

    const { outcomeDigest } = lease
    const { nextPayload } = createPatch(target, lease, outcome, outcomeDigest)
    // Asked again right before the write, because the page may have returned or the lease been
    // released during the read.
    if (!(await mayStillWrite(lease))) return receiptOf(lease, 'stale')
    const save = lease.kind === 'project' ? needs.durableSaveProject : needs.savePersonalCanvas
    try {
      // The digest is that of the version the patch was built on, so a file changed since then is
      // refused instead of overwritten.
      const refusal = refusalOf(await save(lease, nextPayload, { expectedPrimaryDigest: latest.digest, outcomeDigest }))
      if (refusal) return receiptOf(lease, refusal)
    } catch {
      // A save can throw after the file was written. If the reread finds the result, the receipt
      // is disk-committed after all; if not, it is failed.
      return proveSave(lease, outcome, 'failed')
    }
    // Here the save reported no refusal, so a result missing from the file is more than a plain
    // failure and is left to recovery.
    return proveSave(lease, outcome, 'recovery-required')
  }

  async function commitDetached(lease: Lease, outcome: SucceededOutcome): Promise<Receipt> {
    if (lease.kind === 'personal') return commitInsideOwner(lease, outcome)
    // The gate holds from the read to the proof, so the digest comparison in the project save
    // cannot be overtaken by another gated writer. Personal canvases skip it, because their save
    // receives the expected digest itself.
    const gated = await needs.runExclusiveProjectFileOperation(lease, () => commitInsideOwner(lease, outcome))
    return gated.acquired ? gated.value : receiptOf(lease, 'busy')
  }

  async function attemptCommit(lease: Lease, outcome: SucceededOutcome): Promise<Receipt> {
    const state = await needs.readCommitState?.(lease)
    const authority = state?.authority ?? (await needs.isLeaseCurrent(lease))
    if (lease.state === 'revoked' || !authorityMatches(lease, authority)) return receiptOf(lease, 'stale')
    if (authority.state === 'active') return watchLiveOwner(lease, outcome, state?.latest)
    if (authority.state !== 'detached') return receiptOf(lease, 'identity-conflict')
    // Such results are never patched in by commitInsideOwner, so there is no reason to close a
    // hidden page for them.
    if (requiresCanvasResultOwner(lease)) return commitDetached(lease, outcome)
    // While the hidden page is closed, the user may come back.
    const commit = async () =>
      (await needs.isLeaseCurrent(lease)).state === 'active'
        ? watchLiveOwner(lease, outcome)
        : commitDetached(lease, outcome)
    return needs.withoutHiddenPage(lease, commit, () => receiptOf(lease, 'busy'))
  }

  async function commitLeaseOnce(lease: Lease): Promise<Receipt> {
    const { receipt: terminal, normalizedOutcome: outcome } = lease
    if (!isLive(lease)) return receiptOf(lease, 'stale')
    // The result is already in the file: the answer repeats the digest of that commit and writes
    // nothing.
    if (terminal?.status === 'disk-committed') return receiptOf(lease, 'duplicate', terminal.resultingPrimaryDigest)
    // A sealed failure has nothing to put into the canvas, so the lease ends at once without
    // reading the file.
    if (outcome?.status !== 'succeeded') return finishTerminal(lease, receiptOf(lease, 'failed'))
    const receipt = await attemptCommit(lease, outcome)
    return receipt.retryMode === 'none' ? finishTerminal(lease, receipt) : receipt
  }

  /** A second caller joins the running attempt. */
  function commitLease(lease: Lease): Promise<Receipt> {
    // The slot is cleared before the receipt is looked at, so that the next attempt can start a
    // new commit. A rejection skips the rescheduling here; the timer callback does it for attempts
    // it started.
    lease.runningCommit ??= commitLeaseOnce(lease)
      .finally(() => (lease.runningCommit = undefined))
      .then((receipt) => {
        if (receipt.retryMode === 'same-attempt') scheduleSettlement(lease)
        return receipt
      })
    return lease.runningCommit
  }

  function scheduleSettlement(lease: Lease): void {
    // A lease has at most one pending timer, so a page's commit that ends in a retry does not add
    // a second one.
    if (lease.state !== 'issued' || !lease.normalizedOutcome || lease.retryTimer !== undefined) return
    // With the defaults, attempts 0 to 4 wait 100, 250, 500, 1,000 and 2,000 ms. From attempt 5 on
    // the index is past the end of the list, and each wait is 60,000 ms.
    const delayMs = ledger.limits.retryDelaysMs[lease.retryAttempt] ?? ledger.limits.durableRetryDelayMs
    lease.retryAttempt += 1
    lease.retryTimer = setTimer(() => {
      // Cleared first, since a set timer would keep this very attempt from scheduling the next
      // one.
      lease.retryTimer = undefined
      if (lease.state === 'issued') commitLease(lease).catch(() => scheduleSettlement(lease))
    }, delayMs)
  }

  return Object.freeze({ commitLease, scheduleSettlement })
}
