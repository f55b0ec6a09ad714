/*
 * Stands between the agent's tool execution, the pages that carry out canvas changes and the event
 * log of the run. Executing a tool projects the prepared action into run events; a claim rereads
 * those events under a lease before the bridge hands the action to a page. Reports and recoveries
 * go through the bridge, and a verified result is then noted on the run as an execution reference.
 * The order matters: the authorization and the start must be in the log before a claim can pass.
 * What a page gets back is cut down to what it needs for the change.
 */
import type { ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import type { CallerEventKind, RuntimeEvent } from '../../records/runs/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { readAllPages } from '../../store/page-cursors.ts'
import type { CoreRunStore, RunLease } from '../../store/types.ts'
import { createAssistantProviderCanvasExecutionTruth, type VerifiedReferences } from '../actions/execution-truth.ts'
import type { ReportedAction } from '../evidence/execution-reference.ts'
import { ARRANGE_INTENT_SCHEMA, MOVE_INTENT_SCHEMA } from '../plans/canvas-tool-intent.ts'
import type { ToolOwnerPreparation } from '../schema/tool-owner.ts'
import type { ProviderCanvasActionIdentity, ProviderCanvasOwnerResponse } from './bridge-types.ts'
import { type ExecuteHooks, REFERENCE_SCHEMA, type ToolRendererBridge } from './page-bridge.ts'
import type { ToolOwnerV1 } from './tool-owner.ts'
import type { ToolAnswerV1 } from './tool-request.ts'

// The user's say over the changes that runs of the first catalogue ask for. An action is permitted by events of its run
// alone, and no page gets one without them.

const ATTEMPTS = 4
/**
 * These two codes are written by authorizeInRun and compared by assertAuthorized. An authorization
 * recorded under one does not satisfy a reference of the other mode.
 */
const AUTO = 'provider-canvas-low-risk-auto-authorized'
const BY_USER = 'provider-canvas-user-authorized'
/**
 * An intent schema without an entry here goes to the page under its own name.
 */
const SAFE_SCHEMAS: Readonly<Record<string, string>> = {
  [MOVE_INTENT_SCHEMA]: 'assistant-provider-canvas-safe-move-intent-v1',
  [ARRANGE_INTENT_SCHEMA]: 'assistant-provider-canvas-safe-arrange-intent-v1',
}
/**
 * Taken out of the top level of the intent only; a nested member of the same name would still
 * reach the page.
 */
const OF_CALL = ['requestId', 'providerRunId', 'modelCallRef', 'toolCallId']

type Fault = 'INVALID' | 'UNAVAILABLE' | 'RUN_UNAVAILABLE' | 'CONFIRMATION_INVALID' | 'RESULT_INVALID'

function fail(fault: Fault, text: string, cause?: unknown): never {
  throw codedError(`ASSISTANT_RUNTIME_PRODUCT_${fault}`, text, cause === undefined ? undefined : { cause })
}

export interface CanvasOwnerOptionsV1 {
  readonly runtimeStore: {
    readonly runStore: Pick<
      CoreRunStore,
      'getRun' | 'readEvents' | 'addExecutionReference' | 'addTerminalExecutionReference'
    >
    readonly withProviderLocalToolExecutionLease: RunLease
    readonly withProviderCanvasClaimLease: RunLease
  }
  readonly providerCanvasToolBridge: ToolRendererBridge
  readonly providerToolOwner: ToolOwnerV1
  readonly appendEvent: (
    scope: RunScope,
    kind: CallerEventKind,
    facts?: Pick<RuntimeEvent, 'reasonCode' | 'evidenceDigest' | 'numericEvidence' | 'actionIntent'>,
  ) => Promise<unknown>
  readonly verifiedReferences: VerifiedReferences
  readonly executionTruthWaitMs?: number
}

type Identified = ProviderCanvasActionIdentity

/** What the page may see of an action. Which call of which model it belongs to is not for it. */
function safeExecutionOf(execution: ToolOwnerPreparation): UnknownRecord {
  // The rest of the execution is passed on as it is, so a member added to ToolOwnerPreparation
  // reaches the page unless it is taken out here.
  const { intent: stored, toolGrantDigest: _grant, ...facts } = execution
  const { schema, ...members } = stored
  const intent = Object.fromEntries(Object.entries(members).filter(([key]) => !OF_CALL.includes(key)))
  return {
    schema: 'assistant-provider-canvas-safe-execution-v1',
    ...facts,
    intent: {
      schema: SAFE_SCHEMAS[schema as string] ?? schema,
      ...intent,
      ...(schema === MOVE_INTENT_SCHEMA && { alreadyArranged: false }),
    },
  }
}

/**
 * An answer of 'reported' or 'reproject' leaves the page nothing to carry out, so it gets the
 * reference alone. With any other status a missing execution is an error, not an empty answer.
 */
function pageAnswer({ execution, reference, status }: ProviderCanvasOwnerResponse) {
  if (status === 'reported' || status === 'reproject') return Object.freeze({ status, reference })
  if (!execution) return fail('RESULT_INVALID', 'the claimed action has no execution')
  return Object.freeze({ status, reference, execution: safeExecutionOf(execution) })
}

/**
 * Matches only events that carry the action's reference. The start and rejection events written
 * below carry just a reason code, so they are tied to an action by standing after its last
 * matching event.
 */
const isOfAction =
  (actionRef: string) =>
  ({ actionIntent }: RuntimeEvent): boolean =>
    actionIntent?.schema === REFERENCE_SCHEMA && asRecord(actionIntent).actionRef === actionRef

const identityOf = (scope: RunScope, reference: ProviderCanvasToolReference): Identified => ({
  scope,
  ...pickMembers(reference, ['actionRef', 'executionKey', 'intentDigest']),
})

export function createAssistantProviderCanvasMainOwnerV1(options: CanvasOwnerOptionsV1) {
  const { appendEvent, providerCanvasToolBridge: bridge, providerToolOwner, runtimeStore } = options
  const { executionTruthWaitMs, verifiedReferences } = options
  const { runStore, withProviderCanvasClaimLease, withProviderLocalToolExecutionLease } = runtimeStore
  const truth = createAssistantProviderCanvasExecutionTruth<ProviderCanvasToolReference, Identified>({
    runtimeStore,
    verifiedReferences,
    referenceIdentity: identityOf,
    // Read without a claimant, unlike the recovery that a page asks for below.
    readReported: async (identity) => (await bridge.recover(identity)) as unknown as ReportedAction,
    ...(executionTruthWaitMs !== undefined && { executionTruthWaitMs }),
  })

  // The decisions below search from the end and look at what follows a position, so a log read
  // only in part could hide an approval or a start.
  const readAllRunEvents = (scope: RunScope): Promise<readonly RuntimeEvent[]> =>
    readAllPages(
      (page) => runStore.readEvents({ scope, ...page }),
      () => fail('RUN_UNAVAILABLE', 'the events of the run cannot be read'),
    )

  // Results other than 'verified' leave the run's references alone. Projection, reports and both
  // recovery reads come through here, so the same result can arrive more than once.
  async function noteVerified(scope: RunScope, answer: ProviderCanvasOwnerResponse): Promise<void> {
    if (answer.result?.status !== 'verified') return
    await truth.recordExecutionReference(scope, answer as unknown as ReportedAction)
  }

  /** Once for each action, also when its run has written other events meanwhile. */
  const appendRejectionIfMissing = (scope: RunScope, actionRef: string, ownerReason: string): Promise<void> =>
    atCurrentCursor(ATTEMPTS, async () => {
      // Run and events are read inside the callback, so each time it is called the decision rests
      // on what the log holds then.
      const run = await runStore.getRun({ scope })
      if (!run) fail('RUN_UNAVAILABLE', 'run does not exist')
      // A run that has ended gets no rejection event.
      if (run!.terminal) return
      const reasonCode =
        ownerReason === 'USER_CANCELLED'
          ? 'provider-canvas-owner-cancelled-before-claim'
          : 'user-rejected-provider-canvas-tool'
      const events = await readAllRunEvents(scope)
      // If no event carries the action, findLastIndex gives -1 and the slice starts at 0, so the
      // whole log is searched. With its last event at index 5, the search starts at 6.
      const later = events.slice(events.findLastIndex(isOfAction(actionRef)) + 1)
      const isTold = later.some((event) => event.kind === 'confirmation-rejected' && event.reasonCode === reasonCode)
      if (!isTold) await appendEvent(scope, 'confirmation-rejected', { reasonCode })
    })

  // Can be repeated after an interruption: it appends only what the log still lacks. In
  // 'ask-each-step' the first pass writes the question; a pass after the approval writes the
  // authorization and the start; a further pass finds both and writes nothing.
  async function authorizeInRun(scope: RunScope, reference: ProviderCanvasToolReference): Promise<void> {
    const { actionRef, assistantModeId, intentDigest: evidenceDigest, targetCount } = reference
    const identity = identityOf(scope, reference)
    const facts = { evidenceDigest, numericEvidence: { actionCount: targetCount }, actionIntent: reference }
    const isOwn = isOfAction(actionRef)
    const events = await readAllRunEvents(scope)
    const position = events.findLastIndex(isOwn)
    // The last event that carries the action tells how far it has come; undefined means that the
    // run has none yet.
    const known = events[position]?.kind
    // The check on the position is needed because -1 would make the slice begin at 0, and the
    // start of some other action would count for this one.
    const isFollowedBy = (kind: RuntimeEvent['kind']) =>
      position >= 0 && events.slice(position + 1).some((event) => event.kind === kind)
    const start = (reasonCode: string) => appendEvent(scope, 'execution-started', { reasonCode })

    if (assistantModeId === 'low-risk-auto') {
      // Comes before the events, so when the bridge refuses, nothing is written to the run.
      await bridge.authorize({ ...identity, decision: 'auto' })
      if (known === 'confirmation-required') fail('CONFIRMATION_INVALID', 'the mode of the run has changed')
      if (!known) await appendEvent(scope, 'authorization-recorded', { reasonCode: AUTO, ...facts })
      // `events` was read before the append above, so a new action gets its start here, and so
      // does one whose authorization was written without a start.
      if (!isFollowedBy('execution-started')) await start('provider-canvas-owner-auto-dispatch')
      return
    }
    if (!known) {
      const reasonCode = 'provider-canvas-confirmation-required'
      await appendEvent(scope, 'confirmation-required', { reasonCode, ...facts })
      return
    }
    if (known === 'confirmation-required') {
      // While the user has not answered, a repeated attempt neither asks again nor goes on.
      if (!isFollowedBy('confirmation-approved')) return
      // The application was closed between the user's answer and what follows from it.
      await bridge.authorize({ ...identity, decision: 'approve' })
      // Carries the action's reference again, which makes this its last matching event. The next
      // pass then sees 'authorization-recorded' and checks only for the start.
      await appendEvent(scope, 'authorization-recorded', { reasonCode: BY_USER, ...facts })
      await start('provider-canvas-owner-dispatch')
    } else if (!isFollowedBy('execution-started')) await start('provider-canvas-owner-dispatch')
  }

  async function projectPrepared(
    scope: RunScope,
    reference: ProviderCanvasToolReference,
    onPrepared: ExecuteHooks['onPrepared'],
  ): Promise<void> {
    const identity = identityOf(scope, reference)
    const projected = await withProviderLocalToolExecutionLease({ scope }, async () => {
      const run = await runStore.getRun({ scope })
      // A run that does not exist has no kind either and is blocked in the same way.
      if (run?.kind !== 'model-task') return { status: 'blocked' } as const
      const answer = await bridge.recover(identity)
      // An action that already has its result is not authorized again; only its outcome is copied
      // to the run.
      if (answer.status === 'reported') {
        await noteVerified(scope, answer)
        const reason = answer.result?.reasonCode
        if (reason === 'USER_REJECTED' || reason === 'USER_CANCELLED') {
          await appendRejectionIfMissing(scope, reference.actionRef, reason)
        }
      } else await authorizeInRun(scope, reference)
      // Called after the events are written and still under the lease, so whoever listens can
      // already find the question or the authorization in the log. If the hook throws, the
      // projection fails with it.
      await onPrepared?.(reference)
      return { status: 'projected' } as const
    })
    // The cancellation waits until the lease callback has returned.
    if (projected.status === 'blocked') await bridge.cancelBeforeClaim(identity)
  }

  async function execute(request: unknown, hooks: unknown = {}): Promise<ToolAnswerV1> {
    if (!isPlainObject(hooks)) return fail('INVALID', 'hooks are invalid')
    const { onPrepared, signal }: ExecuteHooks = hooks
    const scope = asRecord(request).scope as RunScope
    let prepared: ProviderCanvasToolReference | undefined
    const answer = await providerToolOwner.execute(request, {
      ...(signal && { signal }),
      async onPrepared(reference) {
        // Kept for the end of execute: a tool that prepares no canvas action leaves it undefined,
        // and its answer is returned without waiting.
        prepared = reference
        await projectPrepared(scope, reference, onPrepared)
      },
    })
    if (!prepared || answer.status !== 'succeeded') return answer
    let told: unknown
    try {
      told = JSON.parse(answer.resultText)
    } catch (cause) {
      return fail('RESULT_INVALID', 'the result of the tool is not JSON', cause)
    }
    // A verified change is answered only when this wait has ended; other outcomes of a successful
    // call, such as one that changed nothing, are returned at once.
    if (asRecord(told).status === 'verified') await truth.awaitVerifiedExecutionTruth(scope, prepared)
    return answer
  }

  // Passes for 'ask-each-step' when question, approval, authorization and start stand in this
  // order. With them at 3, 4, 5 and 6, `position` is 5, `asked` is 3, the approval is looked for
  // at 4 and the start from 6 on.
  function assertAuthorized(events: readonly RuntimeEvent[], reference: ProviderCanvasToolReference): void {
    const refuse = () => fail('CONFIRMATION_INVALID', 'the action has not been authorized')
    const isOwn = isOfAction(reference.actionRef)
    const position = events.findLastIndex((event) => event.kind === 'authorization-recorded' && isOwn(event))
    if (position < 0) refuse()
    const { reasonCode } = events[position]!
    // The last question before the authorization counts, so an approval given before the action
    // was asked about again does not carry over.
    const asked = events
      .slice(0, position)
      .findLastIndex((event) => event.kind === 'confirmation-required' && isOwn(event))
    const isApproved =
      asked >= 0 && events.slice(asked + 1, position).some(({ kind }) => kind === 'confirmation-approved')
    // A mode that is not listed gives undefined and is refused.
    const isPermitted = {
      'low-risk-auto': reasonCode === AUTO,
      'ask-each-step': reasonCode === BY_USER && isApproved,
    }[reference.assistantModeId]
    if (!isPermitted || !events.slice(position + 1).some(({ kind }) => kind === 'execution-started')) refuse()
  }

  async function claim({ claimantId, ...given }: Identified & { readonly claimantId: string }) {
    const scope = runScope(given.scope)
    const claimed = await withProviderCanvasClaimLease({ scope }, async () => {
      // The reference, and with it the mode that decides which events are needed, is read from the
      // bridge and not taken from the page.
      const { reference } = await bridge.readReference(given)
      assertAuthorized(await readAllRunEvents(scope), reference)
      return bridge.claim(given, { claimantId })
    })
    // A blocked claim is turned into a cancellation once the lease callback is over, and the page
    // gets the answer of that cancellation.
    return pageAnswer(claimed.status === 'blocked' ? await bridge.cancelBeforeClaim(given) : claimed)
  }

  /** A stale owner is shown to nobody. */
  const readState = (scope: RunScope, reference: ProviderCanvasToolReference) =>
    bridge.readRecoveryState(identityOf(scope, reference)).catch(() => null)

  type State = NonNullable<Awaited<ReturnType<typeof readState>>>
  const recoveryOf = ({ attemptRevision, availability, reference }: State) =>
    Object.freeze({
      mode: 'receipt-readback-only' as const,
      availability: availability!,
      attemptRevision,
      reference: reference as ProviderCanvasToolReference & JsonObject,
    })

  /** At most one: of several nobody could say which the page shall look at first. */
  async function readTerminalProviderCanvasRecovery(scope: RunScope) {
    const run = await runStore.getRun({ scope })
    // The counterpart of readActiveProviderCanvasRecovery, which answers null for a run that has
    // ended.
    if (!run?.terminal) return null
    const events = await readAllRunEvents(scope)
    const references = new Map<string, ProviderCanvasToolReference>()
    // The owner's references are added to those of the events, so an action that was prepared but
    // never reached the log is settled too.
    const owned = await bridge.readRunOwnerReferences(scope)
    for (const reference of [...events.map((event) => event.actionIntent), ...owned.map((each) => each.reference)]) {
      // Events without an intent or with another schema are passed over. The first reference for
      // an action wins, and those of the events come first.
      if (reference?.schema !== REFERENCE_SCHEMA || references.has(reference.actionRef)) continue
      references.set(reference.actionRef, reference)
    }
    const claimed: State[] = []
    for (const reference of references.values()) {
      const state = await readState(scope, reference)
      // The run is over, so an action that no page has claimed is closed as failed instead of
      // staying open.
      if (state?.status === 'prepared') await bridge.failBeforeClaim(identityOf(scope, reference))
      if (state?.status === 'reported') await noteVerified(scope, state)
      if (state?.status === 'claimed') claimed.push(state)
    }
    return claimed.length === 1 ? recoveryOf(claimed[0]!) : null
  }

  return Object.freeze({
    execute,
    canResumeExecuting: (request: unknown): Promise<boolean> => providerToolOwner.canResumeExecuting(request),
    authorize: (decision: Parameters<ToolRendererBridge['authorize']>[0]) => bridge.authorize(decision),
    rejectProviderCanvasTool: ({
      reference,
      scope,
    }: {
      readonly scope: RunScope
      readonly reference: ProviderCanvasToolReference
    }) =>
      bridge.authorize(
        { ...identityOf(scope, reference), decision: 'reject' },
        { onRecorded: () => appendRejectionIfMissing(scope, reference.actionRef, 'USER_REJECTED') },
      ),
    claimProviderCanvasTool: claim,
    async reportProviderCanvasTool({
      claimantId,
      ...given
    }: Identified & { readonly claimantId: string; readonly report: unknown }) {
      // Runs as the bridge's hook for a recorded report, so the reference on the run follows from
      // the recorded answer and not from what the page sent.
      const onRecorded = (answer: ProviderCanvasOwnerResponse) => noteVerified(given.scope, answer)
      const { reference, status } = await bridge.report(given, { claimantId, onRecorded })
      return Object.freeze({ status, reference })
    },
    recoverProviderCanvasTool: async ({ claimantId, ...given }: Identified & { readonly claimantId: string }) =>
      pageAnswer(await bridge.recover(given, { claimantId })),
    releaseProviderCanvasToolClaim: async (release: {
      readonly claimantId: string
      readonly reason: 'renderer-destroyed' | 'run-stopped'
      readonly scope?: RunScope
      readonly actionRef?: string
    }) => bridge.releaseClaimant(release.claimantId, release.reason, release.scope, release.actionRef),
    readTerminalProviderCanvasRecovery,
    async readActiveProviderCanvasRecovery(scope: RunScope, reference: ProviderCanvasToolReference) {
      const run = await runStore.getRun({ scope })
      if (!run || run.terminal || reference.schema !== REFERENCE_SCHEMA) return null
      const state = await readState(scope, reference)
      if (state?.status === 'reported') await noteVerified(scope, state)
      return state?.status === 'claimed' ? recoveryOf(state) : null
    },
  })
}
