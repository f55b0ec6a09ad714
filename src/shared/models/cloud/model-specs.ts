/*
 * Turns loosely typed spec lists into `CloudModelSpec` records. `normalizeCloudModelSpecs` sends
 * each entry through `specOf`, then drops entries without an id and repeats of an id. The small
 * `optional…` readers answer `undefined` for what they cannot use, and `withoutAbsent` then leaves
 * the field out, so one bad field does not cost the whole spec. `firstOfEach` also serves the
 * audio options here and the line list of the route selection.
 */
import {
  asList,
  asRecord,
  asText,
  finiteOr,
  isFiniteNumber,
  isRecord,
  unique,
  withoutAbsent,
} from '#shared/kit/values.ts'
import { nonBlankTexts, scalarText } from './texts.ts'

export interface AudioControlOption {
  readonly label: string
  readonly value: string
  readonly note?: string
}

export interface AudioControlRange {
  /**
   * `optionalAudioControlRange` yields a range only when both ends are finite and `max` is greater
   * than `min`.
   */
  readonly min: number
  readonly max: number
  /**
   * Above zero whenever it is present.
   */
  readonly step?: number
  readonly defaultValue?: number
}

export interface AudioControls {
  readonly voiceOptions?: readonly AudioControlOption[]
  readonly formatOptions?: readonly AudioControlOption[]
  readonly speedRange?: AudioControlRange
  readonly pitchRange?: AudioControlRange
  readonly volumeRange?: AudioControlRange
}

/** One priced variant of a cloud model. */
export interface CloudModelSpec {
  readonly id: string
  readonly label: string
  readonly billingMode: string
  readonly salePoints: number
  readonly description: string
  readonly characterPoints?: number
  readonly durationPoints?: number
  readonly referenceDurationPoints?: number
  readonly videoReferenceDurationPoints?: number
  readonly inputTokenPoints?: number
  readonly cachedInputTokenPoints?: number
  readonly outputTokenPoints?: number
  readonly durationOptions?: readonly number[]
  readonly inputTypes?: readonly string[]
  readonly outputTypes?: readonly string[]
  readonly supportedAspectRatios?: readonly string[]
  readonly taskTypes?: readonly string[]
  readonly audioControls?: AudioControls
  readonly audioEnabled?: boolean
  readonly audioSupported?: boolean
}

/** Cleans the specs of the catalogue and of a stored binding alike; a second pass changes nothing. */
export function normalizeCloudModelSpecs(value: unknown): CloudModelSpec[] {
  // Ids are trimmed by `specOf` before they are compared, so ' a ' and 'a' count as the same spec
  // and the first one wins.
  return firstOfEach(asList(value).map(specOf), (spec) => spec.id)
}

/** Keeps the first item of each key, and none whose key is empty. */
export function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  // A `Map` keeps insertion order, so the result follows the first appearances: keys b, a, b give
  // the first b, then a.
  const firsts = new Map<string, Item>()
  for (const item of items) {
    const key = keyOf(item)
    if (key !== '' && !firsts.has(key)) firsts.set(key, item)
  }
  return [...firsts.values()]
}

function specOf(value: unknown): CloudModelSpec {
  const spec = asRecord(value)
  // A numeric id such as 7 becomes '7'. An id of another shape, such as an object or null, becomes
  // empty, and `firstOfEach` then discards the spec.
  const id = scalarText(spec.id).trim()
  // `salePoints` falls back to 0, while the other point fields fall back to absence, so a missing
  // price there stays distinct from a price of zero.
  return withoutAbsent({
    id,
    label: scalarText(spec.label) || id,
    billingMode: scalarText(spec.billingMode) || 'fixed',
    salePoints: finiteOr(spec.salePoints, 0),
    description: asText(spec.description),
    characterPoints: optionalPoint(spec.characterPoints),
    durationPoints: optionalPoint(spec.durationPoints),
    referenceDurationPoints: optionalPoint(spec.referenceDurationPoints),
    videoReferenceDurationPoints: optionalPoint(spec.videoReferenceDurationPoints),
    inputTokenPoints: optionalPoint(spec.inputTokenPoints),
    cachedInputTokenPoints: optionalPoint(spec.cachedInputTokenPoints),
    outputTokenPoints: optionalPoint(spec.outputTokenPoints),
    durationOptions: optionalPositiveIntList(spec.durationOptions),
    inputTypes: optionalTextList(spec.inputTypes),
    outputTypes: optionalTextList(spec.outputTypes),
    supportedAspectRatios: optionalTextList(spec.supportedAspectRatios),
    taskTypes: optionalTextList(spec.taskTypes),
    audioControls: optionalAudioControls(spec.audioControls),
    audioEnabled: optionalBoolean(spec.audioEnabled),
    audioSupported: optionalBoolean(spec.audioSupported),
  })
}

/**
 * Turns an empty list into absence, so consumers see either a list with entries or no field.
 */
export const unlessEmpty = <Item>(items: readonly Item[]) => (items.length > 0 ? items : undefined)

/**
 * No conversion: the text 'true' or the number 1 counts as absent, not as true.
 */
const optionalBoolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined)
/**
 * Zero is a valid price and stays; a negative number is treated as absent.
 */
const optionalPoint = (value: unknown) => (isFiniteNumber(value) && value >= 0 ? value : undefined)
/**
 * Trimming comes before `unique`, so texts that differ only in outer spaces merge into one.
 */
const optionalTextList = (value: unknown) => unlessEmpty(unique(nonBlankTexts(value).map((text) => text.trim())))

/** Ordinary numeric conversion, except of objects, whose conversion can throw. */
const numberOf = (value: unknown): number => (typeof value === 'object' && value !== null ? NaN : Number(value))

function optionalPositiveIntList(value: unknown): readonly number[] | undefined {
  // Rounding comes before the filter and the duplicate check. The list ['10', 4.6, 0.4, null, 5]
  // becomes 10, 5, 0, 0, 5; the zeros are dropped, the fives merge, and the result is [5, 10]. The
  // explicit comparison below is needed because a plain `sort` orders numbers as text and would
  // put 10 before 5.
  const wholeNumbers = asList(value).map((entry) => Math.round(numberOf(entry)))
  return unlessEmpty(unique(wholeNumbers.filter((entry) => Number.isFinite(entry) && entry > 0)).sort((a, b) => a - b))
}

function optionalAudioControls(value: unknown): AudioControls | undefined {
  const input = asRecord(value)
  const controls = withoutAbsent({
    voiceOptions: optionalAudioControlOptions(input.voiceOptions),
    formatOptions: optionalAudioControlOptions(input.formatOptions),
    speedRange: optionalAudioControlRange(input.speedRange),
    pitchRange: optionalAudioControlRange(input.pitchRange),
    volumeRange: optionalAudioControlRange(input.volumeRange),
  })
  // If no control survived, the whole `audioControls` field disappears from the spec.
  return Object.keys(controls).length > 0 ? controls : undefined
}

function optionalAudioControlOptions(list: unknown): readonly AudioControlOption[] | undefined {
  const options = asList(list).map((entry) => {
    // A bare entry such as 'mp3' is read as an option with that value, and its label then falls
    // back to the value as well.
    const option = isRecord(entry) ? entry : { value: entry }
    const value = scalarText(option.value).trim()
    const label = scalarText(option.label).trim() || value
    return withoutAbsent({ label, value, note: scalarText(option.note).trim() || undefined })
  })
  // Options with an empty value drop out here, and of several with the same value the first stays.
  return unlessEmpty(firstOfEach(options, (option) => option.value))
}

function optionalAudioControlRange(range: unknown): AudioControlRange | undefined {
  if (!isRecord(range)) return undefined
  const min = numberOf(range.min)
  const max = numberOf(range.max)
  // Numeric texts count, so '0.5' and '2' form a range. A missing end converts to NaN and drops
  // the whole range.
  if (!Number.isFinite(min) || !Number.isFinite(max) || max <= min) return undefined
  // The 0 only stands for "no usable step": the test below leaves out zero, negative and
  // unreadable steps alike.
  const step = finiteOr(numberOf(range.step), 0)
  const defaultValue = finiteOr(numberOf(range.defaultValue), undefined)
  return withoutAbsent({ min, max, step: step > 0 ? step : undefined, defaultValue })
}
