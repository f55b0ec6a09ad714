/*
 * Builds two Markdown summaries from records that a page supplies: one for a runtime error with
 * its surroundings, one for a snapshot of the canvas. Both go through `compact`, so optional lines
 * can be written as conditions that yield false. In the snapshot, the counts, the selection and
 * the type distribution cover all nodes, while the node index stops at a fixed number and tells
 * how many were left out.
 */
import { asRecord, asText, isFiniteNumber, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { compact, count, either, firstLine, given, localTime, orElse, records, texts } from './report-text.ts'

const LISTED_NODES = 120

export function buildRendererDiagnosticSummary(event: UnknownRecord): string {
  const context = asRecord(event.context)
  // The message is squeezed onto one line to stay within its list item, while the stack keeps its
  // line breaks. Line and column appear only when the line is a finite number; a missing column
  // then reads 0.
  return compact([
    '# 前端运行日志',
    '## 1. 错误信息',
    `- ID：${either(event.eventId, 'unknown')}`,
    `- 级别：${either(event.level, 'error')}`,
    `- 来源：${either(event.source, 'renderer')}`,
    `- 时间：${localTime(event.createdAt)}`,
    `- 消息：${firstLine(either(event.message, '未记录'), 400)}`,
    !!event.fileName && `- 文件：${given(event.fileName)}`,
    isFiniteNumber(event.lineNumber) && `- 行列：${event.lineNumber}:${given(event.columnNumber, 0)}`,
    '## 2. 当前上下文',
    `- 视图：${either(context.activeView, 'unknown')}`,
    `- 项目：${either(context.projectTitle, '未绑定项目')}`,
    `- 工作流：${either(context.workflowTitle, '未绑定工作流')}`,
    `- 画布节点：${given(context.v2NodeCount, '未记录')}`,
    `- 画布连线：${given(context.v2EdgeCount, '未记录')}`,
    `- 缩放：${given(context.viewportScale, '未记录')}`,
    '## 3. 堆栈',
    asText(event.stack) || '未记录。',
  ])
}

function shallowCountBy(nodes: readonly UnknownRecord[]): string {
  const counts = new Map<string, number>()
  for (const { type } of nodes) {
    const name = asText(type) || 'unknown'
    counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  // A Map keeps the order of first appearance, so nodes of type text, image, text give "text
  // 2，image 1".
  return [...counts].map(([type, amount]) => `${type} ${amount}`).join('，')
}

function nodeLine({ id, type, position, selected, asset }: UnknownRecord): string {
  // `given` keeps zeros, so a node at the left edge still shows " @ 0,40".
  const place = isRecord(position) ? ` @ ${given(position.x)},${given(position.y)}` : ''
  const held = asRecord(asset)
  // The raw value decides whether this part shows at all; its record form only supplies a name.
  const material = asset ? ` / asset=${either(held.id, held.title, held.path, 'unknown')}` : ''
  return `- ${given(id)} / ${given(type)}${place}${selected === true ? ' / selected' : ''}${material}`
}

export function buildCanvasSnapshotSummary(snapshot: UnknownRecord): string {
  const nodes = records(snapshot.nodes)
  const { x, y, scale } = asRecord(snapshot.viewport)
  const selected = nodes.filter((node) => node.selected === true).map(({ id }) => given(id))
  // With 130 nodes the index lists 120 and then reports the remaining 10.
  return compact([
    '# 画布状态快照',
    '## 1. 快照信息',
    `- ID：${either(snapshot.snapshotId, 'unknown')}`,
    `- 时间：${localTime(snapshot.createdAt)}`,
    `- 项目：${either(snapshot.projectTitle, '未绑定项目')}`,
    `- 工作流：${either(snapshot.workflowTitle, '未绑定工作流')}`,
    `- 工作流文件：${either(snapshot.workflowFileName, '未记录')}`,
    '## 2. 画布概况',
    `- 节点：${nodes.length}`,
    `- 连线：${count(snapshot.edges)}`,
    `- 选中节点：${selected.join(', ') || '无'}`,
    `- 当前编辑器：${either(asRecord(snapshot.activeEditor).nodeId, '无')}`,
    `- 视口：x=${given(x, '?')} y=${given(y, '?')} scale=${given(scale, '?')}`,
    `- 类型分布：${shallowCountBy(nodes) || '空画布'}`,
    '## 3. 节点索引',
    ...orElse(nodes.slice(0, LISTED_NODES).map(nodeLine), '- 无'),
    nodes.length > LISTED_NODES && `- ...另有 ${nodes.length - LISTED_NODES} 个节点未展开。`,
    '## 4. 摘要',
    ...orElse(texts(snapshot.summaryLines), '暂无画布摘要。'),
  ])
}
