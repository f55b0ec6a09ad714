import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { HostPage, MessageEvent } from '#desktop/host.ts'
import type { CanvasDraftPlan, CreatedDraftReadback } from '../../records/canvas-plans/draft-plan.ts'
import type { UserDecision } from '../../records/confirmations/types.ts'
import type { ImageCatalogChoices } from '../../records/generation/images/catalog.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { HarnessToolDefinition, HarnessToolOutcome, HarnessToolPreparation } from '../../records/tools/types.ts'
import type { GenerationAmendmentInput, RecoveryRecord } from '../generation/types.ts'
import type { CanvasSurfacePreparation, SurfaceHandle } from '../background-canvas/types.ts'

/** What a canvas tool knows of its canvas before it plans. */
export interface CanvasContext {
  readonly scopeKey: string
  readonly summary: SafeCanvasSummary
  readonly mediaCatalogFacts: UnknownRecord
  /** Absent when the canvas is ready. */
  readonly readiness?: 'busy' | 'image-unavailable'
  readonly defaultConfiguration?: DefaultConfiguration
  readonly imageChoices?: ImageCatalogChoices
}

export type DefaultConfiguration =
  | {
      readonly status: 'configured'
      readonly kind: 'image' | 'video' | 'audio'
      readonly selection: UnknownRecord & { readonly modelChoiceId: string; readonly specChoiceId: string }
    }
  | { readonly status: 'unavailable'; readonly kind: 'image' | 'video' | 'audio' }

/** One run's way to create a draft and prove it. */
export interface CanvasAppDomain {
  readonly readOverview: (scope: RunScope, source: ToolSource) => Promise<SafeCanvasSummary>
  readonly readContext: (scope: RunScope, source: ToolSource, signal?: AbortSignal) => Promise<CanvasContext>
  /** Nothing is added to a canvas that could not be read back afterwards. */
  readonly hasRoom: (source: ToolSource) => Promise<boolean>
  readonly run: (
    command: CanvasDraftPlan['command'],
    scope: RunScope,
    signal: AbortSignal | undefined,
    source: ToolSource,
  ) => Promise<UnknownRecord>
  readonly persist: (plan: CanvasDraftPlan, scope: RunScope) => Promise<'saved' | 'stale' | 'failed'>
  readonly presentVerified: (plan: CanvasDraftPlan) => Promise<void>
  readonly readCreated: (plan: CanvasDraftPlan) => Promise<CreatedDraftReadback | null>
}

/** A tool of the canvas, with what the run's other parts ask of it. */
export interface CanvasTool extends HarnessToolDefinition {
  /** Whether a recorded change was proven when it was recorded. */
  readonly verifyResult?: (
    prepared: HarnessToolPreparation | undefined,
    result: HarnessToolOutcome,
    references: readonly ExecutionReference[],
  ) => boolean | Promise<boolean>
  /** Takes the user's answer to one of this tool's questions. Undefined: the question is none of its own. */
  readonly confirm?: (answer: {
    readonly confirmationId: string
    readonly decision: UserDecision
    readonly source: 'user'
  }) => Promise<{ readonly stopTask: boolean } | undefined>
  /** Settles calls whose outcome was uncertain when the run ended. */
  readonly reconcile?: (signal: AbortSignal, recovery: RecoveryRecord) => Promise<readonly HarnessToolOutcome[]>
}

/** What the task runtime holds of one run's tools. */
export interface RunTools {
  /** In the order of the run's registry revision. */
  readonly tools: readonly HarnessToolDefinition[]
  readonly release: () => void
  /** Whether the recorded outcome is still the one that its tool can prove. */
  readonly verifyOutcome: (callId: string, outcome: HarnessToolOutcome) => Promise<boolean>
  readonly confirmTool: (input: {
    readonly confirmationId: string
    readonly decision: UserDecision
    readonly source: 'user'
  }) => Promise<{ readonly handled: boolean; readonly stopTask: boolean }>
  readonly amendMaterialLimit: (input: {
    readonly pauseId: string
    readonly limitPoints: string
    readonly source: 'user'
  }) => Promise<boolean>
  readonly amendGeneration: (input: GenerationAmendmentInput) => Promise<void>
  readonly refreshGenerationQuote: (confirmationId: string) => Promise<boolean>
  readonly authorizeImageRecovery: (recovery: RecoveryRecord) => Promise<void>
  /** Runs the recovery of every call that ended uncertain. */
  readonly reconcileOutcomes: (signal: AbortSignal, recovery: RecoveryRecord) => Promise<readonly HarnessToolOutcome[]>
  readonly finishImageRecovery: (recovery: RecoveryRecord) => Promise<void>
}

export interface BackgroundRun {
  readonly scope: RunScope
  readonly canvasKey: string
}

export interface RunToolsInput {
  readonly scope: RunScope
  readonly registryRevision: string
  /** Absent when the run's model takes no media. */
  readonly mediaCapability?: ProcessMediaCapability
  /** The page that started the run, while it still shows the canvas. Absent after a restart. */
  readonly page?: MessageEvent
  /** Whether the run is live: not ended, not stopped, not settled. */
  readonly isActive: () => Promise<boolean>
  /** Called when a tool has come on by itself. */
  readonly notify?: () => void
}

export interface Retirement {
  /** Resolves once the commands already sent to the page have settled. */
  readonly drain: () => Promise<void>
}

/** `mainCanvasApp`: one for the process. */
export interface MainCanvasApp {
  readonly createRunTools: (input: RunToolsInput) => Promise<RunTools>

  /** Whether the page shows this canvas and may still save it. */
  readonly holdsCanvas: (page: HostPage, canvas: CanvasScope) => boolean
  readonly readBackgroundRuns: (canvas: CanvasScope) => Promise<readonly BackgroundRun[]>
  readonly hasBackgroundRuns: () => Promise<boolean>
  readonly prepareBackgroundSurface: (scope: RunScope, destination: MessageEvent) => Promise<CanvasSurfacePreparation>
  /** The runtime's channel calls it when it has bound the shown page to a canvas. */
  readonly attachVisible: (page: MessageEvent, canvas: CanvasScope, bindingRevision: number) => void
  readonly attachBackground: (page: MessageEvent, canvas: CanvasScope, bindingRevision: number) => void
  readonly retireSender: (pageId: number) => Retirement
  readonly revokeSenderId: (pageId: number) => void
  readonly bindBackgroundAcquirer: (acquire: BackgroundAcquirer) => void
  /** Resolves when the handoff of this canvas is over. Undefined: there is none. */
  readonly handoffOf: (canvas: CanvasScope) => Promise<void> | undefined
  readonly withHandoff: <Result>(canvases: readonly CanvasScope[], operation: () => Promise<Result>) => Promise<Result>
  readonly requestNavigationSave: (page: MessageEvent, canvas: CanvasScope) => NavigationSave
  readonly dispose: () => void
}

export type BackgroundAcquirer = (scope: RunScope) => Promise<null | { readonly kind: 'visible' } | SurfaceHandle>

export interface NavigationSave {
  readonly requestId: string
  /** Whether the page confirmed that everything on the screen is saved. */
  readonly saved: Promise<boolean>
  readonly settle: () => void
  /** Null for a canvas that is too large to be read back: there the page's word has to do. */
  readonly readOriginal: () => Promise<WorkflowPayload | null>
}
