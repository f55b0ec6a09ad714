import { describe, expect, it, vi } from 'vitest'
import { CLOSE_SAVE_CHANNELS as CLOSE } from '#shared/bridge/close-save.ts'
import { SHELL_CHANNELS } from '#shared/bridge/shell.ts'
import { asRecord } from '#shared/kit/values.ts'
import { startShell } from '../testing/running-shell.ts'
import { DISPLAY_ACK_TIMEOUT_MS } from './interactive-close.ts'

/**
 * The shell starts on real timers, and the clock is faked only afterwards, so starting does not
 * hang on a clock that stands still.
 */
async function setUp(options?: Parameters<typeof startShell>[0]) {
  const running = await startShell(options)
  vi.useFakeTimers()
  const { page, tray } = running
  const pushed = ({ name }: { name: string }) =>
    page.sent.filter((event) => event.name === name).map((event) => asRecord(event.payload))
  // The id of the latest request, looked up at each call; it is undefined until the first has been
  // pushed.
  const requestId = () => pushed(CLOSE.onCloseSaveRequest).at(-1)?.['requestId']
  // The given fields come last and can replace the id, as one test does with `'other'`. Advancing
  // by 0 ms lets waiting promises and due timers run before the test goes on.
  const say = async ({ name }: { name: string }, fields: object) => {
    page.post(name, { requestId: requestId(), ...fields })
    await vi.advanceTimersByTimeAsync(0)
  }
  const quitEntry = () => tray.state.menu.at(-1)
  return { ...running, ...running.shell.closeSave, pushed, requestId, say, quitEntry }
}

describe('a plain save', () => {
  // Only the boolean `true` counts as saved; the text `'true'` is a failed save. The page is told
  // to stay in both rows, since a save alone closes nothing.
  it.each([
    [true, 'completed'],
    ['true', 'save-failed'],
  ])('answered with ok %j ends as %s, and the page is told to stay', async (ok, reason) => {
    const app = await setUp()
    const saving = app.requestRendererSaveBeforeClose(app.window)
    await app.say(CLOSE.completeCloseSave, { ok })
    expect(await saving).toEqual({ ok: ok === true, reason, rendererResponsive: true, requestId: app.requestId() })
    expect(app.pushed(CLOSE.onCloseSaveSettled)).toMatchObject([{ action: 'exit', outcome: 'stay' }])
  })

  it('hears neither another request, nor another window, nor a later document', async () => {
    const app = await setUp()
    // NaN is no usable limit, yet the save still ends as a timeout within the 12 seconds advanced
    // below.
    const saving = app.requestRendererSaveBeforeClose(app.window, Number.NaN)
    const completion = { requestId: app.requestId(), ok: true }
    // Three answers follow, each wrong in one way: a foreign id, the right id from another window,
    // and the right id after a reload. Had any counted, the result would not be a timeout.
    await app.say(CLOSE.completeCloseSave, { requestId: 'other', ok: true })
    app.host.openWindow(app.window.options.url).page.post(CLOSE.completeCloseSave.name, completion)
    app.page.reload()
    await app.say(CLOSE.completeCloseSave, completion)
    await vi.advanceTimersByTimeAsync(12_000)
    expect(await saving).toMatchObject({ ok: false, reason: 'timeout', rendererResponsive: false })
  })

  it('proves an exit only by its own result, and only until the user is back at the window', async () => {
    const app = await setUp()
    const save = async () => {
      const saving = app.requestRendererSaveBeforeClose(app.window)
      await app.say(CLOSE.completeCloseSave, { ok: true })
      return saving
    }
    const stale = await save()
    // Minimizing and restoring brings the user back to the window, where new changes are possible,
    // so the earlier save proves nothing more.
    app.window.minimize()
    app.window.restore()
    expect(app.finalizeRendererSavedExit(app.window, stale)).toBe(false)
    const result = await save()
    // A copy with equal fields is refused: the very object that the save answered is required.
    expect(app.finalizeRendererSavedExit(app.window, { ...result })).toBe(false)
    expect(app.finalizeRendererSavedExit(app.window, result)).toBe(true)
    // An exit already granted can be taken back, and the page then hears `stay` after `continue`.
    expect(app.cancelRendererSavedExit(app.window, result)).toBe(true)
    expect(app.pushed(CLOSE.onCloseSaveSettled).slice(-2)).toMatchObject([{ outcome: 'continue' }, { outcome: 'stay' }])
  })

  // A restart needs the save and the preparation both. In the last row the preparation would
  // succeed, but the failed save already rules the restart out.
  it.each([
    [true, true, true],
    [true, false, false],
    [false, true, false],
  ])('saved %s and prepared %s: restarts %s', async (ok, prepared, restarts) => {
    const app = await setUp()
    const restarting = app.restartAppAfterRendererSave(app.window, () => prepared)
    await app.say(CLOSE.completeCloseSave, { ok })
    expect([await restarting, app.machine.relaunchRequested]).toEqual([restarts, restarts])
  })

  it('and a close exclude each other', async () => {
    const app = await setUp()
    void app.requestRendererSaveBeforeClose(app.window)
    // Answered at once, while the save still waits for the page. The second half of the test takes
    // the opposite order, and there the save is refused.
    expect(await app.runWindowCloseSaveTransaction(app.window, 'exit')).toBe(false)
    await app.say(CLOSE.completeCloseSave, { ok: true })
    app.window.close()
    expect(await app.requestRendererSaveBeforeClose(app.window)).toMatchObject({ reason: 'close-in-progress' })
  })
})

describe('closing', () => {
  // Hiding needs both the setting and a tray; without a tray a hidden window could not be brought
  // back from there, so it is destroyed.
  it.each([
    { closeToTrayOnWindowClose: true, trayAvailable: true, hides: true },
    { closeToTrayOnWindowClose: false, trayAvailable: true, hides: false },
    { closeToTrayOnWindowClose: true, trayAvailable: false, hides: false },
  ])('waits for the save: %j', async ({ closeToTrayOnWindowClose, trayAvailable, hides }) => {
    const app = await setUp({ closeToTrayOnWindowClose })
    app.machine.trayAvailable = trayAvailable
    const closing = app.page.request(SHELL_CHANNELS.closeWindow.name)
    await vi.advanceTimersByTimeAsync(0)
    // The page has not answered yet, so the window must still be there.
    expect(app.window.isVisible()).toBe(true)
    await app.say(CLOSE.completeCloseSave, { ok: true })
    expect([await closing, app.window.isVisible(), app.window.isDestroyed()]).toEqual([true, false, !hides])
  })

  it.each(['stay', 'continue'])('lets the user take any time over a failed save: %s', async (decision) => {
    const app = await setUp()
    app.window.close()
    // The page reports that it shows the close, so the question is left to it: ten minutes pass
    // and no native dialog opens. The decision carries the same `presentationId`.
    await app.say(CLOSE.reportAppCloseSaveDisplayed, { presentationId: 1 })
    await app.say(CLOSE.completeCloseSave, { ok: false })
    await vi.advanceTimersByTimeAsync(600_000)
    await app.say(CLOSE.completeAppCloseSaveDecision, { decision, presentationId: 1 })
    expect(app.pushed(CLOSE.onCloseSaveDecision)).toMatchObject([{ action: 'hide', reason: 'save-failed' }])
    expect(app.pushed(CLOSE.onCloseSaveSettled)).toMatchObject([{ outcome: decision }])
    expect([app.window.isVisible(), app.machine.dialogs]).toEqual([decision === 'stay', []])
  })

  // Button 0 stays and button 1 closes. A dialog that fails counts as staying, so an error never
  // closes the window over unsaved work.
  it.each([
    [0, false],
    [1, true],
    [new Error('no dialogs here'), false],
  ])('asks natively when the page hangs; the answer %s closes: %s', async (answer, closes) => {
    const app = await setUp({ closeToTrayOnWindowClose: false })
    app.machine.dialogAnswers.push(answer)
    app.window.close()
    await app.say(CLOSE.reportAppCloseSaveDisplayed, { presentationId: 1 })
    // Covers the 12 seconds of the unanswered save and then the limit for the page to show the
    // question. Its report from before the timeout does not hold back the native dialog.
    await vi.advanceTimersByTimeAsync(12_000 + DISPLAY_ACK_TIMEOUT_MS)
    expect(app.machine.dialogs).toMatchObject([{ options: { detail: expect.stringContaining('保存响应超时') } }])
    expect(app.window.isDestroyed()).toBe(closes)
  })

  it('asks at once when the page crashes while saving', async () => {
    const app = await setUp()
    app.window.close()
    app.page.crash()
    // No time passes here: the crash itself ends the wait, not the 12 seconds. The second button
    // speaks of hiding because this close would hide the window.
    await vi.advanceTimersByTimeAsync(0)
    expect(app.machine.dialogs).toMatchObject([{ options: { buttons: ['留在应用', '仍然隐藏'] } }])
    expect(app.window.isVisible()).toBe(true)
  })
})

describe('quitting', () => {
  it('from the tray shows the window, saves, and ends', async () => {
    const app = await setUp()
    app.window.hide()
    app.tray.click('退出Tessary Hub')
    // Looked at before the page answers: the window is back in view for a possible question, and
    // the menu entry is disabled while the save runs.
    expect([app.window.isVisible(), app.quitEntry()]).toMatchObject([
      true,
      { label: '正在保存并退出...', enabled: false },
    ])
    await app.say(CLOSE.completeCloseSave, { ok: true })
    expect([app.tray.state.disposed, app.machine.exitStatus]).toEqual([true, 0])
  })

  it('is called off when it joins a hide', async () => {
    const app = await setUp()
    // A click on the tray icon itself starts hiding the visible window, and the quit then arrives
    // while that save is open.
    app.tray.click()
    app.tray.click('退出Tessary Hub')
    await app.say(CLOSE.completeCloseSave, { ok: true })
    // One request serves both actions. The save succeeds, but the process does not end, and the
    // entry can be used again.
    expect(app.pushed(CLOSE.onCloseSaveRequest)).toHaveLength(1)
    expect([app.machine.exitStatus, app.quitEntry()]).toMatchObject([null, { enabled: true }])
  })

  it('begun elsewhere and answered with staying leaves the tray usable, and closing hides again', async () => {
    const app = await setUp()
    // Quits through the application and not the tray menu, so the entry must come back without
    // having started the quit.
    app.host.application.quit()
    await app.say(CLOSE.completeCloseSave, { ok: false })
    await app.say(CLOSE.completeAppCloseSaveDecision, { decision: 'stay', presentationId: 1 })
    expect(app.quitEntry()).toMatchObject({ label: '退出Tessary Hub', enabled: true })
    // The next close asks with `hide` again: the abandoned quit leaves no trace in later closes.
    app.window.close()
    expect(app.pushed(CLOSE.onCloseSaveRequest)).toMatchObject([{ action: 'exit' }, { action: 'hide' }])
  })
})
