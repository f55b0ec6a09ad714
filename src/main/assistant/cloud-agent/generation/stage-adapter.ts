/*
 * Carries one generation plan from confirmation to a recorded outcome, and lets only the holder of
 * the claim start a paid run. execute joins a run already going for the action; otherwise the
 * stored state decides whether to replay an ended run, admit a new one or follow a known task.
 * admit obtains confirmation and claim, pay calls the execution owner, and record reads back each
 * state it writes. The claim must be stored before payment and the task before the result. Where
 * the records fail, the answer is 'needs-reconcile', not a second attempt.
 */
import type { NodeExecutionRequest } from '#shared/generation/requests/types.ts'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, matches } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { copyAssistantCanvasQueryDataV2 } from '../../context/cloud-captures/capture-rules.ts'
import {
  cleanGenerationOutcomeProof,
  cleanGenerationOwnerResultV2,
  cleanGenerationProgressV2,
  type GenerationOutcomeProof,
  type GenerationOwnerResult,
  isMaterializedFor,
} from '../plans/generation-outcome.ts'
import {
  failGeneration,
  GENERATION_ID,
  type GenerationPlan,
  generationExecutionRequestV2,
  readGenerationPlanV2,
} from '../plans/generation-plan.ts'
import { sameCanonical } from '../schema/fields.ts'

// One plan, one paid run. What was written decides whether anything may be sent; in doubt nothing is, and the doubt is
// told as such.

export const RESULT_SCHEMA = 'assistant-provider-canvas-generation-result-v2'

/**
 * A run in one of these states has ended: it is replayed without a new claim or execution.
 */
const TERMINAL = ['verified', 'failed', 'rejected'] as const
const STATUSES = ['claimed', 'accepted', 'materialized', 'needs-reconcile', ...TERMINAL] as const
const MAX_STATE_BYTES = 2_097_152

type Status = (typeof STATUSES)[number]

export interface AdapterState {
  readonly planDigest: string
  readonly status: Status
  readonly taskId?: string
  readonly result?: GenerationOwnerResult
  readonly proof?: GenerationOutcomeProof
  readonly reasonCode?: string
}

/** Whoever writes down how far the run has come. */
export interface GenerationAuthority {
  /** Null: nothing paid has begun. */
  readonly read: (plan: GenerationPlan) => Promise<unknown>
  readonly verifyCurrent: (plan: GenerationPlan) => Promise<boolean>
  readonly readConfirmation: (plan: GenerationPlan, confirmationId?: string) => Promise<unknown>
  /** True only for the one call that has taken the paid submission, and has written so. */
  readonly claim: (plan: GenerationPlan) => Promise<boolean>
  readonly record: (plan: GenerationPlan, state: AdapterState) => Promise<void>
}

export interface GenerationExecutionInput {
  readonly plan: GenerationPlan
  readonly request: NodeExecutionRequest
  readonly onRuntimeTask: (progress: unknown) => void
}

export interface AdapterNeeds {
  readonly authority: GenerationAuthority
  readonly executionOwner: { readonly execute: (input: GenerationExecutionInput) => Promise<unknown> }
}

export interface AdapterResult {
  readonly schema: typeof RESULT_SCHEMA
  readonly actionId: string
  readonly nodeRef: string
  readonly kind: GenerationPlan['kind']
  /**
   * 'claimed' and 'accepted' exist in the records alone; a caller who meets one gets another
   * status. 'awaiting-confirmation' is the reverse, an answer that is not recorded.
   */
  readonly status: Exclude<Status, 'claimed' | 'accepted'> | 'awaiting-confirmation'
  readonly reasonCode: string
  readonly taskId?: string
}

interface AdapterOptions {
  readonly recoverOnly?: boolean
  readonly confirmationId?: string
}

function cleanOptions(value: unknown): AdapterOptions {
  const invalid = () => failGeneration('invalid-execution-options')
  const options = exactRecord(copyAssistantCanvasQueryDataV2(value, 4096), [], invalid, [
    'recoverOnly',
    'confirmationId',
  ])
  const { confirmationId, recoverOnly } = options
  const areSound =
    isOneOf(recoverOnly, [undefined, true, false]) &&
    (confirmationId === undefined || matches(confirmationId, /^confirm-[0-9a-f]{48}$/))
  return areSound ? (options as AdapterOptions) : invalid()
}

/**
 * States pass here both before they are written and after they are read. 'claimed' may lack a
 * taskId, 'accepted' may not, 'materialized' needs a result as well, and 'verified' needs a proof
 * that fits the plan and task.
 */
function cleanState(value: unknown, plan: GenerationPlan): AdapterState {
  const invalid = () => failGeneration('invalid-state')
  const copy = copyAssistantCanvasQueryDataV2(value, MAX_STATE_BYTES)
  const facts = ['taskId', 'result', 'proof', 'reasonCode'] as const
  const state = exactRecord(copy, ['planDigest', 'status'], invalid, facts) as unknown as AdapterState
  const { planDigest, proof, result, status, taskId } = state
  const needsTask = isOneOf(status, ['accepted', 'materialized', 'verified'])
  const isSound =
    planDigest === plan.planDigest &&
    isOneOf(status, STATUSES) &&
    (taskId === undefined ? !needsTask : matches(taskId, GENERATION_ID)) &&
    (status !== 'materialized' || result !== undefined)
  if (!isSound) invalid()
  if (status === 'verified') cleanGenerationOutcomeProof(proof, plan, taskId)
  return deepFreeze(state)
}

export function createAssistantProviderCanvasGenerationV2({ authority, executionOwner }: AdapterNeeds) {
  // Covers only the runs in progress in this instance; beyond it, the claim in the records has to
  // prevent a second run.
  const running = new Map<string, { readonly planDigest: string; readonly result: Promise<AdapterResult> }>()

  function answer(
    { actionId, kind, query }: GenerationPlan,
    status: AdapterResult['status'],
    reasonCode: string,
    taskId?: string,
  ): AdapterResult {
    const { nodeRef } = query
    return Object.freeze(
      withoutAbsent({ schema: RESULT_SCHEMA, actionId, nodeRef, kind, status, reasonCode, taskId } as const),
    ) as AdapterResult
  }
  const uncertain = (plan: GenerationPlan, reasonCode: string, taskId?: string) =>
    answer(plan, 'needs-reconcile', reasonCode, taskId)

  // Null comes only from an absent record. A damaged one throws, so it cannot pass for a fresh
  // start and be paid again.
  async function readState(plan: GenerationPlan): Promise<AdapterState | null> {
    const stored = await authority.read(plan)
    return stored === null || stored === undefined ? null : cleanState(stored, plan)
  }

  async function record(plan: GenerationPlan, facts: Omit<AdapterState, 'planDigest'>): Promise<void> {
    const proposed = cleanState(withoutAbsent({ planDigest: plan.planDigest, ...facts }), plan)
    await authority.record(plan, proposed)
    // A write that raised no error is not yet proof. A different state read back throws, which
    // reaches the caller as 'needs-reconcile'.
    if (!sameCanonical(await readState(plan), proposed)) failGeneration('durable-stage-readback-mismatch')
  }

  const replay = (plan: GenerationPlan, state: AdapterState | null, reasonCode: string): AdapterResult | null =>
    state && isOneOf(state.status, TERMINAL)
      ? answer(plan, state.status, state.reasonCode ?? reasonCode, state.taskId)
      : null

  /** Null once this very call may pay. */
  async function admit(plan: GenerationPlan, confirmationId: string | undefined): Promise<AdapterResult | null> {
    // Refusals in admit are answered but not recorded, so a later call may try the same plan
    // again.
    if (!(await authority.verifyCurrent(plan))) return answer(plan, 'rejected', 'stale-target-or-permission')
    const invalid = () => failGeneration('invalid-state')
    const confirmation = exactRecord(
      await authority.readConfirmation(plan, confirmationId),
      ['status', 'planDigest'],
      invalid,
    )
    if (confirmation.planDigest !== plan.planDigest) invalid()
    if (confirmation.status === 'pending') return answer(plan, 'awaiting-confirmation', 'paid-confirmation-required')
    if (confirmation.status === 'rejected') return answer(plan, 'rejected', 'user-declined')
    if (confirmation.status !== 'confirmed') invalid()
    // The target may have changed while the confirmation was read, so it is checked again right
    // before the claim.
    if (!(await authority.verifyCurrent(plan))) return answer(plan, 'rejected', 'target-changed-before-claim')
    const isOurs = await authority.claim(plan)
    const state = await readState(plan)
    // Without the claim nothing is sent: a run that has ended is replayed, and any other state is
    // reported as uncertain, with its task if known.
    if (!isOurs) {
      return replay(plan, state, 'claim-not-acquired') ?? uncertain(plan, 'claim-not-acquired', state?.taskId)
    }
    // Even the holder of the claim pays only if the records show 'claimed' without a task.
    // Otherwise a crash after payment could leave no trace of it.
    return state?.status === 'claimed' && state.taskId === undefined ? null : failGeneration('claim-not-durable')
  }

  /** Writes down the run's task as soon as the service has named it. */
  function followTask(plan: GenerationPlan, known: string | undefined) {
    const inTurn = createQueue()
    // isUnsure is never reset: one foreign or malformed report, or one failed write, makes the
    // whole run uncertain.
    const task = { id: known, isUnsure: false }
    let lastWrite: Promise<void> = Promise.resolve()
    function note(progress: unknown): void {
      if (task.isUnsure) return
      try {
        const { kind, nodeId, taskId } = cleanGenerationProgressV2(progress)
        // While no id is known, taskId is compared with itself and passes; afterwards only the
        // same id does. If A is known, a report of B makes the run unsure.
        const isOwn = nodeId === plan.nodeId && kind === plan.kind && isOneOf(task.id ?? taskId, [taskId])
        if (!isOwn || !matches(taskId, GENERATION_ID)) failGeneration('invalid-progress')
        if (task.id !== undefined) return
        // Set before the write is done, so a repeated report in the meantime matches it and queues
        // no second write.
        task.id = taskId
        lastWrite = inTurn(() => record(plan, { status: 'accepted', taskId: taskId! })).catch(() => {
          task.isUnsure = true
        })
      } catch {
        task.isUnsure = true
      }
    }
    return { task, note, settled: () => lastWrite }
  }

  /** Whoever sees the result on the saved canvas proves it; nothing more is paid for that. */
  const awaitSaved = (plan: GenerationPlan, taskId: string): AdapterResult =>
    answer(plan, 'materialized', 'awaiting-formal-save-readback', taskId)

  async function pay(plan: GenerationPlan, knownTask: string | undefined): Promise<AdapterResult> {
    const request = generationExecutionRequestV2(plan, knownTask)
    const { note, settled, task } = followTask(plan, knownTask)
    let result: GenerationOwnerResult
    try {
      result = cleanGenerationOwnerResultV2(await executionOwner.execute({ plan, request, onRuntimeTask: note }))
    } catch {
      // An error or a malformed result does not tell whether anything was paid. As upstreamCalled
      // is absent, this ends below as 'execution-outcome-unknown'.
      result = { ok: false }
    }
    // A failed write sets isUnsure only once it has settled, so the flag must not be judged
    // earlier.
    await settled()
    const { nodeId, kind } = plan
    // Some runs name their task only at their end. It is kept also when they have failed: it may have been paid for.
    if (!task.isUnsure && task.id === undefined && result.upstreamCalled !== false && result.taskId !== undefined) {
      // The late id takes the same checks and the same write as live progress, hence the second
      // wait.
      note({ nodeId, kind, taskId: result.taskId })
      await settled()
    }
    const { id: taskId } = task
    // No outcome is recorded here, so the last stored state stays and its task, if it has one, can
    // still be recovered.
    if (task.isUnsure) return uncertain(plan, 'task-stage-not-verified', taskId)
    if (!result.ok) {
      // A terminal disposition is final, and upstreamCalled false means that nothing was sent;
      // every other failure stays open. 'needs-reconcile' is not in TERMINAL, so a later
      // recoverOnly call can go on with the recorded task.
      const [status, reasonCode] =
        result.taskDisposition === 'terminal'
          ? (['failed', 'formal-task-failed'] as const)
          : result.upstreamCalled === false
            ? (['rejected', 'formal-admission-rejected'] as const)
            : (['needs-reconcile', 'execution-outcome-unknown'] as const)
      await record(plan, { status, reasonCode, ...(taskId !== undefined && { taskId }) })
      return answer(plan, status, reasonCode, taskId)
    }
    // Success counts only for this plan, this task and the very execution identity that was
    // requested. On a mismatch no result is recorded.
    const isOurs =
      taskId !== undefined &&
      isMaterializedFor(result, plan, taskId) &&
      canonicalJson(result.executionIdentity) === canonicalJson(request.executionIdentity)
    if (!isOurs) return uncertain(plan, 'materialized-result-identity-mismatch', taskId)
    await record(plan, { status: 'materialized', taskId, result })
    return awaitSaved(plan, taskId)
  }

  async function run(plan: GenerationPlan, { confirmationId, recoverOnly }: AdapterOptions): Promise<AdapterResult> {
    const state = await readState(plan)
    const ended = replay(plan, state, 'durable-terminal-replay')
    if (ended) return ended
    if (!state) {
      if (recoverOnly) return uncertain(plan, 'execution-not-found')
      return (await admit(plan, confirmationId)) ?? pay(plan, undefined)
    }
    const { status, taskId } = state
    if (status === 'materialized') return awaitSaved(plan, taskId!)
    // An unfinished run is not resumed by an ordinary call; only recoverOnly may follow its task.
    if (!recoverOnly) return uncertain(plan, 'existing-execution-readback-only', taskId)
    // A claim without a task id may have been paid or not, so nothing is sent.
    return taskId === undefined ? uncertain(plan, 'submitted-task-identity-unknown') : pay(plan, taskId)
  }

  return Object.freeze({
    /** Never fails once it has begun: a failure of the records is an uncertain outcome. */
    async execute(given: unknown, options: unknown = {}): Promise<AdapterResult> {
      const plan = readGenerationPlanV2(given)
      const cleaned = cleanOptions(options)
      const { actionId, planDigest, scope } = plan
      // The key leaves out the plan digest, so a changed plan for an action that is still running
      // meets the entry and is refused.
      const key = canonicalJson({ scope, actionId })
      const live = running.get(key)
      // A call that joins gets the first call's result; its own options are checked but have no
      // further effect.
      if (live) return live.planDigest === planDigest ? live.result : failGeneration('active-plan-identity-changed')
      const result = run(plan, cleaned)
        .catch(() => uncertain(plan, 'durable-generation-state-unavailable'))
        .finally(() => running.delete(key))
      // No await stands between the lookup and this line, so two calls cannot both miss the entry.
      // The finally callback runs later, even if the run fails at once.
      running.set(key, { planDigest, result })
      return result
    },
  })
}
