/*
 * Turns a canvas plan into a question with a time limit, records the question and its answer as
 * run events, and reads either back as proof. Preparing writes the question, deciding appends one
 * answer to it, and two readers return a proven approval or rejection to other code. The journal
 * is the only place where the state lives, so each step finds the events again and checks them as
 * a whole. Around those reads the plan is worked out anew and the run, its tool call and the clock
 * are checked again, since any of them may have moved on during an await.
 */
import {
  cleanAssistantProviderCanvasConfirmationReferenceV2,
  CONFIRMATION_V2_EXPIRED,
  CONFIRMATION_V2_IDENTITY,
  CONFIRMATION_V2_MAX_AGE,
  CONFIRMATION_V2_SCHEMA,
  type ProviderCanvasConfirmation,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, oneOf, refuse, safeInteger } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { type ActionIdentity, cleanActionIdentity, cleanCallIdentity } from '../evidence/action-grant.ts'
import { type CanvasPlan, cleanAssistantProviderCanvasPlanV2 } from '../plans/canvas-plan.ts'
import { IDENTITY_KEYS } from '../plans/plan-fields.ts'
import type { DurableRejection } from '../records/preclaims/evidence.ts'
import { exact, LOCAL_ID, safeId, sameCanonical } from '../schema/fields.ts'
import { type CanvasActionStore, findActiveCall, isUnclaimed, readRunEvents } from './action-stores.ts'
import { type ConfirmationProof, CONFIRMED_SCHEMA } from './authority.ts'
import { riskOfPlan, summaryForPlanV2 } from './plan-summary.ts'

// Asks the user about one exact plan, and keeps the answer in the run's journal. An approval permits nothing by itself:
// whoever gives the grant reads it here.

const MAX_ATTEMPTS = 4
/**
 * The keys are the choices a caller may send, the values the event kinds written to the journal.
 * The search for decisions takes its kinds from here too.
 */
const DECISIONS = { approve: 'confirmation-approved', reject: 'confirmation-rejected' } as const
const DECISION_KINDS = Object.values(DECISIONS)

export interface ConfirmationAnswer {
  readonly status: 'waiting-confirmation' | 'approved' | 'rejected'
  readonly reference: ProviderCanvasConfirmation
}

export interface ConfirmationDecision {
  readonly scope: RunScope
  readonly confirmationId: string
  readonly intentDigest: string
  readonly summaryDigest: string
  readonly decision: keyof typeof DECISIONS
}

export interface ConfirmationNeeds {
  readonly runtimeStore: {
    readonly runStore: Pick<CanvasActionStore['runStore'], 'getRun' | 'readEvents' | 'appendEvent'>
    readonly providerProcessRuns: Pick<CanvasActionStore['providerProcessRuns'], 'read'>
    readonly withProviderLocalToolExecutionLease: CanvasActionStore['withProviderLocalToolExecutionLease']
  }
  /** Works the plan of a call out again. */
  readonly readCanonicalPlan: (identity: AcceptedToolIdentity) => Promise<unknown>
  readonly clock?: () => number
}

const fail: Fail = refuse('ASSISTANT_PROVIDER_CANVAS_CONFIRMATION_V2_INVALID')

const cleanCall = (value: unknown): AcceptedToolIdentity => cleanCallIdentity(value, fail)
const callOf = (reference: ProviderCanvasConfirmation): AcceptedToolIdentity => pickMembers(reference, IDENTITY_KEYS)

type RequiredEvent = RuntimeEvent & { readonly actionIntent: ProviderCanvasConfirmation }

/**
 * Both tests are needed: the kind alone would also let in questions whose action intent has
 * another schema, and the code below reads the members of this one.
 */
const isRequired = (event: RuntimeEvent): event is RequiredEvent =>
  event.kind === 'confirmation-required' && event.actionIntent?.schema === CONFIRMATION_V2_SCHEMA

/**
 * The journal reason follows from the kind: 'confirmation-approved' gives
 * 'provider-canvas-v2-confirmation-approved'. Writer and reader both use this function, so a
 * changed prefix makes events already stored fail their check.
 */
const reasonFor = (kind: string) => `provider-canvas-v2-${kind}`

/** The one question of this id, and what was decided of it. */
function findRequired(events: readonly RuntimeEvent[], confirmationId: string) {
  // Two questions with one id fail just as none does, because there would be no telling which of
  // them an answer belongs to.
  const [required, ...others] = events
    .filter(isRequired)
    .filter(({ actionIntent }) => actionIntent.confirmationId === confirmationId)
  if (!required || others.length > 0) return fail('one durable matching confirmation is required')
  const reference = cleanAssistantProviderCanvasConfirmationReferenceV2(required.actionIntent)
  const { createdAt, expiresAt, goalRevision, summaryDigest } = reference
  // The event around the reference must agree with the reference inside it. Its time may equal
  // createdAt but not expiresAt: with a window from 1000 to 1500, 1000 and 1499 pass and 1500
  // fails.
  const isWhole =
    required.evidenceDigest === summaryDigest &&
    required.goalRevision === goalRevision &&
    required.reasonCode === reasonFor('confirmation-required') &&
    required.at >= createdAt &&
    required.at < expiresAt
  if (!isWhole) fail('confirmation evidence changed')
  // A decision carries no confirmation id. It is tied to its question by the summary digest alone,
  // which append stores as the evidence digest of both events. Two decisions fail even when they
  // agree.
  const [decision, ...more] = events.filter(
    ({ evidenceDigest, kind }) => isOneOf(kind, DECISION_KINDS) && evidenceDigest === summaryDigest,
  )
  if (more.length > 0) fail('conflicting durable decisions')
  // No decision yet is a valid state. One that exists must come later in the journal as well as
  // not earlier in time, since both events may bear the same millisecond.
  const follows =
    !decision ||
    (events.indexOf(decision) > events.indexOf(required) &&
      decision.goalRevision === goalRevision &&
      decision.at >= required.at &&
      decision.at < expiresAt &&
      decision.reasonCode === reasonFor(decision.kind))
  return follows ? { required, reference, decision } : fail('decision does not follow the exact pending confirmation')
}

const answerOf = ({ decision, reference }: ReturnType<typeof findRequired>): ConfirmationAnswer =>
  Object.freeze({
    status: !decision ? 'waiting-confirmation' : decision.kind === DECISIONS.approve ? 'approved' : 'rejected',
    reference,
  })

/**
 * Compares the stored question with a plan worked out just now. The summary is composed again too,
 * so a changed wording also fails, because the user would have agreed to another text.
 */
function assertMatchesPlan(reference: ProviderCanvasConfirmation, plan: CanvasPlan): void {
  const { actionId, executionKey } = plan.primitiveIntent
  const isSame =
    sameCanonical(callOf(reference), pickMembers(plan, IDENTITY_KEYS)) &&
    reference.intentDigest === plan.planDigest &&
    reference.actionId === actionId &&
    reference.executionKey === executionKey &&
    reference.summary === summaryForPlanV2(plan)
  if (!isSame) fail('confirmation no longer describes the exact plan')
}

export function createAssistantProviderCanvasConfirmationOwnerV2(needs: ConfirmationNeeds) {
  const { clock = Date.now, readCanonicalPlan, runtimeStore } = needs
  const { providerProcessRuns, runStore, withProviderLocalToolExecutionLease } = runtimeStore ?? fail('no stores')
  const operations = [providerProcessRuns?.read, runStore?.getRun, runStore?.readEvents, runStore?.appendEvent]
  // Checked once at creation, so that a missing function shows up here and not halfway through a
  // question that is already written.
  const isWhole = [...operations, withProviderLocalToolExecutionLease, readCanonicalPlan, clock].every(
    (each) => typeof each === 'function',
  )
  if (!isWhole) fail('a store, plan reader or clock is missing')

  // Each reading is checked, not just the first, because a negative or fractional time would upset
  // the comparisons with the expiry.
  const now = (): number => safeInteger(clock(), { min: 0 }, () => fail('clock is invalid'))
  const readEvents = (scope: RunScope) => readRunEvents(runStore, scope, fail)

  // The end is exclusive, as in findRequired: at exactly expiresAt the question is over. A clock
  // that has gone back before createdAt fails as well.
  function assertLive({ createdAt, expiresAt }: ProviderCanvasConfirmation): void {
    const time = now()
    if (time < createdAt || time >= expiresAt) fail('confirmation expired')
  }

  // Passes only for an unfinished model task without a stop intent whose tool call is still active
  // and unclaimed. The goal revision is compared only when given: a bare call has none, whereas a
  // reference fixes the one it was asked under.
  async function findActiveRun(call: AcceptedToolIdentity, goalRevision?: number) {
    const { requestId, scope } = call
    const run = await runStore.getRun({ scope })
    const isActive =
      run?.kind === 'model-task' &&
      !run.terminal &&
      !run.stopIntent &&
      (goalRevision === undefined || run.goal.revision === goalRevision)
    if (!run || !isActive) return fail('run cannot authorize an action')
    const tool = findActiveCall(await providerProcessRuns.read({ scope, requestId }), call)
    if (!tool) return fail('the frozen model call is no longer active')
    // Once the action is claimed, an answer comes too late to have a say in it, so this fails even
    // though the run and the call are still active.
    return isUnclaimed(tool) ? run : fail('confirmation cannot grant a claimed action')
  }
  const findRunOf = (reference: ProviderCanvasConfirmation) => findActiveRun(callOf(reference), reference.goalRevision)

  // The run is checked before and after the plan is read. Reading is asynchronous, so the run
  // could stop or the call be claimed meanwhile, and the plan would then be returned for a call
  // that is over.
  async function readPlan(call: AcceptedToolIdentity): Promise<CanvasPlan> {
    await findActiveRun(call)
    const plan = cleanAssistantProviderCanvasPlanV2(await readCanonicalPlan(call))
    if (!sameCanonical(pickMembers(plan, IDENTITY_KEYS), call)) fail('plan identity changed')
    await findActiveRun(call)
    return plan
  }

  const assertCurrentPlan = async (reference: ProviderCanvasConfirmation): Promise<CanvasPlan> => {
    const plan = await readPlan(callOf(reference))
    assertMatchesPlan(reference, plan)
    return plan
  }

  /** An answer that was lost after the write is known by its fixed event id. */
  async function append(
    kind: 'confirmation-required' | (typeof DECISION_KINDS)[number],
    reference: ProviderCanvasConfirmation,
    facts: Pick<RuntimeEvent, 'actionIntent'> = {},
  ): Promise<void> {
    const { scope, summaryDigest: evidenceDigest } = reference
    // The id depends only on the summary digest and the kind, so a repeated write of the same
    // answer bears the same id, while approval and rejection of one question get different ones.
    const eventId = `confirm-v2-${digest('confirmation-event-v2', { summaryDigest: evidenceDigest, kind }).slice(0, 48)}`
    await atCurrentCursor(MAX_ATTEMPTS, async () => {
      // Cursor, goal and time are read inside the callback, so each pass works with the present
      // state and not with what held before an earlier attempt.
      const { cursor: expected, goal } = await findRunOf(reference)
      assertLive(reference)
      const common = { eventId, scope, goalRevision: goal.revision, kind, at: now(), evidenceDigest }
      try {
        await runStore.appendEvent({ expected, event: { ...common, reasonCode: reasonFor(kind), ...facts } })
      } catch (error) {
        // The write may have gone through although its answer was an error. One event with this
        // id, kind and digest counts as success; otherwise the first error is thrown on, so that
        // atCurrentCursor gets to see it.
        const written = (await readEvents(scope)).filter((event) => event.eventId === eventId)
        const isWritten =
          written.length === 1 && written[0]!.kind === kind && written[0]!.evidenceDigest === evidenceDigest
        if (!isWritten) throw error
      }
    })
  }

  async function inLease<Result extends ConfirmationAnswer>(
    scope: RunScope,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    // The lease may answer 'blocked' in place of running the operation's result through, and that
    // becomes a failure here so that callers see just the three confirmation states.
    const answer = await withProviderLocalToolExecutionLease({ scope }, operation)
    return answer.status === 'blocked' ? fail('confirmation follows stop') : answer
  }

  async function ask(call: AcceptedToolIdentity, plan: CanvasPlan): Promise<ConfirmationAnswer> {
    const { goal } = await findActiveRun(call)
    const createdAt = now()
    const { capabilityId, planDigest: intentDigest, primitiveIntent, toolName } = plan
    const { actionId, executionKey } = primitiveIntent
    // The seed has no time in it, so the same call and plan lead to the same confirmation id
    // whenever they are asked about. The summary digest does cover createdAt and differs between
    // two moments.
    const seed = { ...call, intentDigest }
    const description = {
      schema: CONFIRMATION_V2_SCHEMA,
      ...call,
      actionId,
      executionKey,
      confirmationId: `confirmation-v2-${digest('confirmation-id-v2', seed).slice(0, 48)}`,
      intentDigest,
      toolName,
      capabilityId,
      riskLevel: riskOfPlan(plan),
      summary: summaryForPlanV2(plan),
      goalRevision: goal.revision,
      createdAt,
      expiresAt: createdAt + CONFIRMATION_V2_MAX_AGE,
    }
    // Taken over the description before the digest is added to it, since a digest cannot cover
    // itself. It binds the wording, the risk, the goal revision and the time window together.
    const summaryDigest = digest(CONFIRMATION_V2_SCHEMA, description)
    const reference = cleanAssistantProviderCanvasConfirmationReferenceV2({ ...description, summaryDigest })
    await append('confirmation-required', reference, { actionIntent: reference })
    // The question is returned only after it was found in the journal exactly as written.
    // Otherwise the user could be shown one that no decision can be matched to later.
    const found = findRequired(await readEvents(call.scope), reference.confirmationId)
    if (!sameCanonical(found.reference, reference)) fail('confirmation readback differs')
    return Object.freeze({ status: 'waiting-confirmation', reference })
  }

  return Object.freeze({
    /** An action is asked about once in its run, and never again after its five minutes. */
    async prepare(identity: AcceptedToolIdentity): Promise<ConfirmationAnswer> {
      const call = cleanCall(identity)
      return inLease(call.scope, async () => {
        const plan = await readPlan(call)
        const { actionId } = plan.primitiveIntent
        // Looked up by action id whatever its age or answer. An expired question is therefore
        // found again and fails at assertLive, where a search for live ones alone would lead to a
        // second question.
        const asked = (await readEvents(call.scope))
          .filter(isRequired)
          .filter(({ actionIntent }) => actionIntent.actionId === actionId)
        const [first, ...others] = asked
        if (!first) return ask(call, plan)
        if (others.length > 0) fail('ambiguous prepared confirmation')
        const reference = cleanAssistantProviderCanvasConfirmationReferenceV2(first.actionIntent)
        assertMatchesPlan(reference, plan)
        assertLive(reference)
        await findRunOf(reference)
        // The journal is read once more because plan and run checks lie between. A call made again
        // after the user has answered returns 'approved' or 'rejected' and writes nothing.
        return answerOf(findRequired(await readEvents(call.scope), reference.confirmationId))
      })
    },

    async decide(input: ConfirmationDecision): Promise<ConfirmationAnswer> {
      // Exactly these five members are accepted. Both digests must come back from the caller,
      // which ties the answer to the plan and wording of this question and not just to its id.
      const keys = ['scope', 'confirmationId', 'intentDigest', 'summaryDigest', 'decision'] as const
      const given = exactRecord(input, keys, fail)
      const scope = runScope(given.scope)
      const choice = oneOf(given.decision, ['approve', 'reject'], () => fail('decision is invalid'))
      const confirmationId = given.confirmationId as string
      return inLease(scope, async () => {
        const { decision, reference } = findRequired(await readEvents(scope), confirmationId)
        const { intentDigest, summaryDigest } = reference
        const isSame =
          sameCanonical(reference.scope, scope) &&
          intentDigest === given.intentDigest &&
          summaryDigest === given.summaryDigest
        if (!isSame) fail('decision identity changed')
        // This holds for repeated answers too: after the expiry even one equal to the stored
        // decision fails.
        assertLive(reference)
        const plan = await assertCurrentPlan(reference)
        await findRunOf(reference)
        const kind = DECISIONS[choice]
        // Sending the same decision twice is harmless, as the second time skips the write and goes
        // on to the readback. The opposite decision fails, so the first one recorded stands.
        if (decision && decision.kind !== kind) fail('a durable decision cannot be replaced')
        if (!decision) {
          // The claim could not be made any more: approving it would only end the run.
          const source = 'querySource' in plan ? plan.querySource : undefined
          // Only a new approval is held to the query's expiry. A rejection may still be recorded
          // after it, and plans without a query source skip the test.
          if (choice === 'approve' && source && now() >= source.expiresAt) {
            throw codedError(CONFIRMATION_V2_EXPIRED, 'the query behind the plan has expired')
          }
          await append(kind, reference)
        }
        // The returned status comes from the journal and not from the input, so success means that
        // the decision can be found again by later readers.
        const answer = answerOf(findRequired(await readEvents(scope), confirmationId))
        const expected = choice === 'approve' ? 'approved' : 'rejected'
        return answer.status === expected ? answer : fail('decision readback is missing')
      })
    },

    /** For whoever gives the grant, who holds the lease already. */
    async readConfirmation(input: ActionIdentity & { readonly confirmationId: string }): Promise<ConfirmationProof> {
      const given = exact(input, [...CONFIRMATION_V2_IDENTITY, 'confirmationId'], [], 'read canvas confirmation')
      const identity = cleanActionIdentity(given)
      const { decision, reference } = findRequired(
        await readEvents(identity.scope),
        safeId(given.confirmationId, LOCAL_ID, 'confirmation id'),
      )
      // The approval must be for this very action: its reference is compared over all the
      // confirmation identity members. A pending or rejected question fails here and does not
      // yield a weaker status.
      const isApproved =
        decision?.kind === DECISIONS.approve &&
        sameCanonical(pickMembers(reference, CONFIRMATION_V2_IDENTITY), identity)
      if (!isApproved) fail('exact durable approval is missing')
      await assertCurrentPlan(reference)
      await findRunOf(reference)
      // The clock is read last because the plan and run checks before it take time, during which
      // the question may expire.
      assertLive(reference)
      const confirmation = pickMembers(reference, ['confirmationId', 'summaryDigest', 'intentDigest', 'expiresAt'])
      return Object.freeze({ schema: CONFIRMED_SCHEMA, status: 'approved', ...identity, confirmation })
    },

    /** Proof that the user refused the action; null for one that nobody was asked about or that was approved. */
    async readRejection(identity: AcceptedToolIdentity): Promise<DurableRejection | null> {
      const call = cleanCall(identity)
      await findActiveRun(call)
      const events = await readEvents(call.scope)
      // Matched by the identity of the call and not by action id, because the caller has no plan
      // at hand from which to take one.
      const asked = events.filter(isRequired).filter(({ actionIntent }) => sameCanonical(callOf(actionIntent), call))
      const [first, ...others] = asked
      if (!first) return null
      if (others.length > 0) fail('ambiguous prepared confirmation')
      const { decision, reference, required } = findRequired(events, first.actionIntent.confirmationId)
      // A question still waiting for its answer gives null as well, so null must not be read as
      // approval.
      if (decision?.kind !== DECISIONS.reject) return null
      // A rejection counts only within its window. Later this throws and does not return null, so
      // a refused action does not look like one nobody was asked about.
      assertLive(reference)
      await assertCurrentPlan(reference)
      await findRunOf(reference)
      return Object.freeze({ reference, requiredEventId: required.eventId, decisionEventId: decision.eventId })
    },
  })
}

export type ConfirmationOwner = ReturnType<typeof createAssistantProviderCanvasConfirmationOwnerV2>
