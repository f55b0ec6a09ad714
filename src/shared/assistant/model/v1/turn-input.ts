/*
 * Checks the first protocol's records on the way into a turn: the model's capability, the creation
 * of a task, the turn input, and the admission that answers it. The order matters at the end: an
 * input and an admission are each cleaned alone, and assertAdmissionConsumable then ties them
 * together by digest, expiry and media. The later checks take typed values and do not repeat the
 * field checks, so they rely on the cleaners having run.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { v1Digests } from '../digests.ts'
import { type Check, createShape, type Shape } from '../shape.ts'
import {
  type AdmittedMedia,
  type AssistantMessage,
  type CeilingBudget,
  type ContextMessage,
  type CreateTask,
  MEDIA_INPUT_PROTOCOL,
  type MediaMode,
  type MediaReference,
  type ModelToolCall,
  type ModelTurnCapability,
  type ToolDeclaration,
  type ToolMessage,
  type TurnAdmissionGrant,
  type TurnAdmissionV1,
  type TurnInput,
  type TurnLimits,
  type TurnMessage,
  type TurnQuote,
  type TurnRetention,
  type UserMessage,
  type UserPart,
} from '../wire-records.ts'

/**
 * Bounds the budget of a new task here and the grant in the task budget checks, so both accept 1
 * to 32 turns.
 */
export const MAX_TASK_TURNS = 32

/**
 * The one source for which mode fits which kind; the flat list of modes below is derived from it,
 * so a new mode is added here only.
 */
export const MODES_OF_KIND: Readonly<Record<MediaKind, readonly MediaMode[]>> = Object.freeze({
  image: ['native-image'],
  audio: ['native-audio'],
  video: ['native-video', 'video-frames'],
})
export const MEDIA_MODES = Object.values(MODES_OF_KIND).flat()

/**
 * Kept whole as well as taken apart, because admittedMediaOf needs the complete set of checks.
 */
const shape = createShape('MODEL_TURN_INPUT_UNCONFIRMED')
const { assert, count, each, flag, hex, id, id80, integer, is, object, oneOfForms, orNull } = shape
const { points, positive, record, text, utc } = shape

// Capability

const limits = record<TurnLimits>({
  requestJsonBytes: positive,
  messageCount: positive,
  toolsPerTurn: positive,
  toolCallsPerTurn: positive,
  toolArgumentsBytes: positive,
  toolResultTextBytes: positive,
  resultJsonBytes: positive,
  eventBytes: positive,
  eventsBytesPerTurn: positive,
  turnsPerTask: positive,
})
const retention = record<TurnRetention>({
  admissionSeconds: positive,
  taskLifetimeSeconds: positive,
  turnLifetimeSeconds: positive,
  eventSeconds: positive,
  resultSeconds: positive,
  statusSeconds: positive,
})
/**
 * Closed to newer protocols: extra fields such as `admission` are refused. Answers must stream,
 * while tool requests may be off.
 */
const capability = record<ModelTurnCapability>({
  protocol: is('model-turn-v1'),
  inputProtocol: is('model-turn-input-v1'),
  revision: id,
  reasoning: is('native', 'summary', 'none'),
  answerStreaming: is(true),
  toolRequests: flag,
  limits,
  retention,
})

export const cleanModelTurnCapability = (value: unknown): ModelTurnCapability => capability(freeze(value))

// Task creation and turn input

const createTask = record<CreateTask>({
  protocol: is('model-task-v1'),
  appId: id,
  clientTaskId: id,
  modelId: id,
  budget: record<CeilingBudget>({
    currency: is('points'),
    maxChargePoints: points,
    maxTurns: integer(1, MAX_TASK_TURNS),
  }),
})

export const cleanCreateTask = (value: unknown): CreateTask => createTask(freeze(value))

/**
 * A media part carries just the asset's id; its digest and mode stand in `referenceAssets`.
 */
const userPart = oneOfForms('type', {
  text: record<Extract<UserPart, { type: 'text' }>>({ type: is('text'), text }),
  media: record<Extract<UserPart, { type: 'media' }>>({ type: is('media'), assetId: id80 }),
})

/**
 * The role picks the table. Call ids must differ within one assistant message, and a user message
 * needs at least one part, while a tool message may have an empty list of assets.
 */
const message = oneOfForms('role', {
  context: record<ContextMessage>({ role: is('context'), content: text }),
  user: record<UserMessage>({ role: is('user'), content: each(userPart, { min: 1 }) }),
  assistant: record<AssistantMessage>({
    role: is('assistant'),
    content: text,
    reasoning: orNull(record({ mode: is('native', 'summary'), text })),
    toolCalls: each(record<ModelToolCall>({ id, name: id, argumentsText: text }), { distinct: 'id' }),
  }),
  tool: record<ToolMessage>({
    role: is('tool'),
    sourceTurnId: orNull(id),
    toolCallId: id,
    outcome: is('succeeded', 'rejected_no_effect', 'unknown'),
    resultText: text,
    mediaAssetIds: each(id80),
    receipt: orNull(record({ id, sha256: hex })),
  }),
})

const mediaReferenceFields = record<MediaReference>({
  id: id80,
  type: is(...Object.keys(MODES_OF_KIND)),
  sha256: hex,
  mode: is(...MEDIA_MODES),
})

function mediaReference(value: unknown): MediaReference {
  const reference = mediaReferenceFields(value)
  // The table lets each known mode through, so the pair is checked here: "video" with
  // "video-frames" passes, "image" with "native-video" does not.
  assert(MODES_OF_KIND[reference.type].includes(reference.mode))
  return reference
}

/**
 * Freezes for callers with a lone reference; within a turn input the whole value is frozen
 * already.
 */
export const cleanMediaReference = (value: unknown): MediaReference => mediaReference(freeze(value))

/**
 * An asset may be listed once only, and tools must differ by name, since a call refers to its tool
 * by name.
 */
const turnInput = record<TurnInput>(
  {
    protocol: is('model-turn-input-v1'),
    appId: id,
    taskId: id,
    modelId: id,
    clientTurnId: id,
    turnIndex: positive,
    previousTurnId: orNull(id),
    input: record<TurnInput['input']>({
      messages: each(message, { min: 1 }),
      tools: each(record<ToolDeclaration>({ name: id, description: text, inputSchema: object }), { distinct: 'name' }),
    }),
    referenceAssets: each(mediaReference, { distinct: 'id' }),
    inputMediaProtocol: is(MEDIA_INPUT_PROTOCOL),
  },
  ['inputMediaProtocol'],
)

/**
 * A tool message counts only if its list of assets is not empty.
 */
const namesMedia = (item: TurnMessage): boolean =>
  (item.role === 'user' && item.content.some((part) => part.type === 'media')) ||
  (item.role === 'tool' && item.mediaAssetIds.length > 0)

export function cleanTurnInput(value: unknown): TurnInput {
  const input = turnInput(freeze(value))
  // Turn 1 has no predecessor and each later turn must name one: index 2 with null is refused, and
  // so is index 1 with an id.
  assert((input.turnIndex === 1) === (input.previousTurnId === null))
  const hasMedia = input.referenceAssets.length > 0 || input.input.messages.some(namesMedia)
  // Media need the protocol named, but the reverse is not required: an input may name it and carry
  // no media.
  assert(!hasMedia || input.inputMediaProtocol === MEDIA_INPUT_PROTOCOL)
  return input
}

// Admission

/** How the service shows the model one asset. */
export function admittedMediaOf({ assert: assertOf, count: whole, each: eachOf, ...checks }: Shape): Check {
  // Built from the shape passed in, so a refusal carries that caller's code. The parameters are
  // renamed to keep them apart from this module's own checks.
  const fields = checks.record<AdmittedMedia>(
    {
      id: checks.id80,
      sha256: checks.hex,
      mode: checks.is(...MEDIA_MODES),
      representationId: checks.id,
      representationSha256: checks.hex,
      frameTimesMs: eachOf(whole),
    },
    ['frameTimesMs'],
  )
  return (value) => {
    const media = fields(value)
    assertOf(media.frameTimesMs === undefined || media.mode === 'video-frames')
  }
}

/**
 * `fits` may be false here, since a refusal to fit is still a well-formed answer;
 * assertAdmissionConsumable is what turns it down. A measurement of incomplete context does not
 * pass at all.
 */
const admission = record<TurnAdmissionV1>({
  ok: is(true),
  protocol: is('model-turn-input-v1'),
  fits: flag,
  contextTokens: count,
  maxInputTokens: positive,
  admissionTokens: count,
  turnAdmission: record<Required<TurnAdmissionGrant>>({
    id,
    requestDigest: hex,
    capabilityRevision: id,
    expiresAt: utc,
    measurement: record<NonNullable<TurnAdmissionGrant['measurement']>>({
      kind: is('exact', 'upper_bound'),
      textTokens: count,
      mediaTokens: count,
      totalInputTokens: count,
      contextComplete: is(true),
    }),
    media: each(admittedMediaOf(shape)),
    quote: record<Pick<TurnQuote, 'currency' | 'maxTurnChargePoints'> & { taskMaxChargePoints: string }>({
      currency: is('points'),
      maxTurnChargePoints: points,
      taskMaxChargePoints: points,
    }),
  }),
})

export function cleanTurnAdmissionResponse(value: unknown): TurnAdmissionV1 {
  const answer = admission(freeze(value))
  const { textTokens, mediaTokens, totalInputTokens } = answer.turnAdmission.measurement!
  // The total is counted twice and must agree: 700 text and 300 media tokens need both
  // `totalInputTokens` and `admissionTokens` to be 1,000.
  assert(textTokens + mediaTokens === totalInputTokens && answer.admissionTokens === totalInputTokens)
  return answer
}

/** The same assets in the same order: an admission covers exactly what this body refers to. */
export function assertMediaMatches(media: readonly AdmittedMedia[], references: readonly MediaReference[]): true {
  // Must come before the loop, which walks the references only: a surplus admitted asset would go
  // unnoticed, and a missing one would break the lookup by index.
  assert(media.length === references.length)
  for (const [index, reference] of references.entries()) {
    const { id: assetId, sha256, mode } = media[index]!
    assert(assetId === reference.id && sha256 === reference.sha256 && mode === reference.mode)
  }
  // The result is true or a throw, so callers need not test it.
  return true
}

export const assertAdmissionMediaMatchesInput = (answer: TurnAdmissionV1, input: TurnInput): true =>
  assertMediaMatches(answer.turnAdmission.media, input.referenceAssets)

export function assertAdmissionConsumable(answer: TurnAdmissionV1, input: TurnInput, now: number): true {
  const { requestDigest, expiresAt } = answer.turnAdmission
  // Refuses a clock value that is negative, fractional or not a number.
  count(now)
  // The digest is computed afresh from this input, so an admission granted for another body does
  // not match. At the exact moment of expiry it can no longer be used.
  assert(answer.fits && requestDigest === v1Digests.requestDigest(input) && now < Date.parse(expiresAt))
  return assertAdmissionMediaMatchesInput(answer, input)
}
