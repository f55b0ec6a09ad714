import { codedError } from '#shared/kit/errors.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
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
    if (messages.length > MAX_MESSAGES) {
      throw readerError('MESSAGE_LIMIT', 'thread exceeds the 10,000-message safety bound')
    }
    before = page.nextCursor
    if (before && cursors.has(before)) throw readerError('PAGE_INVALID')
    if (before) cursors.add(before)
  } while (before)
  return Object.freeze(messages)
}
