import type { ContentKind } from '../types.ts'

// The older task-node form of a node, from which run requests are built.

export interface AgentRole {
  readonly id: AgentRoleId
  readonly title: string
  readonly defaultSkillId: string
  readonly defaultModelPresetId: string
  readonly defaultPrompt: string
}

const ROLES = {
  director: ['导演', 'balanced-text', '梳理创作目标，拆解任务并把控整体方向。'],
  writer: ['编剧', 'long-script', '根据资料撰写剧本、分镜和文案。'],
  art: ['美术', 'image-generation', '根据描述和参考生成图片。'],
  audio: ['音频', 'audio-generation', '根据文本和参考生成音频。'],
  camera: ['摄影', 'video-generation', '根据描述和参考生成视频。'],
  code: ['代码', 'code-generation', '根据需求编写代码。'],
  reviewer: ['审核', 'vision-review', '检查产物的质量与一致性，并给出修改建议。'],
} as const

export type AgentRoleId = keyof typeof ROLES

export function agentRole(id: AgentRoleId): AgentRole {
  const [title, defaultModelPresetId, defaultPrompt] = ROLES[id]
  return Object.freeze({ id, title, defaultSkillId: `${id}-default`, defaultModelPresetId, defaultPrompt })
}

/** The director comes first: it stands in for a role that is not known. */
export const AgentRoleList: readonly AgentRole[] = Object.freeze((Object.keys(ROLES) as AgentRoleId[]).map(agentRole))

const NO_OUTPUT = '未产出'

const KIND_DEFAULTS: Readonly<Record<ContentKind, { readonly input: string; readonly note: string }>> = {
  image: { input: '画面描述与参考图', note: '生成图片' },
  video: { input: '镜头描述与参考素材', note: '生成视频' },
  audio: { input: '文本与参考音频', note: '生成音频' },
  text: { input: '文字内容', note: '整理文本' },
  table: { input: '表格内容', note: '整理表格' },
  document: { input: '资料内容', note: '提供资料' },
}

export function createLegacyTaskNode<Kind extends ContentKind>(kind: Kind, x: number, y: number, agentId: AgentRoleId) {
  const role = agentRole(agentId)
  return {
    id: `node-${kind}-${Date.now()}`,
    kind,
    agentId,
    skillId: role.defaultSkillId,
    modelId: role.defaultModelPresetId,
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
    output: NO_OUTPUT as string,
    note: KIND_DEFAULTS[kind].note,
  } as const
}

const PROVENANCE_LINE = /来源资料：|上游来源：|上游依据：|接收\s*\d+\s*个上游节点/

export function summarizeTaskNodeOutput(node: {
  readonly kind: string
  readonly input: string
  readonly output: string
}): string {
  const input = node.input.trim()
  const output = node.output.trim() === NO_OUTPUT ? '' : node.output.trim()
  if (node.kind === 'text') return output || input || '文本节点暂无正文'
  if (node.kind === 'document') return input || output || '资料节点暂无正文'
  return output
    .split('\n')
    .map((line) => line.trim().replace(/^(?:[-*]\s*)?(?:#{1,3}\s)?/, ''))
    .filter((line) => line !== '' && !PROVENANCE_LINE.test(line))
    .slice(0, 3)
    .join(' / ')
}
