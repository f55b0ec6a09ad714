/*
 * Defines the grant for a canvas action and rebuilds one from an unknown value, field by field,
 * into a frozen copy. Cleaning a grant starts with its request part, which settles identity,
 * deadlines and confirmation. The tool is then looked up in the catalogue, its risk is weighed
 * against the mode and the confirmation, and the binding is matched to the run. The digest comes
 * last, over the rebuilt content. The smaller cleaners are exported so that other code can apply
 * the same rules to a part alone.
 */
import { ASSISTANT_MODES, type AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail } from '#shared/kit/records.ts'
import { runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import { FOCUS_NODES_TOOL_NAME, RUN_GENERATION_TOOL_NAME } from '../catalogue/tool-names.ts'
import type { AssistantToolCapability } from '../catalogue/types.ts'
import { IDENTITY_KEYS, type PlanCatalogBinding } from '../plans/plan-fields.ts'
import { BINDING_FIELDS, CATALOG_V2, cleanAssistantProviderToolCatalogBinding } from '../schema/catalog-binding.ts'
import { DIGEST, exact, LOCAL_ID, PROVIDER_RUN_ID, safeId, safeTime, TOOL_ID } from '../schema/fields.ts'

// The permission under which a page may carry out one plan, once. What is checked here is that a stored grant is whole;
// whether its time has come or gone is for those who give it and those who claim by it.

export const GRANT_SCHEMA = 'assistant-provider-canvas-action-grant-v2'
export const BRIDGE_VERSION = 'assistant-provider-canvas-bridge-v2'
/** For a claim after its preparation, and for a report after its claim. */
export const ACTION_WINDOW = 30_000
/**
 * The outer limit for any tool, forty times the ordinary window. A grant request names no tool, so
 * cleanGrantRequest can only hold it to this limit; assertRisk applies the shorter one once the
 * tool is known.
 */
export const GENERATION_WINDOW = 1_200_000

export interface GrantConfirmation {
  readonly confirmationId: string
  readonly summaryDigest: string
  readonly intentDigest: string
  /**
   * May not lie before the claim deadline of the grant, so the consent covers the whole time for
   * claiming.
   */
  readonly expiresAt: number
}

export interface ActionIdentity extends AcceptedToolIdentity {
  readonly actionId: string
  readonly executionKey: string
}

export interface GrantRequest extends ActionIdentity {
  readonly intentDigest: string
  readonly assistantModeId: AssistantRuntimeMode
  /**
   * Null means that the user was not asked, which assertRisk accepts only for a low risk outside
   * the ask-each-step mode.
   */
  readonly confirmation: GrantConfirmation | null
  readonly bridgeVersion: typeof BRIDGE_VERSION
  readonly claimDeadline: number
  readonly reportDeadline: number
}

export type RiskLevel = 'low' | 'confirm' | 'paid'

export interface ActionGrant extends GrantRequest {
  readonly schema: typeof GRANT_SCHEMA
  readonly binding: PlanCatalogBinding
  /**
   * Only its form is checked here; the grant digest guards its value.
   */
  readonly startDescriptorDigest: string
  readonly toolName: string
  readonly capabilityId: string
  readonly permission: string
  readonly ownerId: string
  readonly riskLevel: RiskLevel
  /** The place of the call in the run's stream. */
  readonly requestSequence: number
  /**
   * Covers all other members, so a change to any of them shows.
   */
  readonly actionGrantDigest: string
}

export const ACTION_IDENTITY_KEYS = [...IDENTITY_KEYS, 'actionId', 'executionKey'] as const
/**
 * The lists decide which members are accepted and which are picked out of a whole grant. A new
 * member has to be added to the interface, to its list and to the object that the cleaner builds.
 */
export const GRANT_REQUEST_KEYS = [
  ...ACTION_IDENTITY_KEYS,
  'intentDigest',
  'assistantModeId',
  'confirmation',
  'bridgeVersion',
  'claimDeadline',
  'reportDeadline',
] as const

type AuthorityFault = 'INVALID' | 'OWNER_UNAVAILABLE' | 'CONFIRMATION_REQUIRED' | 'IDENTITY_CONFLICT' | 'EXPIRED'

/**
 * The fault becomes the end of the error code, so INVALID gives
 * ASSISTANT_PROVIDER_CANVAS_AUTHORITY_V2_INVALID, and the reason tells one case from another.
 */
export function failAuthority(fault: AuthorityFault, reason: string): never {
  throw codedError(`ASSISTANT_PROVIDER_CANVAS_AUTHORITY_V2_${fault}`, reason)
}

export function cleanGrantConfirmation(value: unknown): GrantConfirmation {
  const keys = ['confirmationId', 'summaryDigest', 'intentDigest', 'expiresAt'] as const
  const given = exact(value, keys, [], 'canvas action confirmation')
  return Object.freeze({
    confirmationId: safeId(given.confirmationId, LOCAL_ID, 'confirmation id'),
    summaryDigest: safeId(given.summaryDigest, DIGEST, 'confirmation summary digest'),
    intentDigest: safeId(given.intentDigest, DIGEST, 'confirmation intent digest'),
    expiresAt: safeTime(given.expiresAt, 'confirmation expiry'),
  })
}

/**
 * Shared by the cleaners of a call and of an action. It expects a record whose members were
 * already checked and leaves freezing to its callers.
 */
const cleanCallIds = (given: Readonly<Record<(typeof IDENTITY_KEYS)[number], unknown>>): AcceptedToolIdentity => ({
  scope: runScope(given.scope),
  requestId: safeId(given.requestId, LOCAL_ID, 'request id'),
  providerRunId: safeId(given.providerRunId, PROVIDER_RUN_ID, 'provider run id'),
  modelCallRef: safeId(given.modelCallRef, LOCAL_ID, 'model call reference'),
  toolCallId: safeId(given.toolCallId, TOOL_ID, 'tool call id'),
})

/** The call alone; any other member is refused in the caller's words. */
export const cleanCallIdentity = (value: unknown, fail: Fail): AcceptedToolIdentity =>
  Object.freeze(cleanCallIds(exactRecord(value, IDENTITY_KEYS, fail)))

/**
 * Reads only the identity members, so a record with more in it, such as a whole grant request, can
 * be passed. The result is not frozen yet.
 */
export function cleanActionIdentity(
  given: Readonly<Record<(typeof ACTION_IDENTITY_KEYS)[number], unknown>>,
): ActionIdentity {
  return {
    ...cleanCallIds(given),
    actionId: safeId(given.actionId, LOCAL_ID, 'action id'),
    executionKey: safeId(given.executionKey, LOCAL_ID, 'execution key'),
  }
}

export function cleanGrantRequest(value: unknown): GrantRequest {
  const given = exact(value, GRANT_REQUEST_KEYS, [], 'canvas action grant request')
  const { assistantModeId, bridgeVersion } = given
  if (!isOneOf(assistantModeId, ASSISTANT_MODES) || bridgeVersion !== BRIDGE_VERSION) {
    return failAuthority('INVALID', 'mode or bridge version is not supported')
  }
  // Only null counts as no confirmation; an undefined one goes to the cleaner like any other
  // value.
  const confirmation = given.confirmation === null ? null : cleanGrantConfirmation(given.confirmation)
  const intentDigest = safeId(given.intentDigest, DIGEST, 'intent digest')
  const claimDeadline = safeTime(given.claimDeadline, 'claim deadline')
  const reportDeadline = safeTime(given.reportDeadline, 'report deadline')
  // The report must end strictly after the claim. With a claim deadline of 100,000 the report
  // deadline may be 100,001 up to 1,300,000.
  const isInOrder = reportDeadline > claimDeadline && reportDeadline <= claimDeadline + GENERATION_WINDOW
  // A confirmation has to be for this very intent and last until the claim deadline: with a
  // deadline of 100,000 an expiry of 100,000 fits and 99,999 does not.
  const isConfirmed =
    !confirmation || (confirmation.intentDigest === intentDigest && confirmation.expiresAt >= claimDeadline)
  if (!isInOrder || !isConfirmed) failAuthority('INVALID', 'deadlines or confirmation do not fit')
  const identity = cleanActionIdentity(given)
  return deepFreeze({
    ...identity,
    intentDigest,
    assistantModeId,
    confirmation,
    bridgeVersion: BRIDGE_VERSION,
    claimDeadline,
    reportDeadline,
  })
}

/** Only tools that the page carries out can be granted. */
export function grantableCapability(toolName: unknown, capabilityId: unknown): AssistantToolCapability {
  const capability = getAssistantToolCapabilityV2(safeId(toolName, TOOL_ID, 'tool name'))
  // Presentation is open to the focus tool alone, and only while the catalogue gives it this owner
  // and this class.
  const isPresentation =
    capability?.toolName === FOCUS_NODES_TOOL_NAME &&
    capability.owner === 'renderer-presentation' &&
    capability.riskClass === 'presentation'
  // Optional access lets an unknown tool fall through as not grantable instead of throwing on a
  // missing capability.
  const isChange =
    isOneOf(capability?.owner, ['renderer-canvas', 'generation-owner']) &&
    isOneOf(capability?.riskClass, ['reversible-canvas', 'destructive-canvas', 'paid-external'])
  const isGrantable = capability?.capabilityId === capabilityId && (isChange || isPresentation)
  return capability && isGrantable ? capability : failAuthority('OWNER_UNAVAILABLE', 'no owner carries out this tool')
}

/**
 * The risk levels a grant may state for each class. Only reversible changes leave a choice; a
 * class that is not listed allows none.
 */
const RISKS: Readonly<Record<string, readonly RiskLevel[]>> = {
  presentation: ['low'],
  'destructive-canvas': ['confirm'],
  'paid-external': ['paid'],
  'reversible-canvas': ['low', 'confirm'],
}

export function assertRisk(
  { riskClass, toolName }: AssistantToolCapability,
  request: GrantRequest,
  riskLevel: unknown,
): asserts riskLevel is RiskLevel {
  const { assistantModeId, claimDeadline, confirmation, reportDeadline } = request
  // A span of exactly 30,000 still passes for an ordinary action, 30,001 does not.
  if (toolName !== RUN_GENERATION_TOOL_NAME && reportDeadline - claimDeadline > ACTION_WINDOW) {
    failAuthority('INVALID', 'only a generation may take so long')
  }
  if (!isOneOf(riskLevel, RISKS[riskClass] ?? [])) failAuthority('INVALID', 'the action changes its risk')
  // In the ask-each-step mode even a low risk needs a confirmation; in other modes only the levels
  // confirm and paid do.
  if ((assistantModeId === 'ask-each-step' || riskLevel !== 'low') && !confirmation) {
    failAuthority('CONFIRMATION_REQUIRED', 'the user has to confirm the action')
  }
}

export function cleanGrantBinding(value: unknown): PlanCatalogBinding {
  const given = exact(value, [...BINDING_FIELDS, 'toolGrantDigest'], [], 'canvas action binding')
  // The catalogue binding is cleaned from its own fields alone; the tool grant digest is checked
  // apart and added again afterwards.
  const binding = cleanAssistantProviderToolCatalogBinding(pickMembers(given, BINDING_FIELDS))
  if (binding.toolCatalogVersion !== CATALOG_V2) failAuthority('INVALID', 'another tool catalogue')
  const toolGrantDigest = safeId(given.toolGrantDigest, DIGEST, 'tool grant digest')
  return Object.freeze({ ...binding, toolGrantDigest }) as PlanCatalogBinding
}

/** Reads no clock: a report that comes late still belongs to its grant. */
export function cleanAssistantProviderCanvasActionGrantV2(value: unknown): ActionGrant {
  const keys = [
    'schema',
    ...GRANT_REQUEST_KEYS,
    'binding',
    'startDescriptorDigest',
    'toolName',
    'capabilityId',
    'permission',
    'ownerId',
    'riskLevel',
    'requestSequence',
    'actionGrantDigest',
  ] as const
  const given = exact(value, keys, [], 'canvas action grant')
  const { actionGrantDigest, requestSequence, riskLevel } = given
  // Sequences count from 1, so zero, fractions and numbers beyond the safe integers are refused.
  if (given.schema !== GRANT_SCHEMA || !Number.isSafeInteger(requestSequence) || (requestSequence as number) < 1) {
    failAuthority('INVALID', 'grant is of another kind')
  }
  const request = cleanGrantRequest(pickMembers(given, GRANT_REQUEST_KEYS))
  const capability = grantableCapability(given.toolName, given.capabilityId)
  // Has to come before the grant is built, as it also narrows the risk level from unknown to its
  // type.
  assertRisk(capability, request, riskLevel)
  const binding = cleanGrantBinding(given.binding)
  const { capabilityId, permission, toolName } = capability
  // The digest of the request's scope must be the one in the binding, so a binding made for one
  // run cannot be joined with the identity of another.
  if (given.permission !== permission || binding.nodeCapabilityScopeDigest !== scopeDigest(request.scope)) {
    failAuthority('IDENTITY_CONFLICT', 'grant belongs to another permission or run')
  }
  // This is the content that the digest is taken over, without the digest itself. Adding or
  // dropping a member here makes grants stored earlier fail the comparison below.
  const grant = {
    schema: GRANT_SCHEMA,
    ...request,
    binding,
    startDescriptorDigest: safeId(given.startDescriptorDigest, DIGEST, 'start descriptor digest'),
    toolName,
    capabilityId,
    permission,
    ownerId: safeId(given.ownerId, TOOL_ID, 'owner id'),
    riskLevel,
    requestSequence: requestSequence as number,
  } as const
  // Compared before the cast: a value equal to the computed digest is certainly a string.
  if (actionGrantDigest !== digest(GRANT_SCHEMA, grant)) failAuthority('IDENTITY_CONFLICT', 'grant content changed')
  return deepFreeze({ ...grant, actionGrantDigest: actionGrantDigest as string })
}
