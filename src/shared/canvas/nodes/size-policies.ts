/*
 * Works out how large nodes are: by default, as stored in a draft, as drawn, and as measured for
 * layout. Image and video sizes come from a ratio through `sizeForRatio`; other kinds use given
 * sides and fall back to `SIZE_POLICIES`. Measuring an image or video draft runs `draftNodeStyle`
 * first and then `presentedFrame`, so that it agrees with what is drawn. The functions keep no
 * state between calls.
 */
import { asRecord, clamp, finiteOr } from '#shared/kit/values.ts'
import { GROUP_MINIMUM_SIZE, GROUP_PADDING, NODE_GAP } from '../constants.ts'
import { positive } from '../draft/fields.ts'
import { tableFrameSize } from '../table/metrics.ts'
import type { CanvasDraftNode, Frame, NodeKind, Point, Size } from '../types.ts'
import { parseAspectRatio, presentedAspectRatio, sizeRatio } from './aspect-ratio.ts'
import { nodeKindOfType } from './node-types.ts'

export interface SizePolicy {
  readonly default: Size
  readonly minimum?: { readonly height: number }
  readonly maximum?: { readonly height: number }
  readonly resize: 'fixed' | 'content' | 'resource-aspect' | 'resource-aspect-or-user-frame'
}

/**
 * Frozen because the same objects sit in `defaultNodeFrames` and `SIZE_POLICIES` and are handed to
 * callers without a copy.
 */
const size = (width: number, height: number): Size => Object.freeze({ width, height })

const MEDIA_LONG_SIDE = 480
const MEDIA_MINIMUM_SIDE = 80
const TEXT_HEIGHT = { minimum: 260, maximum: 520 }

export const defaultNodeFrames = Object.freeze({
  material: size(MEDIA_LONG_SIDE, 270),
  media: size(MEDIA_LONG_SIDE, 320),
  audio: size(MEDIA_LONG_SIDE, 156),
  document: size(420, 300),
  table: size(528, 256),
  text: size(420, TEXT_HEIGHT.minimum),
  gap: NODE_GAP,
})

export const SIZE_POLICIES: Readonly<Record<NodeKind, SizePolicy>> = Object.freeze({
  material: Object.freeze({ default: defaultNodeFrames.material, resize: 'resource-aspect-or-user-frame' }),
  document: Object.freeze({ default: defaultNodeFrames.document, resize: 'fixed' }),
  text: Object.freeze({
    default: defaultNodeFrames.text,
    minimum: Object.freeze({ height: TEXT_HEIGHT.minimum }),
    maximum: Object.freeze({ height: TEXT_HEIGHT.maximum }),
    resize: 'content',
  }),
  table: Object.freeze({ default: defaultNodeFrames.table, resize: 'content' }),
  image: Object.freeze({ default: defaultNodeFrames.media, resize: 'resource-aspect' }),
  video: Object.freeze({ default: defaultNodeFrames.media, resize: 'resource-aspect' }),
  audio: Object.freeze({ default: defaultNodeFrames.audio, resize: 'fixed' }),
})

function sizeForRatio(ratio: number, longSide: number): Size {
  // With a long side of 480, 16:9 gives 480 by 270 and 9:16 gives 270 by 480. The lower limit wins
  // over the ratio for extreme shapes: 10:1 would give a height of 48 and gets 80.
  const shortSide = Math.max(MEDIA_MINIMUM_SIDE, Math.round(ratio >= 1 ? longSide / ratio : longSide * ratio))
  return ratio >= 1 ? { width: longSide, height: shortSide } : { width: shortSide, height: longSide }
}

/** The size of an image or video node for a ratio (a number, or a text such as "16:9"). */
export function mediaFrameForRatio(aspectRatio?: string | number): Size {
  // A number is treated as a width over a height of 1. Whatever yields no ratio falls through to
  // the default media frame of 480 by 320.
  const ratio = typeof aspectRatio === 'number' ? sizeRatio(aspectRatio, 1) : parseAspectRatio(aspectRatio)
  return ratio ? sizeForRatio(ratio, MEDIA_LONG_SIDE) : defaultNodeFrames.media
}

/** The preview size of an image or video material with the given pixel size. */
export function fitMaterialPreview(width: unknown, height: unknown): { previewWidth: number; previewHeight: number } {
  const ratio = sizeRatio(width, height)
  const fitted = ratio ? sizeForRatio(ratio, MEDIA_LONG_SIDE) : defaultNodeFrames.material
  return { previewWidth: fitted.width, previewHeight: fitted.height }
}

/** The `style` that a node of a kind keeps. */
export function draftNodeStyle(kind: NodeKind, storedStyle: unknown, data: unknown): Size {
  const fallback = SIZE_POLICIES[kind].default
  const { previewWidth, previewHeight } = asRecord(data)
  // A material takes its size from the preview sides in its data, and its stored style is ignored.
  const wanted = kind === 'material' ? { width: previewWidth, height: previewHeight } : asRecord(storedStyle)
  // Each side falls back by itself, so a stored width survives a missing height.
  const width = positive(wanted.width) ?? fallback.width
  const height = positive(wanted.height) ?? fallback.height
  switch (kind) {
    case 'table':
      return tableFrameSize(data)
    case 'text':
      // The stored width is dropped and the height is kept between 260 and 520: a stored 900 by
      // 700 becomes 420 by 520.
      return { width: fallback.width, height: clamp(height, TEXT_HEIGHT.minimum, TEXT_HEIGHT.maximum) }
    case 'audio':
      return { ...fallback }
    default:
      return { width, height }
  }
}

/**
 * The frame as drawn, for a draft type or definition id. It always starts at the stored frame's corner: an image or
 * video node keeps its long side and takes the ratio of what it shows, an audio node has one size.
 */
export function presentedFrame(type: string, frame: Frame, content: unknown): Frame {
  const kind = nodeKindOfType(type)
  const ratio = kind === 'image' || kind === 'video' ? presentedAspectRatio(content) : 0
  // A ratio of 0 stands for none, so an image or video that has no ratio to show keeps the stored
  // frame, as does every other kind except audio.
  if (kind !== 'audio' && !ratio) return frame
  // The longer stored side is kept whichever way it lies: 480 by 320 showing 9:16 becomes 270 by
  // 480. A frame with both sides 0 has no long side to keep and uses 480.
  const { width, height } = ratio
    ? sizeForRatio(ratio, Math.max(frame.width, frame.height) || MEDIA_LONG_SIDE)
    : defaultNodeFrames.audio
  // Returning the same object when the size already fits lets a caller see by identity that
  // nothing changed.
  if (width === frame.width && height === frame.height) return frame
  return Object.freeze({ x: frame.x, y: frame.y, width, height })
}

/** Every kind keeps its position exactly, so that saving never moves a node. */
export function normalizeDraftPosition(position: unknown): Point {
  const { x, y } = asRecord(position)
  return { x: finiteOr(x, 0), y: finiteOr(y, 0) }
}

export function centredPosition(centre: Point, { width, height }: Size): Point {
  // A node of 480 by 320 centred on (100, 100) starts at (-140, -60).
  return { x: Math.round(centre.x - width / 2), y: Math.round(centre.y - height / 2) }
}

/** The size in which a new node of this kind appears; a material already knows its preview's. */
export function defaultNodeFrameSize({ type, data }: Pick<CanvasDraftNode, 'type' | 'data'>): Size {
  // An unknown type is sized as an image here, whereas `measureDraftNodeFrame` treats it as a
  // material.
  const kind = nodeKindOfType(type) ?? 'image'
  const { previewWidth, previewHeight } = asRecord(data)
  const fallback = SIZE_POLICIES[kind].default
  if (kind !== 'material') return fallback
  return { width: positive(previewWidth) ?? fallback.width, height: positive(previewHeight) ?? fallback.height }
}

export function measureDraftNodeFrame(node: CanvasDraftNode, measured: Partial<Size> = {}): Frame {
  const kind = nodeKindOfType(node.type) ?? 'material'
  const position = normalizeDraftPosition(node.position)
  // Measured sides are ignored for images and videos, because the ratio of what they show decides
  // their frame.
  if (kind === 'image' || kind === 'video') {
    return presentedFrame(node.type, { ...position, ...draftNodeStyle(kind, node.style, node.data) }, node.data)
  }
  const { previewWidth, previewHeight } = asRecord(node.data)
  // A material whose preview has a ratio also ignores measurements. One without, for which no
  // preview size is known, goes on to the measured sides below.
  if (kind === 'material' && sizeRatio(previewWidth, previewHeight)) {
    return { ...position, ...draftNodeStyle(kind, node.style, node.data) }
  }
  // For each side the order is measured, then stored, then the default of the kind.
  const side = (key: keyof Size) =>
    positive(measured[key]) ?? positive(node.style?.[key]) ?? SIZE_POLICIES[kind].default[key]
  return { ...position, width: side('width'), height: side('height') }
}

export function measureMaterialDraftFrame(node: Pick<CanvasDraftNode, 'position' | 'style' | 'data'>): Frame {
  const data = asRecord(node.data)
  const fallback = defaultNodeFrames[data.kind === 'audio' ? 'audio' : 'material']
  // The stored style comes before the preview size here, unlike in `draftNodeStyle`, which does
  // not look at a material's style.
  return {
    ...normalizeDraftPosition(node.position),
    width: positive(node.style?.width) ?? positive(data.previewWidth) ?? fallback.width,
    height: positive(node.style?.height) ?? positive(data.previewHeight) ?? fallback.height,
  }
}

/** The frame of a group around the union of its members' frames. */
export function groupFrameAround({ x, y, width, height }: Frame): Frame {
  const { horizontal, top, bottom } = GROUP_PADDING
  // The corner is set from the members alone, so when the minimum size applies, the group grows
  // only to the right and downwards.
  return {
    x: Math.round(x - horizontal),
    y: Math.round(y - top),
    width: Math.max(GROUP_MINIMUM_SIZE.width, Math.round(width + 2 * horizontal)),
    height: Math.max(GROUP_MINIMUM_SIZE.height, Math.round(height + top + bottom)),
  }
}
