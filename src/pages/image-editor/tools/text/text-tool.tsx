/*
 * Connects the text tool to the stage and the panel, around one style store and one editing state
 * that both share. A press on the stage finishes a draft, opens the text under it or begins a new
 * one; keys can finish or open one too. The panel reads the draft, the chosen text or the style,
 * and writes back through restyle, while the overlay shows the field as long as there is a draft.
 */
import { AlignCenter, AlignLeft, AlignRight, Bold, Italic, Type } from 'lucide-react'
import { createStore } from '#shared/kit/store.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { Select } from '../../../ui/field.tsx'
import { useStore } from '../../../ui/use-store.ts'
import { ColorField } from '../../controls/color-field.tsx'
import { Slider } from '../../controls/slider.tsx'
import { inverted, type Point, project } from '../../document/geometry.ts'
import { eachLayer } from '../../document/layers.ts'
import { layerToDocument } from '../../document/transforms.ts'
import type { Editor, EditorTool, ToolProps } from '../../editor/types.ts'
import { chosenLayer } from '../../layers/commands.ts'
import { createFirstSize } from '../first-size.ts'
import { sharperBy } from '../sharpness.ts'
import { redrawText } from './redraw-text.ts'
import { createTextEditing, type TextEditing, type TextStyle } from './text-editing.ts'
import { TextEntry } from './text-entry.tsx'
import { isText, type TextLayer } from './text-layer.ts'

const GENERIC = [
  { value: 'sans-serif', label: '黑体（默认）' },
  { value: 'serif', label: '宋体（默认）' },
]
const ALIGNMENTS = [
  { value: 'left', label: '左对齐', icon: AlignLeft },
  { value: 'center', label: '居中', icon: AlignCenter },
  { value: 'right', label: '右对齐', icon: AlignRight },
] as const

const FIRST_STYLE: TextStyle = {
  font: 'sans-serif',
  size: 72,
  color: '#1d2126',
  bold: false,
  italic: false,
  align: 'left',
  lineSpacing: 1.3,
}

/** The uppermost text at a point of the document. */
function textAt(editor: Editor, at: Point): TextLayer | null {
  const { layers } = editor.state.getSnapshot().document
  const texts = [...eachLayer(layers)].filter((layer) => isText(layer) && layer.visible) as TextLayer[]
  return (
    texts.findLast((layer) => {
      // The point is taken back into the layer's own pixels, so turned and distorted texts are hit
      // correctly. A layer whose transform cannot be inverted is passed over.
      const back = inverted(layerToDocument(layer))
      if (!back) return false
      const { x, y } = project(back, at)
      // The whole box counts, gaps between letters included. The far edges are outside: a width of
      // 60 takes x from 0 to just below 60.
      return x >= 0 && y >= 0 && x < layer.raster.width && y < layer.raster.height
    }) ?? null
  )
}

export function createTextTool(): EditorTool {
  const style = createStore(FIRST_STYLE)
  const editing = createTextEditing(style)
  // Replaces the size alone; the other fields of the style are kept.
  const setFirstSize = createFirstSize(1 / 20, (size) => style.set({ ...style.getSnapshot(), size }))

  return {
    id: 'text',
    label: '文字',
    icon: Type,
    key: 't',
    section: 'insert',
    cursor: 'text',
    press(editor, start) {
      // The field leaves presses on the stage to this place. Such a press only finishes the draft,
      // and it takes another one to begin or open a text.
      if (editing.draft.getSnapshot()) {
        editing.close(editor)
        return null
      }
      const nothing = () => {}
      // The field takes the focus, which a press would take away again.
      const end = () => {
        // Uses the point of the press, not of the release, so a small drag in between does not
        // shift the text. A cancelled press does nothing.
        const layer = textAt(editor, start)
        if (layer) editing.open(editor, layer)
        else editing.begin({ left: start.x, top: start.y })
      }
      return { move: nothing, end, cancel: nothing }
    },
    enter(editor) {
      setFirstSize(editor)
      // Leaving by this function closes the draft, so that what was typed gets into the document
      // instead of being lost.
      return () => editing.close(editor)
    },
    keyDown(editor, event) {
      if (event.key === 'Escape' || event.key === 'Enter') {
        const layer = chosenLayer(editor.state.getSnapshot())
        // A draft comes first: both keys finish it. Without one, Enter opens the chosen text, and
        // Escape is reported as not handled.
        if (editing.draft.getSnapshot()) editing.close(editor)
        else if (event.key === 'Enter' && isText(layer)) editing.open(editor, layer)
        else return false
        return true
      }
      // Undoing and saving are about all that was typed.
      editing.close(editor)
      return false
    },
    // Panel and Overlay are created once with the tool, not on each render. A new component each
    // time would make React mount the field afresh and lose the caret.
    Panel: ({ editor }) => <TextPanel editor={editor} editing={editing} />,
    Overlay: ({ editor }) => <TextEntry editor={editor} editing={editing} />,
  }
}

function TextPanel({ editor, editing }: ToolProps & { readonly editing: TextEditing }) {
  const draft = useStore(editing.draft)
  const style = useStore(editing.style)
  const scene = useStore(editor.state)
  const layer = chosenLayer(scene)
  // Half of this bounds the size slider, though never below 200 or the present size. A height of
  // 3000 allows 1500, but a text of size 1800 raises the end to 1800.
  const tallest = Math.max(...scene.document.artboards.map(({ height }) => height))
  // The draft goes before the chosen layer, because its settings may already differ from those in
  // the document.
  const shown = draft?.settings ?? (isText(layer) ? layer.drawnFrom : style)
  const fonts = [...GENERIC, ...editor.fonts.map((font) => ({ value: font, label: font }))]
  // A font that is not in the list gets an entry of its own, so that the Select still has an
  // option for the current value.
  const isMissing = !fonts.some(({ value }) => value === shown.font)
  // For final values. On a chosen text this changes the document, while `show` below only
  // previews; with a draft, both merely update the draft.
  const set = (change: Partial<TextStyle>) => editing.restyle(editor, change, true)
  const show = (change: Partial<TextStyle>) => editing.restyle(editor, change, false)

  return (
    <>
      <Select
        label="字体"
        value={shown.font}
        options={isMissing ? [{ value: shown.font, label: `${shown.font}（未安装）` }, ...fonts] : fonts}
        onChange={(font) => set({ font })}
      />
      <Slider
        label="字号"
        value={shown.size}
        min={4}
        max={Math.max(200, Math.round(tallest / 2), Math.ceil(shown.size))}
        onInput={(size) => show({ size })}
        onChange={(size) => set({ size })}
      />
      <Slider
        label="行距"
        value={shown.lineSpacing}
        min={0.6}
        max={3}
        step={0.05}
        onInput={(lineSpacing) => show({ lineSpacing })}
        onChange={(lineSpacing) => set({ lineSpacing })}
      />
      <div className="editor-row">
        <ColorField
          label="颜色"
          value={shown.color}
          onInput={(color) => show({ color })}
          onChange={(color) => set({ color })}
        />
      </div>
      <div className="editor-row">
        <IconButton icon={Bold} label="粗体" aria-pressed={shown.bold} onClick={() => set({ bold: !shown.bold })} />
        <IconButton
          icon={Italic}
          label="斜体"
          aria-pressed={shown.italic}
          onClick={() => set({ italic: !shown.italic })}
        />
        <span className="editor-space" />
        {ALIGNMENTS.map(({ value, label, icon }) => (
          <IconButton
            key={value}
            icon={icon}
            label={label}
            aria-pressed={shown.align === value}
            onClick={() => set({ align: value })}
          />
        ))}
      </div>
      {draft || !isText(layer) ? (
        <p className="editor-hint">{draft ? '点按文字以外的地方完成输入。' : '在画面上点按，然后输入文字。'}</p>
      ) : (
        <div className="editor-row">
          <Button size="small" onClick={() => editing.open(editor, layer)}>
            修改文字
          </Button>
          {sharperBy(layer) !== null && (
            <Button size="small" onClick={() => void redrawText(editor, layer)}>
              重新绘制得更清晰
            </Button>
          )}
        </div>
      )}
    </>
  )
}
