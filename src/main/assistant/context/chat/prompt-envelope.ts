/*
 * Measures what a task's prompt costs before any source text is added. It builds the prompt with
 * empty context, history and canvas summary, then sorts the sizes in the resulting projection into
 * system, tool and media reserves. The media estimate goes into the build and is taken out of the
 * project share again, so that it is reserved once. A build that throws, is refused or has no
 * projection ends in the same coded error.
 */
import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, asText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { CLIENT_SAFETY_CAP, type EnvelopeReserves } from '../assembly/context-budget.ts'
import { resolveModelInputPolicy } from '../assembly/input-policy.ts'
import { estimateAssistantContextTokensV1 as tokensOf } from '../token-estimate.ts'
import { buildCloudPrompt } from './chat-prompt.ts'

const CODE = 'ASSISTANT_CONTEXT_PROMPT_PREFLIGHT_FAILED'
const PREFLIGHT = 'context-envelope-preflight'
const MEDIA_TOKENS = new Map<unknown, number>([
  ['video', 3072],
  ['image', 1536],
  ['audio', 1024],
])
const MAX_MEDIA_TOKENS = 8192
const MAX_ASSETS = 4
const OUTPUT_RESERVE = 25_600

/**
 * Only the first four assets count, and an unlisted type adds 0. Three videos and an image come to
 * 3 × 3072 + 1536 = 10752, which is capped at 8192.
 */
export const estimateAssistantReferenceMediaTokensV1 = (referenceAssets: unknown): number =>
  Math.min(
    MAX_MEDIA_TOKENS,
    asList(referenceAssets)
      .slice(0, MAX_ASSETS)
      .reduce<number>((sum, asset) => sum + (MEDIA_TOKENS.get(asRecord(asset).type) ?? 0), 0),
  )

export type EnvelopeInput = UnknownRecord & {
  readonly scope: RunScope
  readonly contextModel: AssistantModelContextCapability
  readonly userMessage: string
}

/** Builds the prompt of a task once without any source: what it takes cannot be shared out among them. */
export function measureAssistantPromptEnvelopeV1({
  scope,
  ...input
}: EnvelopeInput): Required<Omit<EnvelopeReserves, 'reservedSourceTokens'>> {
  const { contextModel, referenceAssets, userMessage } = input
  const media = estimateAssistantReferenceMediaTokensV1(referenceAssets)
  // A model whose policy cannot be resolved does not stop the measurement; the budget below then
  // uses the client cap.
  const contextInputPolicy = orNull(() => resolveModelInputPolicy(contextModel, () => {})) ?? undefined
  const contextBudget = contextInputPolicy
    ? {
        totalTokens: contextInputPolicy.maxInputTokens,
        reserveOutputTokens: contextInputPolicy.contextTokens - contextInputPolicy.maxInputTokens,
      }
    : { totalTokens: CLIENT_SAFETY_CAP, reserveOutputTokens: OUTPUT_RESERVE }
  // The fixed keys follow the spread input, so a context text, message list or media count from
  // the caller cannot enter the measurement.
  const request = withoutAbsent({
    ...input,
    modelPurpose: 'task',
    streamScope: scope,
    modelCallRef: PREFLIGHT,
    contextCheckpointId: PREFLIGHT,
    contextInputPolicy,
    contextBudget,
    contextCompaction: { mode: 'none', status: 'not-needed', omissionCount: 0 },
    contextText: '',
    recentMessages: [],
    safeCanvasSummary: {},
    mediaContextTokens: media,
  })
  const fail = (message: string, cause?: unknown): never => {
    throw codedError(CODE, message, { cause })
  }
  const prepared = (() => {
    try {
      return buildCloudPrompt(request)
    } catch (error) {
      return fail('prompt envelope could not be measured', error)
    }
  })()
  if (!prepared.ok || !prepared.projection) {
    return fail(asText('error' in prepared ? prepared.error : '') || 'prompt envelope is invalid')
  }
  const { conversation, project, system, tools } = prepared.projection.categories
  // What project and conversation hold beyond the media and the user's message is framing, and it
  // is charged to system. With project 1700, media 1536, conversation 90 and a message of 60,
  // framing is 164 + 30 = 194, so system grows by 194 + 64 = 258.
  const framing = Math.max(0, project - media) + Math.max(0, conversation - tokensOf(userMessage, 16))
  return { reservedSystemTokens: system + framing + 64, reservedToolTokens: tools, reservedMediaTokens: media }
}
