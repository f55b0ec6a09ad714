import { codePointLength } from '#shared/kit/values.ts'
import { MAX_GOAL_SUMMARY_CODE_POINTS } from './thread-terms.ts'

/** What a run's goal keeps of the user's message. A text that fits is kept unchanged, so it is its own summary. */
export function goalSummaryOf(message: string): string {
  if (codePointLength(message) <= MAX_GOAL_SUMMARY_CODE_POINTS) return message
  return Array.from(message.trimStart().slice(0, 2 * MAX_GOAL_SUMMARY_CODE_POINTS))
    .slice(0, MAX_GOAL_SUMMARY_CODE_POINTS)
    .join('')
}
