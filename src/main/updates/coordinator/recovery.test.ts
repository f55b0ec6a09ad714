/*
 * Runs the start of the application against a journal in which an earlier run has left an attempt,
 * and checks both the snapshot shown and the transaction recorded. The first group covers the
 * choice between attempts and what becomes of each phase; the second covers outcome files that are
 * foreign, damaged, misplaced, locked or missing. Each case prepares the journal and any outcome
 * file before calling recover(), since recovery reads what it finds at that moment.
 */
import fs, { writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import type { UpdatePhase } from '#shared/updates/attempt.ts'
import { updateTransaction } from '../files/testing.ts'
import type { AppUpdateTransaction } from '../types.ts'
import type { CoordinatorNeeds } from './coordinator.ts'
import { MANIFEST_SHA256, startUpdates } from './testing.ts'

/** The application starts and finds an attempt that an earlier run has left in this phase. */
async function startAfter(
  phase: UpdatePhase,
  { needs, ...changes }: Partial<AppUpdateTransaction> & { readonly needs?: Partial<CoordinatorNeeds> } = {},
) {
  const app = startUpdates(needs)
  const folder = app.journal.transactionDirectory('attempt-1')
  // The outcome path lies in the attempt's own folder, as readHelperOutcome demands; a case that
  // needs another place or no helper overrides it through changes.
  const helper = {
    buildSha256: 'e'.repeat(64),
    manifestSha256: MANIFEST_SHA256,
    outcomePath: join(folder, 'helper-outcome.json'),
    pid: 7,
    readyPath: join(folder, 'helper-ready.json'),
  }
  const left = updateTransaction({ phase, helper, ...changes })
  await app.journal.write(left)
  return { ...app, left, outcomePath: helper.outcomePath }
}

describe('the start after an interruption', () => {
  it.each<[UpdatePhase, object]>([
    ['discovered', { phase: 'paused', code: 'UPDATE_INTERRUPTED', cancellable: true, retryable: true }],
    ['downloading', { phase: 'paused', error: '上一次更新下载已暂停，可以继续重试。' }],
    ['verifying', { phase: 'paused' }],
    ['paused', { phase: 'paused' }],
    ['helper_preparing', { phase: 'failed', code: 'UPDATE_INTERRUPTED', retryable: true }],
    ['saving', { phase: 'saving', cancellable: false }],
    ['waiting_for_ack', { phase: 'waiting_for_ack' }],
    ['committed', { phase: 'idle' }],
    ['failed', { phase: 'idle' }],
  ])('in the phase "%s" shows %j', async (phase, expected) => {
    const { coordinator, left, recorded } = await startAfter(phase)
    await coordinator.recover()
    const snapshot = coordinator.getSnapshot()
    expect(snapshot).toMatchObject(expected)
    // An idle snapshot means that the attempt was already finished and was not taken up, so its
    // record must still have the phase it was left in.
    expect((await recorded())?.phase).toBe(snapshot.phase === 'idle' ? left.phase : snapshot.phase)
    await coordinator.dispose()
  })

  it.each([
    ['committed', { phase: 'committed' }],
    ['rolled_back', { phase: 'rolled_back', code: 'UPDATE_NOT_ACKNOWLEDGED', retryable: true }],
    ['failed_before_backup', { phase: 'failed', retryable: true }],
    ['recovery_failed', { phase: 'recovery_failed', retryable: false }],
  ] as const)('takes over the helper\'s outcome "%s"', async (status, expected) => {
    const { coordinator, left, recorded, writeOutcome } = await startAfter('exiting')
    await writeOutcome(left, { status, reasonCode: 'UPDATE_NOT_ACKNOWLEDGED' })
    await coordinator.recover()
    expect(coordinator.getSnapshot()).toMatchObject(expected)
    // The pid shows that the outcome is added to the helper's existing fields and does not replace
    // them.
    const helper = { pid: 7, outcomeStatus: status, outcomeReasonCode: 'UPDATE_NOT_ACKNOWLEDGED' }
    expect(await recorded()).toMatchObject({ helper })
  })

  it('shows the newest attempt, or the one that this version was started for', async () => {
    // One second ahead of the clock, so that this attempt is newer than attempt-1 in both rounds
    // and only the launch id can make the older one win.
    const recent = { attemptId: 'recent', updatedAt: new Date(Date.now() + 1000).toISOString() }
    for (const [launchAttemptId, shown, superseded] of [
      ['', 'recent', 'attempt-1'],
      ['attempt-1', 'attempt-1', 'recent'],
    ] as const) {
      const { coordinator, journal, events } = await startAfter('waiting_for_ack', { needs: { launchAttemptId } })
      await journal.write(updateTransaction({ ...recent, phase: 'downloading' }))
      await coordinator.recover()
      expect(coordinator.getSnapshot().attemptId).toBe(shown)
      const error = { code: 'UPDATE_INTERRUPTED', message: '上一次更新事务已被较新的事务取代。' }
      expect(await journal.read(superseded)).toMatchObject({ phase: 'failed', error })
      // Only the attempt taken up is announced; the superseded one changes in the journal without
      // an event.
      expect(events.map(({ attemptId }) => attemptId)).toEqual([shown])
      await coordinator.dispose()
    }
  })

  it('is tried again when it has failed, and then never repeated', async () => {
    const { coordinator, journal, play, left } = await startAfter('downloading')
    // The failing write hits the step from downloading to paused, so the first recovery rejects
    // before that step is recorded.
    play.write = () => Promise.reject(new Error('full'))
    await expect(coordinator.recover()).rejects.toThrow('full')
    play.write = journal.write
    await coordinator.recover()
    expect(coordinator.getSnapshot().phase).toBe('paused')
    // Puts the unfinished phase back behind the coordinator's back. Were recovery to run a third
    // time, it would turn this into paused again.
    await journal.write(left)
    await coordinator.recover()
    expect((await journal.read(left.attemptId)).phase).toBe('downloading')
  })
})

describe('the outcome', () => {
  const INVALID = { phase: 'recovery_failed', code: 'UPDATE_HELPER_OUTCOME_INVALID', retryable: false }

  // The first two rows differ from the transaction in one field each, and the third breaks the
  // upper-case form of the reason code. The text shown is the one from recovery.ts, not the
  // message of the error thrown while reading.
  it.each([{ manifestSha256: 'f'.repeat(64) }, { toVersion: '1.2.9' }, { reasonCode: 'update_done' }])(
    'of another hand-off or in another form is final: %j',
    async (changes) => {
      const { coordinator, left, writeOutcome } = await startAfter('installing')
      await writeOutcome(left, changes)
      await coordinator.recover()
      expect(coordinator.getSnapshot()).toMatchObject({ ...INVALID, error: '更新恢复记录无法验证。' })
    },
  )

  // 32,769 blanks are one byte above the limit of 32,768. None of these files counts as "not there
  // yet", so recovery does not wait for a better one.
  it.each(['', ' '.repeat(32_769), '{'])('that is empty, too large or cut is final', async (content) => {
    const { coordinator, outcomePath } = await startAfter('installing')
    writeFileSync(outcomePath, content)
    await coordinator.recover()
    expect(coordinator.getSnapshot()).toMatchObject(INVALID)
  })

  it('must have its place in the folder of the attempt', async () => {
    const elsewhere = await startAfter('installing')
    const helper = { ...elsewhere.left.helper!, outcomePath: join(elsewhere.rootPath, 'other', 'helper-outcome.json') }
    // The two rows fail at different points with the same code: the foreign path is refused by
    // readHelperOutcome, while the absent helper is caught by recoverCoordinator before any
    // reading.
    for (const changes of [{ helper }, { helper: undefined }]) {
      const { coordinator } = await startAfter('installing', changes)
      await coordinator.recover()
      expect(coordinator.getSnapshot()).toMatchObject(INVALID)
    }
  })

  it.each(['EBUSY', 'EPERM', 'EACCES'])('that another program still holds (%s) is read later', async (code) => {
    const app = await startAfter('waiting_for_ack')
    await app.writeOutcome(app.left, {})
    // Taken before the spy is set, so that other paths reach the real function and not the mock
    // again.
    const { lstat } = fs.promises
    const look = vi.spyOn(fs.promises, 'lstat').mockImplementation((path, ...options) => {
      if (path === app.outcomePath) return Promise.reject(Object.assign(new Error(code), { code }))
      return lstat(path, ...options)
    })
    // Modules that import lstat by name see the mock only after this call, and the real function
    // again only after the second one in the finally block.
    syncBuiltinESMExports()
    try {
      await app.coordinator.recover()
      // Without this check the test could pass although the lock was never met.
      expect(look).toHaveBeenCalledWith(app.outcomePath)
      expect(app.coordinator.getSnapshot().phase).toBe('waiting_for_ack')
    } finally {
      look.mockRestore()
      syncBuiltinESMExports()
    }
    // With the lock gone, the watch started by recover() must find the same file without another
    // call.
    await app.reachPhase('committed')
  })

  it('may be long in coming, but not for ever', async () => {
    const app = await startAfter('waiting_for_ack', { needs: { helperOutcomeWatchTimeoutMs: 300 } })
    // The wait is set up before recovery starts, so the change of phase cannot slip by between the
    // two.
    const settled = app.reachPhase('recovery_failed')
    await app.coordinator.recover()
    // Right after recovery the 300 ms are not yet over, so a missing outcome must not count as a
    // failure.
    expect(app.coordinator.getSnapshot().phase).toBe('waiting_for_ack')
    await settled
    expect(app.coordinator.getSnapshot()).toMatchObject({ code: 'UPDATE_HELPER_OUTCOME_TIMEOUT', retryable: false })
  })
})
