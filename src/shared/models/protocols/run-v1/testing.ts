/*
 * Builds one consistent set of protocol values by running the real cleaners over hand-written
 * data. Each stage feeds the next: capability and body give PREPARED, its request digest goes into
 * the quote and the acknowledgement, and PREPARED, QUOTE and the handle form the TASK against
 * which SUCCEEDED is cleaned. Because this happens while the module loads, a value that breaks a
 * rule throws on import.
 */
import { DELIVERY, RUN_IDENTITY } from '../../run-terms.ts'
import { digest, PROTOCOL } from './core.ts'
import { cleanQuote, taskHandle } from './replies.ts'
import { prepareRequest } from './request.ts'
import { cleanStatus, type KnownMediaTask } from './status.ts'

// One speech run from its capability to its success. Times count in seconds from the epoch.

export const at = (seconds: number): string => new Date(seconds * 1000).toISOString()

const outputCount = { min: 1, max: 2 }
export const AUDIO_PROFILE = {
  id: 'audio.text-v1',
  specId: 'speech',
  outputCount,
  operation: 'speech',
  voiceIds: ['warm'],
  formats: ['mp3'],
  speed: { min: 1, max: 1 },
}
const VIDEO_PROFILE = {
  id: 'video.text-v1',
  specId: 'hd',
  outputCount,
  aspectRatios: ['16:9'],
  durationsSeconds: [5, 120],
  durationToleranceMs: 1,
  audioModes: [true],
}

/**
 * The prompt below has two characters of three UTF-8 bytes each, so it fills maxPromptUtf8Bytes
 * exactly; a longer prompt needs a higher limit.
 */
export const POLL_LIMITS = {
  maxPromptUtf8Bytes: 6,
  maxCreateRequests: 1,
  maxPollRequests: 9,
  queueSeconds: 1,
  pollDeadlineSeconds: 1,
}
export const RETENTION = { quoteSeconds: 10, resultSeconds: 100, statusSeconds: 1000 }
export const BUDGET = { currency: 'points', maxUserChargePoints: '5', maxCreateRequests: 1 }
export const FUNDING = { protocol: 'model-task-v2', taskId: 'turn' }
/**
 * One create was claimed and answered, and none of the nine allowed polls was used.
 */
export const ANSWERED = {
  createLimit: 1,
  createClaims: 1,
  createResponses: 1,
  createUncertain: 0,
  pollLimit: 9,
  pollClaims: 0,
}

export const AUDIO_CAPABILITY = {
  protocol: PROTOCOL,
  revision: 'r1',
  mediaKind: 'audio',
  quoteRequired: true,
  identity: RUN_IDENTITY,
  fundingContext: 'model-task-v2',
  quoteKinds: ['exact', 'upper_bound'],
  inputProfiles: [AUDIO_PROFILE],
  delivery: DELIVERY,
  limits: { ...POLL_LIMITS, maxAssets: 2, maxAssetBytes: 100 },
  retention: RETENTION,
}
/**
 * A spread copies one level only, so limits, delivery and retention are the same objects as in the
 * audio capability.
 */
export const VIDEO_CAPABILITY = { ...AUDIO_CAPABILITY, mediaKind: 'video', inputProfiles: [VIDEO_PROFILE] }

/**
 * Spread into both arguments of prepareRequest, so that the two cannot name different models.
 */
const naming = { appId: 'app', modelId: 'model', specId: 'speech' }

export const PREPARED = prepareRequest(
  {
    protocol: PROTOCOL,
    ...naming,
    clientRunId: 'run:1',
    capabilityRevision: 'r1',
    mediaKind: 'audio',
    fundingContext: FUNDING,
    input: { profile: 'audio.text-v1', prompt: '你好', operation: 'speech', voice: 'warm', format: 'mp3', speed: 1 },
    budget: BUDGET,
  },
  { ...naming, capability: AUDIO_CAPABILITY },
)

const { requestDigest } = PREPARED
const envelope = { ok: true, protocol: PROTOCOL, clientRunId: 'run:1', requestDigest } as const
const price = {
  currency: 'points',
  quoteKind: 'upper_bound',
  chargeMode: 'wallet',
  publicChargeLimitPoints: '5',
  userChargeLimitPoints: '5',
}
const quote = {
  ...price,
  id: 'quote',
  expiresAt: at(10),
  pricingRevision: 'p1',
  billingMode: 'character',
  exactPublicSalePoints: null,
  exactUserChargePoints: null,
  maxCreateRequests: 1,
  maxPollRequests: 9,
}

/**
 * The digest covers the quote without its own quoteDigest, together with the request digest. The
 * final 0 is the time of the check, before the expiry at second 10.
 */
export const QUOTE = cleanQuote(
  { ...envelope, quote: { ...quote, quoteDigest: digest('quote', { requestDigest, quote }) } },
  PREPARED,
  0,
)
export const ACK = { ...envelope, taskId: 'task', mediaKind: 'audio', state: 'succeeded', createdAt: at(5) } as const
export const TASK: KnownMediaTask = [PREPARED, QUOTE, taskHandle(ACK)]

/**
 * Its 96 bytes stay under the maxAssetBytes of 100 in the capability.
 */
export const SOUND = {
  id: 'a',
  kind: 'audio',
  mimeType: 'audio/mpeg',
  sizeBytes: 96,
  sha256: 'a'.repeat(64),
  durationMs: 24,
  sampleRateHz: 48_000,
  channels: 1,
}

/**
 * The figures add up: 3 points charged, 2 released and 0 held make the 5 reserved. Completion at
 * second 20 gives 20 + 100 = 120 for the result and 20 + 1000 = 1020 for the status.
 */
export const SUCCEEDED = cleanStatus(
  {
    ...ACK,
    revision: 3,
    observedAt: at(30),
    stopRequested: false,
    completedAt: at(20),
    requests: ANSWERED,
    billing: {
      ...price,
      maxUserChargePoints: '5',
      reservedPoints: '5',
      chargedPoints: '3',
      releasedPoints: '2',
      heldPoints: '0',
      state: 'captured',
    },
    resultReady: true,
    resultDigest: digest('result', { taskId: 'task', mediaKind: 'audio', assets: [SOUND] }),
    resultExpiresAt: at(120),
    statusExpiresAt: at(1020),
  },
  ...TASK,
)

export const REFUSAL = {
  ok: false,
  protocol: PROTOCOL,
  clientRunId: 'run:1',
  code: 'GENERATION_QUOTE_STALE',
  requestState: 'not_created',
  taskId: null,
  retryable: false,
  retryAfterMs: null,
}
