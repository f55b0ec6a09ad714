/*
 * Decides how a turn ends and what its text may say about the canvas. finalizeTurnResult derives a
 * first outcome from the result's own state, lowers it where proof is missing, and replaces a body
 * that claims too much. judgeCompletionClaim does the like for a list of actions by comparing what
 * was requested with what was verified, and composeOutcomeBody turns either kind of outcome into
 * text. Both ways share the table of failure texts and the explanation taken from the reply.
 */
import type { ReceiptStatus } from '#shared/canvas/assistant/types.ts'
import { firstText, trimmedText, unique } from '#shared/kit/values.ts'
import type { ActionVerification, AssistantTurnResult, TurnActivity, TurnOutcome } from '../types.ts'
import { failureExplanationFromReply } from './reply-text.ts'

// What a turn may claim. Only a verified receipt lets it say that the canvas has changed.

const WORK = '(?:创建|新建|建立|搭建|写入|修改|更新|放置|放入|放进|添加|连接|执行|生成|落成)'
const OBJECT = '(?:画布|节点|表格|资产表|资产组|人物资产|场景资产|分镜|提示词|连线|图片|视频|音频|文字)'
const DENIAL = '(?:没有|未|尚未|还没|没能|无法|不能|并未)'
/** Within one clause: "没有问题，已经创建好了" denies nothing. */
const CLAUSE = '[^，,。；;！!？?]'
/**
 * The pattern also takes up to twelve characters after the denied work, so that its object goes
 * with it. The g flag is meant for replace; with test the pattern would remember its last position
 * between calls.
 */
const DENIED_WORK = new RegExp(`${DENIAL}${CLAUSE}{0,18}?(?:${WORK}|完成|处理|整理)${CLAUSE}{0,12}`, 'g')
const CLAIMS = [
  new RegExp(`已经?.{0,28}${WORK}|${WORK}(?:好了|完成|完毕|成功)`),
  new RegExp(`${OBJECT}.{0,20}(?:都|已经?).{0,16}(?:完成|处理|整理|放|写|创建|建立|搭建)`),
  new RegExp(`已经?.{0,12}[替为帮]你.{0,16}(?:整理|放|写).{0,16}${OBJECT}`),
]

export function claimsCanvasChange(text: string): boolean {
  // Whitespace is folded because the dot in the patterns does not match a line break. Denied work
  // is cut out before the claims are sought, so "还没创建节点" leaves nothing behind.
  const claimed = text.replace(/\s+/g, ' ').trim().replace(DENIED_WORK, '')
  return CLAIMS.some((claim) => claim.test(claimed))
}

const FAILURE_TEXTS = {
  partial: '这次只完成了一部分，暂时不能算全部完成。请检查未完成的内容后再继续。',
  skipped: '这次没有完成画布修改，有步骤被跳过了。请重新确认要处理的内容后再试。',
  stopped: '这次执行已经停止，画布结果还没有完整确认。需要时可以重新发起。',
  malformed: '这次没有修改画布，返回的操作没有通过当前步骤校验。请重新发起这一步。',
  mismatched: '这次没有修改画布，返回的操作没有通过当前步骤校验。请重新发起这一步。',
  blocked: '这次没有完成画布修改。请调整目标或重新确认后再试。',
  unverified: '这次没有得到可确认的画布结果，因此不能算完成。请重新发起这一步。',
} as const

export type FailureKind = keyof typeof FAILURE_TEXTS

/**
 * Object.hasOwn keeps inherited names such as "toString" from being taken for a kind. An unknown
 * kind gets the most cautious text, that of "unverified".
 */
export const failureTextForKind = (kind: string): string =>
  Object.hasOwn(FAILURE_TEXTS, kind) ? FAILURE_TEXTS[kind as FailureKind] : FAILURE_TEXTS.unverified

/**
 * Categories of unusable replies on the left, kinds with a text on the right. A word missing here
 * is used as a kind itself by composeOutcomeBody.
 */
const KIND_OF_PROTOCOL_FAILURE: Readonly<Record<string, FailureKind>> = {
  'missing-field': 'malformed',
  'invalid-value': 'malformed',
  mixed: 'malformed',
  absent: 'mismatched',
  unknown: 'mismatched',
  retired: 'mismatched',
  'type-mismatch': 'mismatched',
  'unbound-proposal': 'blocked',
  'protected-contract-overflow': 'blocked',
  'execution-block': 'blocked',
  'permission-block': 'blocked',
}

// The result of a turn

const hasProof = ({ receipt }: AssistantTurnResult): boolean =>
  receipt?.status === 'verified' && receipt.verification?.status !== 'not-verified'

/**
 * The type admits undefined so that the status of an absent receipt can be looked up; it is not in
 * the list.
 */
const OPEN_RECEIPTS: readonly (ReceiptStatus | undefined)[] = ['authorized', 'executing']

/**
 * The order is a ranking. An outcome already set wins, then a repair under way; a blocked receipt
 * or activity outweighs an open one, and proof is asked for last. Changes without proof end as
 * "blocked".
 */
export function baseTurnOutcome(result: AssistantTurnResult, mutationCount: number, isProven: boolean): TurnOutcome {
  const { activity, outcome, protocolRepair, receipt } = result
  if (outcome) return outcome
  if (protocolRepair) return 'waiting'
  if (receipt?.status === 'blocked' || activity?.status === 'blocked') return 'blocked'
  const isOpen = activity?.status === 'waiting' || activity?.status === 'running'
  if (OPEN_RECEIPTS.includes(receipt?.status) || isOpen) return 'waiting'
  if (isProven) return 'verified'
  return mutationCount > 0 ? 'blocked' : 'answered'
}

/**
 * Lowers what cannot be proven: "verified" without proof becomes "blocked", and so does an answer
 * that counts changes or merely speaks of them. "waiting", "blocked" and the other outcomes pass
 * unchanged.
 */
function provenOutcome(outcome: TurnOutcome, body: string, mutationCount: number, isProven: boolean): TurnOutcome {
  if (outcome === 'verified') return isProven ? 'verified' : 'blocked'
  if (outcome !== 'answered') return outcome
  if (mutationCount > 0) return isProven ? 'verified' : 'blocked'
  return !isProven && claimsCanvasChange(body) ? 'blocked' : 'answered'
}

/** The reason that came with the result. Where nothing has changed, it may not claim a change either. */
function errorTextOf(
  { error, feedback, mutationCount = 0, visibleBody }: AssistantTurnResult,
  kind: FailureKind,
): string {
  // In order of preference. With no mutation a reason that itself claims a change is passed over,
  // so "已经帮你创建了三个节点。" cannot become the error text.
  const reasons = [trimmedText(error), trimmedText(feedback), failureExplanationFromReply(visibleBody)]
  const isHonest = (reason: string) => reason !== '' && (mutationCount > 0 || !claimsCanvasChange(reason))
  return reasons.find(isHonest) ?? failureTextForKind(kind)
}

const STILL_WAITING = '这一步仍在等待确认或执行结果。'

/** The last step of every turn, whatever it did. */
export function finalizeTurnResult(result: AssistantTurnResult): AssistantTurnResult {
  const { mutationCount = 0, receipt = null, visibleBody } = result
  const isProven = hasProof(result)
  const first = baseTurnOutcome(result, mutationCount, isProven)
  const outcome = provenOutcome(first, visibleBody, mutationCount, isProven)
  const failed = outcome === 'blocked' || outcome === 'stopped'
  // If the outcome was lowered on the way, its own kind would mislead, and the text for missing
  // proof is used. An answer that claims a change goes from "answered" to "blocked" and gets the
  // "unverified" text unless a better reason came along.
  const error = failed ? errorTextOf(result, first === outcome ? outcome : 'unverified') : null
  // A failed or waiting turn keeps its body as long as that claims nothing. Otherwise the error
  // takes its place, or the waiting text, since error is null while waiting.
  const claimsTooMuch = (failed || outcome === 'waiting') && claimsCanvasChange(visibleBody)
  return {
    ...result,
    error,
    mutationCount,
    outcome,
    receipt,
    verification: result.verification ?? receipt?.verification ?? null,
    visibleBody: claimsTooMuch ? (error ?? STILL_WAITING) : visibleBody,
  }
}

/** A turn that ended without the change that it was to make. */
export const buildUnfinishedActivity = (text: string): TurnActivity => ({
  status: 'blocked',
  title: '未完成',
  summary: text,
  steps: [],
})

// Judging the actions of a turn

export const cleanSummaries = (summaries: readonly string[]): string[] => summaries.map(trimmedText).filter(Boolean)

export type BatchStatus = 'idle' | 'done' | 'partial' | 'blocked'

/** "idle" when nothing was checked. */
export function verificationBatchStatus(verifications: readonly ActionVerification[]): BatchStatus {
  const verified = verifications.filter(({ status }) => status === 'verified').length
  // Must come before the comparison below: with an empty list 0 equals 0, and the batch would
  // count as done.
  if (verifications.length === 0) return 'idle'
  if (verified === verifications.length) return 'done'
  return verified > 0 ? 'partial' : 'blocked'
}

export interface CompletionClaim {
  readonly canClaimCompletion: boolean
  readonly kind: FailureKind | 'verified'
  /**
   * Stays empty for kinds other than "verified", so a partly finished batch does not list what
   * succeeded.
   */
  readonly verifiedSummaries: readonly string[]
  /** The text of the failure; "" when there is none. */
  readonly visibleBody: string
}

export function judgeCompletionClaim({
  actionTypes,
  failureKind,
  verifications,
}: {
  /**
   * Overrides whatever the verifications say.
   */
  readonly failureKind?: FailureKind
  readonly actionTypes: readonly string[]
  readonly verifications: readonly ActionVerification[]
}): CompletionClaim {
  const of = (status: ActionVerification['status']) => verifications.filter((each) => each.status === status)
  const [verified, blocked, skipped] = [of('verified'), of('blocked'), of('skipped')]
  const verifiedSummaries = cleanSummaries(verified.map(({ summary }) => summary))
  const count = (types: readonly string[], type: string) => types.filter((each) => each === type).length

  function kindOf(): CompletionClaim['kind'] {
    if (failureKind) return failureKind
    if (blocked.length + skipped.length > 0) {
      // Reached when at least one action was blocked or skipped. A single success makes it
      // "partial"; without one, "blocked" outweighs "skipped".
      return verified.length > 0 ? 'partial' : blocked.length > 0 ? 'blocked' : 'skipped'
    }
    // Verified actions whose summaries are all blank prove nothing that could be told, so they
    // count as unverified.
    if (actionTypes.length === 0 || verifiedSummaries.length === 0) return 'unverified'
    const verifiedTypes = verified.map(({ actionType }) => actionType)
    // Counted by type, not in total: for two creations and one move, a list of one creation and
    // two moves has three proofs but is still incomplete.
    const isComplete = unique(actionTypes).every((type) => count(verifiedTypes, type) >= count(actionTypes, type))
    return isComplete ? 'verified' : 'unverified'
  }

  const kind = kindOf()
  return kind === 'verified'
    ? { canClaimCompletion: true, kind, verifiedSummaries, visibleBody: '' }
    : { canClaimCompletion: false, kind, verifiedSummaries: [], visibleBody: failureTextForKind(kind) }
}

/** `outcome` is that of a turn, or the category of a reply that could not be used. */
export function composeOutcomeBody({
  fallbackBody,
  outcome,
  summaries = [],
  verifications = [],
}: {
  readonly outcome: string
  readonly fallbackBody: string
  readonly verifications?: readonly ActionVerification[]
  readonly summaries?: readonly string[]
}): string {
  const explainOr = (text: string) => firstText(failureExplanationFromReply(fallbackBody), text)
  // "mixed" becomes "malformed" through the table, while "stopped" is not listed there and names
  // its own text. An explanation found in the fallback body comes before either.
  if (outcome !== 'verified') return explainOr(failureTextForKind(KIND_OF_PROTOCOL_FAILURE[outcome] ?? outcome))
  if (verifications.length > 0) {
    // The requested types are read off the verifications themselves, so the count by type cannot
    // fall short here; the statuses and the summaries decide.
    const actionTypes = verifications.map(({ actionType }) => actionType)
    const claim = judgeCompletionClaim({ actionTypes, verifications })
    return claim.canClaimCompletion ? claim.verifiedSummaries.join('\n') : explainOr(claim.visibleBody)
  }
  // With no verifications the given summaries form the body; if they are blank, the turn is told
  // as unverified.
  return cleanSummaries(summaries).join('\n') || explainOr(failureTextForKind('unverified'))
}
