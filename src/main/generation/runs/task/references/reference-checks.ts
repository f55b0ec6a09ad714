/*
 * Checks the references of a request against what the chosen model accepts and reports each
 * problem as a coded issue. One pass over the list handles duplicates, kinds, sources and counts
 * per kind; the total follows, and video combinations are judged last, if nothing else was wrong.
 * The same validator serves before the uploads, when local files pass, and after them, when a
 * public address is required. Any issue empties the asset list, and the final step cuts each
 * accepted reference down to a fixed set of public fields.
 */
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { describeVideoCapabilityConflict } from '#shared/generation/capabilities/video-references.ts'
import {
  mutuallyExclusiveReferenceConflict,
  referenceKindsSatisfyCapacityPools,
} from '#shared/models/references/reference-fit.ts'
import {
  AUDIO_PRODUCTION_REFERENCE_MAX_BYTES,
  PUBLIC_UPLOAD_MAX_BYTES,
  REFERENCE_TOO_LARGE,
  uploadLimitInMegabytes,
} from '#shared/models/references/reference-limits.ts'
import { resolveModelReferencePolicy, type ModelReferencePolicy } from '#shared/models/references/reference-policy.ts'
import { asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { isGenericMimeType } from '#main/media/types/mime-types.ts'
import { lowerText, referencesOf, settingsOf, type RuntimeItem, type RuntimeRequest } from '../runtime-request.ts'
import {
  isMp3OrWavAudioReference,
  localReferenceMetadata,
  positiveSizeBytes,
  publicAssetUrl,
  referenceIdentity,
  referenceKind,
  referenceSizeBytes,
  runtimeReferenceMimeType,
  safeReferenceTitle,
  type RuntimeReferenceAsset,
} from './reference-facts.ts'

// Callers report only the first issue, so the order of the checks decides what the user reads.

export const REFERENCE_ERROR_CODES = Object.freeze({
  duplicate: 'CLIENT_REFERENCE_DUPLICATE',
  fileMissing: 'CLIENT_REFERENCE_FILE_MISSING',
  fileTooLarge: REFERENCE_TOO_LARGE,
  formatNotSupported: 'CLIENT_REFERENCE_FORMAT_NOT_SUPPORTED',
  limitExceeded: 'CLIENT_REFERENCE_LIMIT_EXCEEDED',
  publicUrlRequired: 'CLIENT_REFERENCE_PUBLIC_URL_REQUIRED',
  typeNotSupported: 'CLIENT_REFERENCE_TYPE_NOT_SUPPORTED',
})

/**
 * The index counts from 0. For a problem with one reference it is the place in the request's list;
 * for the total limit it is the place among the distinct references.
 */
export interface ReferenceIssue {
  readonly assetId: string
  readonly code: string
  readonly index: number
  readonly message: string
}

export interface ReferenceValidationResult {
  /** Empty whenever there is an issue. */
  readonly assets: readonly RuntimeReferenceAsset[]
  /**
   * The validator here fills it with one message per issue, in the same order.
   */
  readonly errors: readonly string[]
  readonly issues: readonly ReferenceIssue[]
  readonly policy: ModelReferencePolicy
}

interface CheckOptions {
  /** Only kinds, duplicates and counts are checked. */
  readonly skipSourceValidation?: boolean
  readonly requirePublicUrl?: boolean
  /**
   * Read by the video check alone, for the constraints on combinations.
   */
  readonly capabilityProfile?: UnknownRecord
}

/**
 * Holds the short key from the table above; issueOf swaps it for the public code.
 */
type Problem = readonly [code: keyof typeof REFERENCE_ERROR_CODES, message: string]

export const assistantNeedsAddress = (title: string, kind: MediaKind): string =>
  `${title} 是本地${CONTENT_KIND_LABELS[kind]}，当前助手理解需要公网 URL 或Nimbrel上传链路。`

/**
 * The reference may be undefined, as when a video mode requires images and the request brings
 * none.
 */
function issueOf(
  [code, message]: Problem,
  reference: RuntimeReferenceAsset | undefined,
  index: number,
): ReferenceIssue {
  return { assetId: trimmedText(reference?.id), code: REFERENCE_ERROR_CODES[code], index, message }
}

/**
 * Gathers the problems of one reference's file or address. Several can apply at once, except that
 * a lost source is reported alone, since its type and size say nothing more.
 */
function sourceProblems(
  reference: RuntimeReferenceAsset,
  title: string,
  kind: MediaKind,
  capability: string | undefined,
  { requirePublicUrl }: CheckOptions,
): Problem[] {
  const local = localReferenceMetadata(reference)
  const address = publicAssetUrl(reference)
  // With local metadata, its isMissing flag decides; without it, the reference has to have an
  // address.
  if (local ? local.isMissing : !address)
    return [['fileMissing', `${title} 的参考素材文件已失效，请重新选择素材后再生成。`]]
  const label = CONTENT_KIND_LABELS[kind]
  const mimeType = runtimeReferenceMimeType(reference, local)
  // An unknown size becomes 0, so it passes the size limits below.
  const size = referenceSizeBytes(reference, local) ?? 0
  const isAudioProduction = capability === 'audio' && kind === 'audio'
  const problems: Problem[] = []
  // 'video/mp4' on an image reference fails here. Generic types are left to the next check, so one
  // reference doesn't get both messages.
  if (!isGenericMimeType(mimeType) && !mimeType.startsWith(`${kind}/`)) {
    problems.push(['formatNotSupported', `${title} 的文件类型与${label}参考不一致，请换成正确格式后再生成。`])
  }
  // Before the uploads, a generic type is let through for a plain address, where there is no local
  // file to tell more.
  if (isGenericMimeType(mimeType) && (local || requirePublicUrl)) {
    problems.push(['formatNotSupported', `${title} 的素材格式无法识别，请换成常见${label}格式后再生成。`])
  }
  // Narrower than the kind check above: an ogg clip is audio and passes there, but is refused
  // here.
  if (isAudioProduction && !isMp3OrWavAudioReference(reference, address)) {
    problems.push(['formatNotSupported', '当前音频生产参考仅支持 mp3 / wav，请更换文件后再生成。'])
  }
  // The audio production limit takes the place of the general one, so a file gets at most one size
  // message.
  if (isAudioProduction && size > AUDIO_PRODUCTION_REFERENCE_MAX_BYTES) {
    problems.push(['fileTooLarge', '音频生产参考不能超过 7MB，请压缩后再生成。'])
  } else if (size > PUBLIC_UPLOAD_MAX_BYTES[kind]) {
    problems.push([
      'fileTooLarge',
      `${title} 超过${label}参考的 ${uploadLimitInMegabytes(kind)}MB 上传上限，请压缩后再生成。`,
    ])
  }
  // Applies after the uploads: a local file passes the first check without an address, but the
  // service couldn't reach it.
  if (requirePublicUrl && !address) {
    const isForAssistant = capability === 'assistant' && kind !== 'image'
    problems.push([
      'publicUrlRequired',
      isForAssistant
        ? assistantNeedsAddress(title, kind)
        : `${title} 上传后没有返回可用的公网 URL，请重新选择素材后再试。`,
    ])
  }
  return problems
}

function withKnownFacts(reference: RuntimeReferenceAsset): RuntimeReferenceAsset {
  const local = localReferenceMetadata(reference)
  // Absent facts are removed before the spread below, so an unknown size or address doesn't
  // overwrite what the reference already holds.
  const facts = { sizeBytes: referenceSizeBytes(reference, local), url: publicAssetUrl(reference) || undefined }
  return { ...reference, mimeType: runtimeReferenceMimeType(reference, local), ...withoutAbsent(facts) }
}

/**
 * Judges the references as a set and reports at most one issue, from the first rule that fails.
 */
function videoSemanticIssue(
  settings: UnknownRecord,
  references: readonly RuntimeReferenceAsset[],
  policy: ModelReferencePolicy,
  { capabilityProfile }: CheckOptions,
): ReferenceIssue[] {
  const inputMode = lowerText(settings.videoInputMode)
  const referenceKinds = references.map(referenceKind)
  const imageCount = referenceKinds.filter((kind) => kind === 'image').length
  // Picks the reference to point at, kept inside the list. Three images give min(3, 2) = 2, the
  // third one; an empty list gives min(0, -1) = -1, raised to 0.
  const index = Math.max(0, Math.min(imageCount, references.length - 1))
  if (inputMode === 'first_last_frame' && imageCount !== 2) {
    return [issueOf(['limitExceeded', '首尾帧需要 2 张有顺序的图片：首帧和尾帧。'], references[index], index)]
  }
  if (!referenceKindsSatisfyCapacityPools(referenceKinds, policy, inputMode)) {
    const message = '当前参考素材组合超过模型公开输入槽的联合容量，或缺少必需参考，请调整后再生成。'
    return [issueOf(['limitExceeded', message], references[imageCount] ?? references[0], index)]
  }
  // Sound counts as requested if any one of the three settings says so.
  const conflict = mutuallyExclusiveReferenceConflict({
    constraints: capabilityProfile?.constraints,
    inputMode,
    referenceMode: asText(settings.videoReferenceMode),
    referenceKinds,
    generateAudio:
      lowerText(settings.videoAudioMode) === 'audio' ||
      settings.audioEnabled === true ||
      settings.generateAudio === true,
  })
  // It takes at least two entries to make a conflict, so a single one is no issue.
  return conflict.length > 1
    ? [issueOf(['typeNotSupported', describeVideoCapabilityConflict(conflict)], references[0], 0)]
    : []
}

/**
 * Walks the references in request order while the map and the counts fill up, so the result for
 * one reference depends on those before it: the first of two equal ones is kept and the later one
 * is reported.
 */
export function validateRuntimeReferenceAssets(
  request: RuntimeRequest,
  capability: string | undefined,
  policy: ModelReferencePolicy,
  options: CheckOptions = {},
): ReferenceValidationResult {
  const byIdentity = new Map<string, RuntimeReferenceAsset>()
  const counts = { image: 0, video: 0, audio: 0 }

  function problemsOf(reference: RuntimeReferenceAsset, index: number): Problem[] {
    const title = safeReferenceTitle(reference, index)
    const kind = referenceKind(reference)
    const identity = referenceIdentity(reference, index)
    // Returns before counting, so a repeated picture doesn't use up the limit of its kind.
    if (byIdentity.has(identity)) return [['duplicate', `${title} 已经作为参考输入，请移除重复引用后再生成。`]]
    // Recorded before the kind is checked. An unsupported reference therefore still counts towards
    // the total, and a second copy of it is reported as a duplicate.
    byIdentity.set(identity, reference)
    if (!isMediaKind(kind) || !policy.acceptedKinds.has(kind)) {
      return [['typeNotSupported', `${title} 不是当前模型、线路或规格支持的参考类型，请移除后再生成。`]]
    }
    const problems = options.skipSourceValidation ? [] : sourceProblems(reference, title, kind, capability, options)
    // With a limit of 2, images three and four each get an issue and the first two get none. The
    // limit message follows the source problems, so a broken file is named first.
    counts[kind] += 1
    if (counts[kind] <= policy.limits[kind]) return problems
    return [
      ...problems,
      [
        'limitExceeded',
        `当前模型最多支持 ${policy.limits[kind]} 个${CONTENT_KIND_LABELS[kind]}参考，请移除多余素材后再生成。`,
      ],
    ]
  }

  const issues = referencesOf(request).flatMap((reference, index) =>
    problemsOf(reference, index).map((problem) => issueOf(problem, reference, index)),
  )
  // The map keeps the order of insertion, so this is the request's order without repeats.
  const distinct = [...byIdentity.values()]
  const { totalLimit } = policy
  // Points at the first reference too many: with a limit of 4 and six distinct ones, that is index
  // 4, the fifth.
  if (distinct.length > totalLimit) {
    issues.push(
      issueOf(
        ['limitExceeded', `当前模型最多支持 ${totalLimit} 个参考素材，请移除多余素材后再生成。`],
        distinct[totalLimit],
        totalLimit,
      ),
    )
  }
  // Runs just on a list without issues, because a combination can't be judged fairly while single
  // references are still refused. At this point the distinct list equals the request's list.
  if (issues.length === 0 && capability === 'video')
    issues.push(...videoSemanticIssue(settingsOf(request), distinct, policy, options))
  const accepted = issues.length > 0 ? [] : distinct
  // When sources weren't checked, the references go back as they came; otherwise the sizes, types
  // and addresses found are written onto copies.
  return {
    assets: options.skipSourceValidation ? accepted : accepted.map(withKnownFacts),
    errors: issues.map(({ message }) => message),
    issues,
    policy,
  }
}

export function runtimeReferencePolicy(
  { capability, cloud }: RuntimeItem,
  request: RuntimeRequest,
  specId: string,
): ModelReferencePolicy {
  // The input mode takes part, so the same model can accept different references in different
  // modes. A spec id that matches nothing leaves selectedSpec undefined.
  return resolveModelReferencePolicy({
    capability,
    capabilityProfile: cloud?.capabilityProfile,
    inputCapabilities: cloud?.inputCapabilities,
    inputMode: asText(settingsOf(request).videoInputMode),
    selectedSpec: cloud?.specs.find(({ id }) => id === specId.trim()),
  })
}

/** Before the uploads: local sources pass. */
export function preflightRuntimeReferenceAssets(
  request: RuntimeRequest,
  item: RuntimeItem,
  specId: string,
): ReferenceValidationResult {
  // Built from the same item, request and spec as the default policy after the uploads, so both
  // passes apply the same limits.
  const policy = runtimeReferencePolicy(item, request, specId)
  return validateRuntimeReferenceAssets(request, item.capability, policy, {
    capabilityProfile: item.cloud?.capabilityProfile,
  })
}

/** All that the service learns about a reference. */
function publicReferenceForm(reference: RuntimeReferenceAsset, index: number): RuntimeReferenceAsset {
  // Lists the outgoing fields by hand, so local paths, data URLs and bytes stay behind. Ids are
  // cut to 160 characters and cloud asset ids to 200; a reference without an id at index 2 is sent
  // as reference-3.
  return withoutAbsent({
    id: (asText(reference.id) || `reference-${index + 1}`).slice(0, 160),
    mimeType: reference.mimeType,
    sizeBytes: positiveSizeBytes(reference.sizeBytes),
    sourceNodeId: asText(reference.sourceNodeId) || undefined,
    title: safeReferenceTitle(reference, index),
    type: referenceKind(reference),
    url: publicAssetUrl(reference),
    cloudAssetId: trimmedText(reference.cloudAssetId).slice(0, 200) || undefined,
  })
}

/** After the uploads: every reference must have a public address. */
export function postflightRuntimeReferenceAssets(
  request: RuntimeRequest,
  item: RuntimeItem,
  specId: string,
  policy = runtimeReferencePolicy(item, request, specId),
): ReferenceValidationResult {
  const options = { capabilityProfile: item.cloud?.capabilityProfile, requirePublicUrl: true }
  const result = validateRuntimeReferenceAssets(request, item.capability, policy, options)
  // If there were issues, the list is already empty and the mapping does nothing; the issues and
  // errors pass through unchanged.
  return { ...result, assets: result.assets.map(publicReferenceForm) }
}
