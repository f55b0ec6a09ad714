/*
 * Applies actions to nodes that already exist: moving, selecting, starting a generation and
 * carrying text from one to another. Moving and carrying text return a changed node list, while
 * selecting and running call optional effects of the context and return no nodes. The refusals
 * come first, each with its own sentence, and the result is built only after them.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { createDefaultTextNode } from '#shared/canvas/nodes/default-nodes.ts'
import { isGenerationNode } from '#shared/canvas/nodes/node-types.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { blockedActionResult } from '../targets/action-results.ts'
import { nodeNameIn } from '../targets/node-labels.ts'
import { applied, isLocked, LOCKED, onNodes, withNewNode, withNode } from './applied.ts'

export const moveNode = onNodes<'v2_move_node'>((action, state, _context, [node]) => {
  const label = nodeNameIn(state.nodes, node!)
  const { deltaX, deltaY } = action
  // A node is held by its own lock or by a locked group that lists it; an unlocked group does not
  // hold its members.
  const isHeld = isLocked(node!) || state.groups.some(({ locked, nodeIds }) => locked && nodeIds.includes(node!.id))
  if (isHeld) return blockedActionResult(state, label + LOCKED, action)
  const { x, y } = node!.position
  const position = { x: x + deltaX, y: y + deltaY }
  // The sum tests both coordinates at once, since NaN or Infinity in either makes it non-finite.
  // From x 100, a deltaX of 20 and a deltaY of 0 give x 120 and count as a move; two zeros do not.
  const isMoved = Number.isFinite(position.x + position.y) && (position.x !== x || position.y !== y)
  if (!isMoved) return blockedActionResult(state, `${label}没有移动。`, action)
  const nodes = withNode(state.nodes, { ...node!, position })
  return applied(action, state, { nodes, summary: `已移动${label}。`, targetIds: [node!.id] })
})

export const selectNode = onNodes<'v2_select_node'>((action, state, { effects }, [node]) => {
  const label = nodeNameIn(state.nodes, node!)
  // A context without this effect gives undefined, which is treated like a refusal by the effect
  // itself.
  if (!effects.selectNode?.(node!.id, action.focus)) {
    return blockedActionResult(state, `现在不能选中${label}。`, action)
  }
  return applied(action, state, { summary: `已选中${label}。`, targetIds: [node!.id] })
})

export const runNode = onNodes<'v2_run_node'>((action, state, { effects }, [node]) => {
  const label = nodeNameIn(state.nodes, node!)
  const block = (text: string) => blockedActionResult(state, text, action)
  if (!isGenerationNode(node!)) return block(`${label}不是图片、视频或音频生成节点，不能启动生成。`)
  if (node!.data.runStatus === 'running') return block(`${label}正在生成，没有重复启动。`)
  // The start comes after the other checks, because a refusal given later could not take it back.
  if (!effects.startGeneration?.(node!.id)) return block(`现在不能启动${label}的生成。请在节点上点击生成。`)
  return applied(action, state, { summary: `已启动${label}的生成。`, targetIds: [node!.id] })
})

/** The words of a node that can be copied into another. */
function readableText(node: CanvasDraftNode): string {
  if (node.type === NODE_TYPES.text || node.type === NODE_TYPES.document) return trimmedText(node.data.text)
  // A generation node gives its output and not its prompt. Other kinds give an empty string, which
  // the caller reports as nothing to write.
  return isGenerationNode(node) ? trimmedText(node.data.artifactOutput) : ''
}

export const transferNodeText = onNodes<'v2_transfer_node_text'>((action, state, context, [source, named]) => {
  const from = nodeNameIn(state.nodes, source!)
  const block = (text: string) => blockedActionResult(state, text, action)
  const text = readableText(source!)
  if (!text) return block(`${from}里没有可以写入的文字。`)
  // The document holds only its beginning: what is missing must not look copied.
  const isCut = source!.type === NODE_TYPES.document && source!.data.textTruncated === true
  const note = isCut ? '资料较长，只写入了已读取的部分。' : ''

  // Without a mode, a named target means appending and no target means a new text node. A given
  // mode wins: 'create_text' makes a new node even when a target is named.
  const { mode = named ? 'append_text' : 'create_text' } = action
  if (mode === 'create_text') {
    const blank = createDefaultTextNode(context.createId('v2-text'), { x: 0, y: 0 })
    const { created, ...change } = withNewNode(state, context, { ...blank, data: { ...blank.data, text } }, source)
    const summary = `已新建文本节点，写入${from}的正文。${note}`
    return applied(action, state, { ...change, summary, targetIds: [created.id] })
  }
  // A missing target gets this far only when a mode was given. A single other text node is then
  // taken as the one meant; with none, or with two or more, the user is asked, since a guess could
  // write into the wrong node.
  const others = state.nodes.filter(({ id, type }) => type === NODE_TYPES.text && id !== source!.id)
  const target = named ?? (others.length === 1 ? others[0] : undefined)
  if (!target) return block('请说明要写入哪个文本节点，例如 文本1。')
  const to = nodeNameIn(state.nodes, target)
  if (target.type !== NODE_TYPES.text) return block(`${to}不是文本节点，不能写入文字。`)
  if (target.id === source!.id) return block(`不能把${from}写入它自己。`)
  if (isLocked(target)) return block(to + LOCKED)
  // Appending trims the end of the old text and leaves one blank line before the new. A target
  // that is blank, or a mode other than 'append_text', gets the new text alone, and the summary
  // then says written instead of appended.
  const current = mode === 'append_text' ? target.data.text.trimEnd() : ''
  const data = { ...target.data, text: current ? `${current}\n\n${text}` : text }
  return applied(action, state, {
    nodes: withNode(state.nodes, { ...target, data }),
    summary: `已把${from}的正文${current ? '追加到' : '写入'}${to}。${note}`,
    targetIds: [target.id],
  })
})
