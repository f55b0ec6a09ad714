import { expect, test, vi } from 'vitest'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { CANVAS_SCOPE } from '#pages/app/assistant/testing/stand-in-runtime.ts'
import { createApp } from '#pages/app/app.ts'
import { makeCanvas } from '../canvases/made-canvas.ts'
import { createMadeAssistant } from './made-assistant.ts'
import { madeSettings } from './made-settings.ts'
import { createMemoryStorage } from './memory-storage.ts'
import { handedCanvas, MEASURED } from './measured-file.ts'
import { createStandInBridge } from './stand-in-bridge.ts'

test('the application opens, changes and saves a canvas without asking anything of the main process', async () => {
  const asked = vi.fn()
  // Reading a method records nothing, which matters because the bridge already reads those it
  // passes on while it is built.
  const main = new Proxy({}, { get: (_target, method) => () => asked(method) }) as DesktopBridge
  const settings = madeSettings({ scenarioId: 'planning-30-v1', gridSnapEnabled: false, probe: null } as never, false)
  const bridge = createStandInBridge({
    main,
    settings,
    canvases: [MEASURED],
    assistant: createMadeAssistant(CANVAS_SCOPE).port,
  })
  const storage = createMemoryStorage({})
  const app = createApp(bridge, storage, settings)
  // No canvas is rendered here, so the test itself registers a surface that is ready at once.
  app.stage.subscribe(() => app.stage.getSnapshot().shown?.registerSurface(Promise.resolve()))
  const draft = makeCanvas('planning-30-v1', (name) => name)!
  expect(await app.stage.enter('', async () => handedCanvas(draft))).toBe(true)

  const { autosave, session } = app.stage.getSnapshot().shown!
  session.patchNodeContent('plan-1', { text: '改过' }, { persistence: 'persistent-system' })
  // Checked before saving, to be sure that there is a change to save.
  expect(autosave.getSnapshot().status).toBe('unsaved')
  expect(await autosave.save()).toBe(true)
  expect(await app.settings.update(() => ({ closeToTrayOnWindowClose: false }))).toBe(true)
  // Catches failures that are reported to the user instead of being thrown.
  expect(app.toasts.getSnapshot()).toEqual([])
  expect(asked).not.toHaveBeenCalled()
})
