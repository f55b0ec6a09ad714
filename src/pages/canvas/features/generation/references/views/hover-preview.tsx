/*
 * Shows a preview card while the pointer rests on a reference. useReferenceHoverAnchor ties the
 * parts together: its anchor props go on the tile, entering the tile measures it, and the
 * resulting position decides whether a preview exists at all. The place is computed from an
 * expected size, because the card is not rendered yet when it is needed. PreviewCard then draws
 * the media or text, either where it stands in the tree or in a portal on the page body.
 */
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { Size } from '#shared/canvas/types.ts'
import { clientArea, placeAnchoredPreview, type PreviewPlacement } from '../../editor/frame/placements.ts'
import { displayNameOf, type NumberedReference, type ReferenceMedia } from '../reference-views.ts'
import { isPictured, mediaBoxStyle, previewWidthFor, ReferencePreviewMedia } from './reference-media.tsx'

export type HoverMode = 'inline' | 'viewport'

/**
 * Expected size of the card, taken before it exists. A picture of ratio 0.5 gets width 139 and
 * would be 278 high, so the height is capped at 252. Without a ratio the width is 196 and the
 * height follows 16:9, about 110.
 */
export function referencePreviewSize(item: ReferenceMedia): Size {
  if (item.kind === 'audio') return { width: 240, height: 84 }
  if (!isPictured(item)) return { width: 228, height: 166 }
  const width = previewWidthFor(item.previewAspectRatio)
  return { width, height: Math.min(252, width / (item.previewAspectRatio || 16 / 9)) }
}

/** The position of a preview for as long as the pointer is over its anchor, also while the page scrolls. */
export function useHoverPosition<Anchor extends HTMLElement>(place: (anchor: Anchor) => PreviewPlacement) {
  const ref = useRef<Anchor>(null)
  const [position, setPosition] = useState<PreviewPlacement | null>(null)
  const measure = () => setPosition(ref.current && place(ref.current))
  // The listeners below are attached once per hover, yet through this they call the measure of the
  // latest render, with its current place function.
  const follow = useEffectEvent(measure)
  const isHovered = position !== null

  useEffect(() => {
    if (!isHovered) return undefined
    const listening = new AbortController()
    addEventListener('resize', () => follow(), { signal: listening.signal })
    // Scroll events of inner elements do not bubble, so only a capturing listener on the window
    // hears them.
    addEventListener('scroll', () => follow(), { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [isHovered])

  return { position, anchor: { ref, onPointerEnter: measure, onPointerLeave: () => setPosition(null) } }
}

export interface PreviewCardProps {
  readonly item: ReferenceMedia
  readonly title: string
  readonly text?: string
  /** With it the card floats at the top level of the page. */
  readonly position?: Pick<PreviewPlacement, 'left' | 'top'> & Partial<PreviewPlacement>
  /** Shown under the title of a sound. */
  readonly audio?: ReactNode
}

export function PreviewCard({ item, title, text, position, audio }: PreviewCardProps) {
  // A group counts as media only when it has a preview source; otherwise it is shown as text.
  const showsMedia = isPictured(item) || (item.kind === 'group' && item.previewSource !== undefined)
  const card = (
    <div
      className="reference-preview"
      data-floating={position && ''}
      data-placement={position?.placement}
      style={position && { left: position.left, top: position.top }}
      aria-hidden={item.kind === 'video' || item.kind === 'audio' ? undefined : true}
    >
      {showsMedia ? (
        <div className="reference-media-box" style={mediaBoxStyle(item)}>
          <ReferencePreviewMedia item={item} name={title} playback="loop" />
        </div>
      ) : (
        <div className="reference-preview-text" data-kind={item.kind}>
          <strong className="ui-ellipsis">{title}</strong>
          {item.kind === 'audio' ? audio : <p>{text || '暂无文字预览'}</p>}
        </div>
      )}
    </div>
  )
  // In the body the card is outside the overflow clipping of the tile's ancestors.
  return position ? createPortal(card, document.body) : card
}

export function ReferenceHoverPreview({
  item,
  position,
}: {
  readonly item: NumberedReference
  readonly position?: PreviewPlacement
}) {
  const name = displayNameOf(item)
  const audio = item.mediaSource ? (
    <audio src={item.mediaSource} aria-label={name} controls autoPlay preload="metadata" />
  ) : (
    <p>暂无音频源</p>
  )
  const text = item.textPreview ?? item.referenceNote
  return <PreviewCard item={item} title={name} text={text} position={position} audio={audio} />
}

export function useReferenceHoverAnchor(item: NumberedReference | undefined, mode: HoverMode) {
  // The hook must run even for an empty slot, so a missing item is measured as text; the preview
  // below stays absent.
  const { position, anchor } = useHoverPosition<HTMLDivElement>((tile) =>
    placeAnchoredPreview(tile.getBoundingClientRect(), referencePreviewSize(item ?? { kind: 'text' }), clientArea()),
  )
  // Inline mode still needs the position as its sign of hovering, but does not hand it on, so the
  // card is not portalled.
  const preview = item && position && (
    <ReferenceHoverPreview item={item} position={mode === 'viewport' ? position : undefined} />
  )
  return { anchor, preview }
}
