/*
 * Offers the panel in which the adjustments of the chosen layer are listed, added, switched off
 * and edited. One store holds the id of the open adjustment: the add button and the rows write it,
 * and the panel reads it to put the editor beneath the matching row. The layer itself is not
 * copied into the panel; it is looked up in the editor's state on each render, and changes go back
 * through the editor. A locked layer keeps its list, but its adjustment editor stays closed.
 */
import { ChevronDown, ChevronRight, Eye, EyeOff, Plus, SlidersHorizontal, SquareDashed } from 'lucide-react'
import { useState } from 'react'
import { TONE_KINDS } from '#shared/extensions/editor/parameters/tone.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { Menu } from '../../../ui/menu.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { isLocked } from '../../document/layers.ts'
import type { Layer, LayerAdjustment } from '../../document/types.ts'
import type { EditorTool, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { addAdjustment, applyAdjustments, withChange } from './adjusting.ts'
import { AdjustmentEditor } from './adjustment-editor.tsx'
import { KINDS } from './kinds.ts'
import './adjust.css'

/**
 * The store is made once with the tool and not in the panel, so the open adjustment is remembered
 * when the panel is taken away and shown again.
 */
export function createAdjustTool(): EditorTool {
  /** The adjustment whose controls are open. */
  const open = createStore<string | null>(null)
  return {
    id: 'adjust',
    label: '调整与效果',
    icon: SlidersHorizontal,
    key: 'a',
    section: 'adjust',
    Panel: ({ editor }) => <AdjustPanel editor={editor} open={open} />,
  }
}

/**
 * The store is passed down as it is, not its value, so a row or the add button can set it without
 * a callback.
 */
type PanelProps = ToolProps & { readonly open: Store<string | null> }

function AdjustPanel({ editor, open }: PanelProps) {
  const scene = useStore(editor.state)
  // An id that belongs to another layer matches no row, so nothing has to be reset when the choice
  // of layer changes.
  const openId = useStore(open)
  const layer = chosenLayer(scene)
  if (!layer) return <p className="editor-hint">请先选择一个图层或组。</p>
  const locked = isLocked(scene.document, layer.id)
  return (
    <>
      <div className="editor-row">
        <AddButton editor={editor} layer={layer} disabled={locked} open={open} />
        {layer.kind === 'pixels' && layer.adjustments.length > 0 && (
          <Button size="small" disabled={locked} onClick={() => void applyAdjustments(editor, layer.id)}>
            应用到像素
          </Button>
        )}
      </div>
      {layer.adjustments.length === 0 && (
        <p className="editor-hint">调整不改动原来的像素，随时可以修改或关闭。有选区时，只调整选中的部分。</p>
      )}
      <ol className="editor-adjustments" aria-label="调整，自上而下依次处理">
        {layer.adjustments.map((each) => (
          <li key={each.id} data-off={!each.enabled || undefined}>
            <AdjustmentRow editor={editor} layer={layer} adjustment={each} open={open} />
            {each.id === openId && !locked && <AdjustmentEditor editor={editor} layer={layer} adjustment={each} />}
          </li>
        ))}
      </ol>
    </>
  )
}

interface RowProps extends PanelProps {
  readonly layer: Layer
  readonly adjustment: LayerAdjustment
}

function AdjustmentRow({ editor, layer, adjustment, open }: RowProps) {
  const { id, enabled, mask } = adjustment
  // Each row listens to the store itself. Opening one row closes the other, as there is one id for
  // all.
  const isOpen = useStore(open) === id
  const { label } = KINDS[adjustment.adjustment.kind]
  // Turns round the value found in the layer at the time of the change, not the one that was
  // drawn. The place in the list and the parameters stay, so switching on again brings the same
  // result back.
  const toggle = withChange(id, (each) => ({ ...each, enabled: !each.enabled }))
  return (
    <header>
      <IconButton
        icon={enabled ? Eye : EyeOff}
        label={enabled ? `关闭${label}` : `启用${label}`}
        size="small"
        onClick={() => editor.changeLayer(enabled ? '关闭调整' : '启用调整', layer.id, toggle)}
      />
      <button type="button" aria-expanded={isOpen} onClick={() => open.set(isOpen ? null : id)}>
        <span className="ui-ellipsis">{label}</span>
        {mask && <SquareDashed aria-label="只调整一部分" />}
        {isOpen ? <ChevronDown aria-hidden /> : <ChevronRight aria-hidden />}
      </button>
    </header>
  )
}

interface AddProps extends PanelProps {
  readonly layer: Layer
  readonly disabled: boolean
}

function AddButton({ editor, layer, disabled, open }: AddProps) {
  // Where the menu stands, in coordinates of the window; null while it is closed.
  const [place, setPlace] = useState<{ readonly x: number; readonly y: number } | null>(null)
  // A section starts where the family differs from that of the kind before, so kinds of one family
  // must stand together in TONE_KINDS. The first kind has none before it and starts no section.
  const items = TONE_KINDS.map((kind, index) => ({
    label: KINDS[kind].label,
    startsSection: index > 0 && KINDS[TONE_KINDS[index - 1]!].family !== KINDS[kind].family,
    // The id comes back at once, so the new adjustment is opened in the same step.
    onSelect: () => open.set(addAdjustment(editor, layer.id, kind)),
  }))
  return (
    <>
      <Button
        size="small"
        icon={Plus}
        disabled={disabled}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => {
          // Read during the click, since `currentTarget` is gone once the event has been handled.
          // The menu opens 4 pixels below the button, at its left edge.
          const { left, bottom } = currentTarget.getBoundingClientRect()
          setPlace({ x: left, y: bottom + 4 })
        }}
      >
        添加调整
      </Button>
      {place && <Menu label="添加调整" at={place} items={items} onClose={() => setPlace(null)} />}
    </>
  )
}
