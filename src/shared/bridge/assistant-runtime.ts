import type { CanvasScope, RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import type { ExecutionModeChoice } from '#shared/assistant/runtime/execution-modes.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import type { UndoRecovery } from '#shared/assistant/undo/types.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, literal, refuse, safeInteger, text } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ThreadProjection } from './assistant-projection.ts'

// What a page may ask of the assistant. Every command is answered with the projection after it; a notice says that
// the projection has changed since, and nothing else.

interface OnThread {
  readonly scope: ThreadScope
}

interface OnRun {
  readonly scope: RunScope
}

/** What a command that starts or continues work takes along. */
interface WorkContext {
  readonly safeCanvasSummary: JsonObject
  readonly assistantModeId?: AssistantRuntimeMode
}

export interface ActionOutcome {
  readonly status: string
  readonly mutationCount: number
  readonly summary: string
  readonly executionKey?: string
  readonly readbackDigest?: string
}

export interface ActionResult extends ActionOutcome {
  readonly actionId?: string
  readonly receiptId?: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly undoRecovery?: UndoRecovery
}

/** The key of a canvas action that a run of the cloud service asked for. */
interface ProviderCanvasAction extends OnRun {
  readonly actionRef: string
  readonly executionKey: string
  readonly intentDigest: string
}

export interface ProviderCanvasReport extends ActionOutcome {
  readonly protocol: 'assistant-provider-canvas-tool-report-v1'
  readonly tool: 'tessary_canvas_move_selected' | 'tessary_canvas_arrange_selected' | 'tessary_canvas_create_node'
  readonly intentDigest: string
  /** Of a change that did not come about. */
  readonly code?: string
  /** These prove a change, and are there for nothing else. */
  readonly receiptId?: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly undoRecovery?: UndoRecovery
  /** The canvas right after the change, for the next call. */
  readonly continuationContext?: CreationContext
}

export interface Command<Fields, Status extends string> {
  readonly fields: Fields
  readonly status: Status
}

/** The fields of each command beside its `type`, and the statuses with which it succeeds. */
export interface RuntimeCommands {
  /** Makes the thread when it is missing. On a thread at work the message waits for the user's choice. */
  readonly submit: Command<
    OnThread &
      WorkContext & {
        readonly sourceMessageId: string
        readonly body: string
        readonly attachmentRefs: readonly string[]
        /** The media among the attachments, at most four. */
        readonly referenceAssets?: readonly JsonObject[]
        readonly executionMode?: ExecutionModeChoice
      },
    'started' | 'waiting-choice'
  >
  readonly 'choose-submission': Command<
    OnThread & WorkContext & { readonly submissionId: string; readonly choice: 'steer' | 'queued-task' | 'new-thread' },
    'steered' | 'queued' | 'new-thread'
  >
  readonly 'update-queue': Command<
    OnThread & { readonly submissionId: string; readonly command: 'cancel' | 'move-up' | 'move-down' },
    'updated'
  >
  readonly 'start-next': Command<OnThread & WorkContext, 'started' | 'empty' | 'active-run'>
  readonly 'answer-clarification': Command<
    OnRun & WorkContext & { readonly clarificationId: string; readonly optionId?: string; readonly text?: string },
    'answered' | 'failed'
  >
  readonly 'cancel-run': Command<OnRun, string>
  readonly 'resume-run': Command<OnRun, string>
  readonly 'amend-generation': Command<
    OnRun & { readonly confirmationId: string } & (
        | { readonly supplement: string }
        | { readonly selection: GenerationEdit }
      ),
    'updated'
  >
  readonly 'refresh-generation-quote': Command<OnRun & { readonly confirmationId: string }, 'updated'>
  readonly 'amend-material-limit': Command<
    OnRun & { readonly pauseId: string; readonly limitPoints: string },
    'updated'
  >
  readonly 'confirm-action': Command<
    OnRun & { readonly confirmationId: string; readonly decision: 'approve' | 'reject' },
    string
  >
  readonly 'report-action-result': Command<
    OnRun & { readonly authorizationId: string; readonly result: ActionResult },
    'succeeded' | 'failed' | 'recovery-required'
  >
  /** Takes back what the run did on the canvas. The page carries out the undo that the projection then names. */
  readonly 'request-undo': Command<OnRun, 'execute'>
  readonly 'report-undo-result': Command<
    OnRun & { readonly undoTransactionId: string; readonly result: ActionOutcome },
    'succeeded' | 'failed' | 'recovery-required'
  >
  readonly 'copy-thread': Command<
    { readonly sourceScope: ThreadScope; readonly targetCanvasScope: CanvasScope; readonly throughMessageId?: string },
    'updated'
  >
  /** Old conversations, as the canvas file and the older stores hold them. */
  readonly 'import-legacy': Command<
    { readonly source: UnknownRecord & { readonly canvasScope: CanvasScope } },
    'updated'
  >
  readonly 'read-run': Command<OnRun & { readonly limit: number; readonly before?: string }, 'ready'>
  /** Without a thread: with the one that was active last. */
  readonly 'open-canvas': Command<{ readonly canvasScope: CanvasScope; readonly threadId?: string }, 'ready'>
  readonly 'read-thread': Command<OnThread & { readonly beforeMessageId?: string }, 'ready'>
  readonly 'rename-thread': Command<OnThread & { readonly title: string }, 'updated'>
  readonly 'archive-thread': Command<OnThread, 'updated'>
  readonly 'delete-thread': Command<OnThread, 'updated'>
}

/** The commands on the canvas tools of cloud runs, which answer without a projection. */
export interface ProviderCanvasCommands {
  readonly 'claim-provider-canvas-tool': Command<
    ProviderCanvasAction,
    'dispatch' | 'reconcile-final' | 'reconcile-only' | 'reported'
  >
  readonly 'recover-provider-canvas-tool': Command<
    ProviderCanvasAction,
    'reproject' | 'reconcile-final' | 'reconcile-only' | 'reported'
  >
  readonly 'report-provider-canvas-tool': Command<
    ProviderCanvasAction & { readonly report: ProviderCanvasReport },
    'reported'
  >
  readonly 'release-provider-canvas-tool-claim': Command<
    OnRun & { readonly actionRef: string },
    'released' | 'retained'
  >
}

export interface AllCommands extends RuntimeCommands, ProviderCanvasCommands {}

export type RuntimeCommandType = keyof AllCommands

export type RuntimeCommand<Type extends RuntimeCommandType = RuntimeCommandType> = {
  readonly [Each in Type]: { readonly type: Each } & AllCommands[Each]['fields']
}[Type]

export type FailureStatus = 'recovery-required' | 'scope-mismatch' | 'conflict' | 'unavailable' | 'invalid'

/** The `reasonClass` when the page's grant is over, or the canvas file is no longer the one that it was given for. */
export const CANVAS_GRANT_LOST = 'ASSISTANT_CANVAS_SCOPE_LOST'

/** `reasonClass` is a code: the page has a sentence for each status. */
export interface RuntimeFailure {
  readonly ok: false
  readonly status: FailureStatus
  readonly reasonClass: string
}

export type RuntimeAnswer<Type extends RuntimeCommandType> =
  | RuntimeFailure
  | (Type extends keyof RuntimeCommands
      ? { readonly ok: true; readonly status: AllCommands[Type]['status']; readonly projection: ThreadProjection }
      : { readonly ok: true; readonly status: AllCommands[Type]['status'] } & UnknownRecord)

export const PROJECTION_PROTOCOL = 'assistant-runtime-projection-v1'

/** Says that a thread or one of its runs has changed. */
export interface RuntimeProjectionEvent {
  readonly protocol: typeof PROJECTION_PROTOCOL
  readonly canvasScopeDigest: string
  readonly threadId: string
  readonly runId?: string
  /** Rises with every notice of one canvas, until the application ends. */
  readonly projectionRevision: number
  readonly reason: string
}

export function cleanProjectionEvent(value: unknown): RuntimeProjectionEvent {
  const fail = refuse('ASSISTANT_EVENT_INVALID')
  const keys = ['protocol', 'canvasScopeDigest', 'threadId', 'projectionRevision', 'reason'] as const
  const event = exactRecord(value, keys, fail, ['runId'])
  const id = (member: unknown) => text(member, { maxCodePoints: 128 }, fail)
  return Object.freeze({
    protocol: literal(event.protocol, PROJECTION_PROTOCOL, fail),
    canvasScopeDigest: hex64(event.canvasScopeDigest, fail),
    threadId: id(event.threadId),
    ...('runId' in event && { runId: id(event.runId) }),
    projectionRevision: safeInteger(event.projectionRevision, { min: 1 }, fail),
    reason: id(event.reason),
  })
}

export type HistoryMediaRequest = OnThread &
  (
    | { readonly runId: string; readonly activityRef: string }
    | { readonly messageId: string; readonly attachmentRef: string }
  )

export type HistoryMediaAnswer =
  | { readonly ok: false; readonly reason: 'unavailable' }
  | {
      readonly ok: true
      readonly source: 'original-message' | 'original-activity'
      readonly type: 'image' | 'video' | 'audio'
      readonly mimeType: string
      readonly sha256: string
      readonly label: string
      readonly bytes: Uint8Array
    }
