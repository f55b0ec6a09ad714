/*
 * Fixes what each image protocol offers in parameters, references and results, and checks profiles
 * against it. The order of `IMAGE_PROTOCOLS` is the base: `rankOf` turns it into numbers that
 * decide the fields, the ratios and which request can use which profile. `assertProfile` runs
 * `assertInputProfile` first and then picks the result check by the mark's protocol. Profiles
 * without a mark pass these checks untouched. The remaining functions deal with a node's saved
 * values, the choice among profiles and the agreement on a protocol.
 */
import { codedError } from '#shared/kit/errors.ts'
import { boolean, exactRecord, finiteNumber, oneOf, type Fail } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { ProtocolNegotiation } from '../inputs/input-constraints.ts'
import type {
  ImageControls,
  ImageProtocol,
  NumberDescriptor,
  ParameterDescriptor,
  ProfileInputs,
} from '../inputs/input-profile.ts'
import { assertImageOutputEnvelope, hasFixedGridResult, RESOLUTIONS, type ProfileResults } from './image-output.ts'

// A profile marked with `imageControls` promises exactly these parameters, references and results.

export const IMAGE_PROTOCOL_V1 = 'mj-imagine-v1'
export const IMAGE_PROTOCOL_V2 = 'mj-imagine-v2'
export const IMAGE_PROTOCOL_V3 = 'mj-imagine-v3'
export const IMAGE_PROTOCOL = 'mj-imagine-v4'

/** Oldest first. */
export const IMAGE_PROTOCOLS: readonly ImageProtocol[] = Object.freeze([
  IMAGE_PROTOCOL_V1,
  IMAGE_PROTOCOL_V2,
  IMAGE_PROTOCOL_V3,
  IMAGE_PROTOCOL,
])

export const V1_FIELDS = Object.freeze(['imageWeight', 'stylize', 'chaos', 'raw', 'seed'] as const)
export const FIELDS = Object.freeze([...V1_FIELDS, 'weird'] as const)

export type ControlField = (typeof FIELDS)[number]
export type NumberControl = Exclude<ControlField, 'raw'>
export type ControlValues = { readonly [Field in ControlField]?: Field extends 'raw' ? boolean : number }

/**
 * These are whole descriptors, not just ranges: `assertFixedDescriptor` compares a profile's
 * schema with them, so a changed default here makes existing profiles fail.
 */
export const NUMBER_CONTROLS: Readonly<Record<NumberControl, NumberDescriptor>> = Object.freeze({
  imageWeight: { type: 'number', min: 0, max: 3, precision: 2, default: 1 },
  stylize: { type: 'number', min: 0, max: 1000, precision: 0, default: 100 },
  chaos: { type: 'number', min: 0, max: 100, precision: 0, default: 0 },
  seed: { type: 'number', min: -1, max: 4_294_967_295, precision: 0, default: -1 },
  weird: { type: 'number', min: 0, max: 3000, precision: 0, default: 0 },
})

const FIXED_DESCRIPTORS = {
  ...NUMBER_CONTROLS,
  imageCount: { type: 'enum', values: [1], default: 1 },
  raw: { type: 'enum', values: [false, true], default: true },
} as const

const V1_RATIOS = Object.freeze(['1:1', '3:4', '4:3', '9:16', '16:9', '21:9'])
const RATIOS = Object.freeze([...V1_RATIOS, '3:2', '2:3', '5:4', '4:5'])
const SPEC_ID_OF_RESOLUTION = { '1K': 'standard', '2K': 'hd' }
const REFERENCE_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/webp']
const MIB = 1024 * 1024

const fail: Fail = () => {
  throw codedError('GENERATION_IMAGE_CONTROLS_INVALID')
}

/**
 * Ranks run from 1 to 4. An unknown protocol throws and doesn't become 0, the rank that
 * `preferredProfiles` keeps for unmarked profiles.
 */
const rankOf = (protocol: unknown) => IMAGE_PROTOCOLS.indexOf(oneOf(protocol, IMAGE_PROTOCOLS, fail)) + 1

export const hasImageControls = (profile: object): boolean => Object.hasOwn(profile, 'imageControls')
export const isImageProtocol = (value: unknown): value is ImageProtocol => isOneOf(value, IMAGE_PROTOCOLS)
export const namesResolution = (protocol: unknown): boolean => isOneOf(protocol, [IMAGE_PROTOCOL_V3, IMAGE_PROTOCOL])
export const fieldsFor = (protocol: unknown): readonly ControlField[] => (rankOf(protocol) === 1 ? V1_FIELDS : FIELDS)
export const ratiosFor = (protocol: unknown): readonly string[] => (rankOf(protocol) === 1 ? V1_RATIOS : RATIOS)

/** The controls of a run: `imageWeight` is among them only with image references. */
export function controlsOfRun(protocol: unknown, hasReferences: boolean): ControlField[] {
  return fieldsFor(protocol).filter((field) => hasReferences || field !== 'imageWeight')
}

export function supportsProtocol(requested: unknown, profileProtocol: unknown): boolean {
  // Both are tested first because `rankOf` throws on unknown values. A newer request can use an
  // older profile but not the reverse: v4 with v2 is 4 >= 2 and passes, v1 with v2 fails.
  return isImageProtocol(requested) && isImageProtocol(profileProtocol) && rankOf(requested) >= rankOf(profileProtocol)
}

export function readImageControls(value: unknown): ImageControls {
  const mark = exactRecord(value, ['protocol'], fail, ['resolution'])
  const protocol = oneOf(mark.protocol, IMAGE_PROTOCOLS, fail)
  // From v3 on a resolution is required; before that even the key is refused by the next line.
  if (namesResolution(protocol)) return { protocol, resolution: oneOf(mark.resolution, RESOLUTIONS, fail) }
  return 'resolution' in mark ? fail() : { protocol }
}

function assertFixedDescriptor(descriptor: unknown, expected: ParameterDescriptor): void {
  const record = exactRecord(descriptor, Object.keys(expected), fail)
  // The comparison by JSON text covers the arrays of values, and their order counts: `raw` with
  // [true, false] doesn't match [false, true].
  if (Object.entries(expected).some(([key, value]) => JSON.stringify(record[key]) !== JSON.stringify(value))) fail()
}

function assertParameters({ parameterSchema, referenceRules }: ProfileInputs, protocol: ImageProtocol): void {
  // A reference rule and `imageWeight` come together: a profile with one must have the other, and
  // without a rule the parameter may not appear.
  const fixed = ['imageCount', ...controlsOfRun(protocol, referenceRules.length > 0)] as const
  exactRecord(parameterSchema, ['aspectRatio', ...fixed], fail)
  for (const name of fixed) assertFixedDescriptor(parameterSchema[name], FIXED_DESCRIPTORS[name])
  const ratio = parameterSchema.aspectRatio
  // The ratio is the one parameter that a profile may narrow. Any selection from the protocol's
  // list will do, but an empty one or another type fails.
  const ratios = ratio?.type === 'enum' ? ratio.values : []
  if (ratios.length === 0 || !ratios.every((value) => isOneOf(value, ratiosFor(protocol)))) fail()
}

/**
 * Looks at the first rule alone, which is enough because `assertInputProfile` has already refused
 * a second. Without a rule the total may be at most 1 byte. With one, a missing `maxPixels` counts
 * as infinite and fails, so the limit has to be stated.
 */
function referencesFit({ referenceRules: [rule], inputLimits }: ProfileInputs): boolean {
  if (!rule) return inputLimits.maxReferences === 0 && inputLimits.maxTotalBytes <= 1
  const isOneToFour = (count: number) => count >= 1 && count <= 4
  return (
    rule.role === 'image_reference' &&
    rule.min === 1 &&
    isOneToFour(rule.max) &&
    rule.maxBytes <= 12 * MIB &&
    (rule.maxPixels ?? Infinity) <= 16_000_000 &&
    rule.mimeTypes.every((type) => REFERENCE_MEDIA_TYPES.includes(type)) &&
    isOneToFour(inputLimits.maxReferences) &&
    inputLimits.maxTotalBytes <= 48 * MIB
  )
}

export function assertInputProfile(profile: ProfileInputs): void {
  if (!hasImageControls(profile)) return
  const { protocol, resolution } = readImageControls(profile.imageControls)
  if (resolution && profile.specId !== SPEC_ID_OF_RESOLUTION[resolution]) fail()
  if (profile.operation !== 'image.generate' || profile.referenceRules.length > 1) fail()
  assertParameters(profile, protocol)
  // An ordinary run needs its own prompt, unlike an action profile, which has to allow an empty
  // one.
  if (profile.inputLimits.allowEmptyPrompt || !referencesFit(profile)) fail()
}

export function assertProfile(profile: ProfileInputs & ProfileResults): void {
  assertInputProfile(profile)
  const mark = profile.imageControls
  // A mark with a resolution is v3 or v4, and only v4 drops the grid. The older two carry no
  // resolution and fall to the fixed grid check.
  if (mark?.resolution) assertImageOutputEnvelope(profile, mark.resolution, mark.protocol === IMAGE_PROTOCOL)
  else if (mark && !hasFixedGridResult(profile)) fail()
}

/** True for a prompt that would carry native flags or addresses past the controls. */
export function promptIssue(prompt: unknown, protocol: string = IMAGE_PROTOCOL_V1): boolean {
  // A blank prompt is an issue from v2 on; under v1, also the default, this function lets it pass.
  if (typeof prompt !== 'string' || (protocol !== IMAGE_PROTOCOL_V1 && prompt.trim() === '')) return true
  // Matches anywhere and in either case, so '--AR 1:1' is refused, while '-- ar' with a space is
  // not.
  return /--[a-z]|https?:\/\/|data:|file:/i.test(prompt)
}

/** The control values saved in a node. Their ranges belong to the profile that the run is matched against. */
export function pickValues(settings: object): ControlValues {
  const entries = FIELDS.flatMap((field) => {
    // Reading the descriptor instead of the property means that a getter is refused without being
    // run. Inherited properties don't count, and an undefined value is left out of the result.
    const property = Object.getOwnPropertyDescriptor(settings, field)
    if (property && !('value' in property)) fail()
    const value: unknown = property?.value
    if (value === undefined) return []
    return [[field, field === 'raw' ? boolean(value, fail) : finiteNumber(value, {}, fail)] as const]
  })
  return Object.fromEntries(entries)
}

/** An image weight means nothing once the last reference is gone. */
export function referenceModePatch(
  settings: { readonly imageWeight?: unknown; readonly mjActionJson?: unknown },
  referenceCount: number,
): { readonly imageWeight?: undefined } {
  // A node with an action keeps its weight. Otherwise the patch holds the key with an undefined
  // value, to be told apart from the empty patch that changes nothing.
  const isLeftOver = referenceCount === 0 && settings.imageWeight !== undefined && settings.mjActionJson === undefined
  return isLeftOver ? { imageWeight: undefined } : {}
}

/** Only the profiles of the newest protocol among them; an unmarked profile is older than any marked one. */
export function preferredProfiles<Profile extends Pick<ProfileInputs, 'imageControls'>>(
  profiles: readonly Profile[],
): Profile[] {
  const ranks = profiles.map((profile) => (hasImageControls(profile) ? rankOf(profile.imageControls?.protocol) : 0))
  // With ranks 0, 2 and 2 the last two profiles remain; if all are unmarked, the highest is 0 and
  // all stay. The leading 0 keeps an empty list from giving -Infinity.
  const highest = Math.max(0, ...ranks)
  return profiles.filter((_, index) => ranks[index] === highest)
}

export function canConsumeImageControls(
  negotiation: ProtocolNegotiation & { readonly profileProtocol?: unknown },
): boolean {
  const { hasNewFields, generationProtocol, requestedProtocol, acknowledgedProtocol, profileProtocol } = negotiation
  // Without new fields nothing has to be agreed. A value that is neither true nor false counts as
  // a refusal.
  if (hasNewFields !== true) return hasNewFields === false
  return (
    generationProtocol === 'generation-run-v2' &&
    isImageProtocol(requestedProtocol) &&
    acknowledgedProtocol === requestedProtocol &&
    (profileProtocol === undefined || supportsProtocol(requestedProtocol, profileProtocol))
  )
}
