/*
 * Decides from status fields whether the nodes of a canvas, the assistant's ledger and the runs in
 * it have ended, and whether the ledger's entries agree with each other. The factory binds these
 * checks to a `fail` callback that throws, with one code for live work and another for
 * contradictory data. The ledger check hands its parts on to narrower checks, which extend the
 * path they are given. Nothing is kept between calls and the input is not changed.
 */
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import type { MutationUndoRecord } from '#shared/assistant/plans/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { asList, asRecord, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { FailAt } from './failure.ts'

// A canvas travels only when nothing on it still runs or waits. The file alone decides here: what these checks read is
// stripped from the copy afterwards.

const ACTIVE = 'PORTABLE_EXECUTION_ACTIVE'
const INVALID = 'PORTABLE_EXECUTION_STATE_INVALID'

const GENERATING_KINDS = [NODE_TYPES.image, NODE_TYPES.video, NODE_TYPES.audio]
const LIVE_RUN_CONTROLS = [
  'runAsyncTaskId',
  'runOwner',
  'runPlanDigest',
  'runExecutionRequestId',
  'runExecutionKey',
  'runInputSignature',
  'runResultPolicy',
  'runProgress',
  'runStage',
  'runStartedAt',
  'runRequestedAt',
]
const ENDED_RUNS = ['canceled', 'failed', 'succeeded']

const undoCodec = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

export const validateMutationUndoRecord = (record: unknown): MutationUndoRecord => undoCodec.validate(record)

/** Whether a receipt and the undo record in it speak of one and the same write. */
export function mutationUndoMatchesReceipt(value: unknown): boolean {
  const receipt = asRecord(value)
  const [record, verification] = [asRecord(receipt.mutationUndo), asRecord(receipt.verification)]
  const transaction = asRecord(receipt.canvasTransaction)
  const { baseRevision, nextRevision, transactionId } = transaction
  // Worked example: a record planned at baseRevision 4 fits a transaction with baseRevision 6,
  // whose nextRevision must then be the number 7. A transaction based on 3 is older than the plan
  // and does not match. An undefined revision becomes NaN, which makes the comparison false.
  return (
    receipt.status === 'verified' &&
    verification.status === 'verified' &&
    verification.verifiedAt === receipt.verifiedAt &&
    record.actionId === receipt.proposalId &&
    record.executionKey === receipt.executionKey &&
    transaction.executionKey === receipt.executionKey &&
    typeof transactionId === 'string' &&
    transactionId !== '' &&
    // The user may have looked around between the plan and its commit, which raises the revision.
    Number(baseRevision) >= Number(record.baseRevision) &&
    nextRevision === Number(baseRevision) + 1
  )
}

/**
 * The status and the terminal record must name the same ending. A run with status `failed` whose
 * terminal says `canceled` still counts as live.
 */
const hasEnded = (run: UnknownRecord) => isOneOf(run.status, ENDED_RUNS) && asRecord(run.terminal).status === run.status

function harnessHasEnded(run: UnknownRecord): boolean {
  // An ended harness run is held back while the outcome of its stop is open or a piece of its
  // evidence is still pending.
  const isUnsettled = isOneOf(asRecord(run.stopIntent).externalState, ['in-flight', 'unknown'])
  return hasEnded(run) && !isUnsettled && !asList(run.evidenceRefs).some((ref) => asRecord(ref).status === 'pending')
}

/**
 * An ended status is not enough here: a question still put to the user, or a stream still open,
 * keeps the run live.
 */
function threadRunHasEnded(run: UnknownRecord): boolean {
  return (
    hasEnded(run) &&
    asRecord(run.confirmation).status !== 'pending' &&
    asRecord(run.clarification).status !== 'waiting' &&
    asRecord(run.providerStreamCheckpoint).status !== 'open' &&
    !asList(run.visibleStreams).some((stream) => asRecord(stream).status === 'open')
  )
}

const isEmptyList = (value: unknown) => asList(value).length === 0
const isPresent = (value: unknown) => value !== undefined && value !== null

export function createPortableExecutionStateValidators(fail: FailAt) {
  function assertNodeExecutionTerminal(nodes: unknown): void {
    for (const [index, node] of asList(nodes).entries()) {
      const { type, data } = asRecord(node)
      if (!isOneOf(type, GENERATING_KINDS) || !isRecord(data)) continue
      const path = `$.draft.v2Canvas.nodes[${index}].data`
      if (isOneOf(data.runStatus, ['processing', 'running'])) fail(ACTIVE, `${path}.runStatus`)
      const isTerminal = isOneOf(data.runStatus, ['canceled', 'done', 'error'])
      // The presence of the key counts, even when its value is null. A node with runProgress 40
      // and no runStatus fails, while the same node with `done` passes, because leftovers of a
      // finished run do no harm. A node with neither a status nor controls passes too.
      if (!isTerminal && LIVE_RUN_CONTROLS.some((key) => Object.hasOwn(data, key))) {
        fail(ACTIVE, path, 'live execution controls lack a terminal runStatus')
      }
    }
  }

  // The path names the later of two equal items. Items that lack the key all yield undefined, so
  // two of them are duplicates as well.
  function assertDistinct(items: unknown, key: string, path: string): void {
    const seen = new Set<unknown>()
    for (const [index, item] of asList(items).entries()) {
      const id = asRecord(item)[key]
      if (seen.has(id)) fail(INVALID, `${path}[${index}].${key}`, 'duplicate')
      seen.add(id)
    }
  }

  function assertLedgerConsistency(value: unknown, path: string): void {
    // A canvas without a ledger has nothing to contradict, so undefined and null both pass.
    if (!isPresent(value)) return
    const ledger = asRecord(value)
    const seen = new Set<unknown>()
    for (const [index, item] of asList(ledger.executionReceipts).entries()) {
      const receipt = asRecord(item)
      const receiptPath = `${path}.executionReceipts[${index}]`
      if (seen.has(receipt.executionKey)) fail(INVALID, `${receiptPath}.executionKey`, 'duplicate')
      seen.add(receipt.executionKey)
      const { status, verifiedAt } = asRecord(receipt.verification)
      // Receipts in other states are not held to this, since only a verified one claims a
      // verification, which must carry the same time.
      if (receipt.status === 'verified' && (status !== 'verified' || verifiedAt !== receipt.verifiedAt)) {
        fail(INVALID, receiptPath, 'verified receipt lacks coherent verification')
      }
    }
    assertDistinct(ledger.protocolFailures, 'id', `${path}.protocolFailures`)

    // If two reads share an id, the later one replaces the earlier in this lookup.
    const reads = new Map(asList(ledger.sourceReadReceipts).map((read) => [asRecord(read).id, asRecord(read)]))
    // Bindings of the pending action come first and those of the plan follow in the same list, and
    // the index in the path counts across both. With two pending bindings, the first one of the
    // plan is reported as `sourceBindings[2]`.
    const bindings = [ledger.pending, ledger.workflowPlan].flatMap((owner) => asList(asRecord(owner).sourceBindings))
    for (const [index, item] of bindings.entries()) {
      const binding = asRecord(item)
      const read = reads.get(binding.sourceReceiptId)
      // The read was found by sourceReceiptId, so comparing its id with deliveryProofId demands
      // that the binding gives the same id in both fields.
      const isOfRead =
        read?.id === binding.deliveryProofId &&
        read?.sourceId === binding.sourceId &&
        read?.sourceVersionMarker === binding.sourceVersionMarker
      if (!read || !isOfRead) fail(INVALID, `${path}.sourceBindings[${index}]`, 'unreconciled source binding')
    }
  }

  function assertPendingTerminal(pending: UnknownRecord, path: string): void {
    const { status, createdAt, expiresAt, kind, actions, options } = pending
    // `??` turns null into undefined, so a pending action with a null or missing status counts as
    // open.
    const isOpen = isOneOf(status ?? undefined, [
      undefined,
      'authorized',
      'blocked',
      'executing',
      'waiting-confirmation',
    ])
    if (isOpen) fail(ACTIVE, `${path}.status`)
    // The negated form also refuses values that are not numbers, as each comparison with NaN is
    // false. With createdAt 100, an expiresAt of 100 fails and 101 passes.
    if (isPresent(expiresAt) && !(Number(expiresAt) > Number(createdAt))) fail(INVALID, `${path}.expiresAt`)
    if (kind === 'target' && isEmptyList(actions)) fail(INVALID, `${path}.actions`)
    // The empty list needs its own test, because `some` answers false for it. One option without
    // actions is enough to refuse a plan.
    const lacksActions = isEmptyList(options) || asList(options).some((option) => isEmptyList(asRecord(option).actions))
    if (kind === 'plan' && lacksActions) fail(INVALID, `${path}.options`)
  }

  function assertPlanTerminal(plan: UnknownRecord, path: string): void {
    const { status, createdAt, expiresAt, executionRevisionAt, steps } = plan
    if (isOneOf(status, ['running', 'waiting-confirmation'])) fail(ACTIVE, `${path}.status`)
    if (isPresent(expiresAt) && !(Number(expiresAt) > Number(createdAt))) fail(INVALID, `${path}.expiresAt`)
    // Unlike the expiry, a revision may fall on the very moment of creation; only an earlier one
    // is refused.
    if (isPresent(executionRevisionAt) && Number(executionRevisionAt) < Number(createdAt)) {
      fail(INVALID, `${path}.executionRevisionAt`)
    }
    // The plan's own status does not settle this: a step that is still active holds back a plan
    // that has otherwise ended. The first such step is named.
    const active = asList(steps).findIndex((step) => isOneOf(asRecord(step).status, ['active', 'waiting-confirmation']))
    if (active >= 0) fail(ACTIVE, `${path}.steps[${active}].status`)
  }

  function assertHarnessTerminal(run: unknown, path: string): void {
    if (!isRecord(run)) return fail(INVALID, path)
    // The shape is checked before the status, so that harnessHasEnded reads either a real list of
    // evidence or none.
    if (run.evidenceRefs !== undefined && !Array.isArray(run.evidenceRefs)) fail(INVALID, `${path}.evidenceRefs`)
    if (!harnessHasEnded(run)) fail(ACTIVE, path)
  }

  function assertKernelTerminal(kernel: unknown, path: string): void {
    const { activeRunIdByThread, runsById } = asRecord(kernel)
    if (!isRecord(activeRunIdByThread) || !isRecord(runsById)) return fail(INVALID, path)
    // An entry here counts as live work even if the run it names has ended, so the map must be
    // empty.
    if (Object.keys(activeRunIdByThread).length > 0) fail(ACTIVE, `${path}.activeRunIdByThread`)
    // Runs that no thread points to are checked as well: each one in the map must have ended.
    for (const [runId, run] of Object.entries(runsById)) {
      const runPath = `${path}.runsById.${runId}`
      if (!isRecord(run)) return fail(INVALID, runPath)
      if (run.visibleStreams !== undefined && !Array.isArray(run.visibleStreams)) fail(INVALID, runPath)
      if (!threadRunHasEnded(run)) fail(ACTIVE, runPath)
    }
  }

  // The first live part found ends the check, so the order of these steps decides which path is
  // reported when several are live.
  function assertLedgerTerminal(value: unknown, path: string): void {
    if (!isPresent(value)) return
    const ledger = asRecord(value)
    const { pending, workflowPlan, harnessRun, threadKernel } = ledger
    if (isPresent(pending)) assertPendingTerminal(asRecord(pending), `${path}.pending`)
    if (isPresent(workflowPlan)) assertPlanTerminal(asRecord(workflowPlan), `${path}.workflowPlan`)
    const active = asList(ledger.executionReceipts).findIndex((receipt) =>
      isOneOf(asRecord(receipt).status, ['authorized', 'executing']),
    )
    if (active >= 0) fail(ACTIVE, `${path}.executionReceipts[${active}].status`)
    const { phase, needsUserInput } = asRecord(ledger.currentWorkState)
    const isWorking = isOneOf(phase, ['planning', 'reading', 'executing', 'waiting-confirmation'])
    if (isWorking || needsUserInput === true) fail(ACTIVE, `${path}.currentWorkState`)
    if (ledger.status === 'waiting' || asRecord(ledger.lastActionResult).status === 'waiting') fail(ACTIVE, path)
    if (isPresent(harnessRun)) assertHarnessTerminal(harnessRun, `${path}.harnessRun`)
    if (isPresent(threadKernel)) assertKernelTerminal(threadKernel, `${path}.threadKernel`)
  }

  // The last two members do not use `fail`: they are the module's own functions, handed out with
  // the bound checks.
  return Object.freeze({
    assertNodeExecutionTerminal,
    assertLedgerConsistency,
    assertLedgerTerminal,
    validateMutationUndoRecord,
    mutationUndoMatchesReceipt,
  })
}
