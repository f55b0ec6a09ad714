/*
 * Turns the recorded data of one assistant chat into Markdown for a person to read. The three
 * builders are independent and write nothing themselves: one gives the overall summary, one the
 * skill dispatch and one the prompts. Input is untyped, so members are read through tolerant
 * helpers, and fixed wording stands where a value is missing.
 */
import { asRecord, asText, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { compact, count, either, firstLine, given, localTime, orElse, records, texts, yesNo } from './report-text.ts'

export function buildAgentChatSummary(chat: UnknownRecord): string {
  const assistant = asRecord(chat.assistant)
  const context = asRecord(chat.contextPackage)
  const result = asRecord(chat.result)
  const skills = asRecord(chat.skillDispatch)
  // Prefers the id to the title, unlike the headings of the selected skills below, which show the
  // title first.
  const skillNames = (list: unknown) =>
    records(list)
      .map(({ skillId, title }) => asText(skillId || title))
      .join('、') || '无'
  // Titles on the chat itself go before those in its context package. Only `ok === true` reads as
  // success, so a chat without a recorded result is shown as failed. The model and error lines
  // give false when there is nothing to show.
  return compact([
    '# 助手对话诊断',
    '## 1. 对话信息',
    `- 助手：${either(assistant.title, assistant.id, '未知助手')}`,
    `- 工作流：${either(chat.workflowTitle, context.workflowTitle, '未绑定工作流')}`,
    `- 项目：${either(chat.projectTitle, context.projectTitle, '未绑定项目')}`,
    `- 开始时间：${localTime(chat.startedAt)}`,
    `- 结束时间：${localTime(chat.finishedAt)}`,
    `- 耗时：${given(chat.durationMs, 0)}ms`,
    '## 2. 用户输入',
    asText(chat.userMessage) || '无',
    '## 3. 上下文包',
    `- 字数：${given(context.totalChars, 0)}`,
    `- 预算：${given(context.budgetChars, '未记录')}`,
    `- 分段：${count(context.sections)}`,
    `- 已用记忆：${count(context.memoryReferences)} 组`,
    `- 截断段：${count(context.truncatedSections)}`,
    `- 记忆候选：${count(context.memoryCandidates)}`,
    '## 4. 模型结果',
    `- 状态：${result.ok === true ? '成功' : '失败'}`,
    !!result.model && `- 模型：${given(result.model)}`,
    !!result.error && `- 错误：${given(result.error)}`,
    '## 5. Skill 调度',
    `- 状态：${either(skills.status, '未记录')}`,
    `- 已选：${skillNames(skills.selectedSkills)}`,
    `- 拒绝：${skillNames(skills.rejectedSkills)}`,
    `- 需要确认：${yesNo(skills.requiresConfirmation)}`,
    '## 6. 回复预览',
    firstLine(either(result.output, result.error, '无')),
  ])
}

/**
 * The index comes from `flatMap` and starts at 0, so the first skill is headed "### 1.". The empty
 * last line parts one skill from the next.
 */
function selectedSkillLines(skill: UnknownRecord, index: number): readonly string[] {
  // Separates a list that was never recorded, which gets the fixed wording, from a recorded list
  // that is empty.
  const joined = (list: unknown, separator: string) => (Array.isArray(list) ? texts(list).join(separator) : '未记录')
  return [
    `### ${index + 1}. ${asText(skill.title) || asText(skill.skillId) || 'Skill'}`,
    '',
    `- ID：${asText(skill.skillId)}`,
    `- 风险：${asText(skill.riskLevel) || 'unknown'}`,
    `- 需要确认：${yesNo(skill.requiresConfirmation)}`,
    `- 输出：${joined(skill.outputContracts, '、')}`,
    `- 匹配：${joined(skill.matchedReasons, '；')}`,
    '',
  ]
}

export function buildSkillDispatchMarkdown(dispatch: unknown): string {
  // Without a dispatch record the report is this one sentence, since sections filled with defaults
  // would look like a dispatch that chose nothing.
  if (!isRecord(dispatch)) return '# Skill 调度诊断\n\n本次对话没有记录 Skill 调度信息。'
  const diagnostics = asRecord(dispatch.diagnostics)
  // Each skill gives several lines, and `flatMap` puts them in one list that can be spread into
  // the report.
  const selected = records(dispatch.selectedSkills).flatMap(selectedSkillLines)
  const rejected = records(dispatch.rejectedSkills).map((skill) => {
    const name = asText(skill.skillId) || asText(skill.title) || 'Skill'
    return `- ${name}：${asText(skill.reason) || '未记录'} / ${asText(skill.riskLevel) || 'unknown'}`
  })
  // Anything but a list counts as empty, so the section below shows its fallback line.
  const riskLevels = Array.isArray(diagnostics.riskLevels) ? diagnostics.riskLevels : []
  // The injected and omitted counts recorded in the diagnostics go before the lengths of the
  // lists. The fallback for no selected skills brings its own blank line, as the skill blocks do,
  // so the next heading stays apart in both cases.
  return [
    '# Skill 调度诊断',
    '',
    '## 决策',
    `- 状态：${either(dispatch.status, 'unknown')}`,
    `- 摘要：${asText(dispatch.summary) || '未记录'}`,
    `- 需要确认：${yesNo(dispatch.requiresConfirmation)}`,
    `- 上下文注入：${given(diagnostics.injectedSkillCount, count(dispatch.selectedSkills))}`,
    `- 省略 Skill：${given(diagnostics.omittedSkillCount, count(dispatch.omittedSkillIds))}`,
    `- 请求类别：${either(diagnostics.requestClass, 'unknown')}`,
    `- 脱敏：${either(diagnostics.redaction, 'safe-summary-only')}`,
    '',
    '## 已选 Skill',
    '',
    ...(selected.length > 0 ? selected : ['- 无', '']),
    '## 拒绝 Skill',
    '',
    ...orElse(rejected, '- 无'),
    '',
    '## 风险等级',
    '',
    ...orElse(
      riskLevels.map((level) => `- ${asText(level)}`),
      '- 无',
    ),
  ].join('\n')
}

/**
 * Accepts a missing request, in which case both sections show that nothing was recorded. The
 * prompts are not shortened here.
 */
export function buildPromptMarkdown(request: unknown): string {
  const { systemPrompt, userPrompt } = asRecord(request)
  return [
    '# 模型提示词',
    '',
    '## 系统提示词',
    either(systemPrompt, '未记录。'),
    '',
    '## 用户提示词',
    either(userPrompt, '未记录。'),
  ].join('\n')
}
