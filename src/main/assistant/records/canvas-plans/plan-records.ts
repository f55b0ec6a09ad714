/*
 * Sorts the records that a writing tool keeps into two groups: observations, which end a call
 * without a write, and plans that change the canvas. A kept value goes through the cleaner for its
 * schema first, and settings plans also have to fit the policy of their registry revision. The
 * cleaned plan then yields its execution reference and either a finished outcome, when there is
 * nothing to write, or, after the write, the data shown to the model. A settings plan marked
 * unchanged belongs to the mutation types but ends like an observation.
 */
import { SCHEMA as GRAPH_SCHEMA } from '#shared/assistant/plans/graph-plan.ts'
import { isLayoutObservation, isLayoutPlan } from '#shared/assistant/plans/layout-plan.ts'
import { cleanEffect, SCHEMA as LITERAL_SCHEMA } from '#shared/assistant/plans/literal-replacement.ts'
import { cleanMainPlan } from '#shared/assistant/plans/main-plan.ts'
import {
  CURRENT_SCHEMA,
  IMAGE_SCHEMA,
  IMAGE_V2_SCHEMA,
  isPlan as isSettingsPlan,
  MJ_SCHEMA,
  type NodeSettingsPlan,
} from '#shared/assistant/plans/node-settings-plan.ts'
import { canonicalJson, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord } from '#shared/kit/values.ts'
import {
  cleanGraphObservation,
  GRAPH_OBSERVATION_SCHEMA,
  graphObservationResult,
  shownObjects,
} from '../observations/graph-observation.ts'
import { cleanLayoutObservation, layoutObservationResult } from '../observations/layout-observation.ts'
import {
  cleanPromptObservation,
  PROMPT_OBSERVATION_SCHEMA,
  promptObservationResult,
} from '../observations/prompt-observation.ts'
import { harnessRegistryPolicy, type RegistryPolicy } from '../registry/revisions.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import type { MutationPlan, WriteObservation, WritePlan, WriteResultData } from './write-plan.ts'

// What a writing tool keeps of a call, told apart by its schema. Nothing here is trusted because it was kept.

/** What a run must have been born with to change settings in this form. */
const SETTINGS_POLICIES: Readonly<Record<string, (policy: RegistryPolicy) => true | undefined>> = {
  [CURRENT_SCHEMA]: ({ generationRunImages }) => generationRunImages,
  [IMAGE_SCHEMA]: ({ mjImagine }) => mjImagine,
  [IMAGE_V2_SCHEMA]: ({ mjImagineV2 }) => mjImagineV2,
  [MJ_SCHEMA]: ({ mjActions }) => mjActions,
}

function assertSettingsPolicy({ schema, source, publicSettings }: NodeSettingsPlan): void {
  const isAllowed = SETTINGS_POLICIES[schema]
  // Settings schemas outside the table carry no such condition and pass.
  if (!isAllowed) return
  // Three of the four listed schemas are accepted for image settings only; `MJ_SCHEMA` is exempt
  // from that test.
  const isOfKind = schema === MJ_SCHEMA || publicSettings.kind === 'image'
  // The policy is looked up by the revision stored in the plan, so the answer depends on what the
  // run started with. A flag that is undefined there refuses the plan.
  if (!isOfKind || !isAllowed(harnessRegistryPolicy(source.registryRevision))) {
    throw codedError('MAIN_NODE_SETTINGS_POLICY_CHANGED')
  }
}

export function cleanMainNodeMutationPlan(value: unknown): WritePlan {
  const { schema } = asRecord(value)
  if (schema === PROMPT_OBSERVATION_SCHEMA) return cleanPromptObservation(value)
  if (schema === GRAPH_OBSERVATION_SCHEMA) return cleanGraphObservation(value)
  if (isLayoutObservation(value)) return cleanLayoutObservation(value)
  // Whatever is not one of the three observations is handed to the main cleaner. The settings
  // policy is checked after it, on the cleaned plan.
  const plan = cleanMainPlan(value)
  if ('publicSettings' in plan) assertSettingsPolicy(plan)
  return plan
}

/**
 * The digest field alone marks an observation, so a mutation plan must never gain a field of that
 * name. Where the prompt and graph schemas have been ruled out before, this test leaves only the
 * layout observation.
 */
const isObservation = (plan: WritePlan): plan is WriteObservation => 'observationDigest' in plan

const settingsRef = ({ intentDigest }: NodeSettingsPlan) => `settings-observation-${intentDigest}`

function settingsObservationResult(plan: NodeSettingsPlan): HarnessToolOutcome {
  const { nodeRef, publicSettings: settings, unchanged } = plan
  // Guards against reporting `effects: 'none'` for settings that still have to be written.
  if (!unchanged) throw codedError('MAIN_NODE_SETTINGS_NOT_OBSERVATION')
  return frozenJsonClone<HarnessToolOutcome>({
    status: 'completed',
    effects: 'none',
    receiptRef: settingsRef(plan),
    content: canonicalJson({ nodeRef, settings, state: 'unchanged' }),
  })
}

/** How a call ends that has nothing to write; null when it has. */
export function observationResult(plan: WritePlan): HarnessToolOutcome | null {
  if (plan.schema === PROMPT_OBSERVATION_SCHEMA) return promptObservationResult(plan)
  if (plan.schema === GRAPH_OBSERVATION_SCHEMA) return graphObservationResult(plan)
  if (isObservation(plan)) return layoutObservationResult(plan)
  return 'unchanged' in plan && plan.unchanged ? settingsObservationResult(plan) : null
}

/**
 * The branches run parallel to those of `observationResult`, and a new kind of observation needs
 * one in both. For unchanged settings both use `settingsRef`, so the receipt reference and the
 * execution reference are the same string.
 */
export function mainMutationExecutionRef(plan: WritePlan): string {
  if (plan.schema === PROMPT_OBSERVATION_SCHEMA) return `prompt-observation-${plan.observationDigest}`
  if (plan.schema === GRAPH_OBSERVATION_SCHEMA) return `graph-observation-${plan.observationDigest}`
  if (isObservation(plan)) return `layout-observation-${plan.observationDigest}`
  return 'unchanged' in plan && plan.unchanged ? settingsRef(plan) : `mutation-${plan.intentDigest}`
}

const arrangedNodes = ({ source }: MutationPlan) => source.arguments.nodeRefs

/** What the model reads of a change that was written and proven. */
export function mainMutationResultData(plan: MutationPlan): WriteResultData {
  const result = (mutationNodeIds: readonly string[], content: object): WriteResultData => ({
    mutationNodeIds,
    content: canonicalJson(content),
  })
  // Graph and layout plans are taken out first because they cover several nodes. The code below
  // them relies on a single `nodeId` and `nodeRef`.
  if (plan.schema === GRAPH_SCHEMA) {
    const { nodeIds, resultBindings } = plan
    const shown = result(nodeIds, { state: 'updated', objects: shownObjects(resultBindings) })
    return { ...shown, graphBindings: resultBindings }
  }
  if ('nodeTitles' in plan) return result(plan.nodeIds, { nodeRefs: arrangedNodes(plan), state: 'arranged' })
  const { nodeId, nodeRef } = plan
  const updated = { nodeRef, state: 'updated' }
  if (plan.schema === LITERAL_SCHEMA) {
    // The count is worked out from the plan by `cleanEffect` and reported together with the way of
    // counting, so the number can be read correctly.
    const { matchCount } = cleanEffect(plan as unknown as Parameters<typeof cleanEffect>[0])
    const counted = { replacementCount: matchCount, counting: 'literal-non-overlapping' }
    return result([nodeId], { ...updated, ...counted })
  }
  return result([nodeId], 'publicSettings' in plan ? { ...updated, settings: plan.publicSettings } : updated)
}

export const isMutationPlan = (plan: WritePlan): plan is MutationPlan => !isObservation(plan)
export { isLayoutPlan, isSettingsPlan }
