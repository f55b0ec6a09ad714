/*
 * Finds the name under which a node is shown and shortens file names to fit a width. A name the
 * user gave comes first; otherwise a default is derived from the file, the table template or the
 * label of the content kind. The resolved name also tells which content member a rename writes, so
 * showing and renaming use the same member. Nodes that cannot be renamed resolve to null, and the
 * title function fills that gap with a fixed text.
 */
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import { MEDIA_KIND_LABELS } from '#shared/media/media-kinds.ts'
import { NODE_TYPES } from '../constants.ts'
import { nonBlank } from '../draft/fields.ts'
import { fileNameOfPath } from '../draft/media-paths.ts'
import { normalizeTableTemplate, TABLE_TEMPLATES } from '../table/templates.ts'
import type { CanvasDraftNode, ContentKind, MediaKind } from '../types.ts'
import { isMediaKind, nodeKindOfType, resolveNodeKind, type KindedNode } from './node-types.ts'

export const CONTENT_KIND_LABELS: Readonly<Record<ContentKind, string>> = Object.freeze({
  ...MEDIA_KIND_LABELS,
  text: '文本',
  document: '文档',
  table: '表格',
})

export interface NodeDisplayName {
  readonly displayName: string
  /** What is shown when the user has given no name. */
  readonly defaultName: string
  /** The member of the content that a rename writes. */
  readonly field: 'displayName' | 'title'
  readonly kind: ContentKind
}

/**
 * Tries the file name, then the name taken from the path, then the kind's label followed by 素材.
 * The `||` also passes over an empty name from the path.
 */
function defaultMaterialName(content: unknown, kind: MediaKind): string {
  const { fileName, filePath } = asRecord(content)
  return nonBlank(fileName) ?? (fileNameOfPath(filePath) || `${CONTENT_KIND_LABELS[kind]}素材`)
}

/** Null for a node that cannot be renamed. */
export function resolveNodeDisplayName(node: KindedNode | null | undefined): NodeDisplayName | null {
  const kind = resolveNodeKind(node)
  if (!node || !kind) return null
  const content = asRecord(node.content)
  // A blank stored name counts as none and gives way to the default.
  const named = (field: NodeDisplayName['field'], defaultName: string) =>
    Object.freeze({ displayName: nonBlank(content[field]) ?? defaultName, defaultName, field, kind })
  const ownKind = nodeKindOfType(node.definitionId)
  // Checked before the comparison below, which would turn away a material, since its own kind
  // differs from the media kind it holds.
  if (ownKind === 'material' && isMediaKind(kind)) return named('displayName', defaultMaterialName(content, kind))
  if (ownKind !== kind || kind === 'document') return null
  if (kind === 'table') return named('title', TABLE_TEMPLATES[normalizeTableTemplate(content.template)].title)
  return named(kind === 'text' ? 'title' : 'displayName', CONTENT_KIND_LABELS[kind])
}

export function mediaNodeDisplayTitle(data: { readonly kind: MediaKind; readonly displayName?: string }): string {
  return nonBlank(data.displayName) ?? CONTENT_KIND_LABELS[data.kind]
}

/** The name of any draft node; never empty. */
export function draftNodeTitle(node: CanvasDraftNode): string {
  // Documents are handled here because resolveNodeDisplayName gives null for them.
  if (node.type === NODE_TYPES.document) return nonBlank(node.data.fileName) ?? CONTENT_KIND_LABELS.document
  return resolveNodeDisplayName({ definitionId: node.type, content: node.data })?.displayName ?? '节点'
}

/** Shortens a name to a width in the measure's unit and keeps its extension in view. */
export function truncateDisplayFileName(
  fileName: unknown,
  maxWidth: number,
  measure: (text: string) => number,
  fallback = '素材',
): string {
  const name = trimmedText(fileName) || fallback
  // A width that is not finite, Infinity included, counts as 1, as does anything smaller than 1.
  const limit = Math.max(1, Number.isFinite(maxWidth) ? maxWidth : 1)
  const fits = (text: string) => measure(text) <= limit
  if (fits(name)) return name
  // The last dot and up to 12 characters after it, with no space among them; a longer ending is
  // treated as part of the stem.
  const extension = /\.[^.\s]{1,12}$/u.exec(name)?.[0] ?? ''
  // Split by code points, so a cut never leaves half of a surrogate pair.
  const stem = Array.from(name.slice(0, name.length - extension.length))
  // The bare ellipsis is returned even if it is wider than the limit.
  let best = extension && fits(`…${extension}`) ? `…${extension}` : '…'
  // A binary search for the longest stem that fits, which relies on the measure not shrinking as
  // text grows. With one unit per character and a limit of 9, "landscape.png" tries 4 letters
  // (fits), then 7 and 5 (too wide), and ends as "land….png".
  for (let low = 0, high = stem.length; low <= high;) {
    const kept = Math.floor((low + high) / 2)
    const candidate = `${stem.slice(0, kept).join('').trimEnd()}…${extension}`
    if (fits(candidate)) [best, low] = [candidate, kept + 1]
    else high = kept - 1
  }
  return best
}
