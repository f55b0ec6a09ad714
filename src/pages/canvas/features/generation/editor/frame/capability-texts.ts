/*
 * Turns the input limits of a model's profiles into the texts of the editor. One path narrows the
 * profiles to a kind, spec and line and makes a card of what they accept and refuse; the other
 * measures a prompt against a single profile. The length check for runs builds on that measurement
 * and adds a fixed cap of its own.
 */
import { utf8Length } from '#primitives'
import { formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { MAX_INPUT_TEXT_LENGTH } from '#shared/generation/manual/manual-input.ts'
import type { ProfileInputs, ReferenceRole } from '#shared/models/inputs/input-profile.ts'
import { generationProfileParametersMatch } from '#shared/models/inputs/profile-matching.ts'
import { profilesOfSpec, type ProfileQuery } from '#shared/generation/selection/profiles.ts'
import { codePointLength, unique } from '#shared/kit/values.ts'

export interface CapabilityCard {
  readonly title: string
  readonly rows: readonly string[]
}

export interface PromptUsage {
  readonly label: string
  readonly over: boolean
}

/**
 * Roles left out here are shown under the general word that roleLabel falls back to.
 */
const ROLE_LABELS: Partial<Record<ReferenceRole, string>> = {
  image_reference: '图片',
  video_reference: '视频',
  audio_reference: '音频',
  first_frame: '首帧',
  last_frame: '尾帧',
}
const MODE_LABELS: Readonly<Record<string, string>> = {
  first_last_frame: '首尾帧',
  multi_shot: '自动分镜',
  extend_video: '视频续写',
}
/**
 * The order here is the order in which unsupported roles are listed on the card.
 */
const ROLES_OF_KIND: Readonly<Record<MediaKind, readonly ReferenceRole[]>> = {
  video: ['image_reference', 'video_reference', 'audio_reference', 'first_frame', 'last_frame'],
  image: ['image_reference'],
  audio: ['audio_reference'],
}

const roleLabel = (role: ReferenceRole) => ROLE_LABELS[role] ?? '参考'
/**
 * A rule with a maximum of 0 accepts nothing, so it counts as no rule and its role can end up
 * among the unsupported ones.
 */
const activeRules = ({ referenceRules }: ProfileInputs) => referenceRules.filter(({ max }) => max > 0)

function modeRow(profile: ProfileInputs): string {
  const rules = activeRules(profile)
  const mode = profile.parameterSchema.videoInputMode
  // The first match wins: a single audio rule goes before the mode, and the mode is judged by its
  // default value. A mode without a label falls through to the general headings.
  const heading =
    (rules.length === 1 && rules[0]!.role === 'audio_reference' && '音频参考') ||
    (mode?.type === 'enum' && MODE_LABELS[String(mode.default)]) ||
    (rules.length > 0 ? '参考素材' : '文字')
  if (rules.length === 0) return `${heading}：不使用参考素材`
  const counts = rules.map(({ role, max }) => `${roleLabel(role)} ${max}`).join(' │ ')
  return `${heading}：${counts}（合计 ≤ ${profile.inputLimits.maxReferences}）`
}

function limitRows(profile: ProfileInputs): string[] {
  const { maxTotalBytes, promptCharacters, maxPromptUtf8Bytes } = profile.inputLimits
  // Durations are kept in milliseconds and shown in seconds, so 15000 reads as 15. A missing or
  // zero duration leaves that part out.
  const perFile = activeRules(profile).map(
    ({ role, maxBytes, maxDurationMs }) =>
      `${roleLabel(role)}单文件 ≤ ${formatFileSize(maxBytes)}${maxDurationMs ? ` │ ≤ ${maxDurationMs / 1000} 秒` : ''}`,
  )
  return [
    ...perFile,
    ...(perFile.length > 0 ? [`参考文件合计 ≤ ${formatFileSize(maxTotalBytes)}`] : []),
    `提示词 ≤ ${promptCharacters ? `${promptCharacters.max} 字符 │ ` : ''}${maxPromptUtf8Bytes} UTF-8 字节`,
  ]
}

/**
 * True only if the sole allowed value is true. A profile that also allows silence, or has no such
 * parameter, does not qualify.
 */
const alwaysHasSound = ({ parameterSchema: { audioEnabled } }: ProfileInputs) =>
  audioEnabled?.type === 'enum' && audioEnabled.values.length === 1 && audioEnabled.values[0] === true

export function describeCapabilityProfile(
  { title, generationInputHints }: { readonly title: string; readonly generationInputHints?: unknown },
  { kind, specId, lineId, parameters }: Pick<ProfileQuery, 'kind' | 'specId' | 'lineId' | 'parameters'>,
): CapabilityCard {
  // Missing hints mean that the catalogue says nothing, which is told apart from hints in which no
  // profile fits.
  if (generationInputHints === undefined) return { title, rows: ['当前目录未提供详细能力限制'] }
  const matching = profilesOfSpec(generationInputHints, specId, lineId).filter(
    (profile) =>
      profile.operation.startsWith(`${kind}.`) &&
      generationProfileParametersMatch(profile, parameters, ['videoInputMode']),
  )
  if (matching.length === 0) return { title, rows: ['当前规格或参数没有匹配的能力配置'] }
  // Serves as a key for comparing profiles by what they accept. Those that differ only in other
  // fields share one key and so give one mode row.
  const intakeOf = ({ parameterSchema, referenceRules, inputLimits }: ProfileInputs) =>
    JSON.stringify([parameterSchema.videoInputMode, referenceRules, inputLimits])
  const distinct = [...new Map(matching.map((profile) => [intakeOf(profile), profile])).values()]
  // Roles are gathered over all matching profiles, so one is called unsupported only if none of
  // them takes it.
  const activeRoles = new Set(matching.flatMap(activeRules).map(({ role }) => role))
  const unsupported = ROLES_OF_KIND[kind].filter((role) => !activeRoles.has(role))
  // Modes with the same limits would repeat the same lines, hence the second pass for duplicates
  // over the limit rows.
  const rows = [...distinct.map(modeRow), ...unique(distinct.flatMap(limitRows))]
  if (unsupported.length > 0) rows.push(`不支持：${unsupported.map(roleLabel).join('、')}`)
  // every is true for an empty list, but the return above has already dealt with that case.
  if (matching.every(alwaysHasSound)) rows.push('音轨：固定有声')
  return { title, rows }
}

export function measurePromptUsage(
  profile: Pick<ProfileInputs, 'inputLimits'> | undefined,
  prompt: string,
): PromptUsage {
  // Outer spaces are not counted. Characters are code points, so an emoji such as 😀 is 1 character
  // but 4 bytes.
  const text = prompt.trim()
  const characters = codePointLength(text)
  if (!profile) return { label: `${characters} 字符`, over: false }
  const { promptCharacters, maxPromptUtf8Bytes } = profile.inputLimits
  const bytes = utf8Length(text)
  const overBytes = bytes > maxPromptUtf8Bytes
  const byteLabel = `${bytes} / ${maxPromptUtf8Bytes} UTF-8 字节`
  // Without a character limit the bytes are the label. With one, bytes are added only once they
  // are exceeded, so the label shows why a prompt within its character limit is over. Reaching a
  // limit exactly is still allowed.
  if (!promptCharacters) return { label: byteLabel, over: overBytes }
  return {
    label: `${characters} / ${promptCharacters.max} 字符${overBytes ? ` │ ${byteLabel}` : ''}`,
    over: overBytes || characters > promptCharacters.max,
  }
}

/** No run takes a longer text, whatever the catalogue says of its model. */
export const isPromptTooLong = (profile: Parameters<typeof measurePromptUsage>[0], prompt: string): boolean =>
  prompt.length > MAX_INPUT_TEXT_LENGTH || measurePromptUsage(profile, prompt).over
