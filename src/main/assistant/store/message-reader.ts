/*
 * Walks the pages of a thread through the store's readMessages, passing each page's nextCursor
 * back as before until a page has none. One function gathers the messages themselves, the other
 * finds the id of the last one. Both loops are bounded, so a store that keeps handing out cursors
 * ends in an error rather than in an endless scan.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { CanvasScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { ThreadMessage } from '../records/threads/types.ts'
import { MAX_PAGE_LIMIT } from './page-cursors.ts'
import type { CoreThreadStore } from './types.ts'

const MAX_MESSAGES = 10_000

const readerError = (reason: string, text?: string) => codedError(`ASSISTANT_CONTEXT_RUNTIME_${reason}`, text)

/** Every message of a thread, the oldest first. */
export async function readAssistantThreadMessagesV1(
  threadStore: Pick<CoreThreadStore, 'readMessages'>,
  scope: ThreadScope,
): Promise<readonly ThreadMessage[]> {
  const messages: ThreadMessage[] = []
  const cursors = new Set<string>()
  let before: string | undefined
  do {
    const page = await threadStore.readMessages({ scope, limit: MAX_PAGE_LIMIT, ...(before && { before }) })
    if (!Array.isArray(page?.items)) throw readerError('PAGE_INVALID')
    messages.push(...page.items)
    // Tested after each page is added: exactly 10,000 messages pass, 10,001 fail.
    if (messages.length > MAX_MESSAGES) {
      throw readerError('MESSAGE_LIMIT', 'thread exceeds the 10,000-message safety bound')
    }
    before = page.nextCursor
    // A cursor seen before would lead through the same pages again, even when they are empty and
    // the message limit is never reached.
    if (before && cursors.has(before)) throw readerError('PAGE_INVALID')
    if (before) cursors.add(before)
  } while (before)
  return Object.freeze(messages)
}

const COPY_PAGE = 200
const MAX_COPY_PAGES = 10_000

/** The message up to which a thread is copied: the given one, or the newest. */
export async function resolveAssistantThreadCopyThroughMessageIdV1(input: {
  readonly threadStore: Pick<CoreThreadStore, 'readMessages'>
  readonly sourceScope: ThreadScope
  readonly targetCanvasScope: CanvasScope
  readonly explicitThroughMessageId?: string
}): Promise<string> {
  const { threadStore, sourceScope: scope, targetCanvasScope: target, explicitThroughMessageId } = input
  const fail = (reason: string, text: string): never => {
    throw codedError(`ASSISTANT_RUNTIME_THREAD_COPY_${reason}`, text)
  }
  if (typeof threadStore?.readMessages !== 'function') return fail('INVALID', 'thread store is unavailable')
  if (scope.workspaceId !== target.workspaceId || scope.projectId !== target.projectId) {
    return fail('SCOPE_MISMATCH', 'thread copy cannot leave the current project')
  }
  // Returned as given, without a look whether the thread holds such a message.
  if (explicitThroughMessageId) return explicitThroughMessageId
  let lastId: string | undefined
  let before: string | undefined
  // At 200 messages a page the scan covers up to 2,000,000 messages before it gives up.
  for (let pages = 0; pages < MAX_COPY_PAGES; pages += 1) {
    const page = await threadStore.readMessages({ scope, limit: COPY_PAGE, ...(before && { before }) })
    // An empty page keeps the id found so far, so an empty final page does not make the thread
    // look empty.
    lastId = page.items.at(-1)?.messageId ?? lastId
    before = page.nextCursor
    if (!before) return lastId ?? fail('CONFLICT', 'empty thread cannot be copied')
  }
  return fail('RECOVERY_REQUIRED', 'thread copy pagination exceeded its bounded scan')
}
