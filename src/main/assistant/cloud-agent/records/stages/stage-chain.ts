/*
 * Decides which stage of a generation may follow which, and links the stages by digest into a
 * chain. For each journal record the fold cleans the candidate, builds the record again on top of
 * the stage folded so far, compares it with what was stored and only then checks the transition.
 * The merged facts are kept on the tool entry, where the next record finds them as its
 * predecessor. Records must therefore be folded in the order in which they were written.
 */
import { materializedOutcomeDigest } from '#shared/assistant/generation/delivery.ts'
import type { AssistantRunResult } from '#shared/assistant/generation/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../../schema/fields.ts'
import { assertFits, isOpen, misfit } from '../../schema/run-records.ts'
import type { FoldRecord, FoldState } from '../../types.ts'
import type { OwnerSchema } from '../owners/owner-schema.ts'
import { ownerOf, type OwnerPreparationV2 } from '../owners/owner-types.ts'
import {
  cleanStageCandidate,
  type GenerationStageName,
  type StageCandidate,
  type StageFacts,
} from './stage-candidate.ts'

// The stages of one generation hang together by their digests. What begins something new is written before it is begun,
// and no stage is written twice.

export const STAGE_KIND = 'provider-process-generation-stage-v2'
export const STAGE_SCHEMA = 'assistant-provider-canvas-generation-stage-v2'

/**
 * The first stage has null as its previous digest; each later one names the digest of the stage
 * before it.
 */
export interface StageRecord {
  readonly schema: typeof STAGE_SCHEMA
  readonly candidate: StageCandidate
  readonly previousStageDigest: string | null
  readonly recordedAt: number
  readonly stageDigest: string
}

/** All facts so far, the later ones before the earlier. */
export interface FoldedStage extends StageFacts {
  readonly stage: GenerationStageName
  readonly generationPlanDigest: string
  readonly stageDigest: string
  readonly recordedAt: number
  /**
   * Oldest first. Facts are overwritten as stages follow, so this is the only trace of the stages
   * already passed.
   */
  readonly history: readonly GenerationStageName[]
}

export type StageView =
  | { readonly stage: 'none'; readonly disposition?: never }
  | (Omit<FoldedStage, 'history'> & { readonly disposition?: 'replay' | 'transitioned' })

/**
 * The empty list of 'needs-reconcile' is not the whole answer: what may follow it depends on
 * earlier facts and is worked out in successorsOf. The other three empty lists are final.
 */
const NEXT: Readonly<Record<GenerationStageName | 'none', readonly GenerationStageName[]>> = {
  none: ['reserve-requested'],
  'reserve-requested': ['reserved', 'rejected', 'needs-reconcile'],
  reserved: ['submitted', 'rejected', 'needs-reconcile'],
  submitted: ['accepted', 'failed', 'rejected', 'needs-reconcile'],
  accepted: ['materialized', 'failed', 'needs-reconcile'],
  materialized: ['verified', 'needs-reconcile'],
  'needs-reconcile': [],
  verified: [],
  failed: [],
  rejected: [],
}

/** They begin something new, which a stopped or late run may not. */
export const isActiveStage = (stage: GenerationStageName): boolean => isOneOf(stage, ['reserve-requested', 'submitted'])

const refuseStage = (reason: string): never => fail('TRANSITION_INVALID', reason)

function successorsOf(previous: FoldedStage | undefined): readonly GenerationStageName[] {
  if (previous?.stage !== 'needs-reconcile') return NEXT[previous?.stage ?? 'none']
  // With a known task the generation can be picked up wherever it turns out to be; 'verified'
  // still needs an earlier result, which assertTransition checks.
  if (previous.taskId !== undefined) return ['accepted', 'materialized', 'verified', 'failed']
  // Without a task id it matters whether the generation was ever submitted. After 'submitted' then
  // 'needs-reconcile' it may still prove accepted or failed; after 'reserved' then
  // 'needs-reconcile' nothing can follow.
  return previous.history.includes('submitted') ? ['accepted', 'failed'] : []
}

export interface StageContext {
  readonly previous: FoldedStage | undefined
  readonly preparation: OwnerPreparationV2
  readonly claimedAt: number
  readonly current: Pick<FoldState, 'terminal' | 'cancelIntent'>
}

export function assertTransition(
  { claimedAt, current, preparation, previous }: StageContext,
  { generationPlanDigest, proof, stage, taskId }: StageCandidate,
  now: number,
): void {
  // The first stage is measured against the claim. Equal times are allowed, only going back is
  // not.
  if (now < (previous?.recordedAt ?? claimedAt)) refuseStage('generation stage precedes the one before it')
  // The first task id to appear is taken as it is, and later stages must repeat it or leave it
  // out. After 't1', both 't1' and no id pass, while 't2' does not.
  const isSameTask = isOneOf(taskId, [undefined, previous?.taskId ?? taskId])
  // The table alone is not enough: verifying needs a materialized result to compare with, and a
  // generation that has a task can no longer be rejected.
  const isDue =
    successorsOf(previous).includes(stage) &&
    isSameTask &&
    (stage !== 'verified' || previous?.result !== undefined) &&
    (stage !== 'rejected' || previous?.taskId === undefined)
  if (!isDue) refuseStage(`generation stage "${stage}" does not follow "${previous?.stage ?? 'none'}"`)
  if (stage === 'verified') {
    // Worked out from the result folded earlier, so the proof must match what was materialized and
    // not merely itself. The check above guarantees that this result exists.
    const outcome = materializedOutcomeDigest(generationPlanDigest, taskId!, previous!.result as AssistantRunResult)
    if (proof!.outcomeDigest !== outcome) fail('IDENTITY_CONFLICT', 'saved outcome is not the materialized one')
  }
  // Other stages may still be written after a stop or the deadline, so that the outcome of work
  // already begun can be recorded. With a deadline of 1000, 'submitted' fits at 999 but not at
  // 1000, while 'accepted' still fits at 1000.
  if (isActiveStage(stage) && !(isOpen(current) && now < preparation.grant.reportDeadline)) {
    refuseStage('generation was stopped or has run out of time')
  }
}

export function makeStageRecord(
  candidate: StageCandidate,
  previous: FoldedStage | undefined,
  recordedAt: number,
): StageRecord {
  const previousStageDigest = previous?.stageDigest ?? null
  // The previous digest is part of the body, so each digest also covers every stage before it.
  const body = { schema: STAGE_SCHEMA, candidate, previousStageDigest, recordedAt } as const
  return deepFreeze({ ...body, stageDigest: digest(STAGE_SCHEMA, body) })
}

function reduce(previous: FoldedStage | undefined, { candidate, recordedAt, stageDigest }: StageRecord): FoldedStage {
  const { identity: _identity, schema: _schema, ...facts } = candidate
  const history = [...(previous?.history ?? []), candidate.stage]
  // Later facts win, and those that the candidate does not name stay: a taskId from 'accepted' is
  // still there after a 'needs-reconcile' without one. A reasonCode likewise outlives the stage
  // that gave it.
  return deepFreeze({ ...previous, ...facts, stageDigest, recordedAt, history })
}

export function viewOf(stage: FoldedStage | undefined, disposition?: 'replay' | 'transitioned'): StageView {
  if (!stage) return Object.freeze({ stage: 'none' })
  const { history: _history, ...view } = stage
  // Without a disposition the key is left out altogether.
  return Object.freeze({ ...view, ...(disposition && { disposition }) })
}

/** Only between the claim and the report of a generation. */
export const createStageFold =
  (schema: OwnerSchema): FoldRecord =>
  (state, { kind, occurredAt, payload }, scope) => {
    // False leaves a record of another kind untouched.
    if (kind !== STAGE_KIND) return false
    const { stage: value } = exact(payload, ['stage'], [], 'generation stage payload')
    const keys = ['schema', 'candidate', 'previousStageDigest', 'recordedAt', 'stageDigest'] as const
    const stored = exact(value, keys, [], 'generation stage')
    safeId(stored.stageDigest, DIGEST, 'generation stage digest')
    // Read before the candidate is cleaned, because cleaning needs the preparation, and that is
    // found only through the tool that this identity names.
    const identity = schema.cleanIdentity((stored.candidate as StageCandidate | null)?.identity)
    const tool = schema.requireRunTool(state, scope, identity)
    const owner = ownerOf(tool)
    const { ownerClaimV2: claim, ownerPreparationV2: preparation } = owner
    const isClaimed = owner.ownerVersion === 2 && tool.ownerState === 'claimed'
    if (!isClaimed || !claim || !preparation) return misfit()
    assertFits(sameCanonical(identity, schema.identityFromGrant(preparation.grant)))
    const previous = owner.ownerGenerationStageV2 as FoldedStage | undefined
    const candidate = cleanStageCandidate(stored.candidate, preparation, schema)
    // Built from the folded predecessor and the journal's own time. A stored record with another
    // link, time or digest therefore cannot equal it.
    const record = makeStageRecord(candidate, previous, occurredAt)
    assertFits(sameCanonical(record, stored))
    assertTransition({ previous, preparation, claimedAt: claim.claimedAt, current: state }, candidate, occurredAt)
    // The only write, and it comes last, so a refused record leaves the tool's stage as it was.
    tool.ownerGenerationStageV2 = reduce(previous, record)
    return true
  }
