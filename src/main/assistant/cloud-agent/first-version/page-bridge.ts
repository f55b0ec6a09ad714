/*
 * Leads a canvas action from prepared through claimed to reported, and answers each caller
 * according to the stored state. The execution stores the action, announces its reference and
 * waits; a page then claims it and reports, and the deadline object is notified so that the
 * waiting call can end. Methods that take an action's identity first resolve it against the run's
 * records, so a stale or altered identity gets no further. Who holds a claim is kept beside the
 * journal, in this bridge alone: a new bridge starts without holders, and recovery or a repeated
 * claim can register one again.
 */
import { CANVAS_EXECUTION_INTENT } from '#shared/assistant/formats/provider-canvas.ts'
import { cleanAssistantProviderCanvasToolReferenceV1 } from '#shared/assistant/undo/action-intents.ts'
import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, isPlainObject, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import {
  ARRANGE_INTENT_SCHEMA,
  CREATE_INTENT_SCHEMA,
  expectedMutationCount,
  MOVE_INTENT_SCHEMA,
  type ProviderCanvasExecutionIntent,
} from '../plans/canvas-tool-intent.ts'
import { cleanAssistantProviderCanvasToolReportV1 } from '../plans/canvas-tool-report.ts'
import { canonicalAssistantProviderCanvasReportFromStoreV1 } from '../plans/report-summary.ts'
import { readRunState } from '../runtime/ports.ts'
import { DIGEST, exact, isRunStoreFault, LOCAL_ID, safeId } from '../schema/fields.ts'
import {
  createAssistantProviderCanvasZeroWriteResultV1,
  type ToolOwnerPreparation,
  type ToolOwnerResult,
  type ZeroWriteChoice,
} from '../schema/tool-owner.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import { failBridge, type ProviderCanvasActionIdentity, type ProviderCanvasOwnerResponse } from './bridge-types.ts'
import { createClaimants } from './claimants.ts'
import { createAssistantProviderCanvasOwnerResultV1 } from './owner-result.ts'
import { createAssistantProviderToolReportDeadlineV1 } from './report-deadline.ts'

// Between a call of the model and the one page that carries it out. What has happened to an action stands in the run's
// journal alone; from the stored claim on, the canvas may have changed.

export const REFERENCE_SCHEMA = 'assistant-provider-canvas-tool-reference-v1'
/**
 * What names one action. The key and the digest go along with the reference so that a caller
 * holding an older version of the action is noticed.
 */
const IDENTITY = ['scope', 'actionRef', 'executionKey', 'intentDigest'] as const
const CALL = ['scope', 'requestId', 'providerRunId', 'toolCallId', 'toolGrantDigest', 'intent'] as const
/**
 * Gives both the type BridgeRecords and the check at creation, so an operation added here is
 * demanded in both places.
 */
const OPERATIONS = [
  'read',
  'readStartDescriptor',
  'prepareToolOwner',
  'claimToolOwner',
  'reportToolOwner',
  'settlePreparedToolOwner',
  'readToolOwner',
  'beginToolExecution',
] as const
/**
 * Stands for a claimant whose id is empty; claim also uses it when no id is given.
 */
const LOCAL_CLAIMANT = 'main:local'

export type BridgeRecords = Pick<ProviderProcessRunStore, (typeof OPERATIONS)[number]>

export interface PageBridgeOptions {
  readonly processRunStore: BridgeRecords
  /**
   * Must return a non-negative safe integer, which is tested at each use by this bridge.
   */
  readonly clock?: () => number
  /**
   * Handed to the deadline only if it is set, so that the deadline's own default applies
   * otherwise.
   */
  readonly reportWaitMs?: number
}

export interface CanvasCall {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly toolCallId: string
  readonly toolGrantDigest: string
  readonly intent: ProviderCanvasExecutionIntent
}

/**
 * onPrepared is awaited before the wait begins, and if it throws, the action is ended as failed
 * unless a page has already claimed it.
 */
export interface ExecuteHooks {
  readonly signal?: AbortSignal
  readonly onPrepared?: (reference: ProviderCanvasToolReference) => unknown
}
/**
 * Awaited when an action ends unclaimed, so a failure reaches the caller. After a report it is
 * merely started and its failure is dropped, because the result is already stored.
 */
export interface RecordedHooks {
  readonly onRecorded?: (answer: ProviderCanvasOwnerResponse) => unknown
}
export interface ClaimantHooks {
  readonly claimantId?: string
}

export type BridgeDecision = 'auto' | 'approve' | 'reject'

/**
 * The freeze is shallow: nested results and references are protected only if they were frozen
 * themselves.
 */
const answer = (fields: ProviderCanvasOwnerResponse): ProviderCanvasOwnerResponse =>
  Object.freeze(withoutAbsent(fields))

/**
 * A hook set to undefined counts as not given. Members outside the two lists are not looked at,
 * such as the signal in execute.
 */
function assertHooks(hooks: object, functionNames: readonly string[], textNames: readonly string[] = []): void {
  const given = isPlainObject(hooks) ? hooks : failBridge('INVALID', 'hooks are invalid')
  const fits = (names: readonly string[], type: string) =>
    names.every((name) => given[name] === undefined || typeof given[name] === type)
  if (!fits(functionNames, 'function') || !fits(textNames, 'string')) failBridge('INVALID', 'a hook is invalid')
}

/**
 * Owners that carry a schema are left out by resolve and by readRunOwnerReferences, so this bridge
 * neither finds nor lists them.
 */
const isOfFirstVersion = ({ owner }: ProviderProcessToolRecord): boolean => owner.schema === undefined

/** The same stored owner always gives the same reference. */
export function createAssistantProviderCanvasToolReferenceV1({
  owner,
}: ProviderProcessToolRecord): ProviderCanvasToolReference {
  if (owner.state === 'none') failBridge('STATE_INVALID', 'the call has no canvas action')
  const { action, summary, targetCount } = owner.safeProjection as ToolOwnerPreparation['safeProjection']
  const facts = pickMembers(owner, ['actionRef', 'capabilityId', 'executionKey', 'intentDigest', 'assistantModeId'])
  const reference = { schema: REFERENCE_SCHEMA, ...facts, action, targetCount, summary }
  return cleanAssistantProviderCanvasToolReferenceV1(reference, (text) => failBridge('STATE_INVALID', text))
}

/**
 * Checks the intent before anything is stored and copies out what the store needs. The intent and
 * its binding are copied one level deep, so nested members remain shared with the caller.
 */
function preparationOf({ intent, toolGrantDigest }: CanvasCall): ToolOwnerPreparation {
  const schemas = [MOVE_INTENT_SCHEMA, ARRANGE_INTENT_SCHEMA, CREATE_INTENT_SCHEMA]
  if (!isPlainObject(intent) || !isOneOf(intent.schema, schemas)) failBridge('INVALID', 'intent is of no known kind')
  // The digest covers the intent without the digest itself and without safeProjection. Both must
  // be taken out first, or the comparison below would fail for a valid intent.
  const { intentDigest, safeProjection, ...core } = intent
  if (!matches(toolGrantDigest, HEX64_PATTERN)) failBridge('INVALID', 'tool grant digest is invalid')
  // Create intents are exempt, since they need no list of moves.
  if (intent.schema !== CREATE_INTENT_SCHEMA && !Array.isArray(intent.moves))
    failBridge('INVALID', 'intent moves nothing')
  if (intentDigest !== digest(CANVAS_EXECUTION_INTENT, core)) failBridge('IDENTITY_CONFLICT', 'intent has changed')
  const copied = pickMembers(intent, [
    'capabilityId',
    'executionKey',
    'actionId',
    'canvasTransactionId',
    'undoTransactionId',
    'assistantModeId',
  ])
  return {
    ...copied,
    intentDigest,
    toolGrantDigest,
    binding: { ...intent.binding },
    intent: { ...intent },
    safeProjection,
    expectedMutationCount: expectedMutationCount(intent),
  }
}

/**
 * What resolve found in one reading of the run. It can be outdated after the next await, which is
 * why settleUnclaimed, recover and report read the owner again before they act.
 */
interface Action {
  readonly identity: ProviderCanvasActionIdentity
  readonly call: Pick<CanvasCall, 'scope' | 'requestId' | 'providerRunId' | 'toolCallId'>
  readonly modelCallRef: string
  readonly state: ProviderProcessRunState
  readonly tool: ProviderProcessToolRecord
  readonly reference: ProviderCanvasToolReference
}

export function createAssistantProviderToolRendererBridgeV1(options: PageBridgeOptions) {
  const { clock = Date.now, processRunStore: records, reportWaitMs } = options
  if (!OPERATIONS.every((name) => typeof records?.[name] === 'function')) {
    failBridge('INVALID', 'the run store lacks operations')
  }
  const claimants = createClaimants()
  // Recovers without a claimant id, so a lookup by the deadline registers no holder and cannot
  // take the action away from a page.
  const deadline = createAssistantProviderToolReportDeadlineV1({
    recover: (identity) => recover(identity),
    clock,
    ...(reportWaitMs !== undefined && { reportWaitMs }),
  })

  // Refuses values such as -1, 1.5 or NaN before they can enter the journal as a time.
  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : failBridge('INVALID', 'clock is invalid')
  }

  // Turns an identity into the stored action. The run is found by scope, and its request id and
  // model call come from the journal, not from the caller.
  async function resolve(given: ProviderCanvasActionIdentity): Promise<Action> {
    const fields = exact(given, IDENTITY, [], 'provider canvas action identity')
    const scope = runScope(fields.scope)
    const actionRef = safeId(fields.actionRef, LOCAL_ID, 'action reference')
    const executionKey = safeId(fields.executionKey, LOCAL_ID, 'tool execution key')
    const intentDigest = safeId(fields.intentDigest, DIGEST, 'tool intent digest')
    const state = await readRunState(records, { scope })
    const { modelCallRef, requestId } = state?.identity ?? {}
    // A run without a request id or a well-formed model call reference is refused before its tools
    // are searched.
    if (!state || !requestId || !matches(modelCallRef, LOCAL_ID)) {
      return failBridge('STATE_INVALID', 'the action belongs to no active model call')
    }
    // The reference has to be unique within the run. With two matches nothing says which one is
    // meant, so that is refused just like no match.
    const owned = state.tools.filter((tool) => isOfFirstVersion(tool) && tool.owner.actionRef === actionRef)
    const [tool] = owned
    if (!tool || owned.length > 1) return failBridge('IDENTITY_CONFLICT', 'the run has no single action of this name')
    // The reference alone is not enough: the key and the digest must also be those of the stored
    // owner.
    if (tool.owner.executionKey !== executionKey || tool.owner.intentDigest !== intentDigest) {
      failBridge('IDENTITY_CONFLICT', 'the action has changed')
    }
    const { providerRunId } = state
    return {
      identity: Object.freeze({ scope, actionRef, executionKey, intentDigest }),
      call: { scope, requestId, providerRunId, toolCallId: tool.toolCallId },
      modelCallRef,
      state,
      tool,
      reference: createAssistantProviderCanvasToolReferenceV1(tool),
    }
  }

  // Cuts away members that travel in the same object, such as the report, because resolve accepts
  // the identity alone.
  const identityOf = (given: ProviderCanvasActionIdentity): ProviderCanvasActionIdentity => pickMembers(given, IDENTITY)
  // The form in which the store is asked to claim, report or settle: the call, plus the key and
  // digest that it has to match.
  const ownedCall = ({ call, identity }: Action) => ({
    ...call,
    ...pickMembers(identity, ['executionKey', 'intentDigest']),
  })
  const claimedAtOf = ({ tool }: Action): number | undefined => tool.owner.claimedAt as number | undefined

  // Stores the action of a call once the intent is shown to belong to both the call and the run's
  // start. Nothing is claimed yet.
  async function prepare(given: CanvasCall): Promise<ProviderCanvasOwnerResponse> {
    // The intent is blanked for this check of the outer shape; a missing or malformed one is
    // refused by preparationOf.
    exact({ ...given, intent: null }, CALL, [], 'prepare provider canvas action')
    const scope = runScope(given.scope)
    const { intent, providerRunId, requestId, toolCallId } = given
    const preparation = preparationOf(given)
    const isOfCall =
      intent.requestId === requestId && intent.providerRunId === providerRunId && intent.toolCallId === toolCallId
    const started = await records.readStartDescriptor({ scope, requestId })
    const start = started.status === 'ok' ? started.descriptor : null
    // The mode must be present as well as equal. Comparison alone would let a run and an intent
    // that both lack a mode agree with each other.
    const isOfRun =
      Boolean(start?.assistantModeId) &&
      start!.assistantModeId === preparation.assistantModeId &&
      start!.toolGrantDigest === preparation.toolGrantDigest &&
      start!.modelCallRef === intent.modelCallRef
    if (!isOfCall || !isOfRun) failBridge('IDENTITY_CONFLICT', 'the intent belongs to another call or run')
    try {
      const call = { scope, requestId, providerRunId, toolCallId }
      // The reference is made from the tool the store returns, so it describes what was really
      // recorded.
      const { status, tool } = await records.prepareToolOwner({ ...call, preparation, now: now() })
      const reference = createAssistantProviderCanvasToolReferenceV1(tool)
      return answer({ status: status as ProviderCanvasOwnerResponse['status'], reference })
    } catch (error) {
      // Only this fault is reworded as one of the bridge; others keep their own code for the
      // caller.
      if (isRunStoreFault(error, 'INVALID')) return failBridge('INVALID', 'the action cannot be stored', error)
      throw error
    }
  }

  /** Ends an action that no page has claimed, with proof that nothing was written. */
  async function settleUnclaimed(
    given: ProviderCanvasActionIdentity,
    choice: ZeroWriteChoice,
    hooks: RecordedHooks = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    assertHooks(hooks, ['onRecorded'])
    const action = await resolve(identityOf(given))
    const { call, identity, modelCallRef, reference } = action
    const { execution, result: stored, status } = await records.readToolOwner(call)
    // From the claim on, a zero-write result could be untrue. A rejection therefore fails, while
    // cancelling or failing gets "reconcile-only" with the stored execution.
    if (status === 'claimed') {
      if (choice === 'reject') failBridge('STATE_INVALID', 'a page has already begun with the action')
      return answer({ status: 'reconcile-only', reference, execution: execution! })
    }
    let result: ToolOwnerResult
    // Cancelling and failing accept whatever result stands. A rejection demands that the stored
    // result is the user's own: repeating it succeeds, but rejecting a verified action is a
    // conflict.
    if (status === 'reported') {
      result = stored!
      const isRejected = result.status === 'rejected' && result.reasonCode === 'USER_REJECTED'
      if (choice === 'reject' && !isRejected) failBridge('IDENTITY_CONFLICT', 'the action ended otherwise')
    } else {
      const zeroWrite = createAssistantProviderCanvasZeroWriteResultV1(identity, choice)
      const settled = { ...ownedCall(action), modelCallRef, result: zeroWrite, now: now() }
      // The result returned by the store is used from here on, not the one proposed to it.
      result = (await records.settlePreparedToolOwner(settled)).result
    }
    const reported = answer({ status: 'reported', reference, result, ...(execution && { execution }) })
    // The order matters: the holder is dropped, the hook finishes, and then the waiting call is
    // told, so what the hook records is in place when that call goes on. If the hook throws, the
    // notification is not reached, although the result is stored.
    claimants.forget(identity.actionRef)
    await hooks.onRecorded?.(reported)
    deadline.notify(identity.actionRef, reported)
    return reported
  }

  // Differs from failBeforeClaim only in the choice, which the zero-write result is built from.
  const cancelBeforeClaim = (given: ProviderCanvasActionIdentity) => settleUnclaimed(given, 'cancel')
  const failBeforeClaim = (given: ProviderCanvasActionIdentity) => settleUnclaimed(given, 'fail')

  /** Records nothing. A page that names itself takes over what nobody holds. */
  async function recover(
    given: ProviderCanvasActionIdentity,
    hooks: ClaimantHooks = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    assertHooks(hooks, [], ['claimantId'])
    const { call, identity, reference, state } = await resolve(given)
    const { execution, result, status } = await records.readToolOwner(call)
    const { actionRef } = identity
    // No page has begun, so the action can be offered again, provided its run is still going.
    if (status === 'prepared') {
      return state.terminal
        ? failBridge('STATE_INVALID', 'the run of the action has ended')
        : answer({ status: 'reproject', reference })
    }
    if (status === 'reported') {
      claimants.forget(actionRef)
      return answer({ status, reference, result: result!, ...(execution && { execution }) })
    }
    if (status !== 'claimed') return failBridge('STATE_INVALID', 'the action cannot be recovered')
    // A caller without an id stays anonymous and will hold nothing. An empty id is different: it
    // becomes the local claimant.
    const claimantId =
      hooks.claimantId === undefined ? undefined : safeId(hooks.claimantId || LOCAL_CLAIMANT, LOCAL_ID, 'claimant id')
    // Example: nobody holds the action and page A recovers it, so A is registered and gets
    // "reconcile-final", also when it asks again. Page B then gets "reconcile-only". So does a
    // page that still holds the action from its first dispatch, as its mode differs. An anonymous
    // caller gets "reconcile-final" while there is no holder, but is not registered.
    const holder = claimants.of(actionRef)
    const isOwn = holder !== undefined && holder.claimantId === claimantId && holder.mode === 'final-reconcile'
    if (!holder && claimantId) claimants.register({ claimantId, mode: 'final-reconcile', identity })
    const isFinal = !holder || isOwn
    return answer({ status: isFinal ? 'reconcile-final' : 'reconcile-only', reference, execution: execution! })
  }

  // Claims the action in the journal before any page may touch the canvas. The store decides which
  // call was first; the holders kept here only tell later callers how to reconcile.
  async function claim(
    given: ProviderCanvasActionIdentity,
    hooks: ClaimantHooks = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    assertHooks(hooks, [], ['claimantId'])
    const claimantId = safeId(hooks.claimantId || LOCAL_CLAIMANT, LOCAL_ID, 'claimant id')
    const action = await resolve(given)
    const { identity, modelCallRef, reference } = action
    const { actionRef } = identity
    const claimed = await records.claimToolOwner({ ...ownedCall(action), modelCallRef, now: now() })
    const { claimDisposition, execution, tool } = claimed
    // The action had already ended, so the stored result is handed out and a call still waiting
    // for it is told.
    if (claimed.status === 'reported') {
      const { result } = claimed as { readonly result?: ToolOwnerResult }
      const reported = answer({ status: 'reported', reference, result: result! })
      claimants.forget(actionRef)
      deadline.notify(actionRef, reported)
      return reported
    }
    // True just for the call that moved the action to claimed. It alone gets "dispatch", so a
    // repeated claim does not carry out the change twice.
    const isFirst = claimDisposition === 'transitioned'
    const holder = claimants.of(actionRef)
    // A first claim replaces any holder that is still registered; a later one registers only if
    // there is none.
    if (isFirst || !holder) {
      claimants.register({ claimantId, mode: isFirst ? 'dispatch' : 'final-reconcile', identity })
    }
    // Uses the holder as it was before the registration above. Page A claims first and gets
    // "dispatch"; claiming again, it gets "reconcile-only". Once A is released, page B finds no
    // holder and gets "reconcile-final".
    const isFinal = !holder || (holder.claimantId === claimantId && holder.mode === 'final-reconcile')
    const { claimedAt } = tool.owner
    if (!Number.isSafeInteger(claimedAt)) failBridge('STATE_INVALID', 'the claim has no time')
    // Counts from the claim time kept in the owner, not from the time of this call.
    deadline.arm(identity, claimedAt as number)
    const status = isFirst ? 'dispatch' : isFinal ? 'reconcile-final' : 'reconcile-only'
    return answer({ status, reference, execution })
  }

  // Checks a page's report against the stored intent, rebuilds it with the store's help and
  // records the result. The answer carries the result as the store returned it, which may differ
  // from the one proposed.
  async function report(
    given: ProviderCanvasActionIdentity & { readonly report: unknown },
    hooks: ClaimantHooks & RecordedHooks = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    assertHooks(hooks, ['onRecorded'], ['claimantId'])
    const action = await resolve(identityOf(given))
    const { call, identity, reference } = action
    const { execution, status } = await records.readToolOwner(call)
    // The intent is taken from the stored execution, so without one there is nothing to measure a
    // report against.
    if (!execution) return failBridge('STATE_INVALID', 'the action has no intent')
    const { claimantId, onRecorded } = hooks
    // Applies while the action is claimed. Once it is reported its holder has been forgotten, so a
    // page that repeats its report must not be compared with a holder.
    if (status === 'claimed' && claimantId && claimants.of(identity.actionRef)?.claimantId !== claimantId) {
      failBridge('CLAIMANT_INVALID', 'the page does not hold the action')
    }
    const intent = execution.intent as unknown as ProviderCanvasExecutionIntent
    const claimed = cleanAssistantProviderCanvasToolReportV1(given.report, { intent })
    // The page's own words reach neither the model nor the journal.
    const { requestId, scope } = call
    const told = await canonicalAssistantProviderCanvasReportFromStoreV1({
      report: claimed,
      intent,
      store: records,
      scope,
      requestId,
    })
    // The rebuilt report passes the same check against the intent, because the result and the
    // answer are made from this one and not from the page's.
    const rendererReport = cleanAssistantProviderCanvasToolReportV1(told, { intent })
    const ownResult = createAssistantProviderCanvasOwnerResultV1(rendererReport, intent)
    const { result } = await records.reportToolOwner({ ...ownedCall(action), result: ownResult, now: now() })
    const reported = answer({ status: 'reported', reference, execution, result, rendererReport })
    claimants.forget(identity.actionRef)
    deadline.notify(identity.actionRef, reported)
    // What it records is recorded again by whoever reads the action next.
    void (async () => onRecorded?.(reported))().catch(() => {})
    return reported
  }

  // Reads the stored state first, so an action that ended before the call is noticed. Only then is
  // the wait handed to the deadline.
  async function waitForReport(
    given: ProviderCanvasActionIdentity,
    { signal }: Pick<ExecuteHooks, 'signal'> = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    const action = await resolve(given)
    const { state } = action.tool.owner
    // Pairs each stored state with the status that is handed to the deadline as the immediate one.
    const immediates = { reported: 'reported-readback', claimed: 'reconcile-only', prepared: 'reproject' } as const
    if (!isOneOf(state, ['reported', 'claimed', 'prepared'])) return failBridge('STATE_INVALID', 'nothing to wait for')
    const claimedAt = claimedAtOf(action)
    // The deadline also gets the means to cancel: this ends an unclaimed action and leaves a
    // claimed one to be reconciled. The claim time goes along only for a claimed action.
    return deadline.wait({
      identity: action.identity,
      immediate: immediates[state],
      cancelBeforeClaim: () => cancelBeforeClaim(action.identity),
      ...(state === 'claimed' && claimedAt !== undefined && { claimedAt }),
      ...(signal && { signal }),
    })
  }

  // Writes to the journal only for a rejection. Approval leaves the stored state as it is and
  // returns the reference, and the page still has to claim.
  async function authorize(
    given: ProviderCanvasActionIdentity & { readonly decision: BridgeDecision },
    hooks: RecordedHooks = {},
  ): Promise<ProviderCanvasOwnerResponse> {
    assertHooks(hooks, ['onRecorded'])
    const { decision, ...identity } = given
    const { reference, state } = await resolve(identity)
    if (state.terminal) failBridge('STATE_INVALID', 'the run of the action has ended')
    // Each mode has its own decisions: "auto" fails in a run that asks at each step, and "approve"
    // fails in one that decides by itself.
    const decisions = { 'low-risk-auto': ['auto'], 'ask-each-step': ['approve', 'reject'] } as const
    if (!isOneOf(decision, decisions[reference.assistantModeId])) {
      failBridge('AUTHORIZATION_INVALID', 'the decision does not fit the mode of the run')
    }
    return decision === 'reject'
      ? settleUnclaimed(identity, 'reject', hooks)
      : answer({ status: 'authorized', reference })
  }

  // Gives the stored state as the status, without registering a holder or notifying anyone.
  async function readReference(given: ProviderCanvasActionIdentity): Promise<ProviderCanvasOwnerResponse> {
    const { reference, tool } = await resolve(given)
    return answer({ status: tool.owner.state as ProviderCanvasOwnerResponse['status'], reference })
  }

  return Object.freeze({
    prepare,
    authorize,
    claim,
    report,
    recover,
    cancelBeforeClaim,
    failBeforeClaim,
    // Goes straight to the settlement, without the tests of mode and ended run that authorize
    // makes.
    reject: (given: ProviderCanvasActionIdentity, hooks?: RecordedHooks) => settleUnclaimed(given, 'reject', hooks),
    readReference,
    waitForReport,

    /** Until a page has reported the action, or it has ended without one. */
    async execute(given: CanvasCall, hooks: ExecuteHooks = {}): Promise<ProviderCanvasOwnerResponse> {
      const { onPrepared, signal } = hooks
      assertHooks(hooks, ['onPrepared'])
      const { reference } = await prepare(given)
      // Built from the stored reference, so the wait looks for the action that the store really
      // holds.
      const identity = { scope: given.scope, ...pickMembers(reference, ['actionRef', 'executionKey', 'intentDigest']) }
      try {
        // A page may report while this hook is still running. The report is not lost, because
        // waitForReport reads the journal before it waits.
        await onPrepared?.(reference)
      } catch (error) {
        // If the action could be ended, or had ended already, its result is the answer and the
        // hook's error is dropped. If a page has claimed it or the settlement fails, the hook's
        // error is thrown.
        const settled = await failBeforeClaim(identity).catch(() => null)
        if (settled?.status === 'reported') return settled
        throw error
      }
      return waitForReport(identity, signal && { signal })
    },

    /** A page that is gone may have changed the canvas, so nothing is made up in its place. */
    releaseClaimant(
      claimantId: string,
      reason: 'renderer-destroyed' | 'run-stopped',
      scope?: RunScope,
      actionRef?: string,
    ): { readonly status: 'released' | 'retained'; readonly count: number } {
      const holder = safeId(claimantId || LOCAL_CLAIMANT, LOCAL_ID, 'claimant id')
      if (!isOneOf(reason, ['renderer-destroyed', 'run-stopped'])) failBridge('INVALID', 'unknown reason of a release')
      // A stopped run does not mean that the page is gone. While it holds an action it may still
      // report, so it stays registered and the count is 0.
      if (reason === 'run-stopped' && claimants.holdsAny(holder)) return Object.freeze({ status: 'retained', count: 0 })
      // Only the holder is removed; the journal is not touched. A later claim or recovery that
      // finds no holder can then take over the reconciliation.
      return Object.freeze({ status: 'released', count: claimants.release(holder, scope, actionRef) })
    },

    // Shows how an action stands without taking hold of it. Result and execution are included only
    // once it is reported, and availability only while it is claimed.
    async readRecoveryState(given: ProviderCanvasActionIdentity) {
      const { call, identity, reference } = await resolve(given)
      const { execution, result, status } = await records.readToolOwner(call)
      const { actionRef } = identity
      const attemptRevision = claimants.revisionOf(actionRef)
      // A registered holder is still expected to report; without one, another page can begin to
      // reconcile.
      const availability = claimants.of(actionRef) ? ('waiting-owner' as const) : ('ready-to-reconcile' as const)
      return Object.freeze({
        ...answer({
          status: status as ProviderCanvasOwnerResponse['status'],
          reference,
          ...(status === 'reported' && withoutAbsent({ result, execution })),
        }),
        attemptRevision,
        ...(status === 'claimed' && { availability }),
      })
    },

    async readRunOwnerReferences(scope: RunScope) {
      const state = await readRunState(records, { scope: runScope(scope) })
      // Calls without a canvas action have to be removed first, because making a reference for
      // them fails. A run that cannot be found gives an empty list.
      const owned = state?.tools.filter((tool) => isOfFirstVersion(tool) && tool.owner.state !== 'none') ?? []
      return owned.map((tool) =>
        Object.freeze({ state: tool.owner.state, reference: createAssistantProviderCanvasToolReferenceV1(tool) }),
      )
    },
  })
}

export type ToolRendererBridge = ReturnType<typeof createAssistantProviderToolRendererBridgeV1>
