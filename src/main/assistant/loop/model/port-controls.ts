/*
 * Cancels, fences or closes the task of a run. A call reads the session, records the request with
 * its body, sends that body and records the answer, so after an interruption the next call finds
 * the kept body and goes on from there. The session decides which way applies. Callers get the
 * acknowledgement as the session holds it, not the raw answer.
 */
import type { TaskCloseAck } from '#shared/assistant/model/wire-records.ts'
import type { HarnessModelPort, ModelControlAnswer } from '../../records/model/port.ts'
import { notStarted } from '../../records/policy/billing-refusal.ts'
import type { PortContext } from './port-context.ts'
import type { PortTask } from './port-task.ts'
import { failPort } from './port-state.ts'

// Ends a run's task at the service. Each body is kept before it is sent, and sent again as it stands.

const NOTHING_TO_CANCEL = Object.freeze({ accepted: true, dispatched: false } as const)
const NOTHING_TO_CLOSE = Object.freeze({ closed: true, dispatched: false } as const)

export interface PortControls {
  readonly cancel: () => Promise<ModelControlAnswer>
  /** For a creation whose answer never came: the service will not create the task any more. */
  readonly fenceCreation: () => Promise<ModelControlAnswer>
  readonly close: () => ReturnType<HarnessModelPort['close']>
}

export function createPortControls({ state, service, codec }: PortContext, task: PortTask): PortControls {
  async function fenceCreation(): Promise<ModelControlAnswer> {
    let session = await state.session()
    // The session must be authorized by now. `cancel` checks this before it comes here; a direct
    // caller has to see to it.
    const { runDigest, create } = session.authorization!
    if (!session.fence) {
      const body = {
        appId: create.appId,
        clientCancelId: state.controlId('cancel', runDigest),
        ...(codec.isWalletTask && { protocol: codec.taskProtocol }),
      }
      ;({ session } = await state.write({ type: 'creation-fence-requested', body }))
    }
    const { body, ack } = session.fence!
    // Once acknowledged, the fence is not sent again.
    if (ack) return ack
    const answer = await service.fenceCreation(create.clientTaskId, body)
    const fenced = await state.write({ type: 'creation-fence-ack', ack: answer as never })
    return fenced.session.fence!.ack!
  }

  async function cancel(): Promise<ModelControlAnswer> {
    let session = await state.session()
    if (!session.authorization) return NOTHING_TO_CANCEL
    task.verify(session)
    if (!session.dispatched) return NOTHING_TO_CANCEL
    // Dispatched but not acknowledged: the task may exist, but its id is unknown. The fence goes
    // by the client's task id instead.
    if (!session.ack) return fenceCreation()
    const { runDigest, create } = session.authorization
    if (!session.cancel) {
      const body = { appId: create.appId, clientCancelId: state.controlId('cancel', runDigest) }
      ;({ session } = await state.write({ type: 'cancel-requested', body }))
    }
    // A repeated cancel sends the kept body again, whereas fence and close return an
    // acknowledgement they already have.
    const answer = await service.cancelTask(session.ack!.taskId, session.cancel!.body)
    const cancelled = await state.write({ type: 'cancel-ack', ack: answer as never })
    return cancelled.session.cancel!.ack!
  }

  async function close(): Promise<TaskCloseAck | typeof NOTHING_TO_CLOSE> {
    let session = await state.session()
    const { authorization, billingPolicyRejection } = session
    if (!authorization) return NOTHING_TO_CLOSE
    task.verify(session)
    if (billingPolicyRejection && notStarted(billingPolicyRejection)) return NOTHING_TO_CLOSE
    // A null task id in the fence's acknowledgement says that no task came of the creation.
    // Without a fence the expression is undefined, not null, and the checks go on.
    if (session.fence?.ack?.taskId === null) return NOTHING_TO_CLOSE
    // Closing needs the task's id, which comes with the acknowledgement. Without it the caller
    // gets an error and not a false success.
    if (!session.ack) return failPort('TASK_UNKNOWN')
    if (session.close?.ack) return session.close.ack
    if (!session.close) {
      const body = {
        appId: authorization.create.appId,
        clientCloseId: state.controlId('close', authorization.runDigest),
      }
      ;({ session } = await state.write({ type: 'close-requested', body }))
    }
    const answer = await service.closeTask(session.ack!.taskId, session.close!.body)
    const closed = await state.write({ type: 'close-ack', ack: answer as never })
    return closed.session.close!.ack!
  }

  return Object.freeze<PortControls>({ cancel, fenceCreation, close })
}
