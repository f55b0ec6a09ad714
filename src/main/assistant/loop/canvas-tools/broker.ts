import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { DraftCommand } from '#shared/assistant/plans/draft-command.ts'
import type { MainFrameDelivery } from '#shared/canvas/derived/frame-result.ts'
import type { AssistantGenerationDelivery, AssistantGenerationReservation } from '#shared/assistant/generation/types.ts'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { HostFrame, HostPage, MessageEvent } from '#desktop/host.ts'
import type { MutationPlan } from '../../records/canvas-plans/write-plan.ts'
import type { RecoveredResult } from '../../records/presentation/recovered-focus.ts'

export interface FocusCue {
  readonly cueId: string
  readonly targetNodeIds: readonly string[]
  readonly userInteractionRevision: number
  readonly presentation: 'inspect' | 'edit-prompt'
  readonly centerTargets?: true
}

export interface SaveCommand {
  readonly executionKey: string
  readonly receiptId: string
  readonly canvasTransactionId: string
}

interface Command<Payload, Answer> {
  readonly payload: Payload
  readonly answer: Answer
}

interface SavedAnswer {
  readonly saved: boolean
}

/** Every request that the loop sends to the page of a canvas, with the members of the answer that its senders read. */
export interface CanvasCommands {
  readonly context: Command<
    undefined,
    { readonly summary: SafeCanvasSummary; readonly mediaCatalogFacts: UnknownRecord }
  >
  readonly create: Command<DraftCommand, { readonly receiptId?: string; readonly userInteractionRevision?: number }>
  readonly save: Command<SaveCommand, { readonly status: string }>
  readonly mutate: Command<
    MutationPlan,
    {
      readonly status: string
      readonly stage?: string
      readonly receiptId?: string
      readonly userInteractionRevision?: number
    }
  >
  readonly focus: Command<FocusCue, unknown>
  readonly 'focus-state': Command<undefined, { readonly userInteractionRevision: number }>
  readonly frames: Command<MainFrameDelivery, SavedAnswer>
  readonly 'query-capture': Command<QueryCaptureRequest, UnknownRecord>
  readonly generation: Command<AssistantGenerationDelivery, SavedAnswer>
  readonly 'generation-accepted': Command<
    { readonly reservation: AssistantGenerationReservation; readonly taskId: string },
    SavedAnswer
  >
  readonly 'generation-pause': Command<{ readonly reservation: AssistantGenerationReservation }, SavedAnswer>
}

export type CanvasCommandKind = keyof CanvasCommands

/** The source check that a command has to pass: see the tool source reader. */
export type CommandMode = 'prepare' | 'execute' | 'recover'

export interface CanvasEnvironment {
  readonly rootPath: string
  readonly storageKind: 'personal' | 'project'
  readonly canvasId: string
  readonly workflowFileName: string
  readonly workflowScopeKey: string
}

export interface ActorWork {
  readonly event: MessageEvent
  /** Rejects once the page is no longer the canvas's actor. */
  readonly assertCurrent: () => Promise<void>
  /** Given with `localUntilNetwork`: hands the canvas back before the first request leaves. */
  readonly releaseCanvas?: () => void
}

export interface ActorOptions {
  readonly signal?: AbortSignal
  readonly localUntilNetwork?: boolean
}

/** The one way from a tool to its canvas. Proof comes from the saved file, never from an answer. */
export interface CanvasBroker {
  readonly request: <Kind extends CanvasCommandKind>(
    source: ToolSource,
    kind: Kind,
    payload: CanvasCommands[Kind]['payload'],
    signal?: AbortSignal,
    /** What a recovery has verified, to be shown after the run has ended. */
    recovery?: RecoveredResult,
  ) => Promise<CanvasCommands[Kind]['answer']>
  readonly withActor: <Result>(
    source: ToolSource,
    mode: CommandMode,
    operation: (work: ActorWork) => Promise<Result>,
    options?: ActorOptions,
  ) => Promise<Result>
  /** Makes sure of a readback handle, and that no save of the root is half done. Every read follows it at once. */
  readonly ensureOriginalFile: (source: ToolSource, mode?: 'prepare') => Promise<void>
  readonly readOriginal: (scope: RunScope) => WorkflowPayload
  readonly environment: (scope: RunScope) => CanvasEnvironment
  /** Whether the file may still grow and be read back. */
  readonly hasRoom: (scope: RunScope) => boolean
}

/** The page that carries out the commands of one canvas. */
export interface CanvasActor {
  readonly sender: HostPage
  readonly frame: HostFrame
  readonly canvas: CanvasScope
  /** Of the page's runtime binding. */
  readonly revision: number
  readonly kind: 'visible' | 'background'
}

export interface PendingCommand {
  readonly requestId: string
  readonly source: ToolSource
  readonly actor: CanvasActor
  /** In which the call's source held when the command was sent. */
  readonly mode: CommandMode
  readonly committedWrite: boolean
  claimed: boolean
  /** Nobody waits for it any more. */
  clientAborted: boolean
}

/** In rising order. Reads share a canvas; a write holds it against writes; a handoff against everything. */
export const LEASE_KINDS = ['read', 'write', 'handoff'] as const
export type LeaseKind = (typeof LEASE_KINDS)[number]

export interface CanvasLease {
  readonly release: () => void
}

/** Leases by the digest of the canvas scope. */
export interface CanvasLeaseTable {
  /**
   * Several canvases are taken once each, in sorted order, so that no two handoffs wait for each other. With `within`
   * a lease of the same call is entered again instead of waited for.
   */
  readonly acquire: (
    canvasDigests: readonly string[],
    kind: LeaseKind,
    options?: { readonly signal?: AbortSignal; readonly within?: CanvasLease; readonly timeLimitMs?: number },
  ) => Promise<CanvasLease>
}

/** Reads one canvas file at the root that it was captured from, whatever its page shows by now. */
export interface CanvasReadback {
  /** Resolves once no save of the root is half done. A read has to follow it at once. */
  readonly settled: () => Promise<void>
  /** False for a file that is too large to be read back. */
  readonly isReadable: () => boolean
  readonly hasRoom: () => boolean
  readonly environment: () => CanvasEnvironment
  readonly read: () => WorkflowPayload
}
