/*
 * Drives the update store through a faked bridge and checks both its snapshot and the description
 * built from it. Each scenario opens a fresh store, so nothing carries over between tests.
 * Progress reaches the store through push, while the answer to an install request stays pending
 * until the test resolves it. The two channels are independent, and the order in which a test uses
 * them decides what the store may conclude. Awaiting an installation before its answer is resolved
 * would never end, unless installUpdate was mocked to answer by itself.
 */
import { expect, it, vi } from 'vitest'
import type { UpdateOffer } from '#shared/bridge/updates.ts'
import { defer } from '#shared/kit/waiting.ts'
import type { UpdatePhase, UpdateProgress, UpdateResult, UpdateSnapshot } from '#shared/updates/attempt.ts'
import { createToasts } from '#pages/ui/toasts.tsx'
import { describeUpdate } from './description.ts'
import { createUpdates, PICTURE_UNSAVED } from './updates.ts'

/**
 * The spaces around the version are deliberate input: readOffer trims them, so the store holds
 * "2.0.0", and it joins the two notes with a line break.
 */
const OFFER = { ok: true, updateAvailable: true, latestVersion: ' 2.0.0 ', releaseNotes: ['更快。', '更稳。'] }
const IDLE: UpdateSnapshot = { schemaVersion: 1, phase: 'idle', cancellable: false, retryable: false }

/**
 * The attempt id is the same unless overridden, so phases pushed one after another count as one
 * attempt. That is what the store compares before it holds the page.
 */
function snapshot(phase: UpdatePhase, more: Partial<UpdateSnapshot> = {}): UpdateProgress {
  return { ...IDLE, attemptId: 'attempt', fromVersion: '1.0.0', toVersion: '2.0.0', phase, stage: phase, ...more }
}

function openUpdates({ editing = false } = {}) {
  let push!: (progress: UpdateProgress) => void
  const answer = defer<UpdateResult>()
  const bridge = {
    getUpdateOffer: vi.fn(async (): Promise<UpdateOffer> => OFFER),
    getUpdateState: vi.fn(async () => ({ ...IDLE, ok: true }) as const),
    installUpdate: vi.fn(() => answer.promise),
    cancelUpdate: vi.fn(async () => ({ ...snapshot('cancelled'), ok: true })),
    // createUpdates registers its listener before it returns, so push is set by the time
    // openUpdates hands it out.
    onUpdateProgress: (listener: typeof push) => {
      push = listener
      return () => {}
    },
  }
  const toasts = createToasts()
  const updates = createUpdates({ bridge, toasts, isEditingPicture: () => editing })
  const told = () => describeUpdate(updates.getSnapshot())
  return {
    bridge,
    toasts,
    updates,
    told,
    push: (...args: Parameters<typeof snapshot>) => push(snapshot(...args)),
    answer,
  }
}

it('holds the page from the last save on, until the installation is refused', async () => {
  const { updates, push, answer, told, toasts } = openUpdates({ editing: true })
  await updates.look()
  const installing = updates.install('2.0.0')
  const held: Partial<Record<UpdatePhase, boolean>> = {}
  // The earlier phases matter: they make the store remember this attempt as running here. Without
  // one of them, "saving" and "exiting" would not hold the page.
  for (const phase of ['discovered', 'downloading', 'helper_preparing', 'helper_ready', 'saving', 'exiting'] as const) {
    push(phase)
    held[phase] = updates.getSnapshot().isHeld
  }
  expect(Object.keys(held).filter((phase) => held[phase as UpdatePhase])).toEqual(['saving', 'exiting'])

  // The helper may still install, so the attempt goes on; but here work can go on, too.
  const error = '更新没有继续。'
  // A refused answer makes install forget which attempt was running here. The "exiting" pushed
  // afterwards has the same id, yet it no longer holds the page.
  answer.resolve({ ...snapshot('exiting'), ok: false, code: 'UPDATE_SAVE_FAILED', error })
  await installing
  push('exiting')
  expect(updates.getSnapshot().isHeld).toBe(false)
  expect(toasts.getSnapshot()).toEqual([PICTURE_UNSAVED])
  // The failure now comes from the attempt itself, and adopting it clears the problem that install
  // had noted.
  push('failed', { error, nextAction: '请重试。', retryable: true })
  expect(told()).toMatchObject({ stage: 'failed', detail: `${error}请重试。`, installLabel: '重试' })
  // Not awaited, because install dismisses the toast before its first await; the next line can
  // check it at once.
  void updates.install('2.0.0')
  expect(toasts.getSnapshot()).toEqual([])
})

it('stays held when the process is about to end, and is free in the version that was started for the same attempt', async () => {
  const before = openUpdates()
  const installing = before.updates.install('2.0.0')
  before.push('helper_ready')
  before.push('exiting')
  // On a positive answer install returns without touching the state, so the hold set by "exiting"
  // remains.
  before.answer.resolve({ ...snapshot('exiting'), ok: true })
  await installing
  expect(before.updates.getSnapshot().isHeld).toBe(true)

  // A second store stands for the restarted application. It has seen no phase before saving, so
  // "exiting" is shown as progress but holds nothing, whether it arrives before or after start has
  // read the state.
  const after = openUpdates()
  after.push('exiting')
  await after.updates.start()
  after.push('exiting')
  expect(after.updates.getSnapshot().isHeld).toBe(false)
  expect(after.told()).toMatchObject({ stage: 'installing', isAtWork: true })
  after.push('committed')
  expect(after.told()).toMatchObject({ stage: 'committed', title: '已更新到 2.0.0' })
})

it('tells of a failed check only the user who asked for it, and downloads nothing by itself', async () => {
  const { updates, bridge, told } = openUpdates()
  bridge.getUpdateOffer.mockResolvedValue({ ok: false, updateAvailable: false, error: '当前系统不支持。' })
  // Without "by-user" a failed look falls back to check "none"; the same failure is kept with its
  // text once the user asks.
  await updates.look()
  expect(updates.getSnapshot()).toMatchObject({ check: 'none', checkError: '' })
  await updates.look('by-user')
  expect(updates.getSnapshot()).toMatchObject({ check: 'failed', checkError: '当前系统不支持。' })
  bridge.getUpdateOffer.mockResolvedValue(OFFER)
  await updates.look()
  expect(updates.getSnapshot().offer).toEqual({ version: '2.0.0', notes: '更快。\n更稳。' })
  expect(told()).toMatchObject({ stage: 'offered', installLabel: '下载并安装' })
  expect(bridge.installUpdate).not.toHaveBeenCalled()
})

it('offers to go on with a download that was cut off, and says what stood in the way of a beginning', async () => {
  const { updates, push, told, answer } = openUpdates()
  await updates.look()
  push('paused', { cancellable: true, percent: 40, totalBytes: 100, error: '网络中断。' })
  expect(told()).toMatchObject({ stage: 'paused', detail: '网络中断。', fraction: 0.4, installLabel: '继续下载' })
  // The faked cancelUpdate only answers and pushes no progress, so the attempt stays "paused"
  // until the next line reports its end.
  await updates.cancel()
  push('cancelled')
  expect(told().stage).toBe('offered')

  const installing = updates.install('2.0.0')
  expect(told().stage).toBe('downloading')
  // IDLE brings retryable: false, so install looks for an offer once more. It finds 2.0.0 again,
  // the very version that was refused, and therefore the problem stays on show.
  answer.resolve({ ...IDLE, ok: false, error: '更新信息已变化。', nextAction: '请重新检查。' })
  await installing
  expect(told()).toMatchObject({ stage: 'failed', detail: '更新信息已变化。请重新检查。', installLabel: undefined })
  updates.dismiss()
  expect(told().stage).toBe('offered')
  expect(updates.getSnapshot().quietVersion).toBe('2.0.0')
})

it('offers the newest version in place of an older one whose download was interrupted', async () => {
  const { updates, bridge, push, told } = openUpdates()
  push('paused', { cancellable: true, toVersion: '1.5.0' })
  expect(told()).toMatchObject({ stage: 'paused', version: '1.5.0' })
  await updates.look()
  expect(told()).toMatchObject({ stage: 'offered', version: '2.0.0' })
  // At this point the attempt is still the paused 1.5.0, but install has already marked itself as
  // running, so the description is expected to speak of 2.0.0.
  bridge.cancelUpdate.mockImplementation(async () => {
    expect(told()).toMatchObject({ stage: 'downloading', version: '2.0.0' })
    push('cancelled', { toVersion: '1.5.0' })
    return { ...snapshot('cancelled'), ok: true }
  })
  // The answer is never resolved here, so install cannot be awaited. Its request to the bridge
  // comes only after the awaited cancellation, hence the waiting on the next line.
  void updates.install('2.0.0')
  await vi.waitFor(() => expect(bridge.installUpdate).toHaveBeenCalledWith({ latestVersion: '2.0.0' }))
  expect(told()).toMatchObject({ stage: 'downloading', version: '2.0.0' })
})

it('finds the newer version by itself when an outdated download is to go on', async () => {
  const { updates, bridge, push, told } = openUpdates()
  push('paused', { cancellable: true, toVersion: '1.5.0' })
  // snapshot leaves retryable false, which sends install looking again. The offer is now 2.0.0
  // while 1.5.0 was asked for, so the problem is dropped in favour of the new offer.
  bridge.installUpdate.mockResolvedValue({ ...snapshot('paused'), ok: false, error: '云端版本已发生变化。' })
  await updates.install('1.5.0')
  expect(told()).toMatchObject({ stage: 'offered', version: '2.0.0', installLabel: '下载并安装' })
})

it('is cancelled before the service has answered, which is no failure', async () => {
  const { updates, answer, told } = openUpdates()
  await updates.look()
  const installing = updates.install('2.0.0')
  await updates.cancel()
  // The attempt never left "idle", so its phase cannot tell of the cancellation. The code in the
  // answer does, and it keeps the error from becoming a problem.
  answer.resolve({ ...IDLE, ok: false, code: 'UPDATE_DOWNLOAD_CANCELLED', error: '更新下载已取消。', retryable: true })
  await installing
  expect(told()).toMatchObject({ stage: 'offered', version: '2.0.0' })
})

it('offers no download to go on with once the service has nothing newer', async () => {
  const { updates, bridge, push, told } = openUpdates()
  push('paused', { cancellable: true })
  bridge.getUpdateOffer.mockResolvedValue({ ok: true, updateAvailable: false })
  // This look clears the offer but leaves the paused attempt in the state; the description alone
  // has to stop presenting it.
  await updates.look()
  expect(told().stage).toBe('none')
})
