/*
 * Works out which linked nodes feed a generation node, and in what form. The links into the node
 * give a set of source ids, the saved order ranks them, and each source becomes a reference or
 * drops out according to the kinds the target takes. Labels are counted over the finished list, so
 * order and omissions here decide which picture is 图1.
 */
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { ExecutionEdge, ExecutionNode, IncomingReference, LabelledReference } from './types.ts'

type ReferenceKind = IncomingReference['kind']

/**
 * A linked source of a kind not listed for the target is dropped without an issue, such as text
 * linked to an audio node.
 */
const KINDS_TAKEN_BY: Readonly<Record<MediaKind, readonly ReferenceKind[]>> = {
  image: ['text', 'image'],
  video: ['text', 'image', 'video', 'audio'],
  audio: ['audio'],
}
const DEFAULT_TITLES = { text: '文本输入', image: '参考图', video: '参考视频', audio: '参考音频' } as const
const LABEL_WORDS = { text: '文本', image: '图', video: '视频', audio: '音频' } as const

function referenceOf(source: ExecutionNode, targetKind: MediaKind): IncomingReference | undefined {
  // Tables and documents count as text.
  const kind = isMediaKind(source.kind) ? source.kind : 'text'
  if (!KINDS_TAKEN_BY[targetKind].includes(kind)) return undefined
  const common = { id: source.id, kind, source: 'incoming', sourceNodeId: source.id } as const
  if (kind === 'text') {
    const text = source.input.trim()
    return text ? { ...common, title: source.title || DEFAULT_TITLES.text, text } : undefined
  }
  // A media source without a fitting asset stays in the list with an issue and still takes a
  // number, whereas blank text has dropped out above.
  const asset = source.assets?.find(({ type }) => type === kind)
  return withoutAbsent<IncomingReference>({
    ...common,
    title: source.title || asset?.title || DEFAULT_TITLES[kind],
    asset,
    issue: asset ? undefined : 'missing-asset',
    referenceName: source.referenceName,
    referenceNote: source.referenceNote,
  })
}

/** In the node's `referenceOrder`; what that does not list follows in the order of the links. */
export function collectIncomingReferences(
  node: ExecutionNode,
  allNodes: readonly ExecutionNode[],
  allEdges: readonly ExecutionEdge[],
): IncomingReference[] {
  const { kind } = node
  if (!isMediaKind(kind)) return []
  // A link from the node to itself is ignored, and parallel links from one source count once.
  const linkedIds = new Set(
    allEdges.filter(({ from, to }) => to === node.id && from !== node.id).map(({ from }) => from),
  )
  const sources = new Map(allNodes.filter(({ id }) => linkedIds.has(id)).map((source) => [source.id, source]))
  // A set keeps the first place of each id. With the order [c, x] and links from a and c it holds
  // c, x, a; x has no linked source and falls out, which leaves c, a.
  return [...new Set([...(node.generationSettings?.referenceOrder ?? []), ...linkedIds])].flatMap((id) => {
    const source = sources.get(id)
    return (source && referenceOf(source, kind)) ?? []
  })
}

/** Numbers each kind by itself: 图1, 图2, 视频1. */
export function referenceLabels(references: readonly { readonly kind: ReferenceKind }[]): string[] {
  const counts = { text: 0, image: 0, video: 0, audio: 0 }
  return references.map(({ kind }) => `${LABEL_WORDS[kind]}${(counts[kind] += 1)}`)
}

export function labelReferences(references: readonly IncomingReference[]): LabelledReference[] {
  const labels = referenceLabels(references)
  return references.map((reference, index) => ({
    ...reference,
    referenceLabel: labels[index]!,
    sourceTitle: reference.title,
  }))
}
