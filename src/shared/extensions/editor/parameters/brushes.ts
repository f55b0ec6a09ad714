/*
 * Turns unknown values into brush tips, settings and libraries, or throws with the code
 * EDITOR_BRUSH_INVALID. A library is read from the outside in: each preset has its settings
 * cleaned, and these their tip. The results are new objects made of the checked fields, so a
 * caller keeps what is returned and not what it passed in.
 */
import { exactRecord, isPlainObject, list, literal, matching, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import { numbers, refusing } from './rules.ts'
import type { BrushLibrary, BrushSettings, BrushTip } from './types.ts'

export const BRUSH_SHAPES = Object.freeze(['round', 'square', 'diamond', 'star'] as const)
export const BRUSH_LIMITS = Object.freeze({
  size: [1, 1024],
  hardness: [0, 1],
  opacity: [0, 1],
  flow: [0.01, 1],
  spacing: [0.01, 1.5],
  angle: [-180, 180],
} as const)
export const MAX_BRUSH_PRESETS = 16
export const MAX_BRUSH_LIBRARY_BYTES = 2_097_152

const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/
const PRESET_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

const fail = refusing('笔刷设置无效或超过限制。', 'EDITOR_BRUSH_INVALID')

/** The alpha bytes of a tip made from a picture. */
export function decodeTip(alpha: string): Uint8Array {
  return Uint8Array.from(atob(alpha), (character) => character.charCodeAt(0))
}

function checkAlpha(value: unknown, pixels: number): string {
  const alpha = matching(value, BASE64, fail)
  // Comes before atob: with the alphabet checked and a length that is a multiple of 4, atob has no
  // reason to throw an error of its own. Two pixels need 4 characters, four need 8.
  if (alpha.length !== 4 * Math.ceil(pixels / 3)) return fail()
  const bytes = atob(alpha)
  // Encoding again must give the same text, so one tip has one spelling. A tip whose bytes are all
  // zero is refused below, as it would paint nothing.
  const isCanonical = bytes.length === pixels && btoa(bytes) === alpha
  return isCanonical && /[^\0]/.test(bytes) ? alpha : fail()
}

export function cleanBrushTip(value: unknown): BrushTip {
  if (!isPlainObject(value) || value.kind !== 'image') {
    return { kind: oneOf(exactRecord(value, ['kind'], fail).kind, BRUSH_SHAPES, fail) }
  }
  const tip = exactRecord(value, ['kind', 'width', 'height', 'alpha'], fail)
  const side = { min: 1, max: 256 }
  const [width, height] = [safeInteger(tip.width, side, fail), safeInteger(tip.height, side, fail)]
  return { kind: 'image', width, height, alpha: checkAlpha(tip.alpha, width * height) }
}

export function cleanBrushSettings(value: unknown): BrushSettings {
  // The ranges are checked here although just `tip` is taken from the result; that check is what
  // lets the next line read the numbers from `value`.
  const { tip } = numbers(value, BRUSH_LIMITS, fail, ['tip'])
  const { size, hardness, opacity, flow, spacing, angle } = value as BrushSettings
  return { size, hardness, opacity, flow, spacing, angle, tip: cleanBrushTip(tip) }
}

function cleanPreset(value: unknown) {
  const preset = exactRecord(value, ['id', 'name', 'settings'], fail)
  const name = text(preset.name, { maxLength: 40, noControls: true }, fail)
  const id = matching(preset.id, PRESET_ID, fail)
  // A name of blanks is refused, but an accepted one keeps its outer blanks.
  return name.trim() ? { id, name, settings: cleanBrushSettings(preset.settings) } : fail()
}

export function cleanBrushLibrary(value: unknown): BrushLibrary {
  const { version, revision, presets } = exactRecord(value, ['version', 'revision', 'presets'], fail)
  const library: BrushLibrary = {
    version: literal(version, 1, fail),
    revision: safeInteger(revision, { min: 0 }, fail),
    presets: list(presets, { max: MAX_BRUSH_PRESETS }, cleanPreset, fail),
  }
  // Ids are compared as spelled, so two that differ in upper and lower case count as different.
  const hasDoubles = new Set(library.presets.map(({ id }) => id)).size < library.presets.length
  if (hasDoubles || utf8Length(JSON.stringify(library)) > MAX_BRUSH_LIBRARY_BYTES) return fail()
  return library
}
