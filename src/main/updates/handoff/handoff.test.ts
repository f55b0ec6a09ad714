import type { ChildProcess } from 'node:child_process'
import fs, { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { sha256 } from '#primitives'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import { createAppUpdateJournal } from '../files/journal.ts'
import { updateTransaction } from '../files/testing.ts'
import type { AppUpdateTransaction, PrepareAppUpdateContext, UpdateDownloadProgress } from '../types.ts'
import { type AppUpdateHandoffNeeds, createAppUpdateHandoff } from './handoff.ts'
import { waitForHelperReadyOrStop } from './helper-answers.ts'
import { type StandInBehaviour, startStandIn, writeStandInHelper } from './testing.ts'

/**
 * The digest that the stubbed download reports. Elsewhere it serves as a well-formed digest that
 * fits neither the manifest nor the helper.
 */
const DIGEST = 'a'.repeat(64)
const ATTEMPT = 'attempt-1'
/**
 * The digest is asked for in upper case and reported in lower case, so preparing succeeds only
 * when the request is normalised before the two are compared.
 */
const REQUEST = { latestVersion: '1.2.3', sha256: DIGEST.toUpperCase(), downloadUrl: 'https://host/setup.exe' }
const INSTALLER = 'tessary-corvelune-1.2.3-setup.exe'

interface Scene {
  readonly behaviour?: StandInBehaviour
  readonly identity?: object
  readonly transaction?: Partial<AppUpdateTransaction>
  readonly needs?: Partial<AppUpdateHandoffNeeds>
  readonly context?: Partial<PrepareAppUpdateContext>
}

/** An attempt in the journal, with the helper as it ships and an installer that arrives at once. */
async function attemptWith(scene: Scene = {}) {
  const root = temporaryFolder()
  // Lies under the resourcesFolder that the hand-off gets below, so the helper can be found from
  // the installation alone.
  const shipped = join(root, 'program', 'resources', 'updater')
  mkdirSync(shipped, { recursive: true })
  const helper = writeStandInHelper(shipped, scene.behaviour, scene.identity)
  const journal = createAppUpdateJournal({ rootPath: join(root, 'data', 'updates', 'transactions') })
  // Asked of the journal, because the ack path, the context and the journal's own file must all
  // agree on this folder.
  const folder = journal.transactionDirectory(ATTEMPT)
  // The ack path has to lie in the attempt's folder: the table of refusals below has a case with
  // one outside it.
  const transaction = updateTransaction({
    attemptId: ATTEMPT,
    installRoot: join(root, 'program'),
    ack: { path: join(folder, 'ready-ack.json'), timeoutMs: 120_000, token: 't'.repeat(43) },
    ...scene.transaction,
  })
  // Has to come before prepare, which reads the transaction back from the journal.
  await journal.write(transaction)

  // Filled by startProgram, so an empty list proves that no helper was started.
  const started: ChildProcess[] = []
  const handoff = createAppUpdateHandoff({
    installation: {
      isPackaged: true,
      resourcesFolder: join(root, 'program', 'resources'),
      root: join(root, 'program'),
      updatePlatform: 'win32',
    },
    documentsFolder: () => join(root, 'documents'),
    updateDownloadHosts: [],
    // Fails on purpose: a test that keeps this default also shows that an update goes on without
    // its window files.
    writeUpdateWindowFiles: () => Promise.reject(new Error('no picture')),
    // Writes no installer to the disk. The resumed flag and the size of 9 turn up again in the
    // progress, the manifest and the result.
    download: () => Promise.resolve({ resumed: true, reused: false, sha256: DIGEST, sha256Verified: true, size: 9 }),
    startProgram(...start) {
      const child = startStandIn(...start)
      started.push(child)
      return child
    },
    ...scene.needs,
  })
  const progress: UpdateDownloadProgress[] = []
  // A function and not a promise already under way, so a test can set a spy or put a file in place
  // before preparing starts.
  const prepare = () =>
    handoff.prepareAppUpdateInstall(REQUEST, (step) => progress.push(step), {
      attemptId: ATTEMPT,
      transactionDirectory: folder,
      journal,
      ...scene.context,
    })
  return { root, folder, helper, handoff, prepare, progress, started, transaction }
}

const readJson = (...path: string[]): Record<string, unknown> => JSON.parse(readFileSync(join(...path), 'utf8'))

it('prepares a helper, hands the installation over to it, and lets the application exit', async () => {
  const { root, folder, helper, handoff, prepare, progress, started, transaction } = await attemptWith()
  const prepared = await prepare()
  // Kept as raw bytes, because the digest covers the file as it lies on the disk; parsing and
  // writing it again could give other bytes.
  const manifestBytes = readFileSync(join(folder, 'helper-manifest.json'))
  const manifestSha256 = sha256(manifestBytes)
  const pid = started[0]?.pid
  const complete = { percent: 100, resumed: true, totalBytes: 9, transferredBytes: 9 }
  expect(progress).toEqual([
    { phase: 'verifying', ...complete },
    { phase: 'helper_preparing', ...complete },
  ])
  expect(prepared).toEqual({
    ok: true,
    ack: transaction.ack,
    expected: transaction.expected,
    helper: {
      buildSha256: helper.sha256,
      manifestSha256,
      outcomePath: join(folder, 'helper-outcome.json'),
      pid,
      readyPath: join(folder, 'helper-ready.json'),
    },
    helperPath: join(folder, 'tessary-updater-helper.exe'),
    helperReady: true,
    installerPath: join(folder, INSTALLER),
    latestVersion: '1.2.3',
    sha256Verified: true,
    size: 9,
  })

  const manifest = JSON.parse(String(manifestBytes))
  expect(manifest).toEqual({
    schemaVersion: 1,
    accepted: { path: join(folder, 'helper-accepted.json') },
    ack: transaction.ack,
    appId: 'tessary_corvelune',
    attemptId: ATTEMPT,
    backup: { minimumFreeBytes: 67_108_864, path: join(folder, 'backup-program') },
    expected: transaction.expected,
    fromVersion: '1.2.2',
    handoff: {
      path: join(folder, 'helper-handoff.json'),
      timeoutMs: 120_000,
      token: expect.stringMatching(/^[\w-]{43}$/),
    },
    installRoot: join(root, 'program'),
    installer: { path: join(folder, INSTALLER), sha256: DIGEST, sizeBytes: 9, timeoutMs: 900_000 },
    outcome: { path: join(folder, 'helper-outcome.json') },
    parent: { exePath: join(root, 'program', 'Tessary Hub.exe'), exitTimeoutMs: 120_000, pid: process.pid },
    ready: { path: join(folder, 'helper-ready.json') },
    recovery: {
      readyPath: join(folder, 'helper-recovery-ready.json'),
      runOnceEnabled: true,
      runOnceName: 'TessaryCorveluneUpdateRecovery-attempt-1',
      statePath: join(folder, 'helper-recovery-state.json'),
    },
    targetExeName: 'Tessary Hub.exe',
    toVersion: '1.2.3',
    transactionPath: join(folder, 'transaction.json'),
  })

  const context = { attemptId: ATTEMPT, prepared }
  const other = { ...prepared, helper: { ...prepared.helper, manifestSha256: DIGEST } }
  // The shipped helper is the wrong path here: what was started is the copy in the attempt's
  // folder.
  expect(await handoff.launchPreparedAppUpdateInstall(helper.helperPath, context)).toBe(false)
  expect(await handoff.launchPreparedAppUpdateInstall(prepared.helperPath, { ...context, prepared: other })).toBe(false)
  // Both refusals come before anything is written, so the helper is still waiting and the proper
  // launch below can succeed.
  expect(existsSync(join(folder, 'helper-handoff.json'))).toBe(false)

  expect(await handoff.launchPreparedAppUpdateInstall(prepared.helperPath, context)).toBe(true)
  expect(readJson(folder, 'helper-handoff.json')).toEqual({
    schemaVersion: 1,
    attemptId: ATTEMPT,
    committedAt: expect.stringMatching(/Z$/),
    helperPid: pid,
    manifestSha256,
    status: 'committed',
    token: manifest.handoff.token,
  })
})

it('leaves nothing of the helper that a loss of power could take', async () => {
  const { prepare } = await attemptWith()
  expect(await leftUnflushed(prepare)).toEqual([])
})

// The last answer has 16,385 bytes, one more than MAX_ANSWER_BYTES allows, so it counts as
// unreadable and not as invalid.
it.each<[reason: string, behaviour: StandInBehaviour]>([
  ['未完成接管', { endsAt: 'start' }],
  ['回执无效', { ready: { helperPid: 1 } }],
  ['回执无效', { ready: { manifestSha256: DIGEST } }],
  ['回执无效', { ready: { status: 'accepted' } }],
  ['回执无法读取', { ready: '' }],
  ['回执无法读取', { ready: ' '.repeat(16_385) }],
])('keeps the current version and stops the helper: %s', async (reason, behaviour) => {
  const { prepare, started } = await attemptWith({ behaviour })
  await expect(prepare()).rejects.toMatchObject({
    code: 'UPDATE_HELPER_NOT_READY',
    message: `更新接管程序${reason}，当前版本不会退出。`,
    retryable: true,
  })
  // A killed helper has no exit code, so its signal name is what counts. One that ended by itself
  // has to show a code other than 0.
  expect(started[0]?.exitCode ?? started[0]?.signalCode).toBeTruthy()
})

it('waits for an answer that another program still holds', async () => {
  const { lstat } = fs.promises
  const { folder, prepare } = await attemptWith()
  const readyPath = join(folder, 'helper-ready.json')
  // The number of looks at the finished answer that fail before one gets through.
  let refusals = 2
  const look = vi.spyOn(fs.promises, 'lstat').mockImplementation(async (path, ...options) => {
    // The real call goes first: while the file is missing its ENOENT passes through, and no
    // refusal is used up.
    const found = await lstat(path, ...options)
    if (path !== readyPath || refusals === 0) return found
    refusals -= 1
    // EBUSY is among the codes that isNotThereYet accepts, so the wait goes on to its next look.
    throw Object.assign(new Error('held'), { code: 'EBUSY' })
  })
  // Named imports of a built-in module keep the old function until they are synchronised, so
  // without this the spy would go unseen by them.
  syncBuiltinESMExports()
  try {
    await expect(prepare()).resolves.toMatchObject({ helperReady: true })
    // Zero proves that both refusals were met; otherwise the test could pass without having waited
    // for a held file.
    expect(refusals).toBe(0)
  } finally {
    look.mockRestore()
    // After the restore, so that named imports get the real lstat back for the tests that follow.
    syncBuiltinESMExports()
  }
})

it('stops a helper that never gets ready, and reports one that cannot be started', async () => {
  const root = temporaryFolder()
  // With null the helper runs but gives no ready answer, so only the time limit can end the wait.
  const { helperPath } = writeStandInHelper(root, { ready: null })
  const manifest = {
    attemptId: ATTEMPT,
    ready: { path: join(root, 'ready') },
    handoff: { path: join(root, 'handoff') },
  }
  writeFileSync(join(root, 'manifest'), JSON.stringify(manifest))
  // The digest does not belong to this manifest, which is of no matter here: no answer arrives
  // that would be compared with it.
  const args = ['--manifest', join(root, 'manifest'), '--manifest-sha256', DIGEST]
  const silent = startStandIn(helperPath, args, { stdio: 'ignore' })
  // 300 ms take the place of HELPER_READY_TIMEOUT_MS, to keep the test short.
  await expect(waitForHelperReadyOrStop(silent, manifest, DIGEST, 300)).rejects.toThrow('响应超时')
  // Already set at this point, because the failure is passed on only after the helper was killed
  // and its end awaited.
  expect(silent.signalCode).toBe('SIGKILL')

  // A working directory that does not exist makes the start fail through the child's error event
  // and not through a throw, which is the path tested here.
  const missing = startStandIn(helperPath, args, { cwd: join(root, 'missing') })
  await expect(waitForHelperReadyOrStop(missing, manifest, DIGEST)).rejects.toThrow('启动失败')
})

// These helpers get ready properly and go wrong only after the hand-off: with a recoveryPid that
// is not positive, a wrong token, an answer that does not agree, or an early end.
it.each<StandInBehaviour>([
  { accepted: { recoveryPid: 0 } },
  { accepted: { token: 'another' } },
  { accepted: '' },
  { endsAt: 'handoff' },
])('does not let the application exit for a helper that answers with %j', async (behaviour) => {
  const { folder, handoff, prepare } = await attemptWith({ behaviour })
  const prepared = await prepare()
  const context = { attemptId: ATTEMPT, prepared }
  expect(await handoff.launchPreparedAppUpdateInstall(prepared.helperPath, context)).toBe(false)
  // The hand-off is written before the wait for acceptance, so it stays on the disk although
  // launching returned false.
  expect(existsSync(join(folder, 'helper-handoff.json'))).toBe(true)
})

it('cancels a prepared helper, which then takes no hand-off', async () => {
  const { folder, handoff, prepare, started } = await attemptWith()
  const prepared = await prepare()
  const context = { attemptId: ATTEMPT, prepared }
  // No helper is kept under the other attempt, so nothing is stopped and the next line can still
  // cancel the right one.
  expect(await handoff.cancelPreparedAppUpdateInstall(prepared, { attemptId: 'another' })).toBe(false)
  expect(await handoff.cancelPreparedAppUpdateInstall(prepared, context)).toBe(true)
  expect(started[0]?.signalCode).toBe('SIGKILL')
  expect(await handoff.launchPreparedAppUpdateInstall(prepared.helperPath, context)).toBe(false)
  expect(existsSync(join(folder, 'helper-handoff.json'))).toBe(false)
  // The first cancellation removed the helper from the hand-off's map, so a second one finds
  // nothing to stop.
  expect(await handoff.cancelPreparedAppUpdateInstall(prepared, context)).toBe(false)
})

it('finds that a helper which has ended by itself no longer runs', async () => {
  const { handoff, prepare, started } = await attemptWith()
  const prepared = await prepare()
  started[0]?.kill()
  // The end is reported some time after the kill. Waiting for it makes sure that cancelling meets
  // a helper that has ended, not one that is still ending.
  await vi.waitFor(() => expect(started[0]?.signalCode).toBe('SIGTERM'))
  expect(await handoff.cancelPreparedAppUpdateInstall(prepared, { attemptId: ATTEMPT })).toBe(true)
})

const installation = { isPackaged: true, resourcesFolder: '/missing', root: '/missing', updatePlatform: 'win32' }
/**
 * Well formed but outside the attempt's folder, so its place is the one reason to refuse it.
 */
const elsewhere = { path: '/ready-ack.json', timeoutMs: 120_000, token: 't'.repeat(43) }

// The cases follow the order in which preparing makes its checks: platform, transaction, boundary,
// installer, helper. A scene must pass the earlier checks to reach its own.
it.each<[code: string, message: string, scene: Scene]>([
  ['UPDATE_PLATFORM_UNSUPPORTED', '只支持', { needs: { installation: { ...installation, updatePlatform: 'linux' } } }],
  ['UPDATE_TRANSACTION_INVALID', '尚未建立', { context: { attemptId: ' ' } }],
  ['UPDATE_TRANSACTION_INVALID', '身份不完整', { transaction: { appId: 'another' } }],
  ['UPDATE_TRANSACTION_INVALID', '身份不完整', { transaction: { installRoot: 'program' } }],
  ['UPDATE_TRANSACTION_INVALID', '身份不完整', { transaction: { targetExeName: '../Tessary Hub.exe' } }],
  ['UPDATE_TRANSACTION_INVALID', '身份不完整', { transaction: { expected: { buildCommit: 'c', channel: 'unified' } } }],
  ['UPDATE_TRANSACTION_INVALID', '更新回执路径不安全。', { transaction: { ack: elsewhere } }],
  ['UPDATE_USER_DATA_BOUNDARY', '已停止更新；', { transaction: { installRoot: '/home/TessaryCorvelune' } }],
  [
    'UPDATE_DOWNLOAD_SHA_MISMATCH',
    '没有完成',
    {
      needs: {
        // Claims to be verified but names another digest, which shows that the hand-off compares
        // the digest itself and does not rely on the flag.
        download: () =>
          Promise.resolve({ resumed: false, reused: false, sha256: 'b'.repeat(64), sha256Verified: true, size: 9 }),
      },
    },
  ],
  ['UPDATE_HELPER_INVALID', '更新接管程序构建身份不存在或不安全。', { needs: { installation } }],
  ['UPDATE_HELPER_INVALID', '测试资产不完整', { context: { helperSourcePath: '/helper' } }],
  ['UPDATE_HELPER_INVALID', '构建身份不匹配', { identity: { signingStatus: 'signed' } }],
  ['UPDATE_HELPER_INVALID', '构建身份不匹配', { identity: { sizeBytes: 1 } }],
  ['UPDATE_HELPER_INVALID', '更新接管程序校验失败。', { identity: { sha256: DIGEST } }],
])('refuses with %s (%s) and copies no helper', async (code, message, scene) => {
  // With /home as the documents folder, the install root /home/TessaryCorvelune of the boundary
  // case lies inside it.
  const { folder, prepare, started } = await attemptWith({
    ...scene,
    context: { documentsPath: '/home', ...scene.context },
  })
  const failure = await prepare().catch((error: unknown) => error)
  expect(failure).toMatchObject({ code, message: expect.stringContaining(message), retryable: false })
  // The one file left is the transaction that attemptWith wrote: no manifest, no helper and no
  // process.
  expect([readdirSync(folder), started]).toEqual([['transaction.json'], []])
})

it('never replaces a helper that is in the folder already', async () => {
  const { folder, prepare, started } = await attemptWith()
  writeFileSync(join(folder, 'tessary-updater-helper.exe'), 'another')
  // The file system's own error comes through unchanged, not wrapped as an installer failure.
  await expect(prepare()).rejects.toMatchObject({ code: 'EEXIST' })
  expect([readFileSync(join(folder, 'tessary-updater-helper.exe'), 'utf8'), started]).toEqual(['another', []])
})

it.each(['download', 'writeUpdateWindowFiles'] as const)('starts no helper once cancelled during %s', async (step) => {
  const cancelling = new AbortController()
  const answer = { resumed: false, reused: false, sha256: DIGEST, sha256Verified: true as const, size: 9 }
  // The step aborts the signal and then succeeds, so the refusal has to come from the check that
  // follows it: the one after the download, or the one just before the helper starts.
  const { prepare, started } = await attemptWith({
    needs: { [step]: () => (cancelling.abort(), Promise.resolve(answer)) },
    context: { signal: cancelling.signal },
  })
  await expect(prepare()).rejects.toMatchObject({ code: 'UPDATE_DOWNLOAD_CANCELLED', retryable: true })
  expect(started).toEqual([])
})
