/*
 * Works out which user messages were applied to a run's goal since the previous model turn, and
 * words them for the next one. The goal revision of the previous request marks where to start, and
 * each later application is proven against the journal and the accepted request before it is used.
 * The synchronous and the asynchronous variant share that proof and the final wording, and differ
 * only in whether attachments may be awaited.
 */
import type { UserMessage, UserPart } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { forMessage, modelBody, type NameSettings } from '../../records/generation/amendments.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type { GoalInputApplication, GoalInputs } from '../../records/goals/types.ts'
import type { HarnessJournalState } from '../../records/journal/types.ts'
import type { HarnessModelSession, HarnessModelTurnRequest } from '../../records/model/types.ts'
import { inheritedGoalRevision } from '../../records/policy/goal-authorization.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { failContinuation } from '../model/tool-results.ts'

// What the user added between two turns, as the next turn tells it. Each message is exactly what the thread committed,
// the run accepted and the kernel journaled.

/** A user's message that reached the task between two turns. */
export interface AppliedMessage {
  readonly role: 'user'
  readonly messageId: string
  readonly body: string
  readonly attachmentRefs: readonly string[]
}

export interface GoalContinuationInput {
  readonly record: Pick<AssistantRun, 'runDigest' | 'goal'>
  readonly session: HarnessModelSession
  readonly inputs?: GoalInputs
  /** The request of the turn before. */
  readonly previous: Pick<HarnessModelTurnRequest, 'goalRevision' | 'localTurnId'>
  readonly kernel: Pick<HarnessJournalState, 'goalApplications'>
  readonly generations?: MainGenerationState
  readonly nameSettings?: NameSettings
}

type Parts = readonly UserPart[]

const failGoal = () => failContinuation('GOAL_UNCONFIRMED')

export function appliedMessages(input: GoalContinuationInput): readonly AppliedMessage[] {
  const { record, session, inputs, previous, kernel } = input
  const { goalRevision, localTurnId } = previous
  // An unchanged revision means that nothing was added, so the inputs are not needed and may be
  // absent.
  if (record.goal.revision === goalRevision) return []
  // The revision has moved, so the inputs must be there and must account for the step from the old
  // revision to the current one.
  if (!inputs || !inheritedGoalRevision(record, session, inputs, goalRevision)) return failGoal()

  function messageOf({ nextGoal, afterTurnId, sourceMessageDigest, requestIndex }: GoalInputApplication) {
    const { revision, summary: body, sourceMessageId } = nextGoal
    const event = { revision, sourceMessageId, body, sourceMessageDigest, afterTurnId }
    // The journal entry is found by revision and then compared as a whole. A missing entry becomes
    // null, which never equals the event, so it fails like a differing one.
    const journaled = kernel.goalApplications.find((application) => application.revision === revision)
    const request = inputs!.requests[requestIndex]
    // The application must follow exactly the previous turn, and the request at its index must
    // carry the same digest, id and body. One mismatch rejects the whole continuation, so no
    // message is silently dropped.
    const isProven =
      afterTurnId === localTurnId &&
      canonicalJson(journaled ?? null) === canonicalJson(event) &&
      request?.sourceMessageDigest === sourceMessageDigest &&
      request.message.sourceMessageId === sourceMessageId &&
      request.message.body === body
    if (!isProven) return failGoal()
    const { attachmentRefs } = request.message
    return Object.freeze<AppliedMessage>({ role: 'user', messageId: sourceMessageId, body, attachmentRefs })
  }

  // With a previous revision of 1 and applications for revisions 2 and 3, both are told, in their
  // stored order. Those at or below 1 were there before that turn's request and are left out.
  return inputs.applications.filter(({ nextGoal }) => nextGoal.revision > goalRevision).map(messageOf)
}

/** Without attachments a message is one text, which says more than the thread when it edits a generation. */
function userMessage(
  { body, messageId, attachmentRefs }: AppliedMessage,
  input: GoalContinuationInput,
  parts: unknown,
) {
  // Parts are false without attachments and undefined without a resolver. Only a message with
  // attachments needs an array, so a missing resolver stops it here.
  if (attachmentRefs.length > 0 && !Array.isArray(parts)) failContinuation('MEDIA_NOT_CONNECTED')
  // A message recorded as an edit of a generation is told in the edit's wording, but only when it
  // has no attachments; otherwise the resolved parts are the whole content.
  const edit = input.generations && forMessage(input.generations, messageId)
  const text = edit ? modelBody(edit, input.nameSettings) : body
  const content = attachmentRefs.length > 0 ? (parts as Parts) : [{ type: 'text' as const, text }]
  return Object.freeze<UserMessage>({ role: 'user', content })
}

/** For callers that may not wait for anything. */
export const goalContinuationMessages = (
  input: GoalContinuationInput,
  resolveGoalInput?: (message: AppliedMessage) => Parts,
): readonly UserMessage[] =>
  appliedMessages(input).map((message) =>
    userMessage(message, input, message.attachmentRefs.length > 0 && resolveGoalInput?.(message)),
  )

export async function resolveGoalContinuationMessages(
  input: GoalContinuationInput,
  resolveGoalInput?: (message: AppliedMessage) => Promise<Parts>,
): Promise<readonly UserMessage[]> {
  const messages: UserMessage[] = []
  // Messages are resolved one after another, which keeps their order, and a failing one rejects
  // the call before later ones are resolved.
  for (const message of appliedMessages(input)) {
    const parts = message.attachmentRefs.length > 0 && (await resolveGoalInput?.(message))
    messages.push(userMessage(message, input, parts))
  }
  return messages
}
