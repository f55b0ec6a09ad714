/*
 * Checks a request to start a task and passes it to one of two carriers: a coordinator that may
 * settle it without a model, or the model runtime. The input is copied and cleaned first. The
 * coordinator is asked unless the task continues a run or the runtime routes new tasks itself.
 * What it does not handle becomes a frozen model input with a newly read canvas reference. The
 * options are checked once, at creation, but the routing flag is looked up on each start.
 */
import { deepFreeze, type JsonObject, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { cleanChoice, type ExecutionModeChoice } from '#shared/assistant/runtime/execution-modes.ts'
import { type AssistantRuntimeMode, normalizeAssistantRuntimeModeV1 } from '#shared/assistant/runtime/risk-policy.ts'
import type {
  CanvasRuntimeReference,
  EphemeralContext,
  ModelTaskInput,
  ModelTaskRuntime,
  StartedTask,
  TaskLifecycle,
} from '../model-task-runtime.ts'
import { attachmentList, fieldId, fieldText, type RefuseField } from '../task-fields.ts'
import { cleanAssistantTaskStartLifecycleV1 } from './task-run-lifecycle.ts'

// Every message that becomes work passes here. The answer comes as soon as a run is bound; the work goes on behind it.

const MAX_REFERENCE_ASSETS = 4
const REQUIRED_KEYS = ['scope', 'body', 'attachmentRefs', 'safeCanvasSummary', 'sourceMessageId'] as const
/**
 * All three keys must be present, even where the value is null.
 */
const OPTION_KEYS = ['canvasRuntimeReference', 'modelTaskRuntime', 'productCoordinator']

export interface TaskStart {
  readonly scope: ThreadScope
  readonly body: string
  readonly attachmentRefs: readonly string[]
  readonly safeCanvasSummary: JsonObject
  readonly sourceMessageId: string
  /** Absent for a new task. */
  readonly lifecycle?: TaskLifecycle
  readonly assistantModeId?: AssistantRuntimeMode
  readonly executionMode?: ExecutionModeChoice
}

export type TaskStartAnswer = StartedTask & {
  readonly handled: true
  /** Of a task that the page carries out without a model. */
  readonly status?: 'execute' | 'waiting-confirmation'
}

/** Carries out the requests that need no model. */
export interface ProductCoordinator {
  /**
   * Gets no execution mode: a start that names one is refused unless the runtime routes new tasks,
   * and in that case the coordinator is not asked.
   */
  readonly tryStartDeterministicMove: (
    input: Omit<TaskStart, 'executionMode'> & { readonly lifecycle: TaskLifecycle },
  ) => Promise<{ readonly handled: false } | TaskStartAnswer>
}

export interface TaskStarterNeeds {
  readonly canvasRuntimeReference: (scope: ThreadScope) => Promise<CanvasRuntimeReference>
  /**
   * Partial, because start copes with a missing method by failing with UNAVAILABLE.
   */
  readonly modelTaskRuntime: Partial<ModelTaskRuntime> | null
  readonly productCoordinator: ProductCoordinator | null
}

export interface TaskStarter {
  readonly start: (input: TaskStart, context?: Partial<EphemeralContext>) => Promise<TaskStartAnswer>
}

const starterError = (reason: 'INVALID' | 'UNAVAILABLE' | 'FAILED', text: string) =>
  codedError(`ASSISTANT_RUNTIME_TASK_STARTER_${reason}`, text)
const refuse: RefuseField = (text) => {
  throw starterError('INVALID', text)
}

function checkNeeds(needs: TaskStarterNeeds): void {
  if (!isPlainObject(needs)) refuse('task starter options must be a plain object')
  const keys = Object.keys(needs)
  // Equal length and every known key present together mean that there is no unknown key. The
  // runtime and the coordinator are not checked further, as start allows for their absence.
  if (keys.length !== OPTION_KEYS.length || !OPTION_KEYS.every((key) => keys.includes(key))) {
    refuse('task starter options are incomplete or contain unknown keys')
  }
  if (typeof needs.canvasRuntimeReference !== 'function') refuse('Canvas reference port is unavailable')
}

function readStart(input: TaskStart, routesNewTasks: boolean) {
  const record = snapshotExact(input, [...REQUIRED_KEYS, 'lifecycle', 'assistantModeId', 'executionMode'], {
    code: 'ASSISTANT_RUNTIME_TASK_STARTER_INVALID',
    label: 'task start input',
    requiredKeys: REQUIRED_KEYS,
  })
  const scope = threadScope(record.scope)
  const body = fieldText(record.body, 'task body', refuse)
  const sourceMessageId = fieldId(record.sourceMessageId, 'source message id', refuse)
  const assistantModeId = normalizeAssistantRuntimeModeV1(record.assistantModeId)
  // Only an absent key skips the cleaning; a key that is present goes through cleanChoice whatever
  // its value.
  const executionMode = 'executionMode' in record ? cleanChoice(record.executionMode) : undefined
  // Tested before the lifecycle is cleaned, so a request with both problems fails with
  // UNAVAILABLE, not INVALID.
  if (executionMode && !routesNewTasks) throw starterError('UNAVAILABLE', 'new execution mode is unavailable')
  const lifecycle = cleanAssistantTaskStartLifecycleV1(record.lifecycle, refuse)
  const attachmentRefs = attachmentList(record.attachmentRefs, 'attachment references are invalid', refuse)
  const safeCanvasSummary = record.safeCanvasSummary as JsonObject
  const task = { scope, body, attachmentRefs, safeCanvasSummary, sourceMessageId, lifecycle, assistantModeId }
  return { task, executionMode }
}

export function createAssistantRuntimeTaskStarterV1(needs: TaskStarterNeeds): TaskStarter {
  checkNeeds(needs)
  const { canvasRuntimeReference, productCoordinator } = needs
  const runtime = needs.modelTaskRuntime
  // Chosen once, at creation, with startComplexReadonly used only where startTask is missing.
  const startTask = runtime?.startTask ?? runtime?.startComplexReadonly
  // A function and not a constant, so a change of the flag on the runtime counts from the next
  // start on. Without a start method the flag has no effect.
  const routesNewTasks = () => Boolean(startTask) && runtime?.routesNewTasks === true

  async function start(input: TaskStart, { referenceAssets }: Partial<EphemeralContext> = {}) {
    const { task, executionMode } = readStart(input, routesNewTasks())
    const { body, lifecycle, safeCanvasSummary, ...rest } = task
    const assets: readonly UnknownRecord[] = Array.isArray(referenceAssets) ? referenceAssets : []
    // Anything but an array counts as no assets, and of six assets the first four are kept. They
    // travel in the context, beside the model input and not in it.
    const context = Object.freeze({ referenceAssets: Object.freeze(assets.slice(0, MAX_REFERENCE_ASSETS)) })

    // A continued task already has a model run, so it goes straight to the runtime.
    if (lifecycle.mode !== 'continue' && !routesNewTasks()) {
      const answer = await productCoordinator?.tryStartDeterministicMove?.(task)
      if (answer?.handled) return answer
    }
    // Tested only after the coordinator has had its turn, so requests that need no model still
    // work without a runtime.
    if (!startTask) throw starterError('UNAVAILABLE', 'model task runtime is unavailable')
    const modelInput: ModelTaskInput = deepFreeze({
      scope: rest.scope,
      sourceMessageId: rest.sourceMessageId,
      userMessage: body,
      attachmentRefs: rest.attachmentRefs,
      canvasRuntimeReference: await canvasRuntimeReference(rest.scope),
      safeCanvasSummary,
      assistantModeId: rest.assistantModeId,
      capability: { answerStreaming: 'native', reasoning: 'none', toolEvents: 'none' } as const,
      ...(executionMode && { executionMode }),
    })
    // The method was taken off its object, so call gives it the runtime as this again. An empty
    // answer becomes one without a run id and fails on the next line.
    const { runId, completion } = (await startTask.call(runtime, modelInput, lifecycle, context)) ?? {}
    if (!runId) throw starterError('FAILED', 'task runtime did not bind a run')
    // A run that nobody waits for must not end as an unhandled rejection.
    void completion?.catch(() => {})
    // The original promise is handed on, so a caller that does wait for the completion still sees
    // its rejection.
    return Object.freeze<TaskStartAnswer>({ handled: true, runId, ...(completion && { completion }) })
  }

  return Object.freeze<TaskStarter>({ start })
}
