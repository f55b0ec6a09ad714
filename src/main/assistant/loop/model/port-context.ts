/*
 * Declares what a run's model port is given and what its parts hand one another; the declarations
 * are types alone. The options come from outside and extend those of the port's state.
 * `PortContext` joins them with the state, the service and the codec, so that a part such as the
 * controls takes one argument for all of them.
 */
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import type {
  ModelTurnCapability,
  ProcessMediaCapability,
  TaskBudget,
  TurnEvent,
  TurnInput,
  TurnMessage,
  UserPart,
} from '#shared/assistant/model/wire-records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { NameSettings } from '../../records/generation/amendments.ts'
import type { GoalInputs } from '../../records/goals/types.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type { Snapshot } from '../../records/harness/snapshot.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'
import type { AppliedMessage } from '../goals/continuation-messages.ts'
import type { ToolSourceRegistry } from '../kernel/tool-source.ts'
import type { ModelHttp, ModelService } from './model-service.ts'
import type { ModelPortState, PortRunStore, PortStateOptions } from './port-state.ts'

// What the parts of a run's model port share.

export interface ModelRunStore extends PortRunStore {
  readonly readHarnessGoalInputs: (input: { readonly scope: RunScope }) => Promise<Snapshot<GoalInputs>>
  readonly readHarnessGenerations: (input: { readonly scope: RunScope }) => Promise<Snapshot<MainGenerationState>>
}

export interface ToolMediaOutcome {
  readonly callId: string
  readonly outcome: HarnessToolOutcome
}

/** Gives the media that messages name to the service, and binds them to the turn's input. */
export interface ModelMediaInput {
  readonly processInput: ProcessMediaCapability
  /** Adds media and their protocol; the messages stay as they are. */
  readonly prepare: (input: TurnInput, earlier: readonly TurnInput[], signal: AbortSignal) => Promise<TurnInput>
  /**
   * Takes several outcomes together and promises nothing in its type, while `prepareToolMedia`
   * works on one call at a time and can be aborted.
   */
  readonly validateToolMedia?: (outcomes: readonly ToolMediaOutcome[]) => unknown
  /** Gives the asset ids. */
  readonly prepareToolMedia?: (
    callId: string,
    outcome: HarnessToolOutcome,
    signal: AbortSignal,
  ) => Promise<readonly string[]>
}

/**
 * The last form has no `type`, so test `'type' in notice` or `'event' in notice` before reading
 * either field.
 */
export type PortNotice =
  | { readonly type: 'model-acknowledged'; readonly localTurnId: string }
  | { readonly type: 'model-confirmation' | 'context-preparation' }
  | { readonly localTurnId: string; readonly event: TurnEvent }

/**
 * Scope, store and clock come from `PortStateOptions`, here with a store that can also read goal
 * inputs and generations.
 */
export interface ModelTurnPortOptions extends PortStateOptions<ModelRunStore> {
  readonly http: ModelHttp
  readonly appId: string
  readonly modelId: string
  /** Frozen with the run. It alone chooses the wire. */
  readonly capability: ModelTurnCapability
  readonly registry: ToolSourceRegistry
  /**
   * Reference and budget come in one answer, so they belong to the same run, model and capability.
   */
  readonly readAuthorization: (input: {
    readonly scope: RunScope
    readonly run: AssistantRun
    readonly modelId: string
    readonly capability: ModelTurnCapability
  }) => Promise<{ readonly authorizationRef: string; readonly budget: TaskBudget }>
  readonly buildInitialMessages: (input: {
    readonly scope: RunScope
    readonly run: AssistantRun
    readonly signal: AbortSignal
  }) => Promise<readonly TurnMessage[]>
  /** Exactly true: the recorded outcome is the tool's own. */
  readonly verifyToolOutcome: (scope: RunScope, callId: string, outcome: HarnessToolOutcome) => Promise<unknown>
  /**
   * Optional here but required in `PortContext`, so the parts can call that one without a test.
   */
  readonly notify?: (notice: PortNotice) => void
  readonly mediaInput?: ModelMediaInput
  /** Reads which media the model has seen. */
  readonly observeMedia?: (signal: AbortSignal) => Promise<unknown>
  readonly resolveGoalInput?: (message: AppliedMessage, signal: AbortSignal) => Promise<readonly UserPart[]>
  readonly nameSettings?: NameSettings
}

/**
 * One run's parts should share a single `state`: it holds the write queue and the session as last
 * written, and two states for one run would not know of each other's writes.
 */
export interface PortContext {
  readonly options: ModelTurnPortOptions
  readonly state: ModelPortState<ModelRunStore>
  readonly service: ModelService
  readonly codec: ModelCodec
  /**
   * The key has to be given even without media, then as undefined.
   */
  readonly processInput: ProcessMediaCapability | undefined
  readonly notify: (notice: PortNotice) => void
}
