/*
 * Obtains the acknowledged model task under which a run's turns are sent. It authorizes a
 * creation, claims it in the session, sends it and records the answer, writing each stage before
 * the next begins. A later call therefore continues from what the session holds: an ack is
 * returned after verification, and a dispatch without an ack is only looked up by its client task
 * id. A recovery goes no further than that lookup.
 */
import type { TaskAck } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asText } from '#shared/kit/values.ts'
import type { JsonAnswer } from '#main/account/cloud/model-http/model-turn-http.ts'
import { harnessClientTaskId } from '../../records/model/call-identity.ts'
import type { HarnessModelSession } from '../../records/model/types.ts'
import { BILLING_CODE, matchBillingRefusal } from '../../records/policy/billing-refusal.ts'
import { revisionOf } from '../../records/policy/budget-offer.ts'
import { assertOfService, isServiceRefusal, refuseAnswer } from './model-service.ts'
import type { PortContext } from './port-context.ts'
import { failPort } from './port-state.ts'

/** The one model task of a run. */
export interface PortTask {
  /** A run whose account, model or tools have changed never uses its task again. */
  readonly verify: (session: HarnessModelSession) => void
  /** The session with its task acknowledged. A recovery never creates one. */
  readonly obtain: (signal?: AbortSignal, mode?: { readonly isRecovery?: boolean }) => Promise<HarnessModelSession>
}

/**
 * Null and undefined count as equal, so a processInput that authorize left out still matches one
 * that is undefined now.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export function createPortTask({ options, state, service, codec, processInput }: PortContext): PortTask {
  const { http, appId, modelId, registry } = options

  function verify({ budgetOffer, authorization }: HarnessModelSession): void {
    if (budgetOffer && revisionOf(budgetOffer) !== registry.revision) failPort('REGISTRY')
    // A missing authorization already fails the first comparison, so the lines after it can read
    // its fields without a check of their own.
    const isOwn =
      authorization?.accountDigest === http.accountDigest &&
      authorization.create.appId === appId &&
      authorization.create.modelId === modelId &&
      same(authorization.capability, codec.capability) &&
      same(authorization.processInput, processInput)
    if (!isOwn) failPort('AUTHORIZATION_BINDING')
  }

  async function authorize(signal?: AbortSignal): Promise<HarnessModelSession> {
    const run = await state.active(signal)
    const { capability } = codec
    const { authorizationRef, budget } = await options.readAuthorization({
      scope: state.scope,
      run,
      modelId,
      capability,
    })
    if (asText(authorizationRef) === '') failPort('AUTHORIZATION_MISSING')
    const create = codec.cleanCreateTask({
      protocol: codec.taskProtocol,
      ...(codec.contextPolicy && { contextPolicy: codec.contextPolicy }),
      appId,
      modelId,
      clientTaskId: harnessClientTaskId(run.runDigest),
      budget,
    })
    // The run is read again after the wait for readAuthorization, so the goal and digest recorded
    // are those it has now, not those it had before the wait.
    const { goal, runDigest } = await state.active(signal)
    const { budgetOffer } = await state.session()
    // The goal revision of a budget offer goes before the run's own: an offer for revision 2 is
    // recorded as 2 even if the goal stands at 3.
    const authorization = {
      runDigest,
      goalRevision: budgetOffer?.goalRevision ?? goal.revision,
      accountDigest: http.accountDigest,
      authorizationRef,
      capability,
      ...(processInput && { processInput }),
      create,
    }
    return (await state.write({ type: 'task-authorized', authorization })).session
  }

  async function acknowledge(value: unknown): Promise<HarnessModelSession> {
    const ack: TaskAck = codec.cleanTaskAck(value)
    return (await state.write({ type: 'task-ack', ack })).session
  }

  async function send(body: object, signal?: AbortSignal): Promise<JsonAnswer> {
    const answer = await service.createTask(body, { signal })
    assertOfService(codec, answer)
    return answer
  }

  /** Sends the one creation. When its answer is lost, the task itself tells whether it came. */
  async function create({ authorization }: HarnessModelSession, signal?: AbortSignal): Promise<HarnessModelSession> {
    const body = authorization!.create
    const { clientTaskId } = body
    await state.active(signal)
    // The claim is written before the request leaves. An interruption after it leaves a dispatched
    // session, which obtain reads back instead of sending again. A duplicate means that the claim
    // was already taken and its holder may have sent the task, so this call must not.
    const claimed = await state.write({ type: 'task-dispatched' })
    if (claimed.duplicate) failPort('TASK_DISPATCH_ALREADY_CLAIMED')
    await state.active(signal)
    // A failed send does not tell whether the task came into being, so the service is asked for it
    // by client id. A task found that way passes for a 200 answer and goes through the same
    // acknowledgement. If the lookup is refused by the service, that refusal is thrown; if it
    // fails in another way, the first failure is, because the lookup explained nothing.
    const answer = await send(body, signal).catch(async (failure: unknown) => {
      const found = await service.taskByClientId(clientTaskId, signal).catch((missing: unknown) => {
        throw isServiceRefusal(missing) ? missing : failure
      })
      return { status: 200, body: found }
    })
    if (answer.body?.code === BILLING_CODE) {
      const error = matchBillingRefusal(answer.body, answer.status, { operation: 'task_create', clientTaskId })
      // Recorded before the throw, so the refusal outlives this call.
      await state.write({ type: 'task-billing-protocol-rejected', httpStatus: answer.status, error })
      throw codedError(BILLING_CODE)
    }
    if (answer.status !== 200 && answer.status !== 201) refuseAnswer(codec, answer)
    return acknowledge(answer.body)
  }

  return Object.freeze<PortTask>({
    verify,
    async obtain(signal, { isRecovery = false } = {}) {
      let session = await state.session()
      if (session.billingPolicyRejection && !isRecovery) throw codedError(BILLING_CODE)
      if (!session.authorization) {
        session = isRecovery ? failPort('AUTHORIZATION_MISSING') : await authorize(signal)
      }
      // Runs before the ack is looked at, so even an acknowledged task is not handed to a run with
      // another account, model or capability.
      verify(session)
      if (session.ack) return session
      const { clientTaskId } = session.authorization!.create
      if (session.dispatched) return acknowledge(await service.taskByClientId(clientTaskId, signal))
      return isRecovery ? failPort('TASK_NOT_DISPATCHED') : create(session, signal)
    },
  })
}
