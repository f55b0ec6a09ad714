/*
 * Makes the sealed plan of a paid generation out of a tool call, and checks such a plan when it
 * comes back from storage. Creation ties the call, its start descriptor and its arguments to one
 * captured canvas query, compiles the request from the saved draft, and puts the inner generation
 * plan into an intent and the intent into the plan. Reading has three depths: the plan against
 * itself, then against its start descriptor, then against a plan made anew from the saved source.
 * The same helpers derive ids and projection on both ways, so a change to them also makes plans
 * that are already stored fail.
 */
import { compileCanvasV3AssistantGenerationRequestV2 } from '#shared/assistant/facades/generation.ts'
import { assertBoundedTablePlanData } from '#shared/assistant/formats/bounded-plan-data.ts'
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { assistantRuntimeHostIdentity } from '#shared/assistant/scopes/canvas-scope.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { literal, oneOf, refuse, text } from '#shared/kit/records.ts'
import { isRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { generationWorkflowScopeKey } from '#main/storage/grants/identity/workflow-identity.ts'
import { copyAssistantCanvasQueryDataV2 } from '../../context/cloud-captures/capture-rules.ts'
import { restoreAssistantCanvasQueryReferencesV2 } from '../../context/query-references.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import { parseArguments } from './arguments-text.ts'
import { costOfGeneration, type GenerationCost } from './generation-cost.ts'
import {
  cleanGenerationArgumentsV2,
  createAssistantProviderCanvasGenerationPlanV2,
  GENERATION_CAPABILITY,
  GENERATION_TOOL,
  type GenerationArguments,
  type GenerationPlan,
  readGenerationPlanV2,
  REQUEST_KEYS,
  REQUEST_NODE_KEYS,
} from './generation-plan.ts'
import type { MutationSource, MutationSourceReference } from './mutation-plan.ts'
import {
  assertDeclared,
  assertSealedPlan,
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
import { CREATED_KIND_LABELS } from './tool-arguments.ts'

// A generation as the model asks for it: the user's saved node, the paid run that follows from it, and what the card says.

export const GENERATION_ACTION_PLAN_SCHEMA = 'assistant-provider-canvas-generation-action-plan-v2'
export const GENERATION_ACTION_INTENT_SCHEMA = 'assistant-provider-canvas-generation-action-intent-v2'
const TOOL = { toolName: GENERATION_TOOL, capabilityId: GENERATION_CAPABILITY } as const
/**
 * Holds for the argument text and again for the data that was parsed from it.
 */
const MAX_ARGUMENT_BYTES = 4096
const MAX_PLAN_BYTES = 524_288

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_GENERATION_ACTION_PLAN_V2_INVALID')

export interface GenerationActionIntent extends AcceptedToolIdentity {
  readonly schema: typeof GENERATION_ACTION_INTENT_SCHEMA
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly actionId: string
  readonly executionKey: string
  readonly recoveryPolicy: 'original-task-readback-only'
  readonly inputSignature: string
  /** The canvas's private key; the scope may hold its digest. */
  readonly workflowScopeKey: string
  readonly generationPlan: GenerationPlan
  readonly safeProjection: { readonly summary: string }
  readonly intentDigest: string
}

export interface GenerationActionPlan extends PlanFields {
  readonly schema: typeof GENERATION_ACTION_PLAN_SCHEMA
  readonly arguments: GenerationArguments
  readonly querySource: QueryCreationSource
  readonly sourceReference: MutationSourceReference
  readonly riskLevel: 'paid'
  readonly primitiveIntent: GenerationActionIntent
}

/**
 * Creation gives the model's own text to this, reading gives the stored arguments as JSON. Both
 * therefore meet the same size limit and the same exact set of members.
 */
export function cleanGenerationActionArgumentsV2(argumentsText: unknown): GenerationArguments {
  const value = parseArguments(argumentsText, fail, MAX_ARGUMENT_BYTES)
  return cleanGenerationArgumentsV2(copyAssistantCanvasQueryDataV2(value, MAX_ARGUMENT_BYTES))
}

/**
 * Follows from the identity of the tool call and the kind alone, so that the cleaner can work out
 * both ids again and compare them. The action id also feeds the identity of the paid run, which
 * makes a repeated call come out as the same run.
 */
const stableId = (identity: AcceptedToolIdentity, kind: 'action' | 'execution') =>
  callId(`provider-generation-${kind}`, `assistant-generation-${kind}-v2`, identity)

/**
 * Depends on nothing but the kind, so a stored projection can be compared with a fresh one without
 * the canvas.
 */
const projectionOf = (kind: GenerationPlan['kind']) =>
  ({
    schema: 'assistant-provider-canvas-safe-projection-v2',
    action: 'generate',
    targetCount: 1,
    summary: `生成${CREATED_KIND_LABELS[kind]}（需确认付费）`,
  }) as const

export interface GenerationActionInput extends PlanCall {
  readonly startDescriptor: unknown
  readonly argumentsText: string
  readonly source: MutationSource
  /** What the user was told of a plan that is made again. Prices change, and with them how they are worked out. */
  readonly cost?: GenerationCost
}

/**
 * Compiles the request from the draft as it was saved, after making sure that the capture and the
 * call speak of the same canvas. The scope key and the catalogue facts go back along with it,
 * because the intent and the cost need them.
 */
function compileRequest({ bundle, draft }: MutationSource, call: PlanCall, args: GenerationArguments) {
  const { captureId, creationContext, descriptor, identity, mediaCatalogFacts, references, source } = bundle
  if (!mediaCatalogFacts) return fail('query knows no models')
  const workflowScopeKey = generationWorkflowScopeKey(bundle.storageBinding.storage)
  // The key comes from the storage binding. Its host identity and the key of the creation context
  // must both equal the key in the call's scope; if one differs, the capture belongs to another
  // canvas and nothing is compiled.
  const isOfCanvas = [
    assistantRuntimeHostIdentity('workflow', workflowScopeKey),
    creationContext.workflowScopeKey,
  ].every((key) => key === call.scope.workflowScopeKey)
  if (!isOfCanvas) fail('query of another canvas')
  // The references are restored under the scope, the capture and the record digest that they were
  // kept with, and the capture id then serves as the runtime key too.
  const binding = { scope: identity.scope, captureId, recordDigest: references.recordDigest }
  const compiled = compileCanvasV3AssistantGenerationRequestV2({
    draft,
    querySource: source,
    descriptor,
    referenceOwner: restoreAssistantCanvasQueryReferencesV2(references, binding),
    runtimeKey: captureId,
    workflowScopeKey,
    mediaCatalogFacts,
    nodeRef: args.nodeRef,
    nodeDigest: args.nodeDigest,
  })
  return { ...compiled, workflowScopeKey, mediaCatalogFacts }
}

/** The members of a record that have a value, of those that a plan may hold. */
const present = (record: object, keys: readonly string[]): UnknownRecord =>
  Object.fromEntries(Object.entries(record).filter(([key, value]) => keys.includes(key) && value !== undefined))

/**
 * Cleans first, then ties the call to its query, then compiles, and seals from the inside out.
 * Nothing is run or paid here; the result is a frozen description of the run.
 */
export function createGenerationActionPlanV2(input: GenerationActionInput): GenerationActionPlan {
  // The input also holds the source and perhaps a cost. They are left out before the exact check,
  // which does not list them, and are read from the input itself further down.
  const given = exact(
    pickMembers(input, [...IDENTITY_KEYS, 'requestSequence', 'startDescriptor', 'argumentsText']),
    [...IDENTITY_KEYS, 'requestSequence', 'startDescriptor', 'argumentsText'],
    [],
    'generation action input',
  )
  // The call has to be cleaned before the start descriptor, which is checked against the scope of
  // that call.
  const call = cleanPlanCall(given, fail)
  const start = cleanStartDescriptor(given.startDescriptor, call.scope)
  const args = cleanGenerationActionArgumentsV2(given.argumentsText)
  assertDeclared(start, call.modelCallRef, TOOL, fail)
  const { bundle, reference } = input.source
  const identity = toolIdentityOf(call)
  const { descriptorDigest } = bundle.descriptor as UnknownRecord
  // Three ties have to hold: the source was kept for this very tool call, the snapshot that the
  // model names is the one in the bundle, and the bundle's descriptor is the one that the start
  // was given. A digest from an earlier reading of the canvas fails here, before anything is
  // compiled.
  const isOfQuery =
    sameCanonical(reference.identity, identity) &&
    args.snapshotDigest === bundle.source.snapshotDigest &&
    descriptorDigest === start.nodeCapabilityDescriptorDigest
  if (!isOfQuery) fail('source of another call')

  const compiled = compileRequest(input.source, call, args)
  const { confirmationSummary, inputSignature, kind, nodeId, request, workflowScopeKey } = compiled
  const { inputSummary, modelTitle, nodeTitle, replacesExistingOutput, specLabel } = confirmationSummary
  // The request is cut down to the listed keys that have a value, because the inner plan accepts
  // no others. A cost that is passed in wins over a newly worked out one: a plan made at 12 points
  // is made again with 12, even if the catalogue would now give 15.
  const generationPlan = createAssistantProviderCanvasGenerationPlanV2({
    actionId: stableId(identity, 'action'),
    scope: call.scope,
    query: {
      ...pickMembers(args, ['nodeRef', 'nodeDigest', 'snapshotDigest']),
      catalogDigest: descriptorDigest as string,
    },
    nodeId,
    kind,
    request: {
      ...present(request, REQUEST_KEYS),
      node: present(request.node, REQUEST_NODE_KEYS),
    } as unknown as GenerationPlan['request'],
    confirmationSummary: {
      cost: input.cost ?? costOfGeneration(compiled.mediaCatalogFacts, kind, request),
      inputSummary,
      modelTitle,
      nodeTitle,
      specLabel,
      ...(replacesExistingOutput !== undefined && { replacesExistingOutput }),
    },
  })
  const assistantModeId = oneOf(start.assistantModeId, ASSISTANT_MODES, fail)
  const head = { ...TOOL, permission: GENERATION_CAPABILITY, assistantModeId }
  // Built without its digest, which is taken over this object and added below. Its action id is
  // read from the inner plan, so the two cannot drift apart here.
  const intent = {
    schema: GENERATION_ACTION_INTENT_SCHEMA,
    ...identity,
    ...head,
    actionId: generationPlan.actionId,
    executionKey: stableId(identity, 'execution'),
    recoveryPolicy: 'original-task-readback-only',
    inputSignature,
    workflowScopeKey,
    generationPlan,
    safeProjection: projectionOf(kind),
  } as const
  // The outermost of three seals. The inner plan has its own digest, the intent digest covers the
  // inner plan, and the plan digest covers the intent: another node id would change all three.
  const plan = {
    schema: GENERATION_ACTION_PLAN_SCHEMA,
    ...call,
    ...head,
    startDescriptorDigest: startDescriptorDigest(start),
    catalogBinding: catalogBindingOf(start),
    arguments: args,
    querySource: createAssistantProviderQueryCreationSourceV2({ bundle, sealed: reference.queryReference }),
    sourceReference: reference,
    riskLevel: 'paid',
    primitiveIntent: { ...intent, intentDigest: digest(GENERATION_ACTION_INTENT_SCHEMA, intent) },
  } as const
  return deepFreeze({ ...plan, planDigest: digest(GENERATION_ACTION_PLAN_SCHEMA, plan) })
}

/**
 * The optional list is empty where these are used, so a new member of the intent must be added
 * here as well, or reading refuses the plans that creation makes.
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
  'recoveryPolicy',
  'inputSignature',
  'workflowScopeKey',
  'generationPlan',
  'safeProjection',
  'intentDigest',
] as const

/**
 * Checks a stored plan without its canvas: shape, seals, and whatever can be derived from the plan
 * itself. Whether the request really follows from the saved draft is left to
 * assertGenerationActionSourceV2.
 */
export function cleanGenerationActionPlanV2(value: unknown): GenerationActionPlan {
  const copy = assertBoundedTablePlanData(value, MAX_PLAN_BYTES)
  const plan = exact(copy, [...PLAN_KEYS, 'querySource', 'sourceReference', 'riskLevel'], [], 'generation action plan')
  const intent = exact(plan.primitiveIntent, INTENT_KEYS, [], 'generation action intent')
  const identity = toolIdentityOf(cleanPlanCall(plan, fail))
  const args = cleanGenerationActionArgumentsV2(JSON.stringify(plan.arguments))
  // Builds the inner plan anew from its input members, so it is already known to agree with its
  // own digest when it is compared below.
  const inner = readGenerationPlanV2(intent.generationPlan)
  const form = { ...TOOL, plan: GENERATION_ACTION_PLAN_SCHEMA, intent: GENERATION_ACTION_INTENT_SCHEMA }
  assertSealedPlan(plan, intent, form, fail)
  literal(plan.riskLevel, 'paid', fail)
  // Here the reference only has to be a record; its content is compared once the evidence is at
  // hand.
  if (!isRecord(plan.sourceReference)) fail('no source')
  // The parts may each be sound and still belong to different calls. Scope, projection and the
  // three query members tie the inner plan to the call and arguments around it.
  const isOfCall =
    sameCanonical(inner.scope, identity.scope) &&
    sameCanonical(intent.safeProjection, projectionOf(inner.kind)) &&
    (['nodeRef', 'nodeDigest', 'snapshotDigest'] as const).every((key) => inner.query[key] === args[key])
  if (!isOfCall) fail('intent of another call')
  // The ids are worked out again from the tool identity. The intent must hold the derived action
  // id, and the inner plan must hold the same one, since its run identity was made from it.
  literal(intent.actionId, stableId(identity, 'action'), fail)
  literal(inner.actionId, intent.actionId, fail)
  literal(intent.executionKey, stableId(identity, 'execution'), fail)
  literal(intent.recoveryPolicy, 'original-task-readback-only', fail)
  // The signature and the scope key cannot be derived without the source, so only their form and
  // length are checked at this point.
  text(intent.inputSignature, { maxLength: 131_072 }, fail)
  text(intent.workflowScopeKey, { maxLength: 4096 }, fail)
  return plan as unknown as GenerationActionPlan
}

/**
 * The form of the plan is settled first, so the start descriptor is compared with a plan that is
 * known to agree with itself.
 */
export function assertGenerationActionDescriptorV2(value: unknown, startDescriptor: unknown): GenerationActionPlan {
  const plan = cleanGenerationActionPlanV2(value)
  assertStartOfPlan(plan, startDescriptor, fail)
  return plan
}

/** Throws unless the saved canvas that was kept with the call still gives this very plan. */
export function assertGenerationActionSourceV2(
  plan: GenerationActionPlan,
  evidence: Pick<GenerationActionInput, 'startDescriptor' | 'source'> | undefined,
): void {
  const { arguments: args, sourceReference } = plan
  // Missing evidence and evidence of another source end here, before a plan is made from it.
  if (!evidence || !sameCanonical(evidence.source.reference, sourceReference)) {
    return fail('generation lost its original saved source')
  }
  // Everything but the cost is derived again. The old cost is handed over because the user was
  // told that figure, and a later price must not make an unchanged plan look different.
  const again = createGenerationActionPlanV2({
    ...cleanPlanCall(plan, fail),
    ...evidence,
    argumentsText: JSON.stringify(args),
    cost: plan.primitiveIntent.generationPlan.confirmationSummary.cost,
  })
  // Compares the whole plans, digests included, so a difference in the draft matters as soon as it
  // reaches any part of the plan.
  if (!sameCanonical(again, plan)) fail('generation plan differs from its original source')
}
