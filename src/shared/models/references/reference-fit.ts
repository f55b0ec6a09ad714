/*
 * Answers two questions about the references of a request: whether they can be spread over the
 * capacity pools, and which exclusion they break. For the first, each reference gets a list of
 * candidate pools, and a search with backtracking then tries to place them in order. For the
 * second, the request becomes a set of feature names that is compared with each constraint. Both
 * treat images as first and last frame in the first_last_frame mode.
 */
import { asList, isOneOf, isRecord, trimmedText, unique } from '#shared/kit/values.ts'
import { REFERENCE_MEDIA_KINDS, type CapacityPool, type ModelReferencePolicy } from './reference-policy.ts'

export interface ReferenceFeatures {
  readonly constraints?: unknown
  readonly inputMode?: string | null
  readonly referenceMode?: string | null
  readonly generateAudio?: boolean
  readonly referenceKinds?: readonly string[]
}

const FRAME_ROLES = ['first_frame', 'last_frame'] as const

/** For each reference, the positions of the pools that it may go to. */
function candidatePools(kinds: readonly string[], pools: readonly CapacityPool[], inputMode: unknown): number[][] {
  // Images are tied to frames only when both frame pools exist; otherwise any pool that accepts
  // images will do.
  const framesInOrder =
    trimmedText(inputMode) === 'first_last_frame' &&
    FRAME_ROLES.every((role) => pools.some((pool) => pool.role === role))
  const freeFrames = [...FRAME_ROLES]
  return kinds.map((kind) => {
    // An empty list makes the search fail, so an unknown kind never fits once there are pools.
    if (!isOneOf(kind, REFERENCE_MEDIA_KINDS)) return []
    // The first image gets first_frame, the second last_frame and a third 'none', a role that no
    // pool has, which leaves it without a place.
    const frame = framesInOrder && kind === 'image' ? (freeFrames.shift() ?? 'none') : undefined
    return pools.flatMap((pool, index) =>
      pool.acceptedKinds.has(kind) && (!frame || pool.role === frame) ? [index] : [],
    )
  })
}

/** Whether every reference finds a place so that no pool overflows and no required pool stays empty. */
export function referenceKindsSatisfyCapacityPools(
  kinds: readonly string[],
  { capacityPools: pools }: Pick<ModelReferencePolicy, 'capacityPools'>,
  inputMode?: string | null,
): boolean {
  // Without pools there is nothing to place, and even unknown kinds pass; the limits of the policy
  // are not looked at here.
  if (pools.length === 0) return true
  const candidates = candidatePools(kinds, pools, inputMode)
  // Usage counts that led nowhere. Each step adds exactly one to them, so their sum equals the
  // position reached and the counts alone identify a state.
  const failedStates = new Set<string>()

  function place(next: number, usage: readonly number[]): boolean {
    // Required pools can be judged only after the last reference. With no references at all, any
    // required pool makes the answer false.
    if (next === kinds.length) return pools.every((pool, index) => !pool.required || usage[index]! > 0)
    const state = usage.join()
    if (failedStates.has(state)) return false
    // Makes a new array each time, so going back to another candidate needs no undoing.
    const taking = (chosen: number) => usage.map((count, index) => (index === chosen ? count + 1 : count))
    const fits = candidates[next]!.some(
      (index) => usage[index]! < pools[index]!.limit && place(next + 1, taking(index)),
    )
    if (!fits) failedStates.add(state)
    return fits
  }

  return place(0, Array<number>(pools.length).fill(0))
}

function activeFeatures({
  inputMode,
  referenceMode,
  generateAudio,
  referenceKinds = [],
}: ReferenceFeatures): Set<string> {
  const mode = trimmedText(inputMode)
  const kinds = referenceKinds.map(trimmedText).filter((kind) => isOneOf(kind, REFERENCE_MEDIA_KINDS))
  // One image activates first_frame only, two or more activate both frames; in other modes no
  // frame is active.
  const frameCount = mode === 'first_last_frame' ? kinds.filter((kind) => kind === 'image').length : 0
  const features = [
    mode,
    mode === 'multi_shot' ? 'smart_storyboard' : '',
    trimmedText(referenceMode),
    generateAudio === true ? 'audio_output' : '',
    ...kinds.flatMap((kind) => [`${kind}_reference`, 'reference_any']),
    ...FRAME_ROLES.slice(0, frameCount),
  ]
  return new Set(features.filter(Boolean))
}

/** The active features of the first constraint that they break; empty when they break none. */
export function mutuallyExclusiveReferenceConflict(request: ReferenceFeatures): string[] {
  // A feature listed twice is counted once, so it cannot conflict with itself: at least two
  // different active features are needed.
  const active = activeFeatures(request)
  const conflicts = asList(request.constraints)
    .filter(isRecord)
    .filter((constraint) => trimmedText(constraint.type) === 'mutually_exclusive')
    .map((constraint) =>
      asList(constraint.features).map((feature) => trimmedText(isRecord(feature) ? feature.id : feature)),
    )
    .map((features) => unique(features).filter((feature) => active.has(feature)))
  return conflicts.find((features) => features.length > 1) ?? []
}
