/*
 * Rehearses updates from 1.2.2 to 1.2.3 and checks after each which version is installed, which
 * outcome was recorded and what was started. A rehearsal can be held at a named point, where the
 * test kills processes or changes files before it lets go. Across these cases the rule is that one
 * whole version remains: the new one once the outcome is a commit, otherwise nearly always the old
 * one. The phase at the start of an outcome tells how far the update had come.
 */
import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeAll, describe, expect, it } from 'vitest'
import { prepareRehearsals, type RehearsalOptions } from '../support/updater/rehearsal.ts'

/**
 * Filled in before the tests run, so it can be called inside a test but not while the tables of
 * cases are being built.
 */
let rehearse: Awaited<ReturnType<typeof prepareRehearsals>>['rehearse']

beforeAll(async () => {
  const rehearsals = await prepareRehearsals()
  rehearse = rehearsals.rehearse
  // Vitest runs a function returned from beforeAll as the clean-up after the last test.
  return rehearsals.dispose
})

/** A plain start of the old version, with the data that it had. */
const OLD_VERSION = expect.stringMatching(/^1\.2\.2 --user-data-dir=\S+$/)

it('installs the new version, starts it for its proof, and commits when it answers', async () => {
  const update = rehearse()
  await update.update()
  expect([await update.outcome(), update.installed()]).toEqual(['committed UPDATE_COMMITTED', 'new'])
  const { attemptId, transactionPath } = update.manifest
  const data = path.resolve(update.folder, '../../..')
  const switches = `--tessary-update-attempt=${attemptId} --tessary-update-transaction=${transactionPath}`
  // Sorted because the order of the two starts is not part of the check; "1.2.3" sorts before
  // "window". The new version gets the attempt and the transaction file as switches, which tie its
  // answer to this update.
  expect(update.started().toSorted()).toEqual([`1.2.3 --user-data-dir=${data} ${switches}`, 'window of 1.2.2'])
})

it('commits when the user has started the new version, which then answers in place of the one started here', async () => {
  const update = rehearse({ newVersion: 'tells one that runs' })
  await update.update()
  expect([await update.outcome(), update.installed()]).toEqual(['committed UPDATE_COMMITTED', 'new'])
})

describe.concurrent('leaves the old version, and starts it, when', () => {
  // Outcomes with "failed_before_backup" stopped before the program was touched, those with
  // "rolled_back" had to restore it. A demand of one free byte is met almost anywhere, so that row
  // rests on the program's disk being reported full, while the largest safe integer exceeds the
  // room on a real disk.
  it.each<[string, RehearsalOptions, string]>([
    ['the installer fails', { installer: 'fails' }, 'rolled_back UPDATE_INSTALLER_FAILED'],
    ['it hangs half-way', { installer: 'hangs', limits: { installer: 500 } }, 'rolled_back UPDATE_INSTALLER_TIMEOUT'],
    ['it leaves half a program', { installer: 'leaves half a program' }, 'rolled_back UPDATE_NEW_VERSION_FAILED'],
    ['the new version fails', { newVersion: 'fails' }, 'rolled_back UPDATE_NEW_VERSION_FAILED'],
    [
      'the new version runs and never answers',
      { newVersion: 'says nothing', limits: { ack: 500 } },
      'rolled_back UPDATE_ACK_TIMEOUT',
    ],
    [
      'the new version has no room beside it',
      { minimumFreeBytes: 1, isProgramDiskFull: true },
      'failed_before_backup UPDATE_DISK_SPACE_INSUFFICIENT',
    ],
    [
      'the disk has too little space',
      { minimumFreeBytes: Number.MAX_SAFE_INTEGER },
      'failed_before_backup UPDATE_DISK_SPACE_INSUFFICIENT',
    ],
  ])('%s', async (_, options, outcome) => {
    const update = rehearse(options)
    await update.update()
    expect([await update.outcome(), update.installed()]).toEqual([outcome, 'old'])
    // The new version may have been started earlier in some rows, so only the last start is
    // compared.
    expect(update.started().at(-1)).toEqual(OLD_VERSION)
  })

  it('the installer has changed since it was downloaded', async () => {
    const update = rehearse()
    // The manifest already describes the installer by now, so the added bytes make the file differ
    // from it.
    appendFileSync(update.manifest.installer.path, 'exit 0')
    await update.update()
    expect([await update.outcome(), update.installed()]).toEqual([
      'failed_before_backup UPDATE_INSTALLER_INVALID',
      'old',
    ])
    expect(update.started()).toEqual([OLD_VERSION])
  })
})

it('runs no installer that has been changed while the program was copied', async () => {
  const update = rehearse({ stopAt: 'installing' })
  await update.update()
  // The file is changed only once the updater stands at "installing", after the backup. The
  // outcome is therefore a rollback, where the same change made before the update ends before any
  // backup.
  await update.untilStopped()
  appendFileSync(update.manifest.installer.path, 'exit 0')
  update.letGo()
  expect([await update.outcome(), update.installed()]).toEqual(['rolled_back UPDATE_INSTALLER_INVALID', 'old'])
})

describe.concurrent('when the application', () => {
  it.each<[string, RehearsalOptions['limits'], 'hands over'?]>([
    ['UPDATE_HANDOFF_TIMEOUT', { handoff: 300 }],
    ['UPDATE_APPLICATION_STILL_RUNNING', { exit: 300 }, 'hands over'],
  ])('takes too long, the updater gives up and starts nothing: %s', async (reason, limits, handsOver) => {
    const update = rehearse({ limits })
    await update.untilReady()
    // Without the handover the first wait runs out. With it, the application stays alive
    // afterwards, and the wait for its exit runs out instead.
    if (handsOver) update.handOver()
    expect(await update.outcome()).toBe(`failed_before_backup ${reason}`)
    expect([update.installed(), update.started()]).toEqual(['old', []])
  })

  it('is killed before it hands over, nothing happens', async () => {
    const update = rehearse()
    await update.untilReady()
    await update.endApplication()
    expect(await update.outcome()).toBe('failed_before_backup UPDATE_APPLICATION_ENDED')
    expect([update.installed(), update.started()]).toEqual(['old', []])
  })

  // Differs from the test before only in the handover, after which the end of the application is
  // expected and no longer calls the update off.
  it('is killed right after that, the update goes on', async () => {
    const update = rehearse()
    await update.untilReady()
    update.handOver()
    await update.endApplication()
    expect([await update.outcome(), update.installed()]).toEqual(['committed UPDATE_COMMITTED', 'new'])
  })
})

/**
 * These two keep the new version from being committed: a silent one leaves the updater waiting for
 * an answer, and a failing one leads it into the rollback, whose steps can then be stopped at.
 */
const SILENT: RehearsalOptions = { newVersion: 'says nothing' }
const REFUSED: RehearsalOptions = { newVersion: 'fails' }
const NOTHING_DONE = 'failed_before_backup UPDATE_HELPER_INTERRUPTED'
/**
 * The reason is the same as above; the phase alone tells whether something had to be undone.
 */
const UNDONE = 'rolled_back UPDATE_HELPER_INTERRUPTED'

// Together the two are gone as after a power cut. Then the command finishes that the system runs at the next sign-in.
describe.concurrent.each(['updater', 'updater and its watch'])('one whole version is there when the %s', (victims) => {
  // The columns are the point of death, the outcome, the version left, and options. "outcome
  // decided" stands twice: with a new version that answers, the decision is a commit and must be
  // carried through, and with a refused one it is the rollback.
  it.each<[string, string, string, RehearsalOptions?]>([
    ['accepted', NOTHING_DONE, 'old'],
    ['backing_up', NOTHING_DONE, 'old'],
    ['one file backed up', NOTHING_DONE, 'old'],
    ['installing', UNDONE, 'old'],
    ['half installed', UNDONE, 'old'],
    ['new version started', UNDONE, 'old', SILENT],
    ['outcome decided', 'committed UPDATE_COMMITTED', 'new'],
    ['outcome written', 'committed UPDATE_COMMITTED', 'new'],
    ['rolling_back', UNDONE, 'old', REFUSED],
    ['one file restored', UNDONE, 'old', REFUSED],
    ['outcome decided', UNDONE, 'old', REFUSED],
  ])('died at "%s": %s', async (stopAt, outcome, installed, options) => {
    const update = rehearse({ ...options, stopAt })
    await update.update()
    await update.untilStopped()
    // The watch has to go first, or it would notice the updater's death and begin to repair. When
    // only the updater dies, the watch must finish the work alone, so the test does not call the
    // recovery.
    if (victims !== 'updater') update.killWatch()
    await update.killHelper()
    // An installer that has been left alone goes on.
    update.letGo()
    if (victims !== 'updater') await update.recover()
    expect([await update.outcome(), update.installed()]).toEqual([outcome, installed])
    if (installed === 'old') expect(update.started().at(-1)).toEqual(OLD_VERSION)
  })
})

it('leaves the application alone that still runs, when the updater died before it had accepted', async () => {
  const update = rehearse({ stopAt: 'exiting' })
  await update.untilReady()
  update.handOver()
  await update.untilStopped()
  await update.killHelper()
  await update.recover()
  // The application has handed over but not ended, so starting the old version would give the user
  // a second one.
  expect([await update.outcome(), update.installed(), update.started()]).toEqual([NOTHING_DONE, 'old', []])
})

it('takes no version away at the next sign-in that the application has told the user to keep', async () => {
  const update = rehearse({ ...SILENT, stopAt: 'new version started' })
  await update.update()
  await update.untilStopped()
  update.killWatch()
  await update.killHelper()
  // Written when both processes are dead, so neither can overwrite it. Without this phase the same
  // death ends in a rollback, as the table above shows for "new version started".
  writeFileSync(update.manifest.transactionPath, JSON.stringify({ phase: 'recovery_failed' }))
  await update.recover()
  expect([update.installed(), update.started().at(-1)]).toEqual(['new', expect.stringContaining('1.2.3 ')])
})

it('changes nothing when somebody starts it by hand: the update that goes on keeps its backup', async () => {
  // The new version fails later, so the old one can return only from the backup. Had the start by
  // hand spoilt that, the last check would not find the old version.
  const update = rehearse({ ...REFUSED, stopAt: 'half installed' })
  await update.update()
  await update.untilStopped()
  await update.startByHand()
  update.letGo()
  expect([await update.outcome(), update.installed()]).toEqual(['rolled_back UPDATE_NEW_VERSION_FAILED', 'old'])
})

it('brings the old version back at the next sign-in when that has failed before', async () => {
  const update = rehearse({ ...REFUSED, stopAt: 'installing' })
  await update.update()
  await update.untilStopped()
  const lost = path.join(update.manifest.backup.path, 'package.json')
  const content = readFileSync(lost)
  // With a file gone from the backup, the watch, which still lives, cannot restore the program.
  // Once the file is back, the next recovery can.
  rmSync(lost)
  await update.killHelper()
  expect(await update.outcome()).toBe('recovery_failed UPDATE_RESTORE_FAILED')
  writeFileSync(lost, content)
  await update.recover()
  expect([await update.outcome(), update.installed()]).toEqual([UNDONE, 'old'])
  // The whole list is compared: the failed attempt started nothing, and the later one started the
  // old version once.
  expect(update.started()).toEqual([OLD_VERSION])
})
