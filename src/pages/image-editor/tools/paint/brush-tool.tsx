/*
 * Builds the brush or the eraser, which share all code and differ by the kind given. Each tool
 * made here holds its own settings and pointer position in stores, which the panel, the outline,
 * the keys and the strokes all read. A press checks whether the chosen layer can be painted, then
 * passes a snapshot of the settings to the editor's stroke and hands the stroke's own functions
 * back for the rest of the drag.
 */
import { Brush, Eraser } from 'lucide-react'
import type { BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { clamp } from '#shared/kit/values.ts'
import { useStore } from '../../../ui/use-store.ts'
import { ColorField } from '../../controls/color-field.tsx'
import { hexColor } from '../../controls/colors.ts'
import type { Point } from '../../document/geometry.ts'
import { findLayer, isLocked } from '../../document/layers.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'
import type { StrokeInk } from '../../painting/apply-stroke.ts'
import { BrushFields } from './brush-fields.tsx'
import { BrushPresets } from './brush-presets.tsx'
import { TipOutline } from './tip-outline.tsx'

const FIRST_BRUSH: BrushSettings = {
  size: 32,
  hardness: 0.8,
  opacity: 1,
  flow: 1,
  spacing: 0.12,
  angle: 0,
  tip: { kind: 'round' },
}

export function createBrushTool(kind: 'paint' | 'erase'): EditorTool {
  // Created with the tool and not with the panel, so the settings survive when the panel is
  // unmounted.
  const settings = createStore<BrushSettings>(FIRST_BRUSH)
  const pointer = createStore<Point | null>(null)
  const erases = kind === 'erase'

  function pick(editor: Editor, at: Point): void {
    const color = editor.colorAt(at)
    // Where there is no color to read, the present one stays.
    if (color) editor.color.set(hexColor(...color))
  }

  function press(editor: Editor, start: ToolPointer) {
    // With Alt held the brush picks colors for the whole drag. The eraser has no use for a color
    // and erases as usual.
    if (start.alt && !erases) {
      pick(editor, start)
      const move = (at: Point) => pick(editor, at)
      return { move, end: move, cancel: () => {} }
    }
    const { document, layerId, onMask } = editor.state.getSnapshot()
    const layer = findLayer(document.layers, layerId)
    // Says why and gives null in place of the drag's handlers, so no stroke begins.
    const refuse = (sentence: string) => {
      editor.say(sentence)
      return null
    }
    if (!layer) return refuse('请先新建或选择一个图层。')
    if (isLocked(document, layer.id)) return refuse('图层已锁定，请先解锁。')
    if (!layer.visible) return refuse('图层已隐藏，请先显示。')
    // A group has no pixels of its own, but its mask can be painted.
    if (layer.kind === 'group' && !onMask) return refuse('组不能直接绘制，请选择组里的图层。')
    // On a mask nothing is colored or erased: the brush shows and the eraser hides.
    const acts: StrokeInk['acts'] = onMask ? (erases ? 'hide' : 'show') : kind
    // Taken once at the press; a change of size or opacity during the drag replaces the store's
    // value and leaves this stroke alone.
    const brush = settings.getSnapshot()
    const ink = { acts, color: editor.color.getSnapshot(), opacity: brush.opacity }
    const stroke = editor.beginStroke({ layerId: layer.id, brush, ...ink })
    stroke.to(start)
    return { move: stroke.to, end: stroke.end, cancel: stroke.cancel }
  }

  /** The usual keys of a brush: brackets for its size, digits for its opacity. */
  function keyDown(_editor: Editor, { key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    // Combinations with these keys are not the brush's, so they are reported as unhandled.
    if (ctrlKey || metaKey || altKey) return false
    const brush = settings.getSnapshot()
    if (key === '[' || key === ']') {
      // Steps by 15 percent, but by at least one pixel, since small sizes would otherwise round
      // back to themselves: 100 grows to 115, while 2 would become 2.3 and stay at 2 but goes to
      // 3.
      const size =
        key === ']' ? Math.max(brush.size + 1, brush.size * 1.15) : Math.min(brush.size - 1, brush.size / 1.15)
      settings.set({ ...brush, size: Math.round(clamp(size, 1, 1024)) })
    } else if (/^\d$/.test(key)) settings.set({ ...brush, opacity: key === '0' ? 1 : Number(key) / 10 })
    else return false
    return true
  }

  return {
    id: erases ? 'eraser' : 'brush',
    label: erases ? '橡皮擦' : '画笔',
    icon: erases ? Eraser : Brush,
    key: erases ? 'e' : 'b',
    section: 'paint',
    cursor: 'none',
    press,
    keyDown,
    hover: (_editor, at) => pointer.set(at),
    Panel: ({ editor }) => (
      <>
        {!erases && <PaintColor editor={editor} />}
        <BrushFields editor={editor} settings={settings} />
        <BrushPresets editor={editor} settings={settings} />
      </>
    ),
    Overlay: ({ editor }) => <BrushOutline editor={editor} settings={settings} pointer={pointer} />,
  }
}

function PaintColor({ editor }: ToolProps) {
  const { onMask } = useStore(editor.state)
  const color = useStore(editor.color)
  // A mask takes no color, so a hint replaces the color field.
  if (onMask) return <p className="editor-hint">正在编辑蒙版：画笔显示图层，橡皮擦隐藏图层。</p>
  return <ColorField label="颜色" value={color} onInput={editor.color.set} onChange={editor.color.set} />
}

interface OutlineProps extends ToolProps {
  readonly settings: Store<BrushSettings>
  readonly pointer: Store<Point | null>
}

function BrushOutline({ editor, settings, pointer }: OutlineProps) {
  const { size } = useStore(settings)
  return <TipOutline editor={editor} size={size} pointer={pointer} />
}
