import { expect, it, vi } from 'vitest'
import type { HostWindow } from '#desktop/host.ts'
import { closeSaveResult, type CloseSaveReason } from '../close-save/save-request.ts'
import { loadNewPages } from './reload-after-build.ts'

it.each<[CloseSaveReason, string[]]>([
  ['completed', ['save', 'new scripts', 'reload']],
  // The last change has broken the page.
  ['timeout', ['save', 'new scripts', 'reload']],
  ['save-failed', ['save', 'tell']],
])('a new build replaces the page, unless that would lose work (%s)', async (reason, expected) => {
  const steps: string[] = []
  vi.spyOn(console, 'error').mockImplementation(() => steps.push('tell'))
  // Each fake notes its step at the moment it is called, so the list proves that saving precedes
  // the new handler and that the handler precedes the reload.
  await loadNewPages({
    host: { schemes: { handle: () => (steps.push('new scripts'), () => {}) } },
    installation: { root: '/application', devServerUrl: 'file:///application/dist/index.html' },
    getMainWindow: () => ({ page: { reload: () => steps.push('reload') } }) as unknown as HostWindow,
    requestRendererSaveBeforeClose: () => Promise.resolve((steps.push('save'), closeSaveResult(reason))),
  })
  expect(steps).toEqual(expected)
})
