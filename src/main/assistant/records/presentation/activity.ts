import { isOneOf } from '#shared/kit/values.ts'
import type { RunItem, RunTerminal } from '../runs/types.ts'

const REASONING = ['provider-reasoning-content', 'provider-reasoning-summary'] as const

/** Stands in for a model's own reasoning, which no page ever gets; undefined for every other item. */
export function publicReasoningActivity(
  { source, state }: Pick<RunItem, 'source' | 'state'>,
  terminal: RunTerminal | undefined,
): string | undefined {
  if (!isOneOf(source, REASONING)) return undefined
  if (state === 'completed') return '本段分析已结束'
  return terminal ? '本段分析已停止' : '正在分析任务'
}
