import { spawn } from 'node:child_process'
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { cpSync, existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { build } from 'vite'
import { orNull } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { updateTransaction } from '#main/updates/files/testing.ts'
import { createHelperManifest } from '#main/updates/handoff/helper-manifest.ts'
import { HELPER_FILE_NAME, UPDATE_FILES, type UpdateHelperManifest } from '#main/updates/protocol.ts'
import { UPDATER_SCRIPT, updaterBuild } from '../../../tools/build/updater.ts'
import { processesUsing } from '../processes.ts'
import { until } from '../until.ts'
import {
  installer,
  type Installer,
  newProgram,
  type NewVersion,
  oldProgram,
  readTree,
  type Tree,
  USER_FILES,
  writeTree,
} from './stand-ins.ts'

export interface RehearsalOptions {
  readonly newVersion?: NewVersion
  readonly installer?: Installer
  /** The step at which the helper, or what it runs, stands still. */
  readonly stopAt?: string
  /** In milliseconds. By default long enough for a busy machine. */
  readonly limits?: Partial<Record<'handoff' | 'exit' | 'installer' | 'ack', number>>
  readonly minimumFreeBytes?: number
  /** The disk that the program is on has no room for the new version, while the backup goes to another. */
  readonly isProgramDiskFull?: boolean
}

const LONG_MS = 60_000

const sha256Of = (content: string): string => createHash('sha256').update(content).digest('hex')

/** Builds the updater as it is shipped. `dispose` ends and removes all that was rehearsed with it. */
export async function prepareRehearsals() {
  const workFolder = realpathSync(mkdtempSync(path.join(tmpdir(), 'tessary-updater-')))
  const common = { configFile: false, publicDir: false, logLevel: 'silent', ssr: { noExternal: true } } as const
  await build({ ...common, build: { ...updaterBuild(workFolder), ssr: true } })
  return {
    rehearse: (options: RehearsalOptions = {}) => rehearseUpdate(workFolder, options),
    dispose() {
      // Each program that the updater starts leads a group of its own.
      for (const { pid } of processesUsing(workFolder)) {
        for (const target of [-pid, pid]) orNull(() => process.kill(target, 'SIGKILL'))
      }
      rmSync(workFolder, { recursive: true })
    },
  }
}

/** The real updater in a process of its own. The test acts as the application that hands over to it. */
function rehearseUpdate(workFolder: string, options: RehearsalOptions) {
  const { newVersion = 'answers', stopAt = '', limits = {}, minimumFreeBytes = 0 } = options
  const attemptId = randomUUID()
  const home = path.join(workFolder, attemptId)
  const installRoot = path.join(home, 'Tessary Hub')
  const folder = path.join(home, 'data', 'updates', 'transactions', attemptId)
  const pathOf = (file: keyof typeof UPDATE_FILES) => path.join(folder, UPDATE_FILES[file])
  const places = {
    stopFile: path.join(home, 'stop'),
    journal: path.join(home, 'started'),
    answer: path.join(home, 'answer.json'),
    acknowledgement: pathOf('acknowledgement'),
  }
  const programs = { old: oldProgram(places), new: newProgram(places, newVersion) }
  const setup = installer(places, path.join(home, 'next'), options.installer ?? 'works')
  writeTree(installRoot, { ...programs.old, ...USER_FILES })
  writeTree(path.join(home, 'next'), programs.new)
  writeTree(home, { stop: stopAt, started: '' })
  writeTree(folder, { 'setup.exe': setup, 'tessary-corvelune-update.html': '<!doctype html>' })
  cpSync(path.join(workFolder, UPDATER_SCRIPT), path.join(folder, HELPER_FILE_NAME))

  const application = spawn('sleep', ['300'], { argv0: path.join(home, 'application'), stdio: 'ignore' })
  const transaction = updateTransaction({
    attemptId,
    installRoot,
    ack: { path: pathOf('acknowledgement'), timeoutMs: limits.ack ?? LONG_MS, token: 't'.repeat(43) },
  })
  const installerFile = { path: path.join(folder, 'setup.exe'), sha256: sha256Of(setup), sizeBytes: setup.length }
  const shipped = createHelperManifest(transaction, folder, installerFile)
  const manifest: UpdateHelperManifest = {
    ...shipped,
    backup: { ...shipped.backup, minimumFreeBytes },
    handoff: { ...shipped.handoff, timeoutMs: limits.handoff ?? LONG_MS },
    installer: { ...shipped.installer, timeoutMs: limits.installer ?? LONG_MS },
    parent: { ...shipped.parent, pid: application.pid!, exitTimeoutMs: limits.exit ?? LONG_MS },
  }
  const manifestSha256 = sha256Of(JSON.stringify(manifest))
  writeFileSync(pathOf('manifest'), JSON.stringify(manifest))
  const { ack, appId, expected, toVersion, handoff } = manifest
  const proof = { schemaVersion: 1, attemptId, token: ack.token, appId, version: toVersion }
  writeFileSync(places.answer, JSON.stringify({ ...proof, buildCommit: expected.buildCommit, rendererReady: true }))

  const start = (...args: string[]) =>
    spawn(process.execPath, [path.join(folder, HELPER_FILE_NAME), ...args], {
      stdio: 'ignore',
      env: {
        ...process.env,
        STOP_FILE: places.stopFile,
        ...(options.isProgramDiskFull && { FULL_FOLDER: installRoot }),
        NODE_OPTIONS: `--require ${path.join(import.meta.dirname, 'stop-at-step.cjs')}`,
      },
    })
  const helper = start('--manifest', pathOf('manifest'), '--manifest-sha256', manifestSha256)
  const notice = { schemaVersion: 1, attemptId, manifestSha256, helperPid: helper.pid }
  const read = (file: keyof typeof UPDATE_FILES) =>
    asRecord(orNull(() => JSON.parse(readFileSync(pathOf(file), 'utf8')) as unknown))
  const isAccepted = () => read('accepted')['recoveryPid'] !== undefined
  const reachedFile = `${places.stopFile}.reached`

  async function end(child: typeof helper): Promise<void> {
    child.kill('SIGKILL')
    if (child.exitCode === null && child.signalCode === null) await once(child, 'exit')
  }

  const steps = {
    endApplication: () => end(application),
    untilReady: () => until('the helper', () => read('ready')['helperPid'] === helper.pid),
    handOver() {
      writeFileSync(pathOf('handoff'), JSON.stringify({ ...notice, status: 'committed', token: handoff.token }))
    },
    /** As the application does it: it ends once the helper has accepted. */
    async update() {
      await steps.untilReady()
      steps.handOver()
      await until('the acceptance', isAccepted)
      await steps.endApplication()
    },
    untilStopped: () => until(`the step "${stopAt}"`, () => existsSync(reachedFile)),
    letGo: () => rmSync(reachedFile),
    killHelper: () => end(helper),
    killWatch: () => process.kill(Number(read('accepted')['recoveryPid']), 'SIGKILL'),
    /** As a user does who finds it in its folder. */
    startByHand: () => once(start(), 'exit'),
    /** As the system runs it at the next sign-in. */
    recover: () => once(start('--recover'), 'exit'),
    async outcome() {
      const { status, reasonCode } = await until('the outcome', () => 'status' in read('outcome') && read('outcome'))
      return `${String(status)} ${String(reasonCode)}`
    },
    /** A line for each start of a version, with its arguments. */
    started: () => readFileSync(places.journal, 'utf8').split('\n').slice(0, -1),
    /** Which version is there. It counts only when it is whole, with nothing left of another, and the user's files too. */
    installed() {
      const found = readTree(installRoot)
      const isThere = (program: Tree) => isDeepStrictEqual(found, { ...program, ...USER_FILES })
      return isThere(programs.old) ? 'old' : isThere(programs.new) ? 'new' : found
    },
  }
  return { ...steps, folder, manifest }
}
