import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import type { CanvasRuntimeReference } from '#shared/canvas/assistant/thread-runs/canvas-reference.ts'
import type { ExecutionModeChoice, ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { GoalRevisionTransition } from '../records/runs/types.ts'
import type { SubmissionMedia, ThreadMessage } from '../records/threads/types.ts'

// The port through which the chat reaches whatever carries out its tasks: the agent loop in this process, or runs of
// the cloud service. What the installed runtime does not offer is absent.

export type { CanvasRuntimeReference }

export interface ModelTaskInput {
  readonly scope: ThreadScope
  readonly sourceMessageId: string
  readonly userMessage: string
  readonly attachmentRefs: readonly string[]
  readonly canvasRuntimeReference: CanvasRuntimeReference
  readonly safeCanvasSummary: JsonObject
  readonly assistantModeId: AssistantRuntimeMode
  readonly capability: {
    readonly answerStreaming: 'native' | 'atomic-only'
    readonly reasoning: 'native' | 'summary' | 'none'
    readonly toolEvents: 'native' | 'none'
  }
  readonly executionMode?: ExecutionModeChoice
}

/** "queued" and "continue" name their run; a new task may. */
export interface TaskLifecycle {
  readonly mode: 'new' | 'queued' | 'continue'
  readonly runId?: string
}

/** Lives as long as the call, and is written nowhere. */
export interface EphemeralContext {
  /** The media of the message, resolved inside the canvas's folder. */
  readonly referenceAssets: readonly UnknownRecord[]
}

/** Answered once the run is bound to its thread; `completion` ends with the run's work. */
export interface StartedTask {
  readonly runId: string
  readonly completion?: Promise<unknown>
}

type StartTask = (input: ModelTaskInput, lifecycle: TaskLifecycle, context: EphemeralContext) => Promise<StartedTask>

interface OnRun {
  readonly scope: RunScope
}

/** `handled` is false for a run of another runtime. */
export type Handled<Fields = object> = { readonly handled: false } | ({ readonly handled: true } & Fields)

export interface RunProgress {
  readonly scope: ThreadScope
  readonly runId?: string
  readonly reason: 'run' | 'recovery' | 'item' | 'message'
}

export interface ModelTaskRuntime {
  readonly startTask?: StartTask
  readonly startComplexReadonly?: StartTask
  readonly runComplexReadonly: StartTask
  /** True when the agent loop of this process takes every new task. */
  readonly routesNewTasks?: boolean
  readonly cancelRun: (input: OnRun) => Promise<{ readonly ok: boolean; readonly status: string }>
  /** `cancelRun` also stops the cloud's side of a run. */
  readonly cancelIncludesProvider?: boolean
  readonly supersedeRun?: (
    input: OnRun & { readonly transition: GoalRevisionTransition },
  ) => Promise<{ readonly ok: boolean; readonly status: string }>
  readonly steerMainRun?: (
    input: OnRun & {
      readonly message: Pick<ThreadMessage, 'body' | 'attachmentRefs'> & { readonly sourceMessageId: string }
    },
  ) => Promise<Handled<{ readonly runId: string; readonly status: 'running' }>>
  readonly recoverMainRun?: (
    input: OnRun & { readonly trigger: string },
  ) => Promise<Handled<{ readonly status: string }>>
  readonly confirmAction?: (
    input: OnRun & {
      readonly confirmationId: string
      readonly decision: 'approve' | 'reject'
      readonly source?: string
    },
  ) => Promise<Handled>
  readonly amendGeneration?: (
    input: OnRun & { readonly confirmationId: string } & (
        | { readonly supplement: string }
        | { readonly selection: GenerationEdit }
      ),
  ) => Promise<Handled>
  readonly refreshGenerationQuote?: (input: OnRun & { readonly confirmationId: string }) => Promise<Handled>
  readonly amendMaterialLimit?: (
    input: OnRun & { readonly pauseId: string; readonly limitPoints: string },
  ) => Promise<Handled>
  /** Null when there is nothing to keep. */
  readonly prepareSubmissionMedia?: (
    input: OnRun & { readonly message: ThreadMessage },
    context: Partial<EphemeralContext>,
  ) => Promise<SubmissionMedia | null>
  readonly restoreSubmissionMedia?: (input: {
    readonly scope: ThreadScope
    readonly messageId: string
  }) => Promise<Partial<EphemeralContext>>
  /** Null when new tasks have no choice of their spending. */
  readonly readExecutionModes?: () => Promise<ExecutionModeOffer | null>
  /** Whether somebody here works on the run or waits for its user. */
  readonly ownsRun?: (input: OnRun) => boolean
  readonly subscribeProgress?: (listener: (progress: RunProgress) => void) => () => void
}
