/*
 * Draws the image editor's layer panel: settings for the chosen layer, the layers as a tree of
 * rows, a footer of buttons and a context menu. Document, chosen layer and mask choice come from
 * the editor's state; edits go out through the imported commands or the editor itself, with a
 * layer's id, and come back as new state. Only passing matters live in React state here: folded
 * groups, the open menu, a name being typed and the drop mark. Arrow keys and drawing both use the
 * same flattened row list, so the keyboard walks exactly the rows on screen.
 */
import {
  ChevronDown,
  ChevronRight,
  Copy,
  CornerLeftDown,
  Eye,
  EyeOff,
  Folder,
  FolderPlus,
  Lock,
  Plus,
  SquareDashed,
  Trash2,
  Type,
} from 'lucide-react'
import { type DragEvent, type KeyboardEvent, memo, useState } from 'react'
import { BLEND_MODES, type BlendMode } from '#shared/extensions/editor/parameters/blend-modes.ts'
import { IconButton } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { Select, TextInput } from '../../ui/field.tsx'
import { Menu, type MenuItem } from '../../ui/menu.tsx'
import { useStore } from '../../ui/use-store.ts'
import { Slider } from '../controls/slider.tsx'
import { type DropPlace, findLayer, updateLayer } from '../document/layers.ts'
import type { Layer } from '../document/types.ts'
import type { Editor } from '../editor/types.ts'
import { BLEND_NAMES } from './blend-names.ts'
import {
  addLayer,
  addMask,
  applyMask,
  deleteLayer,
  dropLayer,
  duplicateLayer,
  groupLayer,
  invertMask,
  mergeDown,
  mergeGroup,
  mergeVisible,
  removeMask,
  setLayer,
  ungroupLayer,
} from './commands.ts'
import { Thumbnail } from './thumbnail.tsx'
import './layers.css'

interface PanelProps {
  readonly editor: Editor
}

/**
 * Hands each row its layer together with callbacks for folding and for the menu. One menu serves
 * all rows, so opening it on another row just replaces what `menu` holds.
 */
export function LayerPanel({ editor }: PanelProps) {
  const { document, layerId, onMask } = useStore(editor.state)
  // Ids of folded groups. Groups start open, and folding is no part of the document, so it is lost
  // when the panel unmounts.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set())
  // Holds the id instead of the layer, so the items are built from the current document at each
  // render. If that layer is gone, `menuItems` returns an empty list.
  const [menu, setMenu] = useState<{ readonly id: string; readonly x: number; readonly y: number } | null>(null)
  // Without a chosen layer the settings are left out and every footer button but the one for a new
  // layer is disabled. The `layer!` in their handlers relies on that.
  const layer = findLayer(document.layers, layerId)

  // Builds a new set each time: React compares state by identity, and a set changed in place would
  // not redraw the rows.
  const toggle = (id: string) =>
    setClosed((before) => (before.has(id) ? without(before, id) : new Set([...before, id])))

  return (
    <section className="editor-layers" aria-label="图层">
      <header>
        <h2>图层</h2>
        <IconButton icon={Plus} label="新建图层" size="small" onClick={() => addLayer(editor)} />
      </header>
      {layer && <LayerSettings editor={editor} layer={layer} />}
      <ul role="tree" aria-label="图层列表" onKeyDown={(event) => moveChoice(event, editor, closed)}>
        {rowsOf(document.layers, closed).map(({ each, depth }) => (
          <LayerRow
            key={each.id}
            editor={editor}
            layer={each}
            depth={depth}
            isChosen={each.id === layerId}
            onMask={each.id === layerId && onMask}
            isClosed={closed.has(each.id)}
            onToggle={toggle}
            onMenu={setMenu}
          />
        ))}
      </ul>
      <footer>
        <IconButton
          icon={CornerLeftDown}
          label="剪贴到下方图层"
          size="small"
          disabled={!layer}
          aria-pressed={layer?.clipping ?? false}
          onClick={() => setLayer(editor, '剪贴', layer!.id, { clipping: !layer!.clipping })}
        />
        <IconButton
          icon={Lock}
          label="锁定图层"
          size="small"
          disabled={!layer}
          aria-pressed={layer?.locked ?? false}
          onClick={() => setLayer(editor, layer!.locked ? '解锁' : '锁定', layer!.id, { locked: !layer!.locked })}
        />
        <IconButton
          icon={SquareDashed}
          label={layer?.mask ? '反转蒙版' : '添加蒙版'}
          size="small"
          disabled={!layer}
          onClick={() => (layer!.mask ? invertMask(editor, layer!.id) : addMask(editor, layer!.id))}
        />
        <IconButton
          icon={FolderPlus}
          label="编组"
          size="small"
          disabled={!layer}
          onClick={() => groupLayer(editor, layer!.id)}
        />
        <IconButton
          icon={Copy}
          label="复制图层"
          size="small"
          disabled={!layer}
          onClick={() => duplicateLayer(editor, layer!.id)}
        />
        <IconButton
          icon={Trash2}
          label="删除图层"
          size="small"
          disabled={!layer}
          onClick={() => deleteLayer(editor, layer!.id)}
        />
      </footer>
      {menu && (
        <Menu
          label="图层操作"
          at={menu}
          items={menuItems(editor, findLayer(document.layers, menu.id))}
          onClose={() => setMenu(null)}
        />
      )}
    </section>
  )
}

/**
 * Copies the set without `id` and leaves the given one as it was, since that one may still be
 * React's current state.
 */
const without = (set: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  new Set([...set].filter((each) => each !== id))

/** As they are seen: the uppermost first. */
function rowsOf(layers: readonly Layer[], closed: ReadonlySet<string>, depth = 0): { each: Layer; depth: number }[] {
  // The document keeps the lowest layer first, so each level is reversed, on a copy. [A, G[B, C],
  // D] gives D, G, C, B, A with depths 0, 0, 1, 1, 0; with G closed it gives D, G, A.
  return layers.toReversed().flatMap((each) => {
    const inside = each.kind === 'group' && !closed.has(each.id) ? rowsOf(each.layers, closed, depth + 1) : []
    return [{ each, depth }, ...inside]
  })
}

/**
 * Moves the choice by one visible row. Layers inside a closed group have no row and are passed
 * over.
 */
function moveChoice(event: KeyboardEvent, editor: Editor, closed: ReadonlySet<string>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  // In an input the arrows belong to the caret or to the value, so they are left alone there.
  if (!step || (event.target as Element).matches('input')) return
  // The arrows would otherwise also scroll the list, and handlers further out would see the same
  // key.
  event.preventDefault()
  event.stopPropagation()
  // Read at the time of the key press, so quick presses in a row each start from the latest
  // choice.
  const { document, layerId } = editor.state.getSnapshot()
  const rows = rowsOf(document.layers, closed)
  // If the chosen layer has no row, `findIndex` gives -1: ArrowDown then takes row 0, while
  // ArrowUp looks up row -2 and finds nothing. Past either end the lookup is undefined too, so the
  // choice stays and does not wrap round.
  const next = rows[rows.findIndex(({ each }) => each.id === layerId) + step]
  if (next) editor.select({ layerId: next.each.id, onMask: false })
}

/**
 * The mask entries depend on whether the layer has a mask: with one there are four, without one a
 * single entry adds it. A group offers ungrouping where other layers offer grouping, and has
 * merging of its own contents besides.
 */
function menuItems(editor: Editor, layer: Layer | null): MenuItem[] {
  if (!layer) return []
  const { id, mask } = layer
  const isGroup = layer.kind === 'group'
  return [
    { label: '复制图层', onSelect: () => duplicateLayer(editor, id) },
    { label: isGroup ? '取消编组' : '编组', onSelect: () => (isGroup ? ungroupLayer : groupLayer)(editor, id) },
    {
      label: layer.clipping ? '取消剪贴' : '剪贴到下方图层',
      // The opposite is taken from the same layer that chose the label, so the entry does what it
      // says.
      onSelect: () => setLayer(editor, '剪贴', id, { clipping: !layer.clipping }),
    },
    {
      label: layer.locked ? '解锁' : '锁定',
      onSelect: () => setLayer(editor, layer.locked ? '解锁' : '锁定', id, { locked: !layer.locked }),
    },
    ...(mask
      ? [
          {
            label: mask.enabled ? '停用蒙版' : '启用蒙版',
            startsSection: true,
            // The new mask is worked out from the layer that `changeLayer` hands in, not from the
            // one the menu was drawn with.
            onSelect: () => editor.changeLayer('蒙版', id, (now) => maskToggled(now)),
          },
          { label: '反转蒙版', onSelect: () => invertMask(editor, id) },
          { label: '应用蒙版', onSelect: () => void applyMask(editor, id) },
          { label: '删除蒙版', onSelect: () => removeMask(editor, id) },
        ]
      : [{ label: '添加蒙版', startsSection: true, onSelect: () => addMask(editor, id) }]),
    { label: '向下合并', startsSection: true, onSelect: () => void mergeDown(editor, id) },
    ...(isGroup ? [{ label: '合并组', onSelect: () => void mergeGroup(editor, id) }] : []),
    { label: '合并可见图层', onSelect: () => void mergeVisible(editor) },
    { label: '删除图层', danger: true, startsSection: true, onSelect: () => deleteLayer(editor, id) },
  ]
}

/**
 * Copies both the layer and its mask, leaving the old ones untouched. A layer without a mask comes
 * back as the same object.
 */
const maskToggled = (layer: Layer): Layer =>
  layer.mask ? { ...layer, mask: { ...layer.mask, enabled: !layer.mask.enabled } } : layer

/**
 * Blend mode and opacity of the chosen layer. The slider works in whole percent and the layer in
 * fractions: 0.456 shows as 46, and choosing 46 stores 0.46.
 */
function LayerSettings({ editor, layer }: PanelProps & { readonly layer: Layer }) {
  // Only a group can pass its contents through, so the extra mode is offered for groups alone.
  const modes: readonly (BlendMode | 'pass-through')[] =
    layer.kind === 'group' ? ['pass-through', ...BLEND_MODES] : BLEND_MODES
  // Runs while the slider moves and gives the editor a changed copy of the document to show. The
  // value goes through `setLayer` only on the slider's `onChange`.
  const preview = (opacity: number) => {
    const { document } = editor.state.getSnapshot()
    editor.preview(updateLayer(document, layer.id, (now) => ({ ...now, opacity: opacity / 100 })))
  }
  return (
    <div className="editor-layer-settings">
      <Select
        label="混合模式"
        value={layer.blend}
        options={modes.map((value) => ({ value, label: BLEND_NAMES[value] }))}
        onChange={(blend) => setLayer(editor, '混合模式', layer.id, { blend } as Partial<Layer>)}
      />
      <Slider
        label="不透明度"
        value={Math.round(layer.opacity * 100)}
        min={0}
        max={100}
        unit="%"
        onInput={preview}
        onChange={(opacity) => setLayer(editor, '不透明度', layer.id, { opacity: opacity / 100 })}
      />
    </div>
  )
}

interface RowProps extends PanelProps {
  readonly layer: Layer
  readonly depth: number
  readonly isChosen: boolean
  /**
   * True only for the chosen row, and only while its mask is the thing being edited.
   */
  readonly onMask: boolean
  readonly isClosed: boolean
  readonly onToggle: (id: string) => void
  readonly onMenu: (menu: { id: string; x: number; y: number }) => void
}

/**
 * The intersection makes all three keys available to `keyof`, whatever shape `DropPlace` itself
 * has.
 */
type DropSide = keyof (DropPlace & { above: 0; below: 0; into: 0 })

/** What is being dragged; the browser hands it over only when it is dropped. */
const DRAG_TYPE = 'application/x-editor-layer'

/**
 * One line of the tree. A click anywhere on it chooses the layer's picture, so the buttons and the
 * name field inside must stop their clicks from bubbling up to it.
 */
const LayerRow = memo(function LayerRow(props: RowProps) {
  const { editor, layer, depth, isChosen, onMask, isClosed, onToggle, onMenu } = props
  const { id, name, visible, locked, clipping, mask } = layer
  // While a name is typed the row is not draggable, so the mouse can select text in the field.
  const [isNaming, setNaming] = useState(false)
  // Where a drop would land now, shown through `data-drop`. Null when nothing is dragged over this
  // row.
  const [side, setSide] = useState<DropSide | null>(null)
  const isGroup = layer.kind === 'group'

  // Divides the row by height. In a row 40 px high, a pointer 12 px from the top gives 0.3: `into`
  // for a group, `above` for another layer. At 0.25 or less a group also gives `above`, and from
  // 0.75 `below`.
  function sideAt({ clientY, currentTarget }: DragEvent): DropSide {
    const { top, height } = currentTarget.getBoundingClientRect()
    const part = (clientY - top) / height
    if (isGroup && part > 0.25 && part < 0.75) return 'into'
    return part < 0.5 ? 'above' : 'below'
  }

  function drop(event: DragEvent): void {
    // Keeps the browser from handling the dropped data in its own way.
    event.preventDefault()
    const dragged = event.dataTransfer.getData(DRAG_TYPE)
    setSide(null)
    // `getData` gives an empty string when the drag carries no layer, and a layer dropped on
    // itself has nowhere to go.
    if (!dragged || dragged === id) return
    // A computed key is typed as any string, hence the cast. At run time the object has one key,
    // such as `{ above: id }`.
    dropLayer(editor, dragged, { [sideAt(event)]: id } as unknown as DropPlace)
  }

  return (
    <li
      role="treeitem"
      aria-selected={isChosen}
      aria-level={depth + 1}
      aria-expanded={isGroup ? !isClosed : undefined}
      tabIndex={isChosen ? 0 : -1}
      className={classNames('editor-layer', !visible && 'is-hidden')}
      style={{ paddingLeft: 6 + depth * 14 }}
      data-drop={side ?? undefined}
      draggable={!isNaming}
      onClick={() => editor.select({ layerId: id, onMask: false })}
      onDoubleClick={() => setNaming(true)}
      onContextMenu={(event) => {
        event.preventDefault()
        // Chooses the layer first, so the settings and footer speak of the same layer as the menu.
        editor.select({ layerId: id, onMask: false })
        onMenu({ id, x: event.clientX, y: event.clientY })
      }}
      onDragStart={(event) => {
        event.dataTransfer.setData(DRAG_TYPE, id)
        event.dataTransfer.effectAllowed = 'move'
      }}
      onDragOver={(event) => {
        // During a drag only the types can be read, not the data. The browser turns type names
        // into lower case, so `DRAG_TYPE` must stay in lower case for this comparison to match.
        if (!event.dataTransfer.types.includes(DRAG_TYPE)) return
        // Without this the browser refuses the row as a target and `onDrop` never fires.
        event.preventDefault()
        setSide(sideAt(event))
      }}
      onDragLeave={() => setSide(null)}
      onDrop={drop}
    >
      <IconButton
        icon={visible ? Eye : EyeOff}
        label={visible ? '隐藏' : '显示'}
        size="small"
        onClick={(event) => {
          // The row's click would otherwise choose the layer whose visibility is being switched.
          event.stopPropagation()
          setLayer(editor, visible ? '隐藏图层' : '显示图层', id, { visible: !visible })
        }}
      />
      {isGroup && (
        <button
          type="button"
          className="editor-fold"
          aria-label={isClosed ? '展开' : '收起'}
          onClick={(event) => {
            event.stopPropagation()
            onToggle(id)
          }}
        >
          {isClosed ? <ChevronRight aria-hidden /> : <ChevronDown aria-hidden />}
        </button>
      )}
      {clipping && <CornerLeftDown aria-label="剪贴到下方图层" className="editor-clips" />}
      {isGroup ? (
        <Folder aria-hidden className="editor-folder" />
      ) : (
        <span className="editor-picture" data-current={(isChosen && !onMask) || undefined}>
          <Thumbnail raster={layer.raster} />
        </span>
      )}
      {mask && (
        <button
          type="button"
          className="editor-picture"
          aria-label="编辑蒙版"
          title="编辑蒙版"
          data-current={onMask || undefined}
          data-off={!mask.enabled || undefined}
          onClick={(event) => {
            // If this click reached the row, its handler would at once set `onMask` back to false.
            event.stopPropagation()
            editor.select({ layerId: id, onMask: true })
          }}
        >
          <Thumbnail raster={mask.raster} inverted={mask.inverted} />
        </button>
      )}
      {isNaming ? (
        <TextInput
          autoFocus
          aria-label="图层名称"
          defaultValue={name}
          maxLength={160}
          onFocus={(event) => event.currentTarget.select()}
          onClick={(event) => event.stopPropagation()}
          onKeyDown={(event) => {
            // Keeps typed keys from the tree's arrow handling and from other handlers further out.
            event.stopPropagation()
            // Escape puts the old name back before the blur, so `onBlur` finds nothing changed.
            // Enter blurs with the typed text, and both keys end in that one place.
            if (event.key === 'Escape') event.currentTarget.value = name
            if (event.key === 'Enter' || event.key === 'Escape') event.currentTarget.blur()
          }}
          onBlur={(event) => {
            const next = event.currentTarget.value.trim()
            setNaming(false)
            // An empty or unchanged name is dropped without a command, so it leaves no rename
            // behind.
            if (next && next !== name) setLayer(editor, '重命名', id, { name: next })
          }}
        />
      ) : (
        <span className="ui-ellipsis">{name}</span>
      )}
      {layer.kind === 'pixels' && layer.drawnFrom?.kind === 'text' && <Type aria-label="文字图层" />}
      {locked && <Lock aria-label="已锁定" />}
    </li>
  )
})
