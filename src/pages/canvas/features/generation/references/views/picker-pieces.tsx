/*
 * Draws the rows of the reference picker and the two forms in which one item is shown in detail. A
 * row keeps no state: it reports clicks, focus and hovering through callbacks, and the picker
 * passes the outcome back as props. Each preview report carries the row's rectangle, so that a
 * floating card can be placed beside it, and null ends the preview.
 */
import { Check } from 'lucide-react'
import { kindLabel, type PickerItem } from '../reference-views.ts'
import { ReferenceKindIcon, ReferencePreviewMedia, ReferenceThumbnail } from './reference-media.tsx'
import { PreviewCard } from './hover-preview.tsx'

export interface PickerOptionProps {
  readonly item: PickerItem
  readonly isSelected: boolean
  readonly active: boolean
  /** Such a row still takes clicks: the picker says why it cannot be chosen. */
  readonly selectionBlocked?: boolean
  readonly disabled?: boolean
  readonly onToggle: (item: PickerItem) => void
  readonly onActiveItemChange: (id: string) => void
  readonly onPreviewChange: (item: PickerItem | null, row?: DOMRect) => void
}

/**
 * Only disabled switches the button off; a blocked row is merely announced as disabled. The active
 * row is the one that Tab can reach.
 */
export function ReferencePickerOption(props: PickerOptionProps) {
  const { item, isSelected, active, selectionBlocked, disabled, onPreviewChange } = props
  return (
    <button
      type="button"
      role="option"
      className="reference-row"
      aria-selected={isSelected}
      aria-disabled={selectionBlocked || disabled}
      disabled={disabled}
      tabIndex={active ? 0 : -1}
      onClick={() => props.onToggle(item)}
      onFocus={({ currentTarget }) => {
        // Focus also moves the tab stop to this row, while hovering changes nothing but the
        // preview.
        props.onActiveItemChange(item.id)
        onPreviewChange(item, currentTarget.getBoundingClientRect())
      }}
      onPointerEnter={({ currentTarget }) => onPreviewChange(item, currentTarget.getBoundingClientRect())}
      onBlur={() => onPreviewChange(null)}
      onPointerLeave={() => onPreviewChange(null)}
    >
      <ReferenceThumbnail item={item} />
      <span className="reference-row-text">
        <span className="ui-ellipsis">{item.title}</span>
        <small className="ui-ellipsis">{item.subtitle || item.textPreview}</small>
      </span>
      {isSelected && <Check aria-hidden />}
    </button>
  )
}

/** For windows too narrow for the detail pane. */
export function ReferencePickerHoverPreview({
  item,
  ...position
}: {
  readonly item: PickerItem
  readonly left: number
  readonly top: number
}) {
  // Empty strings fall through to the next choice. When nothing is left, the card shows its own
  // placeholder.
  const text = item.textPreview || item.subtitle || (item.kind === 'group' ? '编组参考' : undefined)
  const audio = (
    <p>
      <ReferenceKindIcon kind="audio" size={12} /> {item.subtitle || '音频参考'}
    </p>
  )
  return <PreviewCard item={item} title={item.title || item.subtitle} text={text} audio={audio} position={position} />
}

export function ReferencePickerDetail({ item }: { readonly item?: PickerItem }) {
  if (!item) {
    return (
      <aside className="reference-detail" aria-label="资源详情" data-empty>
        <ReferenceKindIcon kind="image" size={28} />
        <strong>选择一项查看详情</strong>
        <p>详情会固定显示在这里，不遮挡资源列表。</p>
      </aside>
    )
  }
  // For written items the text itself says most, so it comes before the subtitle; for other kinds
  // the order is reversed.
  const isWritten = item.kind === 'text' || item.kind === 'document'
  const description = isWritten ? item.textPreview || item.subtitle : item.subtitle || item.textPreview
  // The media box is keyed by item id, so another item mounts it afresh and no playback or load
  // failure carries over.
  return (
    <aside className="reference-detail" aria-label={`${item.title} 的资源详情`}>
      <div key={item.id} className="reference-media-box" style={{ aspectRatio: item.previewAspectRatio }}>
        {item.kind === 'audio' && item.mediaSource ? (
          <audio src={item.mediaSource} controls preload="metadata" />
        ) : (
          <ReferencePreviewMedia item={item} playback="controls" />
        )}
      </div>
      <small>
        <ReferenceKindIcon kind={item.kind} size={13} />
        {kindLabel(item.kind)}
      </small>
      <strong>{item.title}</strong>
      <p>{description || '暂无更多说明'}</p>
    </aside>
  )
}
