/*
 * Turns the actions, verifications and summaries of a turn into plain records for display: an
 * observation for what became of a batch, and an activity with three steps for a turn that waits,
 * runs or is done. A batch passes through buildBatchObservation, which picks the evidence and the
 * status, and then through buildObservation, which shortens the texts and fills the gaps with
 * defaults. The activity builders need no such pass: they word the actions with describeActions
 * and cut the text with clip. No state is kept between calls.
 */
import { summarizeText } from '#shared/canvas/draft/fields.ts'
import { shortText, shortTexts } from '#shared/canvas/assistant/readers.ts'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ActionVerification, TurnActivity, TurnObservation } from '../types.ts'
import { summarizeCreatedNodes } from '../words/result-summary.ts'
import { verificationBatchStatus } from '../words/turn-outcome.ts'
import { describeActions } from './action-labels.ts'

// What the panel is told while a turn runs.

type Actions = readonly AssistantCanvasAction[]

/**
 * Looked up by status when an observation brings no title or summary of its own; a status without
 * an entry gets OTHER_DEFAULTS.
 */
const DEFAULTS: Readonly<Record<string, readonly [title: string, summary: string]>> = {
  running: ['正在处理', '正在处理当前步骤。'],
  waiting: ['等待确认', '这一步正在等待你的确认。'],
  blocked: ['未完成', '这一步没有完成。'],
  cancelled: ['已取消', '这一步已经取消。'],
  partial: ['部分完成', '这一步只完成了一部分。'],
  done: ['已完成', '这一步已经完成。'],
}
const OTHER_DEFAULTS = ['画布动作', '已处理画布动作'] as const

const ADJUST_HINT = '需要调整目标、权限或等待用户确认后再继续。'
const MAX_DETAIL_LENGTH = 120
const clip = (text: string) => summarizeText(text, '', MAX_DETAIL_LENGTH)

/**
 * The time is written in base 36: createdAt 1 with "done" gives "turn-observation-1-done". The
 * same time and status give the same id.
 */
const observationId = (createdAt: number, status: string) => `turn-observation-${createdAt.toString(36)}-${status}`

export function buildObservation({
  status,
  createdAt = Date.now(),
  ...given
}: Pick<TurnObservation, 'status'> & Partial<Omit<TurnObservation, 'version'>>): TurnObservation {
  const [title, fallback] = DEFAULTS[status] ?? OTHER_DEFAULTS
  // Settled before the record is built, because the summary also serves as the only evidence when
  // none is given.
  const summary = shortText(given.summary, 420) ?? fallback
  const evidence = shortTexts(given.evidence, 260, 8)
  return withoutAbsent({
    version: 1,
    id: given.id?.trim() || observationId(createdAt, status),
    status,
    title: shortText(given.title, 120) ?? title,
    summary,
    evidence: evidence.length > 0 ? evidence : shortTexts([summary], 260, 1),
    actionTypes: shortTexts(given.actionTypes, 80, 12),
    targets: shortTexts(given.targets, 120, 10),
    repairHint: shortText(given.repairHint, 240),
    createdAt,
  })
}

/** What became of a batch; null when there is nothing to tell. */
export function buildBatchObservation({
  actions,
  verifications,
  summaries,
  summary,
  title,
  createdAt,
}: {
  readonly actions: Actions
  readonly verifications: readonly ActionVerification[]
  readonly summaries: readonly string[]
  readonly summary?: string
  readonly title?: string
  readonly createdAt?: number
}): TurnObservation | null {
  // A single verification is enough to set the plain summaries aside; the two sources are not
  // mixed.
  const reported = verifications.length > 0 ? verifications.map((each) => each.summary) : summaries
  const evidence = shortTexts(reported, 260, 8)
  const actionTypes = [...actions.map(({ type }) => type), ...verifications.map(({ actionType }) => actionType)]
  // A summary or title alone does not count as something to tell: without an action type or
  // evidence the result is null.
  if (actionTypes.length === 0 && evidence.length === 0) return null
  const status = verificationBatchStatus(verifications)
  return buildObservation(
    withoutAbsent({
      status,
      title,
      summary: summary || evidence[0] || summaries[0],
      evidence,
      actionTypes,
      targets: verifications.flatMap(({ targets }) => targets),
      repairHint: status === 'blocked' || status === 'partial' ? ADJUST_HINT : undefined,
      createdAt,
    }),
  )
}

type Step = TurnActivity['steps'][number]

/**
 * An empty detail leaves the field out instead of storing an empty string.
 */
const step = (id: string, label: string, status: Step['status'], detail = ''): Step => ({
  id,
  label,
  status,
  ...(detail && { detail }),
})

export function buildWaitingActivity({
  actions = [],
  detail = '',
  optionLabels = [],
  title,
}: {
  readonly title: string
  readonly detail?: string
  readonly actions?: Actions
  readonly optionLabels?: readonly string[]
}): TurnActivity {
  // The same text is the summary and the detail of the risk step. When it is empty, the summary
  // falls back to a fixed sentence and the step has no detail.
  const text = clip(detail)
  const options = optionLabels.length > 0 ? `可选：${optionLabels.join(' / ')}` : ''
  return {
    status: 'waiting',
    title,
    summary: text || '需要你确认后继续',
    steps: [
      step('understand', '理解目标', 'done', clip(describeActions(actions))),
      step('risk', '检查风险', 'done', text),
      step('waiting', '等待你确认', 'waiting', options),
    ],
  }
}

export function buildRunningActivity(actions: Actions): TurnActivity {
  const labels = clip(describeActions(actions))
  return {
    status: 'running',
    title: '正在处理画布',
    summary: labels || '正在执行受控动作',
    steps: [
      step('understand', '理解目标', 'done', labels),
      step('plan', '确认行动计划', 'done', '动作已通过规则检查'),
      step('execute', '执行工具', 'running', labels),
    ],
  }
}

/**
 * The confirmed flag changes only the detail of the first step, which then refers to the agreed
 * plan instead of listing the actions.
 */
export function buildDoneActivity(
  actions: Actions,
  summaries: readonly string[],
  { confirmed = false, targets }: { readonly confirmed?: boolean; readonly targets?: readonly string[] } = {},
): TurnActivity {
  const labels = clip(describeActions(actions))
  // Each summary is cut by itself, so one long text cannot crowd out the others before the joined
  // text is cut again. Empty ones are dropped, or the join would leave stray separators.
  const results = summaries.map(clip).filter(Boolean)
  // Wording for created nodes comes first, then the joined results, then a fixed text. "已新建。" and
  // "已写入。" join to "已新建。；已写入。".
  const summary = clip(summarizeCreatedNodes(actions, summaries) || results.join('；') || '已处理画布动作')
  return {
    status: 'done',
    title: actions.length > 1 ? `执行结果 · ${actions.length} 项` : '执行结果',
    summary,
    steps: [
      step('understand', '理解目标', 'done', confirmed ? '继续执行你刚才确认的方案' : labels),
      step('execute', '执行工具', 'done', labels),
      step('done', '完成', 'done', summary),
    ],
    ...(targets && { targets }),
  }
}
