/*
 * Checks one reported stage of a paid generation against the plan that it was prepared for, and
 * returns a frozen copy with only the facts that belong to that stage. The stage name selects
 * which facts are required; identity and plan digest are confirmed next, and then each fact goes
 * to a cleaner of its own. The cleaners compare with values worked out from the plan, so facts of
 * another generation are refused. Whether the stage may follow an earlier one is not decided here.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { matches } from '#shared/kit/records.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'
import type { GenerationReservationProof } from '../../../context/saved-canvas/generation-readback.ts'
import { GENERATION_ACTION_PLAN_SCHEMA, type GenerationActionPlan } from '../../plans/generation-action-plan.ts'
import {
  cleanGenerationOutcomeProof,
  cleanGenerationOwnerResultV2,
  type GenerationOutcomeProof,
  type GenerationOwnerResult,
  isMaterializedFor,
  isRunOfPlan,
} from '../../plans/generation-outcome.ts'
import { GENERATION_ID, GENERATION_TOOL, type GenerationPlan } from '../../plans/generation-plan.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../../schema/fields.ts'
import type { ToolOwnerIdentity } from '../../types.ts'
import type { OwnerSchema } from '../owners/owner-schema.ts'
import type { OwnerPreparationV2 } from '../owners/owner-types.ts'

// How far a paid generation has come, as its owner says it. Each step names its facts, and no others.

export const CANDIDATE_SCHEMA = 'assistant-provider-canvas-generation-stage-candidate-v2'
const RESERVATION_PROOF_SCHEMA = 'assistant-provider-canvas-generation-reservation-proof-v2'
/**
 * Accepts a short code such as 'timed_out-2', but no empty text, spaces or full sentences.
 */
const REASON = /^[A-Za-z0-9_-]{1,96}$/

const COMMON = ['schema', 'identity', 'stage', 'generationPlanDigest'] as const
const FACTS = ['taskId', 'reservationProof', 'result', 'proof', 'reasonCode', 'formalFailure'] as const

type Fact = (typeof FACTS)[number]

/** The facts that each stage must have. */
const NEEDED = {
  'reserve-requested': [],
  reserved: ['reservationProof'],
  submitted: [],
  accepted: ['taskId'],
  materialized: ['taskId', 'result'],
  verified: ['taskId', 'proof'],
  failed: ['reasonCode', 'formalFailure'],
  rejected: ['reasonCode', 'formalFailure'],
  'needs-reconcile': ['reasonCode'],
} as const satisfies Record<string, readonly Fact[]>

/**
 * Derived from the table, so a new stage is added there, and the table of successors in the stage
 * chain then fails to compile until it has an entry too.
 */
export type GenerationStageName = keyof typeof NEEDED

/**
 * These can come about before or after a task is known, so its id is optional. Stages that list it
 * above require it, and the remaining ones refuse it.
 */
const MAY_NAME_TASK: readonly GenerationStageName[] = ['failed', 'rejected', 'needs-reconcile']

/**
 * All optional here, because the type does not tie facts to stages; cleanStageCandidate does that
 * when it runs.
 */
export interface StageFacts {
  readonly taskId?: string
  readonly reservationProof?: GenerationReservationProof
  readonly result?: GenerationOwnerResult
  readonly proof?: GenerationOutcomeProof
  readonly reasonCode?: string
  readonly formalFailure?: GenerationOwnerResult
}

export interface StageCandidate extends StageFacts {
  readonly schema: typeof CANDIDATE_SCHEMA
  readonly identity: ToolOwnerIdentity
  readonly stage: GenerationStageName
  readonly generationPlanDigest: string
}

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

/**
 * Looks at own keys only, so inherited names such as 'toString' are not taken for stages.
 */
export const isStageName = (value: unknown): value is GenerationStageName =>
  typeof value === 'string' && Object.hasOwn(NEEDED, value)

/** The plan of a paid generation; every other action is refused. A stored plan was built again when it was read. */
export function generationActionOf({ canonicalPlan: plan, grant }: OwnerPreparationV2): GenerationActionPlan {
  // Plan, tool and risk level must all agree. The schema comparison also narrows the type of the
  // plan that is returned.
  const isPaid =
    plan.schema === GENERATION_ACTION_PLAN_SCHEMA && grant.toolName === GENERATION_TOOL && grant.riskLevel === 'paid'
  return isPaid ? plan : conflict('provider tool call is no paid generation')
}

export const generationPlanOf = (preparation: OwnerPreparationV2): GenerationPlan =>
  generationActionOf(preparation).primitiveIntent.generationPlan

function cleanReservationProof(value: unknown, plan: GenerationActionPlan): GenerationReservationProof {
  const { generationPlan, inputSignature, workflowScopeKey } = plan.primitiveIntent
  // Two digests are in play: that of the action plan and that of the generation plan inside it.
  // The new name keeps them apart, as the proof must carry both.
  const { executionIdentity, kind, nodeId, planDigest: generationPlanDigest } = generationPlan
  const expected = {
    schema: RESERVATION_PROOF_SCHEMA,
    status: 'reserved',
    planDigest: plan.planDigest,
    generationPlanDigest,
    nodeId,
    kind,
    workflowScopeKey,
    inputSignatureDigest: digest('assistant-generation-input-signature-v2', { inputSignature }),
    executionRequestId: executionIdentity.executionRequestId,
    generationAttemptId: executionIdentity.generationAttemptId,
  } as const
  // The allowed keys come from the expected object, so a field added there is at once required of
  // every proof.
  const proof = exact(value, [...Object.keys(expected), 'savedDigest'], [], 'generation reservation proof')
  // The one value that the plan cannot foretell. It is checked for its form and then copied into
  // the expectation, while all other fields must equal the plan's.
  const savedDigest = safeId(proof.savedDigest, DIGEST, 'saved canvas digest')
  return sameCanonical(proof, { ...expected, savedDigest })
    ? (proof as unknown as GenerationReservationProof)
    : conflict('reservation is that of another generation')
}

function cleanResult(value: unknown): GenerationOwnerResult {
  const result = cleanGenerationOwnerResultV2(value)
  // If cleaning alters anything, the result is refused and not quietly trimmed, so what is kept is
  // exactly what was reported.
  return sameCanonical(result, value) ? result : conflict('generation result holds more than may be kept')
}

function cleanFailure(
  value: unknown,
  plan: GenerationPlan,
  { stage, taskId }: Pick<StageCandidate, 'stage' | 'taskId'>,
): GenerationOwnerResult {
  const failure = cleanResult(value)
  const { executionIdentity, taskDisposition, taskId: ownTask, upstreamCalled } = failure
  // A failed generation must have ended for good. A rejected one must state that upstream was not
  // called, where a missing upstreamCalled is not enough, and it may name no task.
  const isProven =
    stage === 'failed' ? taskDisposition === 'terminal' : upstreamCalled === false && taskId === undefined
  // The failure may leave out its run and its task, but may not contradict the stage. With stage
  // task 't1', a failure that names 't2' is refused; if the stage names no task, a failure that
  // names one is refused.
  const isOfPlan =
    !failure.ok &&
    (executionIdentity === undefined || isRunOfPlan(executionIdentity, plan, taskId)) &&
    isOneOf(ownTask, [undefined, taskId])
  return isProven && isOfPlan ? failure : conflict('generation failure is not proven')
}

export function cleanStageCandidate(
  value: unknown,
  preparation: OwnerPreparationV2,
  schema: Pick<OwnerSchema, 'cleanIdentity' | 'identityFromGrant'>,
): StageCandidate {
  // The first pass lets any known fact through, just to read the stage. The second holds the value
  // to that stage's own list: 'submitted' with a taskId passes here and fails below.
  const { stage } = exact(value, COMMON, FACTS, 'generation stage candidate')
  if (!isStageName(stage)) return fail('INVALID', 'generation stage is unknown')
  const optional = MAY_NAME_TASK.includes(stage) ? (['taskId'] as const) : []
  const needed: readonly Fact[] = NEEDED[stage]
  const given = exact(value, [...COMMON, ...needed], optional, 'generation stage facts') as Readonly<
    Record<(typeof COMMON)[number], unknown> & Partial<Record<Fact, unknown>>
  >
  const identity = schema.cleanIdentity(given.identity)
  const action = generationActionOf(preparation)
  const plan = action.primitiveIntent.generationPlan
  // The identity is compared with the one derived from the grant, so a candidate cannot choose its
  // owner.
  const isOfOwner =
    given.schema === CANDIDATE_SCHEMA &&
    sameCanonical(identity, schema.identityFromGrant(preparation.grant)) &&
    given.generationPlanDigest === plan.planDigest
  if (!isOfOwner) conflict('generation stage is that of another owner')
  const taskId = given.taskId === undefined ? undefined : safeId(given.taskId, GENERATION_ID, 'cloud task id')
  // An absent fact skips its cleaner; the pass above has already asked for those that the stage
  // needs.
  const read = <Clean>(fact: unknown, clean: (value: unknown) => Clean) =>
    fact === undefined ? undefined : clean(fact)
  const facts: StageFacts = {
    taskId,
    reservationProof: read(given.reservationProof, (proof) => cleanReservationProof(proof, action)),
    result: read(given.result, (result) => {
      const cleaned = cleanResult(result)
      // The task id is present here, because 'materialized' is the only stage that carries a
      // result and it requires one.
      return isMaterializedFor(cleaned, plan, taskId!) ? cleaned : conflict('result is that of another generation')
    }),
    proof: read(given.proof, (proof) => {
      // Whatever the cleaner throws is reported as an identity conflict, with the first error
      // handed along.
      try {
        return cleanGenerationOutcomeProof(proof, plan, taskId)
      } catch (error) {
        return fail('IDENTITY_CONFLICT', 'outcome is that of another generation', error)
      }
    }),
    reasonCode: read(given.reasonCode, (code) =>
      matches(code, REASON) ? code : fail('INVALID', 'generation reason is invalid'),
    ),
    formalFailure: read(given.formalFailure, (failure) => cleanFailure(failure, plan, { stage, taskId })),
  } as StageFacts
  // Absent facts are left out and not stored as undefined. The stage chain relies on this when it
  // lays new facts over earlier ones.
  return deepFreeze({
    schema: CANDIDATE_SCHEMA,
    identity,
    stage,
    generationPlanDigest: plan.planDigest,
    ...withoutAbsent(facts),
  })
}
