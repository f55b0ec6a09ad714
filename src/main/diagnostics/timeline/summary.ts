/*
 * Turns a timeline into lines for people: a fixed head, two or three lines for each of the latest
 * runs, and two closing caveats. The value goes through validateTimeline before anything is read
 * from it, so the tables can be indexed by availability, status and finish reason without a
 * fallback. Missing facts are worded as "not recorded", so that a gap is not read as proof that
 * nothing happened.
 */
import { validateTimeline } from './schema.ts'
import type { AssistantDiagnosticsEvent, AssistantDiagnosticsTimeline, TimelineRun } from './types.ts'

const SUMMARIZED_RUNS = 5

const AVAILABILITIES: Readonly<Record<AssistantDiagnosticsTimeline['availability'], string>> = {
  recorded: '已记录',
  empty: '尚无记录',
  unavailable: '当前不可读取',
}

const NOT_ENDED = '尚未记录终态'

const STATUS_TEXTS: Readonly<Record<AssistantDiagnosticsEvent['status'], string>> = {
  completed: '已完成',
  failed: '失败',
  cancelled: '已停止',
  rejected: '已拒绝',
  'recovery-required': '需要核对恢复',
  active: NOT_ENDED,
  pending: '等待中',
  queued: '排队中',
  busy: '忙碌',
  unknown: '未知',
}

const FINISH_TEXTS: Readonly<Record<NonNullable<AssistantDiagnosticsEvent['finishReason']>, string>> = {
  length: '输出达到长度上限',
  stop: '正常结束标记',
  tool_calls: '工具调用结束标记',
  content_filter: '内容规则限制',
  unknown: '未知原因',
}

function describeRun({ events, updatedAt }: TimelineRun, index: number): string[] {
  const last = (stage: AssistantDiagnosticsEvent['stage']) => events.findLast((event) => event.stage === stage)
  const model = last('model-terminal')
  // The end of the run outranks that of its model turn: a run that was cancelled while its model
  // turn failed reads 已停止, and the failure shows only in the model line.
  const end = last('run-terminal') ?? model
  const status = end ? STATUS_TEXTS[end.status] : NOT_ENDED
  const finish = model?.finishReason ? FINISH_TEXTS[model.finishReason] : '结束原因未记录'
  const answer = last('model-first-answer') ? '已观察到' : '未记录（不能据此推断完全没有输出）'
  const toolResults = events.filter(({ stage }) => stage === 'tool-result').length
  return [
    `最近任务${index + 1}：${status}；最后记录 ${new Date(updatedAt).toISOString()}`,
    ...(model ? [`  模型终态：${model.code ?? '原因未记录'}；${finish}`] : []),
    `  首段正文：${answer}；工具结果记录：${toolResults}`,
  ]
}

/** What people read of a timeline. */
export function describeAssistantTimeline(raw?: unknown): string[] {
  if (!raw) return ['助手诊断：本包没有助手时间线。', '缺少记录不等于没有发生问题。']
  const { availability, runs, canvasEvents, evidenceTruncated } = validateTimeline(raw)
  // The copy is needed because sort works in place. Runs updated at 0 to 6 come out as 6, 5, 4, 3,
  // 2, and describeRun numbers them from 1 in that order.
  const latest = [...runs].sort((a, b) => b.updatedAt - a.updatedAt).slice(0, SUMMARIZED_RUNS)
  return [
    '诊断摘要',
    `助手记录：${AVAILABILITIES[availability]}`,
    `保留任务数：${runs.length}；画布活动记录数：${canvasEvents.length}`,
    `完整度：${evidenceTruncated ? '存在记录缺失或截断' : '未报告截断（不代表覆盖所有问题）'}`,
    ...latest.flatMap(describeRun),
    '未采集的旧信息不补造；时间相邻不能单独证明因果。',
    '当前包未覆盖每次成功发送的完整耗时或DNS/TCP/TLS分段，不能仅凭此包判定全部网络等待原因。',
  ]
}
