import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { orNull } from '../../src/shared/kit/records.ts'
import { runQuietly } from '../package/paths.ts'
import { randomLibrary } from './random-library.ts'

/** A path of this system as Wine's programs know it. */
export const windowsPath = (file: string): string => `Z:${path.resolve(file).replaceAll('/', '\\')}`

/** A Windows of its own in that folder. */
export async function startWine(folder: string) {
  const { DISPLAY: _screen, ...own } = process.env
  const env = {
    ...own,
    WINEPREFIX: folder,
    WINEARCH: 'win64',
    WINEDEBUG: '-all',
    // Neither is needed, and Wine would offer to download both.
    WINEDLLOVERRIDES: 'mscoree=;mshtml=',
    LC_ALL: 'C.UTF-8',
    NODE_OPTIONS: `--require="${windowsPath('tools/windows/repair-devices.cjs').replaceAll('\\', '/')}"`,
  }
  await runQuietly('wineboot', ['--init'], { env })
  await runQuietly('winecfg', ['-v', 'win10'], { env })
  writeFileSync(path.join(folder, 'drive_c', 'windows', 'system32', 'bcryptprimitives.dll'), randomLibrary())

  return {
    /** A program for Windows cannot write to a pipe of this system, so its output goes to a file. */
    async run(program: string, args: readonly string[], log: string, options: { cwd: string; env: NodeJS.ProcessEnv }) {
      const output = openSync(log, 'w')
      const stdio = ['ignore', output, output] as const
      const child = spawn('wine', [program, ...args], {
        ...options,
        env: { ...env, ...options.env },
        stdio: [...stdio],
      })
      const [status] = (await once(child, 'exit')) as [number | null]
      closeSync(output)
      return status ?? 1
    },
    /** Ends whatever still runs in it. Debian's Wine then leaves a folder of sockets, whose name it keeps here. */
    async stop() {
      await runQuietly('wineserver', ['-k'], { env }).catch(() => {})
      const sockets = orNull(() => readFileSync(path.join(folder, 'wineserver'), 'utf8').trim())
      if (sockets?.match(/^wine-\w+$/)) rmSync(path.join('/tmp', sockets), { recursive: true, force: true })
    },
  }
}
