/*
 * Describes, for the two older run protocols, what a marked model offers: media runs by
 * takesMediaRuns, image runs by takesImageRuns. Both share the terms and limits below, and a model
 * without the mark gets undefined, so the catalogue leaves the field out.
 */
import { createImageCore, type ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { ImageRunCapability } from '#shared/models/protocols/image-run/request.ts'
import { DELIVERY, RUN_IDENTITY } from '#shared/models/run-terms.ts'
import type { MediaRunCapability } from '#shared/models/protocols/run-v1/capability.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v1/core.ts'
import type { Model } from './model.ts'

/**
 * A quote is kept for 5 minutes, a result for one day and a status for seven.
 */
const TERMS = {
  revision: 'r1',
  quoteRequired: true,
  delivery: DELIVERY,
  retention: { quoteSeconds: 300, resultSeconds: 86_400, statusSeconds: 604_800 },
} as const

/**
 * The poll limits belong together: 120 requests over 900 seconds allow one every 7.5 seconds on
 * average. The deadline lies beyond the 600 seconds of queueing.
 */
const LIMITS = {
  maxPromptUtf8Bytes: 8192,
  maxCreateRequests: 1,
  maxPollRequests: 120,
  queueSeconds: 600,
  pollDeadlineSeconds: 900,
} as const

/** Only silent video models are offered through this protocol here. */
export function mediaRunCapability({ takesMediaRuns, specs = [] }: Model): MediaRunCapability | undefined {
  // Each spec becomes one input profile, tied to it by specId. Missing ratios or durations are
  // published as empty lists.
  if (!takesMediaRuns) return undefined
  return {
    protocol: PROTOCOL,
    ...TERMS,
    mediaKind: 'video',
    identity: RUN_IDENTITY,
    fundingContext: 'model-task-v2',
    quoteKinds: ['exact'],
    inputProfiles: specs.map((spec) => ({
      id: 'video.text-v1',
      specId: spec.id,
      outputCount: { min: 1, max: 1 },
      aspectRatios: spec.supportedAspectRatios ?? [],
      durationsSeconds: spec.durationOptions ?? [],
      durationToleranceMs: 50,
      audioModes: [false],
    })),
    limits: { ...LIMITS, maxAssets: 1, maxAssetBytes: 64 * 1024 * 1024 },
  }
}

export function imageRunCapability(
  { takesImageRuns }: Model,
  protocol: ImageRunProtocol,
): ImageRunCapability | undefined {
  if (!takesImageRuns) return undefined
  // The protocol decides on funding. Spreading false adds nothing, so an unfunded protocol has no
  // fundingContext key at all.
  const { identity, isFunded } = createImageCore(protocol)
  return {
    protocol,
    ...TERMS,
    identity,
    ...(isFunded && { fundingContext: 'model-task-v2' }),
    limits: { ...LIMITS, imageCount: 1 },
  }
}
