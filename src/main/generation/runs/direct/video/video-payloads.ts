/*
 * Builds the JSON bodies to try when a video is requested, from the node's settings, its prompt
 * and its first reference image. Small resolvers turn loosely typed settings into known values or
 * undefined, and payloadCandidates combines them into several bodies that express the same wish
 * with different field names. The duration, the prompt flags and the missing-file message are
 * exported because the multipart submission needs the same values.
 */
import type { Size } from '#shared/canvas/types.ts'
import type { ReferenceAsset } from '#shared/generation/requests/types.ts'
import { clamp, finiteOr, isOneOf, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { dataUrlOf } from '#main/media/types/mime-types.ts'
import { type DirectRunRequest, promptOf, settingsOf } from '../direct-run.ts'
import { imageReferences, readLocalImage } from '../reference-images.ts'
import { distinctPayloads } from '../sweep.ts'
import { isDoubaoSeedanceModel } from './video-endpoints.ts'

export const FIRST_FRAME_MISSING = '首帧图片文件不存在，无法执行图生视频。请重新连接图片节点，或检查文件路径。'

const ASPECT_RATIOS = ['1:1', '3:4', '4:3', '9:16', '16:9', '21:9'] as const
const DEFAULT_SECONDS = 5
const SEEDANCE_SECONDS = { min: 4, max: 12 }

const lowerCased = (value: unknown) => trimmedText(value).toLowerCase()

/**
 * A missing choice becomes 16:9, but an unlisted one becomes undefined, so that no ratio is
 * claimed. With 'source' and a source ratio of '3:2' the result is undefined.
 */
function resolveVideoAspectRatio(settings: UnknownRecord) {
  const chosen = lowerCased(settings.aspectRatio) || '16:9'
  const ratio = chosen === 'source' ? lowerCased(settings.sourceAspectRatio) : chosen
  return isOneOf(ratio, ASPECT_RATIOS) ? ratio : undefined
}

function resolveVideoResolution({ sizePreset }: UnknownRecord): string | undefined {
  // The pattern must match the whole text after lower-casing: '720P' gives '720p' and '4K' gives
  // '4k', while 'auto' or an empty setting gives undefined.
  return /^(?:\d{3,4}p|[24]k)$/.exec(lowerCased(sizePreset))?.[0]
}

function resolveVideoAudioEnabled({ videoAudioMode }: UnknownRecord): boolean | undefined {
  // Three outcomes: true, false, or undefined when the user chose neither. Undefined must not be
  // folded into false, which would ask for a silent video.
  return isOneOf(videoAudioMode, ['audio', 'silent']) ? videoAudioMode === 'audio' : undefined
}

/**
 * Rounds first, then replaces anything not positive by the default, then clamps for Seedance. So
 * 2.6 becomes 3, and 4 for Seedance; 0.4 rounds to 0 and becomes 5; 20 stays 20 but becomes 12 for
 * Seedance; text that is no number becomes 5.
 */
export function normalizeDurationSeconds(value: unknown, model: string): number {
  const asked = Math.round(finiteOr(Number(value), 0))
  const seconds = asked > 0 ? asked : DEFAULT_SECONDS
  return isDoubaoSeedanceModel(model) ? clamp(seconds, SEEDANCE_SECONDS.min, SEEDANCE_SECONDS.max) : seconds
}

export function dimensionsForVideoSettings(settings: UnknownRecord): Size | undefined {
  const preset = lowerCased(settings.sizePreset) || 'auto'
  if (preset === 'auto') return undefined
  // The 1080p preset gives a short side of 1080 and a fourThirds of 1440; other presets give 720
  // and 960. An unresolved ratio is sized as 16:9.
  const [long, short] = preset === '1080p' ? [1920, 1080] : [1280, 720]
  const fourThirds = Math.round((short * 4) / 3)
  return {
    '1:1': { width: short, height: short },
    '3:4': { width: short, height: fourThirds },
    '4:3': { width: fourThirds, height: short },
    '9:16': { width: short, height: long },
    '16:9': { width: long, height: short },
    '21:9': { width: long, height: short },
  }[resolveVideoAspectRatio(settings) ?? '16:9']
}

/** Seedance models read their parameters from flags in the prompt; a flag that the user wrote stands. */
export function promptWithModelParams(model: string, prompt: string, settings: UnknownRecord): string {
  if (!isDoubaoSeedanceModel(model)) return prompt
  // The word boundary keeps a longer flag such as --ratios from counting as --ratio. The prompt 'a
  // cat' with 16:9 and 720p becomes 'a cat --ratio 16:9 --resolution 720p'; if the prompt already
  // holds '--ratio 1:1', only the resolution is added.
  const flags = Object.entries({
    ratio: resolveVideoAspectRatio(settings),
    resolution: resolveVideoResolution(settings),
  })
    .filter(([name, value]) => value && !new RegExp(`--${name}\\b`, 'i').test(prompt))
    .map(([name, value]) => `--${name} ${value}`)
  return [prompt, ...flags].join(' ').trim()
}

function imagePayloadForAsset(asset: ReferenceAsset): string {
  const path = asset.path.trim()
  // Web addresses and image data URLs go out as they stand. Any other path is read from disk and
  // embedded, because a remote service cannot open a local path.
  return /^(?:https?:|data:image\/)/i.test(path) ? path : dataUrlOf(readLocalImage(asset, FIRST_FRAME_MISSING))
}

/** The ways in which relay services name a first frame, and last none at all. */
function firstFrameForms(image: string | undefined): object[] {
  // Without an image a single empty form is enough, so the caller builds one body here instead of
  // six.
  if (!image) return [{}]
  return [
    { image_urls: [image] },
    { image_with_roles: [{ role: 'first_frame', url: image }] },
    { first_frame_image: image },
    { image_url: image },
    { image },
    {},
  ]
}

export function payloadCandidates(model: string, request: DirectRunRequest): UnknownRecord[] {
  const settings = settingsOf(request)
  const [firstFrame] = imageReferences(request)
  const image = firstFrame && imagePayloadForAsset(firstFrame)
  const duration = normalizeDurationSeconds(settings.durationSeconds, model)
  const seconds = String(duration)
  const withSound = resolveVideoAudioEnabled(settings)
  const head = { model, prompt: promptWithModelParams(model, promptOf(request), settings) }
  const sound = { audio: withSound, generate_audio: withSound }
  const format = { aspect_ratio: resolveVideoAspectRatio(settings), resolution: resolveVideoResolution(settings) }
  const seedance = { ...head, image, generate_audio: withSound }
  // The order is the order of preference. The Seedance bodies come first, then one with pixel
  // dimensions, then one for each first-frame form, and last a body that sends the duration as
  // text in seconds and leaves the image out.
  return distinctPayloads<UnknownRecord>([
    ...(isDoubaoSeedanceModel(model)
      ? [
          { ...seedance, seconds },
          { ...seedance, response_format: 'url', seconds },
        ]
      : []),
    { ...head, duration, n: 1, response_format: 'url', ...sound, ...dimensionsForVideoSettings(settings), image },
    ...firstFrameForms(image).map((form) => ({ ...head, ...form, ...format, ...sound, duration })),
    ...(format.aspect_ratio || format.resolution ? [{ ...head, ...format, ...sound, seconds }] : []),
  ]).map(withoutAbsent)
}
