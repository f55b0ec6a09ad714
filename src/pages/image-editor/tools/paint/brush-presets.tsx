/*
 * Lists the stored brush presets and lets the user apply, add and delete them. The library is read
 * from the host once the component is mounted, and nothing is rendered until it has arrived.
 * Adding and deleting both hand the complete new list to one save function, which then shows the
 * library that the host answers with. Applying a preset replaces the brush settings as a whole.
 */
import { Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { BrushLibrary, BrushSettings } from '#shared/extensions/editor/parameters/types.ts'
import type { Store } from '#shared/kit/store.ts'
import { Button, IconButton } from '../../../ui/button.tsx'
import { TextInput } from '../../../ui/field.tsx'
import type { ToolProps } from '../../editor/types.ts'
import { sentenceOf } from '../../frame/sentences.ts'

/**
 * From this count on, a hint takes the place of the name field and its button.
 */
const MOST = 16

export function BrushPresets({ editor, settings }: ToolProps & { readonly settings: Store<BrushSettings> }) {
  const [library, setLibrary] = useState<BrushLibrary | null>(null)
  const [name, setName] = useState('')

  useEffect(() => {
    // An answer that arrives after unmounting, or after a change of editor, is dropped, its
    // failure included.
    let isGone = false
    editor.host.readBrushes().then(
      (read) => isGone || setLibrary(read),
      (failure: unknown) => isGone || editor.say(sentenceOf(failure), 'failure'),
    )
    return () => void (isGone = true)
  }, [editor])
  if (!library) return null

  async function save(presets: BrushLibrary['presets']): Promise<void> {
    try {
      // The list changes after the host has answered, not before, so a failed save leaves both the
      // shown presets and the typed name in place.
      setLibrary(await editor.host.saveBrushes({ ...library!, presets }))
      setName('')
    } catch (failure) {
      editor.say(sentenceOf(failure), 'failure')
    }
  }

  const { presets } = library
  function add(): void {
    // The Enter key reaches this without the button, whose disabled state therefore does not
    // suffice to keep blank names out.
    if (!name.trim()) return
    // Deleting goes by id, so two presets may share a name.
    void save([...presets, { id: crypto.randomUUID(), name: name.trim(), settings: settings.getSnapshot() }])
  }
  return (
    <section className="editor-presets" aria-label="笔刷预设">
      {presets.length > 0 && (
        <ul>
          {presets.map((preset) => (
            <li key={preset.id}>
              <button type="button" className="ui-ellipsis" onClick={() => settings.set(preset.settings)}>
                {preset.name}
              </button>
              <IconButton
                icon={Trash2}
                label={`删除预设“${preset.name}”`}
                size="small"
                onClick={() => void save(presets.filter(({ id }) => id !== preset.id))}
              />
            </li>
          ))}
        </ul>
      )}
      {presets.length < MOST ? (
        // No form: the frame's sandbox sends none, not even to its own script.
        <div className="editor-row">
          <TextInput
            aria-label="预设名称"
            placeholder="预设名称"
            maxLength={40}
            value={name}
            onChange={(event) => setName(event.currentTarget.value)}
            onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && add()}
          />
          <Button size="small" disabled={!name.trim()} onClick={add}>
            保存笔刷
          </Button>
        </div>
      ) : (
        <p className="editor-hint">最多保存{MOST}个笔刷预设。</p>
      )}
    </section>
  )
}
