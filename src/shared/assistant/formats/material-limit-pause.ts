/*
 * Validates the record of a task that was paused at a spending or request limit, and builds the
 * message shown for it. The cleaner checks the fields one by one, then whether the stated reason
 * agrees with the numbers, and only then rebuilds the message. The record must carry exactly that
 * message, so a change of wording here makes records with the former text fail.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, literal, matching, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import { KINDS, type MaterialKind, parseAmount } from '#shared/settings/task-spending.ts'

export const SCHEMA = 'assistant-material-limit-pause-v1'

const REASONS = ['request-limit', 'limit-reached', 'next-exceeds-remaining'] as const
const AMOUNTS = ['limitPoints', 'spentPoints', 'heldPoints', 'unresolvedPoints', 'nextChargePoints'] as const
const KIND_NAMES: Readonly<Record<MaterialKind, string>> = { image: '图片', video: '视频', audio: '音频' }

/** A task that stopped before its next generation, since that would pass one of its limits. It waits without an end. */
export interface MaterialLimitPause {
  readonly schema: typeof SCHEMA
  readonly confirmationId: string
  readonly goalRevision: number
  readonly kind: MaterialKind
  readonly limitPoints: string
  readonly spentPoints: string
  readonly heldPoints: string
  readonly unresolvedPoints: string
  /** The most that the waiting generation may charge. */
  readonly nextChargePoints: string
  /** Of all kinds together. */
  readonly requests: number
  readonly requestLimit: number
  readonly reason: (typeof REASONS)[number]
  readonly createdAt: number
  readonly summary: string
}

const fail: Fail = () => {
  throw codedError('ASSISTANT_MATERIAL_PAUSE_INVALID')
}

/**
 * The request limit has a message of its own that mentions no points. The other two reasons share
 * the spending lines and differ in the first sentence.
 */
export function summary(pause: Omit<MaterialLimitPause, 'summary'>): string {
  const { reason, requests, requestLimit, spentPoints, limitPoints, heldPoints, unresolvedPoints } = pause
  if (reason === 'request-limit') {
    return `本任务已提交 ${requests} 次素材生成，达到单任务 ${requestLimit} 次的保护上限。已有结果已保留，下一次生成还没提交；结束后可以把剩余目标发成一个新任务继续。`
  }
  const kind = KIND_NAMES[pause.kind]
  const lead =
    reason === 'limit-reached'
      ? `本任务的${kind}额度已用完。`
      : `下一次${kind}生成预计最多需要 ${pause.nextChargePoints} 积分，会超过本任务剩余额度。`
  // Parts that do not apply are empty strings and vanish in the join. With 95 of 100 spent, "0"
  // held and "3" unresolved, the text gives 95 / 100, skips the held sentence and names the 3
  // points.
  return [
    lead,
    `已实际消费 ${spentPoints} / ${limitPoints} 积分。`,
    heldPoints === '0' ? '' : `另有 ${heldPoints} 积分正在占用。`,
    unresolvedPoints === '0' ? '' : `另有最多 ${unresolvedPoints} 积分的执行结果待核对。`,
    '已有结果已保留，下一次生成还没提交。可以调整本任务额度后继续，也可以在这里结束。',
  ].join('')
}

export function clean(value: unknown): MaterialLimitPause {
  const keys = ['schema', 'confirmationId', 'goalRevision', 'kind', ...AMOUNTS] as const
  const record = exactRecord(
    value,
    [...keys, 'requests', 'requestLimit', 'reason', 'createdAt', 'summary'] as const,
    fail,
  )
  // An amount must be text that `parseAmount` gives back unchanged. This keeps one spelling per
  // accepted value, which matters because zero is recognised by comparing with the text "0".
  const amount = (key: (typeof AMOUNTS)[number]) =>
    parseAmount(record[key]) === record[key] ? (record[key] as string) : fail()
  const pause = {
    schema: literal(record.schema, SCHEMA, fail),
    confirmationId: matching(record.confirmationId, /^material-pause-[0-9a-f]{48}$/, fail),
    goalRevision: safeInteger(record.goalRevision, { min: 1 }, fail),
    kind: oneOf(record.kind, KINDS, fail),
    limitPoints: amount('limitPoints'),
    spentPoints: amount('spentPoints'),
    heldPoints: amount('heldPoints'),
    unresolvedPoints: amount('unresolvedPoints'),
    nextChargePoints: amount('nextChargePoints'),
    requests: safeInteger(record.requests, { min: 0, max: 32 }, fail),
    requestLimit: safeInteger(record.requestLimit, { min: 1, max: 32 }, fail),
    reason: oneOf(record.reason, REASONS, fail),
    createdAt: safeInteger(record.createdAt, { min: 1 }, fail),
  }
  // A request-limit pause needs the count to have reached the limit: 32 of 32 fits, 31 of 32 does
  // not. The two spending reasons need a limit other than "0". When the reason does not fit,
  // `fail` throws before any message is built.
  const fits = pause.reason === 'request-limit' ? pause.requests >= pause.requestLimit : pause.limitPoints !== '0'
  return Object.freeze({ ...pause, summary: literal(record.summary, fits ? summary(pause) : fail(), fail) })
}
