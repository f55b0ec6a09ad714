/*
 * Turns a base address and the settings of a run into lists of image endpoints and payloads, each
 * ordered from the preferred candidate to the last resort, for a caller to try in turn. An edit
 * sends its payload as a form together with the source images. The answer is then searched for its
 * first image, which comes back as text.
 */
import { asList, asRecord, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { imageAspectRatioFromSettings } from '../../task/results/image-aspect.ts'
import { appendImage, type SourceImage } from '../reference-images.ts'
import { distinctPayloads, endpointsAt, pathsFor } from '../sweep.ts'

const SIZE_STEP = 16
const PRESETS = new Map([
  ['1k', { longSide: 1024, quality: 'medium' }],
  ['2k', { longSide: 2048, quality: 'high' }],
  ['4k', { longSide: 3840, quality: 'high' }],
])

export interface ImagePayload {
  readonly model: string
  readonly prompt: string
  readonly n: 1
  readonly size: string
  readonly quality?: string
}

/** The base address may already name either of the two operations. */
export function imageEndpointCandidates(baseUrl: string, operation: 'generations' | 'edits'): string[] {
  const root = baseUrl.replace(/\/images\/(?:generations|edits)$/i, '')
  const prefixes = root === baseUrl ? pathsFor(root, [[/\/v1$/i, ['']]], ['/v1', '']) : ['']
  return endpointsAt(
    root,
    prefixes.map((prefix) => `${prefix}/images/${operation}`),
  )
}

function sizeWithLongSide(longSide: number, ratio: number): string {
  // The longer side keeps the preset's length because shares above 1 are capped: 1024 at 3:2 gives
  // 1024x688, as 682.67 rounds to 43 steps of 16. One step is the least, so no side becomes 0.
  const side = (share: number) => Math.max(1, Math.round((longSide * Math.min(1, share)) / SIZE_STEP)) * SIZE_STEP
  return `${side(ratio)}x${side(1 / ratio)}`
}

/** From the size that was asked for to sizes that every service takes; the crop restores the ratio afterwards. */
export function imagePayloadCandidates(model: string, prompt: string, settings: UnknownRecord): ImagePayload[] {
  const [across = 1, down = 1] = imageAspectRatioFromSettings(settings).match(/\d+/g)?.map(Number) ?? []
  const preset = PRESETS.get(trimmedText(settings.sizePreset).toLowerCase())
  const commonSize = across === down ? '1024x1024' : across > down ? '1536x1024' : '1024x1536'
  const payload = (size: string, quality?: string): ImagePayload =>
    withoutAbsent({ model, prompt, n: 1, size, quality })
  const presetSize = preset && sizeWithLongSide(preset.longSide, across / down)
  // A 2k preset at 16:9 gives 2048x1152 with its quality, the same without, then 1536x1024 and
  // 1024x1024. A square without a preset leaves one payload, since equal ones are merged.
  return distinctPayloads([
    ...(presetSize ? [payload(presetSize, preset.quality), payload(presetSize)] : []),
    payload(commonSize),
    payload('1024x1024'),
  ])
}

export function buildImageEditForm(payload: ImagePayload, sources: readonly SourceImage[]): FormData {
  const form = new FormData()
  // Values are written as text, so a member left undefined would arrive as the word "undefined".
  for (const [field, value] of Object.entries(payload)) form.append(field, String(value))
  for (const source of sources) appendImage(form, sources.length > 1 ? 'image[]' : 'image', source)
  return form
}

/** The first field that is set decides, even when it is no text and a later one is. */
function imageOfDataItem(item: unknown): string {
  const { b64_json, base64, url, image_url, image } = asRecord(item)
  return trimmedText([b64_json, base64, url, asRecord(image_url).url, image_url, image].find(Boolean))
}

const imagesOfListItem = (item: unknown) => [item, asRecord(item).url, asRecord(item).b64_json].map(trimmedText)

/**
 * Blank texts are passed over, and `data` goes before `images`.
 */
export function firstImagePayload(answer: unknown): string | undefined {
  const { data, images } = asRecord(answer)
  return [...asList(data).map(imageOfDataItem), ...asList(images).flatMap(imagesOfListItem)].find(Boolean)
}
