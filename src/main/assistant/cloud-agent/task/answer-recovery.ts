/*
 * Finishes a model call whose provider run succeeded but whose answer did not get through to the
 * thread. `recoveryProjector` makes the consumer that builds the items again, and
 * `finalizeSucceededRecovery` takes that consumer with the stored result and commits what follows
 * from it. The path then splits: a clarification leaves the run waiting, while a final answer is
 * committed as message and terminal. Provider phases are passed between the writes, each from the
 * state the previous one returned.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { createAssistantRuntimeFinalAnswerCoordinatorV1 } from '../../tasks/final-answer.ts'
import { createAssistantModelTaskStreamConsumerV1, type StreamConsumer } from '../items/stream-consumer.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { commitClarificationMessage } from './clarification-message.ts'
import { type CoordinatorPorts, failCoordinator, type RecoveryAnswer } from './coordinator-ports.ts'
import { commitFinalMessage, noteUnexecutedActions } from './final-message.ts'
import type { createAssistantProviderProcessGenerationDispositionV1 } from './generation-disposition.ts'
import type { AppendRecoveryEvent } from './recovery-events.ts'
import { taskUsageOf } from './token-usage.ts'

// An answer that was cut off is written again from the stored stream. Whatever stands already is found and kept.

export interface AnswerRecoveryNeeds extends CoordinatorPorts {
  readonly appendRunEvent: AppendRecoveryEvent
  readonly disposition: ReturnType<typeof createAssistantProviderProcessGenerationDispositionV1>
}

/** Of one model call. */
export interface RecoveredCall {
  readonly scope: RunScope
  readonly descriptor: ProviderStartDescriptor
  readonly onProgress: (reason: string) => void
}

/**
 * Marks failures where stored records do not match what recovery expects, as opposed to bad output
 * from the provider.
 */
const readbackInvalid = (text: string): never => failCoordinator('READBACK_INVALID', text)

export function createAnswerRecovery(needs: AnswerRecoveryNeeds) {
  const { appendRunEvent, disposition, now, passPhase, readState, runtimeStore } = needs
  const { runStore, threadStore } = runtimeStore
  const answers = createAssistantRuntimeFinalAnswerCoordinatorV1({ clock: now, runtimeStore })

  /** The same call makes the same items, whichever process does it. */
  function recoveryProjector({ descriptor, onProgress, scope }: RecoveredCall): StreamConsumer {
    const { finalItemId = '', modelCallRef = '' } = descriptor
    // Counts the items of each kind. The count belongs to one projector, so a new attempt begins
    // at 1 again and arrives at the same ids.
    const ordinals = new Map<string, number>()
    return createAssistantModelTaskStreamConsumerV1({
      scope,
      runtimeStore,
      clock: now,
      // The id follows from scope, model call, kind and ordinal, with no random part. The second
      // item of a kind hashes ordinal 2, and the first 36 characters of the hash go behind the
      // kind. Items therefore have to be asked for in the same order each time, or an id would
      // land on a different item.
      createId(kind) {
        const ordinal = (ordinals.get(kind) ?? 0) + 1
        ordinals.set(kind, ordinal)
        const hash = digest('assistant-provider-recovery-item-id-v1', { scope, modelCallRef, kind, ordinal })
        return `${kind}-${hash.slice(0, 36)}`
      },
      modelCallRef,
      finalItemId,
      appendRunEvent: (kind) => appendRunEvent(scope, kind, modelCallRef),
      notifyProgress: onProgress,
      onInvalid: (text) => failCoordinator('PROVIDER_OUTPUT_INVALID', text),
      onRecoveryInvalid: readbackInvalid,
      recoverProviderProjection: true,
    })
  }

  async function finalizeSucceededRecovery(
    { descriptor, scope }: RecoveredCall,
    result: { readonly output?: unknown; readonly deliveryCapability?: unknown; readonly usage?: unknown },
    projector: StreamConsumer,
  ): Promise<RecoveryAnswer> {
    // The stored state decides, not the result handed in: without a terminal of type 'terminal'
    // nothing is written.
    const ended = await readState(scope)
    if (ended?.terminal?.type !== 'terminal') {
      return failCoordinator('TERMINAL_INVALID', 'successful recovery has no durable provider terminal')
    }
    const { modelCallRef = '' } = descriptor
    const output = String(result.output)
    // Whatever is not exactly 'atomic-only', a missing value included, counts as 'streaming'.
    const capability = result.deliveryCapability === 'atomic-only' ? 'atomic-only' : 'streaming'
    const usage = taskUsageOf(result.usage)
    // The phase is passed before the projector writes the answer, so a stop in between leaves a
    // state that shows projection had begun.
    const projecting = await passPhase(ended, 'projecting')
    const answer = await projector.finalize(output, capability, usage)
    await appendRunEvent(scope, 'model-request-completed', modelCallRef, { usage })
    // A clarification ends the call without a final message or a run terminal. The phases
    // 'message-committed' and 'finalized' are not passed on this path.
    if (answer.kind === 'clarification') {
      const { item, prompt } = answer
      const onInvalid = readbackInvalid
      const onUnbound = () => readbackInvalid('recovered clarification lost its thread')
      // The message goes to the thread before the event that says a clarification is required, so
      // that event does not stand without its question.
      await commitClarificationMessage({ threadStore, scope, output, prompt, onInvalid, onUnbound })
      const { bindingDigest: evidenceDigest } = prompt
      await appendRunEvent(scope, 'clarification-required', modelCallRef, { itemId: item.itemId, evidenceDigest })
      // Reads the state anew instead of using `projecting`, which is older than the writes above.
      // Both a missing state and a disposition without result are refused.
      const state = await readState(scope)
      const providerState = state && (await disposition.finalizeClarification({ scope, state }))
      if (!providerState) return readbackInvalid('recovered clarification disposition was not durable')
      return Object.freeze({ status: 'waiting-clarification', scope, providerState })
    }
    const onConflict = () => readbackInvalid('recovered final message conflicts')
    const messageCommit = await commitFinalMessage({ threadStore, scope, output, now, onConflict })
    // Follows the message commit and precedes the run's terminal, so this phase is not recorded
    // for a message that failed to commit.
    const committed = await passPhase(projecting, 'message-committed')
    // Execution is expected as soon as the run holds one truth reference. A run that is not found
    // counts as having none.
    const run = await runStore.getRun({ scope })
    const { terminal } = await answers.commit({
      scope,
      executionExpected: (run?.executionTruthRefs.length ?? 0) > 0,
      finalItemId: answer.finalItem.itemId,
      finalMessageId: messageCommit.message.messageId,
      messageCommit,
      output,
      reasonCode: 'model-task-completed-after-provider-recovery',
    })
    await noteUnexecutedActions({ threadStore, scope, output, now })
    // `passPhase` to 'finalized' is evaluated while this object is built, after the terminal and
    // the note on unexecuted actions. If either fails, the provider state stays at
    // 'message-committed'.
    return Object.freeze({
      status: 'succeeded',
      scope,
      terminal,
      providerState: await passPhase(committed, 'finalized'),
    })
  }

  return Object.freeze({ recoveryProjector, finalizeSucceededRecovery })
}

export type AnswerRecovery = ReturnType<typeof createAnswerRecovery>
