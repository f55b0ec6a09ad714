/*
 * Carries one canvas-changing tool call from its arguments to a result that the saved canvas
 * backs. Preparation resolves the refs, gets a plan from the domain and, where the plan asks for
 * it, goes through the confirmation owner; failures on the way to a plan become refusals with a
 * text. Execution checks that the plan belongs to this call, that its source is unchanged and that
 * any confirmation holds, then sends the plan and reads the file back. What cannot be proven after
 * sending is reported as 'uncertain'. Reconciling finds those calls in the journal and reads the
 * file again without sending anything.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  cleanMainNodeMutationPlan,
  mainMutationExecutionRef,
  observationResult,
} from '#main/assistant/records/canvas-plans/plan-records.ts'
import { verifyRetainedMutationResult, writtenOutcome } from '#main/assistant/records/canvas-plans/retained-change.ts'
import type { MutationPlan, WritePlan } from '#main/assistant/records/canvas-plans/write-plan.ts'
import type { ConfirmedPlan } from '#main/assistant/records/confirmations/types.ts'
import type { JournalMethods } from '#main/assistant/records/harness/run-methods.ts'
import { replayHarnessJournal } from '#main/assistant/records/journal/replay.ts'
import { harnessRegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import type { ExecutionReference } from '#main/assistant/records/runs/types.ts'
import type {
  HarnessPrepareInput,
  HarnessToolInput,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '#main/assistant/records/tools/types.ts'
import type { HarnessToolSource } from '../../kernel/tool-source.ts'
import type { ReferenceResolvers } from '../reading/types.ts'
import type { CanvasTool } from '../types.ts'
import { mjSourceRefOf, toolVariant } from './tool-variants.ts'
import type { MutationConfirmationOwner, MutationDomain } from './types.ts'

export interface MutationToolOptions {
  readonly toolName: string
  readonly scope: RunScope
  /**
   * Selects the policy, and through it the variant that supplies the tool's description,
   * parameters, validation and texts.
   */
  readonly registryRevision: string
  readonly runStore: Pick<JournalMethods, 'readHarnessJournal'>
  readonly sourceReader: HarnessToolSource
  readonly domain: MutationDomain
  readonly resolvers: ReferenceResolvers
  /** Of the tools whose changes may have to be confirmed. */
  readonly confirmations?: MutationConfirmationOwner
  /** Records what was proven. */
  readonly addReference: (reference: ExecutionReference) => Promise<unknown>
}

/**
 * The effects value 'none' states that nothing was written, so this fits only where no write can
 * have happened; UNPROVEN is for the rest.
 */
const rejected = (content: string, reasonCode?: string) =>
  ({ status: 'rejected', effects: 'none', content, ...(reasonCode && { reasonCode }) }) as const

const STOPPED = rejected('修改在写入前已停止。')
const UNBOUND = rejected('修改来源未通过核对，尚未修改节点。')
const UNCONFIRMED = rejected('修改确认已失效，本次没有写入。')
/**
 * The status 'uncertain' is what reconcile looks for later, so a call that ends here can still be
 * settled by reading the file.
 */
const UNPROVEN: HarnessToolOutcome = Object.freeze({
  status: 'uncertain',
  effects: 'unknown',
  content: '修改的保存结果尚未确认，不会重复写入。',
})

/**
 * Answers for literal text replacement, keyed by error code. They go out without a reasonCode.
 */
const LITERAL_ANSWERS: Readonly<Record<string, string>> = {
  MAIN_MUTATION_LITERAL_NO_MATCH: canonicalJson({
    message: '未找到指定文字，原文未修改。',
    replacementCount: 0,
    state: 'not-found',
  }),
  MAIN_MUTATION_LITERAL_NO_CHANGE: canonicalJson({
    message: '替换后的文字没有变化，原文未修改。',
    replacementCount: 0,
    state: 'unchanged',
  }),
  MAIN_MUTATION_LITERAL_RESULT_LIMIT: '替换结果超出文字长度或格式限制，原文未修改。',
}
/**
 * Decides which codes may be shown as reasonCode. MAIN_GRAPH_TARGET_UNAVAILABLE passes; an
 * ordinary error message with spaces or small letters does not, and is replaced by a general code.
 */
const PUBLIC_CODE =
  /^(?:(?:MAIN_(?:NODE_SETTINGS|GRAPH|TABLE|LAYOUT|MUTATION)|HARNESS_(?:TABLE|QUERY))_|ASSISTANT_CANVAS_MUTATION_SOURCE_V2_)[A-Z0-9_]+$/

function explain(error: unknown, unplanned: string): HarnessToolPreparation {
  // An error without a code is judged by its message, which for coded errors and plain ones alike
  // is then tested against the pattern below.
  const code = errorCode(error) ?? errorMessage(error)
  // Looks at own keys only, so a message such as 'toString' does not pick up an inherited member.
  if (Object.hasOwn(LITERAL_ANSWERS, code)) return rejected(LITERAL_ANSWERS[code]!)
  const { publicMessage } = (error ?? {}) as { readonly publicMessage?: unknown }
  // A publicMessage set by the thrower wins over the tool's general text, as with the undo limit,
  // whose message says what the user can do instead.
  const content = typeof publicMessage === 'string' ? publicMessage : unplanned
  return rejected(content, PUBLIC_CODE.test(code) ? code : 'MAIN_MUTATION_PREPARATION_UNAVAILABLE')
}

/**
 * Treats null and undefined as equal, so an absent field matches one stored as null.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

/** A tool that changes the canvas. A change is sent at most once, and counts only when the saved file shows it. */
export function createHarnessMutationTool(options: MutationToolOptions): CanvasTool {
  const { toolName, scope, registryRevision, runStore, sourceReader, domain, resolvers, confirmations } = options
  const variant = toolVariant(toolName, harnessRegistryPolicy(registryRevision), resolvers)
  const { texts, valid } = variant

  const keyOf = ({ localTurnId, toolCallId }: ToolSource) => ({ scope, localTurnId, toolCallId })

  // Throws unless the prepared plan is the one made for this very call. Run, tool, call id,
  // arguments and scope must agree, and the execution reference is computed anew from the cleaned
  // plan instead of being taken on trust.
  function planOf({ taskId, call, prepared }: HarnessToolInput): WritePlan {
    const plan = cleanMainNodeMutationPlan(prepared.plan)
    const { source } = plan
    const isOfCall =
      taskId === scope.runId &&
      call.name === toolName &&
      source.toolName === toolName &&
      source.toolCallId === call.id &&
      same(source.arguments, call.args) &&
      same(source.scope, scope) &&
      prepared.executionRef === mainMutationExecutionRef(plan)
    if (!isOfCall) throw codedError('MAIN_MUTATION_SOURCE_CHANGED')
    return plan
  }

  async function planCall({ call, state, signal }: HarnessPrepareInput, source: ToolSource): Promise<WritePlan> {
    const target = await variant.targetOf(state, call.args)
    const mjSourceRef = mjSourceRefOf(call.args)
    // Without a Midjourney source ref this stays falsy, and the spread below adds no key.
    const mj = mjSourceRef && { mjSourceNodeId: (await resolvers.resolveNode(state, mjSourceRef)).nodeId }
    return domain.prepare({ source, target, signal, ...mj })
  }

  async function prepare(input: HarnessPrepareInput): Promise<HarnessToolPreparation> {
    const { taskId, call, state, signal } = input
    if (taskId !== scope.runId || call.name !== toolName || !valid(call.args)) return rejected(texts.invalid)
    /** The user's part begins where the plan stands: from there on a failure is no refusal of the call. */
    async function ready(): Promise<HarnessToolPreparation | (() => Promise<HarnessToolPreparation>)> {
      const localTurnId = state.turns.at(-1)!.id
      const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
      const asked = await confirmations?.retained(call.id)
      // A confirmation kept for this call id is reused instead of planning again, but only while
      // it was made from the same source.
      if (asked && asked.plan.source.sourceDigest !== source.sourceDigest) {
        throw codedError('MAIN_MUTATION_SOURCE_CHANGED')
      }
      // Handed back uncalled, so that it runs after the catch below.
      if (asked) return () => confirmations!.preparation(asked)
      const plan = await planCall(input, source)
      if (signal.aborted) return rejected('本次修改在写入前已停止。')
      // If no confirmation owner was given, such a plan is still returned as ready, but execute
      // then refuses it as unconfirmed.
      if (confirmations && 'requiresConfirmation' in plan && plan.requiresConfirmation) {
        const operation = await confirmations.offer(plan as ConfirmedPlan)
        return () => confirmations.preparation(operation)
      }
      return { status: 'ready', executionRef: mainMutationExecutionRef(plan), plan: plan as unknown as JsonObject }
    }
    // The catch covers ready alone. Errors from a function it returns reach the caller as they
    // are.
    const prepared = await ready().catch((error: unknown) => explain(error, texts.unplanned))
    return typeof prepared === 'function' ? prepared() : prepared
  }

  async function readResult(plan: MutationPlan): Promise<HarnessToolOutcome> {
    const { readback, reference } = await domain.read(plan)
    // Awaited before the outcome is built: if recording the reference fails, the caller reports
    // the write as unproven instead of as done.
    await options.addReference(reference)
    // Neither awaited nor allowed to fail the call, since showing the nodes has no bearing on
    // whether the change was saved.
    void domain.present(plan).catch(() => {})
    return writtenOutcome(plan, readback, reference)
  }

  async function write(plan: MutationPlan, signal: AbortSignal): Promise<HarnessToolOutcome> {
    const { receiptId, stage, status } = await domain.execute(plan, signal)
    // Only a rejection at the 'adapter' stage means that nothing was written. One from any other
    // stage falls through to UNPROVEN.
    if (status === 'rejected' && stage === 'adapter') return rejected(texts.changed)
    if (status === 'committed')
      return receiptId && (await domain.persist(plan, receiptId)) ? readResult(plan) : UNPROVEN
    // Here persist is skipped, as the change may already be in the file; the readback decides. An
    // unknown status is never taken as success.
    return status === 'duplicate' || status === 'committed-sync-failed' ? readResult(plan) : UNPROVEN
  }

  async function execute(input: HarnessToolInput): Promise<HarnessToolOutcome> {
    const plan = orNull(() => planOf(input))
    // The source must be recorded as started; a failed lookup counts as no source and ends in
    // UNBOUND before anything is sent.
    const source = plan && (await sourceReader.readStarted(keyOf(plan.source)).catch(() => null))
    if (!plan || !source) return UNBOUND
    if (source.sourceDigest !== plan.source.sourceDigest || input.signal.aborted) return STOPPED
    const mustAsk = 'requiresConfirmation' in plan && plan.requiresConfirmation
    // Authorized last, after the source and abort checks, so a call that stops earlier does not
    // reach the confirmation owner.
    if (mustAsk && !(await confirmations?.authorize(input))) return UNCONFIRMED
    const observed = observationResult(plan)
    // A plan that already has an observation as its result is answered without a write. From write
    // onwards any error becomes UNPROVEN, because the page may have made the change.
    return observed ?? write(plan as MutationPlan, input.signal).catch(() => UNPROVEN)
  }

  /** Only looks: what was sent once is never sent again. */
  async function recover(input: HarnessToolInput): Promise<HarnessToolOutcome> {
    // Unlike execute, this lets a plan or source mismatch throw; only a failed readback becomes
    // UNPROVEN.
    const plan = planOf(input)
    const { sourceDigest } = await sourceReader.readForRecovery(keyOf(plan.source))
    if (sourceDigest !== plan.source.sourceDigest) throw codedError('MAIN_MUTATION_SOURCE_CHANGED')
    const observed = observationResult(plan)
    return observed ?? readResult(plan as MutationPlan).catch(() => UNPROVEN)
  }

  async function reconcile(signal: AbortSignal): Promise<readonly HarnessToolOutcome[]> {
    const { turns, toolCalls } = replayHarnessJournal((await runStore.readHarnessJournal({ scope })).state, scope.runId)
    const calls = turns.flatMap(({ response }) => response?.toolCalls ?? [])
    const outcomes: HarnessToolOutcome[] = []
    for (const { callId, prepared, result, started } of Object.values(toolCalls)) {
      if (signal.aborted) break
      const call = calls.find(({ id, name }) => id === callId && name === toolName)
      // Takes up calls of this tool that were prepared, started and ended as 'uncertain'. A
      // started call with no result at all is passed over, as are those with a settled result.
      if (!call || !started || result?.status !== 'uncertain' || prepared?.status !== 'ready') continue
      // Calls are handled one after another. An abort returns the outcomes gathered so far, while
      // an error thrown by recover ends the whole pass.
      outcomes.push(
        await recover({ taskId: scope.runId, call, prepared: prepared as HarnessToolInput['prepared'], signal }),
      )
    }
    return outcomes
  }

  return Object.freeze<CanvasTool>({
    name: toolName,
    description: variant.description,
    parameters: variant.parameters,
    risk: 'reversible',
    validateArguments: valid,
    prepare,
    execute,
    recover,
    reconcile,
    verifyResult: (prepared, result, references) => verifyRetainedMutationResult(prepared?.plan, result, references),
    ...(confirmations && {
      // Exists only when a confirmation owner was given. An accepted answer lets the task go on;
      // otherwise the result is undefined.
      async confirm(answer) {
        return (await confirmations.confirm(answer)) ? { stopTask: false } : undefined
      },
    }),
  })
}
