import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { holdCompanionsUntilEndOf } from './companion.js'
import { OUT } from './project.js'

/**
 * Runs the built application and gives its exit code. It is never killed from here: it has a process group of its
 * own, and saves and quits when its launcher pipe ends, whether by Ctrl+C or by the death of this process. A restarted
 * application inherits the pipes, so their closing means that the last of them has ended.
 */
export async function runApplication(args, env) {
  const program = ['--enable-source-maps', path.join(OUT, 'main', 'start.js'), '--launcher-pipe', ...args]
  const application = spawn(process.execPath, program, {
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
    detached: true,
  })
  const [, output, errors, launcherPipe] = application.stdio
  holdCompanionsUntilEndOf(output).pipe(process.stdout)
  errors.pipe(process.stderr)
  launcherPipe.on('error', () => {})
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => launcherPipe.end('\n'))
  const [[code]] = await Promise.all([once(application, 'exit'), once(errors, 'close')])
  return code ?? 1
}
