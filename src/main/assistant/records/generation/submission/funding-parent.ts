/*
 * Finds the model task that pays for a generation and checks it against the session. payingTaskId
 * does the checks, mediaFundingParent makes its answer a frozen funding context, and
 * assertMediaFundingParent compares that with the one in a prepared request. Identity is checked
 * on each path; whether the task is open matters only for a new charge.
 */
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { FundingContext } from '#shared/models/protocols/run-v2/request-body.ts'
import type { HarnessModelSession } from '../../model/types.ts'

// A task's own model task pays for its generations. It must be this account's, and open for anything new.

type Parent = Extract<FundingContext, { readonly protocol: 'model-task-v2' }>

export interface ParentTerms {
  readonly now?: number
  /** Something will be paid that is not yet. */
  readonly newCharge?: boolean
}

type Failing = (reason: 'IDENTITY' | 'NEW_CHARGE_BLOCKED') => never

function fail(reason: string): never {
  throw codedError(`GENERATION_RUN_PARENT_${reason}`)
}

/** Null for a model task of the first family, which pays for nothing but itself. */
export function payingTaskId(
  session: HarnessModelSession | undefined,
  terms: ParentTerms & { readonly accountDigest: string; readonly appId: string },
  refuse: Failing,
): string | null {
  // The default NaN fails the integer test below, so a new charge without a given time is refused.
  const { accountDigest, appId, now = Number.NaN, newCharge = false } = terms
  const { authorization, ack: held, cancel, close, fence, funding } = session ?? {}
  // A missing session has no authorization, so it is refused here too.
  if (authorization?.accountDigest !== accountDigest || authorization.create.appId !== appId) return refuse('IDENTITY')
  const codec = modelCodec(authorization.capability)
  const create = codec.cleanCreateTask(authorization.create)
  if (!codec.isV2) return null
  const { clientTaskId, modelId, expiresAt, state, taskId } = held ? codec.cleanTaskAck(held) : refuse('IDENTITY')
  if (clientTaskId !== create.clientTaskId || modelId !== create.modelId) refuse('IDENTITY')
  const isOpen =
    Number.isSafeInteger(now) &&
    now >= 0 &&
    now < Date.parse(expiresAt) &&
    state === 'open' &&
    !cancel &&
    !close &&
    !fence &&
    funding?.continuation === 'allowed'
  // A closed or expired task still gives its id when nothing new is charged, so an existing
  // request can be matched to its payer.
  return newCharge && !isOpen ? refuse('NEW_CHARGE_BLOCKED') : taskId
}

export function mediaFundingParent(
  session: HarnessModelSession | undefined,
  terms: ParentTerms & { readonly accountDigest: string; readonly appId: string },
): Parent {
  // Null means a task that cannot pay for media, so here it becomes an error.
  const taskId = payingTaskId(session, terms, fail) ?? fail('PROTOCOL')
  return Object.freeze({ protocol: 'model-task-v2', taskId })
}

export interface FundedRequest {
  readonly accountDigest: string
  readonly prepared: { readonly body: { readonly appId: string; readonly fundingContext: unknown } }
}

export function assertMediaFundingParent(
  session: HarnessModelSession | undefined,
  { accountDigest, prepared }: FundedRequest,
  terms: ParentTerms = {},
): Parent {
  const { appId, fundingContext } = prepared.body
  const parent = mediaFundingParent(session, { ...terms, accountDigest, appId })
  // The context is compared as a whole, so an extra field fails just as another task id does.
  return canonicalJson(parent) === canonicalJson(fundingContext) ? parent : fail('BINDING')
}
