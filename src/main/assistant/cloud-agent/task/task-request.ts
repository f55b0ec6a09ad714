/*
 * Builds the request for one model call of a task in two steps. Assembling reads the settings,
 * chooses the tools, loads the conversation and fits it into a context checkpoint. Preparing takes
 * that result, adds the identity of the context and builds the final prompt with its usage and a
 * digest as evidence. The steps are linked through the call context, so preparing works with the
 * same settings, model and references that assembling used.
 */
import type { AssistantRun } from '../../records/runs/types.ts'
import { ACTION_CONTRACT, MODEL_INSTRUCTIONS } from '../../records/clarifications/prompt.ts'
import type { AssistantThread, ThreadMessage } from '../../records/threads/types.ts'
import { normalizeCloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import {
  type AssistantModelContextCapability,
  modelSettingsForCloudRuntime,
  resolveAssistantModelContextCapability,
  resolveModelConfigForCapability,
} from '#shared/models/cloud/model-choice.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { type AssembledContext, assembleAssistantRuntimeContextV1 } from '../../context/assembly/assemble-context.ts'
import { measureAssistantPromptEnvelopeV1 } from '../../context/chat/prompt-envelope.ts'
import { buildCloudPrompt } from '../../context/chat/chat-prompt.ts'
import type { PromptUsage } from '../../context/chat/prompt-usage.ts'
import { readAssistantThreadMessagesV1 } from '../../store/message-reader.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ModelTaskInput, TaskLifecycle } from '../../tasks/model-task-runtime.ts'
import { assistantModelInstructionsForToolCatalog } from '../catalogue/model-instructions.ts'
import { selectAssistantModelToolGrantV2 } from '../catalogue/select-grant.ts'
import { cleanAssistantProviderToolCatalogBinding } from '../schema/catalog-binding.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { failTask, type TaskRuntimeOptions, type TaskSettings } from './task-options.ts'

// What one model call of a task is asked with: who the assistant is, what it may do, what was said and what the canvas
// holds.

export interface TaskCall {
  readonly run: AssistantRun
  readonly thread: AssistantThread
  readonly input: ModelTaskInput
  readonly lifecycle: TaskLifecycle
  readonly referenceAssets: readonly UnknownRecord[]
}

/**
 * Everything assembling settled for one call. It is passed on whole, so that preparing does not
 * read settings or create identities a second time.
 */
export interface CallContext {
  readonly settings: TaskSettings
  readonly model: AssistantModelContextCapability
  readonly assembled: AssembledContext
  /** All but the identity of its context. */
  readonly request: UnknownRecord
  /**
   * Created while assembling, and later part of both the request and the evidence digest.
   */
  readonly modelCallRef: string
  /**
   * Also stands in the request under the same name; here it is within reach without looking into
   * untyped data.
   */
  readonly finalItemId: string
}

export const readContextModel = ({ cloud, model }: TaskSettings): AssistantModelContextCapability =>
  resolveAssistantModelContextCapability(model, cloud)

/** Without a stream of its process a model can call no tool. */
function canCallTools({ cloud, model }: TaskSettings): boolean {
  // Settings without a cloud part or a process stream give undefined here, and the strict
  // comparison turns that into false.
  const config = resolveModelConfigForCapability(modelSettingsForCloudRuntime(model, cloud))
  return normalizeCloudProcessStreamCapability(config.cloud?.processStream)?.toolEvents === true
}

/**
 * One object serves all calls without tools, so its lists must not be altered. It has no grant
 * digest and no catalogue binding.
 */
const NO_TOOLS = Object.freeze({ toolDeclarations: [], toolNames: [], actionPermissions: [] })

/** The last question of the run with its answer: the run goes on because of it. */
function answeredQuestion(messages: readonly ThreadMessage[], runId: string): string {
  // Searches from the end, so when a run has asked several times the newest answer counts. Answers
  // to other runs of the thread are passed over.
  const answer = messages.findLast(
    ({ source, sourceRunId }) => source === 'clarification-answer' && sourceRunId === runId,
  )
  // The question is found by the clarification id it shares with the answer, not by its position,
  // since other messages may stand between them.
  const question = messages.find(
    ({ source, sourceClarificationId }) =>
      source === 'run-clarification-prompt' && sourceClarificationId === answer?.sourceClarificationId,
  )
  // Both must be found before the text is built. It tells the model that its question has been
  // answered, that it should go on from there and not ask again, and then quotes the two.
  return answer && question
    ? `本任务先前向用户提出了问题，用户已经回答。请据此继续，不要重复提问。\n问题：${question.body}\n回答：${answer.body}`
    : ''
}

/** `terms` take the place of the usual ones, and of all tools. */
export function createTaskRequests(
  options: Pick<TaskRuntimeOptions, 'clock' | 'createId' | 'readSettings' | 'runtimeStore'>,
  terms?: UnknownRecord,
) {
  // These are held for all calls made through the returned object; what belongs to a single call
  // is passed in as an argument.
  const { clock, createId, readSettings, runtimeStore } = options
  const { providerProcessRuns, threadStore } = runtimeStore

  async function readStart({ lifecycle, run }: TaskCall): Promise<ProviderStartDescriptor | null> {
    // A run that is not being continued has no earlier start to go by.
    if (lifecycle.mode !== 'continue') return null
    const started = await providerProcessRuns?.readStartDescriptor({ scope: run.scope })
    // A missing process store, like any status other than ok, gives null, and the caller falls
    // back to its own input.
    return started?.status === 'ok' ? started.descriptor : null
  }

  async function readGrant(call: TaskCall, settings: TaskSettings, assistantModeId: string): Promise<UnknownRecord> {
    // Special terms rule out tools, and so does a model without tool events. Both are settled
    // before a grant is selected.
    if (terms || !canCallTools(settings)) return NO_TOOLS
    const { input, lifecycle, run, thread } = call
    // Decides whether the model may suggest a title: the thread's title must not have been set by
    // hand and its suggestion must still be eligible.
    const { titleSource, titleSuggestion } = thread
    // Four fields are taken out by name; whatever else the grant holds stays in the binding and
    // travels on with the request.
    const { actionPermissions, declarations, grantDigest, toolNames, ...binding } =
      await selectAssistantModelToolGrantV2({
        scope: run.scope,
        safeCanvasSummary: input.safeCanvasSummary,
        assistantModeId,
        titleEligible: titleSource !== 'manual' && titleSuggestion.status === 'eligible',
        presentationEnabled: true,
        lifecycle,
        runtimeStore,
      })
    // Two fields change their names on the way: declarations become toolDeclarations, as in the
    // set without tools, and grantDigest becomes toolGrantDigest.
    return withoutAbsent({
      ...binding,
      toolDeclarations: declarations,
      toolNames,
      actionPermissions,
      toolGrantDigest: grantDigest,
    })
  }

  return Object.freeze({
    // The order matters: the start of the run gives the mode, the mode shapes the grant, and the
    // grant's catalogue version picks the instructions. The request must be complete before its
    // size is measured, and the measure is needed to assemble the context.
    async assemble(call: TaskCall, previousCheckpointId: string | undefined): Promise<CallContext> {
      const { input, referenceAssets, run } = call
      const { goal, scope } = run
      const { safeCanvasSummary, sourceMessageId, userMessage } = input
      // Read once per call, so that the model, the tools and the prompt rest on the same settings
      // even if the user changes them meanwhile.
      const settings = readSettings()
      const model = readContextModel(settings)
      const started = await readStart(call)
      // What the user may be asked for stays as it was when the run began.
      const assistantModeId = started?.assistantModeId || input.assistantModeId
      const grant = await readGrant(call, settings, assistantModeId)
      const { toolCatalogVersion } = cleanAssistantProviderToolCatalogBinding(grant)
      const messages = await readAssistantThreadMessagesV1(threadStore, threadScopeOf(scope))
      const modelCallRef = createId('model-call')
      const finalItemId = createId('final-answer')
      // Later entries win. The grant comes first, so the fields named here override it, and the
      // terms come last, so they can replace anything above, including the instructions.
      const request: UnknownRecord = {
        ...grant,
        requestId: createId('request'),
        finalItemId,
        safeCanvasSummary,
        assistantModeId,
        actionContract: ACTION_CONTRACT,
        userMessage,
        canonicalGoal: goal.summary,
        modelEnvelope: MODEL_INSTRUCTIONS,
        skillProcedure: assistantModelInstructionsForToolCatalog(toolCatalogVersion),
        turnStateText: answeredQuestion(messages, scope.runId),
        coreAssistant: settings.coreAssistant,
        referenceAssets,
        ...terms,
      }
      // Measures what the request takes up besides the conversation, so that the assembly knows
      // what to hold back for it.
      const reserves = measureAssistantPromptEnvelopeV1({ ...request, scope, contextModel: model, userMessage })
      // The given id merely says that there is an earlier checkpoint. The one used is the latest
      // of the thread, which need not have that id.
      const latest = previousCheckpointId
        ? await threadStore.getLatestContextCheckpoint({ scope: threadScopeOf(scope) })
        : null
      // A latest checkpoint that is not finalized is left out, and the context is then assembled
      // as if there were none before it.
      const assembled = assembleAssistantRuntimeContextV1({
        scope,
        goalRevision: goal.revision,
        checkpointId: createId('context-checkpoint'),
        ...(latest?.state === 'finalized' && { previousCheckpoint: latest }),
        messages,
        sourceMessageId,
        userMessage,
        safeCanvasSummary,
        model,
        reserves,
        createdAt: clock(),
      })
      return { settings, model, assembled, request, modelCallRef, finalItemId }
    },

    /** The very prompt that will be sent, and how much of its room it takes. */
    prepare(
      { run }: TaskCall,
      { assembled, model, modelCallRef, request, settings }: CallContext,
      {
        mode,
        omissionCount,
        status,
      }: Pick<AssembledContext['checkpoint']['compaction'], 'mode' | 'omissionCount'> & {
        /**
         * Comes from the caller together with mode and omission count, and goes into the request
         * as part of contextCompaction.
         */
        readonly status: string
      },
    ): { readonly request: UnknownRecord; readonly usage: PromptUsage; readonly evidenceDigest: string } {
      const { checkpoint, contextText, contextUsageHints, recentMessages } = assembled
      const { budget, checkpointId: contextCheckpointId, inputPolicy } = checkpoint
      // Adds what the request lacked until now: the checkpoint, its budget and the chosen
      // messages. These come after the spread, so they win over entries of the same name.
      const whole = withoutAbsent({
        ...request,
        modelPurpose: 'task',
        streamScope: run.scope,
        modelCallRef,
        contextCheckpointId,
        contextModel: model,
        contextBudget: budget,
        contextCompaction: { mode, status, omissionCount },
        contextInputPolicy: inputPolicy,
        contextText,
        recentMessages,
        contextUsageHints,
        mediaContextTokens: 0,
      })
      // The assistant id comes from the settings kept in the call context, not from a fresh
      // reading.
      const prepared = buildCloudPrompt(whole, settings.assistantId)
      // A prompt that was built but lacks its projection or digest is refused as well, because the
      // usage returned below needs both.
      if (!prepared.ok || !prepared.projection || !prepared.promptDigest) {
        const text = prepared.ok ? 'prompt has no context usage' : prepared.error
        return failTask('PROMPT_ASSEMBLY_FAILED', text)
      }
      const { projection, promptDigest } = prepared
      const facts = { modelCallRef, contextCheckpointId, promptDigest }
      // Ties the prompt to its call and its checkpoint. The same prompt sent under a new call
      // reference therefore gets different evidence.
      const evidenceDigest = digest('assistant-model-task-context-evidence-v1', facts)
      return { request: whole, usage: { projection, promptDigest }, evidenceDigest }
    },
  })
}
