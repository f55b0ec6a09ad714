/*
 * Gathers old conversation data from a canvas draft and its thread kernel into one record, or
 * gives null if neither holds a message or a run.
 */
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'

export interface OldConversations extends UnknownRecord {
  readonly canvasScope: CanvasScope
}

const hasMessages = (thread: unknown): boolean => asList(asRecord(thread).messages).length > 0

/** What earlier versions wrote into the canvas file. Null when nothing was ever said there. */
export function readOldConversations(
  { agentProjectSessions, agentChatMessages }: UnknownRecord,
  threadKernel: unknown,
  canvasScope: CanvasScope,
): OldConversations | null {
  const sessions = asRecord(agentProjectSessions)
  const threads = asRecord(sessions.threads)
  // Messages in the `general` thread stand for the flat list too, which is then ignored so that
  // the same talk is not carried twice.
  const isCopied = hasMessages(threads['general'])
  const messages = isCopied ? [] : asList(agentChatMessages)
  const kernel = asRecord(threadKernel)
  const hasRuns = Object.keys(asRecord(kernel.runs)).length > 0
  // One run is enough: `{ runs: { a: {} } }` yields a record without messages.
  if (!Object.values(threads).some(hasMessages) && messages.length === 0 && !hasRuns) return null
  return {
    sourceSchema: 'assistant-conversation-v2',
    canvasScope,
    conversationSessions: sessions,
    threadKernel: kernel,
    legacyUiSessions: messages.length > 0 ? [{ messages }] : [],
  }
}
