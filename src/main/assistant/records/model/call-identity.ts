import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { hex64 } from '#shared/kit/records.ts'
import type { AcceptedCall } from '#shared/assistant/model/wire-records.ts'
import { harnessRegistryPolicy, UNNAMED_REVISION } from '../registry/revisions.ts'
import { harnessIdentifier } from '../tools/clean.ts'
import type { HarnessToolCall } from '../tools/types.ts'
import type { HarnessModelSession, HarnessModelTurnRequest } from './types.ts'

// The ids of a task, its turns and its tool calls are derived, not random: a repeated request presents the same one.

const badDigest = () => {
  throw codedError('HARNESS_MODEL_IDENTITY_INVALID')
}
const opaque = (prefix: string, domain: string, facts: object): string =>
  `${prefix}${digest(domain, facts).slice(0, 48)}`

export const harnessClientTaskId = (runDigest: string): string =>
  opaque('client-task-', 'assistant-main-client-task-v1', { runDigest: hex64(runDigest, badDigest) })

export const harnessClientTurnId = (runDigest: string, localTurnId: string): string =>
  opaque('client-turn-', 'assistant-main-client-turn-v1', {
    runDigest: hex64(runDigest, badDigest),
    localTurnId: harnessIdentifier(localTurnId),
  })

export const harnessModelCallId = (localTurnId: string, modelCallId: string): string =>
  opaque('call-', 'assistant-main-model-tool-identity-v1', {
    localTurnId: harnessIdentifier(localTurnId),
    modelCallId: harnessIdentifier(modelCallId),
  })

/** The model's own call ids stay in the turn records; everywhere else a call has its local id. */
export function projectHarnessModelCalls(
  localTurnId: string,
  calls: readonly AcceptedCall[],
): readonly HarnessToolCall[] {
  return Object.freeze(
    calls.map(({ id, name, args }) =>
      Object.freeze({ id: harnessModelCallId(localTurnId, id), name, args: args as HarnessToolCall['args'] }),
    ),
  )
}

/** Proof from the journal that a saved turn request was never sent, so that it still may be. */
export function hasUndispatchedModelRequest(
  { runDigest }: { readonly runDigest: string },
  session: HarnessModelSession | undefined,
  request: HarnessModelTurnRequest | undefined,
  localTurnId: string,
): boolean {
  const { budgetOffer, ack, billingPolicyRejection } = session ?? {}
  if (!budgetOffer || !ack || !request || billingPolicyRejection) return false
  const revision = budgetOffer.registryRevision ?? UNNAMED_REVISION
  if (!harnessRegistryPolicy(revision).preflightRecovery) return false
  const turn = session!.turns[localTurnId]
  if (turn?.dispatched || turn?.rejection || turn?.billingPolicyRejection) return false
  return (
    turn?.approval?.decision?.decision !== 'reject' &&
    request.localTurnId === localTurnId &&
    request.runDigest === runDigest &&
    request.registryRevision === revision &&
    request.input.taskId === ack.taskId &&
    request.taskBinding.taskId === ack.taskId
  )
}
