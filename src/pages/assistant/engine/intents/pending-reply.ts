/*
 * Matches a short reply against the question held in a PendingConfirmationHolder and returns the
 * actions that the answer releases. Plans are matched against their options, other questions
 * against their buttons, by position, by name or, for plans, by a plain yes. The holder is shared
 * state: it is emptied when the question has expired or was answered, and left alone when the
 * reply does not fit. A question can therefore be answered once, and an unrelated message does not
 * discard it.
 */
import { normalizedSelector } from '#shared/assistant/nodes/node-selector.ts'
import type { AssistantCanvasAction, PendingActionOption, QuickAction } from '#shared/canvas/assistant/types.ts'
import { pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import { hasPendingExpired } from '../ledger/pending-action.ts'
import { selectorKey } from '../targets/selector-words.ts'
import type { PendingConfirmationHolder, PendingConfirmationRef } from '../types.ts'
import { classifyUserMessageIntent } from '../words/message-intent.ts'
import { parseChineseNumeral } from '../words/numerals.ts'

// The user's short answer to a question that the page holds.

const IDENTITY = [
  'canonicalGoal',
  'executionKey',
  'hostRoleId',
  'parentWorkflowStepId',
  'proposalId',
  'sourceRoleId',
] as const

export type AnsweredPending = Pick<PendingConfirmationRef, (typeof IDENTITY)[number]> & {
  readonly actions: readonly AssistantCanvasAction[]
  readonly sourceUserMessage: string
}

/**
 * Punctuation goes before the closing particle, as the particle is looked for at the very end:
 * "第一个吧！" loses "！", then "吧", and leaves "第一个".
 */
const keyOf = (text: string): string =>
  normalizedSelector(text)
    .replace(/[，,。.！!？?；;：:“”"'「」]/g, '')
    .replace(/[吧啊呀]$/, '')
/**
 * Number gives NaN for "三" and so falls through to the Chinese numerals.
 */
const numberOf = (numeral: string): number => Number(numeral) || parseChineseNumeral(numeral)

const POSITION = /^第?([1-4一二两三四])个?$/
const CHOOSES = ['选中', '选择', '就', '就选', '用', '按']

/** The label of the button that a reply stands for, or "". */
export function matchQuickActionReply(reply: string, quickActions: readonly QuickAction[]): string {
  const key = keyOf(reply)
  const position = POSITION.exec(key)?.[1]
  // A reply in the form of a position is settled here. If there is no such button the answer is
  // empty and labels are not tried.
  if (position) return quickActions[numberOf(position) - 1]?.label ?? ''
  const isNamed = ({ label }: QuickAction) =>
    key !== '' && ['', ...CHOOSES].some((prefix) => prefix + keyOf(label) === key)
  return quickActions.find(isNamed)?.label ?? ''
}

const OPTION_POSITION = /^第?([1-9一二两三四五六七八九])(?:个|项|种|方案)?$/

export function matchPlanOptionReply(
  reply: string,
  options: readonly PendingActionOption[],
): PendingActionOption | null {
  const key = keyOf(reply)
  const position = OPTION_POSITION.exec(key)?.[1]
  if (position) return options[numberOf(position) - 1] ?? null
  // A plain yes takes the first option, so the order in which options are offered sets the
  // default.
  if (classifyUserMessageIntent(reply).kind === 'confirm') return options[0] ?? null
  const isNamed = ({ label, message }: PendingActionOption) =>
    key !== '' &&
    [label, message, ...['选', '就', '用', '按'].map((prefix) => prefix + label)].some((text) => keyOf(text) === key)
  return options.find(isNamed) ?? null
}

/**
 * The fields of an action that can name a target. A new action field that holds a name must be
 * added here, or the user's choice will not reach it.
 */
const SELECTOR_FIELDS = ['node', 'resource', 'group', 'table', 'connectFrom', 'from', 'to'] as const

/** Puts the chosen name in the place of the one that was not clear. */
export function replaceActionSelector(
  action: AssistantCanvasAction,
  selector: string,
  label: string,
): AssistantCanvasAction {
  const fields = action as Partial<Record<(typeof SELECTOR_FIELDS)[number], string>>
  // Both sides are compared by key and not letter by letter, and each field that matches is
  // replaced, so one answer can settle two ends of an action.
  const replaced = SELECTOR_FIELDS.filter(
    (field) => fields[field] && selectorKey(fields[field]) === selectorKey(selector),
  )
  return replaced.length > 0
    ? ({ ...action, ...Object.fromEntries(replaced.map((field) => [field, label])) } as AssistantCanvasAction)
    : action
}

/**
 * Passing now makes the expiry independent of the clock. The check comes before any matching, so a
 * late reply cannot release old actions.
 */
export function matchPendingConfirmationReply(
  reply: string,
  holder: PendingConfirmationHolder,
  now = Date.now(),
): AnsweredPending | null {
  const pending = holder.current
  if (!pending) return null
  if (hasPendingExpired(pending, now)) {
    holder.current = null
    return null
  }
  const answer = (actions: readonly AssistantCanvasAction[], sourceUserMessage: string): AnsweredPending => {
    // Emptied before the answer is returned, so the same reply sent again finds no question.
    holder.current = null
    return { ...withoutAbsent(pickMembers(pending, IDENTITY)), actions, sourceUserMessage }
  }
  if (pending.kind === 'plan') {
    const option = matchPlanOptionReply(reply, pending.options ?? [])
    // An option may carry the message that it came from; otherwise the one of the question is
    // used.
    return option && answer(option.actions, option.sourceUserMessage ?? pending.sourceUserMessage)
  }
  const label = matchQuickActionReply(reply, pending.quickActions ?? [])
  // The holder stays filled here, so the user can try another answer.
  if (!label) return null
  const { actions = [], quickActions = [], selector = '' } = pending
  // The button's name may have passed to another node since the question.
  const chosen = quickActions.find((button) => button.label === label)?.nodeId ?? label
  return answer(
    actions.map((action) => replaceActionSelector(action, selector, chosen)),
    pending.sourceUserMessage,
  )
}
