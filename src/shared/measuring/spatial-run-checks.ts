/*
 * Checks what a single run has measured: its detail budget, phase metrics, input segments, the
 * receipts of the sent input and the receipt of decoded posters. Most validators add to a list of
 * errors that the caller owns, so the texts keep the order of the checks; the poster check returns
 * its own list instead. Phase metrics and input segments share one interaction check, which in
 * turn uses the budget check. Where a container has the wrong shape, it is told and the checks of
 * its members are skipped.
 */
import { asRecord, isFiniteNumber, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import {
  CANVAS_PERFORMANCE_PHASE_IDS,
  CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS,
  CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS,
  type InputStage,
} from './ids.ts'
import {
  CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT,
  CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS,
  POSTER_PREDECODE_RECEIPT,
} from './spatial-evidence.ts'
import {
  checkFields,
  DETAIL_BUDGET,
  DETAIL_BUDGET_PEAK,
  DIAGNOSTIC_BUCKETS,
  FIELD_CLASSES,
  type Fields,
  FRAME_TIMES,
  INTERACTION,
  STALLS,
  type Tell,
  tellInto,
} from './spatial-fields.ts'

// Each check adds one text for every broken rule, with the path of the value that breaks it.

const isDuration = FIELD_CLASSES.duration.accepts

/** `lower` must not exceed `upper`; asked only of two values that are what they should be. */
function checkOrder(record: UnknownRecord, path: string, fields: Fields, lower: string, upper: string, tell: Tell) {
  // A value that its field class refuses becomes NaN, and a comparison with NaN is false, so it
  // gets no second text beside the one from `checkFields`. Both names must be in `fields`, or the
  // lookup of the class throws. With 5 visible and 4 mounted nodes, 5 > 4 is told; equal values
  // pass.
  const [low, high] = [lower, upper].map((name) => {
    const value = record[name]
    return FIELD_CLASSES[fields[name]!].accepts(value) ? Number(value) : Number.NaN
  })
  if (low! > high!) tell(`${path}.${lower}`, `must not exceed ${upper}`)
}

/**
 * Used here for the `end` of an interaction's budget; the path comes from the caller so that the
 * text names the right place.
 */
export function validateSpatialDetailBudget(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) return tell(path, 'must be present')
  checkFields(value, path, DETAIL_BUDGET, tell)
  checkOrder(value, path, DETAIL_BUDGET, 'effectiveVisibleNodes', 'mountedNodes', tell)
}

function validateDetailBudgetPeak(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) return tell(path, 'must be present')
  checkFields(value, path, DETAIL_BUDGET_PEAK, tell)
  checkOrder(value, path, DETAIL_BUDGET_PEAK, 'minZoom', 'maxZoom', tell)
}

/**
 * Frames that are absent do not end the check: they are told once, and the detail budget is still
 * looked at. Only an absent budget returns early, as nothing comes after it but its own two parts.
 */
function validateInteraction(metric: UnknownRecord, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  const { frames, detailBudget } = metric
  checkFields(metric, path, INTERACTION, tell)
  if (isRecord(frames)) {
    const { stalls } = frames
    checkFields(frames, `${path}.frames`, FRAME_TIMES, tell)
    if (isRecord(stalls)) checkFields(stalls, `${path}.frames.stalls`, STALLS, tell)
    else tell(`${path}.frames.stalls`, 'must be measured')
  } else tell(`${path}.frames`, 'must be measured')

  if (!isRecord(detailBudget)) return tell(`${path}.detailBudget`, 'must contain interaction-local evidence')
  validateSpatialDetailBudget(detailBudget['end'], `${path}.detailBudget.end`, errors)
  validateDetailBudgetPeak(detailBudget['peak'], `${path}.detailBudget.peak`, errors)
}

/**
 * Gives every kind the class `count`, so that one table serves both as the list of permitted keys
 * and as the rules for their values.
 */
const KINDS: Fields = Object.fromEntries(CANVAS_PERFORMANCE_SPATIAL_DIAGNOSTIC_KINDS.map((kind) => [kind, 'count']))

function validateDiagnostics(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) return tell(path, 'must be present')
  for (const name of DIAGNOSTIC_BUCKETS) {
    const [bucket, at] = [value[name], `${path}.${name}`]
    if (!isRecord(bucket)) {
      tell(at, 'must be present')
      continue
    }
    const keys = Object.keys(bucket)
    // Keys of an object are distinct, so an equal number of keys that are all known means exactly
    // the same set. A foreign key on top of the full set fails by number, and one in place of a
    // known kind fails by name. `Object.hasOwn` keeps inherited names such as `toString` from
    // counting as known.
    const isBounded = keys.length === Object.keys(KINDS).length && keys.every((key) => Object.hasOwn(KINDS, key))
    if (!isBounded) tell(at, 'must use only bounded diagnostic kinds')
    // Runs for an unbounded bucket too, so that a kind that is not there is also told by its own
    // path.
    checkFields(bucket, at, KINDS, tell)
  }
}

function validateSlowFrames(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  if (!Array.isArray(value)) return tell(path, 'must be an array')
  // A list that is too long is told without a return, and its entries are still checked one by
  // one.
  if (value.length > CANVAS_PERFORMANCE_SLOW_FRAME_ATTRIBUTION_LIMIT) tell(path, 'must stay bounded')
  for (const [index, entry] of value.entries()) {
    const { frameMs, diagnostics } = asRecord(entry)
    const isSlow = isFiniteNumber(frameMs) && frameMs > CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS
    if (!isSlow) tell(`${path}[${index}].frameMs`, `must exceed ${CANVAS_PERFORMANCE_SLOW_FRAME_THRESHOLD_MS}ms`)
    validateDiagnostics(diagnostics, `${path}[${index}].diagnostics`, errors)
  }
}

export function validateSpatialPhaseMetrics(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  if (!Array.isArray(value)) return tell(path, 'must be an array')
  // Phases may come in any order, but each has to be there once. A repeated one is told under the
  // path of the list and measured all the same.
  const seen = new Set<string>()
  for (const [index, entry] of value.entries()) {
    const metric = asRecord(entry)
    const { phase } = metric
    if (!isOneOf(phase, CANVAS_PERFORMANCE_PHASE_IDS)) {
      tell(`${path}[${index}].phase`, 'must use a bounded phase id')
      // An unknown phase is not added to `seen`, so the last loop also tells which phase is
      // absent: `warmup` in the place of `selection` gives two texts.
      continue
    }
    if (seen.has(phase)) tell(path, `must not repeat ${phase}`)
    seen.add(phase)
    validateInteraction(metric, `${path}[${index}]`, errors)
  }
  for (const phase of CANVAS_PERFORMANCE_PHASE_IDS) if (!seen.has(phase)) tell(path, `must include ${phase}`)
}

export function validateSpatialRealInputSegments(value: unknown, path: string, errors: string[]): void {
  const tell = tellInto(errors)
  const expected = CANVAS_PERFORMANCE_REAL_INPUT_SEGMENTS
  // The length is settled first, since the loop below reads entries by the position of the
  // expected names. Unlike phases, segments must keep their order.
  if (!Array.isArray(value) || value.length !== expected.length) return tell(path, 'must contain exactly pan and zoom')
  for (const [index, name] of expected.entries()) {
    const segment = asRecord(value[index])
    const at = `${path}[${index}]`
    if (segment['segment'] !== name) {
      tell(`${at}.segment`, `must equal ${name}`)
      // Skips the figures of a segment in the wrong place, so a reversed list gives two texts and
      // no more.
      continue
    }
    validateInteraction(segment, at, errors)
    validateDiagnostics(segment['diagnostics'], `${at}.diagnostics`, errors)
    validateSlowFrames(segment['slowFrameAttributions'], `${at}.slowFrameAttributions`, errors)
  }
}

/**
 * Both ends of `window` and each figure in `limits` are still permitted; `exact` allows no other
 * value.
 */
interface StageRules {
  readonly exact: Readonly<Record<string, number>>
  readonly window: readonly [least: number, most: number]
  readonly limits: Readonly<Record<string, number>>
}

/**
 * Eighteen pan steps at 16 ms make 288 ms, within 270 to 360; eight zoom steps at 24 ms make 192
 * ms, within 180 to 260. A change to the steps or the interval has to keep the window in reach.
 */
const STAGES: Readonly<Record<InputStage, StageRules>> = {
  pan: {
    exact: { moveSteps: 18, targetIntervalMs: 16 },
    window: [270, 360],
    limits: { p95GapMs: 33, maxGapMs: 49 },
  },
  zoom: {
    exact: { wheelSteps: 8, targetIntervalMs: 24 },
    window: [180, 260],
    limits: { p95GapMs: 49, maxGapMs: 73 },
  },
}
const STAGE_TIMES: Fields = {
  durationMs: 'duration',
  maxGapMs: 'duration',
  p95GapMs: 'duration',
  targetIntervalMs: 'duration',
}

export function validateSpatialInputStageReceipt(
  value: unknown,
  stage: InputStage,
  path: string,
  errors: string[],
): void {
  const tell = tellInto(errors)
  // A receipt of the other stage ends here, because its steps and times would break nearly every
  // rule of this one. An absent receipt is told in the same way, as a wrong stage.
  if (!isRecord(value) || value['stage'] !== stage) return tell(`${path}.stage`, `must equal ${stage}`)
  const { exact, window, limits } = STAGES[stage]
  const { durationMs } = value
  checkFields(value, path, STAGE_TIMES, tell)
  for (const [name, figure] of Object.entries(exact)) {
    if (value[name] !== figure) tell(`${path}.${name}`, `must equal ${figure}`)
  }
  // The guard leaves a value that is no duration to `checkFields`, so it is not told twice. For
  // pan, 360 passes and 360.1 does not.
  if (isDuration(durationMs) && (Number(durationMs) < window[0] || Number(durationMs) > window[1])) {
    tell(`${path}.durationMs`, `must stay within the fixed ${stage} dispatch window`)
  }
  for (const [name, limit] of Object.entries(limits)) {
    if (isDuration(value[name]) && Number(value[name]) > limit) tell(`${path}.${name}`, `must not exceed ${limit}`)
  }
  // Only the zoom receipt carries the gap between the stages. Its kind is checked here, not
  // whether it equals the gap of the whole dispatch.
  if (stage === 'zoom') checkFields(value, path, { interStageGapMs: 'duration' }, tell)
}

/**
 * Members are compared with `===`, so the expected receipt must hold plain values; a nested object
 * would not match its own copy. Equal numbers of keys keep any extra member out.
 */
function isPredecodeReceipt(value: unknown): boolean {
  const expected = Object.entries(POSTER_PREDECODE_RECEIPT)
  return (
    isRecord(value) &&
    Object.keys(value).length === expected.length &&
    expected.every(([name, member]) => value[name] === member)
  )
}

export function validateVideoOverviewPosterPredecodeReceipt(
  { probe }: Pick<MeasuringOptions, 'probe'>,
  evidence: unknown,
  runIndex: number,
): readonly string[] {
  const script = asRecord(evidence)
  const path = `runs[${runIndex}].interactionScript.videoOverviewPosterPredecode`
  if (probe === 'video-overview-poster-predecode') {
    const isExact = isPredecodeReceipt(script['videoOverviewPosterPredecode'])
    return isExact ? [] : [`${path} must equal the anonymous predecode receipt`]
  }
  // Asks for the key and not for its value, so a receipt of null is refused as well under any
  // other probe.
  const isHeld = Object.hasOwn(script, 'videoOverviewPosterPredecode')
  return isHeld ? [`${path} is only permitted for its dedicated probe`] : []
}
