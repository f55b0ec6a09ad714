// Are media given up when the view leaves them, and back soon after it returns? Nothing here throws.
import { asList, asRecord, isFiniteNumber, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'

const MEDIA_ACTIVITY_LEVELS = ['active', 'visible', 'near', 'offscreen'] as const
const MEDIA_VIEWPORT_ACTIVITY_LEVELS = ['visible', 'near', 'offscreen'] as const
const KINDS: readonly MediaKind[] = ['audio', 'image', 'video']
const COUNTED = [...KINDS, 'total'] as const
const FIGURES = ['elements', 'playing', 'ready', 'recognizable'] as const
/** Media may be given up this much after the view has left them. */
export const LEAST_OBSERVATION_DELAY_MS = 500
export const MEDIA_RECOVERY_LIMIT_MS = 500

type Counts = Readonly<Record<(typeof COUNTED)[number], number>>

const isCount = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
const finiteNumberOrNull = (value: unknown): number | null => (isFiniteNumber(value) ? value : null)

/**
 * A total that is not the sum of its three kinds makes the record invalid; so does a missing,
 * negative or fractional count.
 */
function isValidMediaDomCounts(value: unknown): value is Counts {
  const { audio, image, video, total } = asRecord(value)
  return [audio, image, video, total].every(isCount) && total === Number(audio) + Number(image) + Number(video)
}

const isWithin = (counts: Counts, limit: Counts) => COUNTED.every((name) => counts[name] <= limit[name])

type Figures = Readonly<Record<(typeof FIGURES)[number], Counts>>

/**
 * Recognizable media are not held against the elements here, because a video may count by its
 * poster; `isValidNodeEntry` sets that limit for each node.
 */
function hasConsistentFigures(value: unknown): value is Figures {
  const figures = asRecord(value)
  if (!FIGURES.every((name) => isValidMediaDomCounts(figures[name]))) return false
  const { elements, playing, ready } = figures as unknown as Figures
  return isWithin(playing, elements) && isWithin(ready, elements)
}

/** A video can be recognized by its poster, which is a picture. */
function isValidNodeEntry(entry: unknown): entry is Figures {
  if (!hasConsistentFigures(entry)) return false
  const { elements, recognizable } = entry
  // A node is listed only if it has elements, and counts at most once for each kind. One image
  // element, no video element and `recognizable.video` 1 is valid; without the image element it is
  // not.
  return (
    elements.total > 0 &&
    KINDS.every((kind) => recognizable[kind] <= 1) &&
    recognizable.image <= elements.image &&
    recognizable.audio <= elements.audio &&
    recognizable.video <= elements.image + elements.video
  )
}

/** The levels of all nodes, by their ids; null for a summary that contradicts itself. */
function readActivity(summary: unknown, expectedNodeCount: number): ReadonlyMap<unknown, UnknownRecord> | null {
  const { counts, nodes } = asRecord(summary)
  if (!Array.isArray(nodes) || nodes.length !== expectedNodeCount) return null
  const entries = nodes.map(asRecord)
  // Level and view level must agree unless the node is active: active with offscreen is valid,
  // near with visible is not.
  const isLeveled = entries.every(
    ({ nodeId, level, viewportLevel }) =>
      typeof nodeId === 'string' &&
      nodeId !== '' &&
      isOneOf(level, MEDIA_ACTIVITY_LEVELS) &&
      isOneOf(viewportLevel, MEDIA_VIEWPORT_ACTIVITY_LEVELS) &&
      (level === 'active' || level === viewportLevel),
  )
  // Each level needs its count even when no node has it, since a missing count does not equal 0.
  const isCounted = MEDIA_ACTIVITY_LEVELS.every(
    (level) => asRecord(counts)[level] === entries.filter((entry) => entry['level'] === level).length,
  )
  // Equal ids fall together in the map, so a duplicate shows as a size below the expected count.
  const byId = new Map(entries.map((entry) => [entry['nodeId'], entry]))
  return isLeveled && isCounted && byId.size === expectedNodeCount ? byId : null
}

function isValidMediaDomSnapshot(snapshot: unknown, activity: ReadonlyMap<unknown, UnknownRecord>): boolean {
  const { nodes } = asRecord(snapshot)
  if (!Array.isArray(nodes) || !hasConsistentFigures(snapshot)) return false
  // The snapshot may list fewer nodes than the activity, but each only once and none that the
  // activity lacks.
  const ids = new Set(nodes.map((entry) => asRecord(entry)['nodeId']))
  if (ids.size !== nodes.length || ![...ids].every((id) => activity.has(id)) || !nodes.every(isValidNodeEntry)) {
    return false
  }
  const entries: readonly Figures[] = nodes
  // Two nodes with 1 and 2 image elements need `elements.image` 3 in the snapshot. An empty list
  // therefore needs zeros throughout.
  return FIGURES.every((figure) =>
    COUNTED.every((name) => entries.reduce((sum, entry) => sum + entry[figure][name], 0) === snapshot[figure][name]),
  )
}

function hasVisibleRecognizableMedia(
  activity: ReadonlyMap<unknown, UnknownRecord>,
  snapshot: unknown,
  kind: MediaKind,
): boolean {
  // Joins snapshot and activity by node id. The view level decides, not the level, so an active
  // node that lies out of view does not count.
  return asList(asRecord(snapshot)['nodes']).some((entry) => {
    const { nodeId, recognizable } = asRecord(entry)
    return Number(asRecord(recognizable)[kind]) > 0 && activity.get(nodeId)?.['viewportLevel'] === 'visible'
  })
}

/**
 * Keeps two questions apart: whether the evidence is free of contradiction, and whether it shows
 * the wanted behavior. A well-formed part can still fail.
 */
interface PartOutcome {
  readonly isWellFormed: boolean
  readonly hasPassed: boolean
}

const ILL_FORMED: PartOutcome = { isWellFormed: false, hasPassed: false }

function readOffscreenIdle(value: unknown, expectedNodeCount: number): PartOutcome {
  const { passed, observationDelayMs, expectedNodeCount: claimedCount, activity, dom } = asRecord(value)
  const levels = readActivity(activity, expectedNodeCount)
  // A missing delay is read as 0 and so falls short. Only the type of `passed` is checked here;
  // its value is compared in `readMediaLifecycleEvidence`.
  const isWellFormed =
    typeof passed === 'boolean' &&
    (finiteNumberOrNull(observationDelayMs) ?? 0) >= LEAST_OBSERVATION_DELAY_MS &&
    claimedCount === expectedNodeCount &&
    levels !== null &&
    isValidMediaDomSnapshot(dom, levels)
  if (!isWellFormed) return ILL_FORMED
  // An active node fails this even when it is out of view.
  const isAway = [...levels.values()].every(
    ({ level, viewportLevel }) => level === 'offscreen' && viewportLevel === 'offscreen',
  )
  // Nothing plays where there is no element.
  return { isWellFormed, hasPassed: isAway && (dom as Figures).elements.total === 0 }
}

function readRecovery(value: unknown, expectedNodeCount: number): PartOutcome {
  const { passed, timedOut, recoveryMs, activity, dom } = asRecord(value)
  const levels = readActivity(activity, expectedNodeCount)
  const time = finiteNumberOrNull(recoveryMs)
  // There must be either a time or a timeout, not both. 640 ms without a timeout is well-formed
  // and fails the limit; null with a timeout is well-formed and fails too.
  const isWellFormed =
    typeof passed === 'boolean' &&
    typeof timedOut === 'boolean' &&
    timedOut === (time === null) &&
    (time ?? 0) >= 0 &&
    levels !== null &&
    isValidMediaDomSnapshot(dom, levels)
  if (!isWellFormed) return ILL_FORMED
  const isInTime = time !== null && time <= MEDIA_RECOVERY_LIMIT_MS
  // One node in view is enough for each kind, but a canvas without, say, audio cannot pass.
  return { isWellFormed, hasPassed: isInTime && KINDS.every((kind) => hasVisibleRecognizableMedia(levels, dom, kind)) }
}

/** What the evidence shows; it is well-formed only if the page's own verdicts say the same. */
export function readMediaLifecycleEvidence(evidence: unknown, expectedNodeCount: number) {
  const { offscreenIdle, recovery } = asRecord(evidence)
  const offscreen = readOffscreenIdle(offscreenIdle, expectedNodeCount)
  const recovered = readRecovery(recovery, expectedNodeCount)
  // A page that reports its own failure correctly agrees here; a wrong claim in either direction
  // does not.
  const agrees = (part: unknown, { isWellFormed, hasPassed }: PartOutcome) =>
    isWellFormed && isRecord(part) && part['passed'] === hasPassed
  return {
    offscreenPassed: offscreen.hasPassed,
    recoveryPassed: recovered.hasPassed,
    wellFormed: agrees(offscreenIdle, offscreen) && agrees(recovery, recovered),
  }
}

export function validateMediaLifecycleCompletion(
  runs: unknown,
  verdicts: unknown,
  expectedNodeCount: number,
): readonly string[] {
  if (!Array.isArray(runs)) return ['runs must be an array before validating media lifecycle evidence']
  // Evidence missing from a run reads as ill-formed and not passed, so it also turns both expected
  // verdicts to fail.
  const read = runs.map((run) => readMediaLifecycleEvidence(asRecord(run)['mediaLifecycle'], expectedNodeCount))
  const tellVerdict = (name: string, passed: readonly boolean[]) => {
    // One failed run fails the verdict. With no runs the expected verdict is pass, so the number
    // of runs is not judged here.
    const expected = passed.includes(false) ? 'fail' : 'pass'
    return asRecord(verdicts)[name] === expected ? [] : [`verdicts.${name} must equal ${expected}`]
  }
  return [
    ...read.flatMap(({ wellFormed }, index) =>
      wellFormed
        ? []
        : [`runs[${index}].mediaLifecycle must contain internally consistent offscreen and recovery evidence`],
    ),
    ...tellVerdict(
      'offscreenMediaIdle',
      read.map(({ offscreenPassed }) => offscreenPassed),
    ),
    ...tellVerdict(
      'mediaRecoveryWithin500Ms',
      read.map(({ recoveryPassed }) => recoveryPassed),
    ),
  ]
}
