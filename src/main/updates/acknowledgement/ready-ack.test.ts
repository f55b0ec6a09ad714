/*
 * Tests the ready acknowledgement against real files in a temporary folder, first by calling the
 * writer directly and then through the page notice and the second launch. The fixture lays out an
 * installed program beside a user data folder with one attempt in it, and a second helper
 * registers the listeners on a fake host around that fixture. A test bends either the transaction
 * or the needs, and then looks at the file on disk.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { UPDATE_CHANNELS } from '#shared/bridge/updates.ts'
import { readUpdateAckOptions } from '#main/application/shell/launch/launch-options.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createTrustedRegistrar } from '#main/platform/requests/trusted-ipc.ts'
import { updateTransaction } from '../files/testing.ts'
import { type ReadyAckNeeds, writeUpdateReadyAck } from './ready-ack.ts'
import { registerUpdateReadyAckIpc } from './ready-notice.ts'

const ATTEMPT = 'attempt-1'
/**
 * 43 characters lie within the 24 to 160 that a token may have; the cases below use 23 to fall
 * just short.
 */
const TOKEN = 't'.repeat(43)
const COMMIT = 'c'.repeat(40)

// The first test fakes the clock, which must not stay frozen for the tests after it.
afterEach(() => vi.useRealTimers())

/** Version 1.2.3 as the helper has just installed and started it. */
function installedVersion(changes: Record<string, unknown> = {}) {
  const root = temporaryFolder()
  const installRoot = join(root, 'program')
  const resourcesFolder = join(installRoot, 'resources')
  const userDataFolder = join(root, 'data')
  const folder = join(userDataFolder, 'updates', 'transactions', ATTEMPT)
  const ackPath = join(folder, 'ready-ack.json')
  const transactionPath = join(folder, 'transaction.json')
  mkdirSync(resourcesFolder, { recursive: true })
  mkdirSync(folder, { recursive: true })
  // The newline after the commit has to be trimmed on reading, or the comparison with the expected
  // commit and the written line would both be off.
  writeFileSync(join(resourcesFolder, 'build-metadata.json'), JSON.stringify({ buildCommit: `${COMMIT}\n` }))
  const ack = { path: ackPath, timeoutMs: 120_000, token: TOKEN }
  // The changes replace whole top-level fields. A case that gives `ack` a token alone therefore
  // also loses the path and the timeout.
  writeFileSync(transactionPath, JSON.stringify({ ...updateTransaction({ installRoot, ack }), ...changes }))
  const needs: ReadyAckNeeds = {
    installation: { isPackaged: true, resourcesFolder, version: '1.2.3' },
    userDataFolder,
    // An empty package version lets the installation's own 1.2.3 count.
    getPackageChannelInfo: () => ({ appVersion: '', channel: 'unified' }),
    launchOptions: { attemptId: ATTEMPT, transactionPath },
    executablePath: join(installRoot, 'Tessary Hub.exe'),
  }
  return { root, ackPath, folder, needs }
}

it('writes one line that proves which version came up, and knows it again for a minute', () => {
  const { ackPath, needs } = installedVersion()
  expect(writeUpdateReadyAck(needs)).toEqual({ ok: true, reused: false })
  const written = readFileSync(ackPath, 'utf8')
  const readyAt = String(JSON.parse(written).readyAt)
  expect(written).toBe(
    `${JSON.stringify({
      schemaVersion: 1,
      attemptId: ATTEMPT,
      token: TOKEN,
      appId: 'tessary_corvelune',
      version: '1.2.3',
      exePath: needs.executablePath,
      buildCommit: COMMIT,
      rendererReady: true,
      readyAt,
    })}\n`,
  )
  // The limit is inclusive: at exactly 60,000 ms the file still counts as the same
  // acknowledgement, and one millisecond later it is refused. The clock is faked only after the
  // first write, so `readyAt` comes from the real one.
  vi.useFakeTimers({ now: Date.parse(readyAt) + 60_000 })
  expect(writeUpdateReadyAck(needs)).toEqual({ ok: true, reused: true })
  vi.setSystemTime(Date.parse(readyAt) + 60_001)
  expect(() => writeUpdateReadyAck(needs)).toThrow('UPDATE_READY_ACK_ALREADY_EXISTS')
  expect(readFileSync(ackPath, 'utf8')).toBe(written)
})

// The checks run in a fixed order and stop at the first failure, so a row must pass those before
// its own. With `toVersion` 1.2.4 the target is well formed and fails only against the running
// 1.2.3, while 1.2.3-beta.1 is already refused as a target.
it.each<[code: string, changes: Record<string, unknown>, needs?: Partial<ReadyAckNeeds>]>([
  ['NOT_PACKAGED', {}, { installation: { isPackaged: false, resourcesFolder: '', version: '1.2.3' } }],
  ['TRANSACTION_PATH_INVALID', {}, { userDataFolder: '/elsewhere' }],
  ['IDENTITY_INVALID', { attemptId: 'attempt-2' }],
  ['IDENTITY_INVALID', { appId: 'another' }],
  ['TARGET_INVALID', { toVersion: '1.2.3-beta.1' }],
  ['TARGET_INVALID', { toVersion: '1.02.3' }],
  ['TARGET_INVALID', { installRoot: 'program' }],
  ['TARGET_INVALID', { targetExeName: '../Tessary Hub.exe' }],
  ['EXE_PATH_MISMATCH', { targetExeName: 'Other.exe' }],
  ['VERSION_MISMATCH', { toVersion: '1.2.4' }],
  ['VERSION_MISMATCH', {}, { getPackageChannelInfo: () => ({ appVersion: '1.2.2', channel: 'unified' }) }],
  ['VERSION_MISMATCH', {}, { getPackageChannelInfo: () => ({ appVersion: '1.2.3', channel: 'public' }) }],
  ['TOKEN_INVALID', { ack: { token: 't'.repeat(23) } }],
  ['TOKEN_INVALID', { ack: { token: `${TOKEN}+` } }],
  ['PATH_INVALID', { ack: { token: TOKEN, path: '/ready-ack.json' } }],
  ['BUILD_MISMATCH', { expected: { buildCommit: COMMIT.toUpperCase() } }],
  ['BUILD_MISMATCH', { expected: {}, candidate: { buildCommit: 'd'.repeat(40) } }],
])('refuses with %s when the attempt says %j', (code, changes, different) => {
  const { ackPath, needs } = installedVersion(changes)
  expect(() => writeUpdateReadyAck({ ...needs, ...different })).toThrow(
    expect.objectContaining({ code: `UPDATE_READY_ACK_${code}` }),
  )
  // A refusal comes before the write, so the helper finds no file.
  expect(existsSync(ackPath)).toBe(false)
})

it('needs no build when the attempt expects none', () => {
  const { ackPath, needs } = installedVersion({ expected: {}, candidate: {} })
  // Without the metadata file the running commit reads as empty. An empty expectation skips the
  // comparison, and the empty commit is what gets written.
  rmSync(join(needs.installation.resourcesFolder, 'build-metadata.json'))
  writeUpdateReadyAck(needs)
  expect(JSON.parse(readFileSync(ackPath, 'utf8'))).toMatchObject({ buildCommit: '' })
})

/**
 * Registers the real listeners with a fake host. Without `isStartedByHelper` there are no launch
 * options at first, as when the user opened the program before the helper did.
 */
function runningVersion({ isStartedByHelper = true } = {}) {
  const { ackPath, folder, needs, root } = installedVersion()
  const host = createFakeHost({ root })
  const application = { ...host.application, folder: () => needs.userDataFolder }
  const window = host.openWindow()
  const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  registerUpdateReadyAckIpc({
    ...needs,
    registrar: createTrustedRegistrar(host.messages, () => true),
    application,
    // The main window stays the one opened here; a window that a test opens later counts as
    // another page.
    getMainWindow: () => window,
    launchOptions: isStartedByHelper ? needs.launchOptions : null,
    readLaunchOptions: readUpdateAckOptions,
  })
  const { attemptId, transactionPath } = needs.launchOptions!
  return {
    host,
    window,
    folder,
    written,
    isAcknowledged: () => existsSync(ackPath),
    // Passes on the switches in the form in which a second start hands them to the running
    // instance.
    startedAgain: () =>
      host.emit('second-launch', [
        `--tessary-update-attempt=${attemptId}`,
        `--tessary-update-transaction=${transactionPath}`,
      ]),
  }
}

const READY = UPDATE_CHANNELS.notifyReady.name

it('acknowledges when the main page is up, tries again at its next notice, and then never again', () => {
  const { host, window, folder, written, isAcknowledged } = runningVersion()
  // A notice from another window is dropped before the writer is called, so there is neither a
  // file nor an error line.
  host.openWindow().page.post(READY)
  expect([isAcknowledged(), written.mock.calls]).toEqual([false, []])

  const transaction = readFileSync(join(folder, 'transaction.json'))
  // A broken transaction makes the first attempt fail. The demand stays open after a failure,
  // which is why the next notice can succeed once the file is restored.
  writeFileSync(join(folder, 'transaction.json'), '{')
  window.page.post(READY)
  expect(written.mock.calls).toEqual([['[app-update-ack] UPDATE_READY_ACK_TRANSACTION_INVALID\n']])

  writeFileSync(join(folder, 'transaction.json'), transaction)
  window.page.post(READY)
  expect(isAcknowledged()).toBe(true)
  // Removing the file makes a further write visible. None follows, because success has cleared the
  // demand.
  rmSync(join(folder, 'ready-ack.json'))
  window.page.post(READY)
  expect(isAcknowledged()).toBe(false)
})

it('acknowledges for a start by the helper that only found this version running', () => {
  const early = runningVersion({ isStartedByHelper: false })
  // The switches arrive before any page is up, so they are only kept, and the later notice uses
  // them.
  early.startedAgain()
  expect(early.isAcknowledged()).toBe(false)
  early.window.page.post(READY)
  expect(early.isAcknowledged()).toBe(true)

  const late = runningVersion({ isStartedByHelper: false })
  // In the other order the notice has nothing to acknowledge but marks the document as ready. The
  // handed-over switches are then tried at once, before the first pause, so the test need not
  // wait.
  late.window.page.post(READY)
  expect(late.isAcknowledged()).toBe(false)
  late.startedAgain()
  expect(late.isAcknowledged()).toBe(true)
})
