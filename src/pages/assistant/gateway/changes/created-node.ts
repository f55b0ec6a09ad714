/*
 * Builds a new canvas node of a given kind and finds a spot for it. Nodes start at the origin,
 * receive their content, name and settings, and are normalized; placement then measures the
 * finished node and moves it. Normalizing happens after each of the two stages, so both hand on a
 * node in its settled form. Nothing here changes the draft: the placed node is returned for the
 * caller to add.
 */
import type { DraftKind } from '#shared/assistant/plans/draft-command.ts'
import type { TableDraft } from '#shared/assistant/plans/table-draft.ts'
import type { ResolvedNodeConfiguration } from '#shared/assistant/catalogue/types.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { findFreeFrame } from '#shared/canvas/layout/free-placement.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { placeNewDraftNode } from '#shared/canvas/layout/scene-layout.ts'
import {
  createDefaultAudioNode,
  createDefaultImageNode,
  createDefaultTextNode,
  createDefaultVideoNode,
  createTableNode,
} from '#shared/canvas/nodes/default-nodes.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { centredPosition, mediaFrameForRatio } from '#shared/canvas/nodes/size-policies.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { TABLE_COLUMN_WIDTH } from '#shared/canvas/constants.ts'
import { tableTemplateContent } from '#shared/canvas/table/templates.ts'
import type { CanvasDraft, CanvasDraftNode, DraftViewport, MediaKind, Point, Size } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import type { AssistantCanvasHost, FocusInsets } from '../types.ts'

export interface NewNodeRequest {
  readonly kind: DraftKind
  readonly nodeIdentity: string
  readonly title?: string
  readonly content?: string
  readonly table?: TableDraft
  readonly configuration?: ResolvedNodeConfiguration
}

/** The models that the nodes are offered. */
type NodeModels = Pick<AssistantCanvasHost, `${MediaKind}ModelOptions`>

const ORIGIN: Point = Object.freeze({ x: 0, y: 0 })

/** "图片3": the next name of its kind that no node bears. */
export function assignOrdinalNodeName(
  kind: MediaKind,
  title: string | undefined,
  nodes: readonly CanvasDraftNode[],
): string {
  // A given title is used as it is, even if another node already bears it.
  const given = trimmedText(title)
  if (given) return given
  const prefix = CONTENT_KIND_LABELS[kind]
  const names = nodes
    .filter(({ data, type }) => type === NODE_TYPES[kind] && data.kind === kind)
    .map(({ data }) => trimmedText(asRecord(data).displayName))
  // Only the prefix followed directly by a plain positive number counts. "图片12" yields 12, while
  // "图片03", "图片 3" and "图片3b" yield nothing.
  const numbers = names.flatMap((name) => {
    const number = name.startsWith(prefix) ? name.slice(prefix.length) : ''
    return /^[1-9]\d*$/.test(number) ? Number(number) : []
  })
  // Starts above both the count of nodes of this kind and the highest number in use. The names
  // "图片1", "图片4" and "山" give max(3, 1, 4) + 1 = 5; with no such nodes the result is 1.
  let number = Math.max(names.length, ...numbers) + 1
  while (names.includes(`${prefix}${number}`)) number += 1
  return `${prefix}${number}`
}

/**
 * Columns and cells are joined by position alone: the cells "a" and "b" of the first row become
 * row-1 with col-1 "a" and col-2 "b". Both sides must use the same id function, or the cells would
 * lose their columns.
 */
function tableNode({ nodeIdentity, title }: NewNodeRequest, { rows, titles }: TableDraft): CanvasDraftNode {
  const blank = tableTemplateContent('blank')
  const columnId = (index: number) => `col-${index + 1}`
  return createTableNode(nodeIdentity, ORIGIN, {
    ...blank,
    title: title ?? blank.title,
    columns: titles.map((each, index) => ({ id: columnId(index), title: each, width: TABLE_COLUMN_WIDTH.default })),
    rows: rows.map((cells, index) => ({
      id: `row-${index + 1}`,
      cells: Object.fromEntries(cells.map((cell, column) => [columnId(column), cell])),
    })),
  })
}

function mediaNode(
  kind: MediaKind,
  { configuration, content, nodeIdentity, title }: NewNodeRequest,
  models: NodeModels,
  nodes: readonly CanvasDraftNode[],
): CanvasDraftNode {
  const create = { image: createDefaultImageNode, video: createDefaultVideoNode, audio: createDefaultAudioNode }[kind]
  const node = create(nodeIdentity, ORIGIN, models[`${kind}ModelOptions`])
  // The patch is spread into the data below, so one meant for another kind must not get that far.
  if (configuration && configuration.kind !== kind) {
    throw codedError('assistant-create-node-configuration-kind-mismatch')
  }
  // The line of the model that the node would have started with is none of the chosen one.
  const { lineId, ...defaults } = node.data
  // Order matters. The patch overrides the defaults, and the default line returns only when there
  // is no configuration. Prompt, focus and name come last, so a patch cannot set them.
  const data = {
    ...defaults,
    ...(configuration ? configuration.patch : lineId && { lineId }),
    prompt: content ?? '',
    autoFocus: false,
    displayName: assignOrdinalNodeName(kind, title, nodes),
  }
  // Read after the merge, so the frame follows the ratio that the configuration chose. Audio has
  // no picture to fit and keeps its default style.
  const ratio = trimmedText(asRecord(data).aspectRatio)
  const style = kind === 'audio' ? node.style : mediaFrameForRatio(ratio)
  return { ...node, data, style } as CanvasDraftNode
}

/** Exactly as it will be read back: what saving would change is settled here. */
function finished(node: CanvasDraftNode): CanvasDraftNode {
  // Selection is taken off as well, so a new node does not arrive selected.
  const { selected: _selected, ...settled } = normalizeDraftNode(node)!
  return settled as CanvasDraftNode
}

export function buildCreatedNode(
  request: NewNodeRequest,
  models: NodeModels,
  nodes: readonly CanvasDraftNode[],
): CanvasDraftNode {
  // The table is asked for first, because its kind is also text and it would otherwise become an
  // ordinary text node.
  const { content = '', kind, nodeIdentity, table, title } = request
  if (table) return finished(tableNode(request, table))
  if (kind !== 'text') return finished(mediaNode(kind, request, models, nodes))
  const node = createDefaultTextNode(nodeIdentity, ORIGIN)
  return finished({ ...node, data: { ...node.data, text: content, title: trimmedText(title), autoFocus: false } })
}

/**
 * The middle of the area that the insets leave free, in canvas coordinates. For a canvas of 1000
 * by 800 with insets left 300, right 100, top 0 and bottom 200, the middle is (600, 300) on
 * screen. With scale 2 and offset (100, -100) it becomes (250, 200).
 */
function visibleCentre(canvasSize: Size, insets: FocusInsets, { scale, x, y }: DraftViewport): Point {
  // A scale of zero counts as 1, as it would otherwise divide by zero.
  const zoom = scale || 1
  const centre = {
    x: insets.left + (canvasSize.width - insets.left - insets.right) / 2,
    y: insets.top + (canvasSize.height - insets.top - insets.bottom) / 2,
  }
  return { x: (centre.x - x) / zoom, y: (centre.y - y) / zoom }
}

/** Puts a new node where the user looks, beside everything that is there already. */
export function placeCreatedNode(
  draft: CanvasDraft,
  node: CanvasDraftNode,
  host: AssistantCanvasHost,
  policy: 'typed-flow-v1' | undefined,
): CanvasDraftNode {
  const size = host.getCanvasSize?.() ?? host.canvasSize
  // An insertion point named by the host goes before the computed centre, and the viewport kept in
  // the draft before that of the host.
  const center =
    host.getInsertionPoint?.() ?? visibleCentre(size, host.focusInsets, draft.viewport ?? host.getViewport())
  if (policy === 'typed-flow-v1') return finished(placeNewDraftNode({ draft, node, center }))
  // The node joins a temporary scene so that its frame is measured by the same rules as those of
  // its neighbours.
  const scene = sceneFromDraft({ ...draft, nodes: [...draft.nodes, node] })
  const frame = visibleNodeFrame(scene.nodesById.get(node.id)!)
  // The new node is left out of its own obstacles. Group frames count too, so the gaps between the
  // members of a group are not taken for free space.
  const obstacles = [
    ...draft.nodes.map(({ id }) => visibleNodeFrame(scene.nodesById.get(id)!)),
    ...[...scene.groupsById.values()].map((group) => group.frame),
  ]
  // The measured width and height stay, and only the corner is replaced by the one that centres
  // the frame, before the search for free space begins.
  const { x, y } = findFreeFrame({ ...frame, ...centredPosition(center, frame) }, obstacles)
  return finished({ ...node, position: { x, y } })
}
