import { asList, asRecord, isFiniteNumber, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { AspectRatioAuthority } from '../types.ts'

// A ratio is width divided by height; 0 stands for "none".

export function sizeRatio(width: unknown, height: unknown): number {
  return isFiniteNumber(width) && isFiniteNumber(height) && width > 0 && height > 0 ? width / height : 0
}

/** Reads texts such as "16:9", "16/9" and "1024x768". */
export function parseAspectRatio(text: unknown): number {
  const sides = /^(\d+(?:\.\d+)?)\s*[:：/x×]\s*(\d+(?:\.\d+)?)$/i.exec(trimmedText(text))
  return sides ? sizeRatio(Number(sides[1]), Number(sides[2])) : 0
}

/** The option closest to a ratio, with twice as wide as far away as twice as high. */
export function closestAspectRatio(options: readonly string[], ratio: number): string | undefined {
  const distance = (option: string) => Math.abs(Math.log(parseAspectRatio(option) / ratio))
  return options.filter((option) => parseAspectRatio(option) > 0).toSorted((a, b) => distance(a) - distance(b))[0]
}

export function normalizeAspectRatioAuthority(value: unknown): AspectRatioAuthority {
  return value === 'explicit' ? 'explicit' : 'automatic'
}

/** The primary asset, else the first listed asset of the node's own kind. */
export function resultAssetOf(data: UnknownRecord): UnknownRecord | undefined {
  if (isRecord(data.generatedAsset)) return data.generatedAsset
  return asList(data.generatedAssets)
    .filter(isRecord)
    .find((asset) => asset.type === data.kind)
}

/** The ratio in which an image or video node is drawn: its result's, else its setting's, else its references'. */
export function presentedAspectRatio(content: unknown): number {
  const data = asRecord(content)
  const asset = resultAssetOf(data)
  return (
    sizeRatio(asset?.width, asset?.height) ||
    parseAspectRatio(data.aspectRatio) ||
    parseAspectRatio(data.adaptiveVisualAspectRatio)
  )
}
