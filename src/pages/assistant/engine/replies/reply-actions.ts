import { isRecord } from '#shared/kit/values.ts'
import { findTagBlocks, withoutBlocks } from '../words/reply-blocks.ts'
import { parsePayload } from './payload.ts'
import { parseToolCallBlocks, type RawAction, type ReplyActions } from './tool-calls.ts'

const isRawAction = (value: unknown): value is RawAction => isRecord(value) && typeof value.type === 'string'

/**
 * What a reply, without its plan, tried to do, and what is left of it for the user. Nothing is checked here, and nothing
 * may be carried out from it: see `parseReplyActionBlock`.
 */
export function parseReplyActions(reply: string): ReplyActions {
  const blocks = findTagBlocks(reply, 'tessary-actions')
  const [block] = blocks
  if (!block) {
    const calls = parseToolCallBlocks(reply)
    return calls.hasToolCall ? calls : { actions: [], visibleBody: reply.trim() }
  }
  const visibleBody = withoutBlocks(reply, blocks).trim()
  const payload = parsePayload(block.content)
  if (payload === undefined) {
    return { actions: [], visibleBody: visibleBody || '我想动手，但动作格式没有解析成功。' }
  }
  return { actions: (Array.isArray(payload) ? payload : [payload]).filter(isRawAction), visibleBody }
}
