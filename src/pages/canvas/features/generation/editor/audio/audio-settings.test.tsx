/*
 * Renders the audio settings for a model that offers a single format and a bounded speed, starting
 * from a stored draft that fits neither. It checks what the open panel shows for the two stored
 * values and what one click on the offered format hands to the editor.
 */
import { expect, it, vi } from 'vitest'
import { generationInputHintsFromCapability } from '#shared/models/inputs/input-hints.ts'
import { catalogModel, generationNode } from '#shared/generation/requests/testing.ts'
import { IMAGE_PROFILE } from '#shared/models/protocols/testing.ts'
import { button, click, render } from '#pages/ui/testing.tsx'
import type { NodeEditor } from '../use-node-editor.ts'
import { planAudioRun } from './audio-plan.ts'
import { AudioSettings } from './audio-settings.tsx'

const PROFILE = {
  ...IMAGE_PROFILE,
  operation: 'audio.speech',
  parameterSchema: { format: { type: 'enum', values: ['mp3'], default: 'mp3' } },
}
/**
 * From 0.5 in steps of 0.05 the stored 1.37 falls between 1.35 and 1.40 and is nearer to 1.35, the
 * speed expected below.
 */
const audioControls = { formatOptions: [{ value: 'mp3', label: 'MP3' }], speedRange: { min: 0.5, max: 2, step: 0.05 } }
const MODEL = catalogModel([{ id: 'standard', taskTypes: ['audio.speech'], audioControls }], {
  generationInputHints: generationInputHintsFromCapability({
    protocol: 'generation-run-v2',
    revision: 'r',
    inputProfiles: [PROFILE],
  }),
})

it('shows a stored speed as it would be sent, and a withdrawn format as the one in the way', async () => {
  const stored = { modelId: 'model', specId: 'standard', audioFormat: 'flac', audioSpeed: 1.37 }
  const choose = vi.fn<() => void>()
  const editor = {
    draft: generationNode('node', 'audio', stored).data,
    models: [MODEL],
    intake: { canAddReferences: false },
    choose,
    // Reports the dropdown as open at once, so that the panel is rendered without a click on its
    // trigger.
    dropdown: () => ({ active: true, open: true, onOpenChange() {} }),
  } as unknown as NodeEditor<'audio'>
  render(<AudioSettings editor={editor} plan={planAudioRun(editor)} />)

  expect(document.querySelector('output')?.textContent).toBe('1.35×')
  // The button is pressed because the draft holds it and disabled because the model does not offer
  // it.
  expect(document.querySelector('[aria-pressed="true"]:disabled')?.textContent).toBe('FLAC')
  await click(button('MP3'))
  expect(choose.mock.calls).toEqual([[{ audioFormat: 'mp3' }]])
})
