import type { ManualRecord } from '../../records/run-v2/manual-record.ts'
import { fail } from '../failure.ts'
import type { CanvasView } from '../saved-node.ts'
import type { AccessTerms } from './record-access.ts'

/** What leads up to the paid request needs the page's own grant, whatever else the run has come to rest on. */
const STEPS_OF_THE_PAGE = ['capture', 'prepare', 'approve', 'dispatch']

export interface StepGuardNeeds extends AccessTerms {
  readonly execution: CanvasView | undefined
  readonly assertAccount: (accountDigest: string) => unknown
  /** The saved node and its model must still be the record's. */
  readonly assertSendable: (row: ManualRecord) => void
}

type Rule = (row: ManualRecord | undefined) => unknown

/** Decides each step of one attempt's record. The file worker waits for the answer, so nothing here may be awaited. */
export function createStepGuard(needs: StepGuardNeeds) {
  const { view, execution, target, accountDigest, mode, signal } = needs
  let isExecuting = false
  let permitted: string | undefined

  const owner = () => (isExecuting && execution ? execution : view)
  const whilePreviewing: Rule = () => mode === 'preview' || fail('APPROVAL_REQUIRED')
  const neverByItself: Rule = () => fail('USER_RECOVERY_REQUIRED')

  const RULES: Readonly<Record<string, Rule>> = {
    capture: whilePreviewing,
    prepare: whilePreviewing,
    approve: () => (permitted === 'approve' && mode === 'execute') || fail('APPROVAL_REQUIRED'),
    'settle-unsubmitted': () => permitted === 'settle-unsubmitted' || fail('RESULT_UNCONFIRMED'),
    // Only the journal's finaliser may say that a result is saved.
    saved: () => fail('RESULT_UNCONFIRMED'),
    stop: neverByItself,
    recover: neverByItself,
    dispatch(row) {
      if (mode !== 'execute' || !row?.approval || row.notSubmitted || signal?.aborted) return fail('APPROVAL_REQUIRED')
      needs.assertSendable(row)
    },
    // Whether the node still wants the result is for the broker and the page to decide: paid bytes are kept.
    deliver(row) {
      if (signal?.aborted || row?.state.stop) fail('STOPPED')
      const isPaidFor = row?.approval && row.state.dispatched && row.state.ack && row.state.result && !row.notSubmitted
      if (!isExecuting || !isPaidFor) fail('RESULT_UNCONFIRMED')
    },
  }

  function check(kind: string, row?: ManualRecord): void {
    const judge = STEPS_OF_THE_PAGE.includes(kind) ? view : owner()
    judge.current()
    needs.assertAccount(accountDigest)
    if (row && row.state.accountDigest !== accountDigest) fail('ACCOUNT_CHANGED')
    if (row && row.target.generationAttemptId !== target.generationAttemptId) fail('TARGET_CHANGED')
    RULES[kind]?.(row)
  }

  /** Admits a step of this kind during this one write only. */
  async function permitting(kind: 'approve' | 'settle-unsubmitted', write: () => Promise<unknown>): Promise<void> {
    permitted = kind
    await write().finally(() => (permitted = undefined))
  }

  return Object.freeze({
    check,
    permitting,
    owner,
    isExecuting: () => isExecuting,
    startExecuting: () => void (isExecuting = execution !== undefined),
  })
}
