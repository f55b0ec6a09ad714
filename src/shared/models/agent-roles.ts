/*
 * Resolves a stored role id to an entry of a fixed role table and sorts lists of agent ids into
 * the groups they fit. An id first passes through the alias map and is then looked up in the
 * table, where a miss falls back to the first entry. The id type is derived from the same table,
 * so the compiler ties the aliases and the suggested presets to the roles that exist.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'

// The roles that a node can be assigned to, and the model preset that each suggests.

export const AGENT_ROLES = deepFreeze([
  { id: 'director', title: '总控', defaultPrompt: '梳理创作目标，拆解任务并安排下一步。' },
  { id: 'writer', title: '文字', defaultPrompt: '根据输入撰写剧本、对白或分镜说明。' },
  { id: 'art', title: '美术', defaultPrompt: '根据输入设计角色、场景或关键帧画面。' },
  { id: 'audio', title: '音频', defaultPrompt: '根据输入制作配音、音效或配乐。' },
  { id: 'camera', title: '视频', defaultPrompt: '根据输入设计运镜并生成视频片段。' },
  { id: 'code', title: '代码', defaultPrompt: '根据输入编写可运行的页面或工具。' },
  { id: 'reviewer', title: '审查', defaultPrompt: '检查输入内容的连续性并给出修改建议。' },
] as const)

export type AgentRole = (typeof AGENT_ROLES)[number]
export type AgentRoleId = AgentRole['id']
export type RoleGroup = 'director' | 'general'

export interface RoleModelPreset {
  readonly id: string
  readonly title: string
  readonly provider: string
  readonly kind: string
  readonly summary: string
  readonly endpointLabel: string
  /** The user fills in an endpoint of their own. */
  readonly customFields?: true
}

/**
 * The lookup follows an alias only once, so a target has to be a current role id and not another
 * alias; the value type enforces that.
 */
export const agentRoleAliases: ReadonlyMap<string, AgentRoleId> = new Map([
  ['storyboard', 'writer'],
  ['editor', 'camera'],
])

/**
 * Both sides are plain strings here, so the compiler does not notice a target that no longer
 * exists.
 */
export const skillIdAliases: ReadonlyMap<string, string> = new Map([
  ['storyboard-shot-list', 'writer-shot-list'],
  ['editor-assembly', 'video-assembly'],
])

/**
 * The type demands an entry for each role, but the values are unchecked strings: renaming a preset
 * in `roleModelPresets` means changing it here as well.
 */
export const roleModelPresetIds: Readonly<Record<AgentRoleId, string>> = Object.freeze({
  director: 'balanced-text',
  writer: 'long-script',
  art: 'image-generation',
  audio: 'audio-generation',
  camera: 'video-generation',
  code: 'code-generation',
  reviewer: 'vision-review',
})

/**
 * Leaves `customFields` out, because these presets are routed by the executor and ask the user for
 * no endpoint.
 */
function systemPreset(id: string, title: string, kind: string, summary: string): RoleModelPreset {
  return { id, title, provider: '系统预设', kind, summary, endpointLabel: '由执行器自动路由' }
}

export const roleModelPresets: readonly RoleModelPreset[] = deepFreeze([
  systemPreset('balanced-text', '通用文本推理', '文本', '适合总控、文字、视频剪辑和审查这类判断、拆解和结构整理。'),
  systemPreset('long-script', '长文本剧本模型', '长文本', '适合长剧本、对白、字幕、旁白和多轮改稿。'),
  systemPreset('vision-review', '视觉审查模型', '视觉理解', '适合检查图片、关键帧和抽帧后的画面连续性。'),
  systemPreset('image-generation', '图像生成模型', '图像生成', '适合关键帧、角色资产、场景概念和分镜图生成。'),
  systemPreset('audio-generation', '音频生成模型', '音频', '适合角色声音资产、音色锚点、配音、音效和 BGM 相关任务。'),
  systemPreset('video-generation', '视频生成模型', '视频生成', '适合图生视频、首尾帧、运镜和片段候选生成。'),
  systemPreset('code-generation', '代码生成模型', '代码', '适合生成交互页面、H5、插件原型、工具脚本和可运行交付物。'),
  {
    id: 'local-comfyui',
    title: '本地 ComfyUI',
    provider: '本地服务',
    kind: '本地流程',
    summary: '适合把节点输出交给本地 ComfyUI 流程执行。',
    endpointLabel: '默认 http://127.0.0.1:8188',
    customFields: true,
  },
  {
    id: 'custom-api',
    title: '自定义模型接口',
    provider: '用户配置',
    kind: '自定义',
    summary: '适合接入用户自己的云模型、本地模型或公司内部接口。',
    endpointLabel: '由用户填写接口地址',
    customFields: true,
  },
])

export function resolveAgentRole(roleId?: string | null): AgentRole {
  // A null or undefined id finds no alias and stays as it is, to miss in the table below. 'editor'
  // becomes 'camera', while 'pilot' passes through unchanged.
  const currentId = agentRoleAliases.get(roleId ?? '') ?? roleId
  // The director is the fallback only because it stands first, so reordering the table would
  // change what unknown ids become.
  return AGENT_ROLES.find((role) => role.id === currentId) ?? AGENT_ROLES[0]
}

export const normalizeAgentRoleId = (roleId?: string | null): AgentRoleId => resolveAgentRole(roleId).id

/**
 * Compares the ids as given, without the alias step; a caller that may hold old ids has to
 * normalize them first.
 */
export function compatibleRoleGroups(agentIds: readonly string[]): RoleGroup[] {
  const includesAny = (...roleIds: AgentRoleId[]) => roleIds.some((roleId) => agentIds.includes(roleId))
  // This also catches an empty list and one with only unknown ids.
  if (!includesAny('director', 'writer', 'camera', 'reviewer')) return ['general']
  // The director group comes first whenever both apply: ['audio', 'writer'] gives ['director',
  // 'general'].
  return includesAny('art', 'audio', 'code') ? ['director', 'general'] : ['director']
}
