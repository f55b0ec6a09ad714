/*
 * Keeps the questions that one tool puts to the user, as events in the run's confirmation state,
 * keyed by tool call. A plan is first offered, then turned into a preparation that is ready,
 * waiting or rejected; confirm records the user's answer, and authorize checks it again against
 * the current run. Every step reads the state from the store and holds nothing in memory, so the
 * answer may come long after the question. Changes are recorded in that state before the matching
 * event is published to the run's journal.
 */
import { isGraphTool } from '#shared/assistant/plans/graph-arguments.ts'
import { TOOL as TABLE_TOOL } from '#shared/assistant/plans/table-arguments.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { mainMutationExecutionRef } from '#main/assistant/records/canvas-plans/plan-records.ts'
import { confirmationFor } from '#main/assistant/records/confirmations/apply-confirmation.ts'
import type {
  ConfirmedPlan,
  MutationConfirmationEvent,
  MutationConfirmationOperation,
  MutationConfirmationState,
  TaskModeAuthorization,
} from '#main/assistant/records/confirmations/types.ts'
import type {
  GoalMethods,
  ModelSessionMethods,
  MutationConfirmationMethods,
} from '#main/assistant/records/harness/run-methods.ts'
import { policyFromDerived } from '#main/assistant/records/policy/execution-policy.ts'
import { harnessUsesExecutionModes } from '#main/assistant/records/registry/revisions.ts'
import type { CallerEventKind, RuntimeEvent } from '#main/assistant/records/runs/types.ts'
import type { HarnessToolPreparation } from '#main/assistant/records/tools/types.ts'
import type { CoreRunStore } from '#main/assistant/store/types.ts'
import { withRunCursor } from '../../kernel/journal-port.ts'
import type { MutationConfirmationOwner } from './types.ts'

export type ConfirmationStore = Pick<CoreRunStore, 'getRun' | 'appendEvent'> &
  MutationConfirmationMethods &
  Pick<ModelSessionMethods, 'readHarnessModelSession'> &
  Pick<GoalMethods, 'readHarnessGoalInputs'>

export interface ConfirmationOwnerOptions {
  readonly scope: RunScope
  readonly runStore: ConfirmationStore
  readonly clock?: () => number
  readonly toolName: string
}

function fail(reason: 'EXECUTION_POLICY_MISSING' | 'CONFIRMATION_CONFLICT'): never {
  throw codedError(`MAIN_MUTATION_${reason}`)
}

/** What the model hears of a change that was declined, or on which nobody decided in time. */
function refusalOf(toolName: string): string {
  if (isGraphTool(toolName)) return '这次画布操作未获有效确认，尚未执行。'
  return toolName === TABLE_TOOL ? '这次表格修改未获有效确认，原内容未修改。' : '这次替换未获有效确认，原文字未修改。'
}

/** Asks the user before one tool's changes that replace or remove something, unless the task's mode has answered. */
export function createMutationConfirmationOwner({
  scope,
  runStore,
  clock = Date.now,
  toolName,
}: ConfirmationOwnerOptions): MutationConfirmationOwner {
  // Read afresh on each use, because a decision may have been recorded since the last call.
  const readState = async () => (await runStore.readHarnessMutationConfirmations({ scope })).state

  // The event is appended against the version read just before, which ties it to the state it was
  // based on. There is no retry here: a failed append reaches the caller. The result is the state
  // after the event.
  async function record(event: MutationConfirmationEvent): Promise<MutationConfirmationState> {
    const { version: expectedVersion } = await readState()
    const eventJson = canonicalJson(event)
    return (await runStore.appendHarnessMutationConfirmation({ scope, expectedVersion, eventJson, now: clock() })).state
  }

  // Undefined means that the revision knows no execution modes and the user has to be asked. Where
  // modes apply, a policy must be derivable from the run, its model session and its goal inputs;
  // otherwise the offer fails before anything is recorded.
  async function authorization({ source }: ConfirmedPlan): Promise<TaskModeAuthorization | undefined> {
    if (!harnessUsesExecutionModes(source.registryRevision)) return undefined
    const run = await runStore.getRun({ scope })
    const { state: modelSession } = await runStore.readHarnessModelSession({ scope })
    const { state: mainGoalInputs } = await runStore.readHarnessGoalInputs({ scope })
    const policy = run && policyFromDerived({ record: run, modelSession, mainGoalInputs })
    return policy ? { source: 'task-mode', policyDigest: policy.policyDigest } : fail('EXECUTION_POLICY_MISSING')
  }

  /** Nothing is asked any more of a run that stops. A repeated event changes nothing. */
  async function publish(
    kind: Extract<CallerEventKind, `confirmation-${string}`>,
    { confirmation, plan }: MutationConfirmationOperation,
    at: number,
  ): Promise<void> {
    // The run is read inside the callback, so that the cursor and the stop check belong to the
    // same attempt as the append.
    await withRunCursor(async () => {
      const run = await runStore.getRun({ scope })
      if (!run || run.stopIntent || run.terminal) return
      // The id joins kind and confirmation, so publishing the same answer twice yields the same
      // id, while the question and its answer have different ones.
      const event = {
        eventId: `${kind}-${confirmation.confirmationId}`,
        scope,
        goalRevision: run.goal.revision,
        kind,
        at,
        ...(kind === 'confirmation-required' && { actionIntent: confirmation, evidenceDigest: plan.intentDigest }),
      } as unknown as RuntimeEvent<CallerEventKind>
      await runStore.appendEvent({ expected: run.cursor, event })
    })
  }

  return Object.freeze<MutationConfirmationOwner>({
    retained: async (callId) => {
      const { operations } = await readState()
      // The own-property test keeps a call id such as "constructor" from finding something
      // inherited from the object prototype.
      return Object.hasOwn(operations, callId) ? operations[callId] : undefined
    },

    async offer(plan) {
      const callId = plan.source.toolCallId
      const given = await authorization(plan)
      const confirmation = confirmationFor(plan, clock())
      const event = { type: 'offered', callId, plan, confirmation, ...(given && { authorization: given }) } as const
      // The operation is taken from the recorded state rather than assembled here, so the caller
      // sees it as the store now holds it.
      return (await record(event)).operations[callId]!
    },

    async preparation(operation): Promise<HarnessToolPreparation> {
      const { confirmation, decision, plan } = operation
      const { confirmationId, createdAt, expiresAt } = confirmation
      // Expiry counts even against an approval. With expiresAt 1000, a clock of 999 still passes
      // and 1000 is refused, the same boundary that authorize uses.
      if (expiresAt <= clock() || decision?.decision === 'reject') {
        return { status: 'rejected', effects: 'none', content: refusalOf(toolName) }
      }
      // Only an undecided operation raises the question. Its event carries the creation time of
      // the confirmation, not the present time, so preparing again does not shift it.
      if (!decision) await publish('confirmation-required', operation, createdAt)
      const prepared = { executionRef: mainMutationExecutionRef(plan), plan: plan as unknown as JsonObject }
      // A rejection has already returned above, so any decision left here is an approval.
      return decision
        ? { status: 'ready', ...prepared, confirmationRef: confirmationId }
        : { status: 'confirmation-required', ...prepared }
    },

    async confirm({ confirmationId, decision, source }) {
      // One state holds the questions of several tools. Matching the tool name as well makes this
      // return false for another tool's question, which tells the caller to look elsewhere.
      const isAsked = ({ confirmation, plan }: MutationConfirmationOperation) =>
        confirmation.confirmationId === confirmationId && plan.source.toolName === toolName
      const asked = Object.values((await readState()).operations).find(isAsked)
      if (!asked) return false
      const isDecision = source === 'user' && isOneOf(decision, ['approve', 'reject'])
      const isOther = asked.decision !== null && asked.decision.decision !== decision
      // Repeating the recorded answer is accepted, but reversing it is a conflict, as is an answer
      // that does not come from the user. Expiry is not tested here; preparation and authorize
      // refuse an approval that came too late.
      if (!isDecision || isOther) return fail('CONFIRMATION_CONFLICT')
      const callId = asked.plan.source.toolCallId
      // A repeated answer appends no second decision but is still published below, with the time
      // of the first. This makes up for a publication that failed after the decision was recorded.
      const operation = asked.decision
        ? asked
        : (await record({ type: 'decided', callId, confirmationId, decision, source })).operations[callId]!
      const kind = decision === 'approve' ? 'confirmation-approved' : 'confirmation-rejected'
      await publish(kind, operation, operation.decision!.at)
      return true
    },

    async authorize({ call, prepared }) {
      const operation = (await readState()).operations[call.id]
      const run = await runStore.getRun({ scope })
      // An approval does not outlive its run: once a stop is requested or the run has ended,
      // nothing more is authorized.
      if (!operation || !run || run.stopIntent || run.terminal) return false
      const { confirmation, decision, plan } = operation
      // The approval must belong to the current goal revision, be unexpired, and cover exactly the
      // plan about to be executed. Comparing the plans as JSON catches one altered after the user
      // saw it; a missing plan becomes null and cannot match.
      return (
        decision?.decision === 'approve' &&
        plan.source.goalRevision === run.goal.revision &&
        clock() < confirmation.expiresAt &&
        prepared.confirmationRef === confirmation.confirmationId &&
        canonicalJson(prepared.plan ?? null) === canonicalJson(plan)
      )
    },
  })
}
