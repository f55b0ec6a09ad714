/*
 * Lays out the chosen references as numbered tiles, with frame slots in front for layouts that
 * take a first or last frame. ReferenceStrip decides which items become slots, single tiles or
 * group clusters, and passes one set of handlers down to them. The tiles and slots hold no state
 * of their own beyond the hover hook, and report adding and removing through those handlers.
 */
import { ArrowRight, Folders, Plus, X } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { joinParts, shortNameOf, type NumberedReference } from '../reference-views.ts'
import { useReferenceHoverAnchor, type HoverMode } from './hover-preview.tsx'
import { isPictured, ReferenceTileMedia } from './reference-media.tsx'
import './reference-strip.css'

export type StripLayout = 'default' | 'first_last_frame' | 'first_frame'

/**
 * Which handlers are given also decides which buttons appear: without onRemoveReference there is
 * no remove button, and without onAddReference an empty slot offers no add button.
 */
interface StripHandlers {
  readonly hoverPreviewMode?: HoverMode
  readonly onAddReference?: () => void
  readonly onRemoveReference?: (item: NumberedReference) => void
}

/** Neither the tile nor the canvas behind it hears of the press. */
const pressOnly = (action: () => void) => ({
  onPointerDown: (event: MouseEvent) => event.stopPropagation(),
  onClick(event: MouseEvent) {
    event.preventDefault()
    event.stopPropagation()
    action()
  },
})

function RemoveButton({ label, onRemove }: { readonly label: string; readonly onRemove: () => void }) {
  return (
    <button type="button" className="reference-remove" aria-label={label} {...pressOnly(onRemove)}>
      <X aria-hidden />
    </button>
  )
}

/**
 * The caption is left out only for an unnamed item that has a picture to show; the number badge is
 * there in either case. The preview is rendered inside the tile, so an inline card is laid out
 * from there.
 */
export function ReferenceTile({
  item,
  hoverPreviewMode = 'inline',
  onRemoveReference,
}: StripHandlers & { readonly item: NumberedReference }) {
  const { anchor, preview } = useReferenceHoverAnchor(item, hoverPreviewMode)
  const name = shortNameOf(item)
  const isAnnotated = Boolean(item.referenceName)
  // Judged from kind and sources alone, before anything has loaded.
  const hasVisual = isPictured(item) && Boolean(item.previewSource ?? item.mediaSource)
  return (
    <div
      {...anchor}
      className="reference-tile"
      role="group"
      aria-label={joinParts(
        item.label,
        name,
        item.sourceGroupId && '来自编组',
        item.referenceNote,
        item.issue && '暂无产物',
      )}
      data-annotated={isAnnotated || undefined}
      data-issue={item.issue}
      data-grouped={item.sourceGroupId && ''}
    >
      <span className="reference-thumbnail">
        <ReferenceTileMedia item={item} />
        <i className="reference-number">
          {item.sourceGroupId && <Folders aria-hidden />}
          {item.label}
        </i>
        {(isAnnotated || !hasVisual) && <span className="reference-caption ui-ellipsis">{name}</span>}
      </span>
      {onRemoveReference && <RemoveButton label={`删除参考项${name}`} onRemove={() => onRemoveReference(item)} />}
      {preview}
    </div>
  )
}

/**
 * A fixed place for one frame, filled or empty. The label stays as caption in both states, while
 * the accessible name adds the item's short name or says that the slot is still waiting.
 */
export function FrameReferenceSlot({
  label,
  item,
  hoverPreviewMode = 'inline',
  onAddReference,
  onRemoveReference,
}: StripHandlers & { readonly label: string; readonly item?: NumberedReference }) {
  // Called for an empty slot too, as hooks must run in the same order on each render; without an
  // item it yields no preview.
  const { anchor, preview } = useReferenceHoverAnchor(item, hoverPreviewMode)
  const state = item ? shortNameOf(item) : '待接入'
  return (
    <div
      {...anchor}
      className="reference-tile"
      role="group"
      aria-label={`${label} · ${state}`}
      data-empty={!item || undefined}
    >
      <span className="reference-thumbnail">
        {item && <ReferenceTileMedia item={item} />}
        <span className="reference-caption">{label}</span>
      </span>
      {!item && onAddReference && (
        <button type="button" className="reference-slot-add" aria-label={`添加${label}`} {...pressOnly(onAddReference)}>
          <Plus aria-hidden />
        </button>
      )}
      {item && onRemoveReference && (
        <RemoveButton label={`删除${label}${state}`} onRemove={() => onRemoveReference(item)} />
      )}
      {preview}
    </div>
  )
}

type ItemsProps = StripHandlers & { readonly items: readonly NumberedReference[] }

const frameCandidates = (items: readonly NumberedReference[]) =>
  items.filter(({ kind, issue }) => kind === 'image' && issue !== 'missing-asset')

export function FirstLastFrameSlots({ items, ...handlers }: ItemsProps) {
  // The slots fill by order among the usable images. For an image with a missing asset, image B, a
  // video and image C, B becomes the first frame and C the last. With a single usable image the
  // last slot stays empty.
  const [first, last] = frameCandidates(items)
  return (
    <div className="reference-frames" role="group" aria-label="首尾帧素材槽">
      <FrameReferenceSlot label="首帧" item={first} {...handlers} />
      <ArrowRight aria-hidden />
      <FrameReferenceSlot label="尾帧" item={last} {...handlers} />
    </div>
  )
}

/**
 * Takes the first usable image; further ones are not shown in this layout.
 */
export function FirstFrameSlot({ items, ...handlers }: ItemsProps) {
  return (
    <div className="reference-frames" role="group" aria-label="首帧素材槽">
      <FrameReferenceSlot label="首帧" item={frameCandidates(items)[0]} {...handlers} />
    </div>
  )
}

export function ReferenceStrip({
  items,
  layout = 'default',
  leadingAccessory,
  ...handlers
}: ItemsProps & { readonly layout?: StripLayout; readonly leadingAccessory?: ReactNode }) {
  // In the frame layouts images belong to the slots, so they are kept out of the tiles and none is
  // drawn twice.
  const tiled = layout === 'default' ? items : items.filter(({ kind }) => kind !== 'image')
  // Searches the tiled items only, so the size announced for a cluster matches the tiles drawn in
  // it.
  const clusterOf = (item: NumberedReference) => tiled.filter((other) => other.sourceGroupId === item.sourceGroupId)
  const tile = (item: NumberedReference) => <ReferenceTile key={item.id} item={item} {...handlers} />

  // A group is drawn once, at the place of its first member. For a (group g), b, c (group g), the
  // call for a draws the cluster of a and c, b follows as a plain tile, and the call for c answers
  // false, which React renders as nothing.
  function tileOrCluster(item: NumberedReference) {
    if (!item.sourceGroupId) return tile(item)
    const members = clusterOf(item)
    return (
      members[0] === item && (
        <div
          key={item.sourceGroupId}
          className="reference-cluster"
          role="group"
          aria-label={`编组参考，${members.length} 项素材`}
          data-several={members.length > 1 || undefined}
        >
          {members.map(tile)}
        </div>
      )
    )
  }

  // Slots come before tiles. The general add button belongs to the default layout and is disabled
  // without a handler; in the frame layouts adding starts from an empty slot. Emptiness is judged
  // by all items, including images that went to the slots.
  return (
    <div className="reference-strip" role="group" aria-label="参考素材" data-empty={items.length === 0 || undefined}>
      {leadingAccessory}
      {layout === 'first_last_frame' && <FirstLastFrameSlots items={items} {...handlers} />}
      {layout === 'first_frame' && <FirstFrameSlot items={items} {...handlers} />}
      {tiled.map(tileOrCluster)}
      {layout === 'default' && (
        <button
          type="button"
          className="reference-add"
          aria-label="添加参考素材"
          title="添加参考素材"
          disabled={!handlers.onAddReference}
          onClick={() => handlers.onAddReference?.()}
        >
          <Plus aria-hidden />
          {items.length === 0 && '参考素材'}
        </button>
      )}
    </div>
  )
}
