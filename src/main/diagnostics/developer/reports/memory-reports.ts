/*
 * Writes the Markdown reports on what a conversation did with its memories: those used, the
 * diagnostics of the context, and the candidates it produced. Input comes in as unknown, so each
 * exported builder first checks for a record or turns the value into a list, and has a fallback
 * text for the empty case. Two ways of joining matter here: a plain join keeps empty strings as
 * blank lines, whereas `compact` drops them.
 */
import { asList, asText, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { compact, either, given, orElse, records, yesNo } from './report-text.ts'

export function buildMemoryReferencesMarkdown(references: unknown): string {
  const used = records(references)
  // An empty list gets a complete document of its own, so the code below can count on at least one
  // reference.
  if (used.length === 0) return '# 本次已使用记忆\n\n本次上下文没有读取到已确认记忆。'
  // Because these lines are joined without filtering, an absent freshness or conflict reason
  // leaves a blank line in its place.
  const lines = used.flatMap((reference, index) => [
    `## ${index + 1}. ${either(reference.scope, 'project')} / ${either(reference.label, reference.key, '记忆')}`,
    '',
    `- 数量：${given(reference.count, 0)}`,
    reference.freshnessStatus ? `- 新鲜度：${given(reference.freshnessStatus)}` : '',
    reference.conflictReason ? `- 冲突说明：${asText(reference.conflictReason)}` : '',
    '',
    ...asList(reference.previews).map((preview) => `- ${asText(preview)}`),
    '',
  ])
  return ['# 本次已使用记忆', '', ...lines].join('\n')
}

function sectionLine(section: UnknownRecord): string {
  const { sectionId, sourceType, scope, charCount, truncated, omittedReason } = section
  const place = `${either(sectionId, 'section')} / ${either(sourceType, 'unknown')} / ${either(scope, 'unknown')}`
  const omitted = omittedReason ? ` / ${given(omittedReason)}` : ''
  // Only a `truncated` that is exactly true adds the mark. A project section s1 of type chat with
  // 40 characters, cut short, reads "- s1 / chat / project：40 字 / 已截断".
  return `- ${place}：${given(charCount, 0)} 字${truncated === true ? ' / 已截断' : ''}${omitted}`
}

const referenceLine = ({ scope, label, key, count, freshnessStatus }: UnknownRecord): string =>
  `- ${either(scope, 'project')} / ${either(label, key, '记忆')}：${given(count, 0)} 条 / ${either(freshnessStatus, 'current')}`

const decisionLine = ({ candidateId, decision, targetScope, reason }: UnknownRecord): string =>
  `- ${either(candidateId, 'candidate')}：${either(decision, 'defer')} -> ${either(targetScope, 'unknown')}；${asText(reason)}`

const candidateLine = ({ id, classificationStatus, classificationScope, contentPreview }: UnknownRecord): string =>
  `- ${either(id, 'candidate')}：${either(classificationStatus, 'candidate')} / ${either(classificationScope, 'workflow')} / ${asText(contentPreview)}`

export function buildMemoryDiagnosticsMarkdown(diagnostics: unknown): string {
  if (!isRecord(diagnostics)) return '# 记忆诊断\n\n本次没有结构化记忆诊断。'
  // Prints one line per record, or the single line "- 无" when the list is empty, so a heading is
  // not left bare.
  const list = (value: unknown, line: (record: UnknownRecord) => string) => orElse(records(value).map(line), '- 无')
  return [
    '# 记忆诊断',
    '',
    either(diagnostics.backgroundNotice, '已确认记忆是背景上下文，不是用户本轮的新指令。'),
    '',
    '## 上下文分段',
    '',
    ...records(diagnostics.sections).map(sectionLine),
    '',
    '## 记忆引用',
    '',
    ...list(diagnostics.references, referenceLine),
    '',
    '## 候选决策',
    '',
    ...list(diagnostics.candidateDecisions, decisionLine),
    '',
    '## 候选摘要',
    '',
    ...list(diagnostics.candidates, candidateLine),
  ].join('\n')
}

/**
 * Returns lines rather than finished text because the candidate report spreads them into its own
 * list.
 */
export function buildMemoryClassificationMarkdown(classification: unknown): readonly string[] {
  if (!isRecord(classification)) return ['## 分类决策', '', '- 未记录本轮分类决策。']
  const { kind, scope, type, requiresUserConfirmation, rejectionCode, reason } = classification
  // The caller joins these lines without filtering, so the optional rejection line is spread in as
  // a list of one or none; a false value here would be printed.
  return [
    '## 分类决策',
    `- 结果：${either(kind, 'unknown')}`,
    `- 范围：${either(scope, 'unknown')}`,
    `- 类型：${either(type, 'unknown')}`,
    `- 需要用户确认：${yesNo(requiresUserConfirmation)}`,
    ...(rejectionCode ? [`- 拒绝代码：${given(rejectionCode)}`] : []),
    `- 原因：${either(reason, '未记录')}`,
  ]
}

function candidateBlock(candidate: UnknownRecord, index: number): string {
  const { classificationStatus, classificationScope, classificationType, requiresUserConfirmation } = candidate
  // The confirmation line is tested against undefined, not for truth: a stored false must still
  // print 否. The three classification lines above it do vanish when empty, and so does the last
  // line when there is neither content nor evidence.
  return compact([
    `## ${index + 1}. ${either(candidate.scope, 'workflow')} / ${either(candidate.type, 'chat')}`,
    `- 状态：${either(candidate.status, 'candidate')}`,
    !!classificationStatus && `- 分类状态：${given(classificationStatus)}`,
    !!classificationScope && `- 分类范围：${given(classificationScope)}`,
    !!classificationType && `- 分类类型：${given(classificationType)}`,
    requiresUserConfirmation !== undefined && `- 需要用户确认：${yesNo(requiresUserConfirmation)}`,
    `- 置信度：${given(candidate.confidence, '未记录')}`,
    `- 影响级别：${either(candidate.impact, 'low')}`,
    `- 原因：${either(candidate.classificationReason, candidate.reason, '未记录')}`,
    asText(candidate.content || candidate.evidence),
  ])
}

export function buildMemoryCandidateMarkdown(candidates: unknown, classification: unknown): string {
  // `map` hands the index over as the second argument, which numbers the headings from 1.
  const blocks = records(candidates).map(candidateBlock)
  return [
    '# 记忆候选',
    '',
    ...buildMemoryClassificationMarkdown(classification),
    '',
    ...orElse(blocks, '本次对话没有生成候选记忆。'),
  ].join('\n')
}
