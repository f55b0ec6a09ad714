import { plainRecord, refuse } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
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

const cleanRecord = (raw: unknown): UnknownRecord => plainRecord(raw, refuse('ASSISTANT_EVENT_INVALID'))

export const ASSISTANT_CHANNELS = Object.freeze({
  onCanvasNavigationSave: pushedEvent('desktop:canvas-navigation-save-request-v1', cleanRecord),
  onCanvasNavigationSaveSettled: pushedEvent('desktop:canvas-navigation-save-settled-v1', cleanRecord),
  onAssistantCanvasQueryCaptureV2: pushedEvent('desktop:assistant-canvas-query-capture-v2', cleanRecord),
  onAssistantMainCanvasRequest: pushedEvent('desktop:assistant-main-canvas-request-v1', cleanRecord),
  onAssistantRuntimeProjection: pushedEvent('desktop:assistant-runtime-projection', cleanProjectionEvent),
  /** A page hears of one canvas at a time. */
  subscribeAssistantRuntime: request<[subscription: { readonly canvasScope: CanvasScope }], Result>(
    'desktop:assistant-runtime-subscribe',
  ),
  unsubscribeAssistantRuntime: request<[], Result>('desktop:assistant-runtime-unsubscribe'),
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
