/*
 * Converts a prompt between its stored text and the ProseMirror document that the editor works on.
 * On the way in, lines become paragraphs, and mention tokens that match a reference become atomic
 * nodes carrying what their capsule shows. On the way out, each such node writes its token again,
 * so the label is the only part of a mention that is stored. The remaining attributes are resolved
 * anew from the current references at each reading.
 */
import { Schema, type Node } from 'prosemirror-model'
import { cleanMentionLabel, findMentionTokens, referenceToken } from '#shared/generation/requests/mention-tokens.ts'
import { asText } from '#shared/kit/values.ts'
import type { MentionItem } from '../../references/mention-items.ts'
import {
  displayNameOf,
  mediaOf,
  type NumberedReference,
  type ReferenceMedia,
} from '../../references/reference-views.ts'

// A prompt is stored as plain text. The editor shows it as a document in which each known token is one capsule.

export interface MentionAttributes extends ReferenceMedia {
  readonly id: string
  /** The text that the mention stands for in the prompt. */
  readonly label: string
  readonly previewTitle: string
  readonly textPreview?: string
  readonly isAnnotated?: boolean
  readonly isCollection?: boolean
  readonly collectionCount?: number
}

export interface PromptPreset {
  readonly id: string
  readonly label: string
  readonly promptSummary?: string
}

export interface PromptReferences {
  readonly items: readonly NumberedReference[]
  /** Mention label to the id of the menu entry that it was made from. */
  readonly hints?: Readonly<Record<string, string>>
}

const MENTION_MARK = 'data-v2-prompt-mention'
/**
 * Serves both as schema defaults and as the values for attributes that are missing from pasted
 * markup.
 */
const TEXT_ATTRIBUTES = {
  id: '',
  kind: 'document',
  label: '参考',
  mediaSource: '',
  previewSource: '',
  previewTitle: '',
  textPreview: '',
}
const MENTION_DEFAULTS = {
  ...TEXT_ATTRIBUTES,
  collectionCount: null,
  isAnnotated: false,
  isCollection: false,
  previewAspectRatio: null,
}

/**
 * Turns previewTitle into data-preview-title. Writing and parsing both use it, so the two sides
 * stay in step.
 */
const attributeName = (key: string) => `data-${key.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`

function mentionToHtml({ attrs }: Node) {
  const plain = [...Object.keys(TEXT_ATTRIBUTES), 'previewAspectRatio'].map((key) => [attributeName(key), attrs[key]])
  // ProseMirror leaves out attributes that are null, so a flag that is off leaves no trace in the
  // markup.
  const marks = {
    [MENTION_MARK]: '',
    [`${MENTION_MARK}-annotated`]: attrs.isAnnotated ? 'true' : null,
    [`${MENTION_MARK}-collection`]: attrs.isCollection ? 'true' : null,
    [`${MENTION_MARK}-collection-count`]: attrs.collectionCount || null,
  }
  // The token is the text of the span, so a paste into a plain text field still gives a readable
  // mention.
  return ['span', { ...Object.fromEntries(plain), ...marks }, referenceToken(asText(attrs.label))] as const
}

function mentionFromHtml(element: HTMLElement) {
  const texts = Object.entries(TEXT_ATTRIBUTES).map(([key, text]) => [
    key,
    element.getAttribute(attributeName(key)) ?? text,
  ])
  // A missing attribute gives 0 and a malformed one NaN; both end up as null below.
  const count = Number(element.getAttribute(`${MENTION_MARK}-collection-count`))
  return {
    ...Object.fromEntries(texts),
    // Pasted markup may come from anywhere and must not make the page load its addresses; the label finds them again.
    mediaSource: '',
    previewSource: '',
    previewAspectRatio: Number(element.getAttribute(attributeName('previewAspectRatio'))) || null,
    isAnnotated: element.getAttribute(`${MENTION_MARK}-annotated`) === 'true',
    isCollection: element.getAttribute(`${MENTION_MARK}-collection`) === 'true',
    collectionCount: Number.isInteger(count) && count > 0 ? count : null,
  }
}

/**
 * With a default on every attribute, a node may be created from a partial record: ProseMirror
 * fills in keys that are absent or undefined.
 */
const withDefaults = (defaults: object) =>
  Object.fromEntries(Object.entries(defaults).map(([key, value]) => [key, { default: value }]))

export const promptSchema = new Schema({
  nodes: {
    doc: { content: 'paragraph+' },
    paragraph: { content: 'inline*', parseDOM: [{ tag: 'p' }], toDOM: () => ['p', 0] },
    text: { group: 'inline' },
    hardBreak: { group: 'inline', inline: true, parseDOM: [{ tag: 'br' }], toDOM: () => ['br'], leafText: () => '\n' },
    promptMention: {
      group: 'inline',
      inline: true,
      atom: true,
      selectable: false,
      attrs: withDefaults(MENTION_DEFAULTS),
      parseDOM: [{ tag: `span[${MENTION_MARK}]`, getAttrs: mentionFromHtml }],
      toDOM: mentionToHtml,
      // This is what textContent returns for a mention, and so what promptDocumentToText stores.
      leafText: ({ attrs }) => referenceToken(asText(attrs.label)),
    },
    promptPreset: {
      group: 'inline',
      inline: true,
      atom: true,
      selectable: false,
      attrs: withDefaults({ id: '', label: '预设', promptSummary: '' }),
      // The preset has neither a text form nor a parse rule, so it stays out of the stored prompt
      // and is not recreated from pasted HTML.
      toDOM: () => ['span'],
    },
  },
})

export const mentionAttributesOf = ({ attrs }: Node): MentionAttributes => attrs as MentionAttributes

export function mentionNodeOf(item: MentionItem, label: string): Node {
  const { id, title, textPreview, isAnnotated, isCollection, collectionCount } = item
  const attributes = { id, label, textPreview, isAnnotated, isCollection, collectionCount }
  return promptSchema.nodes.promptMention.create({
    ...mediaOf(item),
    ...attributes,
    previewTitle: item.groupId === 'current' ? '' : title,
  })
}

/** The hint that the menu left wins; else a number, then a name, then a title, as the run request reads them. */
function resolveMention(label: string, { items, hints = {} }: PromptReferences): MentionAttributes | undefined {
  // The own-key test keeps a label such as "constructor" from finding an inherited member of the
  // record.
  const hint = Object.hasOwn(hints, label) ? hints[label]! : ''
  const members = items.filter(({ sourceGroupId }) => hint === `collection:${sourceGroupId}`)
  // A collection hint whose members are all gone falls through to the search by name.
  if (members[0])
    return {
      ...mediaOf(members[0]),
      id: hint,
      label,
      previewTitle: label,
      isCollection: true,
      collectionCount: members.length,
    }
  // Each call searches the whole list for one field, so the order of the calls ranks the fields
  // above the items. If the first item is named "图2", the label "图2" still means the item with
  // that number.
  const named = (key: 'label' | 'referenceName' | 'title' | 'sourceFileName') =>
    items.find((item) => cleanMentionLabel(item[key] ?? '') === label)
  // Either kind of hint finds the node by its id, and the result is always given a "current:" id.
  const item =
    items.find(({ sourceNodeId }) => hint === `current:${sourceNodeId}` || hint === `canvas:${sourceNodeId}`) ??
    named('label') ??
    named('referenceName') ??
    named('title') ??
    named('sourceFileName')
  return (
    item && {
      ...mediaOf(item),
      id: `current:${item.sourceNodeId}`,
      label,
      previewTitle: displayNameOf(item),
      textPreview: item.textPreview ?? item.referenceNote,
      isAnnotated: Boolean(item.referenceName),
    }
  )
}

/**
 * Expects the tokens in ascending order without overlap, since read only moves forward.
 */
function inlineNodesOf(line: string, references: PromptReferences): Node[] {
  const nodes: Node[] = []
  let read = 0
  // The comparison avoids empty slices, because ProseMirror throws on a text node without text.
  const takeTextUpTo = (end: number) => end > read && nodes.push(promptSchema.text(line.slice(read, end)))
  for (const { label, start, end } of findMentionTokens(line)) {
    const mention = resolveMention(label, references)
    if (!mention) continue
    takeTextUpTo(start)
    nodes.push(promptSchema.nodes.promptMention.create(mention))
    read = end
  }
  takeTextUpTo(line.length)
  return nodes
}

/**
 * An empty text still splits into one line, which gives the single empty paragraph that the schema
 * asks for. The preset goes in front of the first line, where hasPreset looks for it.
 */
export function promptTextToDocument(text: string, references: PromptReferences, preset?: PromptPreset): Node {
  const { doc, paragraph, promptPreset } = promptSchema.nodes
  const paragraphs = text.split(/\r?\n/).map((line, index) => {
    const opening = index === 0 && preset ? [promptPreset.create(preset)] : []
    return paragraph.create(null, [...opening, ...inlineNodesOf(line, references)])
  })
  return doc.create(null, paragraphs)
}

/**
 * The result may differ from the text that was read: tokens take their bracketed form, and runs of
 * three or more line breaks shrink to two.
 */
export function promptDocumentToText(doc: Node): string {
  return doc.children
    .map((block) => block.textContent)
    .join('\n')
    .replaceAll('\u00a0', ' ')
    .replace(/\n{3,}/g, '\n\n')
}

/**
 * Looks only at the first node of the first paragraph, so a preset that has text in front of it
 * does not count.
 */
export const hasPreset = (doc: Node): boolean => doc.firstChild?.firstChild?.type === promptSchema.nodes.promptPreset
