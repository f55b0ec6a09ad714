/*
 * Builds the model port of one run: it checks the options, wires together the parts that prepare,
 * advance, follow and recover a turn, and returns a frozen object over them. A request is prepared
 * and then advanced, while a recovery has its own part that is handed the same advance and follow.
 * They all work from one context, with one port state and one service. Apart from stop readbacks,
 * concurrent calls for one turn share a single promise, and a failure that proves nothing was sent
 * becomes an answer instead of a rejection.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type {
  HarnessModelPort,
  HarnessModelResponse,
  ModelRecovery,
  ModelRequest,
  NotStartedReason,
} from '../../records/model/port.ts'
import { BILLING_CODE, refusalResponse } from '../../records/policy/billing-refusal.ts'
import { harnessUsesAcknowledgedObservationRecovery } from '../../records/registry/revisions.ts'
import { createFollowTurn, type FollowTurn } from './follow.ts'
import { createMediaWatch } from './media-watch.ts'
import { createModelService, isServiceRefusal } from './model-service.ts'
import type { ModelTurnPortOptions, PortContext } from './port-context.ts'
import { createPortControls } from './port-controls.ts'
import { createModelPortState, failPort } from './port-state.ts'
import { createPortTask } from './port-task.ts'
import { createModelPortReadback } from './readback.ts'
import { createRecoverTurn } from './recovery.ts'
import { createModelTurnApprovalOwner } from './turn-approval-owner.ts'
import { createAdvanceTurn } from './turn-dispatch.ts'
import { createPrepareTurn } from './turn-preparation.ts'

// The one way by which a run gets turns from its model. Each step that could cost anything is claimed in the run's
// journal before it is asked for, and asked for once.

/** The conversation is too long, and nothing of it was sent. */
const TOO_LONG = ['HARNESS_INITIAL_MESSAGES_LIMIT', 'HARNESS_CONTINUATION_INPUT_LIMIT'] as const

/**
 * Rejects incomplete options before any part is built on them, and returns the context that those
 * parts share. The registry is copied and frozen, so later changes to the caller's registry object
 * do not replace its fields here.
 */
function checkOptions(options: ModelTurnPortOptions): PortContext {
  const { http, registry, capability, mediaInput } = options
  const { readAuthorization, buildInitialMessages, verifyToolOutcome, clock } = options
  const functions = [readAuthorization, buildInitialMessages, verifyToolOutcome, clock, registry?.validate, http?.json]
  const codec = modelCodec(capability)
  const { limits, toolRequests } = codec.capability
  const { revision, declarations } = registry ?? {}
  // Order matters: http is read without a guard further down, because the check that its functions
  // exist has already ended the chain when http is missing. A model without tool requests passes
  // with an empty declaration list and no other.
  const isComplete =
    [...functions, http?.events].every((need) => typeof need === 'function') &&
    typeof http.accountDigest === 'string' &&
    typeof revision === 'string' &&
    Array.isArray(declarations) &&
    declarations.length <= (toolRequests ? limits.toolsPerTurn : 0)
  if (!isComplete) failPort('OPTIONS')
  // Without media input this stays undefined. With it, a capability that cannot be cleaned against
  // the codec ends as MEDIA_OPTIONS, not as the cleaner's own error.
  const processInput =
    mediaInput &&
    (orNull(() => cleanModelTurnMediaCapability(mediaInput.processInput, codec.capability)) ??
      failPort('MEDIA_OPTIONS'))
  if (mediaInput && typeof mediaInput.prepare !== 'function') failPort('MEDIA_OPTIONS')
  return {
    options: { ...options, registry: Object.freeze({ ...registry, declarations: freeze(declarations) }) },
    state: createModelPortState(options),
    service: createModelService(http, codec, options.appId),
    codec,
    processInput,
    notify: (notice) => options.notify?.(notice),
  }
}

/** Joins callers of the same work while it lasts. */
function createSharedWork<Result>() {
  // Holds running work and no results: a key leaves the map when its promise settles, whether it
  // succeeded or failed, so the next call with that key starts the work again.
  const pending = new Map<string, Promise<Result>>()
  return (key: string, work: () => Promise<Result>): Promise<Result> => {
    const known = pending.get(key)
    if (known) return known
    const shared = work().finally(() => pending.delete(key))
    // A finally callback runs in a later microtask even when the work has already settled, so the
    // entry is stored before its deletion can happen.
    pending.set(key, shared)
    return shared
  }
}

export function createHarnessModelTurnPort(given: ModelTurnPortOptions): HarnessModelPort {
  const context = checkOptions(given)
  const { options, state, service, codec, notify } = context
  const { registry, http } = options
  const taskId = state.scope.runId
  const media = createMediaWatch(context)
  const task = createPortTask(context)
  const readback = createModelPortReadback({ state, service, codec, registry })
  const followTurn = createFollowTurn({
    state,
    service,
    codec,
    readback,
    registryRevision: registry.revision,
    notify: media.notice,
  })

  // Follows a turn under the media watch. The function is passed to both the advancing and the
  // recovering part, so a failure while following is translated the same way on either path.
  const follow: FollowTurn = (localTurnId, signal, mode) =>
    media.during(localTurnId, signal, async () => {
      try {
        return await followTurn(localTurnId, signal, mode)
      } catch (failure) {
        // An aborted signal, or a registry revision without this kind of recovery, leaves the
        // failure as it was.
        if (!harnessUsesAcknowledgedObservationRecovery(registry.revision) || signal.aborted) throw failure
        await state.active(signal)
        // The session is read again here because the acknowledgement may have been saved while the
        // turn was followed. Without one there is no accepted turn whose observation could be
        // unconfirmed, so the first failure stands.
        if (!(await state.session()).turns[localTurnId]?.ack) throw failure
        return failPort('OBSERVATION_UNCONFIRMED', failure)
      }
    })

  const approvals = createModelTurnApprovalOwner(state, http as Required<typeof http>, () =>
    notify({ type: 'model-confirmation' }),
  )
  const prepare = createPrepareTurn(context, task, readback)
  const advance = createAdvanceTurn(context, readback, approvals, follow)
  const recover = createRecoverTurn({ context, task, readback, advance, follow })
  const controls = createPortControls(context, task)
  const shareTurn = createSharedWork<HarnessModelResponse>()
  const shareCancel = createSharedWork<Awaited<ReturnType<HarnessModelPort['cancel']>>>()
  const shareClose = createSharedWork<Awaited<ReturnType<HarnessModelPort['close']>>>()

  /** The service refused the run's task, or does not know it, and is kept from making it after all. */
  async function wasNeverCreated(failure: unknown, signal: AbortSignal): Promise<boolean> {
    const { dispatched, ack } = await state.session()
    // All four conditions are needed before the fence is tried: the task was dispatched, nothing
    // acknowledged it, the caller has not aborted, and the failure is a refusal by the service.
    if (!dispatched || ack || signal.aborted || !isServiceRefusal(failure)) return false
    // A fence that fails counts as no proof. The answer is then false, and the caller sees the
    // original failure.
    const fence = await controls.fenceCreation().catch(() => null)
    // A fence that names a task means that one exists after all; an explicit null taskId is the
    // one result that proves the opposite.
    return fence !== null && 'taskId' in fence && fence.taskId === null
  }

  /** A failure that proves that the turn was never sent, as the kernel's answer; null for every other. */
  async function neverSent(
    failure: unknown,
    { turnId, signal }: Pick<ModelRequest, 'turnId' | 'signal'>,
  ): Promise<HarnessModelResponse | null> {
    const code = errorCode(failure)
    const notStartedFor = (reason: NotStartedReason) => Object.freeze({ status: 'not-started', taskId, turnId, reason })
    // These two codes are proof by themselves, so they are answered before the session is read.
    if (isOneOf(code, TOO_LONG)) return notStartedFor('context-limit')
    // From here on a code alone is not enough: the saved session must bear it out. A
    // protected-limit code, for instance, counts when the context preparation saved for this very
    // turn gives that reason.
    const { funding, contextPreparations, billingPolicyRejection } = await state.session()
    const isUnderReview = codec.isTaskV5 && funding?.continuation === 'review_required'
    if (code === 'HARNESS_MODEL_PORT_TASK_CLOSED' && isUnderReview) return notStartedFor('funding-review-required')
    const isOverLimit = contextPreparations?.[turnId]?.reason === 'protected-limit'
    if (code === 'HARNESS_CONTEXT_PROTECTED_LIMIT' && isOverLimit) return notStartedFor('context-limit')
    const isRefused = code === BILLING_CODE && billingPolicyRejection
    if (isRefused) return refusalResponse(billingPolicyRejection, taskId, turnId)
    // Comes last because it may fence the creation of the task, which the checks above do without.
    return (await wasNeverCreated(failure, signal)) ? notStartedFor('unavailable') : null
  }

  // Turns a rejection into an answer where neverSent finds proof, and otherwise throws the same
  // failure object again, so its code reaches the caller unchanged.
  const orNeverSent = (input: ModelRequest | ModelRecovery, work: Promise<HarnessModelResponse>) =>
    work.catch(async (failure: unknown) => {
      const answer = await neverSent(failure, input)
      if (!answer) throw failure
      return answer
    })

  // Preparation has to finish first: advance is given the saved record, and the session too when
  // the funding was read during this call.
  async function dispatch(input: ModelRequest): Promise<HarnessModelResponse> {
    const { record, funded } = await prepare(input)
    return advance(input, record, funded)
  }

  return Object.freeze<HarnessModelPort>({
    async request(input) {
      state.assertInput(input)
      // The turn id is the key, and recover uses the same map. A recovery that arrives while the
      // request for that turn is still running gets the request's promise and starts nothing
      // itself.
      return shareTurn(input.turnId, () => orNeverSent(input, dispatch(input)))
    },
    async recover(input) {
      state.assertInput(input)
      // A stop readback neither joins running work nor has its failure translated, so it can run
      // beside a request for the same turn.
      if (input.purpose === 'stop-readback') return recover(input)
      return shareTurn(input.turnId, () => orNeverSent(input, recover(input) as Promise<HarnessModelResponse>))
    },
    confirmTurn: approvals.decide,
    async cancel(input) {
      state.assertInput(input)
      // Cancelling concerns the whole run and not one turn, so one constant key makes all
      // concurrent callers share it.
      return shareCancel('', controls.cancel)
    },
    async close(input) {
      // Input is optional here. When given it carries no turn id, so an empty one is filled in for
      // the shared check.
      if (input) state.assertInput({ ...input, turnId: '' })
      return shareClose('', controls.close)
    },
  })
}
