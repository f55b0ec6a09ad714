/*
 * Takes a generation run through its lease, from preparation to completion or abandonment. The
 * storage prepares the run and then hands it to the execution step, where an error or a restored
 * result ends it before the executor is called. Otherwise the submission is recorded and the
 * executor runs. Success goes on to completion, while failure records a closing event and revokes
 * the lease. Runs without a lease take the same road with the recording and revoking left out.
 * Each sender is watched once, so that its leases are revoked when its page is destroyed.
 */
import { GENERATION_CHANNELS, type PresentationReceipt } from '#shared/bridge/generation.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageContext, Sender } from '#main/storage/grants/types.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { type PageEvent, pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { GenerationResultCommitBroker } from '../broker/commit-broker.ts'
import type { LifecycleEvent, PresentationDiagnostics } from '../diagnostics.ts'
import { IDENTITY_MISMATCH, type RuntimeFailure } from '../results/runtime-failure.ts'
import { executionFailure, publicFailure } from './public-failures.ts'
import { completeRun, type CompletionNeeds } from './run-completion.ts'
import { type LeasedRun, type PreparationNeeds, type PreparedGenerationRun, prepareRun } from './run-preparation.ts'
import { type ExecutionHooks, type Executor, usableIdentityOf } from './run-request.ts'

export const PRESENTATION_UNAVAILABLE: PresentationReceipt = Object.freeze({
  ok: false,
  errorCode: 'PRESENTATION_DIAGNOSTICS_UNAVAILABLE',
})

const SUBMITTED: LifecycleEvent = { stage: 'submitted', status: 'pending', reasonCode: 'NONE' }

/**
 * The broker is left out of both parts because the full one declared below serves them, and
 * bindSender because it is made here.
 */
export interface ResultRuntimeNeeds
  extends Omit<PreparationNeeds, 'broker' | 'bindSender'>, Omit<CompletionNeeds, 'broker'> {
  readonly broker: GenerationResultCommitBroker
  readonly storage: Pick<CanvasStorageRuntime, 'withPreparedExecutionRoot'>
  readonly presentationDiagnostics?: PresentationDiagnostics
  readonly yieldToInput?: () => Promise<unknown>
}

type Execute = () => Promise<NodeExecutionResult>
type Prepare = (sender: Sender, context: CanvasStorageContext, request: UnknownRecord) => Promise<PreparedGenerationRun>

export type GenerationResultRuntime = ReturnType<typeof createGenerationResultRuntime>

/**
 * A prepared run may also be null or carry a ready answer, and neither has a lease to record
 * against or revoke.
 */
const isLeased = (run: PreparedGenerationRun): run is LeasedRun => run !== null && 'lease' in run

/**
 * Undefined means that nothing is settled yet and the executor has to run.
 */
function readyAnswerOf(run: PreparedGenerationRun): NodeExecutionResult | undefined {
  if (run && 'error' in run) return run.error
  return run && 'restoredResult' in run ? run.restoredResult : undefined
}

function progressHooks({ sender }: PageEvent, request: UnknownRecord): ExecutionHooks {
  const executionIdentity = usableIdentityOf(request)
  return {
    onRuntimeTask(progress) {
      // Without a usable identity the page could not tell which run the progress belongs to, so
      // nothing is sent.
      if (!progress || !executionIdentity) return
      pushEvent(sender, GENERATION_CHANNELS.onNodeExecutionProgress, { ...progress, executionIdentity })
    },
  }
}

/** The road of one run: prepared under the root's gate, executed without it, completed under it again. */
export function createGenerationResultRuntime(needs: ResultRuntimeNeeds) {
  const { broker, storage, presentationDiagnostics } = needs
  // Weak, so that remembering a sender does not keep it in memory. It limits each sender to one
  // listener, however many runs it starts.
  const boundSenders = new WeakSet<Sender>()

  function bindSender(sender: Sender): void {
    if (boundSenders.has(sender)) return
    boundSenders.add(sender)
    sender.on('destroyed', () => {
      // Each call is guarded by itself, so a failure in revoking the leases does not keep the
      // diagnostics from being told.
      ignoringFailure(() => broker.revokeSender(sender))
      ignoringFailure(() => presentationDiagnostics?.revokeSender(sender))
    })
  }

  const preparation = { ...needs, bindSender }
  const prepare: Prepare = (sender, context, request) => prepareRun(preparation, sender, context, request)

  function recordEvent(sender: Sender, run: PreparedGenerationRun, event: LifecycleEvent): void {
    // Recording is a side matter: when it fails, the run goes on.
    if (isLeased(run)) ignoringFailure(() => broker.recordLifecycleEvent(sender, run.lease.commitLeaseId, event))
  }

  async function abandon(sender: Sender, run: PreparedGenerationRun, failure: RuntimeFailure): Promise<void> {
    if (!isLeased(run)) return
    // An identity mismatch means the result was refused, and everything else means the run failed.
    const stage = failure.errorCode === IDENTITY_MISMATCH ? 'rejected' : 'failed'
    recordEvent(sender, run, { ...failure.diagnosticEvent, stage, status: stage })
    // A failing revoke is swallowed, so the caller hears of the failure that led here and not of
    // this one.
    await broker.revoke(sender, run.lease.commitLeaseId).catch(() => undefined)
  }

  async function complete(sender: Sender, run: PreparedGenerationRun, result: NodeExecutionResult) {
    if (!isLeased(run)) return result
    if (result.ok) return completeRun(needs, sender, run, result)
    // The executor's own record says best what became of the paid task.
    await abandon(sender, run, executionFailure(result))
    // The identity stands before the spread, so one that the executor put in its result wins.
    return { executionIdentity: run.executionIdentity, ...result }
  }

  async function submitAndComplete(sender: Sender, run: PreparedGenerationRun, execute: Execute) {
    // A ready answer returns before the submitted event, so a restored or refused run is not
    // recorded as submitted.
    const ready = readyAnswerOf(run)
    if (ready) return ready
    await needs.yieldToInput?.()
    recordEvent(sender, run, SUBMITTED)
    return complete(sender, run, await execute())
  }

  async function executePrepared(
    sender: Sender,
    run: PreparedGenerationRun,
    execute: Execute,
  ): Promise<NodeExecutionResult> {
    // Covers the executor and the completion alike, so an error after a successful execution also
    // revokes the lease. A result that is merely not ok does not throw and was abandoned in
    // complete, which keeps this from doing it twice.
    try {
      return await submitAndComplete(sender, run, execute)
    } catch (error) {
      const failure = executionFailure(error)
      await abandon(sender, run, failure)
      // The run may be null here, and the failure then goes out without an identity.
      return publicFailure(run?.executionIdentity, failure)
    }
  }

  function executeWithLease(
    event: PageEvent,
    request: UnknownRecord,
    execute: Executor,
    options: { readonly prepare?: Prepare } = {},
  ): Promise<NodeExecutionResult> {
    // What the first callback returns reaches the second as the run. The storage context is added
    // after the request's members, so a request cannot bring one of its own.
    return storage.withPreparedExecutionRoot(
      event,
      request,
      (owned, context) => (options.prepare ?? prepare)(event.sender, context, owned),
      (owned, generationStorageContext, run) =>
        executePrepared(event.sender, run, () =>
          execute({ ...owned, generationStorageContext }, progressHooks(event, owned)),
        ),
    )
  }

  return Object.freeze({
    prepare,
    // The way in for a task whose id is already known, which the ordinary prepare does not pass
    // on.
    prepareGenerationRun: (
      sender: Sender,
      context: CanvasStorageContext,
      request: UnknownRecord,
      confirmedTaskId?: string,
    ) => prepareRun(preparation, sender, context, request, { confirmedTaskId }),
    executePrepared,
    executeWithLease,
    /** Failures are not mapped: they reach the caller. */
    run: async (sender: Sender, context: CanvasStorageContext, request: UnknownRecord, execute: Execute) =>
      submitAndComplete(sender, await prepare(sender, context, request), execute),
    complete,
    commit: broker.commitStoredOutcome,
    release: broker.revokeStoredOutcome,
    // Without diagnostics, or when they give no answer, the page gets the fixed unavailable
    // receipt.
    reportPresentation: (sender: Sender, token: unknown, report: unknown) =>
      presentationDiagnostics?.report(sender, token, report) ?? PRESENTATION_UNAVAILABLE,
  })
}
