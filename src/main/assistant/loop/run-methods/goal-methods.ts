/*
 * Records messages sent to a running task, and later their application to its goal, as two kinds
 * of events in the run store. Accepting a message checks it against the committed one in the
 * thread, loads the run again, and appends a request with its digests and any media. Applying
 * refers to a recorded request by its source message id. Both steps answer a faithful repeat with
 * the present state and refuse a conflicting one.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type {
  GoalApplicationInput,
  GoalInputAnswer,
  GoalMethods,
  GoalSupport,
} from '../../records/harness/run-methods.ts'
import {
  activeGoalInputOwner,
  cleanMessage,
  failGoalInput,
  goalInputOwner,
  goalInputsOf,
  messageDigestOf,
} from '../../records/goals/goal-inputs.ts'
import { GOAL_INPUT_PROTOCOL, type GoalInputMessage } from '../../records/goals/types.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { classifyUserReferences } from '../../records/media/user-references.ts'
import type { HarnessMediaSource } from '../../records/media/types.ts'
import { harnessUsesGoalContinuation } from '../../records/registry/revisions.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunStorePorts } from '../../store/types.ts'

// The run store's operations on the messages to a running task.

/** The media that a message brought into the run's own store. */
export type ReadMessageMedia = (
  state: DerivedRunState,
  message: GoalInputMessage,
  sourceMessageDigest: string,
) => Promise<readonly HarnessMediaSource[]>

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** Whether the run would take an input, without refusing. */
export function goalSupport(state: DerivedRunState): GoalSupport {
  let canSupplement = true
  // The owner check refuses by throwing, and here that refusal is turned into a plain `false`.
  try {
    activeGoalInputOwner(state)
  } catch {
    canSupplement = false
  }
  const { terminal, stopIntent } = state.record
  const schema = state.modelSession?.budgetOffer?.executionPolicy?.schema
  const canRefresh = !terminal && !stopIntent && schema === 'assistant-main-execution-policy-v2'
  // The refresh key is left out when it doesn't apply, so callers see either `true` or no key at
  // all.
  return Object.freeze({ canSupplement, ...(canRefresh && { canRefreshGenerationQuote: true as const }) })
}

export function createGoalMethods(
  { load, appendMutation, threadStore }: Pick<RunStorePorts, 'load' | 'appendMutation' | 'threadStore'>,
  readMessageMedia?: ReadMessageMedia,
): GoalMethods {
  async function loadRun(scope: unknown): Promise<DerivedRunState> {
    return (await load(scope as RunScope)) ?? failGoalInput('OWNER')
  }

  const answer = (state: DerivedRunState, duplicate: boolean): GoalInputAnswer =>
    snapshotOf(goalInputsOf(state), { duplicate })

  async function append(state: DerivedRunState, kind: string, facts: object, now: number): Promise<GoalInputAnswer> {
    // The version is one above that of the loaded state, so the state passed in must be the latest
    // one that the caller has checked.
    const frame = { protocol: GOAL_INPUT_PROTOCOL, version: goalInputsOf(state).version + 1, ...facts, now }
    const appended = await appendMutation(state, state.record.cursor, kind, frame, now)
    return answer(appended.state, appended.duplicate)
  }

  /** The digest of the very message that the user committed in the thread. */
  async function proveMessage(scope: RunScope, message: GoalInputMessage): Promise<string> {
    const { sourceMessageId, body, attachmentRefs } = message
    const proof = { scope: threadScopeOf(scope), messageId: sourceMessageId }
    const { message: committed, messageDigest } = await threadStore.readHarnessGoalMessageProof(proof)
    // Text and attachments must match what the thread holds, and a message already tied to a run
    // must be tied to this one.
    const isSame =
      committed.body === body &&
      same(committed.attachmentRefs, attachmentRefs) &&
      (committed.sourceRunId === undefined || committed.sourceRunId === scope.runId)
    return isSame ? messageDigest : failGoalInput('MESSAGE_PROOF')
  }

  async function mediaOf(state: DerivedRunState, message: GoalInputMessage, messageDigest: string) {
    const { mediaRefs } = classifyUserReferences(message.attachmentRefs, { groupReferences: true })
    // Without media the result is an empty object, so the request carries no `mediaSources` key at
    // all.
    if (mediaRefs.length === 0) return {}
    // Media without a reader is refused, so no request is recorded that silently lacks its
    // attachments.
    if (!readMessageMedia) return failGoalInput('MEDIA_NOT_CONNECTED')
    return { mediaSources: await readMessageMedia(state, message, messageDigest) }
  }

  return Object.freeze<GoalMethods>({
    async acceptHarnessGoalInput(input) {
      const fields = snapshotExact(input, ['scope', 'message', 'now'])
      const found = await loadRun(fields.scope)
      const message = cleanMessage(fields.message, activeGoalInputOwner(found))
      const sourceMessageDigest = await proveMessage(found.record.scope, message)
      // Loaded again because the run may have ended or taken another input while the proof was
      // awaited. The owner check is repeated for the same reason, and the search for a known
      // message needs the newer state.
      const state = await loadRun(fields.scope)
      activeGoalInputOwner(state)
      const known = goalInputsOf(state).requests.find(
        (request) => request.message.sourceMessageId === message.sourceMessageId,
      )
      // The source message id identifies an input: the same id with the same content is a repeat,
      // with other content it is refused.
      if (known) return same(known.message, message) ? answer(state, true) : failGoalInput('IDENTITY')
      const { runDigest, goal } = state.record
      const request = {
        runDigest,
        acceptedGoalRevision: goal.revision,
        message,
        messageDigest: messageDigestOf(message),
        sourceMessageDigest,
        ...(await mediaOf(state, message, sourceMessageDigest)),
      }
      const facts = { requestJson: canonicalJson(request) }
      return append(state, 'harness-goal-input-recorded', facts, fields.now as number)
    },

    async applyHarnessGoalInput(input) {
      const keys = ['scope', 'sourceMessageId', 'expectedGoalRevision', 'kernelVersion', 'now'] as const
      // What remains in `identity` is the message id and the two expected numbers, which become
      // the facts of the event as they are.
      const { scope, now, ...identity } = snapshotExact(input, keys) as unknown as GoalApplicationInput
      const state = await loadRun(scope)
      goalInputOwner(state)
      const { requests, applications } = goalInputsOf(state)
      const applied = applications.find(
        ({ requestIndex }) => requests[requestIndex]!.message.sourceMessageId === identity.sourceMessageId,
      )
      if (!applied) return append(state, 'harness-goal-input-applied', identity, now)
      // An application raises both numbers by one. If it expected revision 3 and kernel version 7,
      // it left 4 and 8, so a repeat must again name 3 and 7; any other pair is refused.
      const isRepeat =
        applied.nextGoal.revision === identity.expectedGoalRevision + 1 &&
        applied.kernelVersion === identity.kernelVersion + 1
      return isRepeat ? answer(state, true) : failGoalInput('APPLICATION_IDENTITY')
    },

    async readHarnessGoalInputs(input) {
      const state = await loadRun(snapshotExact(input, ['scope']).scope)
      goalInputOwner(state)
      return snapshotOf(goalInputsOf(state))
    },

    async readHarnessGoalInputReceipt(input) {
      const { scope, sourceMessageId } = snapshotExact(input, ['scope', 'sourceMessageId'])
      const state = await load(scope as RunScope)
      // Unlike the other reads, this one answers null and doesn't refuse when the run is absent or
      // its registry revision doesn't use goal continuation. A message that was never recorded
      // gives null as well.
      if (!state || !harnessUsesGoalContinuation(state.modelSession?.budgetOffer?.registryRevision)) return null
      const { requests } = goalInputsOf(state)
      return requests.find(({ message }) => message.sourceMessageId === sourceMessageId) ?? null
    },

    readHarnessGoalContinuationSupport: async (input) =>
      goalSupport(await loadRun(snapshotExact(input, ['scope']).scope)),
  })
}
