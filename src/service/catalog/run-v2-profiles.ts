/*
 * Turns a model's lines and specs into run v2 input profiles and into the capability that
 * announces them. Small builders make reference rules and result rules from shared limit tables;
 * `profileOf` merges them with the terms of one spec, derives the totals and stamps a revision on
 * the outcome. `runV2Model` does this for each line, spec and set of terms, then adds the profiles
 * and a `generationRun` function to the model. That function offers the capability as a whole or
 * not at all, depending on the protocols the client names.
 */
import { hasInputConstraints } from '#shared/models/inputs/input-constraints.ts'
import {
  type EnumDescriptor,
  type ImageResolution,
  MAX_PROMPT_UTF8_BYTES,
  type ParameterValue,
  type ReferenceRole,
  type ReferenceRule,
} from '#shared/models/inputs/input-profile.ts'
import { supportsProtocol } from '#shared/models/midjourney/image-controls.ts'
import { DELIVERY, RUN_IDENTITY } from '#shared/models/run-terms.ts'
import type { GenerationRunCapability, RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { canonical, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import { roles } from '#shared/models/protocols/run-v2/profile.ts'
import { FUNDING_PROTOCOLS } from '#shared/models/protocols/run-v2/request-body.ts'
import type { ResultLimitsByKind, ResultRole, ResultRule } from '#shared/models/protocols/run-v2/result-rules.ts'
import { sha256Hex } from '../ids.ts'
import { SAMPLE_RATE } from '../media/sound.ts'
import type { Line, Model, Spec } from './model.ts'

// The building blocks of input profiles, so that a model states only what is its own.

const MIB = 1024 * 1024
const DAY_SECONDS = 24 * 60 * 60
/**
 * The ceiling for one picture, clip or sound. `profileOf` multiplies it by the number of results,
 * so the single and the total limit move together.
 */
const MAX_ASSET_BYTES = 64 * MIB
const MAX_TRANSCRIPT_BYTES = 100_000

/**
 * Spread last into each profile, so nothing that a model states can override these values.
 */
const RUN_TERMS = {
  fundingContexts: FUNDING_PROTOCOLS,
  limits: { maxCreateRequests: 1, maxPollRequests: 120, queueSeconds: 600, pollDeadlineSeconds: 1200 },
  retention: { quoteSeconds: 120, resultSeconds: 7 * DAY_SECONDS, statusSeconds: 30 * DAY_SECONDS },
} as const

/**
 * Keyed by media kind, because `references` looks a role up in `roles` and uses the answer as the
 * key here. A null marks a limit that has no meaning for the kind, such as the duration of an
 * image or the pixels of a sound.
 */
const REFERENCE_LIMITS = {
  image: {
    mimeTypes: ['image/png', 'image/jpeg', 'image/webp'],
    maxBytes: 12 * MIB,
    maxDurationMs: null,
    maxPixels: 16_000_000,
  },
  video: { mimeTypes: ['video/mp4'], maxBytes: 50 * MIB, maxDurationMs: 30_000, maxPixels: 4096 * 2160 },
  audio: { mimeTypes: ['audio/mpeg', 'audio/wav'], maxBytes: 7 * MIB, maxDurationMs: 600_000, maxPixels: null },
}

/**
 * The side and pixel limits hold together: 4096 × 4096 is 16,777,216 and exceeds `maxPixels`, so
 * both sides cannot be at their maximum at once.
 */
const PICTURE_LIMITS = {
  maxAssetBytes: MAX_ASSET_BYTES,
  completeDecode: true,
  width: { min: 256, max: 4096 },
  height: { min: 256, max: 4096 },
  maxPixels: 16_000_000,
  aspectRatio: { mode: 'request', tolerancePermille: 10 },
} as const

/** An MP3 ends on a whole frame, up to 24 ms late. */
const DURATION_LIMITS = { durationMs: { min: 1000, max: 120_000 }, durationToleranceMs: 50 }

/** The first value is the default. */
export function choice(...values: readonly ParameterValue[]): EnumDescriptor {
  // Called without values, it yields an empty list and a null default.
  return { type: 'enum', values, default: values[0] ?? null }
}

export const references = (role: ReferenceRole, min: number, max: number): ReferenceRule => ({
  role,
  min,
  max,
  ...REFERENCE_LIMITS[roles[role]],
})

/**
 * Equal `min` and `max` demand exactly `count` pictures. `limits` is spread last, so a caller can
 * replace the PNG default or a shared picture limit.
 */
export function pictures(
  role: ResultRole,
  count: number,
  limits: Partial<ResultLimitsByKind['image']> = {},
): ResultRule {
  return {
    role,
    kind: 'image',
    min: count,
    max: count,
    limits: { mimeTypes: ['image/png'], ...PICTURE_LIMITS, ...limits },
  }
}

/**
 * A floor that tells the resolutions apart: 1024 × 1024 is 1,048,576 pixels, which passes 900,000
 * but fails the 2K floor of 3,800,000, while 2048 × 2048 passes both.
 */
export const candidates = (resolution: ImageResolution): ResultRule =>
  pictures('candidate', 4, { minPixels: resolution === '2K' ? 3_800_000 : 900_000 })

export const CLIP: ResultRule = {
  role: 'main',
  kind: 'video',
  min: 1,
  max: 1,
  limits: {
    mimeTypes: ['video/mp4'],
    ...PICTURE_LIMITS,
    ...DURATION_LIMITS,
    durationMode: 'requested',
    hasAudio: 'request',
  },
}

export function sound(durationMode: 'requested' | 'bounded'): ResultRule {
  // The formats are those of audio references, so a format added there is admitted in results too.
  const file = {
    mimeTypes: REFERENCE_LIMITS.audio.mimeTypes,
    maxAssetBytes: MAX_ASSET_BYTES,
    completeDecode: true,
  } as const
  return {
    role: 'main',
    kind: 'audio',
    min: 1,
    max: 1,
    limits: { ...file, ...DURATION_LIMITS, durationMode, sampleRatesHz: [SAMPLE_RATE], channels: [1] },
  }
}

export const TRANSCRIPT: ResultRule = {
  role: 'transcript',
  kind: 'text',
  min: 1,
  max: 1,
  limits: { maxUtf8Bytes: MAX_TRANSCRIPT_BYTES, allowEmpty: false },
}

export interface ProfileTerms
  extends
    Pick<RunInputProfile, 'operation' | 'parameterSchema'>,
    Partial<Pick<RunInputProfile, 'referenceRules' | 'exclusions' | 'imageControls' | 'imageActions'>> {
  /** Tells the profiles of one spec apart. */
  readonly name: string
  readonly result: ResultRule
  /**
   * Replaces single derived limits in `profileOf`; fields left out keep their computed value.
   */
  readonly inputLimits?: Partial<RunInputProfile['inputLimits']>
}

/** Changes with whatever it is made from, so that a client with an older catalogue is told so. */
const revisionOf = (content: unknown) => `rev-${sha256Hex(canonical(content)).slice(0, 16)}`

export function profileOf(modelId: string, line: Line | undefined, spec: Spec, terms: ProfileTerms): RunInputProfile {
  // What is not picked out by name here stays in `own` and enters the profile unchanged.
  const { name, result, referenceRules = [], exclusions = [], inputLimits, ...own } = terms
  // Adds up over the rules, giving 0 without any. Up to 4 images and 1 sound make 5 references and
  // 4 × 12 + 7 = 55 MiB; with no references the byte total is still raised to 1.
  const sumOf = (amountOf: (rule: ReferenceRule) => number) =>
    referenceRules.reduce((sum, rule) => sum + amountOf(rule), 0)
  // Text and files have separate budgets, and the one not used is 0: four pictures get 4 × 64 MiB
  // of assets and no text, a transcript gets 100,000 bytes of text and no assets.
  const isText = result.kind === 'text'
  const profile: Omit<RunInputProfile, 'capabilityRevision'> = {
    id: [line?.id, spec.id, name].filter(Boolean).join('.'),
    modelId,
    specId: spec.id,
    selection: line ? { mode: 'user_select', lineId: line.id } : { mode: 'auto' },
    ...own,
    referenceRules,
    combinations: [],
    capacityPools: [],
    exclusions,
    inputLimits: {
      maxReferences: sumOf(({ max }) => max),
      maxTotalBytes: Math.max(
        1,
        sumOf(({ max, maxBytes }) => max * maxBytes),
      ),
      allowEmptyPrompt: false,
      maxPromptUtf8Bytes: MAX_PROMPT_UTF8_BYTES,
      ...inputLimits,
    },
    resultProfile: [result],
    resultLimits: {
      maxAssets: result.max,
      maxTotalAssetBytes: isText ? 0 : result.max * MAX_ASSET_BYTES,
      maxTotalTextUtf8Bytes: isText ? MAX_TRANSCRIPT_BYTES : 0,
    },
    ...RUN_TERMS,
  }
  // The hash is taken before the revision is added, since it cannot be part of its own input.
  return { ...profile, capabilityRevision: revisionOf(profile) }
}

/** A model with the profiles of each of its specs, shown only to clients that understand all of them. */
export function runV2Model(model: Model, termsOf: (spec: Spec) => readonly ProfileTerms[]): Model {
  // A model without `lines` is walked once with an undefined line, so its own specs still give
  // profiles. An empty `lines` array gives none. A line's specs take precedence over the model's.
  const inputProfiles = (model.lines ?? [undefined]).flatMap((line) =>
    (line?.specs ?? model.specs ?? []).flatMap((spec) =>
      termsOf(spec).map((terms) => profileOf(model.id, line, spec, terms)),
    ),
  )
  const capability: GenerationRunCapability = {
    protocol: PROTOCOL,
    revision: revisionOf(inputProfiles),
    identity: RUN_IDENTITY,
    quoteRequired: true,
    delivery: DELIVERY,
    inputProfiles,
  }
  return {
    ...model,
    inputProfiles,
    generationRun({ generationRunProtocol, generationProfileProtocol, generationImageProtocol }) {
      // Input constraints require the client to name a profile protocol, and image controls
      // require an image protocol that supports theirs. A profile with neither is understood by
      // all.
      const isUnderstood = (profile: RunInputProfile) =>
        (!hasInputConstraints(profile) || generationProfileProtocol !== undefined) &&
        (!profile.imageControls || supportsProtocol(generationImageProtocol, profile.imageControls.protocol))
      return generationRunProtocol && inputProfiles.every(isUnderstood) ? capability : undefined
    },
  }
}
