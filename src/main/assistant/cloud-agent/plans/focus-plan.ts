/*
 * Plans a camera move to nodes that an earlier query captured, and checks such plans again when
 * they are read back. Creating a plan looks up each requested ref in the query's bundle, builds an
 * intent from the hits and seals intent and plan with a digest each. Cleaning a stored plan needs
 * no bundle and tests only whether its parts agree with one another. The two assertions go
 * further: one holds the plan against the start descriptor, the other compiles it anew from the
 * query and compares the results.
 */
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { deepFreeze, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, list, literal, matching, oneOf, refuse, text } from '#shared/kit/records.ts'
import { pickMembers } from '#shared/kit/values.ts'
import type { CapturedBundle } from '../../context/cloud-captures/capture-owner.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { FOCUS_NODES_TOOL_NAME } from '../catalogue/tool-names.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { parseArguments } from './arguments-text.ts'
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
import {
  createAssistantProviderQueryCreationSourceV2,
  isOtherCallOfTurn,
  type QueryCreationSource,
  type QuerySeal,
} from './query-source.ts'

// Brings nodes that a query has shown into the user's view. Nothing on the canvas changes.

export const FOCUS_PLAN_SCHEMA = 'assistant-provider-canvas-focus-plan-v2'
export const FOCUS_INTENT_SCHEMA = 'assistant-provider-canvas-focus-intent-v2'
export const FOCUS_TOOL = FOCUS_NODES_TOOL_NAME
export const FOCUS_CAPABILITY = 'canvas-focus-nodes-v2'
export const FOCUS_SUMMARY = '聚焦画布节点（只移动镜头）'
const TOOL = { toolName: FOCUS_TOOL, capabilityId: FOCUS_CAPABILITY } as const
/**
 * Passed to the parser explicitly, so it governs focus calls only.
 */
const MAX_ARGUMENT_BYTES = 8192
const MAX_TARGETS = 32

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_FOCUS_PLAN_V2_INVALID')

/**
 * What the model writes: refs taken from a query, and the digest of the snapshot in which it saw
 * them.
 */
export interface FocusArguments {
  readonly nodeRefs: readonly string[]
  readonly snapshotDigest: string
}

/**
 * Pairs the ref that the model used with the node's private id and the digest of its state in the
 * query.
 */
export interface FocusTarget {
  readonly nodeRef: string
  readonly nodeId: string
  readonly nodeDigest: string
}

export interface FocusIntent extends AcceptedToolIdentity {
  readonly schema: typeof FOCUS_INTENT_SCHEMA
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly actionId: string
  readonly executionKey: string
  readonly snapshotDigest: string
  /**
   * The single policy that cleaning accepts: a focus is dropped on recovery and not repeated.
   */
  readonly recoveryPolicy: 'discard-on-recovery'
  readonly targets: readonly FocusTarget[]
  readonly safeProjection: { readonly summary: string; readonly targetCount: number }
  readonly intentDigest: string
}

export interface FocusPlan extends PlanFields {
  readonly schema: typeof FOCUS_PLAN_SCHEMA
  readonly arguments: FocusArguments
  readonly querySource: QueryCreationSource
  readonly riskLevel: 'low'
  readonly primitiveIntent: FocusIntent
}

export function cleanFocusArgumentsV2(argumentsText: unknown): FocusArguments {
  const value = parseArguments(argumentsText, fail, MAX_ARGUMENT_BYTES)
  const { nodeRefs, snapshotDigest } = exactRecord(value, ['nodeRefs', 'snapshotDigest'], fail)
  // The pattern is anchored at both ends and takes exactly 48 lowercase hex digits after the
  // prefix.
  const readRef = (ref: unknown) => matching(ref, /^node-[0-9a-f]{48}$/, fail)
  // At least 1 and at most 32 refs, without repeats. Their order is kept, and the targets follow
  // it.
  return Object.freeze({
    nodeRefs: list(nodeRefs, { min: 1, max: MAX_TARGETS, distinct: true }, readRef, fail),
    snapshotDigest: hex64(snapshotDigest, fail),
  })
}

/** The part of a captured query that a focus reads. */
export type FocusBundle = Pick<CapturedBundle, 'identity' | 'source'> & {
  readonly descriptor: Pick<CapturedBundle['descriptor'], 'descriptorDigest'>
}

/**
 * Depends on the call's identity alone, so cleaning can derive the same ids again and compare them
 * with the stored ones.
 */
const stableId = (identity: AcceptedToolIdentity, kind: 'action' | 'execution') =>
  callId(`provider-focus-${kind}`, `assistant-focus-${kind}-v2`, identity)

/**
 * Shared by compiling and cleaning, so a stored projection can be rebuilt from the number of refs.
 */
const projectionOf = (targetCount: number) =>
  ({
    schema: 'assistant-provider-canvas-safe-projection-v2',
    action: 'focus',
    targetCount,
    summary: FOCUS_SUMMARY,
  }) as const

/**
 * Derives the whole plan from its inputs, without a clock or random values. The source check
 * depends on this, because it compiles a second time and expects an equal plan.
 */
function compile(
  call: PlanCall,
  start: ProviderStartDescriptor,
  args: FocusArguments,
  bundle: FocusBundle,
  querySource: QueryCreationSource,
): FocusPlan {
  assertDeclared(start, call.modelCallRef, TOOL, fail)
  // Refuses a bundle whose identity does not fit this call before any of its nodes is read.
  if (!isOtherCallOfTurn(bundle.identity, call)) fail('query of another call')
  // The model must have named the bundle's snapshot, and the query must have used the node
  // catalogue that the run was started with.
  const isOfSnapshot =
    args.snapshotDigest === bundle.source.snapshotDigest &&
    bundle.descriptor.descriptorDigest === start.nodeCapabilityDescriptorDigest
  if (!isOfSnapshot) fail('query of another snapshot')
  const targets = args.nodeRefs.map((nodeRef): FocusTarget => {
    // Exactly one node must carry the ref. None or several both count as unknown, so a target is
    // never picked by chance.
    const [node, ...others] = bundle.source.nodes.filter(({ descriptor }) => descriptor.nodeRef === nodeRef)
    if (!node || others.length > 0) return fail('unknown node')
    // The private id comes from the bundle and not from the model, which knows only the ref.
    return { nodeRef, nodeId: node.privateId, nodeDigest: node.descriptor.nodeDigest }
  })
  const identity = pickMembers(call, IDENTITY_KEYS)
  const assistantModeId = oneOf(start.assistantModeId, ASSISTANT_MODES, fail)
  // Spread into both intent and plan, so the two cannot disagree on tool, permission or mode.
  const head = { ...TOOL, permission: FOCUS_CAPABILITY, assistantModeId }
  const intent = {
    schema: FOCUS_INTENT_SCHEMA,
    ...identity,
    ...head,
    actionId: stableId(identity, 'action'),
    executionKey: stableId(identity, 'execution'),
    snapshotDigest: args.snapshotDigest,
    recoveryPolicy: 'discard-on-recovery',
    targets,
    safeProjection: projectionOf(targets.length),
  } as const
  // The intent gets its digest first, and the plan's digest then covers the intent together with
  // that digest. Changing one member of the intent breaks both seals.
  const plan = {
    schema: FOCUS_PLAN_SCHEMA,
    ...call,
    ...head,
    startDescriptorDigest: startDescriptorDigest(start),
    catalogBinding: catalogBindingOf(start),
    arguments: args,
    querySource,
    riskLevel: 'low',
    primitiveIntent: { ...intent, intentDigest: digest(FOCUS_INTENT_SCHEMA, intent) },
  } as const
  return deepFreeze({ ...plan, planDigest: digest(FOCUS_PLAN_SCHEMA, plan) })
}

export interface FocusPlanInput extends PlanCall {
  readonly startDescriptor: ProviderStartDescriptor
  readonly arguments: FocusArguments
  /**
   * Bundle and seal of one captured query. The seal goes only into the query source, while the
   * bundle also supplies the targets.
   */
  readonly capture: {
    readonly bundle: Parameters<typeof createAssistantProviderQueryCreationSourceV2>[0]['bundle'] & FocusBundle
    readonly sealed: QuerySeal
  }
}

/**
 * Expects arguments that were already read by cleanFocusArgumentsV2, as they are used here without
 * a second cleaning.
 */
export function createFocusPlanV2(input: FocusPlanInput): FocusPlan {
  const call = cleanPlanCall(input, fail)
  const querySource = createAssistantProviderQueryCreationSourceV2(input.capture)
  return compile(call, input.startDescriptor, input.arguments, input.capture.bundle, querySource)
}

/**
 * Must list each member that compile puts into the intent. A member missing here would make fresh
 * plans fail when they are cleaned.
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
  'snapshotDigest',
  'recoveryPolicy',
  'targets',
  'safeProjection',
  'intentDigest',
] as const

/**
 * Tests a stored plan by itself. Whether its nodes were really in the query is left to
 * assertFocusPlanSourceV2.
 */
export function cleanFocusPlanV2(value: unknown): FocusPlan {
  const stored = exactRecord(value, [...PLAN_KEYS, 'querySource', 'riskLevel'], fail)
  const identity = toolIdentityOf(cleanPlanCall(stored, fail))
  // Written back to text so that stored arguments pass through the same reader, with the same
  // limits, as those of the model.
  const args = cleanFocusArgumentsV2(JSON.stringify(stored.arguments))
  const intent = exactRecord(stored.primitiveIntent, INTENT_KEYS, fail)
  // Seals and shared fields are tested first, then the members that only a focus has.
  assertSealedPlan(stored, intent, { ...TOOL, plan: FOCUS_PLAN_SCHEMA, intent: FOCUS_INTENT_SCHEMA }, fail)
  literal(stored.riskLevel, 'low', fail)
  literal(intent.recoveryPolicy, 'discard-on-recovery', fail)
  // Derived anew from the plan's own call, so an intent taken from another call does not fit.
  literal(intent.actionId, stableId(identity, 'action'), fail)
  literal(intent.executionKey, stableId(identity, 'execution'), fail)
  literal(intent.snapshotDigest, args.snapshotDigest, fail)
  const count = args.nodeRefs.length
  const readTarget = (item: unknown, index: number) => {
    const target = exactRecord(item, ['nodeRef', 'nodeId', 'nodeDigest'], fail)
    // Targets are compared by position, so the same refs in another order are refused.
    literal(target.nodeRef, args.nodeRefs[index], fail)
    text(target.nodeId, { maxLength: 256 }, fail)
    hex64(target.nodeDigest, fail)
  }
  // As many targets as refs: three refs need exactly three targets.
  list(intent.targets, { min: count, max: count }, readTarget, fail)
  if (!sameCanonical(intent.safeProjection, projectionOf(count))) fail('wrong projection')
  // Returns a frozen copy, so later changes to the given value do not reach the checked plan.
  return frozenJsonClone(stored) as unknown as FocusPlan
}

export function assertFocusPlanDescriptorV2(value: unknown, startDescriptor: unknown): FocusPlan {
  // Cleaned first, because comparing with the start descriptor presumes a plan whose fields are
  // well formed.
  const plan = cleanFocusPlanV2(value)
  assertStartOfPlan(plan, startDescriptor, fail)
  return plan
}

/** Whether the query really showed what the plan says of it. */
export function assertFocusPlanSourceV2(value: unknown, start: ProviderStartDescriptor, bundle: FocusBundle): void {
  const plan = cleanFocusPlanV2(value)
  // Uses the plan's own call and arguments, but takes start and bundle from the caller. A node id
  // or node digest that differs from the bundle therefore shows up as a different plan.
  const again = compile(cleanPlanCall(plan, fail), start, plan.arguments, bundle, plan.querySource)
  // Compares canonical forms, so the order of members does not matter.
  if (!sameCanonical(plan, again)) fail('plan differs from its query')
}
