/*
 * Matches the pinned reference files with the assets of the run request and gives each one its
 * role for the request body. The two lists run in parallel, so compileReferences compares their
 * lengths before it reads them by position. It checks order and identity first, then the total
 * size, and only then finds the rule of each reference and holds the file against it. If the ratio
 * is to follow the source, the first image is measured as well. References are never reordered or
 * left out; a mismatch ends the compile.
 */
import { KINDS } from '#shared/models/cloud/model-preferences.ts'
import { displayedSize } from '#shared/models/inputs/input-constraints.ts'
import { MAX_REFERENCES, type ReferenceRule } from '#shared/models/inputs/input-profile.ts'
import { exact, fail, integer, oneOf, sha } from '#shared/models/protocols/run-v2/core.ts'
import { type PublicInputProfile, roles } from '#shared/models/protocols/run-v2/profile.ts'
import type { RequestReference } from '#shared/models/protocols/run-v2/request-body.ts'
import { list, text } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { FILE_FACT_KEYS } from '#main/media/inputs/media-metadata.ts'
import { checkImageFacts, cleanImageFacts } from '#main/generation/records/references/image-facts.ts'
import { areFrames, ruleOfSource, usesFrames } from './reference-roles.ts'
import type { PinnedReference, ResolvedReference, RunRequest } from '#main/generation/records/references/types.ts'

/** The reference image that fixes the ratio of the result, at its displayed size. */
export interface SourceAspect {
  readonly aspectRatio: string
  readonly sourceIndex: number
  readonly sha256: string
  readonly width: number
  readonly height: number
}

export interface ReferenceSources {
  readonly profile: PublicInputProfile
  readonly request: RunRequest
  readonly pinnedReferences: readonly PinnedReference[]
  /** Of the saved node. */
  readonly data: UnknownRecord
}

const REFERENCE_MODES = ['image_reference', 'video_reference', 'audio_reference', 'reference_any'] as const
/**
 * Bounds each side of the ratio after it has been reduced, not the size in pixels.
 */
const MAX_RATIO_TERM = 999

const otherIdentity = () => fail('REFERENCE_IDENTITY')
const outOfOrder = () => fail('REFERENCE_ORDER')
/**
 * Euclid's method; it needs whole numbers, which the integer checks in sourceAspect provide.
 */
const greatestCommonDivisor = (a: number, b: number): number => (b === 0 ? a : greatestCommonDivisor(b, a % b))

/** Listed sources come first, each after the one before it; unlisted ones follow. */
function checkOrder(referenceOrder: unknown, assets: readonly ResolvedReference[]): void {
  if (referenceOrder === undefined) return
  const readId = (nodeId: unknown) => text(nodeId, { maxLength: 512 }, outOfOrder)
  const order = list(referenceOrder, { max: 64, distinct: true }, readId, outOfOrder)
  let previous = -1
  for (const { sourceNodeId = '' } of assets) {
    const position = order.indexOf(sourceNodeId)
    if (position >= 0 && position <= previous) outOfOrder()
    // An unlisted source sets the mark to Infinity, so a listed one after it is refused. With the
    // order a, b the assets a, b, x pass, while b, a and x, a fail; a second asset from a fails
    // too, because its position equals the previous one.
    previous = position < 0 ? Infinity : position
  }
}

/** Answers the one role that the saved node allows, if it names one. */
function onlyRoleOf({ videoReferenceMode: mode, videoInputMode }: UnknownRecord, count: number): string | undefined {
  // Without a mode any role may follow. A mode needs at least one reference and cannot stand
  // beside videoInputMode; reference_any is a valid mode that still names no single role.
  if (!mode) return undefined
  if (!isOneOf(mode, REFERENCE_MODES)) return fail('UNMAPPED_PARAMETER')
  if (count === 0) fail('REFERENCE_ROLE')
  if (videoInputMode) fail('UNMAPPED_PARAMETER')
  return mode === 'reference_any' ? undefined : mode
}

function checkMeasure(value: unknown, applies: boolean): void {
  // A measure that applies is a whole number from 1 up. One that does not apply must be null, so
  // undefined is refused as well.
  if (applies) integer(value, 1)
  else if (value !== null) otherIdentity()
}

function checkPinned(reference: PinnedReference, asset: ResolvedReference, index: number): void {
  exact(reference, ['sourceIndex', 'sourceAssetId', 'assetId', 'kind', ...FILE_FACT_KEYS], ['imageFacts'])
  const { kind, sha256, width, height, imageFacts } = reference
  // The pinned entry must be the asset at the same position, of the same kind. The digests are
  // compared only if the asset has one; the form of the pinned digest is checked in either case.
  const isOfAsset =
    text(reference.sourceAssetId, { maxLength: 512 }, otherIdentity) === asset.id &&
    reference.sourceIndex === index &&
    kind === asset.type &&
    sha256 === (asset.contentSha256 ?? sha256)
  if (!isOfAsset) otherIdentity()
  sha(sha256)
  oneOf(kind, KINDS)
  integer(reference.sizeBytes, 1)
  // An image has width and height, a sound has only a duration, and a video has all three.
  checkMeasure(width, kind !== 'audio')
  checkMeasure(height, kind !== 'audio')
  checkMeasure(reference.durationMs, kind !== 'image')
  const facts = imageFacts && cleanImageFacts(imageFacts)
  // Image facts belong to images alone and must state the same width and height as the pinned
  // file.
  if (facts && (kind !== 'image' || facts.width !== width || facts.height !== height)) otherIdentity()
}

/** A limit of null is no limit. */
function fitsRule({ kind, mimeType, sizeBytes, width, height, durationMs }: PinnedReference, rule: ReferenceRule) {
  // The pixel count is multiplied as BigInt, so large sides are not rounded. BigInt throws on a
  // fraction, so checkPinned has to run first. Absent measures count as 0 and thus fit any limit.
  return (
    roles[rule.role] === kind &&
    rule.mimeTypes.includes(mimeType) &&
    sizeBytes <= rule.maxBytes &&
    (durationMs ?? 0) <= (rule.maxDurationMs ?? Infinity) &&
    BigInt(width ?? 0) * BigInt(height ?? 0) <= (rule.maxPixels ?? Infinity)
  )
}

export function sourceAspect(references: readonly PinnedReference[]): SourceAspect {
  // The first image counts, even if a video or a sound stands before it; without an image there is
  // nothing to measure.
  const image = references.find(({ kind }) => kind === 'image') ?? fail('SOURCE_DIMENSIONS_REQUIRED')
  const encoded = { width: integer(image.width, 1), height: integer(image.height, 1) }
  const { width, height } = displayedSize({ ...encoded, orientation: image.imageFacts?.orientation ?? 1 })
  // 1920 by 1080 share the divisor 120 and give 16:9. 1000 by 999 share only 1, so the term 1000
  // stays above the limit and the ratio is refused.
  const terms = [width, height].map((side) => side / greatestCommonDivisor(width, height))
  if (terms.some((term) => term > MAX_RATIO_TERM)) fail('SOURCE_DIMENSIONS_UNSUPPORTED')
  return { aspectRatio: terms.join(':'), sourceIndex: image.sourceIndex, sha256: image.sha256, width, height }
}

export function compileReferences({ profile, request, pinnedReferences: pinned, data }: ReferenceSources): {
  readonly references: readonly RequestReference[]
  readonly sourceAspect: SourceAspect | null
} {
  const { referenceAssets: assets = [], node } = request
  // Equal lengths are what make the lookup assets[index] below certain to find an entry.
  if (pinned.length !== assets.length || pinned.length > MAX_REFERENCES) otherIdentity()
  checkOrder(node.generationSettings?.referenceOrder, assets)
  const onlyRole = onlyRoleOf(data, pinned.length)
  pinned.forEach((reference, index) => checkPinned(reference, assets[index]!, index))
  // Summed after checkPinned has shown every size to be a whole number from 1 up. A total equal to
  // the limit still passes.
  const totalBytes = pinned.reduce((total, { sizeBytes }) => total + sizeBytes, 0)
  if (totalBytes > profile.inputLimits.maxTotalBytes) fail('INPUT_LIMIT')
  const takesFrames = profile.operation === 'video.generate' && usesFrames(request)
  if (takesFrames && !areFrames(pinned.map(({ kind }) => kind))) fail('REFERENCE_ROLE')

  const references = pinned.map((reference, index) => {
    // The rule depends on the position as well as on the kind, so the same file can get another
    // role elsewhere in the list.
    const rule = ruleOfSource(profile, request, reference.kind, index)
    if (!rule || !fitsRule(reference, rule)) return fail('REFERENCE_LIMIT')
    checkImageFacts(rule, reference.imageFacts)
    // A role named by the saved node does not choose the rule; it only refuses a reference whose
    // rule has another role.
    if (onlyRole && rule.role !== onlyRole) fail('REFERENCE_ROLE')
    return { assetId: reference.assetId, sha256: reference.sha256, role: rule.role }
  })
  // Measured only on request, so a run without images fails for lack of dimensions only if its
  // ratio is source. compileParameters puts the result in place of that word.
  return { references, sourceAspect: node.generationSettings?.aspectRatio === 'source' ? sourceAspect(pinned) : null }
}
