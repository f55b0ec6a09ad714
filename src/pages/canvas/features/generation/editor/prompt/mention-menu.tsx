/*
 * Shows the menu of material that can be mentioned in a prompt, with a preview pane for the active
 * row. The active id and the handlers belong to the caller: rows report focus, pointer moves and
 * clicks, and the new id comes back as a prop. The menu itself holds only the side on which the
 * pane opens.
 */
import { Check } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type CSSProperties, type Ref } from 'react'
import { createPortal } from 'react-dom'
import { IGNORE_CANVAS_GESTURE } from '#pages/ui/class-names.ts'
import type { MentionGroup, MentionItem } from '../../references/mention-items.ts'
import { ReferencePreviewMedia, ReferenceThumbnail } from '../../references/views/reference-media.tsx'
import '../../references/views/reference-row.css'

/**
 * Room in pixels that the pane needs beside the menu.
 */
const PREVIEW_PANE_ROOM = 232

/**
 * Encoding keeps blanks out of the id, because ARIA attributes that refer to ids split on them.
 * Menu "m" and item "current:a b" give "m-current%3Aa%20b".
 */
export const mentionOptionId = (menuId: string, itemId: string): string => `${menuId}-${encodeURIComponent(itemId)}`

/**
 * A collection without media of its own is drawn as a plain group; with either source it is shown
 * like other items.
 */
const shownMedia = (item: MentionItem) =>
  item.isCollection && !item.previewSource && !item.mediaSource ? { kind: 'group' as const } : item

interface MenuHandlers {
  readonly menuId: string
  readonly activeItemId: string | undefined
  readonly onActiveItemChange: (id: string) => void
  readonly onSelect: (item: MentionItem) => void
}

export function MentionMenuItem({
  item,
  menuId,
  activeItemId,
  onActiveItemChange,
  onSelect,
  optionRef,
}: MenuHandlers & { readonly item: MentionItem; readonly optionRef?: Ref<HTMLButtonElement> }) {
  // Preventing the default of mousedown keeps the focus and the caret in the prompt while the
  // click still arrives. For the same reason the row stays out of the tab order.
  return (
    <button
      ref={optionRef}
      id={mentionOptionId(menuId, item.id)}
      type="button"
      role="option"
      className="reference-row"
      tabIndex={-1}
      aria-selected={item.id === activeItemId}
      data-collection={item.isCollection}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onSelect(item)}
      onFocus={() => onActiveItemChange(item.id)}
      // Rows that the arrow keys scroll under a resting pointer must not take the choice back.
      onPointerMove={() => onActiveItemChange(item.id)}
    >
      <ReferenceThumbnail item={shownMedia(item)} count={item.collectionCount} />
      <span className="reference-row-text">
        <span className="ui-ellipsis">{item.title}</span>
        <small className="ui-ellipsis">{item.textPreview || item.subtitle || '参考素材'}</small>
      </span>
      {item.isAdded && (
        <span className="mention-added" title="已添加到当前节点">
          <Check aria-hidden />
          已添加
        </span>
      )}
    </button>
  )
}

export function MentionPreviewPane({ item }: { readonly item: MentionItem | undefined }) {
  // The key on the media box makes a new element for each item, so media state of the last item
  // does not linger. Without an active item nothing is drawn.
  return (
    item && (
      <aside className="mention-preview" aria-live="polite">
        <div key={item.id} className="reference-media-box" style={{ aspectRatio: item.previewAspectRatio }}>
          <ReferencePreviewMedia item={shownMedia(item)} playback="still" />
        </div>
        <strong className="ui-ellipsis">{item.title}</strong>
        <p>{item.textPreview || item.subtitle || item.sourceFileName || '参考素材'}</p>
      </aside>
    )
  )
}

export function MentionMenu({
  groups,
  style,
  ...handlers
}: MenuHandlers & { readonly groups: readonly MentionGroup[]; readonly style: CSSProperties | undefined }) {
  const { menuId, activeItemId } = handlers
  const box = useRef<HTMLDivElement>(null)
  // Handed to the active row only. React attaches it before the layout effects run, so the effect
  // below already finds the new row.
  const activeRow = useRef<HTMLButtonElement>(null)
  const [paneSide, setPaneSide] = useState<'left' | 'right'>('right')
  useLayoutEffect(() => {
    // 'nearest' scrolls only when the row is out of sight, and then by the least amount.
    activeRow.current?.scrollIntoView({ block: 'nearest' })
  }, [activeItemId])
  useLayoutEffect(() => {
    // A menu whose right edge is at 1188 in a window 1200 wide would need 1420, so its pane goes
    // left. The side is measured again only when the menu's left changes, before the browser
    // paints.
    setPaneSide(box.current!.getBoundingClientRect().right + PREVIEW_PANE_ROOM > innerWidth ? 'left' : 'right')
  }, [style?.left])

  // Rendered into the body, so that ancestors of the prompt cannot clip it. React events still
  // bubble to the component's React parents, which is why the box carries the canvas gesture
  // marker.
  return createPortal(
    <div ref={box} className="mention-menu" style={style} data-pane-side={paneSide} {...IGNORE_CANVAS_GESTURE}>
      <div id={menuId} role="listbox" aria-label="引用素材" onMouseDown={(event) => event.preventDefault()}>
        {groups.map((group) => (
          <div key={group.id} role="group" aria-label={group.title}>
            <h4 aria-hidden>{group.title}</h4>
            {group.items.map((item) => (
              <MentionMenuItem
                key={item.id}
                item={item}
                optionRef={item.id === activeItemId ? activeRow : undefined}
                {...handlers}
              />
            ))}
          </div>
        ))}
        {groups.length === 0 && <p>暂无可引用的素材</p>}
      </div>
      <MentionPreviewPane item={groups.flatMap(({ items }) => items).find(({ id }) => id === activeItemId)} />
    </div>,
    document.body,
  )
}
