import { Select } from '../../ui/field.tsx'
import { useStore } from '../../ui/use-store.ts'
import type { ToolProps } from '../editor/types.ts'

/** Which artboard a tool works on; one alone needs no choice. */
export function ArtboardChoice({ editor }: ToolProps) {
  const { document, artboardId } = useStore(editor.state)
  if (document.artboards.length < 2) return null
  return (
    <Select
      label="画板"
      value={artboardId}
      options={document.artboards.map(({ id, name }) => ({ value: id, label: name }))}
      onChange={(id) => editor.select({ artboardId: id })}
    />
  )
}
