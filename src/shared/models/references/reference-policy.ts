/*
 * Works out how many audio, image and video references a model takes, in which pools, and which
 * must be uploaded first. An allowance is drawn up from the published slots, the assistant's
 * limits or a legacy default, in that order of preference. It is then narrowed to the kinds of the
 * selected spec and capped by the total. The audio capability skips the slots and depends on the
 * spec alone.
 */
import { asList, asRecord, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { LEGACY_IMAGE_REFERENCE_LIMIT, VIDEO_REFERENCE_TOTAL_LIMIT } from './reference-limits.ts'

// Which reference media a model takes with its current choice. Malformed parts of a profile are skipped, never refused.

export const REFERENCE_MEDIA_KINDS = Object.freeze(['audio', 'image', 'video'] as const)

export type ReferenceMediaKind = (typeof REFERENCE_MEDIA_KINDS)[number]

export interface CapacityPool {
  readonly acceptedKinds: ReadonlySet<ReferenceMediaKind>
  readonly id: string
  readonly limit: number
  readonly required: boolean
  readonly role?: 'first_frame' | 'last_frame'
}

export interface ModelReferencePolicy {
  readonly acceptedKinds: ReadonlySet<ReferenceMediaKind>
  /**
   * Filled only when the profile publishes slots. In other cases it is empty, and the placement
   * check accepts everything.
   */
  readonly capacityPools: readonly CapacityPool[]
  /**
   * Each limit holds for its kind alone. Together they may exceed totalLimit, so a caller has to
   * check both.
   */
  readonly limits: Readonly<Record<ReferenceMediaKind, number>>
  readonly totalLimit: number
  /** The kinds that must be uploaded first and sent as addresses. */
  readonly requiresPublicUrl: Readonly<Record<ReferenceMediaKind, boolean>>
  readonly source: 'catalog' | 'spec' | 'legacy-fallback'
}

export interface ReferencePolicyInput {
  readonly capability?: string
  readonly capabilityProfile?: unknown
  readonly inputCapabilities?: unknown
  readonly inputLimits?: unknown
  readonly inputMode?: string | null
  readonly selectedSpec?: { readonly inputTypes?: readonly string[] } | null
}

/** A policy before it is narrowed to the spec's kinds and cut to its total. */
interface Allowance {
  readonly limitOf: (kind: ReferenceMediaKind) => number
  readonly needsPublicUrl: (kind: ReferenceMediaKind) => boolean
  readonly maxTotal: number
  readonly pools?: readonly CapacityPool[]
  readonly source: ModelReferencePolicy['source']
}

/**
 * The two extra members steer the calculation and are dropped before the pools leave this module.
 */
interface Slot extends CapacityPool {
  /**
   * True when the slot states no maxAssets and is not a frame, so its limit is a default and not a
   * declared capacity.
   */
  readonly isOpen: boolean
  readonly requiresPublicUrl: boolean
}

const KIND_OF_LEGACY_SLOT = new Map([
  ['first_frame', 'image'],
  ['last_frame', 'image'],
  ['image', 'image'],
  ['image_reference', 'image'],
  ['reference_image', 'image'],
  ['video', 'video'],
  ['video_reference', 'video'],
  ['reference_video', 'video'],
  ['audio', 'audio'],
  ['audio_reference', 'audio'],
  ['reference_audio', 'audio'],
])

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
/**
 * Turns 2.5, -1 or '3' into 0, so 0 stands for "no usable number" in all the callers.
 */
const positiveWhole = (value: unknown) =>
  typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : 0
const byKind = <Value>(of: (kind: ReferenceMediaKind) => Value) => ({
  audio: of('audio'),
  image: of('image'),
  video: of('video'),
})

/**
 * Gives the kinds in the fixed order and without duplicates, whatever the order of the tokens.
 * Unknown tokens such as 'text' disappear.
 */
function kindsAmong(tokens: unknown): ReferenceMediaKind[] {
  const listed = asList(tokens).map(trimmedText)
  return REFERENCE_MEDIA_KINDS.filter((kind) => listed.includes(kind))
}

export function resolveModelReferencePolicy(input: ReferencePolicyInput = {}): ModelReferencePolicy {
  const specTypes = asList(input.selectedSpec?.inputTypes)
  // At most one audio reference, and only when the selected spec lists audio; without a spec the
  // limit is 0.
  if (trimmedText(input.capability) === 'audio') {
    const takesAudio = kindsAmong(specTypes).includes('audio')
    const source = input.selectedSpec ? 'spec' : 'legacy-fallback'
    return finish(onlyOneKind('audio', takesAudio ? 1 : 0, source), REFERENCE_MEDIA_KINDS)
  }
  // An empty list of types does not narrow anything, while ['text'] narrows to no kind at all and
  // leaves every limit at 0.
  const kinds = specTypes.length > 0 ? kindsAmong(specTypes) : REFERENCE_MEDIA_KINDS
  const allowance = allowanceOf(input, kinds)
  return finish(specTypes.length > 0 ? { ...allowance, source: 'spec' } : allowance, kinds)
}

function allowanceOf(input: ReferencePolicyInput, kinds: readonly ReferenceMediaKind[]): Allowance {
  const capability = trimmedText(input.capability)
  const { inputSlots } = asRecord(input.capabilityProfile)
  // An empty array still counts as published slots and gives 0 references. Only a profile without
  // the array goes on to the cases below.
  if (Array.isArray(inputSlots)) {
    const isVideo = capability === 'video'
    const openLimit = isVideo ? VIDEO_REFERENCE_TOTAL_LIMIT : LEGACY_IMAGE_REFERENCE_LIMIT
    const slots = slotsOf(inputSlots, kinds, trimmedText(input.inputMode) === 'first_last_frame', openLimit)
    // Only video has a ceiling. For an image model, two slots of 6 give 12, above the default of 8
    // for open slots.
    return slotAllowance(slots, isVideo ? VIDEO_REFERENCE_TOTAL_LIMIT : Infinity)
  }
  if (capability === 'assistant')
    return assistantAllowance(asRecord(input.inputCapabilities), asRecord(input.inputLimits))
  // Video and unknown capabilities get 0 here: without slots they take no references.
  return onlyOneKind('image', capability === 'image' ? LEGACY_IMAGE_REFERENCE_LIMIT : 0, 'legacy-fallback')
}

function onlyOneKind(only: ReferenceMediaKind, limit: number, source: Allowance['source']): Allowance {
  return { limitOf: (kind) => (kind === only ? limit : 0), needsPublicUrl: () => true, maxTotal: limit, source }
}

function finish(allowance: Allowance, kinds: readonly ReferenceMediaKind[]): ModelReferencePolicy {
  // With 3 images, 8 videos and a maxTotal of 4 the sum is 11 and the total 4. The next line then
  // cuts videos to 4 and leaves images at 3.
  const totalLimit = Math.min(allowance.maxTotal, sum(kinds.map(allowance.limitOf)))
  const limits = byKind((kind) => (kinds.includes(kind) ? Math.min(allowance.limitOf(kind), totalLimit) : 0))
  return {
    acceptedKinds: new Set(REFERENCE_MEDIA_KINDS.filter((kind) => limits[kind] > 0)),
    capacityPools: allowance.pools ?? [],
    limits,
    totalLimit,
    requiresPublicUrl: byKind((kind) => limits[kind] > 0 && allowance.needsPublicUrl(kind)),
    source: allowance.source,
  }
}

function kindsOfSlot(entry: UnknownRecord, id: string): ReferenceMediaKind[] {
  // The sources in order of rank: accepts, then kind, then the slot's id. One that names no known
  // kind is passed over, so a slot with only an id such as 'first_frame' still takes images.
  const namings = [entry.accepts, [entry.kind], [KIND_OF_LEGACY_SLOT.get(id)]]
  return namings.map(kindsAmong).find((kinds) => kinds.length > 0) ?? []
}

function slotsOf(
  entries: readonly unknown[],
  kinds: readonly ReferenceMediaKind[],
  framesInOrder: boolean,
  openLimit: number,
): Slot[] {
  const seenIds = new Set<string>()
  return entries.flatMap((entry, index) => {
    if (!isRecord(entry)) return []
    // The number counts positions in the published list, malformed entries included, so the third
    // entry is slot-3 even if the second was skipped.
    const id = trimmedText(entry.id) || `slot-${index + 1}`
    if (seenIds.has(id)) return []
    // The id is taken before the slot proves usable, so a later entry with the same id is dropped
    // even when this one is dropped too.
    seenIds.add(id)
    const role = isOneOf(id, ['first_frame', 'last_frame']) ? id : undefined
    // With ordered frames, images may go only to the two frame slots. A slot for images and audio
    // then keeps just audio.
    const takesImages = !framesInOrder || role !== undefined
    const accepted = kindsOfSlot(entry, id).filter((kind) => kinds.includes(kind) && (kind !== 'image' || takesImages))
    // Presence decides, not validity: a maxAssets of 0, null or '3' closes the slot instead of
    // giving it the default.
    const hasOwnLimit = entry.maxAssets !== undefined
    const defaultLimit = role ? 1 : openLimit
    const slot: Slot = {
      acceptedKinds: new Set(accepted),
      id,
      limit: hasOwnLimit ? positiveWhole(entry.maxAssets) : defaultLimit,
      required: entry.required === true || (framesInOrder && role !== undefined),
      ...(role && { role }),
      isOpen: !hasOwnLimit && !role,
      requiresPublicUrl: entry.requiresPublicUrl === true,
    }
    return accepted.length > 0 && slot.limit > 0 ? [slot] : []
  })
}

/** Declared capacities add up; open slots only raise the result to their own limit. */
function capacityOf(slots: readonly Slot[]): number {
  // Declared slots of 6 and 6 beside an open one of 8 give 12, while 2 and 3 beside it give 8. The
  // first open slot is enough, since all of them share one limit.
  const declared = sum(slots.filter((slot) => !slot.isOpen).map((slot) => slot.limit))
  return Math.max(declared, slots.find((slot) => slot.isOpen)?.limit ?? 0)
}

function slotAllowance(slots: readonly Slot[], ceiling: number): Allowance {
  const taking = (kind: ReferenceMediaKind) => slots.filter((slot) => slot.acceptedKinds.has(kind))
  // Sorts a copy. The sort is stable, so slots keep their published order within each group, and
  // the placement search tries the open ones last.
  const openLast = [...slots].sort((a, b) => Number(a.isOpen) - Number(b.isOpen))
  return {
    limitOf: (kind) => capacityOf(taking(kind)),
    needsPublicUrl: (kind) => taking(kind).some((slot) => slot.requiresPublicUrl),
    maxTotal: Math.min(capacityOf(slots), ceiling),
    pools: openLast.map(({ acceptedKinds, id, limit, required, role }) => ({
      acceptedKinds,
      id,
      limit,
      required,
      ...(role && { role }),
    })),
    source: 'catalog',
  }
}

/**
 * A 0 does not mean "none" here: it is skipped like a missing value, and 8 applies when nothing
 * positive is left.
 */
const firstPositive = (...values: unknown[]) => values.map(positiveWhole).find(Boolean) ?? LEGACY_IMAGE_REFERENCE_LIMIT

function assistantAllowance(flags: UnknownRecord, limits: UnknownRecord): Allowance {
  return {
    limitOf(kind) {
      // The flag alone turns a kind on. It may be true or a string; with anything else the limits
      // are not read.
      if (flags[kind] !== true && typeof flags[kind] !== 'string') return 0
      const own = limits[kind]
      // A record for the kind is final. If its maxAssets is unusable the result is 8, even when
      // another member holds a number for this kind.
      if (isRecord(own)) return firstPositive(own.maxAssets)
      // Here maxAssets is read as a record by kind; as a plain number it serves as the total
      // instead.
      return firstPositive(asRecord(limits.maxAssets)[kind], own, limits[`${kind}MaxAssets`])
    },
    needsPublicUrl: (kind) =>
      asRecord(limits[kind]).requiresPublicUrl === true || asRecord(limits.requiresPublicUrl)[kind] === true,
    maxTotal: firstPositive(limits.totalLimit, limits.total, limits.maxAssets),
    source: 'catalog',
  }
}
