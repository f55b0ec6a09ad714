/*
 * Turns a run's registry revision into the list of canvas tools its model sees. The revision
 * yields the tool names in order and a set of policy flags. Each name is matched against the tools
 * already built, and the flags choose which text replaces or extends the tool's own description.
 * Apart from the description, a tool passes through as it was built.
 */
import { isGraphTool } from '#shared/assistant/plans/graph-arguments.ts'
import { codedError } from '#shared/kit/errors.ts'
import { harnessRegistryPolicy, harnessToolNames, type RegistryPolicy } from '../../records/registry/revisions.ts'
import type { CanvasTool } from './types.ts'
import { KNOWN_NODE_DESCRIPTIONS } from './writing/graph-tools.ts'

// Which tools a run has, in which order, and how its model reads them. All follows from the run's registry revision.

const TASK_TABLE =
  '编辑本任务中的表格并保存。新建的表格是空白表格，没有可连接的行输出。需要按行连接图片或视频时：先用canvas_read_node读取表格，再用replace-table换成shot-list模板（最多20行），然后重新读取表格取得行引用。行列引用只取自最近一次读取的结果。'
const TABLE_DRAFTS =
  '创建并填写文字、表格或媒体草稿。未指定设置时采用当前默认值；草稿创建不等于付费生成。新建的表格没有可连接的行输出：需要按行连接时，先用canvas_read_node读取表格，再用canvas_edit_table换成shot-list模板（最多20行），然后重新读取。'
const TABLE_OPERATIONS =
  '编辑已读取过的表格并保存。一次调用完成一项改动；行列引用只取自最近一次读取的结果，改动后需要重新读取。'

/** Under a task mode changes are made at once. Only generations, limits and voice consent may ask the user. */
const IN_TASK_MODES: Readonly<Record<string, string>> = {
  canvas_append_text: '在已有文字节点末尾追加文字并保存，立即生效。只接受本任务已返回的节点引用。',
  canvas_replace_text: '替换已有文字节点的全文并保存，立即生效。只接受本任务已返回的节点引用。',
  canvas_edit_table: TABLE_OPERATIONS,
  canvas_group: '把节点编组、改名或解散编组并保存，立即生效。引用只取自本任务已返回的结果。',
  canvas_connect: '连接节点或断开连接并保存，立即生效。引用只取自本任务已返回的结果。',
  canvas_delete: '删除节点、编组或连接并保存，立即生效，用户可以撤销。引用只取自本任务已返回的结果。',
}
const WRITE_PROMPT =
  '修改已有图片、视频或音频节点的提示词并保存，保留模型设置和已有素材。只接受本任务已返回的节点引用；需要生成时继续调用canvas_generate，由系统按本次执行方式处理费用授权，不在聊天中要求确认。'
const GUIDANCE: Readonly<Record<string, string>> = {
  canvas_find_nodes:
    '只按节点标题、提示词等文字查找，不检索图片中的内容。先复用当前上下文中已返回的节点引用；文字匹配为空时不要重复搜索同义描述，可按类型缩小候选。',
  canvas_read_node:
    '优先直接读取已知候选的nodeRef，无需重新遍历整个画布。提示词只能证明文字描述，不能证明图片中的实际内容。',
}

/** The text in place of the tool's own; the first rule that applies. */
function descriptionOf(name: string, policy: RegistryPolicy): string | undefined {
  // With literalTextReplacement and executionModes both set, canvas_replace_text keeps its own
  // text, because this is tested before the lookup in IN_TASK_MODES.
  const keepsOwn =
    (policy.automaticLayout && name === 'canvas_layout') ||
    (policy.contextProjection && name === 'canvas_read_graph') ||
    (policy.literalTextReplacement && name === 'canvas_replace_text')
  // When both table flags are set, tableDrafts wins over atomicTableGuidance, so this test has to
  // come first.
  if (name === 'canvas_edit_table' && policy.tableDrafts) return TASK_TABLE
  if (name === 'canvas_edit_table' && policy.atomicTableGuidance) return TABLE_OPERATIONS
  if (name === 'canvas_create_draft' && policy.tableDrafts) return TABLE_DRAFTS
  if (keepsOwn) return undefined
  // Connect, group and delete also have entries in IN_TASK_MODES; testing this flag earlier gives
  // the known-node texts precedence.
  if (policy.knownGraphNodeReferences && isGraphTool(name)) return KNOWN_NODE_DESCRIPTIONS[name]
  if (policy.graphOverview && name === 'canvas_read_graph') return undefined
  if (policy.nodeSettings && name === 'canvas_write_prompt') return WRITE_PROMPT
  return policy.executionModes ? IN_TASK_MODES[name] : undefined
}

export function assembleCanvasTools(revision: string, built: readonly CanvasTool[]): readonly CanvasTool[] {
  const policy = harnessRegistryPolicy(revision)
  return harnessToolNames(revision).map((name) => {
    const tool = built.find((candidate) => candidate.name === name)
    // A name without a built tool stops the whole assembly, so a run never starts with a silently
    // shortened list.
    if (!tool) throw codedError('HARNESS_CANVAS_TOOL_UNAVAILABLE')
    const text = descriptionOf(name, policy) ?? tool.description
    const guidance = policy.qualifiedMediaTools ? GUIDANCE[name] : undefined
    const description = guidance ? `${text}\n${guidance}` : text
    // An unchanged tool is returned as the same object. Otherwise a frozen shallow copy carries
    // the new text, and the built tool stays untouched for other runs.
    return description === tool.description ? tool : Object.freeze({ ...tool, description })
  })
}
