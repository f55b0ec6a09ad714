/*
 * Checks that a plan still follows from the sealed canvas source and start descriptor of its own
 * run. `SOURCE_CHECKS` picks the check by the plan's schema, and each check looks up the source,
 * digests what the plan depends on, and hands that digest along with the real comparison to
 * `cleanImmutableQueryData`. Mutation plans that update a node also depend on the node details the
 * model had received before the change.
 */
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { UPDATE_NODE_TOOL_NAME } from '../../catalogue/tool-names.ts'
import type { CanvasPlan } from '../../plans/canvas-plan.ts'
import { assertGenerationActionSourceV2, GENERATION_ACTION_PLAN_SCHEMA } from '../../plans/generation-action-plan.ts'
import { assertMutationPlanSourceV2, MUTATION_PLAN_SCHEMA } from '../../plans/mutation-plan.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import { frozenStartDigest } from '../frozen-start.ts'
import type { RunView } from '../queries/read-records.ts'
import { answeredDetailsOf, readAssistantMutationDetailEvidenceV2 } from './detail-evidence.ts'
import { planRecordedMutation } from './recorded-plans.ts'
import { findSource } from './sources.ts'

export interface SourceEvidence {
  readonly state: RunView
  readonly start: ProviderStartDescriptor
  readonly records: readonly JournalRecord[]
}

/**
 * Keys are optional: a plan schema without an entry has no source check here.
 */
export type SourceChecks = {
  readonly [Schema in CanvasPlan['schema']]?: (plan: CanvasPlan, evidence: SourceEvidence) => void
}

/** Throws unless the run's own records still give this very plan. */
export function assertMutationPlanSourceEvidenceV2(
  plan: CanvasPlan,
  { records, start: startDescriptor, state }: SourceEvidence,
): void {
  // A plan of another schema passes without a check, so a caller must not take a quiet return as
  // proof for it.
  if (plan.schema !== MUTATION_PLAN_SCHEMA) return
  const found = findSource(state, records, plan, startDescriptor)
  // Without a sealed source the plan check gets `undefined` and decides by itself. This path
  // returns before any evidence digest is made.
  if (found.status !== 'sealed') return assertMutationPlanSourceV2(plan, undefined)
  const { source } = found
  const { queryReference: sourceReference, sourceDigest } = source.reference
  const { arguments: args, requestSequence, toolName } = plan
  const node = { current: state, sourceReference, requestSequence, nodeRef: args.nodeRef }
  const isUpdate = toolName === UPDATE_NODE_TOOL_NAME
  // The digests alone identify the details, so the pages needn't be projected just to build the
  // evidence. Only reads with a lower request sequence than the plan's count: for a plan at
  // sequence 5, an answer from 4 is in and one from 5 is not.
  const seals = isUpdate ? answeredDetailsOf(node).map(({ sealed }) => sealed.sealedDigest) : []
  // An action is read twice a second while its page is at it. Neither the plan nor what it follows from can change.
  const evidence = digest(MUTATION_PLAN_SCHEMA, { sourceDigest, seals, start: frozenStartDigest(startDescriptor) })
  // Whatever this reads besides the plan must also be covered by `evidence`. An input added here
  // but left out of the digest could change without the digest showing it.
  const check = () => {
    const details = isUpdate ? readAssistantMutationDetailEvidenceV2({ ...node, start: startDescriptor }) : []
    assertMutationPlanSourceV2(plan, { startDescriptor, source, details }, planRecordedMutation)
  }
  cleanImmutableQueryData('mutation-plan-source-v2', plan, check, evidence)
}

/** A generation rests on the whole canvas: the nodes behind its node are its input. */
export function assertGenerationPlanSourceEvidenceV2(
  plan: CanvasPlan,
  { records, start: startDescriptor, state }: SourceEvidence,
): void {
  if (plan.schema !== GENERATION_ACTION_PLAN_SCHEMA) return
  const found = findSource(state, records, plan, startDescriptor)
  if (found.status !== 'sealed') return assertGenerationActionSourceV2(plan, undefined)
  const { source } = found
  const { sourceDigest } = source.reference
  // There are no detail seals in this digest because the check below reads only the source and the
  // start descriptor.
  const evidence = digest(GENERATION_ACTION_PLAN_SCHEMA, { sourceDigest, start: frozenStartDigest(startDescriptor) })
  const check = () => assertGenerationActionSourceV2(plan, { startDescriptor, source })
  cleanImmutableQueryData('generation-plan-source-v2', plan, check, evidence)
}

/** By the kind of the plan; any other rests on no saved canvas. */
export const SOURCE_CHECKS: SourceChecks = Object.freeze({
  [MUTATION_PLAN_SCHEMA]: assertMutationPlanSourceEvidenceV2,
  [GENERATION_ACTION_PLAN_SCHEMA]: assertGenerationPlanSourceEvidenceV2,
})
