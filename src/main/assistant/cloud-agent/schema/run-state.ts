/*
 * Builds the starting state of a run's fold, checks which owner a run belongs to, and turns the
 * mutable fold into the frozen records that are handed out. publicState sends each folded tool
 * through publicTool, which gives the record families their turn and falls back on the projection
 * of the first catalogue. The includePrivate flag decides there whether execution material is
 * attached, and withoutPrivateTools can take it off again from a state projected with it. The fold
 * itself stays mutable because the record handlers change its tools in place, so what leaves here
 * is a copy.
 */
import { scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type {
  FoldedTool,
  FoldState,
  ProviderProcessRunState,
  ProviderProcessToolRecord,
  RecordFamily,
} from '../types.ts'
import { fail } from './fields.ts'
import type { ToolOwnerPreparation, ToolOwnerResult, ZeroWriteDisposition } from './tool-owner.ts'

/** What the entry of a call of the first catalogue holds beside the fields that all calls share. */
export interface OwnerFields {
  readonly ownerPreparation?: ToolOwnerPreparation
  readonly ownerPreparedAt?: number
  readonly ownerClaimKind?: 'renderer' | 'zero-write'
  readonly ownerZeroWrite?: ZeroWriteDisposition
  readonly ownerClaimedAt?: number
  readonly ownerResult?: ToolOwnerResult
  readonly ownerReportedAt?: number
}

/**
 * Changes only the type, not the object: nothing is checked, so a field can still be undefined and
 * has to be tested before use.
 */
export const ownerFieldsOf = (tool: FoldedTool): OwnerFields => tool as OwnerFields

/**
 * Both cursors start at 0, so the first event to be accepted must carry sequence 1. The Map is
 * made anew on each call, so two folds never share tool entries.
 */
export function emptyState(generation = 1): FoldState {
  return {
    generation,
    identity: null,
    inputAdmission: null,
    providerRunId: '',
    phase: 'unprepared',
    detached: null,
    cancelIntent: Object.freeze({ state: 'none' }),
    finalization: Object.freeze({ phase: 'none' }),
    afterSequence: 0,
    eventDigest: '',
    projectedSequence: 0,
    projectedDigest: '',
    startAttempts: 0,
    resumeAttempts: 0,
    terminal: null,
    tools: new Map(),
  }
}

/** An empty journal belongs to nobody. */
export function assertIdentity<State extends Pick<FoldState, 'identity'>>(
  state: State | null,
  scope: RunScope,
  requestId: unknown,
): asserts state is State {
  // A missing state and a foreign one fail with the same code. Scopes are compared by digest,
  // because two equal scopes are usually two different objects.
  const identity = state?.identity
  if (!identity || identity.requestId !== requestId || scopeDigest(identity.scope) !== scopeDigest(scope)) {
    fail('SCOPE_MISMATCH', 'provider process run belongs to another local owner')
  }
}

function publicOwner(tool: FoldedTool): ProviderProcessToolRecord['owner'] {
  // Whatever is not picked out by name gathers in times, of which the two timestamps are read
  // below. The zero-write disposition lands there too and is not shown.
  const { ownerPreparation, ownerClaimKind, ownerClaimedAt, ownerResult, ...times } = ownerFieldsOf(tool)
  if (tool.ownerState === 'none' || !ownerPreparation) return Object.freeze({ state: 'none' })
  const { actionId, executionKey, intentDigest, capabilityId, expectedMutationCount } = ownerPreparation
  const { assistantModeId, safeProjection } = ownerPreparation
  // Times are compared with undefined rather than tested for truth, so a time of 0 still counts.
  // Spreading false adds no key: an owner that is merely prepared has no claimedAt, while a
  // claimed one also tells whether the boundary was crossed, true for 'renderer' and false for
  // 'zero-write'.
  const isClaimed = ownerClaimedAt !== undefined
  const isReported = times.ownerReportedAt !== undefined
  return Object.freeze({
    state: tool.ownerState,
    actionRef: actionId,
    executionKey,
    intentDigest,
    capabilityId,
    expectedMutationCount,
    assistantModeId,
    safeProjection,
    preparedAt: times.ownerPreparedAt,
    ...(isClaimed && { claimedAt: ownerClaimedAt, sideEffectBoundaryCrossed: ownerClaimKind === 'renderer' }),
    ...(isReported && { reportedAt: times.ownerReportedAt }),
    ...(ownerResult && { result: publicResult(ownerResult) }),
  })
}

function publicResult(result: ToolOwnerResult) {
  // Names the fields that may be shown instead of removing the others. Execution key, receipt,
  // transaction and recovery proof stay out of the public owner, and so does a field added to the
  // result later, until it is listed here.
  const { status, mutationCount, summary, resultDigest, readbackDigest, undoAvailable, reasonCode } = result
  const shown = { status, mutationCount, summary, resultDigest, readbackDigest, undoAvailable, reasonCode }
  return Object.freeze(withoutAbsent(shown))
}

function publicLegacyTool(tool: FoldedTool, includePrivate: boolean): ProviderProcessToolRecord {
  const { toolCallId, requestSequence, nameDigest, executionState, submissionState } = tool
  const { receiptId, resultItemId, resultDigest } = tool as Partial<ProviderProcessToolRecord>
  // With includePrivate the full preparation, claim kind and result travel beside the reduced
  // owner view. Without a preparation there is nothing to attach, whatever the flag says.
  const { ownerPreparation: preparation, ownerClaimKind: claimKind, ownerResult: result } = ownerFieldsOf(tool)
  return Object.freeze({
    toolCallId,
    requestSequence,
    nameDigest,
    executionState,
    ...(receiptId && { receiptId }),
    ...(resultItemId && { resultItemId }),
    ...(resultDigest && { resultDigest }),
    submissionState,
    owner: publicOwner(tool),
    ...(includePrivate &&
      preparation && { ownerExecution: Object.freeze(withoutAbsent({ preparation, claimKind, result })) }),
  })
}

type Families = readonly RecordFamily[]

export function publicTool(tool: FoldedTool, includePrivate: boolean, families: Families): ProviderProcessToolRecord {
  // Each family receives a next that continues with the family after it, so it can answer alone or
  // extend what next returns. With two families the index goes 0, 1, 2; nothing stands at 2, so
  // the legacy projection answers. The order of the families therefore matters.
  const projectFrom = (index: number): ProviderProcessToolRecord => {
    const family = families[index]
    if (!family) return publicLegacyTool(tool, includePrivate)
    const next = () => projectFrom(index + 1)
    return family.projectTool ? family.projectTool(tool, includePrivate, next) : next()
  }
  return projectFrom(0)
}

/** Everything below the top is frozen already. */
export function publicState(state: FoldState, includePrivate: boolean, families: Families): ProviderProcessRunState {
  // A Map keeps insertion order, so the tools come out in the order in which they were first
  // requested.
  const tools = [...state.tools.values()].map((tool) => publicTool(tool, includePrivate, families))
  return Object.freeze({ ...state, tools: Object.freeze(tools) }) as ProviderProcessRunState
}

/** What only the stores of the records may see. */
const PRIVATE_PARTS = [
  'ownerExecution',
  'ownerExecutionV2',
  'preclaimExecutionV2',
  'ownerQueryV2',
  'ownerRetainedV2',
] as const satisfies readonly (keyof ProviderProcessToolRecord)[]

export function withoutPrivateParts(tool: ProviderProcessToolRecord): ProviderProcessToolRecord {
  // A record without private parts is returned as the same object. Otherwise the parts are deleted
  // from a copy, since deleting from a frozen record would throw.
  if (!PRIVATE_PARTS.some((part) => tool[part] !== undefined)) return tool
  const shown = { ...tool }
  for (const part of PRIVATE_PARTS) delete shown[part]
  return Object.freeze(shown)
}

export const withoutPrivateTools = (state: ProviderProcessRunState): ProviderProcessRunState =>
  Object.freeze({ ...state, tools: Object.freeze(state.tools.map(withoutPrivateParts)) })
