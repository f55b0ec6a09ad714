/*
 * Turns the terms of a task, its input tokens and its way of observing funding, into the
 * capability records that describe what a turn may use. The token figures all start from
 * `inputTokens` and the same three fixed reserves, so budget, capacity and context size agree. The
 * task protocol decides the shape of a turn's capability: the first version gets the common part,
 * later ones add admission, and the fifth merges a context capability into that of the fourth.
 * Media limits do not depend on the terms.
 */
import { mergeContextCapability } from '#shared/assistant/model/wallet/task-v5-input.ts'
import type {
  FundingObservationMode,
  ModelContextCapability,
  ModelTurnCapability,
  ProcessMediaCapability,
  TaskProtocol,
} from '#shared/assistant/model/wire-records.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { LIMITS } from '#shared/assistant/model/context/contract.ts'
import type { CloudInputTokenBudget, CloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import { exactRecord, oneOf, optional, safeInteger } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { invalidRequest as fail } from '../http/route.ts'
import { APP_ID } from '../accounts/sessions.ts'

// What the assistant model of this service offers for turns. A task keeps the terms that it was created with.

const MIB = 1024 * 1024
/**
 * In seconds, like `DAY`.
 */
const TEN_MINUTES = 600
/** A confirmation may wait long, and a task pays for generations only while it lives. */
const DAY = 86_400
const MAX_MEDIA_BYTES = 256 * MIB

/**
 * The three reserves come on top of the input tokens, 100,000 together. `contextTokensOf` adds
 * them up and `tokenBudgetOf` lists them one by one, so a new reserve has to go into both.
 */
const OUTPUT_RESERVE = 64_000
const TOOL_RESERVE = 32_000
const RUNTIME_RESERVE = 4_000

export interface ModelTerms {
  /** How much of its context the model keeps for the conversation. */
  readonly inputTokens: number
  readonly fundingObservation: FundingObservationMode
}

/**
 * The input tokens equal the maximum that `readModelTerms` accepts; with the reserves they make a
 * context of 1,000,000 tokens.
 */
export const USUAL_TERMS: ModelTerms = Object.freeze({
  inputTokens: 900_000,
  fundingObservation: 'terminal-snapshot-v1',
})

/**
 * Either field may be absent, so the result is only partial and needs complete terms beneath it
 * before the functions below can use it.
 */
export function readModelTerms(value: unknown): Partial<ModelTerms> {
  const { inputTokens, fundingObservation } = exactRecord(value, [], fail, ['inputTokens', 'fundingObservation'])
  return withoutAbsent({
    inputTokens: optional(inputTokens, (count) => safeInteger(count, { min: 2_048, max: 900_000 }, fail)),
    fundingObservation: optional(fundingObservation, (mode) =>
      oneOf(mode, ['terminal-snapshot-v1', 'status-get-v1'], fail),
    ),
  })
}

/**
 * The smallest accepted input, 2,048 tokens, still gives a context of 102,048.
 */
export const contextTokensOf = ({ inputTokens }: ModelTerms): number =>
  inputTokens + OUTPUT_RESERVE + TOOL_RESERVE + RUNTIME_RESERVE

export const tokenBudgetOf = ({ inputTokens }: ModelTerms): CloudInputTokenBudget => ({
  protocol: 'runtime-input-tokens-v1',
  maxInputTokens: inputTokens,
  outputReasoningReserveTokens: OUTPUT_RESERVE,
  toolContinuationReserveTokens: TOOL_RESERVE,
  runtimeReserveTokens: RUNTIME_RESERVE,
})

/** Of the runs that the service drives itself. */
export const PROCESS_STREAM: CloudProcessStreamCapability = Object.freeze({
  protocol: 'provider-stream-v1',
  reasoning: 'summary',
  answerStreaming: true,
  toolEvents: true,
})

/**
 * Tool and runtime reserves show only inside the total: of 1,000,000 tokens, 900,000 are input and
 * 64,000 output, and the other 36,000 are those two reserves.
 */
export const capacityOf = (terms: ModelTerms) => ({
  contextTokens: contextTokensOf(terms),
  inputTargetTokens: terms.inputTokens,
  outputReserveTokens: OUTPUT_RESERVE,
})

const LIMITS_OF_A_TURN = {
  requestJsonBytes: 16 * MIB,
  messageCount: 2_048,
  toolsPerTurn: 32,
  toolCallsPerTurn: 32,
  toolArgumentsBytes: 64 * 1024,
  toolResultTextBytes: MIB,
  resultJsonBytes: 8 * MIB,
  eventBytes: MIB,
  eventsBytesPerTurn: 16 * MIB,
  turnsPerTask: 32,
}

/**
 * `MEDIA_CAPABILITY` takes its lifetimes from here too, so a change reaches media as well as
 * turns.
 */
const RETENTION = {
  admissionSeconds: TEN_MINUTES,
  taskLifetimeSeconds: DAY,
  turnLifetimeSeconds: TEN_MINUTES,
  eventSeconds: DAY,
  resultSeconds: DAY,
  statusSeconds: DAY,
}

/**
 * The first and fifth protocols have no entry: `turnCapabilityOf` returns for the first before it
 * looks here, and asks for the fifth under the name of the fourth.
 */
const ADMISSION_PROTOCOLS = {
  'model-task-v2': 'model-turn-admission-v2',
  'model-task-v3': 'model-turn-admission-v3',
  'model-task-v4': 'model-turn-admission-v4',
} as const

/**
 * Only the model id and the capacity vary between calls. `effectiveOutputTokens` and the
 * capacity's output reserve come from one constant and so stay equal.
 */
export function contextCapabilityOf(modelId: string, terms: ModelTerms): ModelContextCapability {
  return {
    ok: true,
    appId: APP_ID,
    modelId,
    protocol: 'model-context-capability-v1',
    contextPolicy: 'source-excerpts-v1',
    algorithm: 'source-excerpts-v1',
    taskProtocol: 'model-task-v5',
    inputProtocol: 'model-turn-input-v2-projection-v1',
    admissionProtocol: 'model-turn-admission-v5',
    projectionProtocol: 'model-context-projection-v1',
    limits: LIMITS,
    capacity: capacityOf(terms),
    output: { effectiveOutputTokens: OUTPUT_RESERVE, includesReasoning: true },
  }
}

/**
 * Calls itself at most once, since the fifth protocol asks for the fourth, which takes the
 * ordinary path below.
 */
export function turnCapabilityOf(protocol: TaskProtocol, modelId: string, terms: ModelTerms): ModelTurnCapability {
  if (protocol === 'model-task-v5') {
    const context = contextCapabilityOf(modelId, terms)
    return mergeContextCapability(turnCapabilityOf('model-task-v4', modelId, terms), context)
  }
  const isV1 = protocol === 'model-task-v1'
  // The revision carries the input tokens, as in `turns-1-900000`, so terms with another input
  // size give another revision.
  const common = {
    protocol: isV1 ? 'model-turn-v1' : 'model-turn-v2',
    inputProtocol: isV1 ? 'model-turn-input-v1' : 'model-turn-input-v2',
    revision: `turns-1-${terms.inputTokens}`,
    reasoning: 'summary',
    answerStreaming: true,
    toolRequests: true,
    limits: LIMITS_OF_A_TURN,
    retention: RETENTION,
  } as const
  // Returning here also narrows the type, so that `protocol` is a valid key of
  // `ADMISSION_PROTOCOLS` below.
  if (protocol === 'model-task-v1') return common
  // Under the second protocol the last spread is of `false` and adds nothing, so `taskProtocol` is
  // named only from the third on.
  return {
    ...common,
    admission: {
      protocol: ADMISSION_PROTOCOLS[protocol],
      capacityKinds: ['exact'],
      funding: 'contract-ceiling-v1',
      billingBasis: 'logical-turn-v1',
      fundingObservation: terms.fundingObservation,
      maxAttemptsPerTurn: 2,
      maxUnknownRecoveriesPerTask: 1,
    },
    ...(protocol !== 'model-task-v2' && { taskProtocol: protocol }),
  }
}

/** What an upload is recognised as, and so what the model may be shown. */
const MIME_TYPES: Readonly<Record<MediaKind, readonly string[]>> = {
  image: ['image/png', 'image/jpeg', 'image/webp'],
  video: ['video/mp4', 'video/quicktime', 'video/webm'],
  audio: ['audio/mpeg', 'audio/wav', 'audio/mp4', 'audio/webm'],
}

/**
 * A run may pin 4 × 256 MiB, which is 1 GiB: four sources of full size use that up, long before
 * the 32 assets are reached.
 */
export const MEDIA_CAPABILITY: ProcessMediaCapability = {
  protocol: 'runtime-media-input-v1',
  modes: (['image', 'video', 'audio'] as const).map((type) => ({
    type,
    mode: `native-${type}`,
    mimeTypes: MIME_TYPES[type],
    maxSourceBytes: MAX_MEDIA_BYTES,
    maxCount: 8,
  })),
  limits: {
    maxUniqueAssetsPerRun: 32,
    maxPinnedBytesPerRun: 4 * MAX_MEDIA_BYTES,
    maxSourceBytesPerInput: MAX_MEDIA_BYTES,
    maxReferencesPerInput: 16,
  },
  lifetimes: {
    admissionSeconds: RETENTION.admissionSeconds,
    maxRunSeconds: RETENTION.taskLifetimeSeconds,
    terminalReplaySeconds: RETENTION.resultSeconds,
  },
  toolResultMedia: true,
  readEvidence: 'explicit-asset-ack',
}
