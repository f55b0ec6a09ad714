import { Container, type Graphics, type Text } from 'pixi.js'
import { truncateDisplayFileName } from '#shared/canvas/nodes/display-names.ts'
import { clamp, finiteOr } from '#shared/kit/values.ts'
import { createLabel, fontOf, setRasterFactor } from '../fonts.ts'
import { createDrawing, detailAtZoom, usableSide } from '../look.ts'
import { drawKindIcon, ICON_WIDTH, type IconKind } from './kind-icons.ts'

const TITLE_FONT = { size: 13, lineHeight: 18, weight: '500' } as const
const TITLE_LEFT = ICON_WIDTH + 6
const WIDTH_BUCKET = 24
const TOLERANCE = 0.0001
/** Between these a title keeps its size on screen. A node's must stay within its clearance; a group's may grow on. */
const SCALE = { minimum: 0.5, node: 1.6, group: 5 }

interface IdentityValues {
  kind: IconKind | null
  title: string
  nodeWidth: number
  selected: boolean
  zoom: number
}

/** The title line above a node or group: the kind's icon and the name. */
export interface IdentityLabel {
  readonly root: Container
  /** Made when the line first shows, which in the far view it never does. */
  parts: { readonly icon: Graphics; readonly label: Text } | null
  /** The title gives way to its editor; the icon stays. */
  isTitleHidden: boolean
  /** A bucket of −1 forces a new fit. */
  readonly shown: IdentityValues & { iconKind: IconKind | null; widthBucket: number }
}

/** In world units from the node's top left corner; `offsetY` is the line's middle. Title editors lie on the same place. */
export function identityLayout(kind: IconKind | null, zoom: number) {
  const scale = clamp(1 / zoom, SCALE.minimum, SCALE[kind === 'group' ? 'group' : 'node'])
  return {
    scale,
    offsetY: -scale * (TITLE_FONT.lineHeight / 2 + 4),
    textLeft: TITLE_LEFT * scale,
    fontSize: TITLE_FONT.size * scale,
    presence: detailAtZoom(kind === 'group' ? zoom * 3 : zoom),
  }
}

export function createIdentityLabel(): IdentityLabel {
  const shown = { kind: null, iconKind: null, title: '', nodeWidth: 1, selected: false, zoom: 1, widthBucket: -1 }
  return { root: new Container({ visible: false }), parts: null, isTitleHidden: false, shown }
}

function createParts({ root, isTitleHidden }: IdentityLabel): NonNullable<IdentityLabel['parts']> {
  const icon = createDrawing()
  const label = createLabel(fontOf(TITLE_FONT), { x: TITLE_LEFT, anchor: { x: 0, y: 0.5 }, visible: !isTitleHidden })
  root.addChild(icon, label)
  return { icon, label }
}

export function hideTitle(identity: IdentityLabel, isHidden: boolean): void {
  identity.isTitleHidden = isHidden
  if (identity.parts) identity.parts.label.visible = !isHidden
}

function fillIn(identity: IdentityLabel, widthBucket: number): void {
  const { icon, label } = (identity.parts ??= createParts(identity))
  const { shown } = identity
  if (shown.iconKind !== shown.kind) drawKindIcon(icon, (shown.iconKind = shown.kind))
  if (widthBucket === shown.widthBucket) return
  shown.widthBucket = widthBucket
  label.text = truncateDisplayFileName(shown.title, widthBucket * WIDTH_BUCKET, fontOf(TITLE_FONT).widthOf, '')
}

/** Answers whether anything visible changed. */
export function layoutIdentityLabel(
  identity: IdentityLabel,
  { nodeWidth, selected, zoom }: Partial<Pick<IdentityValues, 'nodeWidth' | 'selected' | 'zoom'>> = {},
): boolean {
  const { root, shown } = identity
  if (nodeWidth !== undefined) shown.nodeWidth = usableSide(nodeWidth)
  shown.selected = selected ?? shown.selected
  shown.zoom = finiteOr(zoom, shown.zoom)
  const { scale, offsetY, presence } = identityLayout(shown.kind, shown.zoom)
  const alpha = presence * (shown.selected ? 1 : 0.66)
  const bucket = Math.max(1, Math.floor((shown.nodeWidth / scale - TITLE_LEFT) / WIDTH_BUCKET))
  const moved = [scale - root.scale.x, alpha - root.alpha, offsetY - root.y].some((by) => Math.abs(by) > TOLERANCE)
  const changed = moved || (presence > 0 && bucket !== shown.widthBucket)
  root.renderable = presence > 0
  if (presence > 0) fillIn(identity, bucket)
  if (moved) {
    root.y = offsetY
    root.scale.set(scale)
    root.alpha = alpha
  }
  return changed
}

export function updateIdentityLabel(identity: IdentityLabel, { kind, title, ...layout }: IdentityValues): void {
  const { shown } = identity
  if (kind !== shown.kind || title !== shown.title) Object.assign(shown, { kind, title, widthBucket: -1 })
  identity.root.visible = true
  layoutIdentityLabel(identity, layout)
}

/** One texel for each pixel at the size that the title has on screen, which is what keeps small type crisp. */
export function sharpenIdentityLabel({ root, parts, shown }: IdentityLabel, deviceScaleFactor: number): boolean {
  if (!root.renderable || !parts) return false
  const onScreen = identityLayout(shown.kind, shown.zoom).scale * shown.zoom * deviceScaleFactor
  return setRasterFactor(parts.label, Math.max(1, Math.ceil(onScreen * 4 - TOLERANCE) / 4))
}
