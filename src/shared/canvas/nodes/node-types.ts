import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { NODE_DEFINITION_IDS, NODE_TYPES } from '../constants.ts'
import type { CanvasDraftNode, ContentKind, DraftNodeOf, GenerationDraftNode, MediaKind, NodeKind } from '../types.ts'

const KIND_BY_TYPE: ReadonlyMap<unknown, NodeKind> = new Map(
  [...Object.entries(NODE_TYPES), ...Object.entries(NODE_DEFINITION_IDS)].map(([kind, id]) => [id, kind as NodeKind]),
)

/** Takes a draft type or a builtin definition id: a runtime node may carry either. */
export const nodeKindOfType = (type: unknown): NodeKind | undefined => KIND_BY_TYPE.get(type)

export const isMediaKind = (value: unknown): value is MediaKind => isOneOf(value, MEDIA_KINDS)

export function isGenerationNode(node: CanvasDraftNode): node is GenerationDraftNode {
  return isMediaKind(nodeKindOfType(node.type))
}

export function isPictureNode(node: CanvasDraftNode): node is DraftNodeOf<'image' | 'video'> {
  return node.type === NODE_TYPES.image || node.type === NODE_TYPES.video
}

/** What a draft node shows; a material counts as its medium. */
export const draftNodeKind = (node: CanvasDraftNode): ContentKind => node.data.kind

/** The members of a runtime node that decide its kind. */
export interface KindedNode {
  readonly definitionId: string
  readonly content: unknown
}

export function resolveNodeKind(node: KindedNode | null | undefined): ContentKind | null {
  const kind = nodeKindOfType(node?.definitionId)
  if (!node || !kind) return null
  if (kind !== 'material' && !isMediaKind(kind)) return kind
  const contentKind = asRecord(node.content).kind
  return isMediaKind(contentKind) ? contentKind : null
}

/** The kind of a generation node; nothing for a material. */
export function productionNodeKind(node: KindedNode | null | undefined): MediaKind | undefined {
  const kind = nodeKindOfType(node?.definitionId)
  return isMediaKind(kind) ? kind : undefined
}

/** The kind of a node that the user can create by hand and switch to another kind. */
export function manualNodeKind(node: Pick<CanvasDraftNode, 'type'>): MediaKind | 'text' | undefined {
  const kind = nodeKindOfType(node.type)
  return kind === 'text' || isMediaKind(kind) ? kind : undefined
}

export const isTextNode = (node: KindedNode | null | undefined): boolean => resolveNodeKind(node) === 'text'
export const isTableNode = (node: KindedNode | null | undefined): boolean => resolveNodeKind(node) === 'table'
