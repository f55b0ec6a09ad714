/*
 * Draws one resource as a list item whose button holds a picture, a mark for its standing, an icon
 * for its type and the title. The picture is the entry's asset when that has a usable address,
 * otherwise the start of its text, otherwise the type icon. The card keeps no selection of its
 * own: a click hands the entry to onPoint and a double click to onActivate, after the clicks that
 * make it up have already called onPoint.
 */
import { AudioLines, File, FileText, Image, Layers, type LucideIcon, Star, Table2, Type, Video } from 'lucide-react'
import { memo, useState } from 'react'
import { displayUrl } from '#shared/canvas/draft/media-paths.ts'
import type { ResourceContentType } from '#shared/canvas/resources/resource-item.ts'
import { STANDING_LABELS, TYPE_LABELS, type ResourceEntry } from './resource-entries.ts'

const ICONS: Readonly<Record<ResourceContentType, LucideIcon>> = {
  image: Image,
  video: Video,
  audio: AudioLines,
  text: Type,
  document: FileText,
  table: Table2,
  mixed: Layers,
  file: File,
}
const EXCERPT_LENGTH = 120

function Thumbnail({
  entry: { primaryAsset: asset, contentType, output, standing },
}: {
  readonly entry: ResourceEntry
}) {
  // Holds the address that failed rather than a flag, so a new thumbnail or path is tried again
  // without any reset.
  const [failedSource, setFailedSource] = useState('')
  // The originals of a whole folder would be far too much: such a card waits for its thumbnail.
  const src = displayUrl(asset?.thumbnailPath || (standing === 'file' ? '' : asset?.path))
  const media = { src, onError: () => setFailedSource(src) }
  if (asset && src && src !== failedSource) {
    // A thumbnail is drawn as an image whatever the asset is, so a video that has one needs no
    // video element.
    if (asset.thumbnailPath || asset.type === 'image')
      return <img {...media} alt="" loading="lazy" decoding="async" draggable={false} />
    if (asset.type === 'video') return <video {...media} preload="metadata" muted tabIndex={-1} />
  }
  // A text of 500 characters shows its first 120; an empty one falls through to the icon.
  if (contentType === 'text' && output) return <q>{output.slice(0, EXCERPT_LENGTH)}</q>
  const Icon = ICONS[contentType]
  return <Icon aria-hidden />
}

export interface ResourceCardProps {
  readonly entry: ResourceEntry
  readonly current: boolean
  readonly isTabStop: boolean
  readonly onPoint: (entry: ResourceEntry) => void
  readonly onActivate: (entry: ResourceEntry) => void
}

/**
 * The props are compared shallowly, so a new entry object or a new callback draws the card again.
 */
export const ResourceCard = memo(function ResourceCard({
  entry,
  current,
  isTabStop,
  onPoint,
  onActivate,
}: ResourceCardProps) {
  const { title, contentType, standing, assets, favorite } = entry
  const Icon = ICONS[contentType]
  return (
    <li>
      <button
        type="button"
        className="artifact-card"
        title={title}
        tabIndex={isTabStop ? 0 : -1}
        aria-current={current || undefined}
        onClick={() => onPoint(entry)}
        onDoubleClick={() => onActivate(entry)}
      >
        <span className="artifact-card-picture">
          <Thumbnail entry={entry} />
          {standing !== 'onCanvas' && <mark data-standing={standing}>{STANDING_LABELS[standing]}</mark>}
          {contentType === 'image' && assets.length > 1 && <small>{assets.length} 张</small>}
        </span>
        <span className="artifact-card-title">
          <Icon role="img" aria-label={TYPE_LABELS[contentType]} />
          <span className="ui-ellipsis">{title}</span>
          {favorite && <Star role="img" aria-label="已收藏" fill="currentColor" />}
        </span>
      </button>
    </li>
  )
})
