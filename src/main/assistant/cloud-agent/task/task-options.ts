/*
 * Describes what the runtime of cloud tasks needs from outside and checks it before any task
 * starts. The options are first reduced to an exact set of keys, then the functions and ports they
 * hold are tested, down to the single store operations. Faults found here and elsewhere in a task
 * are thrown through one helper, which gives them codes with a common prefix so that they can be
 * classified later.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { ChatResult } from '../../context/chat/answer-delivery.ts'
import type { AgentChat } from '../../context/chat/agent-chat.ts'
import type { CapturingRuntime } from '../../store/router/run-storage.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { CanvasRuntimeReference } from '../../tasks/model-task-runtime.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ExecutionBridge } from '../runtime/tool-calls.ts'
import { areOperations, exactOptions } from './exact-options.ts'
import { TASK_CODE } from './failure-classes.ts'

export type TaskSettings = Pick<DesktopSettings, 'model' | 'cloud' | 'assistantId' | 'coreAssistant'>

/** A turn with the assistant's model; a task's goes to whoever owns the cloud runs. */
export type TaskChat = (
  modelSettings: DesktopSettings['model'],
  request: UnknownRecord,
  assistantId: DesktopSettings['assistantId'],
  cloudSettings: DesktopSettings['cloud'],
  options: NonNullable<AgentChat['options']>,
  onEnvelope: AgentChat['onEnvelope'],
) => Promise<ChatResult>

export interface TaskRuntimeStore
  extends CapturingRuntime, Pick<RuntimeStore, 'createAndBindRun' | 'settleRunAndThread'> {
  readonly threadStore: RuntimeStore['threadStore']
  readonly runStore: RuntimeStore['runStore']
  /**
   * May be absent. Whoever reads a start descriptor has to cope with that, as the requests do by
   * falling back to the mode in the input.
   */
  readonly providerProcessRuns?: Pick<ProviderProcessRunStore, 'readStartDescriptor'>
}

export interface TaskRuntimeOptions {
  readonly clock: () => number
  readonly createId: (kind: string) => string
  /** Checked for the sake of its callers: the calls of a cloud run reach it through that run's own runtime. */
  readonly executionBridge: Pick<ExecutionBridge, 'execute'>
  /**
   * A function and not a value, because the settings may change between two model calls; each
   * assembled call reads them afresh.
   */
  readonly readSettings: () => TaskSettings
  readonly recoveryPreflight: {
    readonly preflight: (input: {
      readonly scope: RunScope
      readonly canvasReference: CanvasRuntimeReference
    }) => Promise<{ readonly status: string; readonly reasonCode?: string }>
  }
  readonly runAgentChat: TaskChat
  readonly runtimeStore: TaskRuntimeStore
}

/**
 * These are the endings of error codes, put behind TASK_CODE. Classification goes by the resulting
 * string, so renaming one here changes how a failure is reported.
 */
export type TaskFault =
  | 'INVALID'
  | 'RUN_MISSING'
  | 'CLARIFICATION_INVALID'
  | 'CLARIFICATION_RECOVERY_REQUIRED'
  | 'CONTEXT_COMPACTION_INSUFFICIENT'
  | 'CONTEXT_INVALID'
  | 'CONTEXT_MODEL_CHANGED'
  | 'PROMPT_ASSEMBLY_CHANGED'
  | 'PROMPT_ASSEMBLY_FAILED'
  | 'PROVIDER_FAILED'
  | 'PROVIDER_TOOL_RECOVERY_REQUIRED'
  | 'RECOVERY_PREFLIGHT_FAILED'

/**
 * Throws and so never returns. Without a cause no options are passed at all, instead of options
 * holding an undefined cause.
 */
export function failTask(fault: TaskFault, text: string, cause?: unknown): never {
  throw codedError(`${TASK_CODE}${fault}`, text, cause === undefined ? undefined : { cause })
}

/**
 * Usable wherever a callback for bad input is expected. Its result type is never, so it can stand
 * in an expression without widening the type of the other branch.
 */
export const invalidTask = (text: string): never => failTask('INVALID', text)

/**
 * Has to name the same seven options as TaskRuntimeOptions; an option added there must be added
 * here too.
 */
const KEYS = [
  'clock',
  'createId',
  'executionBridge',
  'readSettings',
  'recoveryPreflight',
  'runAgentChat',
  'runtimeStore',
] as const
const TEXTS = {
  plain: 'runtime options must be a plain data object',
  exact: 'runtime options are incomplete or contain unknown keys',
}

/**
 * Checks from the outside in: the keys first, then the plain functions, the two ports with one
 * operation each, and last the store. The first failed check throws, so its text names the
 * outermost problem.
 */
export function exactAssistantModelTaskRuntimeOptionsV1(given: TaskRuntimeOptions): TaskRuntimeOptions {
  const options = exactOptions(given, KEYS, TEXTS, invalidTask)
  const { clock, createId, executionBridge, readSettings, recoveryPreflight, runAgentChat, runtimeStore } = options
  if (!areOperations(clock, createId, readSettings, runAgentChat)) invalidTask('runtime function ports are invalid')
  // Optional chaining turns a missing port into an undefined operation, so it reaches the check
  // instead of failing with a bare TypeError.
  if (!areOperations(executionBridge?.execute)) invalidTask('execution bridge port is invalid')
  if (!areOperations(recoveryPreflight?.preflight)) invalidTask('recovery preflight port is invalid')
  // The empty objects serve the same end: a missing store or part of it yields undefined
  // operations, which are then refused together. The optional providerProcessRuns is not among
  // them.
  const { createAndBindRun, runStore, settleRunAndThread, threadStore } = runtimeStore ?? {}
  const { appendEvent, appendItemDelta, completeItem, getRun, readItems, startItem } = runStore ?? {}
  const { appendMessage, finalizeContextCheckpoint, getContextCheckpoint } = threadStore ?? {}
  const { getLatestContextCheckpoint, prepareContextCheckpoint, verifyMessageCommit } = threadStore ?? {}
  // Two operations of the store itself, six of its runs and six of its threads. They are taken out
  // for this check alone; the caller gets the options object, not these loose functions.
  const areWhole = areOperations(
    createAndBindRun,
    settleRunAndThread,
    appendEvent,
    appendItemDelta,
    completeItem,
    getRun,
    readItems,
    startItem,
    appendMessage,
    finalizeContextCheckpoint,
    getContextCheckpoint,
    getLatestContextCheckpoint,
    prepareContextCheckpoint,
    verifyMessageCommit,
  )
  return areWhole ? options : invalidTask('runtime store ports are invalid')
}
