/*
 * Narrows what a model port hands back to something the kernel can store. recognizeAnswer looks at
 * the shape of a raw value and accepts a completed answer, or one of several unfinished ones that
 * must name this task and turn. retainedResponse then judges the content of an answer, its text
 * and tool calls, against the available tools and the earlier turns. Both end in null for unusable
 * input, because refusals are thrown inside orNull.
 */
import { frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { exactRecord, isPlainObject, orNull, type Fail } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { HarnessJournalState, HarnessTurnMessage } from '../../records/journal/types.ts'
import { type HarnessModelResponse, NOT_STARTED_REASONS } from '../../records/model/port.ts'
import { isHarnessIdentifier } from '../../records/tools/clean.ts'
import type { HarnessToolCall, HarnessTools } from '../../records/tools/types.ts'

const UNANSWERED = ['failed', 'incomplete', 'cancelled'] as const
const CONFIRMATION_ID = /^model-turn-[a-f0-9]{48}$/

export interface AnswerKinds {
  readonly modelConfirmation: boolean
  readonly modelWaitRecovery: boolean
}

const refuse: Fail = () => {
  throw new Error('not this answer')
}

/** The answer to this very turn, in a form that the kernel knows; null for everything else. */
export function recognizeAnswer(
  value: unknown,
  turn: { readonly taskId: string; readonly turnId: string },
  { modelConfirmation, modelWaitRecovery }: AnswerKinds,
): HarnessModelResponse | null {
  return orNull(() => {
    if (!isPlainObject(value)) return refuse()
    const { status, reason, confirmationId } = value
    if (status === 'completed') {
      // A completed answer has no taskId or turnId among its keys. The types of text and toolCalls
      // are not looked at here; retainedResponse does that.
      exactRecord(value, ['status', 'text', 'toolCalls'], refuse, ['truncated'])
      return value as unknown as HarnessModelResponse
    }
    // Two statuses count only if the caller switched them on, and not-started also needs a listed
    // reason.
    const isKnown =
      isOneOf(status, UNANSWERED) ||
      (status === 'waiting-recovery' && modelWaitRecovery) ||
      (status === 'not-started' && isOneOf(reason, NOT_STARTED_REASONS)) ||
      (status === 'confirmation-required' && modelConfirmation && CONFIRMATION_ID.test(String(confirmationId)))
    // The allowed keys depend on the status, so a failed answer that carries a reason is refused
    // although failed itself is known.
    const extra = status === 'not-started' ? ['reason'] : status === 'confirmation-required' ? ['confirmationId'] : []
    exactRecord(value, ['status', 'taskId', 'turnId', ...extra], refuse)
    if (!isKnown || value.taskId !== turn.taskId || value.turnId !== turn.turnId) return refuse()
    return value as unknown as HarnessModelResponse
  })
}

/**
 * Calls come from the model, so an entry may be null or have any shape. Names and args are checked
 * before the tool sees them, and an unknown tool gives undefined, which is not true.
 */
function isAcceptable(call: HarnessToolCall, tools: HarnessTools): boolean {
  const isNamed = isHarnessIdentifier(call?.id) && isHarnessIdentifier(call.name) && isPlainObject(call.args)
  return isNamed && tools.get(call.name)?.validateArguments(call.args) === true
}

/** The response as the journal keeps it, or null when one part of it cannot be used: then none of it is. */
export function retainedResponse(
  answer: { readonly text: unknown; readonly toolCalls: unknown; readonly truncated?: unknown },
  { turns }: HarnessJournalState,
  tools: HarnessTools,
  maxCalls: number,
): HarnessTurnMessage | null {
  return orNull(() => {
    // The checks run on the frozen clone that is also returned, so later changes to the answer
    // cannot reach the journal.
    const { text, toolCalls, truncated } = frozenJsonClone(answer)
    if (truncated === true || typeof text !== 'string' || !Array.isArray(toolCalls)) return null
    const calls = toolCalls as readonly HarnessToolCall[]
    // Blank text is fine beside a tool call, but an answer with neither says nothing and is
    // dropped.
    if (calls.length > maxCalls || (calls.length === 0 && text.trim() === '')) return null
    if (!calls.every((call) => isAcceptable(call, tools))) return null
    // Call ids must be unique over all turns, since results are looked up by id. With c1 in an
    // earlier turn and c1, c2 now, three ids make a set of two, and the whole response is refused.
    const ids = [...turns.flatMap(({ response }) => response?.toolCalls ?? []), ...calls].map(({ id }) => id)
    return new Set(ids).size === ids.length ? { text, toolCalls: calls } : null
  })
}
