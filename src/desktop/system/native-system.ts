/*
 * Opens paths and addresses, shows files in their folder and recycles them with the means of each
 * platform. Most paths are looked up first, so that a missing one rejects with the file system's
 * own error before a program starts. Openers then go through `expectSuccess`, which turns an early
 * failure into `HOST_UNAVAILABLE`.
 */
import { lstat, stat, statfs } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { codedError } from '#shared/kit/errors.ts'
import { within } from '#shared/kit/waiting.ts'
import { HOST_UNAVAILABLE, type HostSystem, type VolumeSpace } from '../host.ts'
import type { SessionBus } from '../linux/bus.ts'
import { runPowerShell, runProgram, type ProgramOutcome } from './programs.ts'

/** An opener may live as long as what it opened: one that has not failed by then has worked. */
const OPENER_LIMIT_MS = 3000
/**
 * Without pipes, a program that lives on does not hold the outcome back through its open output.
 */
const ON_ITS_OWN = { detached: true, stdio: 'ignore' } as const
const FILE_MANAGER = 'org.freedesktop.FileManager1'

export async function volumeSpace(path: string): Promise<VolumeSpace> {
  // Both counts are in blocks: 1000 free blocks of 4096 bytes are 4,096,000 bytes. `bavail` leaves
  // out blocks reserved for privileged users.
  const { bavail, blocks, bsize } = await statfs(path)
  return { freeBytes: bavail * bsize, totalBytes: blocks * bsize }
}

export function webAddress(url: string): string {
  const address = URL.canParse(url) ? new URL(url) : null
  // Text that is no URL leaves null, whose protocol is undefined and so refused like `file:`.
  if (address?.protocol !== 'http:' && address?.protocol !== 'https:') throw codedError('DESKTOP_ADDRESS_REFUSED')
  return address.href
}

async function expectSuccess(running: Promise<ProgramOutcome>): Promise<void> {
  const outcome = await within(OPENER_LIMIT_MS, running)
  // No outcome means that the opener is still running, which counts as success. A status of null,
  // from a program ended by a signal, counts as failure.
  if (outcome && outcome.status !== 0) throw codedError(HOST_UNAVAILABLE, 'no program opens this')
}

function openWithSystem(target: string): Promise<void> {
  if (process.platform === 'win32') {
    return expectSuccess(runPowerShell('[void][Diagnostics.Process]::Start($request.target)', { target }))
  }
  const opener = process.platform === 'darwin' ? 'open' : 'xdg-open'
  return expectSuccess(runProgram(opener, [target], ON_ITS_OWN))
}

async function recycle(path: string): Promise<void> {
  // `lstat` does not follow links, so a broken link can be recycled too.
  await lstat(path)
  const { default: trash } = await import('trash')
  // Without `glob: false`, a name with `*` or brackets would be read as a pattern.
  await trash([resolve(path)], { glob: false })
  // The library passes over what it cannot move.
  if (await lstat(path).catch(() => null)) throw codedError(HOST_UNAVAILABLE, 'recycle bin')
}

export function createNativeSystem(bus: () => Promise<SessionBus>): HostSystem {
  async function showInFolder(path: string): Promise<void> {
    await lstat(path)
    if (process.platform === 'darwin') return expectSuccess(runProgram('open', ['-R', path]))
    // Explorer ends with a failure status even when it has worked, or stays for as long as its window.
    if (process.platform === 'win32') {
      // Only the path may stand in quotes; Node's own quoting would wrap the whole argument and
      // escape the inner ones.
      const options = { ...ON_ITS_OWN, windowsVerbatimArguments: true }
      await within(OPENER_LIMIT_MS, runProgram('explorer.exe', [`/select,"${path}"`], options))
      return
    }
    const fileManager = { destination: FILE_MANAGER, path: '/org/freedesktop/FileManager1', interface: FILE_MANAGER }
    // Covers a missing bus as well as a file manager that does not answer the call: for
    // `/a/b.txt`, the folder `/a` is opened instead.
    await bus()
      .then((session) => session.call({ ...fileManager, member: 'ShowItems' }, 'ass', [[pathToFileURL(path).href], '']))
      .catch(() => openWithSystem(dirname(path)))
  }

  return Object.freeze<HostSystem>({
    recycle,
    async openPath(path) {
      await stat(path)
      await openWithSystem(resolve(path))
    },
    showInFolder: (path) => showInFolder(resolve(path)),
    openAddress: async (url) => openWithSystem(webAddress(url)),
    volumeSpace,
  })
}
