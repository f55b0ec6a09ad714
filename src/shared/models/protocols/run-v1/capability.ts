/*
 * Validates the capability that says what a run may ask for: its input profiles, quote kinds,
 * limits, delivery and retention. `cleanCapability` clones the unknown value and hands the clone
 * part by part to checks that throw a coded error at the first breach. The media kind and
 * `maxAssets` are settled before the profiles, whose checks depend on both. When nothing has
 * thrown, that same clone is returned under its type.
 */
import { MAX_PROFILES, MAX_PROMPT_UTF8_BYTES } from '../../inputs/input-profile.ts'
import {
  createTermChecks,
  POLL_LIMIT_KEYS,
  RUN_IDENTITY,
  type DELIVERY,
  type PollLimits,
  type Retention,
} from '../../run-terms.ts'
import { clone, enumeration, exact, fail, id, integer, oneOf, PROTOCOL, ratio, speed } from './core.ts'

interface Bounds {
  readonly min: number
  readonly max: number
}

export interface AudioRunInputProfile {
  readonly id: 'audio.text-v1'
  readonly specId: string
  readonly outputCount: Bounds
  readonly operation: 'speech' | 'generate'
  readonly voiceIds: readonly string[]
  readonly formats: readonly ('mp3' | 'wav')[]
  readonly speed: Bounds
}

export interface VideoRunInputProfile {
  readonly id: 'video.text-v1'
  readonly specId: string
  readonly outputCount: Bounds
  readonly aspectRatios: readonly string[]
  readonly durationsSeconds: readonly number[]
  readonly durationToleranceMs: number
  readonly audioModes: readonly boolean[]
}

export type MediaRunInputProfile = AudioRunInputProfile | VideoRunInputProfile

export interface MediaRunCapability {
  readonly protocol: typeof PROTOCOL
  readonly revision: string
  readonly mediaKind: 'audio' | 'video'
  readonly quoteRequired: true
  readonly identity: typeof RUN_IDENTITY
  readonly fundingContext: 'model-task-v2'
  readonly quoteKinds: readonly ('exact' | 'upper_bound')[]
  readonly inputProfiles: readonly MediaRunInputProfile[]
  readonly delivery: typeof DELIVERY
  readonly limits: PollLimits & {
    readonly maxPromptUtf8Bytes: number
    readonly maxAssets: number
    readonly maxAssetBytes: number
  }
  readonly retention: Retention
}

const KEYS = [
  'protocol',
  'revision',
  'mediaKind',
  'quoteRequired',
  'identity',
  'fundingContext',
  'quoteKinds',
  'inputProfiles',
  'delivery',
  'limits',
  'retention',
] as const
const AUDIO_KEYS = ['operation', 'voiceIds', 'formats', 'speed'] as const
const VIDEO_KEYS = ['aspectRatios', 'durationsSeconds', 'durationToleranceMs', 'audioModes'] as const

/**
 * The shared term checks get this protocol's `fail`, so a breach they find carries a
 * `GENERATION_RUN_` code as well.
 */
const { checkDelivery, checkPollLimits, checkRetention } = createTermChecks({ exact, integer, fail })

function checkAudioProfile(profile: Record<(typeof AUDIO_KEYS)[number], unknown>): void {
  oneOf(profile.operation, ['speech', 'generate'])
  enumeration(profile.voiceIds, id)
  enumeration(profile.formats, (format) => oneOf(format, ['mp3', 'wav']))
  const speeds = exact(profile.speed, ['min', 'max'])
  // Equal bounds pass and leave a single speed. Each bound must first satisfy `speed` by itself,
  // so a malformed one fails there and not in the comparison.
  if (speed(speeds.min) > speed(speeds.max)) fail('CAPABILITY')
}

function checkVideoProfile(profile: Record<(typeof VIDEO_KEYS)[number], unknown>): void {
  enumeration(profile.aspectRatios, ratio)
  enumeration(profile.durationsSeconds, (seconds) => integer(seconds, 1))
  integer(profile.durationToleranceMs, 0, 1000)
  // The mode itself is returned because `false` is a valid item; a test for truthiness would
  // refuse silent video.
  enumeration(profile.audioModes, (mode) => (typeof mode === 'boolean' ? mode : fail('CAPABILITY')))
}

function checkProfiles(profiles: unknown, mediaKind: 'audio' | 'video', maxAssets: number): void {
  if (!Array.isArray(profiles) || profiles.length === 0 || profiles.length > MAX_PROFILES) fail('CAPABILITY')
  const specIds = new Set<string>()
  for (const value of profiles) {
    // The expected keys follow the media kind, so a profile of the other kind already fails here,
    // before its `id` is compared.
    const profile = exact(value, ['id', 'specId', 'outputCount', ...(mediaKind === 'audio' ? AUDIO_KEYS : VIDEO_KEYS)])
    // A `specId` may occur once: `inputProfile` takes the first profile that matches it, so a
    // second one could not be reached.
    if (profile.id !== `${mediaKind}.text-v1` || specIds.has(id(profile.specId))) fail('CAPABILITY')
    specIds.add(id(profile.specId))
    const count = exact(profile.outputCount, ['min', 'max'])
    // The inner call checks `min` and returns it as the lower bound for `max`. With `maxAssets` 4
    // and `min` 2, `max` must lie from 2 to 4.
    integer(count.max, integer(count.min, 1, maxAssets), maxAssets)
    if (mediaKind === 'audio') checkAudioProfile(profile)
    else checkVideoProfile(profile)
  }
}

export function cleanCapability(value: unknown): MediaRunCapability {
  const capability = exact(clone(value), KEYS)
  const { protocol, quoteRequired, identity, fundingContext } = capability
  if (
    protocol !== PROTOCOL ||
    quoteRequired !== true ||
    identity !== RUN_IDENTITY ||
    fundingContext !== 'model-task-v2'
  ) {
    fail('CAPABILITY')
  }
  id(capability.revision)
  const mediaKind = oneOf(capability.mediaKind, ['audio', 'video'])
  enumeration(capability.quoteKinds, (kind) => oneOf(kind, ['exact', 'upper_bound']))
  checkDelivery(capability.delivery)
  const limits = exact(capability.limits, [...POLL_LIMIT_KEYS, 'maxPromptUtf8Bytes', 'maxAssets', 'maxAssetBytes'])
  checkPollLimits(limits)
  integer(limits.maxPromptUtf8Bytes, 1, MAX_PROMPT_UTF8_BYTES)
  // The ceiling is 2^31, one more than a signed 32-bit integer holds, so bitwise operators would
  // garble it.
  integer(limits.maxAssetBytes, 1, 2_147_483_648)
  const maxAssets = integer(limits.maxAssets, 1, 8)
  checkRetention(capability.retention)
  // Runs last because it needs the checked `mediaKind` and `maxAssets`; an unchecked `maxAssets`
  // would leave the output counts without a reliable ceiling.
  checkProfiles(capability.inputProfiles, mediaKind, maxAssets)
  return capability as MediaRunCapability
}
