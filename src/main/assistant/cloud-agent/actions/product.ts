/*
 * Runs a tool call through confirmation, authorization and the page's work, and returns a
 * reference to the outcome, not the outcome itself. Execution first looks for a recorded preclaim
 * outcome, then prepares the action, records two progress events, publishes the action and rereads
 * the owner's state until a report stands. Claims, reports and decisions arrive through the other
 * methods and wake that loop. The waiters are just a shortcut held in memory; decisions rest on
 * what the stores say, so a lost wake costs time and not correctness.
 */
import {
  ACTION_REFERENCE_SCHEMA,
  cleanAssistantProviderCanvasRecoveryV2,
  type ProviderCanvasActionReference,
  type ProviderCanvasConfirmation,
  type ProviderCanvasRecovery,
  RECOVERY_SCHEMA,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import { CREATE_NODE_TOOL_NAME } from '../catalogue/tool-names.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import { IDENTITY_KEYS } from '../plans/plan-fields.ts'
import { OWNER_SCHEMA } from '../records/owners/owner-types.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { CanvasActionReference, ToolOwnerIdentity } from '../types.ts'
import type { ActionFamilies, ReportReaders } from './action-families.ts'
import { createAssistantProviderCanvasProductReferenceV2 } from './action-references.ts'
import { findActiveCall, hasAssistantProviderCanvasProductPortsV2, readRunEvents } from './action-stores.ts'
import type { ConfirmationDecision } from './confirmation-owner.ts'
import { ACTION_FAMILIES } from './family-table.ts'
import {
  type ActionAnswer,
  type CanvasMainOwnerOptions,
  createAssistantProviderCanvasActionMainOwnerV2,
} from './main-owner.ts'

// Leads one tool's calls from their acceptance to the model's answer: it waits for the user and for the page, and lets the
// page begin only once the run itself says that the action is permitted.

const FAMILY = 'ASSISTANT_PROVIDER_CANVAS_PRODUCT_V2_'
const MAX_ATTEMPTS = 4
/** Another window or process may have reported meanwhile. */
const READ_AGAIN_AFTER = 500
/**
 * Written in this order. A claim needs both events, so a run that holds just the first does not
 * yet let the page begin.
 */
const PROGRESS = ['authorization-recorded', 'execution-started'] as const

export const RESULT_REFERENCE = 'assistant-provider-canvas-result-reference-v2'
export const PRECLAIM_REFERENCE = 'assistant-provider-canvas-preclaim-result-reference-v2'

/**
 * The first form points at a reported action by its owner's identity. The second names a call that
 * ended before any claim, and its digest pins which recorded outcome is meant.
 */
export type ActionResultReference =
  | { readonly protocol: typeof RESULT_REFERENCE; readonly identity: ToolOwnerIdentity }
  | {
      readonly protocol: typeof PRECLAIM_REFERENCE
      readonly identity: AcceptedToolIdentity
      readonly outcomeDigest: string
    }

export interface ExecutionHooks {
  readonly signal?: AbortSignal
  /** Shows the page what it must see: the question to the user, then the permitted action. */
  readonly onPrepared?: (reference: ProviderCanvasConfirmation | ProviderCanvasActionReference) => unknown
}

function fail(reason: string): never {
  throw codedError(`${FAMILY}INVALID`, reason)
}

/** The page may have changed the canvas. */
function failUncertain(reason: string): never {
  throw recoveryError(`${FAMILY}RECOVERY_REQUIRED`, reason)
}

/**
 * The key set must match exactly. The protocol is checked and then dropped, so the result holds
 * the identity fields alone, with the scope normalized by runScope.
 */
function cleanRequest(value: unknown): AcceptedToolIdentity {
  const given = exactRecord(value, ['protocol', ...IDENTITY_KEYS], () => fail('tool request is invalid'))
  if (given.protocol !== 'assistant-provider-tool-request-v2') fail('tool request has another protocol')
  const scope = runScope(given.scope)
  return Object.freeze({ ...pickMembers(given, IDENTITY_KEYS), scope } as AcceptedToolIdentity)
}

/**
 * Answers come in two shapes. One wraps a ready reference; one with a schema carries the fields
 * itself and calls the intent digest planDigest, so it is renamed here.
 */
function referenceOfAnswer(answer: ActionAnswer): CanvasActionReference {
  if ('reference' in answer && !('schema' in answer)) return answer.reference
  const { actionGrantDigest, actionRef, executionKey, planDigest, scope } =
    answer as unknown as CanvasActionReference & {
      readonly planDigest: string
    }
  return { scope, actionRef, executionKey, intentDigest: planDigest, actionGrantDigest }
}

/** Wakes those who wait for a run. They only ever read again. */
function createWaiters() {
  // Keyed by scope digest, because equal scopes may be different objects. A set is removed with
  // its last waiter, so finished runs leave nothing behind.
  const waiters = new Map<string, Set<() => void>>()
  return {
    wake(scope: RunScope): void {
      for (const resolve of waiters.get(scopeDigest(scope)) ?? []) resolve()
    },
    async wait(scope: RunScope, signal: AbortSignal | undefined): Promise<void> {
      // An abort that has already happened fires no event, so it must be tested before the
      // listener is added.
      if (signal?.aborted) return
      const key = scopeDigest(scope)
      const woken = defer()
      const wakeUp = () => woken.resolve()
      const waiting = waiters.get(key) ?? new Set()
      // Registration has no await before it, so a wake during this call is not lost. A wake
      // between the caller's last read and this call is missed, and the timer limits that delay to
      // about 500 ms.
      waiters.set(key, waiting.add(wakeUp))
      const timer = setTimeout(wakeUp, READ_AGAIN_AFTER)
      signal?.addEventListener('abort', wakeUp, { once: true })
      try {
        await woken.promise
      } finally {
        // Whichever of wake, timer or abort came first, the other two are undone here; otherwise
        // listeners would pile up on a signal that lives through many waits.
        clearTimeout(timer)
        signal?.removeEventListener('abort', wakeUp)
        waiting.delete(wakeUp)
        if (waiting.size === 0) waiters.delete(key)
      }
    },
  }
}

export function createAssistantProviderCanvasProductV2(
  options: CanvasMainOwnerOptions,
  families: ActionFamilies = ACTION_FAMILIES,
) {
  const { clock = Date.now, runtimeStore, toolName = CREATE_NODE_TOOL_NAME } = options
  if (!hasAssistantProviderCanvasProductPortsV2(runtimeStore)) fail('stores are incomplete')
  const owner = createAssistantProviderCanvasActionMainOwnerV2(options, families)
  const { providerProcessRuns: records, runStore, withProviderLocalToolExecutionLease } = runtimeStore
  const { capabilityId } = getAssistantToolCapabilityV2(toolName)!
  const { wait, wake } = createWaiters()

  const readEvents = (scope: RunScope) => readRunEvents(runStore, scope, fail)

  // Read afresh at each call: a missing, ended or stopping run counts as not working, and so does
  // an aborted signal.
  async function isWorking(scope: RunScope, signal: AbortSignal | undefined): Promise<boolean> {
    const run = await runStore.getRun({ scope })
    return Boolean(run) && !run!.terminal && !run!.stopIntent && !signal?.aborted
  }

  async function findAction(reference: CanvasActionReference) {
    const found = await records.findToolOwnerV2(reference)
    return found.status === 'found' ? found : fail('action is unavailable')
  }

  /** To work the plan out again at every look would keep the process busy for as long as the user thinks. */
  async function untilAnswered(
    { expiresAt, goalRevision, scope, summaryDigest }: ProviderCanvasConfirmation,
    signal: AbortSignal | undefined,
  ): Promise<void> {
    // Returns no verdict: the caller asks the owner again whatever ended the wait. It ends on an
    // answer, a changed goal revision, an ended or stopping run, an abort or expiry. With
    // expiresAt 1000, a clock of 999 keeps waiting and 1000 does not.
    let isOpen = true
    while (isOpen) {
      await wait(scope, signal)
      const run = await runStore.getRun({ scope })
      const isAsking = run?.goal.revision === goalRevision && !run.terminal && !run.stopIntent && !signal?.aborted
      const isAnswered = async () =>
        (await readEvents(scope)).some(
          ({ evidenceDigest, kind }) => evidenceDigest === summaryDigest && kind !== 'confirmation-required',
        )
      isOpen = isAsking && clock() < expiresAt && !(await isAnswered())
    }
  }

  const preclaimResult = (identity: AcceptedToolIdentity, outcomeDigest: string): ActionResultReference =>
    deepFreeze({ protocol: PRECLAIM_REFERENCE, identity, outcomeDigest })

  /** The outcome of an earlier attempt that changed nothing. */
  async function replayPreclaim(call: AcceptedToolIdentity): Promise<ActionResultReference | null> {
    const answer = await records.read({ scope: call.scope, requestId: call.requestId })
    if (answer.status !== 'ok') return null
    const { identity, providerRunId, tools } = answer.state
    // The request id alone does not settle ownership: scope, model call and provider run must
    // agree too. A mismatch, or more than one matching tool, gives null, and execution goes on as
    // if no outcome were recorded.
    const isOwn =
      sameCanonical(identity.scope, call.scope) &&
      identity.requestId === call.requestId &&
      identity.modelCallRef === call.modelCallRef &&
      providerRunId === call.providerRunId
    const [tool, ...others] = tools.filter(({ preclaim, toolCallId }) => toolCallId === call.toolCallId && preclaim)
    if (!isOwn || !tool || others.length > 0) return null
    const outcomeDigest = tool.preclaim!.outcomeDigest as string
    const outcome = await records.readToolPreclaimOutcomeV2({ ...call, outcomeDigest })
    return preclaimResult(call, outcome.outcomeDigest)
  }

  /** Only what the owner can prove becomes an answer that nothing was changed. */
  async function recordPreclaim(call: AcceptedToolIdentity): Promise<ActionResultReference> {
    const preclaimOwner = { readOutcome: owner.readPreclaimOutcome }
    const answer = await records.recordToolPreclaimOutcomeV2({ ...call, now: clock() }, { preclaimOwner, runtimeStore })
    return preclaimResult(call, answer.outcome.outcomeDigest)
  }

  // Derived from its content, so a repeated attempt arrives at the same id and finds the earlier
  // event instead of adding a second one.
  const eventIdOf = (kind: string, referenceDigest: string) =>
    `product-v2-${digest('product-v2-event', { kind, referenceDigest }).slice(0, 48)}`

  async function recordProgress(
    reference: ProviderCanvasActionReference,
    kind: (typeof PROGRESS)[number],
  ): Promise<void> {
    const { referenceDigest: evidenceDigest, scope } = reference
    const eventId = eventIdOf(kind, evidenceDigest)
    // The run and its events are read inside the callback, so a repeated attempt works with the
    // new cursor and sees what another writer added. MAX_ATTEMPTS is the bound handed over.
    await atCurrentCursor(MAX_ATTEMPTS, async () => {
      const run = await runStore.getRun({ scope })
      if (!run || run.terminal || run.stopIntent || run.kind !== 'model-task') return fail('run takes no actions')
      const written = (await readEvents(scope)).filter((event) => event.eventId === eventId)
      if (written.length > 0) {
        const [event, ...others] = written
        // An event already there makes this a no-op, provided it says the same. For an
        // authorization the whole stored reference must match too, as claims are later checked
        // against it.
        const isSame =
          others.length === 0 &&
          event!.kind === kind &&
          event!.evidenceDigest === evidenceDigest &&
          (kind !== 'authorization-recorded' || sameCanonical(event!.actionIntent ?? null, reference))
        return isSame ? undefined : fail('recorded authorization changed')
      }
      const facts = { eventId, scope, goalRevision: run.goal.revision, kind, at: clock(), evidenceDigest }
      const reasonCode = `provider-canvas-v2-${kind}`
      // The authorization event alone carries the full reference; readRecoveries finds past
      // actions through it.
      const event = { ...facts, reasonCode, ...(kind === 'authorization-recorded' && { actionIntent: reference }) }
      // Expecting the cursor read above ties the append to the state that was just checked.
      await runStore.appendEvent({ expected: run.cursor, event })
    })
  }

  /** From here on the page may claim the action. */
  async function projectAuthorized(reference: CanvasActionReference): Promise<ProviderCanvasActionReference> {
    // The reference is rebuilt from the stored owner, so the events describe what was recorded and
    // not what the caller passed in.
    const action = createAssistantProviderCanvasProductReferenceV2((await findAction(reference)).owner)
    // Both events are written under one lease for the scope. A blocked lease means that stopping
    // came first, and then no action is handed to the page.
    const answer = await withProviderLocalToolExecutionLease({ scope: action.scope }, async () => {
      for (const kind of PROGRESS) await recordProgress(action, kind)
      return { status: 'recorded' } as const
    })
    return answer.status === 'blocked' ? fail('authorization follows stop') : action
  }

  // Callers that have already read the run's events pass them in, which saves a second read.
  async function assertProjected(reference: CanvasActionReference, given?: readonly RuntimeEvent[]): Promise<void> {
    const action = createAssistantProviderCanvasProductReferenceV2((await findAction(reference)).owner)
    const events = (given ?? (await readEvents(action.scope))).filter(
      ({ evidenceDigest }) => evidenceDigest === action.referenceDigest,
    )
    // Exactly one authorization must stand for this digest, equal in full to the rebuilt
    // reference, beside a started event. With none, null is compared with the action and the check
    // fails.
    const [authorized, ...others] = events.filter(({ kind }) => kind === 'authorization-recorded')
    const isRecorded =
      others.length === 0 &&
      sameCanonical(authorized?.actionIntent ?? null, action) &&
      events.some(({ kind }) => kind === 'execution-started')
    if (!isRecorded) fail('action has no durable authorization')
  }

  async function execute(request: unknown, hooks: ExecutionHooks = {}): Promise<ActionResultReference> {
    const { onPrepared, signal } = hooks
    const call = cleanRequest(request)
    const { scope } = call
    const replay = await replayPreclaim(call)
    if (replay) return replay
    let published: string | undefined
    async function publish(key: string, reference: Parameters<NonNullable<typeof onPrepared>>[0]): Promise<void> {
      // The preparing loop may meet the same open question many times; the key keeps it from being
      // shown again. It is remembered after the hook has finished, so a hook that throws does not
      // count as shown.
      if (key === published) return
      await onPrepared?.(reference)
      published = key
    }

    async function prepare(): Promise<ActionAnswer | ActionResultReference> {
      for (;;) {
        if (!(await isWorking(scope, signal))) fail('execution was interrupted before anything was granted')
        let answer
        // A failed preparation may still end as a recorded outcome. If recording fails as well,
        // the first error is the one thrown.
        try {
          answer = await owner.prepare(call)
        } catch (error) {
          // The failure itself says more than that nothing could be proven.
          return recordPreclaim(call).catch(() => Promise.reject(error))
        }
        if (answer.status === 'rejected') return recordPreclaim(call)
        if (answer.status !== 'waiting-confirmation') return answer as ActionAnswer
        const reference = answer.reference as ProviderCanvasConfirmation
        await publish(reference.summaryDigest, reference)
        // Waiting ends without saying how, so the loop checks the run and prepares again; that
        // pass finds the decision, a new question or a refusal.
        await untilAnswered(reference, signal)
      }
    }

    const prepared = await prepare()
    // Just the preclaim reference has a protocol key, which tells a finished call from an action
    // that goes on.
    if ('protocol' in prepared) return prepared as ActionResultReference
    if (prepared.status === 'recovery-required') failUncertain('action needs reconciliation')
    // States beyond "prepared" are let through because an earlier execution may have got further;
    // the loop below sorts them out.
    if (!isOneOf(prepared.status, ['prepared', 'reported', 'reconcile-only', 'reconcile-final'])) {
      fail('action has an unusable state')
    }
    const reference = referenceOfAnswer(prepared as ActionAnswer)
    const found = await findAction(reference)
    if (!found.current) fail('a historical action cannot continue the current model')
    // Authorization is recorded before the page sees the action, since a claim made without those
    // events is refused.
    const action = await projectAuthorized(reference)
    await publish(action.referenceDigest, action)

    for (;;) {
      let state = await owner.recover(reference)
      const isWorkingStill = await isWorking(scope, signal)
      // The page may have claimed the action between the first look and the stop.
      if (!isWorkingStill) state = await owner.recover(reference)
      // Tested before the deadline and the interruption, so a report that stands is returned even
      // when the run has stopped or time is up.
      if (state.status === 'reported') {
        return deepFreeze({ protocol: RESULT_REFERENCE, identity: (await findAction(reference)).identity })
      }
      if (isOneOf(state.status, ['recovery-required', 'reconcile-final'])) {
        failUncertain('the execution already under way needs reconciliation')
      }
      if (clock() >= found.owner.grant.reportDeadline) failUncertain('the page did not report in time')
      if (!isWorkingStill) {
        // "Prepared" means that the page has not claimed the action, so this is a plain failure.
        // In a later state the canvas may have changed, and the error asks for recovery.
        if (state.status === 'prepared') fail('execution was interrupted before the page began')
        failUncertain('execution was interrupted')
      }
      await wait(scope, signal)
    }
  }

  const waking = async <Result>(scope: RunScope, work: Promise<Result>): Promise<Result> => {
    try {
      return await work
    } finally {
      // Waiters are woken on failure too, because work that threw may still have changed the
      // stored state.
      wake(scope)
    }
  }

  return Object.freeze({
    schema: 'assistant-provider-canvas-product-v2',
    execute,

    /** Whether an execution that was torn down may be taken up again. */
    async canResumeExecuting(request: unknown): Promise<boolean> {
      // A malformed request or a failed read answers false, so callers need no error handling and
      // nothing is resumed on doubt.
      try {
        const call = cleanRequest(request)
        const { requestId, scope } = call
        const tool = findActiveCall(await records.read({ scope, requestId }), call)
        const start = await records.readStartDescriptor({ scope, requestId })
        const isSecond = start.status === 'ok' && start.descriptor.toolCatalogVersion === CATALOG_V2
        // A tool with no owner yet qualifies as well as one owned under this schema; an owner of
        // another schema does not.
        const isOwn = tool?.owner.state === 'none' || tool?.owner.schema === OWNER_SCHEMA
        return isSecond && tool?.executionState === 'executing' && isOwn
      } catch {
        return false
      }
    },

    claim: (reference: CanvasActionReference) =>
      waking(
        reference.scope,
        assertProjected(reference).then(() => owner.claim(reference)),
      ),
    report: (reference: CanvasActionReference, report: unknown, readers?: ReportReaders) =>
      waking(reference.scope, owner.report(reference, report, readers)),
    recover: owner.recover,
    decideConfirmation: (decision: ConfirmationDecision) => waking(decision.scope, owner.decideConfirmation(decision)),

    async readRecoveries(given: RunScope): Promise<readonly ProviderCanvasRecovery[]> {
      const scope = runScope(given)
      const events = await readEvents(scope)
      const actions = new Set<string>()
      const recoveries: ProviderCanvasRecovery[] = []
      for (const { actionIntent, kind } of events) {
        // Runs hold events of other tools too; capabilityId limits the list to the tool this
        // product was made for.
        const isOwn =
          kind === 'authorization-recorded' &&
          actionIntent?.schema === ACTION_REFERENCE_SCHEMA &&
          actionIntent.capabilityId === capabilityId
        if (!isOwn) continue
        // An actionRef met twice, or an intent from another scope, fails the entire read, since no
        // choice between them could be justified.
        if (!sameCanonical(actionIntent.scope, scope) || actions.has(actionIntent.actionRef)) {
          fail('ambiguous authorization')
        }
        actions.add(actionIntent.actionRef)
        const keys = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const
        const reference = pickMembers(actionIntent, keys)
        await assertProjected(reference, events)
        // Other states are left out; the list offers just those actions whose owner says final
        // reconciliation is due.
        if ((await owner.recover(reference)).status !== 'reconcile-final') continue
        const recovery = { schema: RECOVERY_SCHEMA, reference: actionIntent, availability: 'ready-to-reconcile' }
        recoveries.push(cleanAssistantProviderCanvasRecoveryV2(recovery))
      }
      return Object.freeze(recoveries)
    },
  })
}

export type CanvasProduct = ReturnType<typeof createAssistantProviderCanvasProductV2>
