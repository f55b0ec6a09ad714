import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import type { MjActionOperation } from '#shared/models/midjourney/assistant-action-settings.ts'
import type { GenerationTaskHandle } from '#shared/models/protocols/run-v2/replies.ts'
import type { MessageEvent } from '#desktop/host.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { SubmitHook } from '#main/generation/runs/v2/run/run-request.ts'
import type { UserDecision } from '../../records/confirmations/types.ts'
import type { ImageCatalogChoices } from '../../records/generation/images/catalog.ts'
import type { MainGenerationPlan, PlanIdentity } from '../../records/generation/plan.ts'
import type { GenerationResult, MaterializedGeneration, VoiceConsentRow } from '../../records/generation/types.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { ActorWork, CanvasEnvironment } from '../canvas-tools/broker.ts'
import type { CanvasContext, DefaultConfiguration } from '../canvas-tools/types.ts'

/** The id of a recovery that the user started. */
export interface RecoveryRecord {
  readonly recoveryId?: string
}

export type GenerationAmendmentInput = {
  readonly confirmationId: string
  readonly messageId: string
} & ({ readonly supplement: string } | { readonly selection: GenerationEdit })

export interface RuntimeTask {
  readonly nodeId: string
  readonly kind: MediaKind
  readonly taskId: string
}

export interface ExecutionOptions {
  /** Heard, not awaited. */
  readonly onRuntimeTask?: (task: RuntimeTask) => void
  /** Awaited: the task is in the journal and on the saved node before the run goes on. */
  readonly acceptTask?: (task: RuntimeTask) => Promise<void>
  readonly recoverTaskId?: string
  readonly recoverOnly?: boolean
  readonly recoveryId?: string
  readonly signal?: AbortSignal
}

/** What the canvas tool knows of its target; a "task-node-reference-v1" may name any node of the run's scope. */
export interface GenerationTarget {
  readonly nodeId: string
  readonly dataDigest?: string
  readonly referenceKind?: 'task-node-reference-v1'
  readonly scope?: RunScope
  readonly layoutOrigin?: unknown
}

export type PreparedGeneration = MainGenerationPlan | { readonly voiceConsent: VoiceConsentRow }

/** The canvas side of one generation. True and non-null answers are proven on the saved canvas. */
export interface GenerationDomain {
  readonly prepare: (
    source: ToolSource,
    target: GenerationTarget,
    signal: AbortSignal,
    consentedPlan?: MainGenerationPlan,
  ) => Promise<PreparedGeneration>
  readonly reserveAndVerify: (plan: MainGenerationPlan) => Promise<boolean>
  readonly execute: (plan: MainGenerationPlan, options: ExecutionOptions) => Promise<GenerationResult>
  readonly acceptTaskAndVerify: (plan: MainGenerationPlan, taskId: string) => Promise<boolean>
  readonly releaseAndVerify: (plan: MainGenerationPlan, phase: 'failed' | 'rejected' | 'released') => Promise<boolean>
  readonly verifyReleased: (plan: MainGenerationPlan) => Promise<boolean>
  readonly pause: (plan: MainGenerationPlan) => Promise<boolean>
  readonly installAndVerify: (
    plan: MainGenerationPlan,
    materialized: MaterializedGeneration,
    signal?: AbortSignal,
  ) => Promise<ExecutionReference | null>
  readonly verifyInstalled: (plan: MainGenerationPlan, materialized: MaterializedGeneration) => Promise<boolean>
  readonly confirmVoiceConsent: (
    source: ToolSource,
    consentId: string,
    decision: UserDecision,
  ) => Promise<VoiceConsentRow>
  readonly captureRecoveryPresentation?: (plan: MainGenerationPlan, signal?: AbortSignal) => Promise<number | null>
  readonly presentRecovered?: (
    plan: MainGenerationPlan,
    materialized: MaterializedGeneration,
    revision: number | null,
    recoveryId: string,
    signal?: AbortSignal,
  ) => Promise<void>
}

/** Reads the original bytes of reference media while the run may still be charged for them. */
export interface ReferenceAuthority {
  readonly capture: () => Promise<NodeExecutionRequest>
  readonly assertActive: () => Promise<void>
}

export type GenerationQuote =
  | {
      readonly ok: true
      readonly quote: { readonly quoteKind: 'exact' | 'upper_bound'; readonly costPoints: number }
      readonly modelBinding: ModelBinding
      readonly imageChoices?: ImageCatalogChoices
      readonly imageRun?: MainGenerationPlan['imageRun']
      readonly generationRun?: MainGenerationPlan['generationRun']
    }
  | { readonly voiceConsent: VoiceConsentRow }
  /** `reason`: the service's refusal as a sentence for the model. */
  | { readonly ok: false; readonly error: string; readonly reason?: string }

/** The cloud side. Anything that can cost points first compares account and model with the run's. */
export interface GenerationExecution {
  readonly bindExecution: (port: GenerationExecutionPort) => void
  readonly quote: (
    work: ActorWork,
    plan: MainGenerationPlan,
    signal: AbortSignal,
    context?: CanvasContext,
    /** Takes the canvas anew for one short local step. */
    reacquire?: <Result>(step: (work: ActorWork) => Promise<Result>) => Promise<Result>,
  ) => Promise<GenerationQuote>
  readonly execute: (
    work: ActorWork,
    plan: MainGenerationPlan,
    options: ExecutionOptions & { readonly releaseCanvasBeforeNetwork?: () => void },
  ) => Promise<GenerationResult>
  readonly readSaved: (
    plan: MainGenerationPlan,
    taskId: string,
    environment: CanvasEnvironment,
  ) => Promise<{ readonly status: 'found'; readonly result: GenerationResult } | { readonly status: string }>
  readonly finalizeSaved: (
    plan: MainGenerationPlan,
    result: GenerationResult,
    environment: CanvasEnvironment,
  ) => Promise<boolean>
  readonly commit: (event: MessageEvent, plan: MainGenerationPlan, result: GenerationResult) => Promise<boolean>
  readonly verifyAssets: (rootPath: string, result: GenerationResult) => Promise<boolean>
  readonly readFailureMessage: (plan: MainGenerationPlan) => Promise<string | undefined>
  readonly readMediaIntent: (source: ToolSource) => Promise<MainGenerationPlan | undefined>
  readonly confirmVoiceConsent: GenerationDomain['confirmVoiceConsent']
  readonly readDefaultConfiguration: (
    source: ToolSource,
    context: CanvasContext,
    signal?: AbortSignal,
  ) => Promise<DefaultConfiguration | undefined>
  readonly qualifyImageContext: (
    source: ToolSource,
    context: CanvasContext,
    signal?: AbortSignal,
  ) => Promise<ImageCatalogChoices>
  readonly verifyDraftImageSelection: (plan: unknown, signal?: AbortSignal) => Promise<boolean>
  readonly readMidjourneyAction: (source: ToolSource, node: unknown, signal?: AbortSignal) => Promise<MjActionOperation>
}

/** The application's one submission owner and result runtime, bound once. */
export interface GenerationExecutionPort {
  readonly runDesktopNodeExecution: (...args: readonly unknown[]) => Promise<unknown>
  readonly runWithExecutor: (...args: readonly unknown[]) => Promise<unknown>
  readonly generationResultRuntime: Readonly<
    Record<
      | 'commit'
      | 'prepare'
      | 'prepareGenerationRun'
      | 'executePrepared'
      | 'readHarnessSealedOutcome'
      | 'finalizeHarnessSavedOutcome',
      (...args: readonly unknown[]) => Promise<unknown>
    >
  >
}

/** The final admission: the create leaves only through it, and the canvas is handed back right after. */
export interface SubmissionHooks {
  readonly withRuntimeSubmit: SubmitHook
  readonly releaseCanvasBeforeNetwork?: () => void
  readonly signal?: AbortSignal
}

/** One protocol's way to run a quoted plan. Image runs and the second protocol answer alike. */
export interface PlanExecutor {
  readonly run: (
    plan: MainGenerationPlan,
    request: NodeExecutionRequest,
    hooks: SubmissionHooks,
    options: Pick<ExecutionOptions, 'recoverOnly' | 'recoveryId' | 'acceptTask' | 'signal'>,
  ) => Promise<GenerationResult & { readonly executionIdentity: PlanIdentity }>
  readonly recoverIdentity: (
    plan: MainGenerationPlan,
    acceptTask: ExecutionOptions['acceptTask'],
    signal?: AbortSignal,
  ) => Promise<{ readonly closedWithoutTask: true } | { readonly handle?: Pick<GenerationTaskHandle, 'taskId'> }>
}
