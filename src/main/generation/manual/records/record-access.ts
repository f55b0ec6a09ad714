/*
 * Builds the gateway through which one attempt is quoted, approved, sent and delivered. The record
 * store, the run's HTTP client and the submission runner are joined here, and the step guard is
 * consulted for the writes, the send and the delivery. Record operations run under the lease of
 * whichever grant owns the attempt at that moment: the page's view at first, the execution's own
 * view once the run has started. Approval has to be on record before `submit`, because the
 * dispatch check reads it from the stored row.
 */
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { createDisposalStore } from '#shared/kit/disposal.ts'
import { readCanvasV3GenerationInputSignatureFromSaved } from '#shared/generation/requests/from-saved.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { ExecutionObservation } from '#shared/models/protocols/run-v2/replies.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageContext, RevocationListener } from '#main/storage/grants/types.ts'
import type { ManualRecord } from '../../records/run-v2/manual-record.ts'
import type { StatePort } from '../../runs/v2/run/run-context.ts'
import { createGenerationRunV2Http } from '../../runs/v2/run/run-http.ts'
import { createSubmissionRunner } from '../../runs/v2/run/runner.ts'
import type { SubmissionCapture } from '../../delivery/journal/manual-submissions.ts'
import type { ManualGenerationTarget, ManualSubmissionRecord } from '../../records/results/section-types.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import type { CanvasView, GrantedCanvasView, SavedNodeFacts } from '../saved-node.ts'
import { createStepGuard } from './step-guard.ts'

/**
 * The mode decides what the guard admits: `preview` allows capture and prepare, `execute` allows
 * approve and dispatch. Only `execute` opens a separate execution grant.
 */
export interface AccessTerms {
  readonly view: GrantedCanvasView
  readonly target: ManualGenerationTarget
  readonly accountDigest: string
  readonly mode: 'preview' | 'execute'
  readonly signal?: AbortSignal
}

export type RecordAccess = ReturnType<typeof openRecordAccess>

export const storeRequestOf = ({ storageContext }: CanvasView): StagingRequest => ({
  projectFolderPath: storageContext.rootPath,
  expectedStorageIdentity: storageContext.storageIdentity,
})

/** The stores know only a record's outline, but answer nothing that the record's own rules have not passed. */
export const asManualRecord = (row: ManualSubmissionRecord): ManualRecord => row as unknown as ManualRecord

/**
 * Both the attempt and the input signature stored on the node must match, and a node without data
 * does not count as reserved.
 */
export function isReservedFor(data: UnknownRecord | undefined, target: ManualGenerationTarget): boolean {
  return data?.runExecutionKey === target.generationAttemptId && data.runInputSignature === target.inputSignature
}

/** The saved node must still have the input that was quoted, and carry this attempt. */
export function currentTarget(facts: SavedNodeFacts, target: ManualGenerationTarget) {
  const { draft } = readStoredCanvasDraft(facts.draft)
  // The signature is computed afresh from the draft, whereas `isReservedFor` compares the one
  // stored at reservation. A node edited after it was reserved still passes the stored comparison
  // and is caught only here.
  const hasQuotedInput = readCanvasV3GenerationInputSignatureFromSaved(draft, target.nodeId) === target.inputSignature
  return hasQuotedInput && isReservedFor(facts.data, target) ? { ...facts, draft } : fail('INPUT_CHANGED')
}

export async function readObservation({ records }: ManualContext, view: CanvasView, row: ManualRecord) {
  const observation = await records.readExecutionObservation(
    view.storageContext.rootPath,
    row,
    () => void view.current(),
  )
  return observation as ExecutionObservation | null
}

/**
 * Reports the loss of this context's own grant to diagnostics and does nothing to the run itself.
 * Owner, epoch and locator must all match, so a revocation of an earlier epoch of the same folder
 * is ignored. A committed switch is reported as pending, any other reason as interrupted.
 */
function whenRevoked(own: CanvasStorageContext, observe: (event: object) => void): RevocationListener {
  return ({ ownerId, epoch, locatorKey }, reason) => {
    if (ownerId !== own.ownerId || epoch !== own.epoch || locatorKey !== own.locatorKey) return
    observe(
      reason === 'switch-committed'
        ? { operation: 'owner', phase: 'pending', ownerChange: 'switch', category: 'none' }
        : { operation: 'owner', phase: 'interrupted', ownerChange: 'revoked', category: 'authority' },
    )
  }
}

/** Every read and write of one attempt's record, and its one paid request, pass through here. */
export function openRecordAccess(context: ManualContext, terms: AccessTerms) {
  const { account, records, clock: now } = context
  const { view, target, accountDigest, mode } = terms
  const { generationAttemptId, nodeType: mediaKind } = target
  const { appId } = account.connectionOf(accountDigest)
  const attempt = { accountDigest, generationAttemptId, mediaKind, protocol: PROTOCOL, appId }
  // Without diagnostics this becomes a function that does nothing, so callers can report without
  // testing for it.
  const observe = context.diagnostics?.bind?.({ ...attempt, clientRunId: generationAttemptId }) ?? (() => {})

  const held = createDisposalStore()
  const execution = mode === 'execute' ? view.execution() : undefined
  // Whoever opens an access in `execute` mode must call `dispose`, which gives back both the
  // execution grant and the listener. A preview holds neither.
  if (execution) {
    held.add(execution.dispose)
    held.add(context.storage.registerContextRevocationListener(whenRevoked(view.storageContext, observe)))
  }

  // Runs inside the guard, which cannot wait, so the node is read synchronously. The model is
  // resolved again at this point: if the node's model now leads to another model id or app id than
  // the prepared body carries, the request must not go out.
  function assertSendable({ state }: ManualRecord): void {
    const { data } = currentTarget(view.read(target), target)
    const binding = context.modelBinding(mediaKind, asText(data?.modelId))
    const { body } = state.prepared
    if (binding.modelId !== body.modelId || binding.appId !== body.appId) fail('MODEL_CHANGED')
  }

  const steps = createStepGuard({ ...terms, execution, assertAccount: account.connectionOf, assertSendable })
  const guard = (kind: string, row?: ManualSubmissionRecord) => steps.check(kind, row && asManualRecord(row))
  const store = records.createManualSubmissionStore({ request: storeRequestOf(view), target, guard, now })
  // The owner is looked up on each call, not kept. After `startExecuting` the next lease is taken
  // from the execution grant, so the run no longer depends on the page's view.
  const locked: CanvasView['lease'] = (operation) => steps.owner().lease(operation)
  // Takes no lease itself, so that it can be combined with other steps under a single one. Call it
  // only inside `locked`.
  const readRow = async () => asManualRecord((await store.read()) ?? fail('QUOTE_EXPIRED'))

  const statePort: StatePort = {
    read: async () => (await locked(readRow)).state,
    append: async (version, event) => (await locked(() => store.append(version, event))).state,
    readExecutionObservation: () => locked(async () => readObservation(context, steps.owner(), await readRow())),
  }
  const http = createGenerationRunV2Http({ ...account.accessFor(accountDigest), now, onObservation: observe })

  /** Nothing is awaited between the guard and the send, and the answer is awaited outside the gate. */
  async function submit<Reply>(send: () => Promise<Reply>): Promise<Reply> {
    // A refusal by the guard leaves this `started` event without a `dispatched` one, which shows
    // that nothing was sent.
    observe({ operation: 'create', phase: 'started' })
    const { reply } = await locked(async () => {
      steps.check('dispatch', await readRow())
      // The promise is wrapped in an object because an async function that returned it bare would
      // wait for it, and the lease would then be held until the service answered.
      const sending = { reply: send() }
      // Switches the owner only after `send` has been called. If the check or the call throws,
      // `isExecuting` stays false and `runTask` passes the failure on as it is.
      steps.startExecuting()
      observe({ operation: 'create', phase: 'dispatched' })
      return sending
    })
    return reply
  }

  return Object.freeze({
    observe,
    http,
    runner: createSubmissionRunner({ statePort, http, now, wait: context.waitForPoll }),
    submit,
    /** A recovery works for a run that was handed over earlier. */
    resume: steps.startExecuting,
    isExecuting: steps.isExecuting,
    read: () => locked(readRow),
    capture: (capture: SubmissionCapture) => locked(() => store.capture(capture)),

    /** `approvalOf` throws unless the record may be approved now. */
    authorize: (approvalOf: (row: ManualRecord) => Promise<object>) =>
      locked(async () => {
        // Reading, judging and writing share one lease, and the write names the version just read,
        // so the approval belongs to exactly the row that was examined.
        const row = await readRow()
        const approval = await approvalOf(row)
        // The guard refuses `approve` at any other time, even in `execute` mode.
        await steps.permitting('approve', () => store.approve(row.state.version, approval))
        observe({ operation: 'approval', phase: 'succeeded' })
      }),

    /** Only for a run that provably has no task. */
    settle: (reason: string, evidenceDigest: string) =>
      locked(async () => {
        const row = await store.read()
        // Settling twice, or settling a record that is gone, ends quietly, so a repeated call does
        // no harm.
        if (!row || row.notSubmitted) return
        const proof = { reason, evidenceDigest, at: now() }
        await steps.permitting('settle-unsubmitted', () => store.settleUnsubmitted(row.state.version, proof))
      }),

    // The row is read again on each call, so a stop recorded while files are being staged is
    // noticed at the next check.
    assertDelivery: () => locked(async () => steps.check('deliver', await readRow())),
    dispose: held.dispose,
  })
}
