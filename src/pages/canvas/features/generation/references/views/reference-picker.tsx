/*
 * A dialog in which reference material is chosen for a generation. The context becomes one list of
 * items, which source, search text and page length narrow down to the visible rows. The choice
 * lives here until it is confirmed, and each click passes obstacleTo before it changes anything.
 * Capacity is counted in distinct reference identities rather than rows, since a group can stand
 * for several. Hovering or focusing a row feeds the detail pane, or a floating card in a narrow
 * window.
 */
import { Upload } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { UP_AND_DOWN, walkFocus } from '#pages/ui/focus.ts'
import { Segmented, TextInput } from '#pages/ui/field.tsx'
import { clientArea, placeAnchoredPreview } from '../../editor/frame/placements.ts'
import type { ReferenceContext } from '../composer/types.ts'
import {
  pickerItemFromCanvas,
  pickerItemFromFavorite,
  pickerItemFromGroup,
  selectionKey,
  type PickerItem,
  type ReferenceSelection,
} from '../reference-views.ts'
import { referencePreviewSize } from './hover-preview.tsx'
import { ReferencePickerDetail, ReferencePickerHoverPreview, ReferencePickerOption } from './picker-pieces.tsx'
import './reference-picker.css'

export interface ReferencePickerProps {
  readonly context: ReferenceContext
  readonly uploading: boolean
  /** Why the last upload failed. */
  readonly uploadMessage: string
  readonly onUpload: (files: File[]) => void
  /** False when the model does not take this choice. */
  readonly onConfirm: (selections: readonly ReferenceSelection[]) => boolean
  readonly onClose: () => void
}

const SOURCES = [
  { value: 'canvas', label: '画布素材', empty: '画布上还没有可用的素材，可以先上传文件。' },
  { value: 'group', label: '编组', empty: '没有适合当前模型的编组。' },
  { value: 'favorite', label: '收藏', empty: '还没有收藏的资源。' },
] as const
const PAGE_SIZE = 80
const DETAIL_PANE_MIN_WINDOW = 720
const OPTION_WALK = { steps: UP_AND_DOWN, items: '[role="option"]', stops: true }

/**
 * Distinct ids behind these items; an id shared by two items counts once.
 */
const identitiesOf = (items: readonly PickerItem[]) => new Set(items.flatMap((item) => item.referenceIdentityIds))

/**
 * Canvas items are listed last to first, on a copy that leaves the context's array as it was.
 * Favourites also receive the node ids present among the canvas items.
 */
function listPickerItems({ canvasItems, groupItems, favoriteItems }: ReferenceContext): PickerItem[] {
  const nodeIds = new Set(canvasItems.map(({ sourceNodeId }) => sourceNodeId))
  return [
    ...canvasItems.toReversed().map(pickerItemFromCanvas),
    ...groupItems.map(pickerItemFromGroup),
    ...favoriteItems.map((item) => pickerItemFromFavorite(item, nodeIds)),
  ]
}

export function ReferencePicker({
  context,
  uploading,
  uploadMessage,
  onUpload,
  onConfirm,
  onClose,
}: ReferencePickerProps) {
  const items = useMemo(() => listPickerItems(context), [context])
  // Read once, when the dialog opens. A selection that no longer has an item in the list is
  // dropped. Later contexts build new item objects, which is why chosen items are compared by id.
  const [chosen, setChosen] = useState(() =>
    context.selectedSelections.flatMap((selection) => items.find(({ id }) => id === selectionKey(selection)) ?? []),
  )
  const [source, setSource] = useState<ReferenceSelection['source']>('canvas')
  const [query, setQuery] = useState('')
  const [shownCount, setShownCount] = useState(PAGE_SIZE)
  const [activeId, setActiveId] = useState('')
  // Cleared when the pointer or focus leaves, whereas detail keeps the last item shown.
  const [hovered, setHovered] = useState<{ readonly item: PickerItem; readonly row: DOMRect } | null>(null)
  const [detail, setDetail] = useState<PickerItem>()
  const [refusal, setRefusal] = useState('')
  const fileInput = useRef<HTMLInputElement>(null)

  const { referenceCapacity: capacity } = context
  const wanted = query.trim().toLowerCase()
  // The cut comes after the filter, so a search covers all items of the source and not just the
  // rows already shown. An empty query matches everything.
  const listed = items
    .filter(
      (item) => item.selection.source === source && `${item.title} ${item.subtitle}`.toLowerCase().includes(wanted),
    )
    .slice(0, shownCount)
  const taken = identitiesOf(chosen)
  const isChosen = (item: PickerItem) => chosen.some(({ id }) => id === item.id)
  const replaces = capacity === 1

  // Answers the reason why an item cannot be added, or an empty string. A chosen item is never
  // blocked, so it can be taken out again. With capacity 1, an item of one identity replaces the
  // current choice and needs no free place. Otherwise overlap is checked before room: with 3 of 4
  // places taken, a single item fits, but a group of two would make 5 and is refused.
  function obstacleTo(item: PickerItem): string {
    if (isChosen(item) || (replaces && item.referenceIdentityIds.length === 1)) return ''
    if (item.referenceIdentityIds.some((id) => taken.has(id))) return '其中的素材已经选过了。'
    return taken.size + item.referenceIdentityIds.length > capacity ? `当前模型最多使用 ${capacity} 项参考素材。` : ''
  }

  function toggle(item: PickerItem) {
    const obstacle = obstacleTo(item)
    // An accepted click passes an empty string here and so clears the previous refusal.
    setRefusal(obstacle)
    if (isChosen(item)) setChosen(chosen.filter(({ id }) => id !== item.id))
    else if (!obstacle) setChosen(replaces ? [item] : [...chosen, item])
  }

  function confirm() {
    // On a refusal the dialog stays open with the choice intact. After success nothing here closes
    // it; that is left to the owner.
    if (!onConfirm(chosen.map(({ selection }) => selection))) setRefusal('当前模型不能使用这组参考素材，请调整后再试。')
  }

  // When the active row is filtered out, the first row takes over, so a list with rows can still
  // be reached by Tab.
  const tabStop = listed.find(({ id }) => id === activeId) ?? listed[0]
  const hasDetailPane = innerWidth >= DETAIL_PANE_MIN_WINDOW
  const actions = (
    <>
      <span className="reference-picker-status" role="status" data-refused={refusal || uploadMessage ? '' : undefined}>
        {refusal || uploadMessage || `已选 ${taken.size} / ${capacity}`}
      </span>
      <Button onClick={onClose}>取消</Button>
      <Button variant="primary" disabled={uploading} onClick={confirm}>
        确定
      </Button>
    </>
  )
  return (
    <Dialog title="选择参考素材" width={720} className="reference-picker" onClose={onClose} actions={actions}>
      <div className="reference-picker-tools">
        <Segmented label="素材来源" value={source} options={SOURCES} onChange={setSource} />
        <TextInput
          type="search"
          aria-label="搜索素材"
          placeholder="搜索素材"
          data-autofocus
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Button icon={Upload} busy={uploading} onClick={() => fileInput.current?.click()}>
          上传文件
        </Button>
        <input
          ref={fileInput}
          type="file"
          hidden
          multiple={!replaces}
          accept={context.uploadAccept}
          onChange={({ target }) => {
            setRefusal('')
            // The files are copied into an array first, because resetting the input empties its
            // file list. Without the reset, picking the same file again would raise no change
            // event.
            if (target.files?.length) onUpload([...target.files])
            target.value = ''
          }}
        />
      </div>
      <div className="reference-picker-body">
        <div
          className="reference-picker-list"
          role="listbox"
          aria-label="可选素材"
          aria-multiselectable={!replaces}
          onKeyDown={(event) => void walkFocus(event, OPTION_WALK)}
          onScroll={({ currentTarget: list }) => {
            // Grows the list when less than one further screen lies below the visible part. With a
            // list 400 high and 3200 of content, that begins just past a scrollTop of 2400.
            // Counting from the rows now listed keeps several scroll events before a render from
            // adding several pages.
            if (list.scrollHeight - list.scrollTop < 2 * list.clientHeight) setShownCount(listed.length + PAGE_SIZE)
          }}
        >
          {listed.map((item) => (
            <ReferencePickerOption
              key={item.id}
              item={item}
              isSelected={isChosen(item)}
              active={item === tabStop}
              selectionBlocked={obstacleTo(item) !== ''}
              disabled={uploading}
              onToggle={toggle}
              onActiveItemChange={setActiveId}
              onPreviewChange={(shown, row) => {
                // Leaving a row sends null, which removes the floating card but leaves the detail
                // pane filled.
                setHovered(shown && row ? { item: shown, row } : null)
                if (shown) setDetail(shown)
              }}
            />
          ))}
          {listed.length === 0 && (
            <p>{wanted ? '没有匹配的素材。' : SOURCES.find(({ value }) => value === source)?.empty}</p>
          )}
        </div>
        {hasDetailPane && <ReferencePickerDetail item={detail} />}
        {!hasDetailPane && hovered && (
          <ReferencePickerHoverPreview
            item={hovered.item}
            {...placeAnchoredPreview(hovered.row, referencePreviewSize(hovered.item), clientArea())}
          />
        )}
      </div>
    </Dialog>
  )
}
