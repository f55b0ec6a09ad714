/*
 * Keeps track of the chats running for each page and carries their answers to it. begin registers
 * a chat under its sender and request id and returns a handle to send through; cancel aborts the
 * signal of that handle if the scope matches too. The entry lasts until finish is called, and
 * until then the same page cannot begin the same request again.
 */
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { cleanModelEnvelope, streamIdOf } from '#shared/assistant/formats/chat-stream.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isRecord } from '#shared/kit/values.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type PageEvent, pushEvent } from '#main/platform/requests/trusted-ipc.ts'

const KEYS = ['canvasId', 'projectId', 'runId', 'threadId', 'workflowScopeKey', 'workspaceId'] as const

/** Null for anything that names no stream; a bad `workflowId` is dropped. */
export function cleanAssistantThreadStreamScope(value: unknown): RunScope | null {
  if (!isRecord(value)) return null
  // One id that streamIdOf turns down makes the whole scope null.
  const ids = KEYS.map((key) => [key, streamIdOf(value[key])] as const)
  if (ids.some(([, id]) => id === null)) return null
  const workflowId = streamIdOf(value.workflowId)
  return Object.freeze({ ...(Object.fromEntries(ids) as unknown as RunScope), ...(workflowId && { workflowId }) })
}

function areSame(left: RunScope | null, right: RunScope | null): boolean {
  // Two missing scopes count as equal, so a chat begun without a scope can be cancelled without
  // one.
  if (!left || !right) return left === right
  return KEYS.every((key) => left[key] === right[key]) && (left.workflowId ?? '') === (right.workflowId ?? '')
}

export interface ChatStream {
  /** Fires when the page no longer wants the answer. */
  readonly signal: AbortSignal
  /** What is no envelope never reaches the page. */
  readonly emit: (envelope: unknown) => void
  readonly finish: () => void
}

interface StreamRequest {
  readonly requestId: unknown
  readonly streamScope?: unknown
}

/** Every running chat belongs to the page that asked for it, and only that page can stop it. */
export function createAssistantThreadStreamRegistry() {
  const owners = new Map<string, { readonly scope: RunScope | null; readonly stop: AbortController }>()
  // The request id is turned into text, so 7 and '7' from sender 3 both give '3:7'.
  const keyOf = ({ sender }: Pick<PageEvent, 'sender'>, requestId: unknown) => `${sender.id}:${String(requestId)}`

  return Object.freeze({
    begin(event: Pick<PageEvent, 'sender'>, { requestId, streamScope }: StreamRequest): ChatStream {
      const key = keyOf(event, requestId)
      if (owners.has(key)) throw codedError('ASSISTANT_CHAT_REQUEST_REPEATED', 'this chat is running already')
      const stop = new AbortController()
      owners.set(key, { scope: cleanAssistantThreadStreamScope(streamScope), stop })
      let sequence = 0
      return Object.freeze<ChatStream>({
        signal: stop.signal,
        emit(given) {
          const envelope = cleanModelEnvelope(given)
          if (!envelope || !owners.has(key) || stop.signal.aborted) return
          // Counted only after the checks, so dropped envelopes leave no gap: if the second of
          // three is dropped, the page sees 1 and 2.
          sequence += 1
          const payload = { requestId: String(requestId), sequence, envelope }
          pushEvent(event.sender, ASSISTANT_CHANNELS.onAgentChatStream, payload)
        },
        finish: () => void owners.delete(key),
      })
    },
    /** False when this page runs no such chat. */
    cancel(event: Pick<PageEvent, 'sender'>, { requestId, streamScope }: StreamRequest): boolean {
      const owner = owners.get(keyOf(event, requestId))
      if (!owner || !areSame(owner.scope, cleanAssistantThreadStreamScope(streamScope))) return false
      // Aborting silences emit at once but keeps the entry, which finish removes.
      owner.stop.abort()
      return true
    },
  })
}
