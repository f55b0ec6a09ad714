/*
 * Leads a media generation through its stages on the canvas: a priced plan, a reserved node, the
 * execution, an accepted task, and at last an installed result or a released node. The plan links
 * these stages, since its digest marks the node as its own and each delivery carries a reservation
 * made from it. `execution` quotes, runs, commits and checks files, while the broker carries
 * requests to the canvas and gives access to the saved draft. Methods that look at this draft
 * first await `ensureOriginalFile`. Several of them can be repeated after an interruption, because
 * they check whether their effect is already there.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { AssistantGenerationDelivery, AssistantRunResult } from '#shared/assistant/generation/types.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import { sealPlan } from '../../records/generation/plan-identity.ts'
import {
  asGenerationActionPlan,
  cleanMainGenerationPlan,
  createMainGenerationPlan,
  generationSuccessReference,
  type PlanTarget,
} from '../../records/generation/plan-record.ts'
import type { CatalogContext } from '../../records/generation/purposes.ts'
import { transcriptOf } from '../../records/generation/outcomes.ts'
import type { GenerationResult, MaterializedGeneration, VoiceConsentRow } from '../../records/generation/types.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { CanvasBroker } from '../canvas-tools/broker.ts'
import { createRecoveryPresentation } from '../canvas-tools/recovery-presentation.ts'
import type { CanvasAppDomain } from '../canvas-tools/types.ts'
import type { HarnessGenerationExecution, WithActor } from './generation-execution.ts'
import type { ReadRunAccount } from './run-account.ts'
import type { VoiceConsentPort } from './run-v2-ports.ts'
import type { EndedPhase } from '../../records/generation/outcomes.ts'
import type { ExecutionOptions, PreparedGeneration } from './types.ts'

// The canvas side of a generation. What the page says is never enough: each step counts only when the saved file shows it.

export interface GenerationDomainNeeds {
  /**
   * One domain serves one run: the saved draft, the environment and the room for files are all
   * looked up by this scope.
   */
  readonly scope: RunScope
  readonly broker: Pick<
    CanvasBroker,
    'request' | 'withActor' | 'ensureOriginalFile' | 'readOriginal' | 'environment' | 'hasRoom'
  >
  readonly canvasDomain: Pick<CanvasAppDomain, 'readContext'>
  readonly execution: HarnessGenerationExecution
  /** What a call asked a price for. */
  readonly readIntent: (
    source: ToolSource,
  ) => Promise<{ readonly intent: { readonly plan: MainGenerationPlan } } | null>
  readonly voice: Pick<VoiceConsentPort, 'read' | 'decide'>
  readonly account: ReadRunAccount
  readonly clock: () => number
}

function fail(reason: string): never {
  throw new Error(reason)
}

export type HarnessGenerationDomain = ReturnType<typeof createHarnessGenerationDomain>

export function createHarnessGenerationDomain(needs: GenerationDomainNeeds) {
  const { scope, broker, canvasDomain, execution, readIntent, voice, account, clock } = needs
  const recovered = createRecoveryPresentation(broker)

  // Read anew at each call and not kept, so that a check after a request sees what the request
  // left behind.
  const savedDraft = (): CanvasDraft => asRecord(broker.readOriginal(scope).draft).v2Canvas as CanvasDraft
  // Undefined once the node has been removed from the canvas.
  const savedNode = ({ nodeId }: MainGenerationPlan) => savedDraft().nodes.find(({ id }) => id === nodeId)
  const savedData = (plan: MainGenerationPlan): UnknownRecord => asRecord(savedNode(plan)?.data)
  const isReserved = (plan: MainGenerationPlan): boolean =>
    outcomeFacade.verifyCanvasV3AssistantGenerationReservedSavedV2({
      draft: savedDraft(),
      actionPlan: asGenerationActionPlan(plan),
    })

  /** Each later delivery repeats the reservation exactly as it was saved. */
  function reservationOf(plan: MainGenerationPlan) {
    const { runPlanDigest, runStartedAt } = savedData(plan)
    // The saved start time is taken over only if the node carries this plan's digest. Saved at
    // 1,000 and delivered again at 5,000, the reservation still says 1,000; on a node with another
    // digest it says 5,000. A clock at 0 gives 1.
    const isOwn = runPlanDigest === plan.planDigest && Number.isSafeInteger(runStartedAt)
    const startedAt = isOwn ? (runStartedAt as number) : Math.max(1, clock())
    return outcomeFacade.canvasV3GenerationReservationFromPlanV2(asGenerationActionPlan(plan), startedAt)
  }

  async function deliver(plan: MainGenerationPlan, phase: object, signal?: AbortSignal): Promise<boolean> {
    const head = { reservation: reservationOf(plan), generationPlanDigest: plan.planDigest }
    const delivery = { ...head, ...phase } as AssistantGenerationDelivery
    // True says only that the broker reported a save. Callers compare the draft themselves before
    // they rely on it.
    return (await broker.request(plan.source, 'generation', delivery, signal)).saved === true
  }

  const isInstalled = ({ expected }: MaterializedGeneration): boolean =>
    outcomeFacade.verifyCanvasV3AssistantGenerationSavedOutcomeV2({ draft: savedDraft(), expected })
  const hasAssets = (result: GenerationResult) => execution.verifyAssets(broker.environment(scope).rootPath, result)

  async function verifyInstalled(plan: MainGenerationPlan, materialized: MaterializedGeneration): Promise<boolean> {
    await broker.ensureOriginalFile(plan.source)
    // The draft is compared first, so the files are read and hashed only when the node already
    // shows the outcome.
    return isInstalled(materialized) && hasAssets(materialized.result)
  }

  /** What the call was prepared with before the user was asked, or the node as it stands now. */
  async function planFor(
    source: ToolSource,
    target: PlanTarget,
    signal: AbortSignal,
  ): Promise<{ readonly plan: MainGenerationPlan; readonly context?: CatalogContext }> {
    // The voice record is asked only when no intent holds a plan.
    const held = (await readIntent(source))?.intent.plan ?? (await voice.read(source))?.plan
    if (held) {
      const plan = cleanMainGenerationPlan(held)
      // A held plan counts only for the same node and the same source digest. Otherwise the call
      // fails, since a plan made for something else must not be carried out here.
      const isSame = plan.nodeId === target.nodeId && plan.source.sourceDigest === source.sourceDigest
      if (!isSame) fail('GENERATION_RUN_INTENT_SOURCE')
      await broker.ensureOriginalFile(source, 'prepare')
      return { plan }
    }
    const { summary, mediaCatalogFacts, readiness } = await canvasDomain.readContext(scope, source, signal)
    if (readiness) fail('MAIN_GENERATION_CANVAS_BUSY')
    // Stands before the check for room and before `savedDraft`, both of which look at the run's
    // file.
    await broker.ensureOriginalFile(source, 'prepare')
    if (!broker.hasRoom(scope)) fail('MAIN_GENERATION_CANVAS_FILE_LIMIT')
    const plan = createMainGenerationPlan({
      source,
      target,
      draft: savedDraft(),
      descriptor: readAssistantNodeCapabilityDescriptorV2(summary) as unknown as CapabilityDescriptor,
      mediaCatalogFacts: mediaCatalogFacts as unknown as MediaCatalogFacts,
      workflowScopeKey: broker.environment(scope).workflowScopeKey,
    })
    // Only a new plan brings its catalogue context along. A held plan returns without one, and
    // `quote` then gets undefined.
    return { plan, context: { summary, mediaCatalogFacts } }
  }

  async function prepare(source: ToolSource, target: PlanTarget, signal: AbortSignal): Promise<PreparedGeneration> {
    const { plan, context } = await planFor(source, target, signal)
    // `execution.quote` receives this as a function, so it decides itself which of its steps run
    // under the broker's actor.
    const withActor: WithActor = (step) => broker.withActor(source, 'prepare', step, { signal })
    const quoted = await execution.quote(plan, signal, withActor, context)
    // Here the result is no plan but a request for consent to use a voice, so callers must tell
    // the two shapes apart.
    if ('voiceConsent' in quoted) return quoted
    if (!quoted.ok) throw Object.assign(new Error('MAIN_GENERATION_QUOTE_UNAVAILABLE'), { reason: quoted.reason })
    const { ok: _ok, quote: cost, ...bindings } = quoted
    // NaN, an infinite cost and a negative one are refused; a cost of 0 passes.
    if (!Number.isFinite(cost.costPoints) || cost.costPoints < 0) fail('MAIN_GENERATION_QUOTE_UNAVAILABLE')
    // The old digest belongs to the plan without price and bindings. It is taken out before the
    // larger body is sealed, as it would no longer fit.
    const { planDigest: _digest, ...body } = plan
    const confirmationSummary = { ...plan.confirmationSummary, cost }
    return cleanMainGenerationPlan(sealPlan({ ...body, ...bindings, confirmationSummary }))
  }

  async function execute(plan: MainGenerationPlan, options: ExecutionOptions): Promise<GenerationResult> {
    const { source } = plan
    const { recoverTaskId, recoverOnly, signal } = options
    await broker.ensureOriginalFile(source)
    if (recoverTaskId !== undefined) {
      // A result that is already saved for this task is returned at once, without the broker's
      // actor or a new execution. If none is found, the call goes on as a recovery.
      const saved = await execution.readSaved(plan, recoverTaskId, broker.environment(scope))
      if (saved.status === 'found' && 'result' in saved) return saved.result as GenerationResult
    }
    // Naming a task is enough to make this a recovery, even where `recoverOnly` is not set.
    const isRecovery = recoverOnly || recoverTaskId !== undefined
    const step = (work: Parameters<HarnessGenerationExecution['execute']>[0]) => execution.execute(work, plan, options)
    return broker.withActor(source, isRecovery ? 'recover' : 'execute', step, { signal, localUntilNetwork: true })
  }

  async function acceptTaskAndVerify(plan: MainGenerationPlan, taskId: string): Promise<boolean> {
    await broker.ensureOriginalFile(plan.source)
    // Asked twice: before the request, so that a repeated call sends nothing, and after it, to see
    // that the task id and the reservation really stand in the saved draft.
    const holds = () => savedData(plan).runAsyncTaskId === taskId && isReserved(plan)
    if (holds()) return true
    const command = { reservation: reservationOf(plan), taskId }
    const { saved } = await broker.request(plan.source, 'generation-accepted', command)
    return saved === true && holds()
  }

  function isFree(plan: MainGenerationPlan): boolean {
    const node = savedNode(plan)
    const { runOwner, runExecutionKey, runAsyncTaskId } = asRecord(node?.data)
    // The node must still be there with the type of the plan's kind, and none of the three run
    // marks may be set. A deleted node has no type and so does not count as free.
    return node?.type === NODE_TYPES[plan.kind] && ![runOwner, runExecutionKey, runAsyncTaskId].some(Boolean)
  }

  async function releaseAndVerify(plan: MainGenerationPlan, phase: EndedPhase): Promise<boolean> {
    // The message is an extra: if it cannot be read, the node is released without one. It is
    // looked up only for a failed run, not for one rejected before submission.
    const message = phase === 'failed' ? await execution.readFailureMessage(plan).catch(() => undefined) : undefined
    // Only wording from the known failure copy reaches the node; for an unknown message none is
    // sent.
    const failureMessage = message && knownGenerationFailureCopy(message)?.message
    await broker.ensureOriginalFile(plan.source)
    const terminal = phase === 'failed' ? 'failed-terminal' : 'rejected-before-submit'
    const isSaved = await deliver(plan, { phase: 'release', terminal, ...(failureMessage && { failureMessage }) })
    // If a message was sent, it must also stand in the saved data. Otherwise the release is
    // reported as not done, even though the node is free.
    return isSaved && isFree(plan) && (!failureMessage || asText(savedData(plan).runMessage) === failureMessage)
  }

  async function installAndVerify(
    plan: MainGenerationPlan,
    materialized: MaterializedGeneration,
    signal?: AbortSignal,
  ): Promise<ExecutionReference | null> {
    const { source } = plan
    const { taskId, result, outcomeDigest, expected } = materialized
    await broker.ensureOriginalFile(source)
    // The files come first, so the node is not changed for a result whose files are missing or
    // differ.
    if (!(await hasAssets(result))) return null
    // If an earlier call already installed this outcome, the delivery is skipped and the work goes
    // on with the commit. The signal can stop only a delivery that has not begun; an outcome that
    // is already installed is committed even after an abort.
    if (!isInstalled(materialized)) {
      if (signal?.aborted) return null
      const install = { phase: 'install', taskId, result: result as AssistantRunResult, outcomeDigest, expected }
      if (!(await deliver(plan, install, signal))) return null
    }
    // Nothing is committed until the saved draft shows the outcome, whatever the delivery
    // reported.
    if (!(await verifyInstalled(plan, materialized))) return null
    // An error here becomes false and does not end the installation, because `finalizeSaved` below
    // is then tried as the second way to settle the task.
    const committed = await broker
      .withActor(source, 'recover', (work) => execution.commit(work, plan, result))
      .catch(() => false)
    const isCommitted = committed || (await execution.finalizeSaved(plan, taskId, broker.environment(scope)))
    // Draft and files are checked once more, since they may have changed while the commit was
    // awaited. The reference is handed out only if both still hold; null tells the caller that the
    // installation is not settled.
    return isCommitted && (await verifyInstalled(plan, materialized))
      ? generationSuccessReference(plan, materialized)
      : null
  }

  return Object.freeze({
    prepare,

    async reserveAndVerify(plan: MainGenerationPlan): Promise<boolean> {
      await broker.ensureOriginalFile(plan.source)
      return (await deliver(plan, { phase: 'reserve' })) && isReserved(plan)
    },
    execute,
    acceptTaskAndVerify,
    releaseAndVerify,

    // Only looks and sends no request, so it can be asked again at any time after a release.
    async verifyReleased(plan: MainGenerationPlan): Promise<boolean> {
      await broker.ensureOriginalFile(plan.source)
      return isFree(plan)
    },

    async pause(plan: MainGenerationPlan): Promise<boolean> {
      await broker.ensureOriginalFile(plan.source)
      const { runStatus, runPlanDigest } = savedData(plan)
      // A node that already shows the error state for this very plan needs no second pause. The
      // digest matters: an error left by another plan does not count.
      if (runStatus === 'error' && runPlanDigest === plan.planDigest) return true
      return (
        (await broker.request(plan.source, 'generation-pause', { reservation: reservationOf(plan) })).saved === true
      )
    },
    installAndVerify,
    verifyInstalled,

    /** For the account that is signed in now: nobody consents for another. */
    async confirmVoiceConsent(
      { plan: { source }, record }: VoiceConsentRow,
      decision: 'approve' | 'reject',
    ): Promise<VoiceConsentRow> {
      return voice.decide(source, record.id, decision, await account(source.scope))
    },

    /** Where the user's attention was before a recovery began. */
    captureRecoveryPresentation: ({ source }: MainGenerationPlan, signal?: AbortSignal) =>
      recovered.capture(source, signal),

    async presentRecovered(
      plan: MainGenerationPlan,
      materialized: MaterializedGeneration,
      revision: number | null,
      recoveryId: string,
      signal?: AbortSignal,
    ): Promise<void> {
      const reference = generationSuccessReference(plan, materialized)
      const transcript = transcriptOf({ plan, materialized })
      // Where there is a transcript, attention goes to the node it names, which need not be the
      // plan's own.
      const targetNodeIds = [transcript?.nodeId ?? plan.nodeId]
      // Plan and result are passed on only when no transcript exists; with one, the presentation
      // gets the reference and the target node alone.
      const generation = transcript ? {} : { generation: { plan, materialized } }
      await recovered.present(plan.source, { revision, recoveryId, reference, targetNodeIds, ...generation }, signal)
    },
  })
}
