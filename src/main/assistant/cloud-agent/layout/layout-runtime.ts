/*
 * Runs one model call that turns a request about selected nodes into a layout plan, then hands the
 * plan to the product coordinator. startSelectedLayout cleans the task, declines it if it is no
 * layout request, and otherwise starts run, which binds the run to its thread before work begins.
 * work calls askForPlan and prepareSelectedLayout, and turns a failure into a settled run with a
 * closing message. The abort signal and the superseded flag of the run's activity decide how a
 * late stop or a replaced goal ends.
 */
import { selectedLayoutPlanDigest } from '#shared/assistant/undo/selected-layout.ts'
import type { SelectedLayoutPlan } from '#shared/assistant/undo/types.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asText } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import { sameAssistantContextModelCapability } from '../../context/assembly/input-policy.ts'
import { createAssistantModelRunActivityV1, type ModelRunActivity } from '../../context/run-activity.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ModelTaskInput, TaskLifecycle } from '../../tasks/model-task-runtime.ts'
import { cleanAssistantTaskStartLifecycleV1, prepareAssistantTaskRunV1 } from '../../tasks/start/task-run-lifecycle.ts'
import { fieldId } from '../../tasks/task-fields.ts'
import { cleanAssistantModelTaskInputV1 } from '../../tasks/task-input.ts'
import { createActiveRuns, threadKeyOf } from '../task/active-runs.ts'
import { areOperations, exactOptions } from '../task/exact-options.ts'
import { classifyAssistantSelectedLayoutFailureV1, type FailureClass } from '../task/failure-classes.ts'
import type { TaskRuntimeOptions } from '../task/task-options.ts'
import { createTaskRequests, readContextModel, type TaskCall } from '../task/task-request.ts'
import { createTaskWrites } from '../task/task-writes.ts'
import {
  buildAssistantSelectedLayoutActionContractV1,
  buildAssistantSelectedLayoutProtectedContextV1,
  parseAssistantSelectedLayoutModelOutputV1,
  type SelectedLayoutContext,
  tryAssistantSelectedLayoutRequestV1,
} from './layout-contract.ts'
import { asLayoutFailure, failLayout, LAYOUT_CODE } from './layout-failures.ts'
import { createReasoningRecorder } from './reasoning-recorder.ts'

// A run that has its model propose how the selected nodes are arranged. It ends with a plan: whoever prepares actions
// asks the user and has the page move the nodes.

const ATTEMPTS = 3
const LABELS = {
  event: 'assistant-selected-layout-event-v1',
  eventDigits: 24,
  stop: 'assistant-selected-layout-stop-v1',
}
/** It plans and does nothing else: no questions, no tools. */
const PROCEDURE = {
  modelEnvelope: '本轮只规划选中节点的位置，只输出一个动作块；用户同意后由画布执行。',
  skillProcedure: '按用户的排布要求，为每个选中节点给出一个整数位移；节点之间不重叠，保留用户没有提到的相对顺序。',
  turnStateText: '还没有移动任何节点。',
}
const STOPPED = '已停止，本次没有修改画布。'
const UNCERTAIN = '当前运行状态需要核对，本次不会自动重试，也没有继续修改画布。'
const FAILED = '模型没有给出可安全执行的布局计划，本次没有修改画布。请重新描述排布要求后再试。'

export interface LayoutRuntimeOptions extends Pick<
  TaskRuntimeOptions,
  'clock' | 'createId' | 'readSettings' | 'recoveryPreflight' | 'runAgentChat' | 'runtimeStore'
> {
  readonly productCoordinator: {
    readonly prepareSelectedLayout: (input: {
      readonly scope: RunScope
      readonly plan: SelectedLayoutPlan
      readonly modelCallRef: string
      readonly selectedNodeIds: readonly string[]
      readonly sceneRevision: number
      readonly assistantModeId?: ModelTaskInput['assistantModeId']
    }) => Promise<unknown>
  }
}

/**
 * Has to name the same members as LayoutRuntimeOptions. exactOptions checks the given object
 * against this list, so a new option needs an entry here as well.
 */
const KEYS = [
  'clock',
  'createId',
  'productCoordinator',
  'readSettings',
  'recoveryPreflight',
  'runAgentChat',
  'runtimeStore',
] as const
const TEXTS = {
  plain: 'runtime options are invalid',
  exact: 'runtime options are incomplete or contain unknown fields',
}
const invalid = (text: string): never => failLayout('INVALID', text)

/**
 * Checks the names of the options first, then that the ports are callable. The optional chaining
 * lets a missing port object arrive at that check as undefined instead of throwing a TypeError on
 * the way.
 */
function readOptions(given: LayoutRuntimeOptions): LayoutRuntimeOptions {
  const options = exactOptions(given, KEYS, TEXTS, invalid)
  const { clock, createId, productCoordinator, readSettings, recoveryPreflight, runAgentChat, runtimeStore } = options
  const ofStore = [runtimeStore?.createAndBindRun, runtimeStore?.settleRunAndThread]
  const ports = [productCoordinator?.prepareSelectedLayout, recoveryPreflight?.preflight, ...ofStore]
  const areWhole = areOperations(clock, createId, readSettings, runAgentChat, ...ports)
  return areWhole && runtimeStore.runStore && runtimeStore.threadStore ? options : invalid('runtime ports are invalid')
}

/**
 * Adds the layout context to what the shared request code needs. The action contract, the
 * protected context and the parser of the answer all work from this one object.
 */
interface LayoutCall extends TaskCall {
  readonly layout: SelectedLayoutContext
}

export function createAssistantSelectedLayoutRuntimeV1(given: LayoutRuntimeOptions) {
  const options = readOptions(given)
  const { clock, productCoordinator, readSettings, recoveryPreflight, runAgentChat, runtimeStore } = options
  const { runStore, threadStore } = runtimeStore

  function now(): number {
    // The time must be a non-negative safe integer: 0 passes, while -1, 1.5 and NaN end in
    // CLOCK_INVALID.
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : failLayout('CLOCK_INVALID', 'clock is invalid')
  }
  const newId = (kind: string): string => fieldId(options.createId(kind), `${kind} id`, invalid, 160)
  const { active, notify, ...controls } = createActiveRuns({
    runtimeStore,
    code: `${LAYOUT_CODE}INVALID`,
    // The arrow looks up writes only when a stop is requested. writes is declared below and itself
    // needs notify from here, so naming writes.requestStop directly would touch the constant
    // before it has a value.
    requestStop: (scope) => writes.requestStop(scope),
  })
  // writes gets the checked now, not the raw clock, so a bad time fails there with the same fault.
  const writes = createTaskWrites({ clock: now, runtimeStore }, notify, LABELS)
  const { appendRunEvent } = writes

  // Asks the model once and returns the parsed plan with the ref of its call. Each step throws on
  // failure, so a returned plan has passed the preflight, the model check, the prompt check and
  // the parser.
  async function askForPlan(activity: ModelRunActivity, call: LayoutCall, previousCheckpointId?: string) {
    const { input, layout, run } = call
    const { scope } = activity
    const { signal } = activity.controller
    const checked = await recoveryPreflight.preflight({ scope, canvasReference: input.canvasRuntimeReference })
    if (checked.status !== 'ready') {
      failLayout('RECOVERY_PREFLIGHT_FAILED', checked.reasonCode ?? 'run memory is not whole')
    }
    // The same revision goes into the action contract and later into the parser, so the answer is
    // read against the goal that the model was shown.
    const goalRevision = run.goal.revision
    const requests = createTaskRequests(
      { clock: now, createId: newId, readSettings, runtimeStore },
      {
        actionContract: buildAssistantSelectedLayoutActionContractV1(layout, goalRevision),
        requiredContextText: buildAssistantSelectedLayoutProtectedContextV1(layout),
        ...PROCEDURE,
      },
    )
    const context = await requests.assemble(call, previousCheckpointId)
    const { modelCallRef, settings } = context
    // The context is stored before the provider is called, and the compaction that comes back is
    // needed to prepare the request.
    const compaction = await writes.persistContextCheckpoint(scope, context.assembled)
    // Settings are read again here because assembling and storing the context are awaited, and the
    // user's choice can change meanwhile. A context prepared for one model capability must not be
    // sent to another.
    if (!sameAssistantContextModelCapability(context.model, readContextModel(readSettings()))) {
      failLayout('CONTEXT_MODEL_CHANGED', 'the selected model changed while its context was prepared')
    }
    const { request, usage } = requests.prepare(call, context, compaction)
    const ofCall = { modelCallRef, modelPurpose: 'task' } as const
    // The recorder writes the reasoning items while the answer streams in. It calls onAccepted at
    // the first envelope it persists, so the accepted event marks a model that has begun to
    // answer, not a request that was merely sent.
    const recorder = createReasoningRecorder({
      scope,
      runStore,
      now,
      newId,
      onAccepted: () => appendRunEvent(scope, 'model-request-accepted', ofCall),
      onItem: () => notify(scope, 'item'),
    })
    const result = await runAgentChat(
      settings.model,
      request,
      settings.assistantId,
      settings.cloud,
      {
        signal,
        async onPromptPrepared(prepared) {
          // The digest of the prompt that the chat call prepared has to equal the one computed
          // with the request. Otherwise the stored context would no longer describe what the model
          // is given.
          if (prepared.promptDigest === usage.promptDigest) return
          failLayout('PROMPT_ASSEMBLY_CHANGED', 'the prompt changed after its context was stored')
        },
        drainProviderEnvelopes: recorder.drain,
      },
      recorder.consume as never,
    )
    // Finishing the recorder comes before the result is judged, so the thoughts received so far
    // are stored and closed even when the call turns out to be stopped or failed.
    const output = await recorder.finish()
    // A stop outranks the provider's own result: an aborted call that also reports ok as false
    // ends as CANCELED, not as PROVIDER_FAILED.
    if (signal.aborted) failLayout('CANCELED', 'the run was stopped')
    if (!result.ok) {
      // Only an exact true counts as an uncertain outcome. A missing flag makes it a plain
      // provider failure.
      const isUncertain = result.recoveryRequired === true
      failLayout(isUncertain ? 'PROVIDER_RECOVERY_REQUIRED' : 'PROVIDER_FAILED', asText(result.error))
    }
    const refuse = (text: string) => failLayout('PLAN_INVALID', text)
    const plan = parseAssistantSelectedLayoutModelOutputV1(output, layout, refuse, goalRevision)
    const evidenceDigest = selectedLayoutPlanDigest(plan)
    // Written only once the answer has parsed, so a refused plan leaves no completed event. The
    // event carries the digest of the plan, not the plan itself.
    await appendRunEvent(scope, 'model-request-completed', { ...ofCall, evidenceDigest })
    return { plan, modelCallRef }
  }

  /** The last words of a run that has prepared nothing. */
  async function explain(scope: RunScope, { aborted, recoveryRequired }: FailureClass): Promise<void> {
    // The id is made outside the repeated step, so each attempt appends the same message id and a
    // retry cannot introduce a second one.
    const messageId = newId('assistant-message')
    const threadScope = threadScopeOf(scope)
    await atCurrentCursor(ATTEMPTS, async () => {
      // Read inside the step, so that every attempt expects the cursor it has just seen. Without a
      // thread there is nothing to append to, and the step ends without an error.
      const thread = await threadStore.getThread({ scope: threadScope })
      if (!thread) return
      // An abort wins when the text is chosen: with both flags true the body is STOPPED, with
      // recoveryRequired alone it is UNCERTAIN, and with neither it is FAILED.
      await threadStore.appendMessage({
        expected: thread.cursor,
        message: {
          schema: 'assistant-thread-message-v1',
          scope: threadScope,
          messageId,
          role: 'assistant',
          body: aborted ? STOPPED : recoveryRequired ? UNCERTAIN : FAILED,
          source: 'run-final-answer',
          sourceRunId: scope.runId,
          attachmentRefs: [],
          createdAt: now(),
        },
      })
    })
    notify(scope, 'message')
  }

  // Takes a bound run from the model call to its prepared action. Errors from planning and
  // preparing are caught and settled here, so they do not reject the completion promise; an error
  // thrown while settling still does.
  async function work(activity: ModelRunActivity, call: LayoutCall, previousCheckpointId?: string): Promise<void> {
    const { scope } = activity
    const { assistantModeId } = call.input
    const { sceneRevision, selectedNodeRefs: selectedNodeIds } = call.layout
    try {
      const planned = await askForPlan(activity, call, previousCheckpointId)
      // planned brings both plan and modelCallRef, which complete the input that
      // prepareSelectedLayout asks for.
      const action = { scope, ...planned, selectedNodeIds, sceneRevision, assistantModeId }
      await productCoordinator.prepareSelectedLayout(action)
      // Nobody would be asked any more, and nobody else ends the run.
      if (activity.controller.signal.aborted) failLayout('CANCELED', 'the run was stopped')
      notify(scope, 'run')
    } catch (error) {
      // The same run goes on under its new goal.
      if (activity.superseded) return
      // The abort flag is passed beside the error because a stop can surface as whatever error the
      // interrupted step happened to throw. Task codes are renamed first, so the classifier sees
      // them under the layout prefix.
      const failure = classifyAssistantSelectedLayoutFailureV1(
        asLayoutFailure(error),
        activity.controller.signal.aborted,
      )
      await writes.settleFailed(scope, failure, () => explain(scope, failure))
    }
  }

  // Binds the run and then works on it, under the key of its thread among the active runs.
  async function run(
    input: ModelTaskInput,
    layout: SelectedLayoutContext,
    lifecycle: TaskLifecycle,
    onBound: (runId: string) => void,
  ): Promise<void> {
    // A lifecycle that names a run keeps that id; a new id is asked for only when there is none.
    const scope = runScope({ ...input.scope, runId: lifecycle.runId ?? newId('run') })
    const activity = createAssistantModelRunActivityV1(runtimeStore, scope)
    await activity.run(active, threadKeyOf(scope), async () => {
      const {
        previousCheckpointId,
        run: bound,
        thread,
      } = await prepareAssistantTaskRunV1({
        runtimeStore,
        threadIdentity: input.scope,
        runIdentity: scope,
        lifecycle,
        sourceMessageId: input.sourceMessageId,
        userMessage: input.userMessage,
        attachmentRefs: input.attachmentRefs,
        createdAt: now(),
        onUnavailable: invalid,
      })
      // Comes only after the preparation has succeeded, so a caller never gets the id of a run
      // that is not bound. If the preparation throws, onBound is not called and the promise of run
      // rejects.
      onBound(scope.runId)
      notify(scope, 'run')
      // run is the bound record from the preparation, and askForPlan takes the goal revision from
      // it.
      const call = { run: bound, thread, input, lifecycle, referenceAssets: [], layout }
      await work(activity, call, previousCheckpointId)
    })
  }

  return Object.freeze({
    /** Answers as soon as the run is bound to its thread. */
    async startSelectedLayout(taskInput: ModelTaskInput, taskLifecycle?: TaskLifecycle) {
      const input = cleanAssistantModelTaskInputV1(taskInput)
      const { attachmentRefs, safeCanvasSummary, userMessage } = input
      const layout = tryAssistantSelectedLayoutRequestV1(userMessage, attachmentRefs, safeCanvasSummary)
      // No run has been started at this point, so the caller is free to handle the task in another
      // way.
      if (!layout) return Object.freeze({ handled: false as const })
      const lifecycle = cleanAssistantTaskStartLifecycleV1(taskLifecycle, invalid)
      const bound = defer<string>()
      // Not awaited: the work goes on after the answer, and completion lets the caller wait for
      // its end.
      const completion = run(input, layout, lifecycle, bound.resolve)
      // The race lets a failure before binding reach the caller: completion rejects then, while
      // bound.promise alone would stay pending for ever. Should completion win by resolving, the
      // chained step still yields the run id and not undefined.
      const runId = await Promise.race([bound.promise, completion.then(() => bound.promise)])
      return Object.freeze({ handled: true as const, runId, completion })
    },
    ...controls,
  })
}
