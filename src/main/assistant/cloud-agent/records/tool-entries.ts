/*
 * Carries a tool call from its start, over an optional canvas owner, to its receipt and the
 * posting of its result. Each operation checks the exact keys of its input, finds the call in the
 * current run, and answers from the stored state or from the state after its own append. The owner
 * steps go through `withOwner`, which reads private parts and keeps out calls of other families.
 * The order is held by the states alone: start, claim, report, receipt, posting, with the
 * preparation before or after the start. An equal repeat of an owner step writes nothing, while a
 * second receipt is refused.
 */
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import {
  DIGEST,
  exact,
  fail,
  LOCAL_ID,
  PROVIDER_RUN_ID,
  safeId,
  safeTime,
  sameCanonical,
  TOOL_ID,
  TOOL_RESULTS,
} from '../schema/fields.ts'
import { isOpen } from '../schema/run-records.ts'
import { withoutPrivateParts, withoutPrivateTools } from '../schema/run-state.ts'
import {
  cleanToolOwnerPreparation,
  cleanToolOwnerResult,
  type ToolOwnerPreparation,
  type ToolOwnerResult,
  type ZeroWriteDisposition,
  zeroWriteDispositionOf,
} from '../schema/tool-owner.ts'
import { canSettleUnclaimed, outcomeOf } from '../schema/tool-records.ts'
import type { ProcessStorePorts, ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import { createInCurrentRun, type CurrentRun } from './current-run.ts'
import { hasCanvasOwnerV2, isCanvasQueryToolV2, isRetainedCandidateV2, isRetainedToolV2 } from './tool-families.ts'

// The steps of a tool call: those that every call takes, and the canvas owner of the first catalogue's calls.

type Ports = Pick<
  ProcessStorePorts,
  | 'withCurrent'
  | 'appendCurrent'
  | 'appendManyCurrent'
  | 'readRoutedCurrent'
  | 'readRoutedPrivateCurrent'
  | 'readRoutedDescriptorCurrent'
>

/**
 * Serves as the list of accepted input keys and as the source of the `Call` type, so the two
 * cannot drift apart.
 */
const CALL = ['scope', 'requestId', 'providerRunId', 'toolCallId'] as const
const OWNED = [...CALL, 'executionKey', 'intentDigest'] as const
type Call = Readonly<Record<(typeof CALL)[number], unknown>>

/** What only private reads show of a canvas owner. */
interface OwnerExecution {
  readonly preparation: ToolOwnerPreparation
  /**
   * Missing until a report is written. Its presence is what the report and the settlement take as
   * the sign of a repeat.
   */
  readonly result?: ToolOwnerResult
}

/**
 * For a step that the present state does not allow; `refuseIdentity` is for facts that differ from
 * the stored ones. Returning `never` lets both stand where a value is expected, as after `??`.
 */
const refuseStep = (reason: string): never => fail('TRANSITION_INVALID', reason)
const refuseIdentity = (): never => fail('IDENTITY_CONFLICT', 'provider canvas tool owner identity changed')

/**
 * Where this is called decides what a stop does to a repeat. The start and the submission steps
 * call it first, so even a repeat is refused after a stop. The preparation and the claim call it
 * after their replay, so an equal repeat is still answered.
 */
function assertOpen(state: ProviderProcessRunState): void {
  if (!isOpen(state)) refuseStep('provider tool step follows terminal or cancel intent')
}

/**
 * A call that is not in the state and a provider run other than the state's are refused alike, so
 * a caller cannot tell which of the two was wrong.
 */
function entryOf(state: ProviderProcessRunState, { providerRunId, toolCallId }: Call): ProviderProcessToolRecord {
  const tool = state.tools.find((each) => each.toolCallId === toolCallId)
  return tool && state.providerRunId === providerRunId ? tool : refuseStep('provider tool call is unknown')
}

const callFacts = ({ providerRunId, toolCallId }: Call) => ({ providerRunId, toolCallId })

/**
 * Cleans the state first and takes the tool out of the cleaned state, so private parts leave by
 * neither of the two. The call must be in the state that is given.
 */
const shown = (state: ProviderProcessRunState, call: Call) => {
  const cleaned = withoutPrivateTools(state)
  return { state: cleaned, tool: withoutPrivateParts(entryOf(cleaned, call)) }
}

export function createAssistantProviderProcessToolStoreV1(ports: Ports) {
  const { appendManyCurrent, readRoutedDescriptorCurrent } = ports
  const inCurrentRun = createInCurrentRun(ports)

  // The start descriptor is read only for a candidate; other calls are judged without it and cost
  // no further read.
  const isRetained = async ({ routed }: CurrentRun, tool: ProviderProcessToolRecord): Promise<boolean> => {
    const start = isRetainedCandidateV2(tool) ? await readRoutedDescriptorCurrent(routed) : undefined
    return isRetainedToolV2(tool, start)
  }

  // True for calls that no family of the second catalogue claims. The tests on the record come
  // first, and the one that may have to read stands last.
  const isFirstVersion = async (run: CurrentRun, tool: ProviderProcessToolRecord): Promise<boolean> =>
    !isCanvasQueryToolV2(tool) && !hasCanvasOwnerV2(tool) && !(await isRetained(run, tool))

  /** With the private parts, which must not leave these operations. */
  function withOwner<Result>(
    call: Call,
    work: (run: CurrentRun, tool: ProviderProcessToolRecord, execution?: OwnerExecution) => Result | Promise<Result>,
  ): Promise<Result> {
    // The ids are checked, the call is found and its family is judged before `work` sees anything
    // private. `execution` is undefined until a preparation was written, so `work` must allow for
    // that or call `assertOwned`.
    const inRun = async (run: CurrentRun) => {
      safeId(call.providerRunId, PROVIDER_RUN_ID, 'provider run id')
      safeId(call.toolCallId, TOOL_ID, 'tool call id')
      const tool = entryOf(run.state, call)
      if (!(await isFirstVersion(run, tool))) refuseStep('provider tool call has another owner')
      return work(run, tool, tool.ownerExecution as OwnerExecution | undefined)
    }
    return inCurrentRun(call, inRun, { isPrivate: true })
  }

  // A call without a preparation is refused in the same way as a foreign change. After it returns,
  // the compiler too knows that the execution exists. The report and the settlement call it twice,
  // for the input and for the result, since both name the pair.
  function assertOwned(
    given: UnknownRecord,
    execution: OwnerExecution | undefined,
  ): asserts execution is OwnerExecution {
    const { executionKey, intentDigest } = execution?.preparation ?? {}
    if (!execution || executionKey !== given.executionKey || intentDigest !== given.intentDigest) refuseIdentity()
  }

  // Tests the form alone, before the run is opened; whether the pair is the right one is for
  // `assertOwned` to say.
  function cleanOwnerKeys(given: { readonly executionKey: unknown; readonly intentDigest: unknown }): void {
    safeId(given.executionKey, LOCAL_ID, 'tool execution key')
    safeId(given.intentDigest, DIGEST, 'tool intent digest')
  }

  /** Answers the stored result of a call that was reported before; another result is refused. */
  function replayReport(run: CurrentRun, call: Call, stored: ToolOwnerResult, result: ToolOwnerResult) {
    // The whole result is compared, so the same change with another summary is refused as well.
    if (!sameCanonical(stored, result)) refuseIdentity()
    return Object.freeze({ status: 'reported' as const, ...shown(run.state, call), result: stored })
  }

  /** Steps after the receipt: a call that stands at `to` or beyond is left as it is. */
  const submissionStep = (
    kind: string,
    label: string,
    from: readonly string[],
    done: readonly string[],
    check: (run: CurrentRun, tool: ProviderProcessToolRecord) => Promise<boolean> = async () => true,
  ) => {
    return async (input: unknown): Promise<ProviderProcessRunState> => {
      const given = exact(input, [...CALL, 'now'], [], label)
      return inCurrentRun(given, async (run) => {
        assertOpen(run.state)
        const tool = entryOf(run.state, given)
        // Asked before `done`, so a call that its acknowledgement completes is refused here even
        // when it already stands as submitted.
        if (!(await check(run, tool))) refuseStep('provider tool result is completed by its acknowledgement')
        // Tested before `from`, which makes repeats and late steps harmless: "submitting" for a
        // call at "submitted" answers the unchanged state. A retry of a submitted call is in
        // neither list and is refused below.
        if (done.includes(tool.submissionState)) return run.state
        if (!from.includes(tool.submissionState)) refuseStep('provider tool result is not ready for this step')
        return run.append(kind, callFacts(given), given.now)
      })
    }
  }

  return Object.freeze({
    async beginToolExecution(input: unknown) {
      const given = exact(input, [...CALL, 'now'], [], 'begin provider tool execution')
      // Does not go through `withOwner`, so calls of the other families start here too.
      return inCurrentRun(given, async (run) => {
        assertOpen(run.state)
        const { executionState } = entryOf(run.state, given)
        if (executionState !== 'requested') {
          // An earlier start whose end is not known.
          const status = executionState === 'executing' ? 'uncertain' : 'settled'
          return Object.freeze({ status, ...shown(run.state, given) } as const)
        }
        const state = await run.append('provider-process-tool-executing', callFacts(given), given.now)
        // Only the call that wrote the record is told "started"; with any other answer the work
        // belongs to somebody else or is over.
        return Object.freeze({ status: 'started', ...shown(state, given) } as const)
      })
    },

    async prepareToolOwner(input: unknown) {
      const given = exact(input, [...CALL, 'preparation', 'now'], [], 'prepare provider tool owner')
      // Cleaned before the run is opened. The cleaned form is both compared and stored, so a
      // repeat is measured against what was really written.
      const preparation = cleanToolOwnerPreparation(given.preparation)
      return withOwner(given, async (run, { owner, executionState }, execution) => {
        if (owner.state !== 'none') {
          if (!sameCanonical(execution?.preparation, preparation)) refuseIdentity()
          // Answers the state the owner has by now: an equal preparation after the report is told
          // "reported", even when the run has ended.
          return Object.freeze({ status: owner.state, ...shown(run.state, given) })
        }
        assertOpen(run.state)
        // The preparation may come before the start, but not after the receipt. The claim is
        // stricter and wants a call that is executing.
        if (!isOneOf(executionState, ['requested', 'executing'])) refuseStep('provider tool call is settled')
        const payload = { ...callFacts(given), preparation }
        const state = await run.append('provider-process-tool-owner-prepared', payload, given.now)
        return Object.freeze({ status: 'prepared', ...shown(state, given) })
      })
    },

    /** From here on the page may have changed the canvas. */
    async claimToolOwner(input: unknown) {
      const given = exact(input, [...OWNED, 'modelCallRef', 'now'], [], 'claim provider tool owner')
      safeId(given.modelCallRef, LOCAL_ID, 'model call reference')
      cleanOwnerKeys(given)
      return withOwner(given, async (run, { owner, executionState }, execution) => {
        assertOwned(given, execution)
        // Compared with the run's own identity, not with the preparation, which names no model
        // call. A caller from another model call is refused even with the right pair.
        if (run.state.identity.modelCallRef !== given.modelCallRef) refuseIdentity()
        const { preparation, result } = execution
        // A caller whose answer was lost gets the execution again, with the result if there is
        // one. "replay" tells it that the claim was made earlier, so the change may already be on
        // the canvas.
        if (isOneOf(owner.state, ['claimed', 'reported'])) {
          const answer = { status: owner.state, claimDisposition: 'replay', ...shown(run.state, given) } as const
          return Object.freeze({ ...answer, execution: preparation, ...(result && { result }) })
        }
        assertOpen(run.state)
        // Prepared alone is not enough: a call that is still "requested" has to begin first.
        if (owner.state !== 'prepared' || executionState !== 'executing') refuseStep('provider tool is not executing')
        const { modelCallRef, executionKey, intentDigest } = given
        // "renderer" marks a claim after which the canvas may change, in contrast to the
        // "zero-write" of a settlement.
        const payload = { ...callFacts(given), modelCallRef, executionKey, intentDigest, claimKind: 'renderer' }
        const state = await run.append('provider-process-tool-owner-claimed', payload, given.now)
        const answer = { status: 'claimed', claimDisposition: 'transitioned', ...shown(state, given) } as const
        // The preparation comes from the private read before the append, since `shown` has taken
        // the private parts out of the new state.
        return Object.freeze({ ...answer, execution: preparation })
      })
    },

    /** Also after a stop: once the page may have changed the canvas, what came of it is always written. */
    async reportToolOwner(input: unknown) {
      const given = exact(input, [...OWNED, 'result', 'now'], [], 'report provider tool owner')
      cleanOwnerKeys(given)
      const result = cleanToolOwnerResult(given.result)
      return withOwner(given, async (run, { owner }, execution) => {
        assertOwned(given, execution)
        assertOwned({ ...result }, execution)
        // Must precede the state check: a reported owner is no longer "claimed", so a repeat would
        // be refused there instead of answered.
        if (execution.result) return replayReport(run, given, execution.result, result)
        if (owner.state !== 'claimed') refuseStep('provider tool owner is not claimed')
        const { executionKey, intentDigest } = given
        const payload = { ...callFacts(given), executionKey, intentDigest, result }
        const state = await run.append('provider-process-tool-owner-reported', payload, given.now)
        return Object.freeze({ status: 'reported' as const, ...shown(state, given), result })
      })
    },

    /** Of a change that never reached the page: its claim and its report are written together. */
    async settlePreparedToolOwner(input: unknown) {
      const given = exact(input, [...OWNED, 'modelCallRef', 'result', 'now'], [], 'settle prepared provider tool owner')
      safeId(given.modelCallRef, LOCAL_ID, 'model call reference')
      cleanOwnerKeys(given)
      const result = cleanToolOwnerResult(given.result)
      // Both records of the settlement carry this one time, checked before the run is opened.
      const occurredAt = safeTime(given.now)
      // Judged from the result alone. Whether the run and the call allow this disposition is asked
      // later, by `canSettleUnclaimed`.
      const disposition: ZeroWriteDisposition =
        zeroWriteDispositionOf(result) ?? refuseStep('provider tool result is not a settlement without a write')
      return withOwner(given, async (run, tool, execution) => {
        assertOwned(given, execution)
        assertOwned({ ...result }, execution)
        if (run.state.identity.modelCallRef !== given.modelCallRef) refuseIdentity()
        // An equal report that is already stored is answered, whichever way it was written.
        if (execution.result) return replayReport(run, given, execution.result, result)
        // Without `assertOpen`, because a settlement may follow a stop or the end if its
        // disposition fits. A claimed owner is refused here in each case: the page may have
        // changed the canvas, so only `reportToolOwner` can close it.
        if (tool.owner.state !== 'prepared' || !canSettleUnclaimed(run.state, tool, disposition)) {
          refuseStep('prepared provider tool owner cannot be settled')
        }
        const { modelCallRef, executionKey, intentDigest } = given
        // This step appends directly instead of using `run.append`, so it puts the request id into
        // the payloads itself.
        const facts = { requestId: run.requestId, ...callFacts(given) }
        const claim = { ...facts, modelCallRef, executionKey, intentDigest, claimKind: 'zero-write' }
        // The claim has to stand first, as a report follows a claim in the two-step course as
        // well.
        const state = await appendManyCurrent(run.routed, [
          {
            kind: 'provider-process-tool-owner-claimed',
            payload: { ...claim, zeroWriteDisposition: disposition },
            occurredAt,
          },
          {
            kind: 'provider-process-tool-owner-reported',
            payload: { ...facts, executionKey, intentDigest, result },
            occurredAt,
          },
        ])
        return Object.freeze({ status: 'reported' as const, ...shown(state, given), result })
      })
    },

    async readToolOwner(input: unknown) {
      const given = exact(input, CALL, [], 'read provider tool owner')
      // A call without a preparation is no error here: it answers the status "none" and leaves out
      // `execution` and `result`.
      return withOwner(given, ({ state }, { owner }, execution) => {
        const { preparation, result } = execution ?? {}
        const answer = { status: owner.state, ...shown(state, given) }
        return Object.freeze({ ...answer, ...(preparation && { execution: preparation }), ...(result && { result }) })
      })
    },

    async recordToolReceipt(input: unknown): Promise<ProviderProcessRunState> {
      const facts = ['status', 'receiptId', 'resultItemId', 'resultDigest'] as const
      const given = exact(input, [...CALL, ...facts, 'now'], [], 'record provider tool receipt')
      return inCurrentRun(given, async (run) => {
        assertOpen(run.state)
        const tool = entryOf(run.state, given)
        const { status, receiptId, resultItemId, resultDigest } = given
        // The receipt settles the call, so a second one no longer finds it executing and is
        // refused.
        const isDue = tool.executionState === 'executing' && isOneOf(status, TOOL_RESULTS)
        // The family is asked only for a receipt that is due, which spares a descriptor read for
        // one that is refused anyway.
        if (!isDue || !(await isFirstVersion(run, tool))) refuseStep('provider tool receipt is not allowed')
        const outcome = (tool.owner.result as ToolOwnerResult | undefined)?.status
        // Without an owner the receipt stands by itself. With one, a report must exist and agree:
        // "already-arranged" goes with "succeeded" and is refused with "failed". An owner that is
        // merely prepared or claimed has no result, so its receipt is refused too.
        const isProven = tool.owner.state === 'none' || (outcome !== undefined && outcomeOf(outcome) === status)
        if (!isProven) refuseStep('provider tool receipt differs from its owner')
        const payload = { ...callFacts(given), status, receiptId, resultItemId, resultDigest }
        return run.append('provider-process-tool-receipt', payload, given.now)
      })
    },

    recordToolSubmitting: submissionStep(
      'provider-process-tool-submitting',
      'record provider tool submitting',
      ['ready'],
      ['submitting', 'submitted'],
    ),
    /** Calls that the service acknowledges by an event of its own are completed by that event. */
    recordToolSubmitted: submissionStep(
      'provider-process-tool-submitted',
      'record provider tool submitted',
      ['ready', 'submitting'],
      ['submitted'],
      async (run, tool) => !isCanvasQueryToolV2(tool) && !(await isRetained(run, tool)),
    ),
    recordToolSubmissionRetryable: submissionStep(
      'provider-process-tool-submission-retryable',
      'record provider tool submission retryable',
      ['submitting'],
      ['ready'],
    ),
  })
}
