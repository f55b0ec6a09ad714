/*
 * Defines the form of a context plan and of the capability that permits one, and computes the
 * digests that tie a plan to its turn. Record checkers test fields one at a time;
 * cleanContextCapability and cleanProjection freeze a value, run those checkers and then test what
 * depends on several fields together. The planner takes the protocol names, hash and
 * projectionDigest from here when it builds a body.
 */
import { sha256 } from '#primitives'
import { canonical, freeze } from '#shared/kit/plain-json.ts'
import { createShape } from '../shape.ts'
import { MAX_TASK_TURNS } from '../v1/turn-input.ts'
import { v2Shape } from '../v2/shape.ts'
import type {
  ContextCapacity,
  ContextExcerpt,
  ContextLimits,
  ContextProjection,
  ContextProjectionTerms,
  ContextSegment,
  ModelContextCapability,
  TurnInput,
} from '../wire-records.ts'

// A long conversation goes to the service whole, with a plan by which the model reads a shorter one. Client and
// service apply the plan by the same rules.

export const POLICY = 'source-excerpts-v1'
export const INPUT = 'model-turn-input-v2-projection-v1'
export const PROTOCOL = 'model-context-projection-v1'

/** The most that a service may offer. */
export const LIMITS: ContextLimits = Object.freeze({
  sourceMessages: 2_048,
  sourceBytes: 12_582_912,
  projectedMessages: 256,
  projectedBytes: 1_048_576,
  segments: 64,
  excerptsPerSegment: 32,
  excerptChars: 8_192,
  excerptBytes: 32_768,
})

/**
 * Checkers such as id and record come from the v2 shape, but assert and is come from the
 * projection's own. A rule broken through those two carries MODEL_CONTEXT_PROJECTION_UNCONFIRMED,
 * the code by which the planner recognises a plan that does not hold.
 */
const { count, each, flag, hex, id, integer, oneOfForms, orNull, positive, record } = v2Shape
export const projectionShape = createShape('MODEL_CONTEXT_PROJECTION_UNCONFIRMED')
const { assert, is } = projectionShape

/**
 * A service may offer less than LIMITS, but neither more nor zero: 64 segments pass, 65 and 0 are
 * refused.
 */
const limitsFields = record<ContextLimits>({
  sourceMessages: integer(1, LIMITS.sourceMessages),
  sourceBytes: integer(1, LIMITS.sourceBytes),
  projectedMessages: integer(1, LIMITS.projectedMessages),
  projectedBytes: integer(1, LIMITS.projectedBytes),
  segments: integer(1, LIMITS.segments),
  excerptsPerSegment: integer(1, LIMITS.excerptsPerSegment),
  excerptChars: integer(1, LIMITS.excerptChars),
  excerptBytes: integer(1, LIMITS.excerptBytes),
})

const capacityFields = record<ContextCapacity>({
  contextTokens: positive,
  inputTargetTokens: positive,
  outputReserveTokens: positive,
})

function checkCapacity(value: unknown): void {
  const { contextTokens, inputTargetTokens, outputReserveTokens } = capacityFields(value)
  // Input target and output reserve share one window: 90 and 10 fit into 100, 91 and 10 do not.
  assert(inputTargetTokens + outputReserveTokens <= contextTokens)
}

/** What a task's own capability keeps of the answer. */
export const checkProjectionTerms = record<ContextProjectionTerms>({
  appId: id,
  modelId: id,
  limits: limitsFields,
  capacity: checkCapacity,
})

const capabilityFields = record<ModelContextCapability>({
  ok: is(true),
  appId: id,
  modelId: id,
  protocol: is('model-context-capability-v1'),
  contextPolicy: is(POLICY),
  algorithm: is(POLICY),
  taskProtocol: is('model-task-v5'),
  inputProtocol: is(INPUT),
  admissionProtocol: is('model-turn-admission-v5'),
  projectionProtocol: is(PROTOCOL),
  limits: limitsFields,
  capacity: checkCapacity,
  output: record<ModelContextCapability['output']>({ effectiveOutputTokens: positive, includesReasoning: flag }),
})

export function cleanContextCapability(
  value: unknown,
  expected: { readonly appId?: string; readonly modelId?: string } = {},
): ModelContextCapability {
  const capability = capabilityFields(freeze(value))
  // The output figure lies outside capacity, so checkCapacity does not see it; here it is held to
  // the same window.
  assert(capability.output.effectiveOutputTokens <= capability.capacity.contextTokens)
  // An expectation that is left out is not tested, so a call without expected accepts whichever
  // app and model the capability names.
  assert(expected.appId === undefined || expected.appId === capability.appId)
  assert(expected.modelId === undefined || expected.modelId === capability.modelId)
  return capability
}

/**
 * The range from start up to but not including end counts UTF-16 units, as string slicing does.
 * partIndex may be absent for this checker; cleanProjection decides when it has to be there.
 */
const excerptFields = record<ContextExcerpt>(
  {
    messageIndex: count,
    field: is('user_text', 'content', 'reasoning', 'resultText'),
    partIndex: count,
    start: count,
    end: positive,
  },
  ['partIndex'],
)

/**
 * An excerpt segment needs at least one excerpt, so a range from which nothing is quoted has to be
 * a keep segment.
 */
const segmentFields = oneOfForms('kind', {
  keep: record<Extract<ContextSegment, { kind: 'keep' }>>({ kind: is('keep'), from: count, to: positive }),
  excerpt: record<Extract<ContextSegment, { kind: 'excerpt' }>>({
    kind: is('excerpt'),
    from: count,
    to: positive,
    sourceDigest: hex,
    excerpts: each(excerptFields, { min: 1 }),
  }),
})

/**
 * The planner uses the turn index as the revision, hence the bound of MAX_TASK_TURNS. parentDigest
 * is null when no earlier body was given.
 */
const projectionFields = record<ContextProjection>({
  protocol: is(PROTOCOL),
  algorithm: is(POLICY),
  id,
  revision: integer(1, MAX_TASK_TURNS),
  parentDigest: orNull(hex),
  sourceDigest: hex,
  sourceMessageCount: positive,
  expectedFundingRevision: positive,
  protectedMessageIndexes: each(count, { distinct: true }),
  segments: each(segmentFields, { min: 1 }),
})

/** Each field for itself. What binds a plan to its source is checked where it is applied. */
export function cleanProjection(value: unknown, limits: ContextLimits = LIMITS): ContextProjection {
  const projection = projectionFields(freeze(value))
  const { sourceMessageCount, protectedMessageIndexes, segments } = projection
  // The limits passed in may be tighter than LIMITS, and they are applied here because the field
  // checkers do not know them.
  assert(sourceMessageCount <= limits.sourceMessages && segments.length <= limits.segments)
  assert(protectedMessageIndexes.length <= limits.sourceMessages)
  assert(protectedMessageIndexes.every((index) => index < sourceMessageCount))
  for (const segment of segments) {
    const { from, to } = segment
    // Ranges leave out their end: of six messages, 0 to 6 is the whole conversation, while 6 to 6
    // is empty and refused. Whether the segments adjoin is not tested in this loop.
    assert(from < to && to <= sourceMessageCount)
    if (segment.kind === 'keep') continue
    assert(segment.excerpts.length <= limits.excerptsPerSegment)
    for (const { messageIndex, field, partIndex, start, end } of segment.excerpts) {
      // An excerpt may quote only messages of its own segment.
      assert(messageIndex >= from && messageIndex < to)
      assert(start < end && end - start <= limits.excerptChars)
      // Required for user_text and refused for the other fields: a user message is a list of
      // parts, so the part must be named, while the others are single strings.
      assert((partIndex !== undefined) === (field === 'user_text'))
    }
  }
  return projection
}

/** Without a label, unlike the digests of stored records. */
export const hash = (value: unknown): string => sha256(canonical(value))

/** Names one turn's plan, so that the next turn's plan can follow it. */
export function projectionDigest(input: TurnInput): string {
  // The messages are not hashed here; the sourceDigest in the projection stands for them. As the
  // projection also holds parentDigest, a digest depends on the plans before it too.
  const { appId, taskId, modelId, clientTurnId, turnIndex, previousTurnId, contextProjection } = input
  const identity = { appId, taskId, modelId, clientTurnId, turnIndex, previousTurnId }
  return hash({ protocol: PROTOCOL, ...identity, projection: contextProjection })
}
