/*
 * Drives one approved media generation through phases kept in the journal: reserve-requested,
 * reserved, dispatched, accepted, materialized and verified, or else failed, rejected or released.
 * Execute and recover share invoke, which calls run; run reads the journaled phase and goes on
 * from there, so a repeated call picks up where the last one stopped. Then runTask hands the plan
 * to the domain, and successOutcome or failedOutcome closes the call with a reference that the run
 * keeps. An uncertain answer passes through settleUncertain, and reconcile feeds calls left
 * uncertain back into invoke as recoveries.
 */
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { AssistantRunResult } from '#shared/assistant/generation/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { completed, ended, type EndedPhase } from '../../records/generation/outcomes.ts'
import {
  asGenerationActionPlan,
  cleanMainGenerationPlan,
  generationSuccessReference,
  generationTerminalReference,
  resultPolicyOf,
} from '../../records/generation/plan-record.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import { outcomeDigestOf } from '../../records/generation/stages.ts'
import type { GenerationOperation, GenerationResult, GenerationStage } from '../../records/generation/types.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import { validRecoveryId } from '../../records/presentation/recovered-focus.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { HarnessToolInput, HarnessToolOutcome } from '../../records/tools/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import type { HarnessGenerationDomain } from './generation-domain.ts'
import type { ToolJournal } from './generation-journal.ts'
import type { RecoveryRecord, RuntimeTask } from './types.ts'

// One paid generation, from its reservation to its saved result. Each step is written before it is taken; nothing is
// sent twice; and what cannot be proven is called uncertain.

const PUBLIC_CODE = /^(?:HARNESS_|MAIN_|ASSISTANT_|IMAGE_RUN_|GENERATION_RUN_)[A-Z0-9_]+$/
/**
 * Phases that failedOutcome accepts as proof that the call is over without a result; with another
 * phase, or none, it answers UNCERTAIN.
 */
const ENDED: readonly EndedPhase[] = ['failed', 'rejected', 'released']

const refused = (content: string): HarnessToolOutcome => ({ status: 'rejected', effects: 'none', content })
const NOT_CONFIRMED = refused('生成费用尚未确认，未提交生成。')
const NOT_BEGUN = refused('本次生成已停止，未提交生成。')
/**
 * Shared by many exits, hence frozen; invoke copies it before it adds a reasonCode.
 */
const UNCERTAIN: HarnessToolOutcome = Object.freeze({
  status: 'uncertain',
  effects: 'unknown',
  content: '原生成任务的结果尚未确认，已保留任务信息，不会重复生成。',
})

export interface StageNeeds {
  readonly scope: RunScope
  readonly journal: ToolJournal
  readonly domain: HarnessGenerationDomain
  readonly sourceReader: HarnessToolSource
  readonly runStore: Pick<JournalMethods, 'readHarnessJournal'>
}

type Input = HarnessToolInput & RecoveryRecord
/**
 * A missing value counts as null, so undefined and null compare as equal here.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)
const phaseOf = ({ stage }: GenerationOperation) => stage?.phase
/**
 * The reserve phases and dispatched are written without a taskId, so undefined there means that no
 * task has been named yet.
 */
const taskOf = ({ stage }: GenerationOperation) => (stage && 'taskId' in stage ? stage.taskId : undefined)
/**
 * Such a plan may go on from dispatched without a task id, while another plan in that state stays
 * uncertain. In return, its delivery depends on whether the run was stopped.
 */
const hasRunOfItsOwn = ({ imageRun, generationRun }: MainGenerationPlan) => !!(imageRun ?? generationRun)
/**
 * domain.execute is reached after dispatched is written, so in these two phases the reservation
 * can still be given back. A call with no stage at all is not counted as unsent.
 */
const isUnsent = (operation: GenerationOperation) => isOneOf(phaseOf(operation), ['reserve-requested', 'reserved'])

export function createGenerationStages({ scope, journal, domain, sourceReader, runStore }: StageNeeds) {
  // Returns the operation as it stands after the write. Callers must go on with this one, because
  // the operation they held before still shows the old stage.
  async function write(callId: string, stage: GenerationStage): Promise<GenerationOperation> {
    const state = await journal.write({ type: 'stage', callId, stage })
    return state.operations[callId]!
  }

  /** The journaled call, its prepared plan and the stored one must be the same. */
  async function bind({ taskId, call, prepared }: Input, isRecovery: boolean): Promise<GenerationOperation> {
    const operation = await journal.operationOf(call.id)
    const plan = cleanMainGenerationPlan(operation.plan)
    const key = { scope, toolCallId: call.id, localTurnId: plan.source.localTurnId }
    // The turn id in the key comes from the stored plan, so the source that is read belongs to the
    // plan and not to whatever the caller passed in.
    const source = await (isRecovery ? sourceReader.readForRecovery(key) : sourceReader.readStarted(key))
    const isBound =
      taskId === scope.runId &&
      call.name === 'canvas_generate' &&
      same(call.args, plan.source.arguments) &&
      source.sourceDigest === plan.source.sourceDigest &&
      asRecord(prepared.plan).planDigest === plan.planDigest
    // Thrown before this call writes any stage. The prefix matches PUBLIC_CODE, so invoke can show
    // the code as the reasonCode of an uncertain outcome.
    if (!isBound) throw new Error('HARNESS_GENERATION_BINDING')
    return operation
  }

  /** Nothing was paid for, or nothing came of it: the node is free again, and the run keeps the proof. */
  async function failedOutcome(operation: GenerationOperation, reason?: string): Promise<HarnessToolOutcome> {
    const { plan, stage } = operation
    const phase = stage?.phase
    if (!isOneOf(phase, ENDED)) return UNCERTAIN
    // Asks first whether the node is already free, so a second pass over an ended call does not
    // release it again.
    const isFree = (await domain.verifyReleased(plan)) || (await domain.releaseAndVerify(plan, phase))
    if (!isFree) return UNCERTAIN
    // Added after the node is proven free. If that proof fails, the ended phase stays in the
    // journal, and a later call comes back through run to this method and tries again.
    await journal.addReference(generationTerminalReference(plan, stage!))
    return ended(operation, phase, reason)
  }

  async function releaseUnsubmitted(operation: GenerationOperation): Promise<HarnessToolOutcome> {
    const { plan } = operation
    if (!isUnsent(operation)) return UNCERTAIN
    // Here the release comes first, and the check is a second chance when the release could not
    // confirm itself. The phase released is written after one of them holds; otherwise the stage
    // stays unsent and can be taken back later.
    const isFree = (await domain.releaseAndVerify(plan, 'released')) || (await domain.verifyReleased(plan))
    return isFree ? failedOutcome(await write(plan.source.toolCallId, { phase: 'released' })) : UNCERTAIN
  }

  /** After a stop only a recovery that the user began may still deliver what a run of the service made. */
  async function mayDeliver(
    { plan, imageTransport, mediaTransport }: GenerationOperation,
    recoveryId: string | undefined,
  ): Promise<boolean> {
    if (!hasRunOfItsOwn(plan)) return true
    const run = await journal.getRun()
    const { stop, recovery } = imageTransport ?? mediaTransport ?? {}
    // A run that cannot be found counts as stopped. With a stop and an active recovery r1, a call
    // with recoveryId r1 may deliver, while one with r2 or with no id may not.
    const isStopped = !run || run.stopIntent || run.terminal || stop
    return !isStopped || (recovery?.active === true && recovery.id === recoveryId)
  }

  async function successOutcome(operation: GenerationOperation, input: Input): Promise<HarnessToolOutcome> {
    const { plan, stage, materialized } = operation
    if (!materialized) return UNCERTAIN
    const expected = generationSuccessReference(plan, materialized)
    // A verified result is checked again but not installed a second time.
    if (stage?.phase === 'verified') {
      const refs = (await journal.getRun())?.executionTruthRefs ?? []
      const isHeld = refs.some((reference) => same(reference, expected))
      // The user may change a transcript once it stands.
      const isProven =
        (isHeld && resultPolicyOf(plan) === 'text-result-v1') || (await domain.verifyInstalled(plan, materialized))
      if (!isProven) return UNCERTAIN
    } else {
      // Leaves the stage at materialized, so a later permitted recovery can begin at the
      // installation without asking the service again.
      if (!(await mayDeliver(operation, input.recoveryId)) || input.signal.aborted) return UNCERTAIN
      const reference = await domain.installAndVerify(plan, materialized, input.signal)
      // The reference from the canvas must equal the one derived from the plan and the saved
      // result before verified may be written.
      if (!reference || !same(reference, expected)) return UNCERTAIN
      const { taskId } = materialized
      await write(input.call.id, { phase: 'verified', taskId, reference })
    }
    // Runs for both branches, so a call that ended between the verified write and this line gets
    // its reference on the next pass.
    await journal.addReference(expected)
    return completed(operation, expected)
  }

  /** Saves the task on the node as soon as the service names it, and takes no other in its place. */
  function createAcceptance({ plan }: GenerationOperation, known: string | undefined) {
    // Reports are handled one after another. Side by side, two of them could both find no taskId
    // and both write accepted.
    const inTurn = createQueue()
    const state: { taskId?: string; failure?: unknown } = { taskId: known }
    const accept = ({ nodeId, kind, taskId }: RuntimeTask): Promise<void> =>
      inTurn(async () => {
        // The first failure is final: later reports throw the same error instead of writing over a
        // state that is in doubt.
        if (state.failure) throw state.failure
        try {
          const isOwn = nodeId === plan.nodeId && kind === plan.kind && /^[A-Za-z0-9._:-]{1,180}$/.test(taskId)
          // With no known id, the first one is compared with itself and passes. Once t1 is known,
          // a report of t1 passes again and t2 throws.
          if (!isOwn || (state.taskId ?? taskId) !== taskId) throw new Error('GENERATION_TASK_CHANGED')
          // The journal gets the id before the node does, so a failed save on the node does not
          // lose the name by which the task can be recovered.
          if (state.taskId === undefined) await write(plan.source.toolCallId, { phase: 'accepted', taskId })
          state.taskId = taskId
          if (!(await domain.acceptTaskAndVerify(plan, taskId))) throw new Error('GENERATION_TASK_SAVE_UNCONFIRMED')
        } catch (failure) {
          // Kept as well as thrown, because onRuntimeTask drops the rejection and runTask reads
          // the failure from here.
          state.failure = failure
          throw failure
        }
      })
    /** Once every task that was named so far is on the node, or has failed. */
    const settled = () => inTurn(async () => {})
    return { state, accept, settled }
  }

  const isResultOf = (
    { plan }: GenerationOperation,
    result: Extract<GenerationResult, { readonly ok: true }>,
  ): boolean => {
    // A text result must have non-blank output and no assets; other policies need at least one
    // asset of the planned kind, and extra assets of other kinds do no harm. The result must also
    // name the same policy as the plan.
    const policy = resultPolicyOf(plan)
    const { output, generationResultPolicy } = result
    const assets = result.assets ?? []
    const hasContent =
      policy === 'text-result-v1'
        ? assets.length === 0 && output.trim() !== ''
        : assets.some(({ type }) => type === plan.kind)
    return hasContent && generationResultPolicy === policy
  }

  async function runTask(
    operation: GenerationOperation,
    input: Input,
    isRecovery: boolean,
  ): Promise<HarnessToolOutcome> {
    const { plan } = operation
    const callId = input.call.id
    const { state, accept, settled } = createAcceptance(operation, taskOf(operation))
    const result = await domain.execute(plan, {
      // Nothing waits for this promise, so its rejection is swallowed to keep it from going
      // unhandled. acceptTask hands the same promise to the domain, which can wait for it.
      onRuntimeTask: (task) => void accept(task).catch(() => {}),
      acceptTask: accept,
      recoverTaskId: state.taskId,
      recoverOnly: isRecovery,
      recoveryId: input.recoveryId,
      signal: input.signal,
    })
    // Reports made through onRuntimeTask may still be in the queue; without this wait,
    // state.taskId and state.failure could be read too early.
    await settled()
    const { executionIdentity, taskId } = result as GenerationResult & { readonly taskId?: string }
    const { executionRequestId, generationAttemptId } = executionIdentity ?? {}
    const isOwn = same({ executionRequestId, generationAttemptId }, plan.executionIdentity)
    // An id missing on either side is no contradiction; two different ids are.
    const isSameTask = !state.taskId || !taskId || taskId === state.taskId
    if (!isOwn || !isSameTask || state.failure) return UNCERTAIN
    // A task first named in the result is recorded for a success or a terminal failure. If accept
    // throws here, the error reaches invoke and the outcome is uncertain.
    if (taskId && !state.taskId && (result.ok || result.taskDisposition === 'terminal')) {
      await accept({ nodeId: plan.nodeId, kind: plan.kind, taskId })
    }
    if (!result.ok) {
      // A result that says the service was not called is rejected, whatever its taskDisposition.
      // If it was called, or this is not stated, a terminal task gives failed, and the rest stays
      // uncertain.
      const phase =
        result.upstreamCalled === false ? 'rejected' : result.taskDisposition === 'terminal' ? 'failed' : null
      // A failure after the service was called needs a task id to stand as proof; a rejection does
      // not.
      if (!phase || (phase === 'failed' && !state.taskId)) return UNCERTAIN
      const task = state.taskId ? { taskId: state.taskId } : {}
      return failedOutcome(await write(callId, { phase, result, ...task } as GenerationStage), result.error)
    }
    if (!state.taskId || !isResultOf(operation, result)) return UNCERTAIN
    const materialized = { taskId: state.taskId, result }
    const outcomeDigest = outcomeDigestOf(plan, materialized)
    const expected = outcomeFacade.buildCanvasV3AssistantGenerationSavedExpectationV2({
      originalDraft: plan.originalDraft,
      actionPlan: asGenerationActionPlan(plan),
      result: result as AssistantRunResult,
      taskId: state.taskId,
      outcomeDigest,
    })
    // Result, digest and expectation are journaled together before the installation, so run can
    // later go straight to successOutcome without another domain.execute.
    const stage = { phase: 'materialized', ...materialized, outcomeDigest, expected } as const
    return successOutcome(await write(callId, stage), input)
  }

  async function run(input: Input, isRecovery: boolean): Promise<HarnessToolOutcome> {
    const operation = await bind(input, isRecovery)
    const { plan, decision, materialized } = operation
    const phase = phaseOf(operation)
    const callId = input.call.id
    if (decision?.decision !== 'approve') return NOT_CONFIRMED
    // Checked before the paths that reserve or send: a call whose result is saved needs just its
    // delivery.
    if (phase === 'verified' || materialized) return successOutcome(operation, input)
    if (isOneOf(phase, ENDED)) return failedOutcome(operation)
    // A recovery takes an unsent call back and does not finish sending it.
    if (isRecovery && isUnsent(operation)) return releaseUnsubmitted(operation)
    let current = operation
    if (!phase) {
      if (isRecovery) return UNCERTAIN
      if (input.signal.aborted) return NOT_BEGUN
      // Written before the domain is asked, so a reservation that was made but not confirmed is
      // still found as unsent and released.
      current = await write(callId, { phase: 'reserve-requested' })
      if (!(await domain.reserveAndVerify(plan))) return releaseUnsubmitted(current)
      current = await write(callId, { phase: 'reserved' })
    }
    const taskId = taskOf(current)
    // A resumed task must be confirmed on the node again before its result is fetched.
    if (taskId && !(await domain.acceptTaskAndVerify(plan, taskId))) return UNCERTAIN
    // It may have been sent, and without a name it can be neither found nor sent again.
    if (phase === 'dispatched' && !hasRunOfItsOwn(plan)) return UNCERTAIN
    // From reserved this writes dispatched before the domain is called. An accepted task, or a
    // dispatched plan with its own run, keeps its stage.
    if (!taskId && phase !== 'dispatched') current = await write(callId, { phase: 'dispatched' })
    return runTask(current, input, isRecovery)
  }

  /** What never left is taken back; what may have left is shown as waiting for its result. */
  async function settleUncertain(outcome: HarnessToolOutcome, callId: string): Promise<HarnessToolOutcome> {
    // Read again because run may have written further stages before it gave up. If the read fails,
    // the uncertain outcome stands.
    const operation = await journal.operationOf(callId).catch(() => null)
    if (!operation?.stage) return outcome
    const released = isUnsent(operation) ? await releaseUnsubmitted(operation).catch(() => outcome) : outcome
    if (released.status !== 'uncertain') return released
    // A failed pause changes nothing in the outcome, which is uncertain already.
    await domain.pause(operation.plan).catch(() => false)
    return outcome
  }

  async function invoke(input: Input, isRecovery: boolean): Promise<HarnessToolOutcome> {
    const { call, recoveryId, signal } = input
    const isUsers = isRecovery && validRecoveryId(recoveryId)
    const known = isUsers ? await journal.operationOf(call.id).catch(() => null) : null
    // Taken before run touches the canvas and passed to presentRecovered afterwards. If it is
    // null, the result is still delivered but not presented.
    const revision = known ? await domain.captureRecoveryPresentation(known.plan, signal).catch(() => null) : null
    const outcome: HarnessToolOutcome = await run(input, isRecovery).catch((failure: unknown) => {
      const code = errorMessage(failure)
      return { ...UNCERTAIN, reasonCode: PUBLIC_CODE.test(code) ? code : 'GENERATION_RESULT_UNCONFIRMED' }
    })
    if (outcome.status === 'uncertain') return settleUncertain(outcome, call.id)
    if (revision !== null && outcome.generationOutcome === 'succeeded') {
      const { plan, materialized } = await journal.operationOf(call.id)
      // The operation is read anew, since materialized may have been written during run. A failed
      // presentation does not undo the success.
      await domain.presentRecovered(plan, materialized!, revision, recoveryId!, signal).catch(() => {})
    }
    return outcome
  }

  /** Every call that the run left open and about which something can still be found out. */
  async function reconcile(
    signal: AbortSignal,
    { recoveryId }: RecoveryRecord,
  ): Promise<readonly HarnessToolOutcome[]> {
    const { state: events } = await runStore.readHarnessJournal({ scope })
    const { toolCalls, turns } = replayHarnessJournal(events, scope.runId)
    const outcomes: HarnessToolOutcome[] = []
    for (const [callId, operation] of Object.entries((await journal.read()).operations)) {
      if (signal.aborted) break
      const held = toolCalls[callId]
      const call = turns.flatMap(({ response }) => response?.toolCalls ?? []).find(({ id }) => id === callId)
      // Three things are needed: the call was started, its recorded result is uncertain, and a
      // stage exists. A call without a stage would give recovery nothing to go on.
      const isOpen = held?.started && held.result?.status === 'uncertain' && operation.stage
      if (!isOpen || !call) continue
      const prepared = held.prepared as HarnessToolInput['prepared']
      // Calls are recovered one at a time, with a check for an abort before each.
      outcomes.push(await invoke({ taskId: scope.runId, call, prepared, signal, recoveryId }, true))
    }
    return outcomes
  }

  /** Proves a reference anew, from the saved canvas. */
  async function verifyReference(reference: ExecutionReference): Promise<ExecutionReference | undefined> {
    for (const { plan, stage, materialized } of Object.values((await journal.read()).operations)) {
      // The reference is rebuilt from the stored plan and stage and must match in full. The first
      // operation that matches decides; if the canvas no longer bears it out, the answer is
      // undefined.
      if (
        isOneOf(stage?.phase, ENDED) &&
        same(
          reference,
          orNull(() => generationTerminalReference(plan, stage!)),
        )
      ) {
        return (await domain.verifyReleased(plan)) ? reference : undefined
      }
      if (stage?.phase === 'verified' && same(reference, stage.reference)) {
        return (await domain.verifyInstalled(plan, materialized!)) ? reference : undefined
      }
    }
    return undefined
  }

  return Object.freeze({
    execute: (input: HarnessToolInput) => invoke(input, false),
    recover: (input: HarnessToolInput & RecoveryRecord) => invoke(input, true),
    reconcile,
    verifyReference,
  })
}
