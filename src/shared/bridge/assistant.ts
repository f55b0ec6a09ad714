import type { UnknownRecord } from '../values.ts'
import { request, type Result } from './channel.ts'

export interface AgentChatIdentity {
  readonly requestId: string
  readonly streamScope?: unknown
}

export type AgentChatRequest = AgentChatIdentity & UnknownRecord

/** Spoken by the bridge, which offers `AssistantMethods` to the page. */
export const ASSISTANT_CHANNELS = Object.freeze({
  runtimeCommand: request<[command: UnknownRecord], UnknownRecord>('desktop:assistant-runtime-command'),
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
  readonly assistantRuntimeCommand: (command: UnknownRecord) => Promise<UnknownRecord>
  readonly runAgentChat: (request: AgentChatRequest, options?: { readonly signal?: StopSignal }) => Promise<Result>
}
