/*
 * Splits a prompt at its first "--" flag: the text before it stays as the prompt, and the rest
 * becomes typed settings, checked against the model's profile. applyMidjourneyPromptParameters
 * takes out the seeded reference lines, has parseMidjourneyPromptParameters read the remainder,
 * and merges the result into a copy of the draft. One bad flag makes the whole parse invalid, so
 * the settings are taken over together or not at all.
 */
import { promptWithoutSeededLines, seededReferenceLines } from '#shared/canvas/resources/prompt-seeds.ts'
import type { ImageNodeData } from '#shared/canvas/types.ts'
import type { ParameterValue, ProfileInputs } from '#shared/models/inputs/input-profile.ts'
import { numberFits } from '#shared/models/inputs/parameter-values.ts'
import { IMAGE_PROTOCOL, isImageProtocol } from '#shared/models/midjourney/image-controls.ts'
import type { ImageComposerDraft } from './image-draft.ts'

// Native parameters at the end of a prompt, such as "--ar 16:9", become settings of the node.

export type ControlsProfile = Pick<ProfileInputs, 'imageControls' | 'parameterSchema'>
type Parameters = Readonly<Record<string, ParameterValue>>
/** A value set by hand wins over the prompt's; one that is undefined has the flag ignored. */
type ExplicitValues = Readonly<Record<string, ParameterValue | undefined>>

export interface ParameterParse {
  /**
   * With 'none' the body is the text as it came in. With 'invalid' the body is the whole text too,
   * the parameters are empty and the issue says why.
   */
  readonly kind: 'none' | 'invalid' | 'valid'
  /** The prompt without its parameters. */
  readonly body: string
  readonly parameters: Parameters
  readonly issue: string
}

const KEY_OF_FLAG = new Map([
  ['ar', 'aspectRatio'],
  ['aspect', 'aspectRatio'],
  ['iw', 'imageWeight'],
  ['s', 'stylize'],
  ['stylize', 'stylize'],
  ['c', 'chaos'],
  ['chaos', 'chaos'],
  ['w', 'weird'],
  ['weird', 'weird'],
  ['raw', 'raw'],
  ['seed', 'seed'],
  ['v', 'version'],
  ['version', 'version'],
])
/**
 * The lookbehind wants a blank or the start before the dashes, so "well--known" holds no flag. The
 * optional "=" is part of the match, which makes "--ar=16:9" and "--ar 16:9" read alike.
 */
const FLAG = /(?<=^|\s)--([a-z][a-z0-9-]*)=?/gi
const MAX_FLAGS = 32
const MAX_LENGTH = 32_768
const VERSION = '8.2'

interface Flag {
  readonly key: string
  readonly name: string
  readonly text: string
}

type Reading = { readonly value?: ParameterValue; readonly issue?: string }

/**
 * A version never becomes a setting: the matching one yields an empty reading and is dropped from
 * the prompt, while others raise an issue.
 */
function readVersion({ name, text }: Flag, { imageControls }: ControlsProfile): Reading {
  if (text === '') return { issue: `参数 --${name} 缺少版本号。` }
  if (imageControls?.protocol !== IMAGE_PROTOCOL) return { issue: `当前模型的版本由模型选择器确定，请删除 --${name}。` }
  return text === VERSION ? {} : { issue: `提示词版本与当前 MJ ${VERSION} 不一致，请删除 --${name} 或选择对应模型。` }
}

function readValue({ key, name, text }: Flag, isNumber: boolean): Reading {
  if (key === 'raw') {
    // A bare --raw means true. Words after it, as in "--raw a cat", are taken for its value and
    // refused.
    const word = text.toLowerCase() || 'true'
    return word === 'true' || word === 'false'
      ? { value: word === 'true' }
      : { issue: '参数 --raw 只能单独使用，或填写 true / false。' }
  }
  if (text === '') return { issue: `参数 --${name} 缺少${key === 'aspectRatio' ? '比例，例如 16:9' : '数值'}。` }
  if (!isNumber) return { value: text }
  // Stricter than Number(), which would also accept "1e3" or "0x10". Text typed after a number, as
  // in "100 a cat", fails here and gets the hint to put the description first.
  return /^-?\d+(?:\.\d+)?$/.test(text)
    ? { value: Number(text) }
    : { issue: `参数 --${name} 需要一个数字；画面描述请写在参数之前。` }
}

function readFlag(flag: Flag, profile: ControlsProfile, explicit: ExplicitValues): Reading {
  const { key, name } = flag
  if (key === 'version') return readVersion(flag, profile)
  // An own key that holds undefined drops the flag before the schema is looked at, so even a
  // parameter that the model lacks raises no issue.
  if (Object.hasOwn(explicit, key) && explicit[key] === undefined) return {}
  const rule = profile.parameterSchema[key]
  if (!rule && key === 'imageWeight') return { issue: '参数 --iw 需要参考图，请连接可用图片后再设置参考强度。' }
  if (!rule) return { issue: `当前模型未开放参数 --${name}。` }
  // A value set by hand replaces the flag's text unread, but still has to pass the rule below.
  const reading = explicit[key] === undefined ? readValue(flag, rule.type === 'number') : { value: explicit[key] }
  if (reading.value === undefined) return reading
  if (rule.type === 'number') {
    return numberFits(reading.value, rule)
      ? reading
      : { issue: `参数 --${name} 的范围是 ${rule.min}–${rule.max}，最多 ${rule.precision} 位小数。` }
  }
  if (rule.type === 'enum' && rule.values.includes(reading.value)) return reading
  return { issue: `参数 --${name} 的可用值：${rule.type === 'enum' ? rule.values.join('、') : '请在参数区选择'}。` }
}

const invalid = (body: string, issue: string): ParameterParse => ({ kind: 'invalid', body, parameters: {}, issue })

export function parseMidjourneyPromptParameters(
  text: string,
  profile: ControlsProfile | undefined,
  explicit: ExplicitValues = {},
): ParameterParse {
  const none: ParameterParse = { kind: 'none', body: text, parameters: {}, issue: '' }
  if (!profile || !isImageProtocol(profile.imageControls?.protocol)) return none
  // A lone "--" at the end does not match FLAG, so it needs its own check; otherwise it would stay
  // in the body or end up in the value of the last flag.
  if (/(?:^|\s)--$/.test(text.trimEnd())) return invalid(text, 'MJ 参数尚未填写完整，例如 --ar 16:9。')
  const matches = [...text.matchAll(FLAG)]
  if (!matches[0]) return none
  if (matches.length > MAX_FLAGS || text.length > MAX_LENGTH)
    return invalid(text, 'MJ 参数输入过长，请减少参数后再试。')

  const flags = new Map<string, Flag>()
  for (const [position, match] of matches.entries()) {
    const name = match[1]!.toLowerCase()
    const key = KEY_OF_FLAG.get(name)
    if (!key) return invalid(text, `当前模型不支持参数 --${name.slice(0, 40)}，请移除该参数。`)
    // A value runs up to the next flag or the end of the text. Aliases share a key and the last
    // one wins: "--s 100 --stylize 200" leaves stylize at "200", and the 100 is never checked.
    flags.set(key, { key, name, text: text.slice(match.index + match[0].length, matches[position + 1]?.index).trim() })
  }
  const parameters: Record<string, ParameterValue> = {}
  for (const flag of flags.values()) {
    const { value, issue } = readFlag(flag, profile, explicit)
    if (issue) return invalid(text, issue)
    if (value !== undefined) parameters[flag.key] = value
  }
  return { kind: 'valid', body: text.slice(0, matches[0].index).trimEnd(), parameters, issue: '' }
}

export interface AppliedParameters {
  readonly parse: ParameterParse
  readonly draft: ImageComposerDraft
  /** Keeps the prompt as it was first written. */
  readonly archive: Pick<ImageNodeData, 'mjPromptOriginal'>
}

export function applyMidjourneyPromptParameters(
  draft: ImageComposerDraft,
  {
    referencePromptSeededText: seeds,
    mjPromptOriginal,
  }: Pick<ImageNodeData, 'referencePromptSeededText' | 'mjPromptOriginal'>,
  profile: ControlsProfile | undefined,
  explicit?: ExplicitValues,
): AppliedParameters {
  const { prompt } = draft
  // Seeded lines are left out of the parse, so that dashes in them are not read as flags; they are
  // put back in front of the body below.
  const ownText = promptWithoutSeededLines(prompt, seeds)
  // A draft with mjActionJson is parsed without a profile, which gives 'none' and leaves the draft
  // untouched.
  const parse = parseMidjourneyPromptParameters(ownText, draft.mjActionJson ? undefined : profile, explicit)
  if (parse.kind === 'none') return { parse, draft, archive: {} }
  if (prompt.length > MAX_LENGTH)
    return { parse: invalid(prompt, '提示词过长，已保留原文，请缩短后再解析参数。'), draft, archive: {} }
  // An original that is already stored is kept, so a second parse does not replace it with a
  // prompt whose flags are gone. An invalid parse archives the prompt too.
  const archive = mjPromptOriginal ? {} : { mjPromptOriginal: prompt }
  if (parse.kind === 'invalid') return { parse, draft, archive }
  const parsed: ImageComposerDraft = {
    ...draft,
    ...parse.parameters,
    aspectRatioAuthority: 'aspectRatio' in parse.parameters ? 'explicit' : draft.aspectRatioAuthority,
    prompt: [...seededReferenceLines(prompt, seeds), parse.body].filter(Boolean).join('\n'),
  }
  return { parse, draft: parsed, archive }
}
