/*
 * Checks that an unknown value is a well-formed tone adjustment and hands it back under its type.
 * `validateTone` settles the outer shape and the kind first, then sends the parameters to the
 * photo checker, the effect checker or the table of checks kept here. The local checks share the
 * one `fail`, so a bad value is refused in the same way wherever it is found.
 */
import { exactRecord, list, oneOf } from '#shared/kit/records.ts'
import { EFFECT_KINDS, type EffectKind, validateEffect } from './effects.ts'
import { PHOTO_LIMITS, type PhotoKind, validatePhoto } from './photo.ts'
import { color, inRange, numbers, refusing } from './rules.ts'
import type { ChannelName, ToneAdjustment, ToneKind } from './types.ts'

const PHOTO_KINDS = Object.keys(PHOTO_LIMITS) as PhotoKind[]

export const TONE_KINDS = Object.freeze([
  'exposure',
  'levels',
  'curves',
  'gradientMap',
  'hueSaturation',
  ...PHOTO_KINDS,
  ...EFFECT_KINDS,
] as const satisfies readonly ToneKind[])

export const CHANNELS = Object.freeze(['rgb', 'red', 'green', 'blue'] as const satisfies readonly ChannelName[])

export const TONE_LIMITS = Object.freeze({
  exposure: { stops: [-5, 5], offset: [-1, 1], gamma: [0.1, 5] },
  hueSaturation: { hue: [-180, 180], saturation: [-100, 100], lightness: [-100, 100] },
  levels: { black: [0, 254], white: [1, 255], gamma: [0.1, 5], outputBlack: [0, 255], outputWhite: [0, 255] },
} as const)

/** Of a curve and of a gradient. */
export const MAX_POINTS = 16

const fail = refusing('调整参数无效。')
const UNIT = [0, 1] as const

/** Places that rise strictly from exactly 0 to exactly 1. */
function spanning(points: unknown, placeOf: (point: unknown) => number): void {
  // `placeOf` checks the whole point and returns only where it lies, so the order can be judged
  // without knowing curves from gradients.
  const places = list(points, { min: 2, max: MAX_POINTS }, placeOf, fail)
  // Equal neighbours are refused too: 0, 0.5, 0.5, 1 stops at the second 0.5.
  const rises = places.every((place, index) => index === 0 || place > places[index - 1]!)
  if (!rises || places[0] !== 0 || places.at(-1) !== 1) fail()
}

function curvePoint(value: unknown): number {
  const { x, y } = exactRecord(value, ['x', 'y'], fail)
  inRange(y, UNIT, fail)
  return inRange(x, UNIT, fail)
}

function gradientStop(value: unknown): number {
  const stop = exactRecord(value, ['position', 'color'], fail)
  color(stop.color, fail)
  return inRange(stop.position, UNIT, fail)
}

function levelsChannel(value: unknown): void {
  numbers(value, TONE_LIMITS.levels, fail)
  const { black, white } = value as Record<'black' | 'white', number>
  // The two ranges overlap, so black 200 with white 100 passes `numbers` and is caught only here.
  // The output pair isn't compared.
  if (white <= black) fail()
}

function everyChannel(parameters: unknown, check: (channel: unknown) => void): void {
  const channels = exactRecord(parameters, CHANNELS, fail)
  for (const name of CHANNELS) check(channels[name])
}

/**
 * The key type leaves out photo and effect kinds, so a new kind that belongs to neither won't
 * compile until it has a check here.
 */
const OWN_CHECKS: Readonly<Record<Exclude<ToneKind, PhotoKind | EffectKind>, (parameters: unknown) => unknown>> = {
  exposure: (parameters) => numbers(parameters, TONE_LIMITS.exposure, fail),
  hueSaturation: (parameters) => numbers(parameters, TONE_LIMITS.hueSaturation, fail),
  levels: (parameters) => everyChannel(parameters, levelsChannel),
  curves: (parameters) => everyChannel(parameters, (points) => spanning(points, curvePoint)),
  gradientMap: (parameters) => spanning(exactRecord(parameters, ['stops'], fail).stops, gradientStop),
}

const isOneOf = <Kind extends ToneKind>(kinds: readonly Kind[], kind: ToneKind): kind is Kind =>
  kinds.includes(kind as Kind)

export function validateTone(adjustment: unknown): ToneAdjustment {
  const { kind: named, parameters } = exactRecord(adjustment, ['kind', 'parameters'], fail)
  const kind: ToneKind = oneOf(named, TONE_KINDS, fail)
  if (isOneOf(PHOTO_KINDS, kind)) validatePhoto(kind, parameters)
  else if (isOneOf(EFFECT_KINDS, kind)) validateEffect(kind, parameters)
  else OWN_CHECKS[kind as keyof typeof OWN_CHECKS](parameters)
  // Nothing is copied: the caller gets the very object it passed in, so a later change to it goes
  // unchecked.
  return adjustment as ToneAdjustment
}
