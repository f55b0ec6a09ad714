/*
 * Carries one model call from its checks to a settled outcome. The context is assembled, its
 * checkpoint and events are stored, and the chat is run while a consumer takes in the stream. The
 * result then becomes a final answer, a question, an open run left to recovery, or a failure.
 * Errors from these steps meet in one catch, which classifies them and settles the run, unless a
 * newer activity has taken its place.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { sameAssistantContextModelCapability } from '../../context/assembly/input-policy.ts'
import type { ChatResult } from '../../context/chat/answer-delivery.ts'
import type { ModelRunActivity } from '../../context/run-activity.ts'
import { assistantInputLimitRunEventExtrasFromProviderResultV1 } from '../../records/failures/input-limit.ts'
import { cleanAssistantToolFailureEvidenceV1 } from '../../records/failures/tool-failure.ts'
import { createAssistantRuntimeFinalAnswerCoordinatorV1 } from '../../tasks/final-answer.ts'
import { createAssistantModelTaskStreamConsumerV1, type StreamConsumer } from '../items/stream-consumer.ts'
import { commitClarificationMessage } from './clarification-message.ts'
import { classifyAssistantModelTaskFailureV1 } from './failure-classes.ts'
import { commitFinalMessage, noteUnexecutedActions } from './final-message.ts'
import { failTask, type TaskRuntimeOptions } from './task-options.ts'
import { type CallContext, createTaskRequests, readContextModel, type TaskCall } from './task-request.ts'
import type { NotifyTask, TaskWrites } from './task-writes.ts'
import { taskUsageOf } from './token-usage.ts'

/**
 * 'ended' stands for every failure settled in the catch of run, whatever its reason. After
 * 'superseded' that method writes nothing more.
 */
export interface TaskEnd {
  readonly status: 'succeeded' | 'waiting-clarification' | 'waiting-recovery' | 'stopping' | 'superseded' | 'ended'
  readonly scope: RunScope
}

const NO_MEDIA = 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE'
const REFERENCED = 'readonly-preflight-found-execution-reference'

/** One model call of a bound run, from its context to its answer, its question or its failure. */
export function createTaskCourse(options: TaskRuntimeOptions, writes: TaskWrites, notify: NotifyTask) {
  const { createId, readSettings, recoveryPreflight, runAgentChat, runtimeStore } = options
  const { runStore, threadStore } = runtimeStore
  const { appendRunEvent, now } = writes
  const requests = createTaskRequests(options)
  const answers = createAssistantRuntimeFinalAnswerCoordinatorV1({ clock: now, runtimeStore })

  /** A run that has changed the canvas may go on after a question, as long as each of its changes is proven. */
  async function check({ input, lifecycle, run }: TaskCall): Promise<void> {
    const { scope } = run
    const canvasReference = input.canvasRuntimeReference
    const outcome = await recoveryPreflight.preflight({ scope, canvasReference })
    if (outcome.status !== 'recovery-required') return
    // A missing run gives an empty list, which counts as proven.
    const { executionTruthRefs = [] } = (await runStore.getRun({ scope })) ?? {}
    const isProven = executionTruthRefs.every(({ state }) => state === 'verified')
    // All three must hold. A continued run with two verified references goes on; one reference in
    // another state, or a mode other than 'continue', makes the check fail.
    if (lifecycle.mode === 'continue' && outcome.reasonCode === REFERENCED && isProven) return
    failTask('RECOVERY_PREFLIGHT_FAILED', outcome.reasonCode ?? 'run memory is not whole')
  }

  // The signal answers without a read. The stored intent catches a stop that was recorded but has
  // not reached this controller.
  const isStopped = async ({ controller, scope }: ModelRunActivity): Promise<boolean> =>
    controller.signal.aborted || (await runStore.getRun({ scope }))?.stopIntent !== undefined

  function consumerOf({ scope }: ModelRunActivity, { finalItemId, modelCallRef }: CallContext): StreamConsumer {
    return createAssistantModelTaskStreamConsumerV1({
      scope,
      runtimeStore,
      clock: now,
      createId,
      modelCallRef,
      finalItemId,
      appendRunEvent: (kind, extras) => appendRunEvent(scope, kind, extras),
      notifyProgress: (reason) => notify(scope, reason),
      onInvalid: (text) => failTask('PROVIDER_FAILED', text),
    })
  }

  /** A stopped run takes no more items, and its stream is read to its end all the same. */
  function untilStopped(activity: ModelRunActivity, consumer: StreamConsumer) {
    // Wraps a consumer method so that a stop cannot make it reject, while errors of a live run
    // still come through.
    const tolerant =
      <Input extends readonly unknown[]>(operation: (...input: Input) => Promise<void>) =>
      async (...input: Input): Promise<void> => {
        // After an abort the envelope is dropped and the call resolves, so whoever reads the
        // stream can carry on.
        if (activity.controller.signal.aborted) return
        try {
          await operation(...input)
        } catch (error) {
          // The stop may have landed while the operation ran, so it is looked up again before the
          // error is passed on.
          if (!(await isStopped(activity))) throw error
        }
      }
    return {
      consume: Object.assign(tolerant(consumer.consume), { replayProviderProjection: true as const }),
      drain: tolerant(consumer.drain),
      advanceProviderContinuation: tolerant(consumer.advanceProviderContinuation),
    }
  }

  // Stores what the request rests on before anything is sent: first the context checkpoint, then
  // the two events. Both guards, on the model and on the prompt, compare against that stored
  // context.
  async function ask(activity: ModelRunActivity, call: TaskCall, consumer: StreamConsumer, context: CallContext) {
    const { scope } = activity
    const { modelCallRef, settings } = context
    const compaction = await writes.persistContextCheckpoint(scope, context.assembled)
    // The settings are read again because the model may have been switched during the waits before
    // this line. A context measured for one model must not go to another.
    if (!sameAssistantContextModelCapability(context.model, readContextModel(readSettings()))) {
      failTask('CONTEXT_MODEL_CHANGED', 'the selected model changed while its context was prepared')
    }
    const { evidenceDigest, request, usage } = requests.prepare(call, context, compaction)
    const { projection: contextUsage, promptDigest } = usage
    const ofCall = { modelCallRef, modelPurpose: 'task' }
    const contextCheckpointId = asText(request.contextCheckpointId)
    const evidence = { contextCheckpointId, contextUsage, evidenceDigest }
    await appendRunEvent(scope, 'context-assembly-finalized', { ...ofCall, ...evidence })
    await appendRunEvent(scope, 'model-request-prepared', ofCall)
    const { advanceProviderContinuation, consume, drain } = untilStopped(activity, consumer)
    return runAgentChat(
      settings.model,
      request,
      settings.assistantId,
      settings.cloud,
      {
        signal: activity.controller.signal,
        async onPromptPrepared(prepared) {
          const { snapshotId } = prepared.contextUsage ?? {}
          // Digest and snapshot id must both match; otherwise the stored context events would
          // describe a prompt other than the one sent.
          if (prepared.promptDigest === promptDigest && snapshotId === contextUsage.snapshotId) return
          failTask('PROMPT_ASSEMBLY_CHANGED', 'the provider prompt changed after its durable context snapshot')
        },
        advanceProviderContinuation,
        drainProviderEnvelopes: drain,
        onProviderProgress: () => notify(scope, 'run'),
      },
      consume as never,
    )
  }

  // Turns a good result into a stored answer or question. The usage is recorded before the two
  // part ways, so a question is accounted for like an answer.
  async function finish(
    { scope }: ModelRunActivity,
    { modelCallRef }: CallContext,
    consumer: StreamConsumer,
    result: UnknownRecord,
  ): Promise<TaskEnd> {
    const output = asText(result.output)
    const usage = taskUsageOf(result.usage)
    // Any value but 'atomic-only', a missing one included, counts as streaming.
    const capability = result.deliveryCapability === 'atomic-only' ? 'atomic-only' : 'streaming'
    const answer = await consumer.finalize(output, capability, usage)
    await appendRunEvent(scope, 'model-request-completed', { modelCallRef, modelPurpose: 'task', usage })
    if (answer.kind === 'clarification') {
      const { item, prompt } = answer
      // First the message: once the run waits for its answer, nobody comes back to write it.
      await commitClarificationMessage({
        threadStore,
        scope,
        output,
        prompt,
        onInvalid: (text) => failTask('CLARIFICATION_INVALID', text),
        onUnbound: () => failTask('CLARIFICATION_RECOVERY_REQUIRED', 'clarification thread binding is unavailable'),
      })
      const { itemId } = item
      // The digest ties this event to the prompt whose message was stored just before.
      await appendRunEvent(scope, 'clarification-required', { itemId, evidenceDigest: prompt.bindingDigest })
      return { status: 'waiting-clarification', scope }
    }
    const onConflict = () => failTask('PROVIDER_FAILED', 'thread holds another answer of this run')
    // The message comes before the answer commit, which needs its id. Another answer of the same
    // run in the thread is a conflict and fails the task.
    const messageCommit = await commitFinalMessage({ threadStore, scope, output, now, onConflict })
    // The run is read afresh because tools may have added execution references during the call.
    // With none, executionExpected is false; with one or more it is true.
    const run = await runStore.getRun({ scope })
    await answers.commit({
      scope,
      executionExpected: (run?.executionTruthRefs.length ?? 0) > 0,
      finalItemId: answer.finalItem.itemId,
      finalMessageId: messageCommit.message.messageId,
      messageCommit,
      output,
      reasonCode: 'model-task-completed',
    })
    await noteUnexecutedActions({ threadStore, scope, output, now })
    notify(scope, 'run')
    return { status: 'succeeded', scope }
  }

  /** The run stays open: its stop or its recovery goes on behind it, or waits for the user. */
  async function leaveOpen(
    activity: ModelRunActivity,
    { modelCallRef }: CallContext,
    result: ChatResult,
  ): Promise<TaskEnd | null> {
    const { scope } = activity
    // Null sends the caller on to its failure path. An uncertain tool result takes that way too,
    // as it needs manual recovery and not a wait.
    if (result.recoveryRequired !== true || result.toolResultUncertain === true) return null
    const isUnconfirmed = result.status === 'waiting-provider-confirmation'
    // Without a run at the service there is nothing to stop, and nothing to go on with.
    if (!isUnconfirmed && !result.providerRunId) return null
    // A confirmed cancel leaves nothing to wait for, so the run is settled through the failure
    // path. Without confirmation it is reported as 'stopping' and no waiting event is written.
    if (await isStopped(activity)) return result.cancelConfirmed === true ? null : { status: 'stopping', scope }
    const kind = isUnconfirmed ? 'provider-start-confirmation-waiting' : 'provider-recovery-waiting'
    await appendRunEvent(scope, kind, { modelCallRef, modelPurpose: 'task' })
    notify(scope, 'recovery')
    return { status: 'waiting-recovery', scope }
  }

  return async function run(
    activity: ModelRunActivity,
    call: TaskCall,
    previousCheckpointId?: string,
  ): Promise<TaskEnd> {
    const { scope } = activity
    // Declared outside the try because the catch reads the failure code and tool evidence from it.
    // It stays undefined when an earlier step throws.
    let result: ChatResult | undefined
    try {
      await check(call)
      const context = await requests.assemble(call, previousCheckpointId)
      const consumer = consumerOf(activity, context)
      result = await ask(activity, call, consumer, context)
      // Tested before the result is used, so an activity that was replaced does not store an
      // answer.
      if (activity.superseded) return { status: 'superseded', scope }
      // The await keeps errors of finish inside this try; without it they would escape the catch
      // and leave the run unsettled. A good answer to a stopped run is not stored.
      if (result.ok && !(await isStopped(activity))) return await finish(activity, context, consumer, result)
      const left = await leaveOpen(activity, context, result)
      if (left) return left
      const isUncertain = result.toolResultUncertain === true
      // This failure is meant for the catch below, which settles the run, so both kinds of failure
      // end in one place.
      return failTask(isUncertain ? 'PROVIDER_TOOL_RECOVERY_REQUIRED' : 'PROVIDER_FAILED', asText(result.error))
    } catch (error) {
      if (activity.superseded) return { status: 'superseded', scope }
      const { code, toolFailureEvidence } = asRecord(result)
      // The code of the result is used just for errors that end in _PROVIDER_FAILED. Another
      // error, such as a refused clarification, has its own cause and passes an empty text.
      const said = errorCode(error)?.endsWith('_PROVIDER_FAILED') ? asText(code) : ''
      // The service is well: it was not asked, because of what came with the message.
      const isOfMedia = said === NO_MEDIA && call.referenceAssets.length > 0
      // The missing capability counts as a rejected preflight just when reference assets were
      // sent; without them the code is passed on unchanged.
      const reason = isOfMedia ? 'model-preflight-rejected' : said
      // The stop is looked up again at this point, since a run stopped during the call is
      // classified with that in view.
      const failure = classifyAssistantModelTaskFailureV1(error, await isStopped(activity), reason)
      const isOfTool = failure.reasonCode === 'PROVIDER_TOOL_RECOVERY_REQUIRED' && toolFailureEvidence !== undefined
      // Tool evidence is added just for a tool recovery that has some, and goes through the
      // cleaner before it is stored.
      await writes.settleFailed(scope, {
        ...failure,
        inputLimit: assistantInputLimitRunEventExtrasFromProviderResultV1(result),
        ...(isOfTool && { toolFailureEvidence: cleanAssistantToolFailureEvidenceV1(toolFailureEvidence) }),
      })
      return { status: 'ended', scope }
    }
  }
}
