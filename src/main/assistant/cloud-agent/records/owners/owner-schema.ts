/*
 * Holds the checks and derivations that a canvas action's owner passes through: identity,
 * preparation, claim, time window and the facts frozen when the run started. The cleaners turn
 * unknown values into frozen ones. assertFrozenFacts ties a preparation to its start and its
 * accepted call, and assertWritable asks whether there is still time to act. publicTool goes the
 * other way and makes the entry that readers see from a folded one. The factory closes over three
 * exchangeable parts and adds no state of its own.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import {
  ACTION_IDENTITY_KEYS,
  ACTION_WINDOW,
  type ActionGrant,
  cleanActionIdentity,
  cleanAssistantProviderCanvasActionGrantV2,
} from '../../evidence/action-grant.ts'
import { grantFitsPlan } from '../../evidence/grant-of-plan.ts'
import { REPORT_KINDS, type ReportKinds } from '../../evidence/report-kinds.ts'
import type { OwnerClaim } from '../../evidence/tool-report.ts'
import { assertPlanDescriptorV2, type CanvasPlan, cleanAssistantProviderCanvasPlanV2 } from '../../plans/canvas-plan.ts'
import { catalogBindingOf } from '../../plans/plan-fields.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../../schema/fields.ts'
import { isOpen } from '../../schema/run-records.ts'
import type {
  FoldedTool,
  FoldState,
  ProviderProcessRunState,
  ProviderProcessToolRecord,
  ProviderStartDescriptor,
  ToolOwnerIdentity,
} from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import { callEntryOf } from '../call-entry.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'
import { assertAssistantProviderQueryPlanEvidenceV2, type PlanEvidence } from '../queries/plan-evidence.ts'
import type { RunView } from '../queries/read-records.ts'
import { SOURCE_CHECKS, type SourceChecks } from '../sources/plan-source.ts'
import { isCanvasQueryToolV2, isRetainedCandidateV2, isRetainedToolV2, toolNameDigest } from '../tool-families.ts'
import { type OwnerExecutionV2, ownerOf, type OwnerPreparationV2, OWNER_SCHEMA } from './owner-types.ts'

// What the owner of a canvas action is checked with, whether its records are written, folded or read.

export const IDENTITY_FIELDS = [...ACTION_IDENTITY_KEYS, 'intentDigest', 'actionGrantDigest'] as const

/**
 * Each member has a default in the factory, so an empty object gives the usual schema; the object
 * itself has to be passed.
 */
export interface OwnerSchemaNeeds {
  readonly kinds?: ReportKinds
  /** Throws unless the query that a plan rests on was answered in this run, and nothing has changed the canvas since. */
  readonly assertPlanEvidence?: (evidence: PlanEvidence) => void
  readonly sourceChecks?: SourceChecks
}

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)
const refuseStep = (reason: string): never => fail('TRANSITION_INVALID', reason)

/** Plans are large and are worked out again by their cleaner; a stored one can no longer change. */
const cleanPlan = (value: unknown): CanvasPlan =>
  cleanImmutableQueryData('provider-canvas-plan-v2', value, cleanAssistantProviderCanvasPlanV2)

const identityFromGrant = (grant: ActionGrant): ToolOwnerIdentity => Object.freeze(pickMembers(grant, IDENTITY_FIELDS))

/**
 * Takes the fields of IDENTITY_FIELDS and checks both digests by the DIGEST pattern. Result and
 * receipt ids are hashed from the identity as a whole, so a further field here would change them.
 */
function cleanIdentity(value: unknown): ToolOwnerIdentity {
  const given = exact(value, IDENTITY_FIELDS, [], 'provider canvas tool owner identity')
  return Object.freeze({
    ...cleanActionIdentity(given),
    intentDigest: safeId(given.intentDigest, DIGEST, 'intent digest'),
    actionGrantDigest: safeId(given.actionGrantDigest, DIGEST, 'action grant digest'),
  })
}

/**
 * Grant and plan are cleaned separately and then compared, since each may be well formed and still
 * belong to a different action.
 */
function cleanPreparation(value: unknown): OwnerPreparationV2 {
  const given = exact(value, ['grant', 'canonicalPlan'], [], 'provider canvas tool owner preparation')
  const grant = cleanAssistantProviderCanvasActionGrantV2(given.grant)
  const canonicalPlan = cleanPlan(given.canonicalPlan)
  // A plan without a riskLevel is taken as it is; with one, it has to equal the grant's.
  const hasSameRisk = !('riskLevel' in canonicalPlan) || canonicalPlan.riskLevel === grant.riskLevel
  if (!grantFitsPlan(grant, canonicalPlan) || !hasSameRisk) conflict('grant and canonical plan differ')
  return Object.freeze({ grant, canonicalPlan })
}

/** The same for every claim of a grant. */
const claimIdOf = (grant: ActionGrant): string =>
  `claim-${digest('assistant-provider-canvas-tool-claim-v2', identityFromGrant(grant)).slice(0, 48)}`

/**
 * claimedAt stays out of the id. Claims of one grant at 1000 and at 2000 carry the same claimId,
 * so a repeat can be recognised by it.
 */
const claimFor = (grant: ActionGrant, claimedAt: number): OwnerClaim =>
  Object.freeze({
    state: 'claimed',
    claimId: claimIdOf(grant),
    claimedAt,
    actionGrantDigest: grant.actionGrantDigest,
  })

function requireRunTool(state: FoldState, scope: RunScope, identity: ToolOwnerIdentity): FoldedTool
function requireRunTool(
  state: ProviderProcessRunState | null,
  scope: RunScope,
  identity: ToolOwnerIdentity,
): ProviderProcessToolRecord
function requireRunTool(
  state: FoldState | ProviderProcessRunState | null,
  scope: RunScope,
  identity: ToolOwnerIdentity,
): FoldedTool | ProviderProcessToolRecord {
  const tool = callEntryOf(state as ProviderProcessRunState, identity, scope)
  // Entries of canvas queries and of retained tools are turned away here, before a caller reads
  // owner fields from them.
  const isOthers = isCanvasQueryToolV2(tool) || isRetainedCandidateV2(tool) || isRetainedToolV2(tool)
  return isOthers ? conflict('provider tool call changes no canvas') : tool
}

/** The time in which an action may be prepared and claimed. */
function assertWritable(
  current: Pick<FoldState, 'terminal' | 'cancelIntent' | 'identity'>,
  { claimDeadline, confirmation }: ActionGrant,
  time: number,
  minimumTime = current.identity!.createdAt,
): void {
  if (!isOpen(current)) refuseStep('provider canvas action follows terminal or cancel intent')
  // The start is inclusive and the ends are exclusive: with a claimDeadline of 1000, 999 passes
  // and 1000 fails. A deadline further off than ACTION_WINDOW is refused as well, so a distant
  // deadline does not lengthen the window. Without a confirmation no expiry is asked. The default
  // minimum needs current.identity to be set.
  const isInTime =
    time >= minimumTime &&
    time < claimDeadline &&
    claimDeadline - time <= ACTION_WINDOW &&
    (!confirmation || time < confirmation.expiresAt)
  if (!isInTime) refuseStep('provider canvas action is outside its time')
}

export function createAssistantProviderProcessToolV2Schema({
  kinds = REPORT_KINDS,
  assertPlanEvidence = assertAssistantProviderQueryPlanEvidenceV2,
  sourceChecks = SOURCE_CHECKS,
}: OwnerSchemaNeeds) {
  /** Whether the saved canvas that the plan rests on still gives this plan. */
  function assertSource(
    plan: CanvasPlan,
    state: RunView,
    start: ProviderStartDescriptor | undefined,
    records: () => readonly JournalRecord[],
  ): void {
    // Plan schemas without an entry pass unchecked. A missing start fails before records() is
    // called, because the members of the object are evaluated in order, so the journal's records
    // are asked for no sooner than needed.
    const check = sourceChecks[plan.schema]
    if (check)
      check(plan, { state, start: start ?? conflict('provider start descriptor is missing'), records: records() })
  }

  /** Whether the preparation still belongs to the run as it was started, and to the call as it was accepted. */
  function assertFrozenFacts(
    { canonicalPlan: plan, grant }: OwnerPreparationV2,
    current: ProviderProcessRunState | null,
    descriptor: ProviderStartDescriptor | undefined,
    scope: RunScope,
    records: () => readonly JournalRecord[],
  ): ProviderProcessToolRecord {
    const tool = requireRunTool(current, scope, identityFromGrant(grant))
    const start = cleanFrozenStart(descriptor ?? conflict('provider start descriptor is missing'), scope)
    const startDigest = frozenStartDigest(start)
    const assertStart = (value: unknown) => assertPlanDescriptorV2(value, start)
    // The verdict depends on the start as much as on the plan, so the start's digest goes along
    // with it.
    cleanImmutableQueryData('provider-canvas-plan-start-v2', plan, assertStart, startDigest)
    assertPlanEvidence({ plan, state: current!, start })
    assertSource(plan, current!, start, records)
    // The start is compared with the grant on model call, mode, scope, digest and catalog, and
    // must list the tool and its permission. The last two lines tie the grant to the accepted
    // call, whose name is held as a digest, so the grant's toolName is hashed to compare. One
    // difference is enough for a conflict.
    const isSame =
      start.toolCatalogVersion === CATALOG_V2 &&
      start.modelCallRef === grant.modelCallRef &&
      start.assistantModeId === grant.assistantModeId &&
      scopeDigest(scope) === grant.binding.nodeCapabilityScopeDigest &&
      startDigest === grant.startDescriptorDigest &&
      sameCanonical(catalogBindingOf(start), grant.binding) &&
      start.toolNames.includes(grant.toolName) &&
      start.actionPermissions.includes(grant.permission) &&
      tool.nameDigest === toolNameDigest(grant.toolName) &&
      tool.requestSequence === grant.requestSequence
    return isSame ? tool : conflict('provider canvas action belongs to another start or call')
  }

  return Object.freeze({
    OWNER_SCHEMA,
    IDENTITY_FIELDS,
    kinds,
    assertPlanEvidence,
    cleanPreparation,
    cleanIdentity,
    identityFromGrant,
    requireRunTool,
    /** Only then the records of the journal are read. */
    needsRecords: ({ schema }: CanvasPlan): boolean => sourceChecks[schema] !== undefined,
    assertSource,
    assertFrozenFacts,
    assertWritable,
    claimFor,
    publicTool,
  })
}

export type OwnerSchema = ReturnType<typeof createAssistantProviderProcessToolV2Schema>

/**
 * Needs a folded entry that has a preparation; without one, reading its grant throws.
 */
function publicTool(tool: FoldedTool, includePrivate: boolean): ProviderProcessToolRecord {
  const { toolCallId, requestSequence, nameDigest, executionState, submissionState, ownerState } = tool
  const { receiptId, resultItemId, resultDigest } = tool as Partial<ProviderProcessToolRecord>
  const { ownerPreparationV2, ownerPreparedAt, ownerClaimV2, ownerClaimedAt, ownerReportV2, ...later } = ownerOf(tool)
  const preparation = ownerPreparationV2!
  const { actionId, executionKey, intentDigest, actionGrantDigest, capabilityId, assistantModeId } = preparation.grant
  const execution: OwnerExecutionV2 = withoutAbsent({
    preparation,
    claim: ownerClaimV2,
    generationStage: later.ownerGenerationStageV2,
    report: ownerReportV2,
    receipt: later.ownerReceiptV2,
    acknowledgement: later.ownerAcknowledgementV2,
  }) as OwnerExecutionV2
  // The part shown without includePrivate: ids, digests, times and a four-field extract of the
  // report. Grant and plan as a whole stay in `execution`. An owner that is merely claimed has no
  // report and so no result.
  const owner = {
    schema: OWNER_SCHEMA,
    state: ownerState,
    actionRef: actionId,
    executionKey,
    intentDigest,
    actionGrantDigest,
    capabilityId,
    assistantModeId,
    preparedAt: ownerPreparedAt,
    claimedAt: ownerClaimedAt,
    claimId: ownerClaimV2?.claimId,
    reportedAt: later.ownerReportedAt,
    reportDigest: ownerReportV2?.reportDigest,
    result:
      ownerReportV2 &&
      Object.freeze(pickMembers(ownerReportV2.report, ['status', 'mutationCount', 'summary', 'resultDigest'])),
  }
  // receiptId decides for the three receipt fields, so an entry shows them together or not at all.
  // Without includePrivate there is no ownerExecutionV2, and executionOf gives undefined.
  return Object.freeze({
    toolCallId,
    requestSequence,
    nameDigest,
    executionState,
    submissionState,
    ...(receiptId && { receiptId, resultItemId: resultItemId!, resultDigest: resultDigest! }),
    owner: Object.freeze(withoutAbsent(owner)),
    ...(includePrivate && {
      ownerExecutionV2: Object.freeze(execution) as unknown as Readonly<Record<string, unknown>>,
    }),
  })
}
