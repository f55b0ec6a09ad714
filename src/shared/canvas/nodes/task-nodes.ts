/*
 * Creates the older task record for a content kind and an agent role, and condenses such a record
 * into a short text. The two functions share the `NO_OUTPUT` marker: a new task carries it as its
 * output, and the summary reads it as no output at all, so both must use the same constant.
 */
import { resolveAgentRole, roleModelPresetIds, type AgentRoleId } from '#shared/models/agent-roles.ts'
import type { ContentKind } from '../types.ts'

// The older task-node form of a node, from which run requests are built.

const NO_OUTPUT: string = '未产出'

const KIND_DEFAULTS: Readonly<Record<ContentKind, { readonly input: string; readonly note: string }>> = {
  image: { input: '画面描述与参考图', note: '生成图片' },
  video: { input: '镜头描述与参考素材', note: '生成视频' },
  audio: { input: '文本与参考音频', note: '生成音频' },
  text: { input: '文字内容', note: '整理文本' },
  table: { input: '表格内容', note: '整理表格' },
  document: { input: '资料内容', note: '提供资料' },
}

export function createLegacyTaskNode<Kind extends ContentKind>(kind: Kind, x: number, y: number, agentId: AgentRoleId) {
  const role = resolveAgentRole(agentId)
  return {
    id: `node-${kind}-${Date.now()}`,
    kind,
    agentId,
    skillId: null,
    modelId: roleModelPresetIds[agentId],
    modelMode: 'preset',
    customModelProvider: '',
    customModelName: '',
    customModelEndpoint: '',
    title: `${role.title}任务`,
    status: 'idle',
    x,
    y,
    prompt: role.defaultPrompt,
    input: KIND_DEFAULTS[kind].input,
    output: NO_OUTPUT,
    note: KIND_DEFAULTS[kind].note,
  } as const
}

const PROVENANCE_LINE = /来源资料：|上游来源：|上游依据：|接收\s*\d+\s*个上游节点/

/**
 * Text prefers its output and a document prefers its input, each with a fixed phrase when both are
 * empty. Other kinds use the output alone and may give an empty string.
 */
export function summarizeTaskNodeOutput(node: {
  readonly kind: string
  readonly input: string
  readonly output: string
}): string {
  const input = node.input.trim()
  const output = node.output.trim() === NO_OUTPUT ? '' : node.output.trim()
  if (node.kind === 'text') return output || input || '文本节点暂无正文'
  if (node.kind === 'document') return input || output || '资料节点暂无正文'
  // Blank lines and provenance lines go before the cut, so they do not use up the three places.
  // '## A', an empty line and '- B' become 'A / B'.
  return output
    .split('\n')
    .map((line) => line.trim().replace(/^(?:[-*]\s*)?(?:#{1,3}\s)?/, ''))
    .filter((line) => line !== '' && !PROVENANCE_LINE.test(line))
    .slice(0, 3)
    .join(' / ')
}
