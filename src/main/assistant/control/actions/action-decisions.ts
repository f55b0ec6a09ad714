/*
 * Finds the action a run has put before the user and carries out the user's approval or rejection.
 * The run's journal is the source of truth: findPendingIntent looks an id up among its events, and
 * the answer depends on the schema of the intent found there. Versioned confirmations go to their
 * owner, provider tools are decided under a lease, and prepared moves and layouts are handled
 * here. Approval records the events that reportActionResult later looks for, while rejection stops
 * and settles the run.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { ACTION_REFERENCE_SCHEMA, CONFIRMATION_V2_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import type { ActionIntent, ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import type { AssistantRun, RuntimeEvent } from '../../records/runs/types.ts'
import { readAllAssistantRuntimeEventsV1 } from '../../store/page-cursors.ts'
import { type ActionContext, actionId, failAction } from './action-context.ts'
import type { PreparedIntent } from './prepared-actions.ts'
import type { Decision, ProviderCanvasOwner, VersionedCanvasOwner } from './provider-canvas.ts'

const CANCELED = '已取消，本次没有修改画布。'
const TOOL_REFERENCES = ['assistant-provider-canvas-tool-reference-v1', ACTION_REFERENCE_SCHEMA] as const
/**
 * With both kinds searched, an action is found whether it had to be confirmed or was authorized
 * directly.
 */
const INTENT_KINDS = ['confirmation-required', 'authorization-recorded'] as const

/**
 * kind is that of the event that carried the intent, and later holds the events after it, oldest
 * first. Together they show whether the action has been approved.
 */
export interface PendingIntent {
  readonly scope: RunScope
  readonly intent: ActionIntent
  readonly kind: RuntimeEvent['kind']
  readonly later: readonly RuntimeEvent[]
}

export interface ConfirmActionInput {
  readonly scope: RunScope
  readonly confirmationId: string
  readonly decision: Decision
}

export type ConfirmActionAnswer =
  | { readonly status: 'execute'; readonly actionIntent: ActionIntent }
  | { readonly status: 'rejected' }
  /** Of an owner that carries the action on by itself. */
  | { readonly status: 'approved' }

function intentId(intent: ActionIntent): unknown {
  // Tool references are known by their actionRef, other intents by a confirmationId. An intent
  // with neither gives undefined, which equals no checked id.
  if (isOneOf(intent.schema, TOOL_REFERENCES) && 'actionRef' in intent) return intent.actionRef
  return 'confirmationId' in intent ? intent.confirmationId : undefined
}

const refuse = (text: string): never => failAction('CONFIRMATION_INVALID', text)

/**
 * The decision comes from outside, so its type alone proves nothing at run time.
 */
function assertDecision(decision: unknown): asserts decision is Decision {
  if (decision !== 'approve' && decision !== 'reject') refuse('decision is invalid')
}

const isPrepared = (intent: ActionIntent): intent is PreparedIntent =>
  intent.schema === 'assistant-deterministic-move-intent-v1' || intent.schema === 'assistant-selected-layout-intent-v1'

/**
 * A requested stop ends the waiting even while the status has not changed yet, so a late approval
 * cannot start the action.
 */
const isWaiting = (run: AssistantRun | null): boolean =>
  run?.status === 'waiting-confirmation' && !run.terminal && !run.stopIntent

/** What the run has prepared under this id, and what has happened to it since. */
export async function findPendingIntent(
  { runStore }: Pick<ActionContext, 'runStore'>,
  scopeOfRun: RunScope,
  authorization: string,
  kinds: readonly RuntimeEvent['kind'][] = INTENT_KINDS,
): Promise<PendingIntent> {
  const scope = runScope(scopeOfRun)
  const id = actionId(authorization, 'authorization id')
  const events = await readAllAssistantRuntimeEventsV1(runStore, scope)
  // The newest match counts if an id occurs more than once. Without a match the position is -1,
  // the event is undefined and the call is refused.
  const position = events.findLastIndex(
    ({ kind, actionIntent }) => kinds.includes(kind) && actionIntent && intentId(actionIntent) === id,
  )
  const event = events[position]
  if (!event?.actionIntent) return refuse('authorization does not belong to this run')
  // With a match at position 3 of 6 events, later holds those at 4 and 5.
  return { scope, intent: event.actionIntent, kind: event.kind, later: events.slice(position + 1) }
}

export function createActionDecisions(
  context: ActionContext,
  provider?: Pick<ProviderCanvasOwner, 'authorize' | 'rejectProviderCanvasTool'>,
  versioned?: Pick<VersionedCanvasOwner, 'decideConfirmation'>,
) {
  const { runtimeStore, runStore, now, newId, appendEvent, say } = context

  async function decideProviderTool(
    scope: RunScope,
    reference: ProviderCanvasToolReference,
    decision: Decision,
  ): Promise<ConfirmActionAnswer> {
    if (!provider) return failAction('UNAVAILABLE', 'provider Canvas tool bridge is unavailable')
    assertDecision(decision)
    // A stop cannot come between the check of the run and the authorization.
    const answer = await runtimeStore.withProviderLocalToolExecutionLease({ scope }, async () => {
      // Read inside the lease, since the run may have been stopped between the lookup of the
      // intent and this point.
      if (!isWaiting(await runStore.getRun({ scope }))) refuse('run is not waiting for provider Canvas confirmation')
      // The provider's owner handles the rejection entirely; no event is written here and the run
      // is not settled here.
      if (decision === 'reject') {
        await provider.rejectProviderCanvasTool({ scope, reference })
        return { status: 'rejected' } as const
      }
      const { actionRef, executionKey, intentDigest, targetCount } = reference
      // Authorization comes before the events. If the owner throws, the journal holds no approval
      // for something that was not granted.
      await provider.authorize({ scope, actionRef, executionKey, intentDigest, decision })
      await appendEvent(scope, 'confirmation-approved', { reasonCode: 'user-approved-provider-canvas-tool' })
      // The reference is stored with this event, so a lookup by the same actionRef finds the
      // authorization from now on.
      await appendEvent(scope, 'authorization-recorded', {
        reasonCode: 'provider-canvas-user-authorized',
        evidenceDigest: intentDigest,
        numericEvidence: { actionCount: targetCount },
        actionIntent: reference,
      })
      await appendEvent(scope, 'execution-started', { reasonCode: 'provider-canvas-owner-dispatch' })
      return { status: 'execute', actionIntent: reference } as const
    })
    // Blocked means that the lease was not given and the callback's answer does not exist; it is
    // reported as a refusal of the confirmation.
    return answer.status === 'blocked' ? refuse('provider Canvas confirmation follows stop') : deepFreeze(answer)
  }

  async function reject(scope: RunScope): Promise<ConfirmActionAnswer> {
    // The rejection is journaled first, while the run is still open to events; appendEvent would
    // refuse it after settling.
    await appendEvent(scope, 'confirmation-rejected', { reasonCode: 'user-rejected-action' })
    // Read again after the event, so that the stop names the goal revision in force now.
    const run = await runStore.getRun({ scope })
    const stop = { stopId: newId('stop'), reason: 'user-stop', requestedAt: now() } as const
    await runStore.requestStop({ scope, stop: { ...stop, goalRevision: run!.goal.revision } })
    // The user is told in the thread before the run and the thread are settled together as
    // canceled.
    await say(scope, CANCELED)
    const settledAt = now()
    const terminal = { status: 'canceled', reasonCode: 'user-rejected-action', settledAt } as const
    await runtimeStore.settleRunAndThread({ scope, terminal, now: settledAt })
    return Object.freeze({ status: 'rejected' })
  }

  return {
    async confirmAction({ confirmationId, decision, ...input }: ConfirmActionInput): Promise<ConfirmActionAnswer> {
      // Narrowed to confirmation-required: an action that was already authorized without a
      // question cannot be decided here.
      const { scope, intent } = await findPendingIntent(context, input.scope, confirmationId, ['confirmation-required'])
      // Handled before the check for waiting, because the owner of versioned confirmations takes
      // the decision itself. It receives both digests from the journaled intent, not from the
      // caller.
      if (intent.schema === CONFIRMATION_V2_SCHEMA) {
        const { intentDigest, summaryDigest } = intent
        const owner = versioned ?? failAction('UNAVAILABLE', 'versioned Canvas confirmation owner is unavailable')
        const answer = { scope, confirmationId, intentDigest, summaryDigest, decision }
        return (await owner.decideConfirmation(answer)) as ConfirmActionAnswer
      }
      if (!isWaiting(await runStore.getRun({ scope }))) refuse('run is not waiting for confirmation')
      if (intent.schema === 'assistant-provider-canvas-tool-reference-v1') {
        return decideProviderTool(scope, intent, decision)
      }
      // Tool references of the other schema end here too, as they are neither a prepared move nor
      // a prepared layout.
      if (!isPrepared(intent)) return refuse('authorization does not belong to this run')
      assertDecision(decision)
      if (decision === 'reject') return reject(scope)
      // reportActionResult accepts a result for a confirmed action just when it finds this
      // approval after the intent, so the event must be written before the page is told to
      // execute.
      await appendEvent(scope, 'confirmation-approved', { reasonCode: 'user-approved-action' })
      await appendEvent(scope, 'execution-started', { reasonCode: 'canvas-owner-dispatch' })
      return deepFreeze({ status: 'execute', actionIntent: intent })
    },
  }
}
