/*
 * Drives the hidden windows on a fake host through the messages their pages send: bootstrap, then
 * ready or failed. The helper records calls to the owner's ports in steps, so the tests can tell
 * an orderly close from an abrupt end. They cover the time limit, the nonce, the limits on windows
 * and an end that comes while the page is being bound.
 */
import { expect, it, onTestFinished } from 'vitest'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { defer, pause } from '#shared/kit/waiting.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { createTrustedRegistrar } from '#main/platform/requests/trusted-ipc.ts'
import { type CanvasWindowNeeds, createBackgroundCanvasSurfaces } from './canvas-windows.ts'
import type { SurfaceOwnerPorts } from './types.ts'

const URL = 'tessary-bundle://app/canvas-executor.html'
const TIME_LIMIT_MS = 100

function startWindows(ports: Partial<SurfaceOwnerPorts> = {}, needs: Partial<CanvasWindowNeeds> = {}) {
  const { machine, messages, windows } = createFakeHost()
  const surfaces = createBackgroundCanvasSurfaces({
    registrar: createTrustedRegistrar(messages, () => true),
    openHidden: windows.openHidden,
    url: URL,
    readBridgeScript: () => '',
    allowsResource: () => true,
    readyTimeoutMs: TIME_LIMIT_MS,
    ...needs,
  })
  onTestFinished(surfaces.dispose)
  const steps: string[] = []
  const open = (canvasKey = 'a') =>
    surfaces.open({
      canvasKey,
      prepare: async () => ({
        bootstrap: { title: canvasKey } as never,
        attach: async () => {},
        beginRetirement: () => void steps.push('retire'),
        drain: async () => void steps.push('drain'),
        release: () => void steps.push('release'),
        ...ports,
      }),
    })
  /** What the page of the window that was opened last says. */
  function say(action: string, changes: object = {}) {
    const { options, page } = machine.windows.at(-1)!
    // The page gets its nonce as a launch argument of the form name=nonce; changes are spread
    // last, so a test can overwrite it or add a key.
    const nonce = options.launchArguments![0]!.split('=')[1]
    return page.request(BRIDGE_OWN_CHANNELS.backgroundCanvas.name, { action, nonce, ...changes })
  }
  async function openReady(canvasKey?: string) {
    // Not awaited yet: open settles only after the page has said ready.
    const opening = open(canvasKey)
    await say('bootstrap')
    await say('ready')
    return opening
  }
  return { open, openReady, say, steps, lastWindow: () => machine.windows.at(-1)! }
}

it('keeps a window whose page is ready for as long as it is needed', async () => {
  const { openReady, steps, lastWindow } = startWindows()
  const surface = await openReady()
  // Twice the time limit, so a timer that was not stopped by ready would have ended the window by
  // now.
  await pause(2 * TIME_LIMIT_MS)
  expect([surface.isCurrent(), lastWindow().isDestroyed(), steps]).toEqual([true, false, []])
  // Both calls share one closing, so each step is recorded once.
  await Promise.all([surface.close(), surface.close()])
  expect([surface.isCurrent(), lastWindow().isDestroyed(), steps]).toEqual([
    false,
    true,
    ['retire', 'drain', 'release'],
  ])
})

it('hands the canvas over once, to the page that knows the nonce', async () => {
  const { open, say } = startWindows()
  const opening = open()
  // Ready counts only once the canvas was delivered. None of the refused messages uses up the one
  // bootstrap, which is why the fourth message still succeeds.
  expect(await say('ready')).toEqual({ ok: false })
  expect(await say('bootstrap', { nonce: '0'.repeat(64) })).toEqual({ ok: false })
  expect(await say('bootstrap', { more: true })).toEqual({ ok: false })
  expect(await say('bootstrap')).toEqual({ ok: true, bootstrap: { title: 'a' } })
  expect(await say('bootstrap')).toEqual({ ok: false })
  expect(await say('ready')).toEqual({ ok: true })
  await opening
})

it.each([
  ['is never ready', 'READY_TIMEOUT', () => undefined],
  ['says that it failed', 'RENDERER_FAILED', ({ say }) => say('failed')],
  ['crashes', 'PROCESS_GONE', ({ lastWindow }) => lastWindow().page.crash()],
  ['is closed', 'CLOSED', ({ lastWindow }) => lastWindow().destroy()],
] as [string, string, (windows: ReturnType<typeof startWindows>) => unknown][])(
  'ends a window whose page %s',
  async (_name, reason, happen) => {
    const windows = startWindows()
    const ending = windows.open().catch(errorMessage)
    await windows.say('bootstrap')
    await happen(windows)
    expect(await ending).toBe(`BACKGROUND_CANVAS_${reason}`)
    // An abrupt end neither retires nor drains; it only gives the grants back.
    expect([windows.lastWindow().isDestroyed(), windows.steps]).toEqual([true, ['release']])
  },
)

it('opens two windows at most, and one for each canvas', async () => {
  const { open, openReady } = startWindows()
  await openReady('a')
  // Refused for its key, as only one of the two places is taken; c is then refused because both
  // are.
  await expect(open('a')).rejects.toThrow('BACKGROUND_CANVAS_UNAVAILABLE')
  await openReady('b')
  await expect(open('c')).rejects.toThrow('BACKGROUND_CANVAS_UNAVAILABLE')
})

it('takes no right back while the page is still being bound', async () => {
  const binding = defer<void>()
  const { open, say, steps, lastWindow } = startWindows({ attach: () => binding.promise })
  const ending = open().catch(errorMessage)
  await say('bootstrap')
  const ready = say('ready')
  lastWindow().destroy()
  expect(await ending).toBe('BACKGROUND_CANVAS_CLOSED')
  // The window is gone, but attach is still pending, so release must wait until it settles.
  expect(steps).toEqual([])
  binding.resolve()
  expect(await ready).toEqual({ ok: false })
  expect(steps).toEqual(['release'])
})
