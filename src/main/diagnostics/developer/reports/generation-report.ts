/*
 * Turns one generation trace, a loosely typed record, into a Markdown summary written in Chinese.
 * The trace carries two payloads, the first answer and the completed one, and the completed one
 * wins wherever the same field is read from both. Asset groups share one helper that prints a
 * heading with a count and then one line per asset, while conditional lines are passed as false
 * and dropped when the text is joined.
 */
import { asRecord, asText, isFiniteNumber, type UnknownRecord } from '#shared/kit/values.ts'
import { compact, count, either, firstLine, given, localTime, orElse, records } from './report-text.ts'

const LONGEST_LOCATION = 120

export function tracePromptLine(prompt: unknown): string {
  const { charCount, sha256, text } = asRecord(prompt)
  const length = `${isFiniteNumber(charCount) ? charCount : 0} 字`
  // The length part is never empty, so a prompt without a hash or text still leaves something to
  // print.
  return [length, asText(sha256).slice(0, 12), firstLine(text, 160)].filter(Boolean).join(' / ')
}

export function traceAssetLine(asset: UnknownRecord, fallbackLabel: string): string {
  const label = asText(asset.referenceLabel) || asText(asset.title) || asText(asset.id) || fallbackLabel
  const location = asText(asset.path) || asText(asset.url) || asText(asset.cloudUrl)
  const source = asText(asset.sourceNodeId)
  // A location of exactly 120 characters stays whole; one of 130 is cut to 117 plus three dots,
  // which makes 120 again.
  const parts = [
    asText(asset.type) || 'asset',
    source && `来源 ${source}`,
    location.length > LONGEST_LOCATION ? `${location.slice(0, LONGEST_LOCATION - 3)}...` : location,
  ]
  return `- ${label}：${parts.filter(Boolean).join(' / ')}`
}

function assetLines(heading: string, assets: unknown, label: string): readonly string[] {
  // The index starts at zero, so the third asset without a name of its own under 参考 is called 参考3.
  const lines = records(assets).map((asset, index) => traceAssetLine(asset, `${label}${index + 1}`))
  return [`- ${heading}：${count(assets)}`, ...orElse(lines, '- 无')]
}

export function buildGenerationTraceSummary(trace: UnknownRecord): string {
  // The names must stay in the order of the array beside them; the cast only restores the fixed
  // length that `map` loses in the types.
  const [node, model, spec, result] = [trace.node, trace.model, trace.spec, trace.result].map(asRecord) as [
    UnknownRecord,
    UnknownRecord,
    UnknownRecord,
    UnknownRecord,
  ]
  const first = asRecord(trace.runtimePayload)
  const completed = asRecord(trace.completedPayload)
  // A plain taskId from either payload goes before both asyncTask ids, so a first taskId beats a
  // completed asyncTask.id.
  const taskId = either(
    completed.taskId,
    first.taskId,
    asRecord(completed.asyncTask).id,
    asRecord(first.asyncTask).id,
    '未记录',
  )
  const failureHint = either(completed.failureHint, first.failureHint)
  return compact([
    '# 生成链路诊断',
    '## 1. 运行信息',
    `- Trace：${either(trace.traceId, 'unknown')}`,
    `- 节点：${either(node.id, 'unknown')} / ${either(node.title, '未命名')}`,
    `- 能力：${either(trace.capability, model.capability, 'unknown')}`,
    `- 模型：${either(model.title, model.model, model.modelId, 'unknown')}`,
    `- 任务：${either(spec.taskType, 'unknown')}`,
    `- 规格：${[spec.specId, spec.aspectRatio].filter(Boolean).join(' / ') || '未记录'}`,
    `- Client Run：${either(trace.clientRunId, '未记录')}`,
    `- Nimbrel任务：${taskId}`,
    `- 状态：${result.ok === false ? '失败' : '完成'}`,
    !!result.error && `- 错误：${given(result.error)}`,
    failureHint !== '' && `- Nimbrel提示：${failureHint}`,
    `- 开始时间：${localTime(trace.startedAt)}`,
    `- 结束时间：${localTime(trace.completedAt)}`,
    `- 耗时：${given(trace.durationMs, 0)}ms`,
    '## 2. 提示词',
    `- 原始：${tracePromptLine(trace.sourcePrompt)}`,
    `- 最终：${tracePromptLine(trace.finalPrompt)}`,
    '## 3. 参考素材',
    ...assetLines('原始参考', trace.referenceAssets, '参考'),
    ...assetLines('上传后参考', trace.preparedReferences, '上传参考'),
    ...assetLines('发送Nimbrel参考', trace.runtimeReferences, 'Nimbrel参考'),
    '## 4. Nimbrel返回',
    ...assetLines('首次 payload 资源', first.assets, '首次资源'),
    ...assetLines('完成 payload 资源', completed.assets, '完成资源'),
    '## 5. 本地落盘',
    ...assetLines('本地素材', trace.materializedAssets, '本地素材'),
  ])
}
