/*
 * Builds the plan for a canvas change from a model's call, and checks stored plans when they come
 * back. Building validates the arguments, resolves them to private ids, lets the mutation facade
 * plan the change on the saved draft, and wraps the result in an intent and a plan that each carry
 * a digest. Reading works in two stages: first the stored plan is checked against itself, then it
 * is rebuilt from its source and compared whole. Both stages depend on the builder being
 * deterministic, so anything that varies between runs would make stored plans fail.
 */
import { CONFIGURATION_ARGUMENTS_INVALID } from '#shared/assistant/capabilities/expected-configuration.ts'
import { bindingOf } from '#shared/assistant/facades/captured-objects.ts'
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import type { CapturedCanvas } from '#shared/assistant/facades/types.ts'
import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import {
  describeAssistantCanvasMutationV2,
  MUTATION_COPY,
  readMutationSummaryEffects,
} from '#shared/assistant/plans/mutation-description.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import {
  type MutationChange,
  type MutationIntent,
  type PlanBinding,
  PROJECT_UNDO_POLICY,
} from '#shared/assistant/plans/types.ts'
import { MUTATION_INTENT_SCHEMA } from '#shared/assistant/provider/mutation-intent.ts'
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, list, matches, oneOf, refuse } from '#shared/kit/records.ts'
import { asRecord, isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import type { CapturedBundle } from '../../context/cloud-captures/capture-owner.ts'
import { restoreAssistantCanvasQueryReferencesV2 } from '../../context/query-references.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { DELETE_NODES_TOOL_NAME, UPDATE_NODE_TOOL_NAME } from '../catalogue/tool-names.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import {
  cleanAssistantProviderCanvasMutationArgumentsV2,
  MUTATION_TOOLS,
  type MutationToolName,
} from './mutation-arguments.ts'
import { type MutationDetail, resolveAssistantMutationOperationV2 } from './mutation-operation.ts'
import {
  assertDeclared,
  assertStartOfPlan,
  callId,
  catalogBindingOf,
  cleanPlanCall,
  IDENTITY_KEYS,
  PLAN_KEYS,
  type PlanCall,
  type PlanFields,
  toolIdentityOf,
} from './plan-fields.ts'
import { createAssistantProviderQueryCreationSourceV2, type QueryCreationSource } from './query-source.ts'
import { assertAssistantMutationReportBudgetV2 } from './report-budget.ts'

// A change of what is on the canvas. It is worked out on the saved file, as that stood after a query of the same model
// call, and the page has to come to the same result before it changes anything.

export const MUTATION_PLAN_SCHEMA = 'assistant-provider-canvas-mutation-plan-v2'
export { MUTATION_COPY, MUTATION_INTENT_SCHEMA }
/**
 * Applied when a stored plan is read, before its fields are looked at.
 */
const MAX_PLAN_BYTES = 524_288
/**
 * Bounds the targets and the changes separately, not their sum.
 */
const MAX_OBJECTS = 256
/**
 * Maps each id field of the intent to the word used in making that id. The action id, for example,
 * uses "provider-canvas-action" and "assistant-canvas-mutation-action-v2". Changing a word changes
 * the ids, and assertIntent would then refuse plans that are already stored.
 */
const ID_KINDS = {
  actionId: 'action',
  executionKey: 'execution',
  canvasTransactionId: 'transaction',
  undoTransactionId: 'undo',
} as const

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_MUTATION_PLAN_V2_INVALID')
/**
 * Supplies the digest of each target's prior state and the digest that ties the draft before the
 * change to the draft after it.
 */
const undo = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/**
 * The part of the plan that describes the change itself. It repeats the tool, permission and mode
 * of the plan around it, and assertIntent demands that both copies agree.
 */
export interface ProviderCanvasMutationIntent extends AcceptedToolIdentity, MutationIntent {
  readonly schema: typeof MUTATION_INTENT_SCHEMA
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly recoveryPolicy: 'receipt-readback-only'
  readonly binding: CreationContext
  readonly snapshotDigest: string
  readonly operation: UnknownRecord
  /**
   * The objects that the planner bound, each with a digest of its state before the change;
   * targetNodeIds is the subset of them that are nodes.
   */
  readonly targets: readonly PlanBinding[]
  readonly targetNodeIds: readonly string[]
  readonly safeProjection: UnknownRecord & { readonly summary: string }
}

export interface MutationSourceReference extends UnknownRecord {
  readonly queryReference: UnknownRecord & { readonly sealedDigest: string }
}

export interface MutationPlan extends PlanFields {
  readonly schema: typeof MUTATION_PLAN_SCHEMA
  readonly arguments: UnknownRecord & { readonly snapshotDigest: string }
  readonly querySource: QueryCreationSource
  readonly sourceReference: MutationSourceReference
  readonly detailReferences: readonly UnknownRecord[]
  /**
   * Says the same as the intent's requiresConfirmation: confirm when it is true, low when it is
   * false.
   */
  readonly riskLevel: 'low' | 'confirm'
  readonly primitiveIntent: ProviderCanvasMutationIntent
}

/** The saved canvas behind a call, as the run's journal keeps it, and the query that it belongs to. */
export interface MutationSource {
  readonly reference: MutationSourceReference
  readonly draft: CanvasDraft
  readonly bundle: CapturedBundle
}

export interface MutationPlanInput extends PlanCall {
  readonly toolName: MutationToolName
  readonly startDescriptor: unknown
  readonly argumentsText: string
  readonly source: MutationSource
  readonly details: readonly MutationDetail[]
}

/**
 * Depends only on the accepted identity and the tool name, so the ids can be worked out again from
 * a stored plan without its source.
 */
function idsOf(identity: AcceptedToolIdentity, toolName: string) {
  const seed = { ...identity, toolName }
  const entries = Object.entries(ID_KINDS).map(([key, kind]) => [
    key,
    callId(`provider-canvas-${kind}`, `assistant-canvas-mutation-${kind}-v2`, seed),
  ])
  return Object.fromEntries(entries) as Readonly<Record<keyof typeof ID_KINDS, string>>
}

/**
 * Gathers draft, query source and restored references into the shape that the facade takes. The
 * references are restored under the call's scope, the capture and their record digest. The media
 * facts are spread in only when present, so that otherwise the key itself is missing.
 */
function capturedCanvas({ bundle, draft }: MutationSource, scope: PlanCall['scope']): CapturedCanvas {
  const { captureId, descriptor, mediaCatalogFacts, references, source } = bundle
  const binding = { scope, captureId, recordDigest: references.recordDigest }
  return {
    draft,
    querySource: source,
    descriptor,
    referenceOwner: restoreAssistantCanvasQueryReferencesV2(references, binding),
    runtimeKey: captureId,
    workflowScopeKey: scope.workflowScopeKey,
    ...(mediaCatalogFacts && { mediaCatalogFacts }),
  }
}

/** These say that the evidence behind a plan does not hold together. */
const UNPROVEN = [
  'active-gesture',
  'before-facts-changed',
  'configuration-stale',
  'current-settings-unavailable',
  'invalid-operation',
  'invalid-private-source',
  'scope-incomplete',
  'target-binding-invalid',
] as const

/** Any other refusal is the model's mistake: it asks for what this canvas cannot take, or already is. */
function failPlanning(reason: string): never {
  // The listed reasons are the exception and end in this module's own error code. A reason that is
  // not in the list counts as an argument error, so a new planner reason that concerns evidence
  // has to be added to UNPROVEN.
  if (!isOneOf(reason, UNPROVEN)) throw codedError(CONFIGURATION_ARGUMENTS_INVALID, reason)
  return fail(`change cannot be planned (${reason})`)
}

/**
 * The user can take back every change, and its page has to prove it. One that is too large for that, as any change of a
 * node is on a canvas of more than 1,024, is refused before anybody is asked or begins.
 */
function withinLimits<Value>(work: () => Value): Value {
  try {
    return work()
  } catch (cause) {
    // Whatever the work throws is reported as a size problem, with the real error kept as the
    // cause. Wrap only steps for which that message fits.
    throw codedError(CONFIGURATION_ARGUMENTS_INVALID, 'too large to be taken back', { cause })
  }
}

/**
 * Resolves the call and picks the planner: node updates have their own, and the other four tools
 * share the graph planner. Both branches return the same shape, so the builder need not know which
 * one ran. A refusal by either goes through failPlanning.
 */
function planChange(input: MutationPlanInput, args: UnknownRecord, scope: PlanCall['scope']) {
  const { details, source, toolName } = input
  const canvas = capturedCanvas(source, scope)
  // The group id is seeded from the call's identity and the tool, so planning the same call again
  // gives a new group the same id.
  const seed = { ...pickMembers(input, IDENTITY_KEYS), toolName }
  const { operation, targetKeys } = resolveAssistantMutationOperationV2({
    toolName,
    args,
    source: canvas.querySource,
    references: canvas.referenceOwner as ReturnType<typeof restoreAssistantCanvasQueryReferencesV2>,
    details,
    allocatedGroupId: callId('provider-canvas-group', 'assistant-canvas-mutation-group-v2', seed),
  })
  if (toolName !== UPDATE_NODE_TOOL_NAME) {
    const plan = mutationFacade.planCanvasV3AssistantSavedGraphMutationV2({ ...canvas, targetKeys, operation })
    return plan.status === 'ready'
      ? { operation, plan, bindings: plan.bindings, effects: {} }
      : failPlanning(plan.reason)
  }
  // The node planner is given the model's reference and digest for the node, whereas the graph
  // planner is given target keys.
  const target = { nodeRef: args.nodeRef as string, nodeDigest: args.nodeDigest as string }
  const plan = mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({ ...canvas, ...target, operation })
  if (plan.status === 'rejected') return failPlanning(plan.reason)
  // This planner's result is not used for bindings, so they are read from the canvas by key. An
  // update records one key, that of its node.
  const bindings = targetKeys.map((key) => bindingOf(canvas, key)!)
  // Counts of what the update affects beyond the node itself. They go into the summary; graph
  // changes pass an empty object instead.
  const effects = {
    edgeCount: plan.affectedEdgeIds.length,
    referenceCount: plan.affectedCellReferenceTargets.length,
  }
  return { operation, plan, bindings, effects }
}

/** Always the same for the same input: a stored plan is worked out again whenever it is read. */
export function createAssistantProviderCanvasMutationPlanV2(
  input: MutationPlanInput,
  undoPolicy: string | null = PROJECT_UNDO_POLICY,
): MutationPlan {
  // The call is cleaned first because its scope is needed to clean the start descriptor and,
  // later, to restore the references.
  const call = cleanPlanCall(input, () => fail('request sequence'))
  const { details, source, toolName } = input
  const start = cleanStartDescriptor(input.startDescriptor, call.scope)
  const args = cleanAssistantProviderCanvasMutationArgumentsV2(toolName, input.argumentsText)
  const { capabilityId, permission } = getAssistantToolCapabilityV2(toolName)!
  assertDeclared(start, call.modelCallRef, { toolName, capabilityId }, fail)
  const { bundle, draft, reference } = source
  // The arguments carry the digest of the snapshot that the model saw. If it differs from the
  // captured one, the references would be resolved against a different canvas state, so planning
  // stops before that.
  if (args.snapshotDigest !== bundle.source.snapshotDigest) fail('arguments name another query')

  const { bindings, effects, operation, plan } = planChange(input, args, call.scope)
  const identity = pickMembers(call, IDENTITY_KEYS)
  const assistantModeId = oneOf(start.assistantModeId, ASSISTANT_MODES, fail)
  // A deletion needs confirmation even when the planner does not ask for it; the reader holds
  // destructive tools to the same rule.
  const requiresConfirmation = plan.requiresConfirmation || toolName === DELETE_NODES_TOOL_NAME
  const targets = bindings.map(({ expected, id, kind, queryDigest, queryRef }): PlanBinding => {
    return { kind, id, queryRef, queryDigest, beforeDigest: undo.hash(kind, expected)! }
  })
  const { actionTypes, afterDraft, changes } = plan
  const head = { toolName, capabilityId, permission, assistantModeId }
  // With a null undoPolicy both undo fields are left out entirely. That lets a stored plan without
  // them be rebuilt with the same keys, and so with the same digests.
  const intent = {
    schema: MUTATION_INTENT_SCHEMA,
    ...identity,
    ...head,
    ...idsOf(identity, toolName),
    recoveryPolicy: 'receipt-readback-only',
    binding: bundle.creationContext,
    snapshotDigest: args.snapshotDigest,
    operation,
    targets,
    changes,
    actionTypes,
    targetNodeIds: targets.flatMap(({ id, kind }) => (kind === 'node' ? [id] : [])),
    requiresConfirmation,
    safeProjection: {
      schema: 'assistant-provider-canvas-safe-projection-v2',
      action: 'mutate',
      targetCount: targets.length,
      summary: describeAssistantCanvasMutationV2(toolName, args, effects),
    },
    ...(undoPolicy !== null && {
      undoPolicy,
      undoSnapshotDigest: withinLimits(() => undo.snapshotDigest(draft, draftAsCommitted(draft, afterDraft), changes)),
    }),
  } as const
  // The intent's digest is taken first and lies inside the body that the plan's digest covers. A
  // changed target therefore breaks both digests.
  const body = {
    schema: MUTATION_PLAN_SCHEMA,
    ...call,
    ...head,
    startDescriptorDigest: startDescriptorDigest(start),
    catalogBinding: catalogBindingOf(start),
    arguments: args,
    querySource: createAssistantProviderQueryCreationSourceV2({ bundle, sealed: reference.queryReference }),
    sourceReference: reference,
    detailReferences: details.map((detail) => detail.reference),
    riskLevel: requiresConfirmation ? 'confirm' : 'low',
    primitiveIntent: { ...intent, intentDigest: digest(MUTATION_INTENT_SCHEMA, intent) },
  } as const
  // Runs on the finished intent, digest included, and before the plan is returned, so a change
  // over the report budget never becomes a plan.
  withinLimits(() => assertAssistantMutationReportBudgetV2(body.primitiveIntent))
  return deepFreeze({ ...body, planDigest: digest(MUTATION_PLAN_SCHEMA, body) })
}

/**
 * The fields that an intent must have. The two undo fields are missing here because the reader
 * passes them as optional. A field added to the intent in the builder has to be added here too, or
 * new plans will fail when read.
 */
const INTENT_KEYS = [
  'schema',
  ...IDENTITY_KEYS,
  'toolName',
  'capabilityId',
  'permission',
  'assistantModeId',
  'actionId',
  'executionKey',
  'canvasTransactionId',
  'undoTransactionId',
  'recoveryPolicy',
  'binding',
  'snapshotDigest',
  'operation',
  'targets',
  'changes',
  'actionTypes',
  'targetNodeIds',
  'requiresConfirmation',
  'safeProjection',
  'intentDigest',
] as const

/**
 * Checks the intent against the plan around it, using nothing but the stored data and the tool
 * catalogue's wording. Values that can be derived, such as digests, ids and the summary, are
 * worked out again and compared.
 */
function assertIntent(intent: UnknownRecord, plan: UnknownRecord, identity: AcceptedToolIdentity): void {
  const { intentDigest, ...body } = intent
  const { arguments: args, riskLevel, toolName } = plan
  const { summary } = asRecord(intent.safeProjection)
  // Either both undo fields are absent, or the policy is the known one and the digest has the
  // expected hex form. One without the other is refused.
  const isUndoSound =
    intent.undoPolicy === undefined
      ? intent.undoSnapshotDigest === undefined
      : intent.undoPolicy === PROJECT_UNDO_POLICY && matches(intent.undoSnapshotDigest, HEX64_PATTERN)
  // The effect counts are stored nowhere but in the summary. They are read back out of it, and the
  // sentence is composed again with them and the arguments; the result must match word for word.
  // Whether the counts are right shows only when the plan is rebuilt from its source.
  const isSame =
    intent.schema === MUTATION_INTENT_SCHEMA &&
    isUndoSound &&
    intentDigest === digest(MUTATION_INTENT_SCHEMA, body) &&
    sameCanonical(pickMembers(intent, IDENTITY_KEYS), identity) &&
    ['toolName', 'capabilityId', 'permission', 'assistantModeId'].every((key) => intent[key] === plan[key]) &&
    intent.snapshotDigest === asRecord(args).snapshotDigest &&
    intent.requiresConfirmation === (riskLevel !== 'low') &&
    intent.recoveryPolicy === 'receipt-readback-only' &&
    summary === describeAssistantCanvasMutationV2(toolName as string, args, readMutationSummaryEffects(summary))
  if (!isSame) fail('mutation primitive changed')
  for (const [key, id] of Object.entries(idsOf(identity, toolName as string))) {
    if (intent[key] !== id) fail('mutation identity changed')
  }
  // Each list must hold between 1 and 256 entries, so an intent that changes nothing is refused,
  // as is one with 257 targets.
  for (const objects of [intent.targets, intent.changes] as readonly (readonly MutationChange[])[]) {
    list(
      objects,
      { min: 1, max: MAX_OBJECTS },
      (each) => each,
      () => fail('mutation impact bound'),
    )
  }
}

/** Proves that a stored plan is whole. Whether its source bears it out is another question. */
export function cleanAssistantProviderCanvasMutationPlanV2(value: unknown): MutationPlan {
  const keys = [...PLAN_KEYS, 'querySource', 'sourceReference', 'detailReferences', 'riskLevel'] as const
  const plan = exact(assertBoundedTablePlanData(value, MAX_PLAN_BYTES), keys, [], 'mutation plan')
  const identity = toolIdentityOf(cleanPlanCall(plan, () => fail('request sequence')))
  const { assistantModeId, capabilityId, permission, riskLevel, toolName } = plan
  // An unknown tool name gives undefined here, and the argument check on the next line then
  // refuses it with the error code for arguments.
  const entry = isOneOf(toolName, MUTATION_TOOLS) ? getAssistantToolCapabilityV2(toolName) : undefined
  // The stored arguments are turned back into text so that they pass the same checks as the
  // model's own. Comparing the result with the stored object below shows that they came through
  // unchanged.
  const args = cleanAssistantProviderCanvasMutationArgumentsV2(toolName, JSON.stringify(plan.arguments))
  const isSound =
    plan.schema === MUTATION_PLAN_SCHEMA &&
    entry !== undefined &&
    capabilityId === entry.capabilityId &&
    permission === entry.permission &&
    isOneOf(assistantModeId, ASSISTANT_MODES) &&
    isOneOf(riskLevel, ['low', 'confirm']) &&
    (entry.riskClass !== 'destructive-canvas' || riskLevel === 'confirm') &&
    sameCanonical(args, plan.arguments)
  if (!isSound) fail('mutation plan contract')
  const intent = exact(plan.primitiveIntent, INTENT_KEYS, ['undoPolicy', 'undoSnapshotDigest'], 'mutation intent')
  assertIntent(intent, plan, identity)
  // The digest covers the plan without the digest itself, so it has to be taken out before
  // hashing.
  const { planDigest, ...body } = plan
  return planDigest === digest(MUTATION_PLAN_SCHEMA, body)
    ? (plan as unknown as MutationPlan)
    : fail('mutation plan digest changed')
}

/**
 * The plan is checked on its own first, because the comparison with the start descriptor relies on
 * its fields.
 */
export function assertMutationPlanDescriptorV2(value: unknown, startDescriptor: unknown): MutationPlan {
  const plan = cleanAssistantProviderCanvasMutationPlanV2(value)
  assertStartOfPlan(plan, startDescriptor, () => fail('mutation start changed'))
  return plan
}

/** Whether the saved canvas and the details behind a plan still give that very plan. */
export function assertMutationPlanSourceV2(
  plan: MutationPlan,
  evidence: Pick<MutationPlanInput, 'startDescriptor' | 'source' | 'details'> | undefined,
  createPlan = createAssistantProviderCanvasMutationPlanV2,
): void {
  const { arguments: args, primitiveIntent, sourceReference, toolName } = plan
  // Missing evidence is treated like evidence from another query. The references are compared
  // before the costly rebuilding, which could not match with a different one.
  if (!evidence || !sameCanonical(evidence.source.reference, sourceReference)) {
    return fail('mutation lost its original saved source')
  }
  // The identity, tool and arguments come from the stored plan, while the start descriptor, source
  // and details come from the evidence. The builder thus repeats the original call on what the
  // evidence holds now.
  const input = {
    ...cleanPlanCall(plan, fail),
    ...evidence,
    toolName: toolName as MutationToolName,
    argumentsText: JSON.stringify(args),
  }
  // The null matters: passing undefined would select the default policy, and a plan stored without
  // undo fields would be rebuilt with them and never match.
  const again = createPlan(input, primitiveIntent.undoPolicy ?? null)
  // Compares the whole plan, so a difference in any field is enough to refuse it, be it a target,
  // a change or an effect count in the summary.
  if (!sameCanonical(again, plan)) fail('mutation plan differs from original source and formal V3 preflight')
}
