/*
 * Brings copies to their end in two ways: by the receipt of the page that shows the canvas, or at
 * a later start from the records that are still open. `recoverTransactions` passes each open
 * record to `settle`, which moves it forward through the remaining phases and answers with a
 * canvas to show, a finished copy or a refusal. `acknowledgeCopy` finds the record of a receipt,
 * sends creations in personal storage to `personal`, and verifies copies in a project before
 * ending them. Both rely on `verifyCopy`, so files on disk count and not the record alone.
 */
import { join } from 'node:path'
import type { CanvasLocator, CopyReceipt } from '#shared/bridge/packages.ts'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { WORKFLOW_FILE_SUFFIX, type WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { type Refusal, refusal } from '../../personal/answers.ts'
import { isPresent } from '../../personal/journal/durable-json.ts'
import { readLedgerRecords } from '../../personal/journal/ledger.ts'
import { CREATE_KIND, targetCanvasId } from '../../personal/journal/record-shapes.ts'
import type { CompletionAnswer } from '../../personal/lifecycle/acknowledgement.ts'
import type { CopiedCanvas } from '../work/copy-staging.ts'
import type { PackageWork, StartPackageWork } from '../work/package-work.ts'
import {
  COPY_KIND,
  copyRecords,
  type CopyRecord,
  endCopy,
  verifyCopy,
  writeCopyAnchor,
  writeCopyRecord,
} from './copy-record.ts'
import { registerProjectWorkflow, type RegistrationNeeds } from './registration.ts'

// A copy ends when the page has shown it. What a crash left before that is carried on from its record.

export interface CopySettlementNeeds extends RegistrationNeeds {
  readonly userDataPath: string
  readonly startWork: StartPackageWork
  /** Its transactions are left alone. */
  readonly running: ReadonlySet<string>
  /**
   * Needed for copies into personal storage, whose record is that of a creation and not of a copy.
   */
  readonly personal: {
    readonly getCanvas: (canvasId: unknown) => ManagedCanvasRecord | null
    readonly acknowledgeTransaction: (receipt: object) => CompletionAnswer
  }
  /** Called once the acknowledgement is written down; throwing stops there. */
  readonly afterAcknowledgementJournal?: (copy: {
    readonly targetRoot: string
    readonly workflowFileName: string
  }) => void
}

/**
 * The page answers this with a receipt that repeats the id, the canvas id of the locator and the
 * digest.
 */
export interface WaitingCopy {
  readonly ok: true
  readonly status: 'renderer-ack-required'
  readonly recoveryId: string
  readonly locator: CanvasLocator
  readonly primaryDigest: string
  readonly projectWorkflow: WorkflowSummary
}

export type CopyOutcome =
  | WaitingCopy
  /** With the locator the project lists the canvas already, whatever became of it since. */
  | (Refusal & { readonly locator?: CanvasLocator })
  | { readonly ok: true; readonly status: 'acknowledged-recovered'; readonly recoveryId: string }

const NOT_SHOWABLE = '复制素材已准备但可见画布尚未提交，需要保留精确事务证据。'
const MISMATCH = '渲染进程确认身份不匹配。'

const locatorOf = ({ targetIdentity: { projectId, workflowId: canvasId } }: CopyRecord) =>
  ({ storageKind: 'project', canvasId, projectId }) as const

function summaryOf({ workflow }: CopiedCanvas): WorkflowSummary {
  const { id, title, fileName, updatedAt } = workflow
  return { id, title, fileName, updatedAt }
}

export function createCopySettlement(needs: CopySettlementNeeds) {
  const { userDataPath, startWork, running, personal, afterAcknowledgementJournal } = needs

  /** Only the file's own record can still be missing: the canvas arrived in one step. */
  async function adoptWrittenCanvas(work: PackageWork, record: CopyRecord): Promise<CopyRecord> {
    const { finalPath, targetIdentity } = record
    // Without the canvas file there is nothing to adopt. The record goes back unchanged, and
    // `settle` reports it as `recovery-required`.
    if (!isPresent(join(finalPath, targetIdentity.workflowFileName))) return record
    // The anchor is ignored because the stop may have come before it was written. The digest found
    // on disk goes into both the new anchor and the record.
    const { primaryDigest } = await verifyCopy(work, record, 'ignored')
    // The anchor precedes the record, since `workflow-committed` requires it. A stop between the
    // two leaves `assets-committed`, and the next start repeats this step.
    writeCopyAnchor({ ...record, targetIdentity: { ...targetIdentity, primaryDigest } })
    return writeCopyRecord(userDataPath, { ...record, phase: 'workflow-committed' }, { primaryDigest })
  }

  async function settle(work: PackageWork, found: CopyRecord): Promise<CopyOutcome> {
    // A record at `assets-committed` whose canvas exists goes all the way in one call: adopted as
    // `workflow-committed`, verified with its anchor, registered, written as `main-registered` and
    // returned as waiting for the page.
    const record = found.phase === 'assets-committed' ? await adoptWrittenCanvas(work, found) : found
    const { transactionId: recoveryId, finalPath: rootPath, phase, targetIdentity } = record
    if (phase === 'prepared' || phase === 'assets-committed')
      return refusal('recovery-required', NOT_SHOWABLE, recoveryId)
    // After `renderer-acked` the anchor may be gone already, because `endCopy` removes it first.
    // If it is still there, it has to match.
    const canvas = await verifyCopy(work, record, phase === 'renderer-acked' ? 'if-present' : 'required')
    if (phase === 'renderer-acked') {
      endCopy(userDataPath, record)
      return { ok: true, status: 'acknowledged-recovered', recoveryId }
    }
    const { primaryDigest } = canvas
    // A record that is `main-registered` skips this. A stop between the registration and the
    // record makes the next start register the same canvas again.
    if (phase === 'workflow-committed') {
      await registerProjectWorkflow(needs, work, { ...targetIdentity, rootPath, primaryDigest })
      writeCopyRecord(userDataPath, { ...record, phase: 'main-registered' })
    }
    const locator = locatorOf(record)
    if (!locator.projectId || !locator.canvasId) {
      return refusal('blocked-evidence', '复制恢复身份不完整。', recoveryId)
    }
    return {
      ok: true,
      status: 'renderer-ack-required',
      recoveryId,
      locator,
      primaryDigest,
      projectWorkflow: summaryOf(canvas),
    }
  }

  async function acknowledgeInProject(record: CopyRecord, { workflowId, primaryDigest }: CopyReceipt) {
    const { transactionId, finalPath, targetIdentity } = record
    const work = startWork()
    try {
      const canvas = await verifyCopy(work, record)
      // The receipt is compared with what was just read from disk, so a page that shows an older
      // state cannot end the copy.
      const isShown = canvas.workflow.id === workflowId && canvas.primaryDigest === primaryDigest
      if (!isShown) return refusal('blocked', MISMATCH, transactionId)
      // Does not wait. The record is unchanged at this point, so the same receipt can be sent
      // again.
      const lease = tryAcquireCanonicalObjects([finalPath], 'portable-copy')
      if (!lease) return refusal('busy', '目标项目正在执行另一项操作。', transactionId)
      try {
        // The files were hashed without the gate. The canvas has to be the same one still.
        await work.run('readCanvasHeads', finalPath, [targetIdentity.workflowFileName]).then(([head]) => {
          // A canvas without a head fails here as well. The throw reaches the outer `catch` and
          // becomes `blocked-evidence`, while the mismatch found earlier is `blocked`.
          if (head?.primaryDigest !== primaryDigest) throw new Error(MISMATCH)
        })
        // Written before anything is removed. If a stop took the anchor while the record still
        // said `main-registered`, recovery would demand the missing anchor and refuse; with
        // `renderer-acked` it finishes the clean-up.
        const acknowledged = writeCopyRecord(userDataPath, { ...record, phase: 'renderer-acked' })
        afterAcknowledgementJournal?.({ targetRoot: finalPath, workflowFileName: targetIdentity.workflowFileName })
        endCopy(userDataPath, acknowledged)
        return { ok: true, status: 'acknowledged' } as const
      } finally {
        lease.release()
      }
    } catch (error) {
      return refusal('blocked-evidence', errorMessage(error), transactionId)
    } finally {
      await work.end()
    }
  }

  return Object.freeze({
    async acknowledgeCopy(receipt: CopyReceipt) {
      const { transactionId, workflowId, primaryDigest } = receipt
      const found = readLedgerRecords(userDataPath).find((record) => record.transactionId === transactionId)
      // The record is the last thing a finished copy loses, so a repeated receipt ends here with
      // success. An id that was never recorded gets the same answer.
      if (!found) return { ok: true, status: 'already-acknowledged' } as const
      if (found.kind === CREATE_KIND) {
        const canvas = personal.getCanvas(targetCanvasId(found))
        // The file name without its suffix has to be the workflow id: `source.kelpflow.json`
        // matches `source`. A missing canvas gives `undefined` and is refused.
        const isShown =
          canvas?.workflowFileName.replace(WORKFLOW_FILE_SUFFIX, '') === workflowId &&
          canvas.primaryDigest === primaryDigest
        if (!isShown) return refusal('blocked', MISMATCH, transactionId)
        return personal.acknowledgeTransaction({ transactionId, canvasId: canvas.canvasId, primaryDigest })
      }
      const record =
        found.kind === COPY_KIND && copyRecords(userDataPath).find((each) => each.transactionId === transactionId)
      // Earlier phases have no registered canvas to confirm. A record already at `renderer-acked`
      // is refused as well, and is left to `recoverTransactions`.
      if (!record || record.phase !== 'main-registered') {
        return refusal('recovery-required', '复制事务尚未完成主进程登记。', transactionId)
      }
      return acknowledgeInProject(record, receipt)
    },

    /** Never removes a copied file, and never takes a record back. One outcome for each record. */
    async recoverTransactions(): Promise<CopyOutcome[]> {
      const open = copyRecords(userDataPath).filter(({ transactionId }) => !running.has(transactionId))
      const outcomes: CopyOutcome[] = []
      const work = open.length > 0 ? startWork() : undefined
      for (const record of open) {
        // The phase is the one read before settling. A record that came in as `workflow-committed`
        // and failed gets no locator, even if its registration went through.
        const blocked = (error: unknown) => ({
          ...refusal('blocked-evidence', errorMessage(error), record.transactionId),
          ...(record.phase === 'main-registered' && { locator: locatorOf(record) }),
        })
        // Records are settled one after another with one shared work. Catching per record keeps a
        // damaged copy from holding up those behind it.
        outcomes.push(await settle(work!, record).catch(blocked))
      }
      await work?.end()
      return outcomes
    },
  })
}
