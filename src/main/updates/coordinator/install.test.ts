/*
 * Tests installing, cancelling and quitting through the coordinator. startUpdates supplies an
 * application whose steps in app.play can be replaced one by one, while app.steps, app.events and
 * app.recorded show what was called, what the listeners heard and what the journal holds. Most
 * cases replace one step with a failure or a pause and compare those traces with the answer. One
 * group starts a helper in a process of its own, and the last test restarts on the same folder.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createAppUpdateHandoff } from '../handoff/handoff.ts'
import { startStandIn, writeStandInHelper } from '../handoff/testing.ts'
import { startUpdates } from './testing.ts'

/**
 * Rejects with an error that carries a code, the form in which Node's file errors and the
 * updater's own failures are told apart.
 */
const fail = (code: string, message = 'failed') => Promise.reject(Object.assign(new Error(message), { code }))

describe('an installation', () => {
  it('saves, hands over and leaves, with everything on the disk that the next start needs', async () => {
    const app = startUpdates()
    let atExit: unknown
    // Reads the journal at the moment of the exit, since a record written later would not be there
    // for the next start.
    app.play.exit = async () => {
      atExit = await app.recorded()
      return true
    }
    expect(await app.install()).toMatchObject({ ok: true, phase: 'exiting', toVersion: '1.2.4' })
    expect(app.steps).toEqual(['prepare', 'save', 'launch', 'exit'])
    // The listeners hear each phase once, in this order; a phase announced twice would fail here
    // as well.
    expect(app.events.map(({ phase }) => phase)).toEqual([
      'discovered',
      'downloading',
      'verifying',
      'helper_preparing',
      'helper_ready',
      'saving',
      'exiting',
    ])
    // The token is 32 random bytes in base64url without padding: 256 bits at 6 per character make
    // 43 characters.
    expect(atExit).toMatchObject({
      phase: 'exiting',
      fromVersion: '1.2.3',
      installRoot: '/program',
      targetExeName: 'Tessary Hub.exe',
      ack: { token: expect.stringMatching(/^[\w-]{43}$/), timeoutMs: 120_000 },
      helper: { pid: 7, outcomePath: expect.stringMatching(/helper-outcome\.json$/) },
    })
    // No address, digest, token or path reaches a page.
    expect(JSON.stringify(app.events)).not.toMatch(/https|aaaa|cccc|dddd|program|attempts|token/)
  })

  // The three calls start in the same tick, so this also shows that the run is registered before
  // anything is awaited.
  it('is joined by a second click and refuses another version meanwhile', async () => {
    const app = startUpdates()
    const answers = await Promise.all([app.install(), app.install(), app.install('1.2.5')])
    expect(answers).toMatchObject([
      { ok: true, phase: 'exiting' },
      { ok: true, phase: 'exiting', reused: true },
      { ok: false, code: 'UPDATE_TRANSACTION_BUSY', retryable: true, nextAction: expect.stringContaining('等待') },
    ])
    // One pass through the steps for three requests: the joined call did no work of its own.
    expect(app.steps).toEqual(['prepare', 'save', 'launch', 'exit'])
  })

  // The empty version is refused by the coordinator at once. The version 1.2.5 gets as far as the
  // comparison with the offer, which still happens before an attempt is created.
  it.each([
    ['', 'UPDATE_CANDIDATE_CHANGED', '更新目标版本缺失，请重新检查更新。'],
    ['1.2.5', 'UPDATE_FAILED', '云端版本已发生变化，请重新检查更新后再安装。'],
  ])('of the version "%s" changes nothing when the service offers 1.2.4', async (version, code, error) => {
    const app = startUpdates()
    expect(await app.install(version)).toMatchObject({ ok: false, phase: 'idle', code, error })
    // No listener was called and the journal has no record.
    expect([app.events, await app.recorded()]).toEqual([[], undefined])
  })

  // The new attempt is current for a moment while its record is written; the failed write puts the
  // previous state back, here none, so the phase is idle again.
  it('has not begun when its record cannot be written', async () => {
    const app = startUpdates()
    app.play.write = () => fail('ENOSPC')
    expect(await app.install()).toMatchObject({ ok: false, code: 'UPDATE_FAILED', phase: 'idle' })
    // Nothing was prepared, so no download can exist without a record to find it by.
    expect(app.steps).toEqual([])
  })

  it('goes on with an interrupted download, and starts afresh when the offer has changed', async () => {
    const app = startUpdates()
    // Kept so that the third installation can use the working step again.
    const { prepareAppUpdateInstall } = app.play
    app.play.prepareAppUpdateInstall = async (_request, onProgress) => {
      // The percentage is too high on purpose: the attempt clamps 150 to 100, although 40 of 100
      // bytes were transferred.
      onProgress?.({ phase: 'downloading', percent: 150, resumed: false, totalBytes: 100, transferredBytes: 40 })
      return fail('UPDATE_DOWNLOAD_NETWORK')
    }
    const first = await app.install()
    expect(first).toMatchObject({ ok: false, phase: 'paused', cancellable: true, retryable: true, percent: 100 })
    const again = await app.install()
    // The same id shows that the paused attempt was resumed rather than replaced.
    expect(again).toMatchObject({ phase: 'paused', attemptId: first.attemptId, transferredBytes: 40 })

    const offer = await app.play.offer()
    // Same version, other digest: the stored partial file belongs to different contents, so the
    // attempt must not be resumed.
    app.play.offer = async () => ({ ...offer, sha256: 'b'.repeat(64) })
    app.play.prepareAppUpdateInstall = prepareAppUpdateInstall
    expect((await app.install()).attemptId).not.toBe(first.attemptId)
    // The replaced attempt keeps its own record, closed as failed with the reason, next to that of
    // the new one.
    expect(await app.journal.read(first.attemptId!)).toMatchObject({
      phase: 'failed',
      error: { code: 'UPDATE_CANDIDATE_CHANGED', retryable: true },
    })
  })

  // A change of version differs from a change of contents: the paused attempt is not given up for
  // it but blocks the new one.
  it('waits for a paused download of another version to be cancelled', async () => {
    const app = startUpdates()
    app.play.prepareAppUpdateInstall = () => fail('UPDATE_DOWNLOAD_NETWORK')
    await app.install()
    const offer = await app.play.offer()
    app.play.offer = async () => ({ ...offer, latestVersion: '1.2.5' })
    // The answer carries the new request's refusal together with the state of the old attempt,
    // which is still 1.2.4 and paused.
    expect(await app.install('1.2.5')).toMatchObject({
      ok: false,
      code: 'UPDATE_TRANSACTION_BUSY',
      phase: 'paused',
      toVersion: '1.2.4',
    })
    // No run is active at this point, so cancel records the end itself.
    expect(await app.coordinator.cancel()).toMatchObject({ ok: true, phase: 'cancelled' })
  })
})

describe('an installation that cannot go on', () => {
  // Each row gives a name, the disturbance, the expected failure and the steps that may have run.
  // A helper is stopped only in the rows where preparing had succeeded.
  it.each<[string, (app: ReturnType<typeof startUpdates>) => void, object, string[]]>([
    [
      'a damaged download',
      ({ play }) => void (play.prepareAppUpdateInstall = () => fail('UPDATE_DOWNLOAD_SHA_MISMATCH')),
      { code: 'UPDATE_DOWNLOAD_SHA_MISMATCH', retryable: false },
      ['prepare'],
    ],
    [
      'an unsaved canvas',
      ({ play }) => void (play.save = async () => ({ ok: false })),
      { code: 'UPDATE_SAVE_FAILED', retryable: true, nextAction: '确认当前项目已保存，再重新更新。' },
      ['prepare', 'save', 'stop helper'],
    ],
    [
      'a helper that has ended',
      ({ play }) => void (play.launchPreparedAppUpdateInstall = async () => false),
      { code: 'UPDATE_HELPER_NOT_READY', retryable: true },
      ['prepare', 'save', 'launch', 'stop helper'],
    ],
  ])('because of %s ends as failed, without a helper', async (_why, disturb, expected, steps) => {
    const app = startUpdates()
    disturb(app)
    expect(await app.install()).toMatchObject({ ok: false, phase: 'failed', ...expected })
    expect(app.steps).toEqual(steps)
    // The failure is on the disk too, with the same code, so a restart shows the same reason.
    expect(await app.recorded()).toMatchObject({ phase: 'failed', error: expected })
  })

  // Writing the hand-over file is what separates these cases from the helper that has ended above:
  // with it the attempt must not be closed from this side.
  it.each(['rejects', 'is not confirmed'])('after a hand-over that %s is ended by the helper alone', async (how) => {
    const app = startUpdates()
    app.play.launchPreparedAppUpdateInstall = async (_helperPath, { attemptId }) => {
      writeFileSync(join(app.journal.transactionDirectory(attemptId), 'helper-handoff.json'), '{}')
      return how === 'rejects' ? fail('EIO') : false
    }
    expect(await app.install()).toMatchObject({ ok: false, phase: 'saving', code: 'UPDATE_HELPER_NOT_READY' })
    // There is no step that stops the helper, because it may already be replacing the program.
    expect(app.steps).toEqual(['prepare', 'save', 'launch'])
    // The same version is not resumed either, since the phase belongs to the helper.
    expect(await app.install()).toMatchObject({ ok: false, phase: 'saving', code: 'UPDATE_TRANSACTION_BUSY' })

    // Asked for before the outcome is written, so that the change cannot pass unnoticed.
    const settled = app.reachPhase('failed')
    await app.writeOutcome((await app.recorded())!, {
      status: 'failed_before_backup',
      reasonCode: 'UPDATE_PARENT_STILL_RUNS',
    })
    await settled
    // The outcome's reason code replaces the provisional one, and the attempt may now be tried
    // again.
    expect(app.coordinator.getSnapshot()).toMatchObject({ code: 'UPDATE_PARENT_STILL_RUNS', retryable: true })
  })

  // A refused exit and a failing one lead to the same answer. The phase stays at exiting until the
  // helper reports, here with a success.
  it.each([async () => false, () => fail('EIO')])('without an exit waits for the helper too', async (exit) => {
    const app = startUpdates()
    app.play.exit = exit
    expect(await app.install()).toMatchObject({ ok: false, phase: 'exiting', code: 'UPDATE_INTERRUPTED' })
    const settled = app.reachPhase('committed')
    await app.writeOutcome((await app.recorded())!, {})
    await settled
  })

  // The helper is already waiting for this process to end, so a full disk must not hold up the
  // exit.
  it('leaves all the same when only the last record cannot be written', async () => {
    const app = startUpdates()
    const { write } = app.play
    // Only the record of the last phase fails; the earlier ones go through the working write.
    app.play.write = (record) => (record.phase === 'exiting' ? fail('ENOSPC') : write(record))
    expect(await app.install()).toMatchObject({ ok: true })
    expect(app.steps.at(-1)).toBe('exit')
  })
})

// A wrong token leaves the attempt at saving, so the hand-over was found on the disk and the
// helper's outcome is awaited. A helper that ends at its start leaves none, and the attempt fails.
it.each([
  [{}, { ok: true, phase: 'exiting' }],
  [{ accepted: { token: 'another' } }, { ok: false, phase: 'saving', code: 'UPDATE_HELPER_NOT_READY' }],
  [{ endsAt: 'start' as const }, { ok: false, phase: 'failed', code: 'UPDATE_HELPER_NOT_READY' }],
])('a helper in a process of its own that behaves like %j leads to %j', async (behaviour, expected) => {
  const root = temporaryFolder()
  const resourcesFolder = join(root, 'resources')
  mkdirSync(join(resourcesFolder, 'updater'), { recursive: true })
  // The helper file has to be in place before the hand-over is created and used.
  writeStandInHelper(join(resourcesFolder, 'updater'), behaviour)
  const handoff = createAppUpdateHandoff({
    installation: { isPackaged: true, resourcesFolder, root, updatePlatform: 'win32' },
    documentsFolder: () => join(root, 'documents'),
    updateDownloadHosts: [],
    writeUpdateWindowFiles: () => {},
    // Answers with the digest that was asked for, so the download is out of the picture and just
    // the process is tested.
    download: async (_url, _path, sha256) => ({ resumed: false, reused: false, sha256, sha256Verified: true, size: 9 }),
    startProgram: startStandIn,
  })
  const app = startUpdates({ ...handoff, executablePath: join(root, 'program', 'Tessary Hub.exe') })
  expect(await app.install()).toMatchObject(expected)
  // Ends the outcome watch, which the case with the wrong token leaves running.
  await app.coordinator.dispose()
})

describe('cancelling', () => {
  /** A download that ends only with its signal, as the real one does. */
  function hold(app: ReturnType<typeof startUpdates>, phase: 'downloading' | 'verifying' | 'helper_preparing') {
    const { prepareAppUpdateInstall } = app.play
    // Resolved by the returned function, after which the original step runs and the installation
    // goes on.
    const goOn = defer()
    app.play.prepareAppUpdateInstall = async (request, onProgress, context) => {
      onProgress?.({ phase, resumed: false, transferredBytes: 1 })
      const stopped = defer<never>()
      // A plain error without a code, so the answer's code can only come from the run noticing its
      // aborted signal.
      context.signal?.addEventListener('abort', () => stopped.reject(new Error('This operation was aborted')))
      // Whichever comes first decides: the abort rejects, the release lets the step continue.
      await Promise.race([goOn.promise, stopped.promise])
      return prepareAppUpdateInstall(request, onProgress, context)
    }
    return goOn.resolve
  }

  it.each(['downloading', 'verifying'] as const)('while %s ends the attempt', async (phase) => {
    const app = startUpdates()
    hold(app, phase)
    // Listens before the installation starts, so the phase cannot be missed.
    const reached = app.reachPhase(phase)
    const installing = app.install()
    await reached
    // A foreign id is refused and leaves the download alone, as the successful cancellation after
    // it confirms.
    expect(await app.coordinator.cancel({ attemptId: 'another' })).toMatchObject({ code: 'UPDATE_TRANSACTION_MISSING' })
    // Answers after the run has ended, so the installation's own promise and the record below are
    // settled by then.
    expect(await app.coordinator.cancel()).toMatchObject({ ok: true, phase: 'cancelled' })
    expect(await installing).toMatchObject({ ok: false, code: 'UPDATE_DOWNLOAD_CANCELLED' })
    expect((await app.recorded())?.phase).toBe('cancelled')
    expect(app.steps).toEqual(['prepare'])
  })

  // The run has no attempt of its own at this point. A paused one from before is cancelled with
  // it, whereas a first attempt leaves no record at all.
  it.each(['a first attempt', 'a paused attempt'])('while the service is asked stops %s', async (which) => {
    const app = startUpdates()
    if (which === 'a paused attempt') {
      app.play.prepareAppUpdateInstall = () => fail('UPDATE_DOWNLOAD_NETWORK')
      await app.install()
    }
    // The paused case has already run some steps, so only those after this point are compared.
    const before = app.steps.length
    const { offer } = app.play
    const answered = defer()
    // Holds the answer back until the test lets it go.
    app.play.offer = () => answered.promise.then(offer)
    const installing = app.install()
    // The service has not answered yet, so this would hang if the run waited for the query despite
    // the abort.
    expect(await app.coordinator.cancel()).toMatchObject({ ok: true })
    answered.resolve()
    expect(await installing).toMatchObject({ ok: false, code: 'UPDATE_DOWNLOAD_CANCELLED' })
    // The late answer is ignored: nothing is prepared after the cancellation.
    expect(app.steps.slice(before)).toEqual([])
    expect((await app.recorded())?.phase).toBe(which === 'a paused attempt' ? 'cancelled' : undefined)
  })

  // Here cancel must neither abort nor wait, or it would hang on a step that has not been
  // released.
  it('is refused once the helper is being prepared, and the update goes on', async () => {
    const app = startUpdates()
    const goOn = hold(app, 'helper_preparing')
    const reached = app.reachPhase('helper_preparing')
    const installing = app.install()
    await reached
    expect(await app.coordinator.cancel()).toMatchObject({ ok: false, code: 'UPDATE_CANCEL_NOT_ALLOWED' })
    goOn()
    expect(await installing).toMatchObject({ ok: true, phase: 'exiting' })
    // The run is over, but the phase is exiting, so the refusal now rests on the phase alone.
    expect(await app.coordinator.cancel()).toMatchObject({ ok: false, code: 'UPDATE_CANCEL_NOT_ALLOWED' })
  })

  it('without any attempt says so', async () => {
    expect(await startUpdates().coordinator.cancel()).toMatchObject({
      ok: false,
      code: 'UPDATE_TRANSACTION_MISSING',
      phase: 'idle',
    })
  })
})

it('quitting waits until the download has put its part away, and the next start offers to go on', async () => {
  const app = startUpdates()
  const partial = join(app.rootPath, 'partial')
  app.play.prepareAppUpdateInstall = async (_request, onProgress, { signal }) => {
    onProgress?.({ phase: 'downloading', resumed: false, transferredBytes: 1 })
    // Ignores everything but the abort, so the installation ends through dispose and nothing else.
    await new Promise((resolve) => signal?.addEventListener('abort', resolve))
    // Writes the file a little after the abort. If dispose did not wait for the run, the file
    // would be missing below.
    await vi.waitFor(() => writeFileSync(partial, ''))
    return fail('UPDATE_DOWNLOAD_NETWORK')
  }
  const reached = app.reachPhase('downloading')
  // Not awaited, because it ends only when the coordinator is disposed of.
  void app.install()
  await reached
  await app.coordinator.dispose()
  // The network failure does not turn the phase into paused, since a disposed coordinator leaves
  // the record as it was.
  expect([existsSync(partial), (await app.recorded())?.phase]).toEqual([true, 'downloading'])
  // A second application on the same folder finds the first one's journal, but runs from another
  // place.
  const next = startUpdates({ executablePath: '/elsewhere/Tessary Hub.exe' }, app.rootPath)
  await next.coordinator.recover()
  // Recovery turns the interrupted download into a paused attempt and keeps its counter.
  expect(next.coordinator.getSnapshot()).toMatchObject({ phase: 'paused', cancellable: true, transferredBytes: 1 })
  // The user has moved the program meanwhile.
  expect(await next.install()).toMatchObject({ ok: true, attemptId: app.coordinator.getSnapshot().attemptId })
  // Resuming keeps the id but takes the install folder from the program that runs now; the old
  // folder would send the helper to the wrong place.
  expect(await next.recorded()).toMatchObject({ installRoot: '/elsewhere' })
})
