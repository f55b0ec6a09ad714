/*
 * Prices a generation plan, sends it to the service, takes up a task that was sent before, and
 * reads or commits the saved outcome. The kind of plan decides the path: an image run, a media run
 * or a plain node execution. A new submission is checked in execute and again in the admission
 * hook, under the run's lease, because storage is prepared in between. The plan holds the agreed
 * model binding, digest and identity, while settings, run and account are asked again at each
 * check. A recovery starts from a task id and not from a new create.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { type ModelBinding, resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { GenerationExecution as DeliveryPorts } from '#main/generation/delivery/register.ts'
import type { ExecutionHooks } from '#main/generation/delivery/runs/run-request.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { assertQualifiedGenerationSelection } from '../../records/generation/images/choices.ts'
import { isImageRunPlan } from '../../records/generation/images/run-binding.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import { isMediaRunPlan } from '../../records/generation/plan-identity.ts'
import { resultPolicyOf } from '../../records/generation/plan-record.ts'
import type { CatalogContext } from '../../records/generation/purposes.ts'
import type { GenerationResult } from '../../records/generation/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunLease } from '../../store/types.ts'
import type { ActorWork, CanvasEnvironment } from '../canvas-tools/broker.ts'
import { verifyAssistantGenerationAssetsV2 } from './asset-verification.ts'
import type { ImageCatalogOwner } from './images/catalog-owner.ts'
import type { ImageExecution } from './images/image-execution.ts'
import type { ImageSelection } from './images/image-selection.ts'
import type { ReadRunAccount } from './run-account.ts'
import type { RunV2Execution } from './run-v2-execution.ts'
import type { RunSelection } from './run-v2-selection.ts'
import type { ExecutionOptions, GenerationQuote, ReferenceAuthority } from './types.ts'

// The cloud side of a generation. Whatever can cost points first asks whether the run, its account and its model are
// still those that the user allowed.

type Storage = Pick<
  CanvasStorageRuntime,
  'resolveAssistantGenerationExecutionContextV2' | 'withPreparedExecutionRoot' | 'withGrantedExecutionRoot'
>

/**
 * readSettings and account are functions because one generation asks them several times. A value
 * taken once at the start would hide a switch of model or account made in the meantime.
 */
export interface GenerationExecutionNeeds {
  readonly runtimeStore: {
    readonly runStore: { readonly getRun: (input: { readonly scope: RunScope }) => Promise<AssistantRun | null> }
    readonly withProviderLocalToolExecutionLease: RunLease
  }
  readonly storage: Storage
  readonly delivery: Pick<DeliveryPorts, 'results' | 'owner' | 'runNode' | 'quoteNode'>
  readonly readSettings: () => Pick<DesktopSettings, 'model' | 'cloud'>
  readonly account: ReadRunAccount
  readonly selection: Pick<RunSelection, 'quote'>
  readonly run: RunV2Execution
  readonly images: {
    readonly catalog: Pick<ImageCatalogOwner, 'qualify'>
    readonly selection: Pick<ImageSelection, 'quoteFromSnapshot'>
    readonly run: ImageExecution
  }
}

/** Takes the page of the canvas for one short local step; uploads and prices hold nobody up. */
export type WithActor = <Result>(step: (work: ActorWork) => Promise<Result>) => Promise<Result>

/**
 * fail('STOPPED') throws MAIN_GENERATION_STOPPED. The return type never lets it stand as the right
 * side of ?? or ?: and narrows the values checked before it, such as a run that may be null.
 */
function fail(reason: string): never {
  throw new Error(`MAIN_GENERATION_${reason}`)
}
/**
 * Compares content and not object identity, since a model binding is resolved anew for each check.
 * Null and undefined count as equal.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/**
 * These plans have a runner whose recoverIdentity can find their task again. Other plans go
 * through delivery.runNode, and their recovery has nothing but the task id given to execute.
 */
const hasRunOfItsOwn = (plan: MainGenerationPlan): boolean => isImageRunPlan(plan) || isMediaRunPlan(plan)

/** A result that no commit has to confirm. */
const isPlain = (plan: MainGenerationPlan): boolean => plan.kind !== 'image' && resultPolicyOf(plan) === undefined

export type HarnessGenerationExecution = ReturnType<typeof createHarnessGenerationExecution>

export function createHarnessGenerationExecution(needs: GenerationExecutionNeeds) {
  const { runtimeStore, storage, delivery, readSettings, account, selection, run: runV2, images } = needs
  const { results, owner } = delivery

  // Resolves from the settings of this moment, so two calls for one plan can differ. quote and
  // assertModel rely on that to notice a change.
  const modelOf = ({ kind, request }: MainGenerationPlan): ModelBinding =>
    resolveHarnessModelBinding(readSettings(), kind, request.node.generationSettings?.modelItemId ?? '')

  // A run that cannot be found counts as stopped, just like one that has ended or has been asked
  // to stop.
  async function assertActive({ source }: MainGenerationPlan): Promise<void> {
    const run = await runtimeStore.runStore.getRun({ scope: source.scope })
    if (!run || run.terminal || run.stopIntent) fail('STOPPED')
  }
  const assertModel = (plan: MainGenerationPlan) =>
    same(modelOf(plan), plan.modelBinding) ? undefined : fail('MODEL_CHANGED')

  // The result is spread last into each request, so its fields win over fields of the same name in
  // the plan.
  const grantOf = ({ event }: ActorWork, { source }: MainGenerationPlan) =>
    storage.resolveAssistantGenerationExecutionContextV2(event, threadScopeOf(source.scope))

  // Lets the pricing of a media run reach the reference files without holding the canvas
  // throughout. Each use enters withActor anew and repeats the checks on the canvas and the run,
  // because either may have changed since the last use.
  function referenceAuthority(plan: MainGenerationPlan, withActor: WithActor): ReferenceAuthority {
    const reach = (referenceAssets: NodeExecutionRequest['referenceAssets']) =>
      withActor(async (work) => {
        await work.assertCurrent()
        await assertActive(plan)
        const request = { ...plan.request, referenceAssets, ...grantOf(work, plan) }
        // The wrapper object tells the outcomes apart: an answer with the key owned came from the
        // callback, and any other answer is a storage refusal.
        const answer = await storage.withGrantedExecutionRoot(work.event, request, (owned) => ({ owned }))
        return 'owned' in answer ? answer.owned : fail('REFERENCE_STORAGE_REJECTED')
      })
    return {
      capture: async () => (await reach(plan.request.referenceAssets)) as unknown as NodeExecutionRequest,
      // An empty list tests the grant and the run without asking for the files again. The account
      // is asked after the canvas step has ended, so that wait does not hold the canvas.
      async assertActive() {
        await reach([])
        await account(plan.source.scope)
      },
    }
  }

  // Both callers test hasRunOfItsOwn first. Without that test a plain node plan would fall through
  // to runV2.
  const runnerOf = (plan: MainGenerationPlan) => (isImageRunPlan(plan) ? images.run : runV2)

  /** As a node of the user's is priced and run: the way of the first tasks, which had no run protocol. */
  async function quoteNode(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    withActor: WithActor,
  ): Promise<GenerationQuote> {
    const answer = await withActor((work) => {
      const { request, executionIdentity } = plan
      const owned = { ...request, executionIdentity, ...grantOf(work, plan) }
      return storage.withGrantedExecutionRoot(work.event, owned, delivery.quoteNode)
    })
    if (!answer.ok) return { ok: false, error: answer.errorCode ?? '', reason: answer.error }
    // An answer that names no model is taken to be for the bound one, so the next line fails just
    // when a different model was priced.
    const { quoteKind, costPoints, modelId = modelBinding.modelId } = answer.quote
    if (modelId !== modelBinding.modelId) fail('MODEL_CHANGED')
    // Nothing holds the service to an estimate.
    if (quoteKind !== 'exact') return { ok: false, error: 'MAIN_GENERATION_QUOTE_UNAVAILABLE' }
    return { ok: true, quote: { quoteKind, costPoints }, modelBinding }
  }

  /** The model must be one that the service runs, and the page offers, at this moment. */
  async function quoteImage(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    signal: AbortSignal,
    context: CatalogContext | undefined,
  ): Promise<GenerationQuote> {
    // The missing context is noticed before the catalog is asked. The code thrown is
    // MAIN_GENERATION_CANVAS_BUSY, which the offers turn into a request to try again later.
    const imageChoices = await images.catalog.qualify(plan.source, context ?? fail('CANVAS_BUSY'), signal)
    assertQualifiedGenerationSelection(imageChoices, plan, modelBinding)
    const answer = await images.selection.quoteFromSnapshot(plan, modelBinding, imageChoices.snapshot, signal)
    return { ...answer, imageChoices }
  }

  // Takes the account digest and the model binding first, prices by the plan's kind, then compares
  // both again. If the user switches accounts while the price is on its way, the answer is dropped
  // with MAIN_GENERATION_ACCOUNT_CHANGED, as it belongs to the former account.
  async function quote(
    plan: MainGenerationPlan,
    signal: AbortSignal,
    withActor: WithActor,
    context?: CatalogContext,
  ): Promise<GenerationQuote> {
    const { scope } = plan.source
    const accountDigest = await account(scope)
    await assertActive(plan)
    const modelBinding = modelOf(plan)
    const authority = plan.request.referenceAssets.length > 0 ? referenceAuthority(plan, withActor) : undefined
    const answer = isImageRunPlan(plan)
      ? await quoteImage(plan, modelBinding, signal, context)
      : isMediaRunPlan(plan)
        ? await selection.quote(plan, modelBinding, signal, authority)
        : await quoteNode(plan, modelBinding, withActor)
    if (!same(modelOf(plan), modelBinding)) fail('MODEL_CHANGED')
    if ((await account(scope)) !== accountDigest) fail('ACCOUNT_CHANGED')
    return answer
  }

  // Builds one of two shapes. A new request keeps its references and settings. A recovery of task
  // t1 gets recoverOnly true, no references, recoverTaskId t1 in the node's settings and
  // expectedTaskId t1 in the identity. An undefined task id adds neither field.
  function requestOf(plan: MainGenerationPlan, isRecovery: boolean, taskId: string | undefined): NodeExecutionRequest {
    const { request, executionIdentity } = plan
    const { node } = request
    const identity = { ...executionIdentity, ...(taskId && { expectedTaskId: taskId }) }
    if (!isRecovery) return { ...request, executionIdentity: identity } as NodeExecutionRequest
    const generationSettings = { ...node.generationSettings, ...(taskId && { recoverTaskId: taskId }) }
    // A recovery sends no references, so it must not depend on their files.
    const recovery = { recoverOnly: true, referenceAssets: [], node: { ...node, generationSettings } } as const
    return { ...request, ...recovery, executionIdentity: identity } as NodeExecutionRequest
  }

  /** The create leaves only while the run lives, and the canvas is handed back once it has left. */
  function createAdmission(plan: MainGenerationPlan, { releaseCanvas }: ActorWork) {
    const sent = defer()
    const state = { isBlocked: false }
    // Repeats the checks inside the lease, starts the post there, and gives the lease back once
    // the request is on its way. Holding it until the reply came would keep the lease for the
    // whole wait on the network.
    const admit: NonNullable<ExecutionHooks['withRuntimeSubmit']> = async (post) => {
      const { scope } = plan.source
      const leased = await runtimeStore.withProviderLocalToolExecutionLease({ scope }, async () => {
        try {
          await assertActive(plan)
          await account(scope)
          assertModel(plan)
        } catch (failure) {
          // Noted before the error goes on, so that submit can still tell that this create was
          // held back, whatever form the failure has when it arrives there.
          state.isBlocked = true
          throw failure
        }
        const reply = post()
        // Waits for the start of the post or the end of the reply, whichever comes first. Both
        // handlers swallow the outcome, so a post that fails before noteSent ends this wait, and
        // its error reaches the caller through reply.
        await Promise.race([
          sent.promise,
          reply.then(
            () => {},
            () => {},
          ),
        ])
        // The promise is wrapped in an object on purpose. Returned bare from an async function, it
        // would be awaited, and the lease would last until the service answered.
        return { reply }
      })
      releaseCanvas?.()
      // A result without reply means that the lease did not run the callback to its end, so
      // nothing was posted here and the create counts as blocked.
      if ('reply' in leased) return leased.reply
      state.isBlocked = true
      return fail('STOPPED')
    }
    return { state, admit, noteSent: sent.resolve }
  }

  // Prepares storage, runs the executor through the owner, and sorts the answer. The admission
  // hook goes in as withRuntimeSubmit and comes back to the inner execute among its hooks, where
  // the actual post is put inside it.
  async function submit(
    work: ActorWork,
    plan: MainGenerationPlan,
    isRecovery: boolean,
    taskId: string | undefined,
    options: ExecutionOptions,
  ): Promise<NodeExecutionResult> {
    const { signal, recoveryId, acceptTask, onRuntimeTask } = options
    const { state, admit, noteSent } = createAdmission(plan, work)
    const { event, releaseCanvas: releaseCanvasBeforeNetwork } = work
    const request = { ...requestOf(plan, isRecovery, taskId), ...grantOf(work, plan) }
    let hasBegun = false
    // A notice without a task id is dropped, because there is nothing yet that a recovery could
    // name.
    const noteTask: ExecutionHooks['onRuntimeTask'] = ({ nodeId, kind, taskId: named }) => {
      if (named) onRuntimeTask?.({ nodeId, kind, taskId: named })
    }

    async function execute(owned: RunRequest & StagingRequest, hooks: ExecutionHooks): Promise<NodeExecutionResult> {
      // A recovery is not turned away here when the run has stopped, since its task may already
      // exist. hasBegun is set after this check, so a new submission that fails it counts as not
      // begun.
      if (!isRecovery) await assertActive(plan)
      hasBegun = true
      const withRuntimeSubmit = <Reply>(post: () => Promise<Reply>) =>
        hooks.withRuntimeSubmit!(() => {
          // Called just before the post, this ends the wait in the admission hook and with it the
          // lease.
          noteSent()
          return post()
        })
      if (!hasRunOfItsOwn(plan)) return delivery.runNode(owned as never, { ...hooks, withRuntimeSubmit })
      const runHooks = { releaseCanvasBeforeNetwork, withRuntimeSubmit, signal }
      return runnerOf(plan).run(plan, owned, runHooks, { recoverOnly: isRecovery, recoveryId, acceptTask, signal })
    }
    // The task id is handed out just when the stored run plan digest equals this plan's. A record
    // of another plan yields undefined.
    const assertOriginalRecovery = (_request: unknown, data: { readonly runPlanDigest?: unknown }) =>
      data.runPlanDigest === plan.planDigest ? taskId : undefined

    const answer = await storage.withPreparedExecutionRoot(
      event,
      request as never,
      (owned, context) => results.prepareGenerationRun(event.sender, context, owned, taskId),
      (owned, generationStorageContext, prepared) =>
        results.executePrepared(event.sender, prepared, () =>
          owner.runWithExecutor(
            { ...owned, generationStorageContext },
            { signal, onRuntimeTask: noteTask, withRuntimeSubmit: admit },
            execute as never,
            isRecovery ? { assertOriginalRecovery } : undefined,
          ),
        ),
    )
    // Just a new submission that failed can be declared unsent, and it needs proof: the admission
    // blocked it, the executor did not begin, or the answer itself says so. A recovery is left out
    // because its task was sent earlier. Without proof the answer stays as it came.
    const wasNeverSent = !isRecovery && !answer.ok && (state.isBlocked || !hasBegun || answer.upstreamCalled === false)
    return wasNeverSent
      ? ({ ...answer, upstreamCalled: false, executionIdentity: plan.executionIdentity } as NodeExecutionResult)
      : (answer as NodeExecutionResult)
  }

  // Chooses between a new submission and a recovery. Either recoverOnly or a recoverTaskId makes
  // it a recovery, so a caller that knows a task id cannot start a second create by leaving out
  // the flag.
  async function execute(
    work: ActorWork,
    plan: MainGenerationPlan,
    options: ExecutionOptions,
  ): Promise<GenerationResult> {
    const { recoverOnly = false, recoverTaskId, acceptTask, signal } = options
    const { source, executionIdentity } = plan
    const refuse = (fields = {}) => ({ ok: false, ...fields, executionIdentity }) as GenerationResult
    if (!recoverOnly && recoverTaskId === undefined) {
      try {
        await account(source.scope)
        assertModel(plan)
        await work.assertCurrent()
        await assertActive(plan)
      } catch (failure) {
        // The record of a run closes it in a recovery. A node execution has none: nothing else would free its node.
        if (hasRunOfItsOwn(plan)) throw failure
        return refuse({ upstreamCalled: false })
      }
      return (await submit(work, plan, false, undefined, options)) as GenerationResult
    }
    await account(source.scope)
    let taskId = recoverTaskId
    if (hasRunOfItsOwn(plan)) {
      // Three outcomes follow. A record closed without a task gives upstreamCalled false. A handle
      // supplies the task id and must agree with the one passed in. With neither, the id becomes
      // undefined, even if the caller had named one.
      const { closedWithoutTask, handle } = await runnerOf(plan).recoverIdentity(plan, acceptTask, signal)
      if (closedWithoutTask) return refuse({ upstreamCalled: false })
      if (handle && taskId !== undefined && handle.taskId !== taskId) fail('TASK_CHANGED')
      taskId = handle?.taskId
    }
    // Without a task id the refusal leaves out upstreamCalled, so it does not claim that nothing
    // was sent.
    return taskId === undefined ? refuse() : ((await submit(work, plan, true, taskId, options)) as GenerationResult)
  }

  // Reading and finalizing build their key here, so both address the same saved outcome. The
  // identity is spread last and wins over equal names.
  const savedRequest = (
    { nodeId, executionIdentity }: MainGenerationPlan,
    taskId: string,
    { storageKind: kind, rootPath, canvasId, workflowFileName }: CanvasEnvironment,
  ) => ({ kind, rootPath, canvasId, workflowFileName, nodeId, taskId, ...executionIdentity })

  return Object.freeze({
    quote,
    execute,
    verifyAssets: verifyAssistantGenerationAssetsV2,
    readFailureMessage: async (plan: MainGenerationPlan) =>
      isMediaRunPlan(plan) ? runV2.readFailureMessage(plan) : undefined,

    async readSaved(plan: MainGenerationPlan, taskId: string, environment: CanvasEnvironment) {
      return results.readHarnessSealedOutcome(savedRequest(plan, taskId, environment))
    },

    // already-clean counts as success, so the call can be repeated after an interruption.
    async finalizeSaved(plan: MainGenerationPlan, taskId: string, environment: CanvasEnvironment): Promise<boolean> {
      if (isPlain(plan)) return true
      const { status } = await results.finalizeHarnessSavedOutcome(savedRequest(plan, taskId, environment))
      return status === 'finalized' || status === 'already-clean'
    },

    // A failed result, or one without a token, is not committed and gives false. duplicate means
    // success too, so a second commit of the same token does no harm to the outcome reported.
    async commit({ event }: ActorWork, plan: MainGenerationPlan, result: GenerationResult): Promise<boolean> {
      if (isPlain(plan)) return true
      const token = result.ok ? result.generationCommitToken : undefined
      if (!token) return false
      const { status } = (await results.commit(event.sender, token)) as { readonly status?: string }
      return status === 'disk-committed' || status === 'duplicate'
    },
  })
}
