/*
 * Defines the tool that puts one draft node on the canvas and reports what can be read back.
 * prepare builds a plan from the recorded call and names it by its digest; execute checks the
 * plan, sends its command, persists a committed one and reads the node back; recover only reads
 * back. Both end in readResult, so they report success on the same proof. Once the command may
 * have gone out, doubt is answered as uncertain and the command is not sent again.
 */
import { parameters as withTable } from '#shared/assistant/plans/table-draft.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  cleanCanvasDraftPlan,
  createCanvasDraftPlan,
  DRAFT_TOOL,
} from '../../records/canvas-plans/create-draft-plan.ts'
import {
  createdDraftOutcome,
  draftExecutionReference,
  verifyRetainedDraftResult,
} from '../../records/canvas-plans/created-draft.ts'
import type { CanvasDraftPlan } from '../../records/canvas-plans/draft-plan.ts'
import { parameters as withPurposes } from '../../records/generation/purposes.ts'
import { harnessRegistryPolicy } from '../../records/registry/revisions.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { HarnessToolInput, HarnessToolOutcome } from '../../records/tools/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'
import { createHarnessDraftPreparer, DESCRIPTION, draftValidator, PARAMETERS } from './draft-preparer.ts'
import type { HarnessReferences } from './references.ts'
import type { CanvasAppDomain, CanvasTool } from './types.ts'

/**
 * For doubt after the command may have gone out. Effects of 'none' would be wrong here, because
 * the node may exist.
 */
const UNPROVEN: HarnessToolOutcome = Object.freeze({
  status: 'uncertain',
  effects: 'unknown',
  content: '草稿的保存结果尚未确认，不会重复创建。',
})
/**
 * Used before the command is sent, or when the adapter stage rejected it.
 */
const REFUSED: HarnessToolOutcome = Object.freeze({
  status: 'rejected',
  effects: 'none',
  content: '当前草稿操作未通过核对，尚未创建节点。',
})

export interface CreateDraftOptions {
  readonly scope: RunScope
  readonly registryRevision: string
  readonly sourceReader: HarnessToolSource
  readonly domain: CanvasAppDomain
  /** The domain's, with what the revision adds to it. */
  readonly readContext: CanvasAppDomain['readContext']
  readonly references: Pick<HarnessReferences, 'resolve'>
  /** Records what was proven. */
  readonly addReference: (reference: ExecutionReference) => Promise<unknown>
  /** Asks once more whether a qualified picture model is still the account's. */
  readonly verifyDraft?: (plan: CanvasDraftPlan, signal: AbortSignal) => Promise<boolean>
}

/** Adds one node to the canvas. The node is created at most once, and counts only when the saved file shows it. */
export function createHarnessCanvasDraftTool(options: CreateDraftOptions): CanvasTool {
  const { scope, registryRevision, sourceReader, domain, readContext, references, addReference, verifyDraft } = options
  // Both features are off unless the revision's policy turns them on. The same flags shape the
  // parameters, the validator and the preparer, which have to accept the same drafts.
  const { generationPurposes = false, tableDrafts = false } = harnessRegistryPolicy(registryRevision)
  const withAudio = generationPurposes ? withPurposes(PARAMETERS, true) : PARAMETERS
  const parameters = (tableDrafts ? withTable(withAudio) : withAudio) as unknown as JsonObject
  const validate = draftValidator({ generationPurposes, tableDrafts })

  // Ties the plan to this call: same run, call id, tool name, arguments and scope, and an
  // executionRef that repeats the plan's digest. A mismatch throws before anything is sent.
  function planOf({ taskId, call, prepared }: HarnessToolInput): CanvasDraftPlan {
    const plan = cleanCanvasDraftPlan(prepared.plan)
    const { source, planDigest } = plan
    const isOfCall =
      validate(call.args) &&
      taskId === scope.runId &&
      call.id === source.toolCallId &&
      call.name === source.toolName &&
      canonicalJson(call.args) === canonicalJson(source.arguments) &&
      canonicalJson(source.scope) === canonicalJson(scope) &&
      prepared.executionRef === `plan-${planDigest}`
    if (!isOfCall) throw codedError('HARNESS_DRAFT_TOOL_BINDING_INVALID')
    return plan
  }

  const keyOf = ({ source }: CanvasDraftPlan) => ({
    scope,
    localTurnId: source.localTurnId,
    toolCallId: source.toolCallId,
  })

  // The reference is recorded before the outcome is returned. If reading back or recording fails,
  // both callers answer with UNPROVEN.
  async function readResult(plan: CanvasDraftPlan): Promise<HarnessToolOutcome> {
    const readback = await domain.readCreated(plan)
    const { proof, reference } = draftExecutionReference(plan, readback)
    await addReference(reference)
    // Showing the node is an extra: it is not awaited, and its failure leaves the proven result as
    // it is.
    void domain.presentVerified(plan).catch(() => {})
    return createdDraftOutcome(plan, readback!.receipt, proof)
  }

  return Object.freeze<CanvasTool>({
    name: DRAFT_TOOL,
    description: DESCRIPTION,
    parameters,
    risk: 'reversible',
    validateArguments: validate,

    async prepare({ taskId, call, state, signal }) {
      const localTurnId = state.turns.at(-1)!.id
      const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
      const preparer = createHarnessDraftPreparer({
        references,
        generationPurposes,
        tableDrafts,
        readContext: () => readContext(scope, source, signal),
        async prepareDomainPlan(prepared, context) {
          // The digest of this plan goes into the executionRef, where planOf later compares the
          // two.
          const plan = createCanvasDraftPlan(source, prepared, context)
          return { status: 'ready', executionRef: `plan-${plan.planDigest}`, plan: plan as unknown as JsonObject }
        },
      })
      return preparer.prepare({ taskId, call, signal })
    },

    async execute(input) {
      const plan = planOf(input)
      const { sourceDigest } = await sourceReader.readStarted(keyOf(plan))
      // Plans without image choices, or a tool without verifyDraft, count as current.
      const isCurrent = plan.imageChoices && verifyDraft ? await verifyDraft(plan, input.signal) : true
      if (sourceDigest !== plan.source.sourceDigest || !isCurrent || input.signal.aborted) return REFUSED
      // A room check that fails counts as a full canvas; refusing is still truthful, since nothing
      // has been sent.
      if (!(await domain.hasRoom(plan.source).catch(() => false))) return REFUSED
      try {
        const answer = asRecord(await domain.run(plan.command, scope, input.signal, plan.source))
        // A rejection at another stage is not taken as proof that nothing changed, so it goes on
        // to the read-back.
        if (answer.status === 'rejected' && answer.stage === 'adapter') return REFUSED
        // A committed answer still has to be persisted. For other answers the read-back alone
        // decides.
        const saved = answer.status === 'committed' ? await domain.persist(plan, scope) : 'saved'
        // The await keeps a failed read-back inside this try; without it the rejection would
        // bypass the catch.
        return saved === 'saved' ? await readResult(plan) : UNPROVEN
      } catch {
        return UNPROVEN
      }
    },

    async recover(input) {
      const plan = planOf(input)
      await sourceReader.readForRecovery(keyOf(plan))
      // A failed read-back becomes UNPROVEN, while a plan that does not fit the call, or a failed
      // source read, is thrown.
      return readResult(plan).catch(() => UNPROVEN)
    },

    verifyResult: (prepared, result, references) => verifyRetainedDraftResult(prepared?.plan, result, references),
  })
}
