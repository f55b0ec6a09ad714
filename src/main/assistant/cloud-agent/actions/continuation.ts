/*
 * Works out which canvas summary and context a tool call may rely on. It starts from the summary
 * frozen at the run's start and goes through the earlier calls in sequence, asking of each whether
 * it left the canvas alone, changed it or read it anew. Each answer rests on stored records: the
 * outcome or owner, its receipt and the result item in the run. Proven effects are cached per
 * runtime store. A change with no later read, or a call that cannot be proven, ends in an error
 * and not in an outdated context.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord, isOneOf, pickMembers } from '#shared/kit/values.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import { BASIC_PLAN_SCHEMA } from '../plans/basic-plan.ts'
import { FOCUS_PLAN_SCHEMA } from '../plans/focus-plan.ts'
import { TABLE_PLAN_SCHEMA } from '../plans/table-plan.ts'
import { createAssistantProviderQueryContinuationV2 } from '../reading/query-continuation.ts'
import { callEntryOf } from '../records/call-entry.ts'
import { cleanFrozenStart, frozenStartDigest } from '../records/frozen-start.ts'
import { OWNER_SCHEMA } from '../records/owners/owner-types.ts'
import { resultFor } from '../records/preclaims/outcome.ts'
import { QUERY_OWNER_SCHEMA } from '../records/queries/read-records.ts'
import { finishReasonOf, isResultItem, type ToolOutcome } from '../records/result-items.ts'
import { OWNER_SCHEMA as RETAINED_OWNER_SCHEMA } from '../records/retained/outcome.ts'
import { sameCanonical } from '../schema/fields.ts'
import { createAssistantProviderRetainedContinuationV2 } from '../tools/retained-continuation.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord, ProviderStartDescriptor } from '../types.ts'
import { createVerifiedValues, type VerifiedValues } from '../wire/verified-queries.ts'
import type { ContinuationContext, ContinuationReader } from './action-families.ts'
import type { CanvasActionStore } from './action-stores.ts'
import {
  advanceAssistantProviderCanvasCreationContinuationV2,
  advanceAssistantProviderCanvasTableContinuationV2,
  readRequired,
} from './creation-continuation.ts'

// What a call may know of the canvas. It starts from what the run was told, and follows every earlier call of the same
// model call. One that cannot be proven is never passed over: then nothing is known.

const CODE = 'ASSISTANT_PROVIDER_CANVAS_BASIC_CONTINUATION_V2_RECOVERY_REQUIRED'
const MODEL_CALL = ['scope', 'requestId', 'providerRunId', 'modelCallRef'] as const

type ContinuationRequest = Parameters<ContinuationReader['readContext']>[0]

interface Predecessor {
  readonly input: ContinuationRequest
  readonly tool: ProviderProcessToolRecord
  readonly start: ProviderStartDescriptor
}

/** The canvas as far as the calls up to some point say. */
interface KnownCanvas {
  readonly state: ProviderProcessRunState
  readonly context: ContinuationContext
  /** The call that was the last to change it. */
  readonly changedAt: number
  /** It was read since. */
  readonly isCurrent: boolean
}

/**
 * A context stands for a query that has read the canvas: it replaces what was known, while the two
 * words only say whether that still holds.
 */
type Effect = 'unchanged' | 'changed' | ContinuationContext

const MAX_EFFECTS = 256
/** Those who carry out the tools of one run share them. */
const effectsOfStores = new WeakMap<object, VerifiedValues>()

function fail(reason: string): never {
  throw recoveryError(CODE, reason)
}

const isMarked = (error: unknown, mark: 'toolExecutionRecoveryRequired' | 'canvasReadRequired'): boolean =>
  asRecord(error)[mark] === true

export interface ContinuationNeeds {
  readonly runtimeStore: CanvasActionStore
}

export function createAssistantProviderCanvasBasicContinuationV2({ runtimeStore }: ContinuationNeeds) {
  const { providerProcessRuns: records, runStore: items } = runtimeStore
  const queries = createAssistantProviderQueryContinuationV2({ process: records, items, fail })
  const retained = createAssistantProviderRetainedContinuationV2({ process: records, items, fail })

  const effects = effectsOfStores.get(runtimeStore) ?? createVerifiedValues(MAX_EFFECTS, MAX_EFFECTS)
  effectsOfStores.set(runtimeStore, effects)

  const identityOf = ({ input, tool: { toolCallId } }: Predecessor) => ({
    ...pickMembers(input, MODEL_CALL),
    toolCallId,
  })

  /** The service has taken exactly this result, and the run's conversation holds it. */
  async function assertAnswered(
    predecessor: Predecessor,
    result: ToolOutcome,
    finishReason = finishReasonOf(result.status),
  ) {
    const { tool } = predecessor
    // The tool record must name the same receipt, item and digest as the result. A matching status
    // alone could belong to another result.
    const isTaken =
      tool.executionState === result.status &&
      tool.submissionState === 'submitted' &&
      (['receiptId', 'resultItemId', 'resultDigest'] as const).every((key) => tool[key] === result[key])
    if (!isTaken) fail('an earlier call has no acknowledged result')
    const identity = identityOf(predecessor)
    if (!(await isResultItem(items, { identity, result, finishReason })))
      fail('an earlier result is missing from its run')
  }

  async function verifyPreclaim(predecessor: Predecessor): Promise<void> {
    const { start, tool } = predecessor
    const identity = identityOf(predecessor)
    const reference = { ...identity, outcomeDigest: tool.preclaim!.outcomeDigest as string }
    const outcome = await records.readToolPreclaimOutcomeV2(reference)
    const { evidence, mutationCount } = outcome
    // A refusal may count as harmless only if it mutated nothing, belongs to this call and start,
    // and the owner got no further than 'prepared'.
    const isOwn =
      mutationCount === 0 &&
      sameCanonical(evidence.identity, identity) &&
      evidence.requestSequence === tool.requestSequence &&
      evidence.startDescriptorDigest === frozenStartDigest(start) &&
      isOneOf(tool.owner.state, ['none', 'prepared'])
    if (!isOwn) fail('an earlier refusal belongs to another call')
    // The result is derived from the outcome again and compared with the receipt, so two stored
    // records have to tell the same story.
    const result = resultFor(outcome)
    const receipt = await records.readToolPreclaimReceiptV2(reference)
    if (!sameCanonical(receipt.result, result)) fail('an earlier refusal differs from its receipt')
    await assertAnswered(predecessor, result, 'failed')
  }

  /** Whether the canvas is still as it was known before the action. */
  async function isUnchangedBy(predecessor: Predecessor, safeCanvasSummary: SafeCanvasSummary): Promise<boolean> {
    const { input, start, tool } = predecessor
    const { actionGrantDigest, actionRef: actionId, executionKey, intentDigest } = tool.owner
    const identity = { ...identityOf(predecessor), actionId, executionKey, intentDigest, actionGrantDigest }
    const { acknowledgement, canonicalPlan: plan, grant, receipt, report } = await records.readToolOwnerV2(identity)
    // Having a report is not enough: without acknowledgement and receipt the action is still open,
    // and a grant made under another start descriptor belongs elsewhere.
    const isAnswered = Boolean(acknowledgement && receipt) && grant.startDescriptorDigest === frozenStartDigest(start)
    if (!isAnswered || !report) return fail('an earlier action is not settled')
    await assertAnswered(predecessor, await records.readToolResultV2(identity))
    // Moving the focus leaves the content as it was, so no report status matters here, though the
    // result had to be proven first.
    if (plan.schema === FOCUS_PLAN_SCHEMA) return true
    // Of the remaining plans, a verified report means the canvas was changed; with any other
    // status it counts as unchanged.
    if (plan.schema !== BASIC_PLAN_SCHEMA && plan.schema !== TABLE_PLAN_SCHEMA)
      return report.report.status !== 'verified'
    const advance =
      plan.schema === TABLE_PLAN_SCHEMA
        ? advanceAssistantProviderCanvasTableContinuationV2
        : advanceAssistantProviderCanvasCreationContinuationV2
    try {
      // The advanced value is not used, only whether the step succeeds. An error asking for a
      // canvas read means the summary no longer holds; other errors are passed on.
      advance({ scope: input.scope, safeCanvasSummary, plan, report: report.report })
      return true
    } catch (error) {
      if (!isMarked(error, 'canvasReadRequired')) throw error
      return false
    }
  }

  async function prove(predecessor: Predecessor, known: KnownCanvas): Promise<Effect> {
    const { schema, state: ownerState } = predecessor.tool.owner
    const unchanged = () => 'unchanged' as const
    // A preclaim is tested before the owner's schema, because a refused call may still have a
    // 'prepared' owner and would otherwise be taken for an action.
    if (predecessor.tool.preclaim) return verifyPreclaim(predecessor).then(unchanged)
    if (schema === RETAINED_OWNER_SCHEMA) return retained.verify(predecessor).then(unchanged)
    if (schema === QUERY_OWNER_SCHEMA) {
      // A failed query brings no new context and leaves the old one standing. One that succeeded
      // is told the sequence of the last change, so its reading can be placed after it.
      return ownerState === 'query-failed'
        ? queries.verifyFailure(predecessor).then(unchanged)
        : queries.read({ ...predecessor, state: known.state, afterMutationSequence: known.changedAt })
    }
    // An action is judged against a current canvas only. After a change without a read in between,
    // the next action fails here and is not compared with an outdated summary.
    if (schema !== OWNER_SCHEMA || !known.isCurrent) return fail('an earlier call has no proven outcome')
    return (await isUnchangedBy(predecessor, known.context.summary)) ? 'unchanged' : 'changed'
  }

  /** What has come of a settled call stays so: for the same entry it is proved once. */
  async function effectOf(predecessor: Predecessor, known: KnownCanvas): Promise<Effect> {
    const { start, tool } = predecessor
    const { changedAt, context, isCurrent } = known
    const canvas = { changedAt, isCurrent, contextDigest: context.summary.creationContext?.contextDigest ?? null }
    const call = { ...identityOf(predecessor), start: frozenStartDigest(start) }
    // The key holds the whole tool record along with what was known before it, so a record that
    // moves on, or a different starting canvas, is proved afresh. Failed proofs throw before
    // anything is stored and are tried again next time.
    const key = digest('assistant-provider-canvas-predecessor-v2', { call, tool, canvas })
    return (effects.get(key) as Effect | undefined) ?? effects.set(key, await prove(predecessor, known), 1)
  }

  async function follow(input: ContinuationRequest): Promise<ContinuationContext> {
    const { requestId, requestSequence, scope, startDescriptor } = input
    const start = cleanFrozenStart(startDescriptor, scope)
    const answer = await records.read({ scope, requestId })
    if (answer.status !== 'ok') return fail('the state of the run is not available')
    const { state } = answer
    callEntryOf(state, { ...pickMembers(input, MODEL_CALL), toolCallId: input.toolCallId })
    // The comparison is strict, which leaves out the asking call itself and those after it.
    // Sorting matters because each effect builds on the one before.
    const earlier = state.tools
      .filter((tool) => tool.requestSequence < requestSequence)
      .toSorted((a, b) => a.requestSequence - b.requestSequence)

    const summary = cleanAssistantSafeCanvasSummaryV1(start.safeCanvasSummary)
    let known: KnownCanvas = { state, context: Object.freeze({ summary }), changedAt: 0, isCurrent: true }
    // Suppose call 1 changes the canvas, call 2 is a query and call 3 a focus. After 1, changedAt
    // is 1 and isCurrent false; 2 brings a new context and sets isCurrent to true; 3 leaves that
    // alone, so the context of 2 is returned.
    for (const tool of earlier) {
      const effect = await effectOf({ input, tool, start }, known)
      if (effect === 'changed') known = { ...known, changedAt: tool.requestSequence, isCurrent: false }
      else if (effect !== 'unchanged') known = { ...known, context: effect, isCurrent: true }
    }
    return known.isCurrent
      ? known.context
      : Promise.reject(readRequired(CODE, 'the canvas has changed since it was last read'))
  }

  async function readContext(input: ContinuationRequest): Promise<ContinuationContext> {
    try {
      return await follow(input)
    } catch (error) {
      // Errors already marked for recovery keep their own reason. Others, such as a failed store
      // read, are wrapped with the first error as cause, so that callers can rely on this code.
      if (isMarked(error, 'toolExecutionRecoveryRequired')) throw error
      throw recoveryError(CODE, 'an earlier call could not be proven', error)
    }
  }

  return Object.freeze({
    readContext,
    read: async (input: ContinuationRequest): Promise<SafeCanvasSummary> => (await readContext(input)).summary,
  })
}
