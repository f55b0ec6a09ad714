/*
 * Writes the text block that ties labels such as 图1 to their sources, and cuts it off a sent
 * prompt again. References must arrive already labelled. Each gets one line, and mentions found in
 * the prompt add further lines when they lead to a reference. Builder and cutter share one
 * heading.
 */
import type { MediaAsset } from '#shared/canvas/types.ts'
import { unique } from '#shared/kit/values.ts'
import { cleanMentionLabel, findMentionTokens } from './mention-tokens.ts'
import type { LabelledReference, MentionedSources } from './types.ts'

// The block after the prompt that tells the model which reference is which.

const KIND_NAMES = { text: '文本', image: '图片', video: '视频', audio: '音频' } as const
/**
 * Everything before its first occurrence counts as the user's own text.
 */
const HEADING = '【参考项说明】'
const MAX_MENTION_LINES = 12
const MAX_TEXT_LENGTH = 520

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
/**
 * Separators go from both ends, but a closing 。 or colon stays because the second pattern lacks
 * them.
 */
const cleanNote = (note: string) => oneLine(note).replace(/^[，,。；;：:、\s]+|[，,；;、\s]+$/g, '')
const quoted = (name: string, text: string | undefined) => (text ? `${name}「${text}」` : '')

function cutText(text: string): string {
  // The first cut bounds the work on long texts. A character takes at most two units, so 1041
  // units still hold at least 521 characters and an overlong text is recognised.
  const characters = Array.from(oneLine(text).slice(0, MAX_TEXT_LENGTH * 2 + 1))
  return characters.length > MAX_TEXT_LENGTH
    ? `${characters.slice(0, MAX_TEXT_LENGTH - 1).join('')}…`
    : characters.join('')
}

function assetParameters({ type, width, height, durationMs }: MediaAsset): string {
  const size = type !== 'audio' && width && height ? `${Math.round(width)}×${Math.round(height)}` : ''
  // Rounds to tenths of a second: 5432 ms becomes 5.4秒.
  const duration = durationMs ? `${Math.round(durationMs / 100) / 10}秒` : ''
  return [size, duration].filter(Boolean).join(' / ')
}

/** A number wins over a name, and a name over a title, whichever reference carries it. */
function findMentioned(label: string, references: readonly LabelledReference[]): LabelledReference | undefined {
  // Names are cleaned like the labels of tokens, so brackets or extra spaces in a title do not
  // prevent a match. An absent name becomes empty and matches no token, since tokens have
  // non-empty labels.
  const withName = (nameOf: (reference: LabelledReference) => string | undefined) =>
    references.find((reference) => cleanMentionLabel(nameOf(reference) ?? '') === label)
  return (
    withName(({ referenceLabel }) => referenceLabel) ??
    withName(({ referenceName }) => referenceName) ??
    withName(({ sourceTitle }) => sourceTitle) ??
    withName(({ asset }) => asset?.title)
  )
}

/** What the user picked in the mention menu wins over a search by name. A group stands for all its members. */
function labelsMentioned(label: string, references: readonly LabelledReference[], picked?: MentionedSources): string {
  const hinted = references.filter(({ sourceNodeId }) => picked?.get(label)?.includes(sourceNodeId))
  // Picked ids that are no longer among the references fall back to the search by name. If that
  // fails too, join turns the undefined entry into an empty text, which the caller drops.
  const mentioned = hinted.length > 0 ? hinted : [findMentioned(label, references)]
  return mentioned.map((reference) => reference?.referenceLabel).join('、')
}

export function buildReferenceMentionNotes(
  prompt: string,
  references: readonly LabelledReference[],
  picked?: MentionedSources,
): string[] {
  const mentions = findMentionTokens(prompt)
  const lines = mentions.flatMap(({ label, end }, index) => {
    const labels = labelsMentioned(label, references, picked)
    if (!labels) return []
    // The note runs to the next mention, even one that leads to no reference, or to the end of the
    // prompt.
    const note = cleanNote(prompt.slice(end, mentions[index + 1]?.start))
    return [`- @「${label}」对应${labels}`, quoted('用户说明', note)].filter(Boolean).join('，')
  })
  // Repeats are removed before the limit applies, so they do not use up places.
  return unique(lines).slice(0, MAX_MENTION_LINES)
}

function referenceLine(reference: LabelledReference): string {
  const { asset, kind, referenceLabel, sourceTitle } = reference
  // Parts without a value come out empty and are filtered away below, so a bare reference keeps
  // just its label, kind and source.
  const parameters = asset && assetParameters(asset)
  return [
    `- ${referenceLabel} = ${KIND_NAMES[kind]}`,
    quoted('来源节点', sourceTitle || referenceLabel),
    quoted('参考标题', reference.referenceName),
    quoted('用户说明', reference.referenceNote),
    asset?.title !== sourceTitle && quoted('素材', asset?.title),
    parameters && `参数 ${parameters}`,
    quoted('文本内容', cutText(reference.text ?? '')),
  ]
    .filter(Boolean)
    .join('，')
}

/** What the user wrote of a prompt that was sent. */
export const withoutReferenceExplanation = (prompt: string): string => prompt.split(HEADING)[0]!.trimEnd()

export function buildReferenceExplanation(
  references: readonly LabelledReference[],
  prompt: string,
  picked?: MentionedSources,
): string {
  // Without references there is no heading either, so the prompt can stay as written.
  if (references.length === 0) return ''
  const mentionLines = buildReferenceMentionNotes(prompt, references, picked)
  const mentionHeading = [
    '',
    '【用户@引用说明】',
    '以下说明来自用户写在 @ 胶囊旁边的文字，必须按对应编号理解每个参考项的用途。',
  ]
  return [
    HEADING,
    '以下编号只用于理解已连接的参考素材，不要把这段说明画进画面，也不要在回复中复述。',
    ...references.map(referenceLine),
    '当用户提示词提到图1、图2、视频1、音频1等编号时，必须按以上编号对应到同一个参考素材。',
    ...(mentionLines.length > 0 ? [...mentionHeading, ...mentionLines] : []),
  ].join('\n')
}
