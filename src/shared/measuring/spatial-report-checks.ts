/*
 * Checks the spatial part of a finished report and the script record of each run, and gives back
 * faults as text. validateSpatialCanvasPerformanceCompletion first checks window, layout and
 * overview each by itself, then compares them with one another, then goes through the runs. The
 * comparisons stay silent where a number they need is missing, because the single checks before
 * them have told it. validateSpatialInteractionScript is a separate entry that takes one run's
 * record. Both give an empty list for options that are not spatial.
 */
import {
  asList,
  asRecord,
  finiteOr,
  isFiniteNumber,
  isOneOf,
  isRecord,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import type { MeasuringOptions } from './context.ts'
import {
  ASSISTANT_LENGTH_BUCKETS,
  CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS,
  CANVAS_PERFORMANCE_TRUE_OVERVIEW_PROBES,
  CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS,
  OVERVIEW_REJECTION_REASONS,
} from './ids.ts'
import type { PanGesture } from './spatial-evidence.ts'
import { checkFields, FIELD_CLASSES, RECT, type Tell, tellInto } from './spatial-fields.ts'
import { isSpatialCanvasPerformanceOptions } from './spatial-options.ts'
import {
  validateSpatialDetailBudget,
  validateSpatialInputStageReceipt,
  validateSpatialPhaseMetrics,
  validateSpatialRealInputSegments,
  validateVideoOverviewPosterPredecodeReceipt,
} from './spatial-run-checks.ts'

/** In pixels: sizes and places are rounded by the page and by the window. */
const TOLERANCE = 1
const { accepts: isPositive } = FIELD_CLASSES.positive
const { accepts: isDuration } = FIELD_CLASSES.duration

/**
 * A value that is no record gives one fault here, where checkFields alone would give one for each
 * of the four members.
 */
function validateAnonymousRect(value: unknown, path: string, tell: Tell): void {
  if (isRecord(value)) checkFields(value, path, RECT, tell)
  else tell(path, 'must be an anonymous rect')
}

export function validateSpatialWindowProfile(options: MeasuringOptions, value: unknown, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) return tell('windowProfile', 'must be present for 034 spatial measurements')
  const { id, displayWorkArea } = value
  if (!isOneOf(id, CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS)) tell('windowProfile.id', 'must use an approved profile')
  // Applies only when the launch named a profile; otherwise any approved id will do. An unknown id
  // can be told twice, once by each test.
  if (options.windowProfile && id !== options.windowProfile) {
    tell('windowProfile.id', 'must match the Main-selected profile')
  }
  const sizes = { contentWidth: 'positive', contentHeight: 'positive', devicePixelRatio: 'positive' } as const
  checkFields(value, 'windowProfile', sizes, tell)
  // Ends the checks, which is harmless only because the work area comes last.
  if (!isRecord(displayWorkArea)) return tell('windowProfile.displayWorkArea', 'must contain anonymous dimensions')
  checkFields(displayWorkArea, 'windowProfile.displayWorkArea', { width: 'positive', height: 'positive' }, tell)
}

function exceeds(inner: unknown, outer: unknown): boolean {
  const [{ width, height }, around] = [asRecord(inner), asRecord(outer)]
  const sizes = [width, height, around['width'], around['height']]
  // A size that is missing or not positive is already told by the rect checks, so no second fault
  // is made of it.
  if (!sizes.every(isPositive)) return false
  // Compares sizes only, not places, and without tolerance: a canvas 1280 wide fits a shell of
  // 1280, one of 1280.5 does not. `Number` is there for the compiler, as testing the array does
  // not narrow the four variables.
  return Number(width) > Number(around['width']) || Number(height) > Number(around['height'])
}

export function validateSpatialLayoutProfile(options: MeasuringOptions, value: unknown, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) return tell('layoutProfile', 'must be present for 034 spatial measurements')
  const { id, shellRect, effectiveCanvasRect, overlayWidths, assistantShape } = value
  if (!isOneOf(id, CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS)) tell('layoutProfile.id', 'must use an approved profile')
  if (options.layoutProfile && id !== options.layoutProfile) {
    tell('layoutProfile.id', 'must match the Main-selected profile')
  }
  validateAnonymousRect(shellRect, 'layoutProfile.shellRect', tell)
  validateAnonymousRect(effectiveCanvasRect, 'layoutProfile.effectiveCanvasRect', tell)
  if (exceeds(effectiveCanvasRect, shellRect)) tell('layoutProfile.effectiveCanvasRect', 'must not exceed shellRect')

  // The duration class is borrowed for its range, zero or more: a hidden overlay may be 0 wide,
  // which `positive` would refuse.
  const widths = { assistant: 'duration', sidebar: 'duration', totalReserved: 'duration' } as const
  if (isRecord(overlayWidths)) checkFields(overlayWidths, 'layoutProfile.overlayWidths', widths, tell)
  else tell('layoutProfile.overlayWidths', 'must be an anonymous numeric summary')

  if (!isRecord(assistantShape)) return tell('layoutProfile.assistantShape', 'must be anonymous')
  const counts = { attachmentCount: 'count', messageCount: 'count' } as const
  checkFields(assistantShape, 'layoutProfile.assistantShape', counts, tell)
  const { lengthBuckets } = assistantShape
  // An empty list passes, as a conversation without messages has no lengths.
  if (!Array.isArray(lengthBuckets) || !lengthBuckets.every((entry) => isOneOf(entry, ASSISTANT_LENGTH_BUCKETS))) {
    tell('layoutProfile.assistantShape.lengthBuckets', 'must use bounded anonymous buckets')
  }
}

function checkShellInWindow(window: unknown, layout: unknown, tell: Tell): void {
  const { shellRect } = asRecord(layout)
  if (!isRecord(window) || !isRecord(shellRect)) return
  // With a content width of 1440, a shell of 1441 passes and one of 1442 is told. A content size
  // that is no finite number counts as 0, so nearly any shell is then told as well.
  const isBeyond = (size: unknown, content: unknown) => isFiniteNumber(size) && size > finiteOr(content, 0) + TOLERANCE
  if (isBeyond(shellRect['width'], window['contentWidth']) || isBeyond(shellRect['height'], window['contentHeight'])) {
    tell('layoutProfile.shellRect', 'must fit inside the measured windowProfile content bounds')
  }
}

/**
 * `required` decides whether the evidence must exist and must fit. Evidence that is present is
 * checked for shape in either case.
 */
export function validateWholeWorldFit(value: unknown, required: boolean, errors: string[]): void {
  const tell = tellInto(errors)
  if (!isRecord(value)) {
    if (required) tell('wholeWorldFit', 'must be present for a true overview probe')
    return
  }
  const { worldBounds, targetViewport, fitsWholeWorld, rejectionReason } = value
  validateAnonymousRect(worldBounds, 'wholeWorldFit.worldBounds', tell)
  const viewport = { x: 'finite', y: 'finite', scale: 'positive' } as const
  if (isRecord(targetViewport)) checkFields(targetViewport, 'wholeWorldFit.targetViewport', viewport, tell)
  else tell('wholeWorldFit.targetViewport', 'must be present')
  checkFields(value, 'wholeWorldFit', { minProductZoom: 'positive', fitsWholeWorld: 'flag' }, tell)
  if (required && fitsWholeWorld !== true) {
    errors.push('true overview probes require wholeWorldFit.fitsWholeWorld=true')
  }
  // Not fitting is a valid outcome for a probe that does not require it, but it needs a reason
  // from the list. When the flag is neither true nor false, only the flag's own fault is told.
  if (fitsWholeWorld === false && !isOneOf(rejectionReason, OVERVIEW_REJECTION_REASONS)) {
    errors.push('invalid wholeWorldFit evidence must use a bounded rejectionReason')
  }
  // Null and undefined both count as no reason; an empty string does not.
  if (fitsWholeWorld === true && (rejectionReason ?? null) !== null) {
    errors.push('valid wholeWorldFit evidence must not retain a rejectionReason')
  }
}

/** Null unless all of them are there. */
function readNumbers(value: unknown, ...names: readonly string[]): readonly number[] | null {
  // The numbers come back in the order of the names, and checkWorldInCanvas picks them by
  // position.
  const numbers = names.map((name) => asRecord(value)[name])
  return numbers.every(isFiniteNumber) ? numbers : null
}

/** Along one axis, from the shell's edge. */
function isInside(world: readonly [number, number], area: readonly [number, number]): boolean {
  return world[0] >= area[0] - TOLERANCE && world[1] <= area[1] + TOLERANCE
}

function checkWorldInCanvas(fit: unknown, layout: unknown, errors: string[]): void {
  const { fitsWholeWorld, worldBounds, targetViewport } = asRecord(fit)
  const { shellRect, effectiveCanvasRect } = asRecord(layout)
  // Only a claim that the world fits can be contradicted by the geometry.
  if (fitsWholeWorld !== true) return
  const bounds = readNumbers(worldBounds, 'x', 'y', 'width', 'height')
  const viewport = readNumbers(targetViewport, 'scale', 'x', 'y')
  const shell = readNumbers(shellRect, 'x', 'y')
  const canvas = readNumbers(effectiveCanvasRect, 'x', 'y', 'width', 'height')
  if (!bounds || !viewport || !shell || !canvas) return
  // Axis 0 is x and axis 1 is y. In `bounds` and `canvas` the length stands two places after the
  // start; in `viewport` the scale comes first, which moves the offsets up by one.
  const isShown = [0, 1].every((axis) => {
    const [start, length, offset] = [bounds[axis]!, bounds[axis + 2]!, viewport[axis + 1]!]
    // The viewport counts from the shell's corner, while both rects share the page's coordinates,
    // so the shell's place is taken off. Shell x 100 and canvas x 300, 800 wide, give an area from
    // 200 to 1000. A world from -500, 2000 long, at scale 0.4 and offset 400, runs from 200 to
    // 1000 and fits; at offset 402 it ends at 1002, past the 1001 that the tolerance allows.
    const edge = canvas[axis]! - shell[axis]!
    const toScreen = (point: number) => point * viewport[0]! + offset
    return isInside([toScreen(start), toScreen(start + length)], [edge, edge + canvas[axis + 2]!])
  })
  if (!isShown) errors.push('wholeWorldFit targetViewport must fit inside layoutProfile.effectiveCanvasRect')
}

/** Of the whole report, as it will be written. */
export function validateSpatialCanvasPerformanceCompletion(
  options: MeasuringOptions,
  report: UnknownRecord,
): readonly string[] {
  if (!isSpatialCanvasPerformanceOptions(options)) return []
  const errors: string[] = []
  const { windowProfile, layoutProfile, wholeWorldFit, runs } = report
  validateSpatialWindowProfile(options, windowProfile, errors)
  validateSpatialLayoutProfile(options, layoutProfile, errors)
  // Runs after the two single checks, since it returns without a word when either record is
  // missing.
  checkShellInWindow(windowProfile, layoutProfile, tellInto(errors))
  validateWholeWorldFit(wholeWorldFit, isOneOf(options.probe, CANVAS_PERFORMANCE_TRUE_OVERVIEW_PROBES), errors)
  checkWorldInCanvas(wholeWorldFit, layoutProfile, errors)
  // The index goes into the path, so a fault of the second run begins with `runs[1].capture`. A
  // run without a capture is still passed on, with undefined for each of the three members.
  for (const [index, run] of asList(runs).entries()) {
    const { phaseMetrics, realInputSegments, detailBudget } = asRecord(asRecord(run)['capture'])
    const path = `runs[${index}].capture`
    validateSpatialPhaseMetrics(phaseMetrics, `${path}.phaseMetrics`, errors)
    validateSpatialRealInputSegments(realInputSegments, `${path}.realInputSegments`, errors)
    validateSpatialDetailBudget(detailBudget, `${path}.detailBudget`, errors)
  }
  return errors
}

/**
 * A missing or null probe gives `space-left`, the same default as an input request without a
 * gesture.
 */
export const panGestureOf = ({ probe }: { readonly probe?: MeasuringOptions['probe'] | null }): PanGesture =>
  probe === 'middle-button-input' ? 'middle' : 'space-left'

/** Of one run: what its script did. */
export function validateSpatialInteractionScript(
  options: MeasuringOptions,
  evidence: unknown,
  runIndex: number,
): readonly string[] {
  if (!isSpatialCanvasPerformanceOptions(options)) return []
  // Copied into an array of its own, because the checks below append to it. The poster faults
  // therefore come first.
  const errors = [...validateVideoOverviewPosterPredecodeReceipt(options, evidence, runIndex)]
  const tell = tellInto(errors)
  const path = `runs[${runIndex}].interactionScript`
  const { realInputViewportChanged, realInputPanGesture, realInputDispatch } = asRecord(evidence)
  // Strictly true: a script that left the member out is told too.
  if (realInputViewportChanged !== true) tell(`${path}.realInputViewportChanged`, 'must equal true')
  const gesture = panGestureOf(options)
  if (realInputPanGesture !== gesture) tell(`${path}.realInputPanGesture`, `must equal ${gesture}`)

  const dispatch = `${path}.realInputDispatch`
  // Without the record, neither receipts nor gap can be read, so one fault stands for all of them.
  if (!isRecord(realInputDispatch)) {
    tell(dispatch, 'must contain anonymous pan and zoom receipts')
    return errors
  }
  const { pan, zoom, interStageGapMs } = realInputDispatch
  validateSpatialInputStageReceipt(pan, 'pan', `${dispatch}.pan`, errors)
  validateSpatialInputStageReceipt(zoom, 'zoom', `${dispatch}.zoom`, errors)
  // The gap is recorded twice, beside the receipts and inside the zoom receipt, and both must be
  // the same number, without tolerance: 12.5 against 12.4 is told. They are compared only when
  // each is a valid duration. An infinite gap, which means there was no pan before the zoom,
  // already fails the first test.
  const served = asRecord(zoom)['interStageGapMs']
  if (!isDuration(interStageGapMs)) tell(`${dispatch}.interStageGapMs`, 'must be non-negative')
  else if (isDuration(served) && served !== interStageGapMs) {
    tell(`${dispatch}.interStageGapMs`, 'must match the zoom receipt')
  }
  return errors
}
