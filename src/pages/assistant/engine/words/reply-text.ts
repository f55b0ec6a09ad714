import { findFences, withoutBlocks, withoutBrokenBlock, withoutTagBlocks } from './reply-blocks.ts'

// What a user sees of a model's reply.

const THINK_TAG = /<\/?think\s*>/gi
const ACTION_MARK = /"(?:action|type)"\s*:\s*"v2_|"nodeType"\s*:/
const INTERNAL_NODE_ID = /\bv2-(?:basic|material)-[a-z\d-]+/gi

/** Actions as JSON, wherever they stand. */
export const holdsActionMark = (text: string): boolean => ACTION_MARK.test(text)

const withoutThoughts = (reply: string) => withoutTagBlocks(reply, 'think').replace(THINK_TAG, '')

/** Bold and italic text without its asterisks, lists without theirs. */
const withoutEmphasis = (text: string): string =>
  text
    .replace(/\*\*([^*\n]+)\*\*/g, '$1')
    .replace(/(^|\s)\*(?!\s)([^*\n]+)\*(?=\s|$|[，。,.!?！？])/g, '$1$2')
    .replace(/^[^\S\n]*\*[^\S\n]+/gm, '')

/** Looks at each run of blanks once. */
const BLANKS_AT_LINE_END = /(?<![^\S\n])[^\S\n]+$/gm
export const trimLineEnds = (text: string): string => text.replace(BLANKS_AT_LINE_END, '')

/** Fences that hold no actions stay as they were written: prompts are often given in one. */
function cleanFences(text: string): string {
  const { fences, openFence = text.length } = findFences(text)
  let at = 0
  const parts = fences.map(({ start, end, content }) => {
    const before = withoutEmphasis(text.slice(at, start))
    at = end
    const isMachineText = ACTION_MARK.test(content) || /^(?:json)?\s*$/i.test(content)
    return isMachineText ? before : before + text.slice(start, end)
  })
  return [...parts, withoutEmphasis(text.slice(at, openFence))].join('')
}

export function cleanReplyText(reply: string): string {
  const tags = ['tessary-actions', 'tessary-plan', 'tool_call'] as const
  const complete = tags.reduce((text, tag) => withoutTagBlocks(text, tag), withoutThoughts(reply))
  const spoken = withoutBrokenBlock(complete, ...tags)
  return trimLineEnds(cleanFences(spoken.trim()).replace(INTERNAL_NODE_ID, '目标节点')).trim()
}

const EXPLAINS_FAILURE = /没|未|不能|失败|阻断|停止|取消|跳过|请|重试/
const REPORTS_SUCCESS = /已经?(?:创建|新建|写入|修改|更新|完成|处理|放置|生成)/

/** The model's own words, as long as they explain a failure and report nothing done; else "". */
export function failureExplanationFromReply(reply: string): string {
  const spoken = withoutTagBlocks(withoutThoughts(reply), 'tessary-actions', 'tessary-plan')
  const text = withoutBlocks(spoken, findFences(spoken).fences).replace(/\s+/g, ' ').trim()
  return EXPLAINS_FAILURE.test(text) && !REPORTS_SUCCESS.test(text) ? text : ''
}
