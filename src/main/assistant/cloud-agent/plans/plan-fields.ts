import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, literal, matches, oneOf, safeInteger, type Fail } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { BINDING_FIELDS, CATALOG_V2, cleanAssistantProviderToolCatalogBinding } from '../schema/catalog-binding.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import { cleanStartDescriptor } from '../schema/start-descriptor.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { QUERY_SOURCE_SCHEMA } from './query-source.ts'

// What every plan of the second catalogue holds, whatever it does. A plan is worked out from frozen facts alone, so it can
// be worked out again at any time and must come out the same.

export const IDENTITY_KEYS = ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId'] as const
export const CALL_KEYS = [...IDENTITY_KEYS, 'requestSequence'] as const
/** Of a plan of any kind, beside its arguments, its sources and its intent. */
export const PLAN_KEYS = [
  'schema',
  ...CALL_KEYS,
  'toolName',
  'capabilityId',
  'permission',
  'assistantModeId',
  'startDescriptorDigest',
  'catalogBinding',
  'arguments',
  'primitiveIntent',
  'planDigest',
] as const

export interface PlanCall extends AcceptedToolIdentity {
  readonly requestSequence: number
}

const CATALOG_KEYS = [...BINDING_FIELDS, 'toolGrantDigest'] as const
export type PlanCatalogBinding = Readonly<Record<(typeof CATALOG_KEYS)[number], string>>

export interface PlanFields extends PlanCall {
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly assistantModeId: (typeof ASSISTANT_MODES)[number]
  readonly startDescriptorDigest: string
  readonly catalogBinding: PlanCatalogBinding
  readonly planDigest: string
}

/** A tool under the second catalogue: its permission has the name of its capability. */
export interface PlannedTool {
  readonly toolName: string
  readonly capabilityId: string
}

export const toolIdentityOf = (call: AcceptedToolIdentity): AcceptedToolIdentity =>
  cleanAssistantProviderAcceptedToolIdentityV2(pickMembers(call, IDENTITY_KEYS))

export function cleanPlanCall(value: Readonly<Record<(typeof CALL_KEYS)[number], unknown>>, fail: Fail): PlanCall {
  const identity = toolIdentityOf(value as unknown as AcceptedToolIdentity)
  return Object.freeze({ ...identity, requestSequence: safeInteger(value.requestSequence, { min: 1 }, fail) })
}

/** How plans of one kind, and what the page is to do for them, are named. */
export interface PlanForm extends PlannedTool {
  readonly plan: string
  readonly intent: string
}

/** For plans that rest on a query: that plan and intent are of one call, and as they were when they were made. */
export function assertSealedPlan(plan: UnknownRecord, intent: UnknownRecord, form: PlanForm, fail: Fail): void {
  const mode = oneOf(plan.assistantModeId, ASSISTANT_MODES, fail)
  const { planDigest, ...planBody } = plan
  const { intentDigest, ...intentBody } = intent
  for (const [body, schema, sealed] of [
    [planBody, form.plan, planDigest],
    [intentBody, form.intent, intentDigest],
  ] as const) {
    literal(body.schema, schema, fail)
    literal(body.toolName, form.toolName, fail)
    literal(body.capabilityId, form.capabilityId, fail)
    literal(body.permission, form.capabilityId, fail)
    literal(body.assistantModeId, mode, fail)
    literal(sealed, digest(schema, body), fail)
  }
  literal(asRecord(plan.querySource).schema, QUERY_SOURCE_SCHEMA, fail)
  const isOfCall = sameCanonical(pickMembers(intent, IDENTITY_KEYS), pickMembers(plan, IDENTITY_KEYS))
  if (!isOfCall) fail('intent of another call')
}

/** The first 40 digits tell one call from another. */
export const callId = (prefix: string, domain: string, seed: object): string =>
  `${prefix}-${digest(domain, seed).slice(0, 40)}`

export const catalogBindingOf = (start: ProviderStartDescriptor): PlanCatalogBinding =>
  pickMembers(start, CATALOG_KEYS) as PlanCatalogBinding

export function cleanPlanCatalogBinding(value: unknown, scope: RunScope, fail: Fail): PlanCatalogBinding {
  const given = exact(value, CATALOG_KEYS, [], 'plan catalog binding')
  const { toolCatalogVersion, nodeCapabilityScopeDigest } = cleanAssistantProviderToolCatalogBinding(given)
  const isOfRun = toolCatalogVersion === CATALOG_V2 && nodeCapabilityScopeDigest === scopeDigest(scope)
  return isOfRun && matches(given.toolGrantDigest, HEX64_PATTERN)
    ? (given as PlanCatalogBinding)
    : fail('catalog binding of another run')
}

/** Whether the run was ever given the tool. */
export function assertDeclared(
  start: ProviderStartDescriptor,
  modelCallRef: string,
  { capabilityId, toolName }: PlannedTool,
  fail: Fail,
): void {
  const isDeclared =
    start.toolCatalogVersion === CATALOG_V2 &&
    start.modelCallRef === modelCallRef &&
    start.toolNames.includes(toolName) &&
    start.actionPermissions.includes(capabilityId)
  if (!isDeclared) fail('the start of the run does not declare the tool')
}

/** The start that a plan names, or a refusal. */
export function assertStartOfPlan(plan: PlanFields, descriptor: unknown, fail: Fail): ProviderStartDescriptor {
  const start = cleanStartDescriptor(descriptor, plan.scope)
  assertDeclared(start, plan.modelCallRef, plan, fail)
  const isSame =
    start.assistantModeId === plan.assistantModeId &&
    startDescriptorDigest(start) === plan.startDescriptorDigest &&
    sameCanonical(catalogBindingOf(start), plan.catalogBinding)
  return isSame ? start : fail('plan of another start')
}
