/*
 * Produces the Markdown for a developer's look at one workflow run: a summary over all its nodes
 * and workspaces, and a page for a single node. The summary derives its counts and its risk
 * section from the same filtered lists, so the two agree. It joins lines as they are to keep blank
 * separators, while the node page drops empty lines.
 */
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { compact, count, either, given, localTime, orElse, records } from './report-text.ts'

const countStatus = (nodes: readonly UnknownRecord[], wanted: string): number =>
  nodes.filter(({ status }) => status === wanted).length

/**
 * Output made up of whitespace alone counts as empty.
 */
const isDoneAndEmpty = ({ status, output }: UnknownRecord): boolean => status === 'done' && asText(output).trim() === ''

export function buildSummary(run: UnknownRecord): string {
  const nodes = records(run.primaryNodes)
  const workspaces = records(run.roleWorkspaces)
  const blocked = nodes.filter(({ status }) => status === 'blocked')
  const empty = nodes.filter(isDoneAndEmpty)
  // A node that is done but empty is counted twice on purpose of the headings: nodes done with
  // text, done with blanks, and blocked give 3 in total, 2 已产出, 1 阻断 and 1 空产物. Each risk list has
  // its own fallback line.
  return [
    '# 开发者运行诊断',
    '',
    '## 1. 运行信息',
    `- 工作流：${either(asRecord(run.workflow).title, '未绑定工作流')}`,
    `- 触发方式：${either(run.trigger, 'unknown')}`,
    `- 开始时间：${localTime(run.startedAt)}`,
    `- 结束时间：${localTime(run.finishedAt)}`,
    `- 耗时：${given(run.durationMs, 0)}ms`,
    '',
    '## 2. 一级画布',
    `- 节点数：${nodes.length}`,
    `- 已产出：${countStatus(nodes, 'done')}`,
    `- 阻断：${blocked.length}`,
    `- 空产物已完成节点：${empty.length}`,
    '',
    '## 3. 二级工作台',
    `- 已记录工作台：${workspaces.length}`,
    ...workspaces.map((workspace) => {
      const inside = records(workspace.nodes)
      const title = either(workspace.workspaceTitle, workspace.workspaceKey)
      return `- ${title}：${count(workspace.nodes)} 节点，${countStatus(inside, 'done')} 已产出，${countStatus(inside, 'blocked')} 阻断`
    }),
    '',
    '## 4. 风险线索',
    ...orElse(
      blocked.map(({ title, output }) => `- 阻断：${given(title)} / ${asText(output).slice(0, 120)}`),
      '- 未发现阻断节点。',
    ),
    ...orElse(
      empty.map(({ title }) => `- 空产物：${given(title)}`),
      '- 未发现已完成但产物为空的一级节点。',
    ),
  ].join('\n')
}

export function buildNodeMarkdown(node: UnknownRecord, heading: string): string {
  // Role and skill lines appear only when set, whereas input and output keep their headings and
  // say 无.
  return compact([
    `# ${heading}`,
    '## 状态',
    `- ID：${given(node.id)}`,
    `- 类型：${given(node.kind)}`,
    `- 状态：${given(node.status)}`,
    !!node.agentId && `- 角色：${given(node.agentId)}`,
    !!node.skillId && `- Skill：${given(node.skillId)}`,
    '## 输入',
    asText(node.input) || '无',
    '## 输出',
    asText(node.output) || '无',
  ])
}
