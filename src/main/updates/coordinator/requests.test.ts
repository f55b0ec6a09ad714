/*
 * Sends update requests from a page on a started shell, with the service and the helper played,
 * and checks the answers, the progress the page is sent and whether the machine exits. Each
 * application started has its own journal, window and machine, so exit statuses and messages do
 * not mix. Where an install should get past saving, answerSaves must come first, because the run
 * waits for the page's reply.
 */
import { expect, it, vi } from 'vitest'
import { CLOSE_SAVE_CHANNELS } from '#shared/bridge/close-save.ts'
import { UPDATE_CHANNELS } from '#shared/bridge/updates.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startShell } from '#main/application/shell/testing/running-shell.ts'
import { createAppUpdateCoordinator } from './coordinator.ts'
import { registerAppUpdateIpc } from './requests.ts'
import { playUpdates } from './testing.ts'

/** The main window's page on the real shell; the coordinator has the played service and helper. */
async function startApplication(changes: Partial<ReturnType<typeof createAppUpdateCoordinator>> = {}) {
  const { shell, host, window, page, machine } = await startShell()
  const updates = playUpdates()
  const coordinator = registerAppUpdateIpc(shell.registrar, {
    ...shell,
    ...updates.needs,
    windows: host.windows,
    exit: host.application.exit,
    // The changes cover single methods of the real coordinator, so one can fail while the handlers
    // around it stay real.
    createCoordinator: (needs) => ({ ...createAppUpdateCoordinator(needs), ...changes }),
  })
  const phases: string[] = []
  coordinator.subscribe(({ phase }) => phases.push(phase))
  const install = () => page.request(UPDATE_CHANNELS.installUpdate.name, { latestVersion: '1.2.4' })
  const stages = () =>
    page.sent
      .filter(({ name }) => name === UPDATE_CHANNELS.onUpdateProgress.name)
      .map(({ payload }) => asRecord(payload).stage)
  return { ...updates, coordinator, phases, host, window, page, machine, install, stages }
}

/** The page answers the request to save. */
function answerSaves({ page }: Awaited<ReturnType<typeof startApplication>>, ok: boolean): void {
  page.subscribe(CLOSE_SAVE_CHANNELS.onCloseSaveRequest.name, (payload) => {
    const { requestId } = asRecord(payload)
    // The id goes back unchanged, which ties this answer to the request that asked for it.
    page.post(CLOSE_SAVE_CHANNELS.completeCloseSave.name, { requestId, ok })
  })
}

it('the main page sees the whole way to the exit, once it has asked about updates', async () => {
  const app = await startApplication()
  answerSaves(app, true)
  expect(await app.page.request(UPDATE_CHANNELS.getUpdateOffer.name)).toMatchObject({ latestVersion: '1.2.4' })
  expect(await app.page.request(UPDATE_CHANNELS.getUpdateState.name)).toEqual({
    ok: true,
    phase: 'idle',
    cancellable: false,
    retryable: false,
    schemaVersion: 1,
  })
  expect(await app.install()).toMatchObject({ ok: true, phase: 'exiting' })
  // The lists agree only if the page became an observer before the first phase change; an earlier
  // snapshot would stand in phases alone.
  expect(app.stages()).toEqual(app.phases)
  expect(app.stages().at(-1)).toBe('exiting')
  expect(app.machine.exitStatus).toBe(0)
})

it('a save that fails, or a window that is used again after it, keeps the application', async () => {
  const unsaved = await startApplication()
  answerSaves(unsaved, false)
  expect(await unsaved.install()).toMatchObject({ ok: false, code: 'UPDATE_SAVE_FAILED' })

  const used = await startApplication()
  answerSaves(used, true)
  // Kept before the replacement below, which would otherwise call itself.
  const { launchPreparedAppUpdateInstall } = used.play
  used.play.launchPreparedAppUpdateInstall = (...handoff) => {
    // The window is used after the save and before the exit, so the save no longer counts and the
    // run ends as interrupted.
    used.window.minimize()
    used.window.restore()
    return launchPreparedAppUpdateInstall(...handoff)
  }
  expect(await used.install()).toMatchObject({ ok: false, phase: 'exiting', code: 'UPDATE_INTERRUPTED' })
  expect([unsaved.machine.exitStatus, used.machine.exitStatus]).toEqual([null, null])
  await used.coordinator.dispose()
})

it('no other window may ask, or hears anything', async () => {
  const app = await startApplication()
  answerSaves(app, true)
  // It opens the same address as the main window, so only the window's identity can tell the two
  // apart.
  const { page } = app.host.openWindow(app.window.options.url)
  const refusal = {
    ok: false,
    code: 'UPDATE_SENDER_INVALID',
    error: '更新请求来源无效，已停止操作。',
    retryable: false,
  }
  const { getUpdateOffer, getUpdateState, installUpdate, cancelUpdate } = UPDATE_CHANNELS
  expect(await page.request(getUpdateOffer.name)).toEqual({ ...refusal, updateAvailable: false })
  for (const { name } of [getUpdateState, installUpdate, cancelUpdate]) {
    expect(await page.request(name, { latestVersion: '1.2.4' })).toEqual(refusal)
  }
  // No save, helper call or exit was noted.
  expect(app.steps).toEqual([])
  await app.install()
  // A refused page never joins the observers, so even a full install sends it nothing.
  expect(page.sent).toEqual([])
})

it('a failure inside is answered without what it must not tell', async () => {
  const failure = Object.assign(new Error('open C:\\secret'), { code: 'EPERM', retryable: true })
  const broken = vi.fn(() => Promise.reject(failure))
  const app = await startApplication({ install: broken, cancel: broken })
  const answer = { ok: false, code: 'EPERM', error: 'open [受保护路径]' }
  expect(await app.install()).toEqual({ ...answer, retryable: true })
  // The failure says retryable: true, yet a cancel answers false; only an install passes that flag
  // on.
  expect(await app.page.request(UPDATE_CHANNELS.cancelUpdate.name)).toEqual({ ...answer, retryable: false })
})
