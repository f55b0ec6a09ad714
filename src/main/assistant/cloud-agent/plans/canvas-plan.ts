/*
 * Routes a canvas plan of any known kind to the cleaner, the descriptor check and the carrier
 * label of its schema. kindOf chooses by the schema name alone, and the chosen function then
 * validates the whole value. The identity and the description are read from the cleaned plan, not
 * from the value that was passed in.
 */
import { isPlainObject } from '#shared/kit/records.ts'
import { pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import {
  assertBasicPlanDescriptorV2,
  BASIC_PLAN_SCHEMA,
  type BasicPlan,
  cleanAssistantProviderCanvasBasicPlanV2,
} from './basic-plan.ts'
import { assertFocusPlanDescriptorV2, cleanFocusPlanV2, FOCUS_PLAN_SCHEMA, type FocusPlan } from './focus-plan.ts'
import {
  assertGenerationActionDescriptorV2,
  cleanGenerationActionPlanV2,
  GENERATION_ACTION_PLAN_SCHEMA,
  type GenerationActionPlan,
} from './generation-action-plan.ts'
import {
  assertMutationPlanDescriptorV2,
  cleanAssistantProviderCanvasMutationPlanV2,
  MUTATION_PLAN_SCHEMA,
  type MutationPlan,
} from './mutation-plan.ts'
import { CALL_KEYS, type PlanFields } from './plan-fields.ts'
import {
  assertTablePlanDescriptorV2,
  cleanAssistantProviderCanvasTablePlanV2,
  TABLE_PLAN_SCHEMA,
  type TablePlan,
} from './table-plan.ts'

// Whoever gets a plan reads it through here. There is no other kind than these.

export type CanvasPlan = BasicPlan | TablePlan | FocusPlan | MutationPlan | GenerationActionPlan

interface PlanKind<Plan extends CanvasPlan> {
  readonly clean: (value: unknown) => Plan
  readonly assertDescriptor: (value: unknown, startDescriptor: unknown) => Plan
  /** What the user is told that the plan is about. */
  readonly carrier: (plan: Plan) => string
}

/**
 * The mapped type asks for a row for each schema in CanvasPlan and ties the row to the plan type
 * of that schema. A plan type added to the union without a row here does not compile.
 */
const KINDS: { readonly [Schema in CanvasPlan['schema']]: PlanKind<Extract<CanvasPlan, { schema: Schema }>> } = {
  [BASIC_PLAN_SCHEMA]: {
    clean: cleanAssistantProviderCanvasBasicPlanV2,
    assertDescriptor: assertBasicPlanDescriptorV2,
    // A basic plan is named after its node, so a draft of an image gives 'image'; the other rows
    // answer with a fixed word.
    carrier: (plan) => plan.arguments.kind,
  },
  [TABLE_PLAN_SCHEMA]: {
    clean: cleanAssistantProviderCanvasTablePlanV2,
    assertDescriptor: assertTablePlanDescriptorV2,
    carrier: () => 'table',
  },
  [FOCUS_PLAN_SCHEMA]: {
    clean: cleanFocusPlanV2,
    assertDescriptor: assertFocusPlanDescriptorV2,
    carrier: () => 'focus',
  },
  [MUTATION_PLAN_SCHEMA]: {
    clean: cleanAssistantProviderCanvasMutationPlanV2,
    assertDescriptor: assertMutationPlanDescriptorV2,
    carrier: () => 'mutation',
  },
  [GENERATION_ACTION_PLAN_SCHEMA]: {
    clean: cleanGenerationActionPlanV2,
    assertDescriptor: assertGenerationActionDescriptorV2,
    carrier: () => 'generation',
  },
}

function kindOf(value: unknown): PlanKind<CanvasPlan> {
  // Looking at the property descriptor reads the schema without running a getter. An inherited,
  // hidden or computed schema counts as missing and ends in the error below.
  const schema = isPlainObject(value) ? Object.getOwnPropertyDescriptor(value, 'schema') : undefined
  const name: unknown = schema?.enumerable && 'value' in schema ? schema.value : undefined
  // hasOwn keeps names that each object inherits, such as 'toString', from passing as a schema.
  if (typeof name === 'string' && Object.hasOwn(KINDS, name)) {
    // The compiler cannot follow which row belongs to a name known only at run time, hence the
    // cast. The row's own functions take unknown and check the value themselves.
    return KINDS[name as CanvasPlan['schema']] as unknown as PlanKind<CanvasPlan>
  }
  throw new Error('ASSISTANT_PROVIDER_CANVAS_PLAN_V2_INVALID')
}

export const cleanAssistantProviderCanvasPlanV2 = (value: unknown): CanvasPlan => kindOf(value).clean(value)

/** The plan, once it is bound to what its run was started with. */
export const assertPlanDescriptorV2 = (value: unknown, startDescriptor: unknown): CanvasPlan =>
  kindOf(value).assertDescriptor(value, startDescriptor)

/**
 * Joins the fields of the call with the ids of its intent. The optional ids are absent where the
 * intent of that kind has none.
 */
export interface CanvasPlanIdentity extends PlanFields {
  readonly actionId: string
  readonly executionKey: string
  readonly canvasTransactionId?: string
  readonly undoTransactionId?: string
  readonly nodeIdentity?: string
  readonly primitiveIntentDigest: string
}

type IntentIds = Pick<
  CanvasPlanIdentity,
  'actionId' | 'executionKey' | 'canvasTransactionId' | 'undoTransactionId' | 'nodeIdentity'
>

export function readAssistantProviderCanvasPlanIdentityV2(value: unknown): CanvasPlanIdentity {
  const plan = cleanAssistantProviderCanvasPlanV2(value)
  // The narrower type lets the ids be read alike from every kind of intent, whether or not that
  // kind has all of them.
  const intent: IntentIds = plan.primitiveIntent
  return Object.freeze(
    withoutAbsent({
      ...pickMembers(plan, [
        ...CALL_KEYS,
        'toolName',
        'capabilityId',
        'permission',
        'assistantModeId',
        'startDescriptorDigest',
        'catalogBinding',
        'planDigest',
      ]),
      ...pickMembers(intent, ['actionId', 'executionKey', 'canvasTransactionId', 'undoTransactionId', 'nodeIdentity']),
      primitiveIntentDigest: plan.primitiveIntent.intentDigest,
    }),
  )
}

export function describeAssistantProviderCanvasPlanV2(value: unknown): {
  readonly carrier: string
  readonly summary: string
} {
  // The kind is looked up on the raw value, but the carrier and the summary are taken from the
  // cleaned plan, so an invalid plan throws here instead of being described.
  const kind = kindOf(value)
  const plan = kind.clean(value)
  return Object.freeze({ carrier: kind.carrier(plan), summary: plan.primitiveIntent.safeProjection.summary })
}
