/*
 * Makes and rechecks plans that create one basic canvas node, each sealed with a digest over its
 * contents. Creation resolves the expected configuration from the started descriptor, passes the
 * parts through compileCore and seal, and then puts the result through the same check as a stored
 * plan. That check compiles the plan again from its own fields and accepts it only if both are
 * canonically equal. compileCore therefore has to give the same result for the same facts: a
 * change in its output makes plans stored before it fail.
 */
import { utf8Length } from '#primitives'
import {
  cleanExpectedBasicConfigurationV2,
  CONFIGURATION_ARGUMENTS_INVALID,
  type ExpectedBasicConfiguration,
  resolveExpectedBasicConfigurationV2,
} from '#shared/assistant/capabilities/expected-configuration.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { PublicDescriptor } from '#shared/assistant/capabilities/descriptor.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { hex64, refuse } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { startDescriptorDigest } from '../catalogue/start-admission.ts'
import { exact, sameCanonical } from '../schema/fields.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { parseArguments } from './arguments-text.ts'
import { createAssistantProviderCanvasExecutionIntentV1, type CreateNodeIntent } from './canvas-tool-intent.ts'
import {
  cleanCanvasFacts,
  cleanPlanSource,
  CREATE_TOOL,
  type CreationPlanInput,
  type CreationPorts,
  MAX_INPUT_BYTES,
  readCreationInput,
  readStartedDescriptor,
} from './creation-input.ts'
import {
  assertStartOfPlan,
  catalogBindingOf,
  cleanPlanCall,
  cleanPlanCatalogBinding,
  PLAN_KEYS,
  type PlanFields,
} from './plan-fields.ts'
import type { CanvasFacts, QueryCreationSource } from './query-source.ts'
import { cleanCreateNodeArguments, type CreateNodeArguments } from './tool-arguments.ts'

// A new text, image, video or audio node, as a draft: nothing is generated.

export const BASIC_PLAN_SCHEMA = 'assistant-provider-canvas-basic-plan-v2'
const MAX_PLAN_BYTES = 131_072
const BOUNDS = { maxDepth: 16, maxItems: 1024, maxKeys: 1024 }

export interface BasicArguments extends CreateNodeArguments {
  /** Of a text alone. */
  readonly mode?: 'text'
  readonly snapshotDigest: string
}

export interface BasicPlan extends PlanFields {
  readonly schema: typeof BASIC_PLAN_SCHEMA
  readonly arguments: BasicArguments
  readonly canvasFacts: CanvasFacts
  readonly primitiveIntent: CreateNodeIntent
  readonly querySource?: QueryCreationSource
  /** Absent only in plans of earlier releases. */
  readonly expectedConfiguration?: ExpectedBasicConfiguration
}

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_BASIC_PLAN_V2_INVALID')

/** Weighed as its JSON text, in which every value takes a byte at least. */
function copyBounded<Value>(value: Value, maxBytes: number): Value {
  // The copy is bounded while it is made, so JSON.stringify meets only plain data of limited size.
  // The exact limit is then taken in UTF-8 bytes, where one é weighs two; a text of exactly
  // maxBytes still passes.
  const copy = copyPlainData(value, { ...BOUNDS, maxValues: maxBytes, maxText: maxBytes }, fail)
  return utf8Length(JSON.stringify(copy)) <= maxBytes ? copy : fail('too much data')
}

function cleanBasicArguments(value: unknown): BasicArguments {
  const optional = ['mode', 'title', 'content', 'configuration'] as const
  const given = exact(value, ['kind', 'snapshotDigest'], optional, 'create node arguments')
  // mode and snapshotDigest are split off because the shared cleaner for node arguments is given
  // only the fields of the tool call itself.
  const { mode, snapshotDigest, ...wanted } = given
  // A text may leave mode out or say 'text', and both come out below with mode 'text', so they
  // give the same plan. An image that carries any mode is refused.
  if (mode !== undefined && (given.kind !== 'text' || mode !== 'text')) fail('mode belongs to text alone')
  const args = cleanCreateNodeArguments(wanted)
  return deepFreeze({
    ...args,
    snapshotDigest: hex64(snapshotDigest, fail),
    ...(args.kind === 'text' && { mode: 'text' as const }),
  })
}

export const cleanAssistantProviderCanvasBasicArgumentsV2 = (argumentsText: unknown): BasicArguments =>
  cleanBasicArguments(parseArguments(argumentsText, fail))

/** A value that the catalogue refuses is the model's mistake, whichever of its controls it was. */
function resolveConfiguration(args: BasicArguments, descriptor: PublicDescriptor): ExpectedBasicConfiguration {
  try {
    return resolveExpectedBasicConfigurationV2(args, descriptor)
  } catch (cause) {
    // Only this one code is translated. Any other error is thrown on as it came, so that a fault
    // of the program is not blamed on the model's arguments.
    if (errorCode(cause) !== 'ASSISTANT_IMAGE_CONTROLS_INVALID') throw cause
    throw codedError(CONFIGURATION_ARGUMENTS_INVALID, undefined, { cause })
  }
}

type Core = Omit<BasicPlan, 'planDigest'>
/**
 * The fields are unknown because the source is either a stored plan or freshly read parts.
 * compileCore has to check each one before using it.
 */
type Source = Readonly<
  Record<
    | 'scope'
    | 'requestId'
    | 'providerRunId'
    | 'modelCallRef'
    | 'toolCallId'
    | 'requestSequence'
    | 'arguments'
    | 'canvasFacts'
    | 'assistantModeId'
    | 'catalogBinding'
    | 'startDescriptorDigest',
    unknown
  >
> & { readonly querySource?: unknown; readonly expectedConfiguration?: unknown }

/**
 * Derives the whole plan except its digest. Creation and the recheck both come through here, so a
 * rule added here also applies to plans that are already stored.
 */
function compileCore(given: Source): Core {
  const call = cleanPlanCall(given, fail)
  const args = cleanBasicArguments(given.arguments)
  const expectedConfiguration =
    given.expectedConfiguration === undefined
      ? undefined
      : cleanExpectedBasicConfigurationV2(given.expectedConfiguration)
  // The configuration is cleaned on its own, so nothing before this line has compared its kind
  // with that of the arguments.
  if (expectedConfiguration && expectedConfiguration.kind !== args.kind) fail('configuration of another kind')
  const canvasFacts = cleanCanvasFacts(given.canvasFacts)
  // The query source is checked against the call, the canvas facts and the snapshot digest of the
  // arguments, which ties the plan to the snapshot it was made from.
  const querySource = cleanPlanSource(given.querySource, call, canvasFacts, args.snapshotDigest, fail)
  // These two belong to the plan and not to the tool call, so the intent is built from the
  // remaining arguments alone.
  const { mode: _mode, snapshotDigest: _snapshot, ...wanted } = args
  // The sequence stays in the plan through call below but is kept out of what the intent is built
  // from.
  const { requestSequence: _sequence, ...identity } = call
  const primitiveIntent = createAssistantProviderCanvasExecutionIntentV1({
    ...identity,
    toolName: CREATE_TOOL.toolName,
    argumentsText: JSON.stringify(wanted),
    safeCanvasSummary: canvasFacts,
    assistantModeId: given.assistantModeId as string,
  }) as CreateNodeIntent
  // Drops querySource and expectedConfiguration when they are undefined. A plan stored without
  // them is then rebuilt without them too, and the comparison still holds.
  return withoutAbsent<Core>({
    schema: BASIC_PLAN_SCHEMA,
    ...call,
    ...CREATE_TOOL,
    permission: CREATE_TOOL.capabilityId,
    assistantModeId: primitiveIntent.assistantModeId,
    arguments: args,
    canvasFacts,
    catalogBinding: cleanPlanCatalogBinding(given.catalogBinding, call.scope, fail),
    startDescriptorDigest: hex64(given.startDescriptorDigest, fail),
    primitiveIntent,
    querySource,
    expectedConfiguration,
  } as Core)
}

/**
 * The digest is taken over the core before planDigest is added, so it never covers itself. The
 * schema name goes in with it.
 */
const seal = (core: Core): BasicPlan => deepFreeze({ ...core, planDigest: digest(BASIC_PLAN_SCHEMA, core) })

/** Works the plan out again; any other than the very same is refused. */
export function cleanAssistantProviderCanvasBasicPlanV2(value: unknown): BasicPlan {
  const optional = ['querySource', 'expectedConfiguration'] as const
  // Both optional fields may be missing from a stored plan, while canvasFacts is required along
  // with the shared plan keys. Size is bounded before the shape is looked at.
  const stored = exact(copyBounded(value, MAX_PLAN_BYTES), [...PLAN_KEYS, 'canvasFacts'], optional, 'basic plan')
  const plan = seal(compileCore(stored))
  // The rebuilt plan carries a fresh planDigest, so a changed field under the old digest fails,
  // and so does a wrong digest over unchanged fields. The caller gets the rebuilt, frozen plan and
  // not its own object.
  return sameCanonical(stored, plan) ? plan : fail('stored plan differs from its facts')
}

export function assertBasicPlanDescriptorV2(value: unknown, startDescriptor: unknown): BasicPlan {
  const plan = cleanAssistantProviderCanvasBasicPlanV2(value)
  const { expectedConfiguration } = plan
  // Nobody gives an earlier plan the defaults of today.
  if (!expectedConfiguration) return plan
  // The start descriptor is matched to the plan first. Only then is the configuration resolved
  // from it again, to be compared with the one the plan has frozen.
  const start = assertStartOfPlan(plan, copyBounded(startDescriptor, MAX_INPUT_BYTES), fail)
  const descriptor = readStartedDescriptor(cleanAssistantSafeCanvasSummaryV1(start.safeCanvasSummary), start, fail)
  return sameCanonical(resolveConfiguration(plan.arguments, descriptor), expectedConfiguration)
    ? plan
    : fail('configuration differs from the frozen one')
}

/**
 * The model supplies only argumentsText. The mode, the catalogue binding and the descriptor digest
 * come from the start descriptor, so the arguments cannot set them.
 */
export function createAssistantProviderCanvasBasicPlanV2(input: CreationPlanInput, ports?: CreationPorts): BasicPlan {
  const { argumentsText, call, canvasFacts, querySource, start, summary } = readCreationInput(input, ports, {
    fail,
    copyBounded,
  })
  const descriptor = readStartedDescriptor(summary, start, fail)
  const args = cleanAssistantProviderCanvasBasicArgumentsV2(argumentsText)
  const core = compileCore({
    ...call,
    arguments: args,
    canvasFacts,
    assistantModeId: start.assistantModeId,
    catalogBinding: catalogBindingOf(start),
    startDescriptorDigest: startDescriptorDigest(start),
    querySource,
    expectedConfiguration: resolveConfiguration(args, descriptor),
  })
  // A new plan takes the path of a stored one before it is returned, so one that could not be read
  // back is refused at creation.
  return assertBasicPlanDescriptorV2(seal(core), start satisfies ProviderStartDescriptor)
}
