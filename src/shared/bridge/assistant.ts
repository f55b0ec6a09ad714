import {
  cleanAssistantCanvasQueryCaptureEventV2,
  type CaptureResponse,
} from '#shared/assistant/formats/capture-events.ts'
import { cleanAgentChatStreamEvent } from '#shared/assistant/formats/chat-stream.ts'
import { cleanMainCanvasRequest } from '#shared/assistant/formats/main-canvas-wire.ts'
import type { MainCanvasClaim, MainCanvasResponse } from '#shared/assistant/formats/main-canvas.ts'
import type {
  MutationPlanReadbackRequest,
  MutationReadbackRequest,
} from '#shared/assistant/formats/mutation-readback.ts'
import {
  cleanCanvasNavigationSaveRequest,
  cleanCanvasNavigationSaveSettled,
  type NavigationSaveResponse,
} from '#shared/assistant/formats/navigation-save.ts'
import type { ProviderCanvasCommand, ProviderCanvasResponse } from '#shared/assistant/formats/provider-canvas.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  cleanProjectionEvent,
  type HistoryMediaAnswer,
  type HistoryMediaRequest,
  type RuntimeAnswer,
  type RuntimeCommand,
  type RuntimeCommandType,
} from './assistant-runtime.ts'
import { pushedEvent, request, type Result } from './channel.ts'

export interface AgentChatIdentity {
  readonly requestId: string
  readonly streamScope?: unknown
}

export type AgentChatRequest = AgentChatIdentity & UnknownRecord

/** Whether the main process took it. */
export interface Acknowledgement {
  readonly ok: boolean
}

export const ASSISTANT_CHANNELS = Object.freeze({
  onCanvasNavigationSave: pushedEvent('desktop:canvas-navigation-save-request-v1', cleanCanvasNavigationSaveRequest),
  onCanvasNavigationSaveSettled: pushedEvent(
    'desktop:canvas-navigation-save-settled-v1',
    cleanCanvasNavigationSaveSettled,
  ),
  answerCanvasNavigationSave: request<[response: NavigationSaveResponse], Acknowledgement>(
    'desktop:canvas-navigation-save-response-v1',
  ),
  /** After the last save of a canvas whose page now shows none. */
  leaveCanvas: request<[], void>('desktop:leave-canvas'),
  /** Whether a run of the shown canvas goes on when the user leaves it. */
  canContinueInBackground: request<[run: RunScope], { readonly allowed: boolean }>(
    'desktop:assistant-background-continuation-v1',
  ),
  /** A task that goes on behind the shown view has spent points. */
  onHiddenTaskSpending: pushedEvent<void>('desktop:assistant-hidden-task-spending'),
  onAssistantMainCanvasRequest: pushedEvent('desktop:assistant-main-canvas-request-v1', cleanMainCanvasRequest),
  answerAssistantMainCanvasRequest: request<[response: MainCanvasResponse], Acknowledgement>(
    'desktop:assistant-main-canvas-response-v1',
  ),
  /** Asked before a requested change is written. */
  claimAssistantMainCanvasRequest: request<[claim: MainCanvasClaim], Acknowledgement>(
    'desktop:assistant-main-canvas-claim-v1',
  ),
  onAssistantCanvasQueryCaptureV2: pushedEvent(
    'desktop:assistant-canvas-query-capture-v2',
    cleanAssistantCanvasQueryCaptureEventV2,
  ),
  answerAssistantCanvasQueryCaptureV2: request<[response: CaptureResponse], Acknowledgement>(
    'desktop:assistant-canvas-query-capture-response-v2',
  ),
  /** What the saved file holds of a change made for a cloud run; null when that is not proven. */
  readPersistedAssistantCanvasMutationV2: request<
    [request: MutationReadbackRequest | MutationPlanReadbackRequest],
    UnknownRecord | null
  >('desktop:read-persisted-assistant-canvas-mutation-v2'),
  runAssistantProviderCanvasCommandV2: request<[command: ProviderCanvasCommand], ProviderCanvasResponse>(
    'desktop:assistant-provider-canvas-tool-v2',
  ),
  onAssistantRuntimeProjection: pushedEvent('desktop:assistant-runtime-projection', cleanProjectionEvent),
  /** A page hears of one canvas at a time, and only of one that it has opened. */
  subscribeAssistantRuntime: request<[subscription: { readonly canvasScope: CanvasScope }], Acknowledgement>(
    'desktop:assistant-runtime-subscribe',
  ),
  unsubscribeAssistantRuntime: request<[], Acknowledgement>('desktop:assistant-runtime-unsubscribe'),
  /** The answer of a running chat, piece by piece. */
  onAgentChatStream: pushedEvent('desktop:agent-chat-stream', cleanAgentChatStreamEvent),
  /** Null when new tasks have no choice of their spending. */
  readExecutionModes: request<[], ExecutionModeOffer | null>('desktop:assistant-execution-modes'),
  /** The bytes of a medium that an earlier message or a run's activity names. */
  readHistoryMedia: request<[request: HistoryMediaRequest], HistoryMediaAnswer>('desktop:assistant-history-media'),
  summarizeVisualAsset: request<[request: { readonly asset: UnknownRecord } & UnknownRecord], Result>(
    'desktop:summarize-visual-asset',
    { grant: 'rootGrantId' },
  ),
})

/** Spoken by the bridge, which offers `AssistantMethods` to the page. */
export const ASSISTANT_OWN_CHANNELS = Object.freeze({
  runtimeCommand: request<[command: RuntimeCommand], RuntimeAnswer<RuntimeCommandType>>(
    'desktop:assistant-runtime-command',
  ),
  agentChat: request<[AgentChatRequest], Result>('desktop:run-agent-chat', { grant: 'rootGrantId' }),
  cancelAgentChat: request<[AgentChatIdentity], Result>('desktop:cancel-agent-chat'),
})

/** An `AbortSignal`, which shared code has no name for. */
interface StopSignal {
  readonly aborted: boolean
  addEventListener(type: 'abort', listener: () => void, options: { once: boolean }): void
  removeEventListener(type: 'abort', listener: () => void): void
}

export interface AssistantMethods {
  readonly assistantRuntimeCommand: <Type extends RuntimeCommandType>(
    command: RuntimeCommand<Type>,
  ) => Promise<RuntimeAnswer<Type>>
  readonly runAgentChat: (request: AgentChatRequest, options?: { readonly signal?: StopSignal }) => Promise<Result>
}
