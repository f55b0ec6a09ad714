/*
 * Turns a reference item into a picture, a video or an icon, and works out the box that a preview
 * takes. ReferenceTileMedia is the base: it walks through the item's sources as they fail and ends
 * at the icon. ReferencePreviewMedia adds a playing video on top and falls back to the tile when
 * that cannot be used.
 */
import { AudioLines, Folders, Image, Text, Video, type LucideIcon } from 'lucide-react'
import { useState, type CSSProperties } from 'react'
import { clamp } from '#shared/kit/values.ts'
import type { ReferenceMedia } from '../reference-views.ts'
import './reference-media.css'

const KIND_ICONS: Readonly<Record<string, LucideIcon>> = {
  group: Folders,
  image: Image,
  video: Video,
  audio: AudioLines,
}

export function ReferenceKindIcon({ kind, size = 16 }: { readonly kind: string; readonly size?: number }) {
  // Kinds without an entry, such as text and document, get the text icon.
  const Icon = KIND_ICONS[kind] ?? Text
  return <Icon aria-hidden style={{ width: size, height: size, strokeWidth: 1.7 }} />
}

export const isPictured = ({ kind }: ReferenceMedia): boolean => kind === 'image' || kind === 'video'

/** Previews cover about the same area whatever their shape. */
export const previewWidthFor = (aspectRatio: number | undefined): number =>
  aspectRatio ? Math.round(clamp(196 * Math.sqrt(aspectRatio), 112, 260)) : 196

/**
 * Ratio 1 gives width 196; ratio 4 would give 392 and is held at 260. Without a ratio no inline
 * style is set.
 */
export const mediaBoxStyle = ({ previewAspectRatio }: ReferenceMedia): CSSProperties | undefined =>
  previewAspectRatio ? { aspectRatio: previewAspectRatio, width: previewWidthFor(previewAspectRatio) } : undefined

/** The first of the item's sources that loads, else its icon. */
export function ReferenceTileMedia({ item, iconSize }: { readonly item: ReferenceMedia; readonly iconSize?: number }) {
  // Failures are remembered by source, not by position, so an item that arrives with a new source
  // is tried again.
  const [failed, setFailed] = useState<readonly string[]>([])
  const usable = (source: string | undefined) => (source && !failed.includes(source) ? source : undefined)
  const giveUp = (source: string) => () => setFailed([...failed, source])
  const { kind, previewSource, mediaSource } = item
  const hasPicture = isPictured(item) || kind === 'group'
  // The preview comes first. Only an image may use its media source as a picture; a video whose
  // preview fails goes on to the video element below, and a group to its icon.
  const picture = hasPicture && (usable(previewSource) ?? (kind === 'image' && usable(mediaSource)))
  if (picture)
    return <img src={picture} alt="" loading="lazy" decoding="async" draggable={false} onError={giveUp(picture)} />
  const video = kind === 'video' && usable(mediaSource)
  if (video) return <video src={video} muted playsInline preload="metadata" onError={giveUp(video)} />
  return <ReferenceKindIcon kind={kind} size={iconSize} />
}

interface PreviewMediaProps {
  readonly item: ReferenceMedia
  readonly name?: string
  readonly playback: 'loop' | 'controls' | 'still'
}

export function ReferencePreviewMedia({ item, name, playback }: PreviewMediaProps) {
  // Compared with the current source on each render, so a changed media source gets its own
  // attempt.
  const [failedSource, setFailedSource] = useState<string>()
  if (item.kind !== 'video' || !item.mediaSource || item.mediaSource === failedSource)
    return <ReferenceTileMedia item={item} iconSize={28} />
  return (
    <video
      src={item.mediaSource}
      poster={item.previewSource}
      aria-label={name}
      autoPlay={playback === 'loop'}
      loop={playback === 'loop'}
      controls={playback === 'controls'}
      muted
      playsInline
      preload="metadata"
      onError={() => setFailedSource(item.mediaSource)}
    />
  )
}

/**
 * A count of zero shows no badge.
 */
export function ReferenceThumbnail({ item, count }: { readonly item: ReferenceMedia; readonly count?: number }) {
  return (
    <span className="reference-thumbnail">
      <ReferenceTileMedia item={item} />
      {count ? <b>{count}</b> : null}
    </span>
  )
}
