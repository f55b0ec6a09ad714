/*
 * Guards the order of stages of one generation. withStage allows a stage only if the table lists
 * it after the held one, the task ids agree and its own evidence fits; otherwise it gives
 * undefined and leaves the operation as it was. An operation without a stage counts as none, and a
 * phase with an empty list is final.
 */
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import type { MainGenerationPlan } from './plan.ts'
import { generationSuccessReference } from './plan-record.ts'
import type { GenerationOperation, GenerationPhase, GenerationStage, MaterializedGeneration } from './types.ts'

// How far a paid generation has come. A step with an effect outside is written before it is taken, and none is taken
// twice.

const NEXT: Readonly<Record<GenerationPhase | 'none', readonly GenerationPhase[]>> = {
  none: ['reserve-requested'],
  'reserve-requested': ['reserved', 'released'],
  reserved: ['dispatched', 'released'],
  dispatched: ['accepted', 'rejected'],
  accepted: ['materialized', 'failed', 'rejected'],
  materialized: ['verified'],
  verified: [],
  rejected: [],
  failed: [],
  released: [],
}

/** These begin something new, which a stopped run may not. */
export const BEGINNING: readonly GenerationPhase[] = ['reserve-requested', 'dispatched']

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

export const outcomeDigestOf = (
  { planDigest: generationPlanDigest }: MainGenerationPlan,
  { taskId, result }: Pick<MaterializedGeneration, 'taskId' | 'result'>,
): string => digest('assistant-generation-materialized-outcome-v2', { generationPlanDigest, taskId, result })

function fits({ plan, materialized }: GenerationOperation, stage: GenerationStage): boolean {
  switch (stage.phase) {
    // The digest ties the result to this plan and task, so an outcome made for another plan does
    // not pass.
    case 'materialized':
      return stage.result.ok && stage.outcomeDigest === outcomeDigestOf(plan, stage)
    case 'verified':
      return (
        materialized?.taskId === stage.taskId && same(stage.reference, generationSuccessReference(plan, materialized))
      )
    // The result must say outright that nothing was called upstream; an absent flag is not enough.
    case 'rejected':
      return !stage.result.ok && stage.result.upstreamCalled === false
    case 'failed':
      return !stage.result.ok && stage.result.taskDisposition === 'terminal'
    default:
      return true
  }
}

/** Undefined when the stage may not follow. */
export function withStage(operation: GenerationOperation, stage: GenerationStage): GenerationOperation | undefined {
  const { stage: held } = operation
  const known = held && 'taskId' in held ? held.taskId : undefined
  // Task ids are compared only when both the held and the new stage carry one.
  const isSameTask = known === undefined || !('taskId' in stage) || stage.taskId === known
  if (!NEXT[held?.phase ?? 'none'].includes(stage.phase) || !isSameTask || !fits(operation, stage)) return undefined
  if (stage.phase !== 'materialized') return { ...operation, stage }
  // The result is kept beside the stage, because the verified stage replaces this one and is
  // itself checked against the copy.
  const { phase: _phase, ...materialized } = stage
  return { ...operation, stage, materialized }
}
