/*
 * Decides what happens to a reply from its action block, its visible text and the state of the
 * turn. decideProtocolOutcome gets a reading from parseReplyActionBlock and goes through the cases
 * in a fixed order: a forced failure, a reply without a block, a bad block, then valid actions
 * that do not suit the turn. Nothing is recorded or carried out here.
 */
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { AssistantActionInput, StepAcceptance } from '../types.ts'
import { anyOf, pattern } from '../words/phrases.ts'
import { isCanvasChangeRequest } from '../words/request-intents.ts'
import { type FailureCategory, parseReplyActionBlock, type ReadingFailure } from './action-block.ts'

// One decision for each reply: carry out its actions, ask for it once more, block the turn, or take it as an answer.

export interface ProtocolFailureDecision {
  readonly kind: 'repair' | 'block'
  readonly category: FailureCategory
  readonly observedActionTypes: readonly string[]
  readonly rejectedActionType?: string
}

export type ProtocolDecision =
  | ProtocolFailureDecision
  | { readonly kind: 'stored-plan' | 'ordinary-absent'; readonly observedActionTypes: readonly string[] }
  | {
      readonly kind: 'actions'
      readonly actions: readonly AssistantCanvasAction[]
      readonly observedActionTypes: readonly string[]
      /** What was wrong with the reply that this one repairs. */
      readonly recoveredCategory?: FailureCategory
    }

const OFFERS = [
  /确认|同意|可以的话|如果可以|你说了算|是否开始|要不要开始|接下来我[会来]|我[会就来]帮你/,
  pattern('回复', 8, anyOf('可以', '确认')),
]
/**
 * These verbs are used in both patterns below, OTHER_VERBS only in the one that names the verb
 * first.
 */
const SHARED_VERBS = ['创建', '新建', '写入', '修改', '更新', '覆盖', '替换', '添加', '连接', '整理', '执行']
const OTHER_VERBS = ['建立', '搭建', '断开', '落成', '放到', '运行', '生成', '动手']
const OBJECTS = ['画布', '节点', '表格', '资产表', '资产组', '工作流']
const CANVAS_CHANGES = [
  pattern(anyOf(...SHARED_VERBS, ...OTHER_VERBS), 24, anyOf(...OBJECTS, '分镜', '图片', '视频', '音频')),
  pattern(anyOf(...OBJECTS), 24, anyOf(...SHARED_VERBS)),
]

/** It offers a change of the canvas in words that nothing can be bound to. */
export function isUnboundProposalText(visibleText: string): boolean {
  // Both lists must match. 要不要开始？我会创建三个图片节点。 passes, while 这张图片很好，同意你的看法。 has an offer word but no
  // verb of change.
  const text = visibleText.replace(/\s+/g, ' ').trim()
  return OFFERS.some((offer) => offer.test(text)) && CANVAS_CHANGES.some((change) => change.test(text))
}

function breaksAcceptance(actions: readonly AssistantCanvasAction[], acceptance: StepAcceptance = {}): boolean {
  // A limit of zero or none means no limit. With a limit of 1, two tables break it; created nodes
  // of other types are not counted.
  const { maxCreatedTargets = 0, requirePopulatedRows, tableTemplateId } = acceptance
  const tables = actions.filter((action) => action.type === 'v2_create_table_node')
  return (
    (maxCreatedTargets > 0 && tables.length > maxCreatedTargets) ||
    tables.some(
      ({ rows = [], templateId }) =>
        (tableTemplateId && templateId !== tableTemplateId) || (requirePopulatedRows && rows.length === 0),
    )
  )
}

export function decideProtocolOutcome(
  input: AssistantActionInput,
  hasStoredPlan: boolean,
  replyWithoutPlan: string,
  visibleText: string,
): ProtocolDecision {
  const { expectedCanvasAction: step, forcedProtocolFailureCategory, protocolRepairSourceCategory } = input
  const isRepair = input.protocolRepairAttempt === 1
  const repairsProposal = isRepair && protocolRepairSourceCategory === 'unbound-proposal'
  // The field named by a failed reading is not carried into the decision.
  const fail = (kind: 'repair' | 'block', failure: ReadingFailure): ProtocolFailureDecision =>
    withoutAbsent({
      kind,
      category: failure.category,
      observedActionTypes: failure.observedActionTypes ?? [],
      rejectedActionType: failure.rejectedActionType,
    })
  /** A reply is asked for once more, never twice. */
  const failOnce = (failure: ReadingFailure) => fail(isRepair ? 'block' : 'repair', failure)

  if (forcedProtocolFailureCategory) return fail('block', { category: forcedProtocolFailureCategory })
  // Without a step the list is undefined, and the parser falls back to all of CANVAS_ACTION_TYPES.
  const reading = parseReplyActionBlock(replyWithoutPlan, step?.allowedActionTypes)

  if (reading.category === 'absent') {
    // Comes before the repair check, since a stored plan is just what a proposal repair asks for.
    if (hasStoredPlan) return { kind: 'stored-plan', observedActionTypes: [] }
    if (repairsProposal) return fail('block', { category: 'unbound-proposal' })
    if (step) return failOnce(reading)
    if (input.requireBoundProposal || isUnboundProposalText(visibleText)) {
      return failOnce({ category: 'unbound-proposal' })
    }
    // Reached only when no bound proposal is required and the words hold no offer. 把图片1往右移
    // answered by 好的。 is blocked at once, with no second try.
    if (isCanvasChangeRequest(input.userMessage)) return fail('block', reading)
    return { kind: 'ordinary-absent', observedActionTypes: [] }
  }

  // Outside a confirmed step a bad block ends the turn at once.
  if (reading.category !== 'valid') return step ? failOnce(reading) : fail('block', reading)
  const { actions, observedActionTypes } = reading
  // A plan was asked for, so even valid actions are refused.
  if (repairsProposal) {
    const [rejectedActionType] = observedActionTypes
    return fail('block', { category: 'unbound-proposal', observedActionTypes, rejectedActionType })
  }
  // Each action has passed alone; the step's acceptance judges them together.
  if (step && breaksAcceptance(actions, step.acceptance)) {
    return failOnce({ category: 'invalid-value', observedActionTypes, rejectedActionType: 'v2_create_table_node' })
  }
  const recoveredCategory = isRepair ? protocolRepairSourceCategory : undefined
  return withoutAbsent({ kind: 'actions', actions, observedActionTypes, recoveredCategory })
}
