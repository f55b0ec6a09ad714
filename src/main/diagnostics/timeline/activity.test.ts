/*
 * Drives the activity handlers through a test bridge, with a mocked recorder and an authority that
 * can be swapped. The two tests check that batches are taken whole or refused whole, and that
 * events stay with the canvas for which a token was given. Both end by comparing the full list of
 * recorded stages, so a stray or doubled event fails them too.
 */
import { expect, test, vi } from 'vitest'
import { DIAGNOSTICS_CHANNELS as CHANNELS } from '#shared/bridge/diagnostics.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import type { SaveObservationListener } from '#main/storage/grants/save-observations.ts'
import type { RevocationListener } from '#main/storage/grants/types.ts'
import type { CanvasAuthority } from '../captures/canvas-authority.ts'
import { registerAssistantDiagnosticActivity } from './activity.ts'

const CHANGE = { stage: 'canvas-change', source: 'user', status: 'completed', nodeIds: ['n'] }

async function begin() {
  const { registrar, page } = createTestBridge()
  const authority = {
    grantId: 'grant',
    authorityEpoch: 1,
    rootIdentity: '1:2',
    rootPath: '/films',
    workflowFileName: 'a.kelpflow.json',
  } as CanvasAuthority
  // Read anew at each resolve, so a test can move the page to another canvas by replacing the
  // authority.
  const world = { authority }
  // Always accepts, so a refusal in these tests comes from the handler and not from the recorder.
  const recordCanvas = vi.fn((_authority: object, _events: readonly unknown[]) => true)
  let revoke: RevocationListener = () => {}
  let save: SaveObservationListener = () => {}
  registerAssistantDiagnosticActivity(registrar, {
    diagnostics: { recordCanvas },
    resolveAuthority: () => world.authority,
    canvasStorageRuntime: {
      // Keeps the listener so that a test can fire it; the returned unsubscriber does nothing.
      registerContextRevocationListener: (listener) => ((revoke = listener), () => {}),
      registerSaveObservationListener: (listener) => ((save = listener), () => {}),
    },
  })
  const ask = async () => (await page.request(CHANNELS.beginDiagnosticActivity, {})).activityToken!
  const { sender } = page.event()
  return {
    page,
    world,
    ask,
    token: await ask(),
    send: async (activityToken: string, ...events: unknown[]) =>
      (await page.request(CHANNELS.recordDiagnosticActivity, { activityToken, events })).ok,
    revoke: () => revoke({ ownerId: sender.id } as never, 'closed' as never),
    // Having the key verified makes this a completed save. The argument overrides single fields.
    save: (more: object = {}) =>
      save({ ownerId: sender.id, rootPath: '/films', authorityEpoch: 1, verified: true, ...more } as never),
    stages: () =>
      recordCanvas.mock.calls.flatMap(([, events]) => events.map((event) => (event as typeof CHANGE).stage)),
  }
}

test('a batch is taken whole or not at all', async () => {
  const { token, send, stages } = await begin()
  const refused = [
    { ...CHANGE, source: 'main' },
    { ...CHANGE, runId: 'run' },
    { ...CHANGE, code: 'MODEL_TURN_TIMEOUT' },
    { stage: 'client-error', source: 'user', status: 'failed' },
    { stage: 'canvas-save', source: 'main', status: 'completed' },
    null,
  ]
  // A sound event goes ahead of the bad one, so a batch taken in part would show up in the stages.
  for (const event of refused) expect(await send(token, CHANGE, event)).toBe(false)
  // One more than the limit of 32.
  expect(await send(token, ...Array.from({ length: 33 }, () => CHANGE))).toBe(false)
  expect(await send('another', CHANGE)).toBe(false)
  expect(await send(token, { ...CHANGE, code: 'CANVAS_BUSY', sceneRevisionBefore: 1 })).toBe(true)
  expect(stages()).toEqual(['canvas-mount', 'canvas-change'])
})

test('what was observed of one canvas never lands in another', async () => {
  const { ask, page, revoke, save, send, stages, token, world } = await begin()
  // Not awaited, so the authority is swapped before the handler compares the binding again.
  const late = send(token, CHANGE)
  world.authority = { ...world.authority, grantId: 'next' }
  expect(await late).toBe(false)
  // Beginning again ends the first activity, which gives the first unmount, and makes its token
  // useless.
  const next = await ask()
  expect([await send(token, CHANGE), await send(next, CHANGE)]).toEqual([false, true])
  save()
  // Another folder and another epoch than the activity's 1 are both ignored; the plain save above
  // is the one recorded.
  save({ rootPath: '/elsewhere' })
  save({ authorityEpoch: 2 })
  revoke()
  // The activity is already gone, so neither this nor the destroyed page adds a second unmount.
  revoke()
  page.destroy()
  save()
  expect(await send(next, CHANGE).catch(() => false)).toBe(false)
  expect(stages()).toEqual([
    'canvas-mount',
    'canvas-unmount',
    'canvas-mount',
    'canvas-change',
    'canvas-save',
    'canvas-unmount',
  ])
})
