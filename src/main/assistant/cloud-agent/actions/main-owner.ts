/*
 * Leads the call of one tool through prepare, claim and report, with the run's records as the only
 * state between the steps. `prepare` compiles a plan, obtains a confirmation where one is needed
 * and stores the grant; `claim` marks the stored action as taken and hands out the envelope to
 * dispatch; `report` has the result checked and stores it. All three end in `finish`, which turns
 * the status of a record into an answer. For a verified report outside the focus family, `finish`
 * also waits until the run holds the execution reference.
 */
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import { CREATE_NODE_TOOL_NAME } from '../catalogue/tool-names.ts'
import {
  ACTION_WINDOW,
  BRIDGE_VERSION,
  cleanCallIdentity,
  GENERATION_WINDOW,
  type GrantConfirmation,
} from '../evidence/action-grant.ts'
import type { ReportedAction } from '../evidence/execution-reference.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import { createAssistantProviderAcceptedSourceReaderV2 } from '../records/accepted-source.ts'
import { callEntryOf } from '../records/call-entry.ts'
import { cleanCanvasActionReference } from '../records/owners/owner-history.ts'
import { IDENTITY_FIELDS } from '../records/owners/owner-schema.ts'
import { type FoundToolOwnerV2, OWNER_SCHEMA, type ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import type { PreclaimEvidence } from '../records/preclaims/evidence.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { CanvasActionReference, ToolOwnerIdentity } from '../types.ts'
import type { ActionFamilies, EnvelopeStatus, ReportReaders } from './action-families.ts'
import { type ActionPlanNeeds, createActionPlans, familyOf, isFamilyWhole } from './action-plans.ts'
import { type CanvasActionStore, hasAssistantProviderCanvasBasicPortsV2 } from './action-stores.ts'
import { createAssistantProviderCanvasAuthorityOwnerV2, type ImplementedOwner, PREPARED_SCHEMA } from './authority.ts'
import { claimEnvelopeOf, referenceOf } from './claim-envelopes.ts'
import { type ConfirmationAnswer, createAssistantProviderCanvasConfirmationOwnerV2 } from './confirmation-owner.ts'
import { createAssistantProviderCanvasBasicContinuationV2 } from './continuation.ts'
import { createAssistantProviderCanvasExecutionTruth, type VerifiedReferences } from './execution-truth.ts'
import { ACTION_FAMILIES } from './family-table.ts'
import { failOwner } from './owner-failures.ts'
import { riskOfPlan } from './plan-summary.ts'

/**
 * Written into each grant and compared by `assertOwn`, so actions stored under another value are
 * no longer accepted after a change.
 */
export const MAIN_OWNER_ID = 'assistant-provider-canvas-basic-main-v2'

export interface CanvasMainOwnerOptions {
  readonly runtimeStore: CanvasActionStore
  readonly verifiedReferences: VerifiedReferences
  readonly clock?: () => number
  readonly executionTruthWaitMs?: number
  readonly readBoundCanvasSummary?: ActionPlanNeeds['readBoundCanvasSummary']
  readonly toolName?: string
  /** Whoever reads the saved canvas for a query; changes and generations are planned on it. */
  readonly queryCaptureOwner?: unknown
}

/**
 * These names go to the exact check of the options. A new optional setting has to be added here as
 * well as to the interface.
 */
const OPTIONAL = ['clock', 'executionTruthWaitMs', 'readBoundCanvasSummary', 'toolName', 'queryCaptureOwner'] as const

export interface ActionState {
  readonly status: 'prepared' | 'reported' | 'recovery-required' | 'blocked'
  readonly reference: CanvasActionReference
  readonly result?: UnknownRecord & { readonly status: string }
}

export type ActionAnswer = ActionState | ClaimedEnvelope

/**
 * `current` is false when the action belongs to an earlier model call. Such an action can still be
 * read and reconciled, but not claimed.
 */
interface LocatedOwner extends ToolOwnerResponseV2 {
  readonly current: boolean
}

const conflict = (reason: string): never => failOwner('IDENTITY_CONFLICT', reason)
const invalid = (reason = 'record is malformed'): never => failOwner('INVALID', reason)

const cleanCall = (value: unknown): AcceptedToolIdentity => cleanCallIdentity(value, invalid)
const cleanReference = (value: unknown): CanvasActionReference => cleanCanvasActionReference(value, invalid)
const identityOf = ({ grant }: ToolOwnerResponseV2): ToolOwnerIdentity => pickMembers(grant, IDENTITY_FIELDS)

/** What the user and the page may know of a report. */
function reportedState(owner: ToolOwnerResponseV2): ActionState {
  // Needs an owner that has a report. Only a report that asks for recovery changes the outer
  // status; any other is `reported`, with its own status, such as `verified`, inside the result.
  const { code, mutationCount, status, summary } = owner.report!.report
  return deepFreeze({
    status: status === 'recovery-required' ? 'recovery-required' : 'reported',
    reference: referenceOf(owner),
    result: withoutAbsent({ status, mutationCount, summary, code }),
  })
}

/**
 * Turns the call of one tool into an action that a page carries out once. It keeps nothing: each decision reads the run's
 * records again, and only the claim that was written by its own call lets the page begin.
 */
export function createAssistantProviderCanvasActionMainOwnerV2(
  options: CanvasMainOwnerOptions,
  families: ActionFamilies = ACTION_FAMILIES,
) {
  exactRecord(options, ['runtimeStore', 'verifiedReferences'], invalid, OPTIONAL)
  const { clock = Date.now, readBoundCanvasSummary, runtimeStore, verifiedReferences } = options
  const { executionTruthWaitMs, queryCaptureOwner, toolName = CREATE_NODE_TOOL_NAME } = options
  // The summary reader is optional, so the clock stands in for it when it is absent. One test for
  // functions then covers all three and still refuses a reader of the wrong type.
  const operations = [clock, readBoundCanvasSummary ?? clock, verifiedReferences?.note]
  const isWhole =
    hasAssistantProviderCanvasBasicPortsV2(runtimeStore) && operations.every((each) => typeof each === 'function')
  if (!isWhole) failOwner('UNAVAILABLE', 'stores or operations are missing')
  const family = familyOf(toolName)
  const { generation } = families
  if (!isFamilyWhole(toolName, families)) failOwner('UNAVAILABLE', 'nobody carries out this tool')
  const { capabilityId, permission } = getAssistantToolCapabilityV2(toolName)!
  const { providerProcessRuns: records, runStore } = runtimeStore

  const source = createAssistantProviderAcceptedSourceReaderV2({
    runtimeStore: {
      runStore,
      providerProcessRuns: records,
      providerEvents: runtimeStore.providerEvents,
    },
    expected: { toolName, permission, catalogVersion: CATALOG_V2 },
  })
  const continuation = createAssistantProviderCanvasBasicContinuationV2({ runtimeStore })
  const plans = createActionPlans({
    runtimeStore,
    queryCaptureOwner,
    continuation,
    toolName,
    clock,
    families,
    ...(readBoundCanvasSummary && { readBoundCanvasSummary }),
  })
  const confirmations = createAssistantProviderCanvasConfirmationOwnerV2({
    runtimeStore,
    // The confirmation compiles its plan from the accepted source by the same way as `grant`, so
    // the user decides on the plan that would be carried out.
    readCanonicalPlan: async (call) => plans.compile(call, await source.read(call)),
    clock,
  })
  // Defined for the generation family alone. Later branches test this value instead of asking for
  // the family again.
  const generations = family === 'generation' ? generation!.createOwner({ runtimeStore, clock }) : undefined
  const truth = createAssistantProviderCanvasExecutionTruth<CanvasActionReference, CanvasActionReference>({
    runtimeStore,
    verifiedReferences,
    // A reference already identifies the stored action here, so it serves as the identity
    // unchanged.
    referenceIdentity: (_scope, reference) => reference,
    readReported,
    ...(executionTruthWaitMs !== undefined && { executionTruthWaitMs }),
  })
  const reportWindow = family === 'generation' ? GENERATION_WINDOW : ACTION_WINDOW

  // Compares the stored grant with this owner's id, tool, capability and the two modes it serves.
  // The reference is left out by `findPrepared`, which starts from a call and has none to compare.
  function assertOwn(owner: ToolOwnerResponseV2, reference?: CanvasActionReference): void {
    const { grant } = owner
    const isOwn =
      grant.ownerId === MAIN_OWNER_ID &&
      grant.capabilityId === capabilityId &&
      grant.toolName === toolName &&
      isOneOf(grant.assistantModeId, ['low-risk-auto', 'ask-each-step']) &&
      (!reference || sameCanonical(referenceOf(owner), reference))
    if (!isOwn) conflict('stored action belongs to another owner')
  }

  async function locate(reference: CanvasActionReference): Promise<LocatedOwner> {
    // Anything but one unique record is a conflict. The lookup is repeated at each step, because
    // the status may have moved since the caller got its reference.
    const found: FoundToolOwnerV2 = await records.findToolOwnerV2(reference)
    if (found.status !== 'found') return conflict('no unique durable action')
    assertOwn(found.owner, reference)
    return { ...found.owner, current: found.current }
  }

  const envelopeOf = async (owner: ToolOwnerResponseV2, status: EnvelopeStatus): Promise<ClaimedEnvelope> =>
    generations ? generations.envelope(owner, status) : claimEnvelopeOf(owner, status)

  /** Whether the page may still be at it, or has to look at what was really done. */
  async function reconcileStatus(owner: ToolOwnerResponseV2 & { readonly current?: boolean }) {
    const { current, claim, grant } = owner
    const run = await runStore.getRun({ scope: grant.scope })
    // The earlier limit counts. If claims end at 1000 and the window is 500, the report deadline
    // is 1500; an action claimed at 700 is over at 1200 already, and the moment 1200 itself is too
    // late.
    const end = Math.min(grant.reportDeadline, claim!.claimedAt + reportWindow)
    // Tests for false and not for a missing value: records that come straight from a claim or a
    // preparation carry no `current` and must not look outdated. Whether a generation is lost is
    // asked only when nothing else has ended it.
    const isOver = current === false || !run || run.terminal || run.stopIntent || clock() >= end
    return isOver || (await generations?.isLost(owner)) ? 'reconcile-final' : 'reconcile-only'
  }

  async function finish(owner: ToolOwnerResponseV2 & { readonly current?: boolean }): Promise<ActionAnswer> {
    const reference = referenceOf(owner)
    if (owner.status === 'prepared') return deepFreeze({ status: 'prepared', reference })
    // A claimed action gets an envelope to reconcile, not one to dispatch. Calling `claim` or
    // `recover` again therefore cannot start the same change twice.
    if (owner.status === 'claimed') return envelopeOf(owner, await reconcileStatus(owner))
    // Throws when the run does not hold the reference in time, so the caller does not hear of a
    // verified change before its run has it. The report is stored by then, and a later `recover`
    // tries again.
    if (owner.report!.report.status === 'verified' && family !== 'focus') {
      await truth.awaitVerifiedExecutionTruth(reference.scope, reference)
    }
    return reportedState(owner)
  }

  async function readReported(value: CanvasActionReference): Promise<ReportedAction> {
    const reference = cleanReference(value)
    const owner = await locate(reference)
    const { report } = owner
    // Without a report the result says `none`, which the execution truth refuses as unverified.
    if (!report) return Object.freeze({ status: owner.status, reference, result: { status: 'none' } })
    const { canvasTransactionId: transactionId, readbackDigest, receiptId, status, undoRecovery } = report.report
    const result = withoutAbsent({ status, receiptId, readbackDigest, transactionId, undoRecovery })
    return deepFreeze({
      status: owner.status,
      reference,
      result: result as ReportedAction['result'],
      rendererReport: report.report,
    })
  }

  async function readTool(call: AcceptedToolIdentity) {
    const answer = await records.read({ scope: call.scope, requestId: call.requestId })
    // An entry that cannot be found leaves no name digest, so the comparison below turns it into a
    // conflict, just like a call of another tool.
    const tool = answer.status === 'ok' ? orNull(() => callEntryOf(answer.state, call)) : null
    if (tool?.nameDigest !== toolNameDigest(toolName)) conflict('run has no single call of this tool')
    return tool!
  }

  /** What was prepared before for the call; null for a fresh one. */
  async function findPrepared(call: AcceptedToolIdentity): Promise<ToolOwnerResponseV2 | null> {
    const { owner } = await readTool(call)
    if (owner.state === 'none') return null
    if (owner.schema !== OWNER_SCHEMA) conflict('call belongs to another kind of owner')
    const { actionGrantDigest, actionRef: actionId, executionKey, intentDigest } = owner
    // The run's entry gives the keys and digests under which the full record is read. The action
    // id is called `actionRef` there.
    const stored = await records.readToolOwnerV2({ ...call, actionId, executionKey, intentDigest, actionGrantDigest })
    assertOwn(stored)
    return stored
  }

  /** Inside the run's lease: from the plan to the stored permission. */
  async function grant(call: AcceptedToolIdentity, confirmation: GrantConfirmation | null): Promise<ActionAnswer> {
    const accepted = await source.read(call)
    const plan = await plans.compile(call, accepted)
    const now = clock()
    const expiries = [confirmation?.expiresAt, 'querySource' in plan ? plan.querySource?.expiresAt : undefined]
    // A missing expiry counts as infinite. With a window of 60, a start at 1000 and a confirmation
    // that expires at 1040, the claim deadline is 1040 and not 1060; the report window is added to
    // that.
    const claimDeadline = Math.min(now + ACTION_WINDOW, ...expiries.map((time) => time ?? Infinity))
    const { actionId, executionKey } = plan.primitiveIntent
    const request = {
      ...call,
      actionId,
      executionKey,
      intentDigest: plan.planDigest,
      assistantModeId: plan.assistantModeId,
      confirmation,
      bridgeVersion: BRIDGE_VERSION,
      claimDeadline,
      reportDeadline: claimDeadline + reportWindow,
    } as const
    const owner: ImplementedOwner = {
      ownerId: MAIN_OWNER_ID,
      toolName,
      capabilityId,
      bridgeVersion: BRIDGE_VERSION,
      // Reads the source and compiles the plan a second time. Should the arguments or the canvas
      // facts differ from those behind this grant, it conflicts instead of permitting an outdated
      // plan.
      async readPreparedIntent(expected) {
        if (!sameCanonical(expected, { ...call, actionId, executionKey })) conflict('another action was asked for')
        const again = await source.read(call)
        const isSame = sameCanonical(again, accepted) && sameCanonical(await plans.compile(call, again), plan)
        if (!isSame) conflict('accepted arguments or canvas facts changed')
        return { schema: PREPARED_SCHEMA, ...request, toolName, capabilityId, riskLevel: riskOfPlan(plan) }
      },
      readConfirmation: confirmations.readConfirmation,
      execute: claim,
      verifyReceipt: report,
    }
    // Built anew for each grant, because the owner it is given is bound to this call, plan and
    // request. The same object must go on to `persist`, which passes it to the store with the
    // grant.
    const authorityOwner = createAssistantProviderCanvasAuthorityOwnerV2({
      processRunStore: records,
      clock,
      implementedOwners: [owner],
    })
    const permitted = await authorityOwner.issue(request)
    return finish(await persist(call, permitted, plan, authorityOwner))
  }

  async function persist(
    call: AcceptedToolIdentity,
    permitted: ToolOwnerResponseV2['grant'],
    canonicalPlan: CanvasPlan,
    authorityOwner: object,
  ): Promise<ToolOwnerResponseV2> {
    try {
      return await records.prepareToolOwnerV2({ grant: permitted, canonicalPlan, now: clock() }, { authorityOwner })
    } catch (error) {
      // Another process may have prepared the very same plan meanwhile.
      const winner = await findPrepared(call).catch(() => null)
      // The stored action replaces the error only if its plan is identical. With another plan, or
      // if the lookup fails too, the caller gets the original error.
      if (winner && sameCanonical(winner.canonicalPlan, canonicalPlan)) return winner
      throw error
    }
  }

  async function prepare(identity: AcceptedToolIdentity): Promise<ActionAnswer | ConfirmationAnswer> {
    const call = cleanCall(identity)
    const stored = await findPrepared(call)
    // A repeated call goes on from its stored action, so it is neither planned nor confirmed
    // again.
    if (stored) return finish(stored)
    // Must run before the confirmation is considered: the plans of such a family are compiled from
    // the source recorded here.
    if (plans.sourced) await plans.sourced.prepareSource(call, await source.read(call))
    let confirmation: GrantConfirmation | null = null
    // The confirmation takes the lease itself.
    if (await plans.needsConfirmation(call, await source.read(call))) {
      const answer = await confirmations.prepare(call)
      // Without an approval nothing is granted; the caller gets the state of the confirmation and
      // has to prepare again after the decision.
      if (answer.status !== 'approved') return answer
      confirmation = pickMembers(answer.reference, ['confirmationId', 'summaryDigest', 'intentDigest', 'expiresAt'])
    }
    const answer = await runtimeStore.withProviderLocalToolExecutionLease({ scope: call.scope }, () =>
      grant(call, confirmation),
    )
    // `finish` does not return `blocked` to `grant`, so this status comes from the lease and means
    // that the work inside did not take place.
    return answer.status === 'blocked'
      ? failOwner('STOPPED', 'run is missing, terminal or stopped')
      : (answer as ActionAnswer)
  }

  async function assertActiveRun(scope: RunScope): Promise<void> {
    const run = await runStore.getRun({ scope })
    // A missing run fails here too, because its kind is then undefined.
    const isActive = run?.kind === 'model-task' && !run.terminal && !run.stopIntent
    if (!isActive) failOwner('STOPPED', 'run is no active model task')
  }

  async function claim(value: CanvasActionReference): Promise<ActionAnswer> {
    const reference = cleanReference(value)
    const owner = await locate(reference)
    // An action that is claimed or reported already is answered from its record and does not take
    // the lease.
    if (owner.status !== 'prepared') return finish(owner)
    const assertCurrent = ({ current }: LocatedOwner) => {
      if (!current) failOwner('LEGACY_RUN_FROZEN', 'action belongs to an earlier model call')
    }
    assertCurrent(owner)
    const answer = await runtimeStore.withProviderCanvasClaimLease({ scope: reference.scope }, async () => {
      await assertActiveRun(reference.scope)
      // Looks again inside the lease, since the action may have become outdated while the claim
      // waited for it. The first check alone would miss that.
      const located = await locate(reference)
      assertCurrent(located)
      const claimed = await records.claimToolOwnerV2({ ...identityOf(located), now: clock() })
      // Only the call that moved the record from prepared to claimed gets the envelope to
      // dispatch. If two calls compete, the other one finds the action claimed and gets an
      // envelope to reconcile.
      return claimed.disposition === 'transitioned' ? envelopeOf(claimed, 'dispatch') : finish(claimed)
    })
    if (answer.status !== 'blocked') return answer as ActionAnswer
    // A refused lease does not tell how far the action had got. It is `blocked` only while still
    // prepared; one that was claimed or reported before is answered by its real status.
    const stopped = await locate(reference)
    return stopped.status === 'prepared' ? deepFreeze({ status: 'blocked', reference }) : finish(stopped)
  }

  async function report(
    value: CanvasActionReference,
    given: unknown,
    readers: ReportReaders = {},
  ): Promise<ActionAnswer> {
    const reference = cleanReference(value)
    const owner = await locate(reference)
    // Writes under the identity of the located record, not under anything the given report says of
    // itself.
    const store = async (envelope: unknown) =>
      finish(await records.reportToolOwnerV2({ ...identityOf(owner), report: envelope, now: clock() }))
    if (generations) {
      // A repeated report returns the stored result and does not reach the generation owner again.
      if (owner.status === 'reported') return finish(owner)
      const answer = await generations.report(owner, given, readers)
      // A generation may answer with another envelope instead of a report. Nothing is stored then,
      // and the action stays claimed.
      return 'envelope' in answer ? answer.envelope : store(answer.report)
    }
    // The check has to finish before the report is stored. If it throws, the record keeps its
    // status and can be reported again. Families without a check here go straight to the store.
    if (family === 'create') await families.creation!.assertSaved(reference, given, owner, readers)
    if (family === 'mutation') await families.mutation!.assertSaved(reference, given, owner, readers)
    return store(given)
  }

  return Object.freeze({
    prepare,
    claim,
    report,
    // Starts nothing on the page, but may still write: for a verified report it brings a reference
    // that is not there yet into the run.
    recover: async (reference: CanvasActionReference) => finish(await locate(cleanReference(reference))),
    decideConfirmation: confirmations.decide,
    /** Only what it proves becomes an answer to the model that nothing was changed. */
    async readPreclaimOutcome(identity: AcceptedToolIdentity): Promise<PreclaimEvidence | null> {
      // Works from the accepted call and its source, so it also answers for calls that never got a
      // stored action.
      const call = cleanCall(identity)
      return plans.classify(call, await source.read(call), confirmations)
    },
    readReported,
  })
}

/** As the first entry for new nodes knows it. */
export const createAssistantProviderCanvasBasicMainOwnerV2 = createAssistantProviderCanvasActionMainOwnerV2

export type CanvasMainOwner = ReturnType<typeof createAssistantProviderCanvasActionMainOwnerV2>
