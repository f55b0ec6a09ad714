/*
 * Carries a confirmed plan through submission, task acceptance and staging of its files, and can
 * later recover a task's identity or read its failure message. Opening a plan compares its binding
 * with the journal row and gives a runner on a transport for the bound account. The runner's
 * callbacks then report the task, save it and stage the result, and the outcome becomes a node
 * result. A failure on the way is answered from what the journal says about dispatch. The lapse
 * tracker and the stop work are shared by all calls of one instance: a run notes its create, and a
 * recovery asks about it.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { fail } from '#shared/models/protocols/run-v2/core.ts'
import type { GenerationTaskHandle } from '#shared/models/protocols/run-v2/replies.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { quoteFeedback } from '#main/generation/manual/feedback.ts'
import { createResultStaging, stagingCalls } from '#main/generation/delivery/worker/file-store.ts'
import type { GenerationFileJobs } from '#main/generation/delivery/worker/file-jobs.ts'
import { referenceHash } from '#main/generation/records/references/reference-manifest.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import { profileOf, sameJson } from '#main/generation/records/run-v2/request.ts'
import type { UnresolvedOutcome } from '#main/generation/records/run-v2/outcomes.ts'
import { createQuoteLapse } from '#main/generation/runs/prices/quote-lapse.ts'
import type { AssetReaders } from '#main/generation/runs/v2/delivery/result-download.ts'
import { type FileOperation, stageResult } from '#main/generation/runs/v2/delivery/result-staging.ts'
import type { Delivery, SubmissionRunner } from '#main/generation/runs/v2/run/runner.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import type { GenerationRunBindingV2, SubmissionRow } from '../../records/generation/run-v2.ts'
import { cleanBinding } from '../../records/generation/submission/binding.ts'
import { pinnedReferences } from '../../records/generation/submission/references.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '../../store/router/run-storage.ts'
import { createHarnessStopWork } from '../../tasks/stop-work.ts'
import type { GenerationJournalPort } from './run-v2-ports.ts'
import type { GenerationObserver, RunSelection } from './run-v2-selection.ts'
import type { ExecutionOptions, SubmissionHooks } from './types.ts'

// A price that was taken becomes one task and its files. What cannot be proven stays open and is never sent again.

const SECOND_MS = 1_000

export interface RunV2ExecutionNeeds {
  readonly selection: RunSelection
  readonly journal: Pick<GenerationJournalPort, 'read'>
  readonly runtimeStore: CapturingRuntime & {
    readonly runStore: {
      readonly getRun: (input: { readonly scope: AssistantRun['scope'] }) => Promise<AssistantRun | null>
    }
  }
  readonly jobs: GenerationFileJobs
  readonly readers: AssetReaders
  readonly apiOriginOf: (accountDigest: string) => string
  readonly allowLoopback: boolean
  readonly clock: () => number
}

export type RunV2Options = Pick<ExecutionOptions, 'recoverOnly' | 'recoveryId' | 'acceptTask' | 'signal'>

interface OpenPlan {
  readonly plan: MainGenerationPlan
  readonly binding: GenerationRunBindingV2
  readonly runner: SubmissionRunner
  readonly read: () => Promise<SubmissionRow>
  readonly observe: GenerationObserver
}

export type RunV2Execution = ReturnType<typeof createMainGenerationV2Execution>

export function createMainGenerationV2Execution(needs: RunV2ExecutionNeeds) {
  const { selection, journal, runtimeStore, clock } = needs
  const stopWork = createHarnessStopWork()
  const quoteLapse = createQuoteLapse(clock)
  const readRun = async ({ source }: MainGenerationPlan) =>
    (await runtimeStore.runStore.getRun({ scope: source.scope })) ?? fail('JOURNAL_OWNER')

  /** What the user took must be exactly what the journal holds. */
  async function open(plan: MainGenerationPlan): Promise<OpenPlan> {
    const binding = cleanBinding(plan)
    // A function rather than one row, because dispatch, acknowledgement, stop and recovery can
    // change while the run goes on, and later steps need the row as it stands then.
    const read = async () => (await journal.read(plan.source)) ?? fail('JOURNAL_OWNER')
    const { submission } = await read()
    // Request and quote are both compared by content. If either has been replaced in the journal
    // since the user confirmed, opening fails before a transport or runner exists.
    const isOffered = sameJson(submission.prepared, binding.prepared) && sameJson(submission.quote, binding.quote)
    if (!isOffered) fail('JOURNAL_OWNER')
    const observe = selection.observerOf(plan, binding)
    const http = selection.transport(binding.accountDigest, observe)
    return { plan, binding, read, observe, runner: selection.runner(plan.source, http) }
  }

  // The saving port is only looked for once a task arrives. A call without `acceptTask` therefore
  // gets as far as its first task and fails there, instead of being refused at the start.
  const acceptance =
    ({ nodeId, kind }: MainGenerationPlan, acceptTask: ExecutionOptions['acceptTask']) =>
    async ({ taskId }: GenerationTaskHandle): Promise<void> => {
      await (acceptTask ?? fail('TASK_SAVE_PORT'))({ nodeId, kind, taskId })
    }

  /** The bytes that are sent are the bytes that were confirmed, and the service keeps them for the whole run. */
  async function assertReferences(
    { plan, binding }: OpenPlan,
    request: RunRequest,
    signal?: AbortSignal,
  ): Promise<void> {
    const { prepared, accountDigest, referencePreparation } = binding
    const profile = profileOf(prepared)
    async function assertActive(): Promise<void> {
      // The client is dropped; the call is made for the account lookup on its way, so a failing
      // lookup makes this check fail.
      selection.transport(accountDigest)
      const { stopIntent, terminal } = await readRun(plan)
      if (signal?.aborted || stopIntent || terminal) fail('REFERENCE_STOPPED')
    }
    const terms = { accountDigest, appId: prepared.body.appId, signal }
    const { manifest } = await selection.captureReferences(plan, request, profile, terms, assertActive)
    // The references are captured anew and hashed, and the hash must be the id stored when they
    // were prepared. A manifest that differs from the confirmed one thus stops the run before the
    // create is sent. The caller has already checked that a preparation exists.
    if (referenceHash(manifest) !== referencePreparation!.id) fail('REFERENCE_CHANGED')
    const { queueSeconds, pollDeadlineSeconds } = profile.limits
    // The stored references must outlast the longest wait that the profile allows. With 600
    // seconds of queue and 1,200 of polling, they have to last until at least 1,800,000 ms from
    // now.
    const minimumExpiresAt = clock() + SECOND_MS * (queueSeconds + pollDeadlineSeconds)
    pinnedReferences(plan, referencePreparation, { accountDigest, minimumExpiresAt })
  }

  // Binds everything known before the run and returns the function that takes the result and the
  // runner's delivery later.
  function stage({ plan, binding, read }: OpenPlan, request: StagingRequest, options: RunV2Options) {
    const { accountDigest } = binding
    const { nodeTitle, modelTitle } = plan.confirmationSummary
    const { recoverOnly, recoveryId, signal } = options

    async function assertDelivery(): Promise<void> {
      selection.transport(accountDigest)
      // Run and submission are read afresh on each call, so a stop asked for while files are being
      // fetched is seen at the next check.
      const { stopIntent, terminal } = await readRun(plan)
      const { stop, recovery } = (await read()).submission
      // A recovery may deliver in spite of a stop, but only while the journal's active recovery
      // carries this very id. An older recovery, or one that has been closed, is refused like any
      // stopped run.
      const isRecovery = recoverOnly && recoveryId !== undefined && recovery?.active && recovery.id === recoveryId
      const isStopped = stopIntent || terminal || stop
      // A run that ended as `recovery-required` counts as stopped but not as ended, so a matching
      // recovery gets through. Any other terminal status refuses even that recovery.
      const isEnded = terminal && terminal.status !== 'recovery-required'
      if (signal?.aborted || isEnded || (isStopped && !isRecovery)) fail('DELIVERY_OWNER')
    }

    // The staging directory depends on this request, so that one method goes through calls bound
    // to it. The others are picked by name and get their arguments unchanged.
    const fileOperation: FileOperation = (method, args) =>
      method === 'stagingDirectory'
        ? stagingCalls(needs.jobs, request)(method)
        : Reflect.apply(createResultStaging(needs.jobs)[method], undefined, args)
    return (result: Parameters<typeof stageResult>[0]['result'], delivery: Delivery) =>
      stageResult({
        ...delivery,
        binding: {
          kind: plan.kind,
          generationAttemptId: plan.executionIdentity.generationAttemptId,
          accountDigest,
          nodeTitle,
          modelTitle,
        },
        result,
        request,
        fileOperation,
        readers: needs.readers,
        apiOrigin: needs.apiOriginOf(accountDigest),
        allowLoopback: needs.allowLoopback,
        now: clock,
        assertDelivery,
      })
  }

  // The refusals differ in what they claim. `upstreamCalled: false` says that nothing was sent, a
  // `recoverable` task can be taken up again, and an answer with neither leaves open whether the
  // service was reached.
  const answerOf = ({ executionIdentity }: MainGenerationPlan) => {
    const refuse = (fields: object) =>
      withoutAbsent({ ok: false, executionIdentity, ...fields }) as unknown as NodeExecutionResult
    return {
      /** The code of the service tells why, for example that there are too few points. */
      notSubmitted: (code = '') => refuse({ upstreamCalled: false, ...quoteFeedback(code) }),
      // Without a task id only the execution identity is returned, which claims nothing about the
      // submission.
      unconfirmed: (taskId?: string) => refuse(taskId ? { taskId, taskDisposition: 'recoverable' } : {}),
      unresolved({ status, taskId, failureMessage, ...outcome }: UnresolvedOutcome) {
        if (status === 'terminal') {
          // A task that succeeded and still ends up here has no materialized files, so the result
          // is named unavailable. A task that ended in another way gets the terminal disposition
          // without that error.
          const isGone = 'state' in outcome && outcome.state === 'succeeded'
          const unavailable = { errorCode: 'CLIENT_GENERATION_RESULT_UNAVAILABLE', error: failureMessage }
          return refuse({ taskId, taskDisposition: 'terminal', ...(isGone && unavailable) })
        }
        const pending = { errorCode: 'CLIENT_GENERATION_RESULT_PENDING', error: failureMessage }
        const task = taskId ? { taskId, taskDisposition: 'recoverable' } : {}
        // The pending error is added for `result-pending` alone; other open outcomes carry at most
        // the task id.
        return refuse({ ...task, ...(status === 'result-pending' && pending) })
      },
    }
  }

  async function runOpened(
    opened: OpenPlan,
    request: RunRequest & StagingRequest,
    hooks: SubmissionHooks,
    options: RunV2Options,
  ): Promise<NodeExecutionResult> {
    const { plan, binding, runner, read, observe } = opened
    const { recoverOnly = false, recoveryId, acceptTask, signal } = options
    const answers = answerOf(plan)
    observe({ operation: 'submission', phase: 'started', intent: recoverOnly ? 'recover-original' : 'new-generation' })
    const { dispatched, ack, approvedQuoteDigest } = (await read()).submission
    // A submission that was dispatched before is not new, even if the caller did not ask for a
    // recovery. It skips the reference check and the approval and goes straight to the runner.
    const isNew = !recoverOnly && !dispatched
    // Old or acknowledged submissions let go of the canvas at once. A new one does so here only
    // when it has references to check, since that check comes before the submission.
    if (!isNew || ack) hooks.releaseCanvasBeforeNetwork?.()
    if (isNew && binding.referencePreparation) {
      hooks.releaseCanvasBeforeNetwork?.()
      // Whatever goes wrong in the check, a stop included, is answered as not submitted, because
      // the create has not been handed to the runner yet.
      try {
        await assertReferences(opened, request, signal)
      } catch {
        return answers.notSubmitted()
      }
    }
    // A digest already in the journal means that an earlier call got past the approval, so the
    // price is not approved a second time.
    if (isNew && approvedQuoteDigest === null) {
      try {
        await runner.approve(binding.quote.quote.quoteDigest)
        observe({ operation: 'approval', phase: 'succeeded' })
      } catch (failure) {
        // Only this refusal is known here to mean that nothing was submitted. Other failures go up
        // to `run`, which decides by the journal row.
        if (errorCode(failure) === 'GENERATION_RUN_PARENT_NEW_CHARGE_BLOCKED') return answers.notSubmitted()
        throw failure
      }
    }
    // Has to precede the runner, which may send the create: `neverArrived` later asks the same
    // tracker about the same client run id.
    if (isNew) quoteLapse.noteCreate(binding.prepared.body.clientRunId)
    const accept = acceptance(plan, acceptTask)
    const deliver = stage(opened, request, options)
    // Set by `onTask` and read when each event comes, so observations made before there is a task
    // carry undefined.
    let taskId: string | undefined
    const outcome = await runner.run({
      recoverOnly,
      recoveryId,
      signal,
      withFailureDetails: false,
      // The hook receives the send as a function and so decides when it starts; the dispatch is
      // observed right before the send itself.
      withRuntimeSubmit: (send) =>
        hooks.withRuntimeSubmit(() => {
          observe({ operation: 'create', phase: 'dispatched' })
          return send()
        }),
      onObservation: (event) => observe(event, taskId),
      onTask(handle) {
        taskId = handle.taskId
        observe({ operation: 'task-ack', phase: 'succeeded' }, taskId)
        return accept(handle)
      },
      async deliver(...result) {
        const staged = await deliver(...result)
        // Without `output` the staged value is a plain list of assets, whose length is reported.
        // With it there is no such list, and no download is observed.
        if (!('output' in staged)) {
          observe({ operation: 'download', phase: 'succeeded', assetCount: staged.length }, taskId)
        }
        return staged
      },
    })
    if (outcome.status === 'not-submitted') {
      // The row read at the start cannot hold a rejection that came during this run, so it is read
      // again for the code.
      return answers.notSubmitted((await read()).submission.createRejection?.code)
    }
    if (outcome.status !== 'materialized') return answers.unresolved(outcome)
    // Staging gives either a list or an object. A list of two assets becomes `{ assets, output: ''
    // }` with both in it, while an object is passed on as it is.
    const staged = 'output' in outcome.value ? outcome.value : { assets: outcome.value, output: '' }
    const { executionIdentity, confirmationSummary } = plan
    const model = confirmationSummary.modelTitle
    return { ok: true, taskId: outcome.taskId, ...staged, model, completedAt: clock(), executionIdentity }
  }

  /** A create may still arrive until its price has lapsed. Then the service's word is final that there is no such run. */
  async function neverArrived({ binding }: OpenPlan, signal?: AbortSignal): Promise<boolean> {
    const { clientRunId } = binding.prepared.body
    const { expiresAt } = binding.quote.quote
    const { quoteSeconds } = profileOf(binding.prepared).retention
    // Until the lapse the answer is no, without asking the service, since a missing run could
    // still turn up.
    if (!quoteLapse.hasLapsed({ clientRunId, expiresAt, quoteSeconds })) return false
    const lookup = selection.transport(binding.accountDigest).lookup(binding.prepared, signal)
    // A lookup that fails proves nothing. It becomes undefined, which leads to false and leaves
    // the submission open.
    const answer = await lookup.catch(() => undefined)
    // The refusal must name a client run id, carry the not-found code and say `not_created`. A
    // not-found answer with a null id is not tied to a run and does not count.
    const isNamed = answer?.ok === false && answer.clientRunId !== null
    return isNamed && answer.code === 'GENERATION_RUN_NOT_FOUND' && answer.requestState === 'not_created'
  }

  /** Goes on after the asker has gone: a stop that was asked for reaches the service. */
  function followStop({ plan, runner }: OpenPlan): void {
    const { source, executionIdentity } = plan
    const acquire = () => captureAssistantRunStorageV1(runtimeStore, source.scope)
    // Not awaited, so the caller gets its answer while the stop goes on. The work is filed under
    // the generation attempt id, and `acquire` lets it capture the storage of the run's scope for
    // itself.
    void stopWork.ensure(executionIdentity.generationAttemptId, acquire, () => runner.stop())
  }

  return Object.freeze({
    async run(
      plan: MainGenerationPlan,
      request: RunRequest & StagingRequest,
      hooks: SubmissionHooks,
      options: RunV2Options,
    ): Promise<NodeExecutionResult> {
      let opened: OpenPlan | undefined
      try {
        opened = await open(plan)
        return await runOpened(opened, request, hooks, options)
      } catch {
        // A journal that cannot be read is treated like a missing row. Dispatch cannot be ruled
        // out then, so the answer is `unconfirmed`.
        const { submission } = (await journal.read(plan.source).catch(() => null)) ?? {}
        const { notSubmitted, unconfirmed } = answerOf(plan)
        // Nothing is sent before the dispatch is written, as when the price lapsed on the way.
        const isUnsent = opened && !options.recoverOnly && submission?.dispatched === false
        return isUnsent ? notSubmitted() : unconfirmed(submission?.ack?.taskId)
      } finally {
        // Reached after success and failure alike. A plan that never opened has no runner through
        // which a stop could be sent.
        if (opened && options.signal?.aborted) followStop(opened)
      }
    },

    async recoverIdentity(plan: MainGenerationPlan, acceptTask: ExecutionOptions['acceptTask'], signal?: AbortSignal) {
      const opened = await open(plan)
      const { runner } = opened
      // A stop the user asked for is sent before the search, so the identity is looked up after
      // the service has been told.
      if ((await readRun(plan)).stopIntent) await runner.stop(signal)
      const found = await runner.recoverIdentity(acceptance(plan, acceptTask), signal)
      const isOpen = !found.handle && !found.closedWithoutTask
      // Only a finding with neither a handle nor a closed state is checked further. Proof that the
      // create never arrived closes it without a task; otherwise the finding is returned unchanged
      // and stays open.
      return isOpen && (await neverArrived(opened, signal)) ? ({ closedWithoutTask: true } as const) : found
    },

    async readFailureMessage(plan: MainGenerationPlan): Promise<string | undefined> {
      // A stopped run has no failure to explain, so its plan is not even opened.
      if ((await readRun(plan)).stopIntent) return undefined
      return (await open(plan)).runner.readFailureMessage()
    },
  })
}
