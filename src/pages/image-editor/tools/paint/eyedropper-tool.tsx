/*
 * Picks the color under the pointer into the editor's shared color while the pointer is pressed
 * and dragged. The panel edits the same store, so a picked color shows up there at once and a
 * chosen one is what the brush paints with.
 */
import { Pipette } from 'lucide-react'
import { useStore } from '../../../ui/use-store.ts'
import { ColorChooser } from '../../controls/color-field.tsx'
import { hexColor } from '../../controls/colors.ts'
import type { Editor, EditorTool, ToolPointer, ToolProps } from '../../editor/types.ts'

export function createEyedropperTool(): EditorTool {
  function press(editor: Editor, start: ToolPointer) {
    const pick = (at: ToolPointer) => {
      const color = editor.colorAt(at)
      // A place without a color leaves the last one standing.
      if (color) editor.color.set(hexColor(...color))
    }
    pick(start)
    return { move: pick, end: pick, cancel: () => {} }
  }

  return {
    id: 'eyedropper',
    label: '颜色与吸管',
    icon: Pipette,
    key: 'i',
    section: 'paint',
    cursor: 'crosshair',
    press,
    Panel: EyedropperPanel,
  }
}

function EyedropperPanel({ editor }: ToolProps) {
  const color = useStore(editor.color)
  return (
    <div className="editor-chooser">
      <ColorChooser value={color} onInput={editor.color.set} onChange={editor.color.set} />
    </div>
  )
}
