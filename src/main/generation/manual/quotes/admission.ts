/*
 * Decides under the view's lease whether a node may get a new quote, then clears out records. The
 * saved node must be idle or carry an attempt that has ended, and its open records must not be
 * unresolved. Only after these checks do the two retiring passes run, so a refused quote retires
 * nothing. The record store is handed a guard that checks the view and account again.
 */
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { ManualRecord } from '../../records/run-v2/manual-record.ts'
import { canStartNewAttempt } from '../../records/run-v2/outcomes.ts'
import type { ManualGenerationTarget, ManualSubmissionRecord } from '../../records/results/section-types.ts'
import { recordsOf } from '../../delivery/results/saved-canvas.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import { asManualRecord, readObservation, storeRequestOf } from '../records/record-access.ts'
import { isOpen, isUnresolved } from '../../records/record-states.ts'
import { assertIdle, type CanvasView } from '../saved-node.ts'

const UNQUOTED_PREVIEW_LIFETIME_MS = 300_000

export interface Admission {
  readonly view: CanvasView
  readonly target: ManualGenerationTarget
  readonly accountDigest: string
}

const isOfCanvas = ({ target: other }: ManualRecord, target: ManualGenerationTarget) =>
  other.workflowId === target.workflowId && other.workflowFileName === target.workflowFileName

const isOfNode = (record: ManualRecord, target: ManualGenerationTarget) =>
  isOfCanvas(record, target) && record.target.nodeId === target.nodeId

/**
 * Without a quote there is no expiry from the service, so the record counts as live for five
 * minutes after its creation.
 */
function expiryOf({ state, createdAt }: ManualRecord): number {
  return state.quote ? Date.parse(state.quote.quote.expiresAt) : createdAt + UNQUOTED_PREVIEW_LIFETIME_MS
}

/** A task may end just before the page saves its node without the run's fields. */
async function carriesEndedAttempt(
  context: ManualContext,
  { view, accountDigest }: Admission,
  data: UnknownRecord,
  ofNode: readonly ManualRecord[],
): Promise<boolean> {
  // The run key in the saved node must match a record of this same node and account; with no such
  // record the answer is false and the node has to pass assertIdle.
  const record = ofNode.find(({ target }) => target.generationAttemptId === data.runExecutionKey)
  if (data.runOwner === 'assistant' || data.pendingGeneratedArtifact) return false
  if (record?.state.accountDigest !== accountDigest) return false
  // A record marked as not submitted settles it without reading the observation.
  return !!record.notSubmitted || canStartNewAttempt(record.state, await readObservation(context, view, record))
}

/** Admits a new quote for a node that has no unresolved attempt, and retires the records that nothing needs. */
export function admitQuote(context: ManualContext, admission: Admission): Promise<void> {
  const { account, records, clock } = context
  const { view, target, accountDigest } = admission
  function guard(): void {
    view.current()
    account.connectionOf(accountDigest)
  }
  const access = { request: storeRequestOf(view), guard }

  return view.lease(async () => {
    const { draft, data = {} } = await view.readAsync({ ...target, allowMissing: true })
    const stored = (await records.listManualSubmissions(access)).map(asManualRecord)
    const ofNode = stored.filter((record) => isOfNode(record, target))
    if (!(await carriesEndedAttempt(context, admission, data, ofNode))) assertIdle(data)
    // An attempt from before the folder was renamed can never be picked up here, so it must not block the node.
    for (const record of ofNode.filter((each) => each.target.workflowScopeKey === target.workflowScopeKey)) {
      const blocks = isOpen(record) && isUnresolved(record, await readObservation(context, view, record))
      if (blocks) fail('RECOVERY_REQUIRED')
    }

    // Attempt ids still named by any node of the saved draft; their records are kept, even when
    // due.
    const carried = new Set(recordsOf(draft.nodes).map((node) => asRecord(node.data).runExecutionKey))
    const retiring = (isDue: (record: ManualRecord) => boolean) => ({
      ...access,
      shouldRetire(row: ManualSubmissionRecord): boolean {
        const record = asManualRecord(row)
        const isOfRoot = record.target.storageIdentity === target.storageIdentity
        const isInactive = isOfRoot && isOfCanvas(record, target) && !carried.has(record.target.generationAttemptId)
        return isInactive && isDue(record)
      },
    })
    // First the unsubmitted previews: those of this node go at any age, since the new quote takes
    // their place, those of other nodes on the canvas only once expired. The second pass takes
    // resolved submissions whatever their age.
    await records.retireUnsubmittedManualPreviews(
      retiring((record) => isOfNode(record, target) || expiryOf(record) <= clock()),
    )
    await records.retireResolvedManualSubmissions(retiring(() => true))
  })
}
