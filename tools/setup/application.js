import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { holdCompanionsUntilEndOf } from './companion.js'
import { OUT } from './project.js'

/**
 * Runs the built application; `ended` gives its exit code. It is never killed from here: it has a process group of its
 * own, and saves and quits when its launcher pipe ends, as it does with the death of this process. Where someone sees
 * its window (`isAttended`), Ctrl+C only asks it to quit, so that a failed save can still be dealt with. A restarted
 * application inherits the pipes, so their closing means that the last of them has ended.
 */
export function startApplication(args, env, { isAttended = false } = {}) {
  const program = ['--enable-source-maps', path.join(OUT, 'main', 'start.js'), '--launcher-pipe', ...args]
  const application = spawn(process.execPath, program, {
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
    detached: true,
  })
  const [, output, errors, launcherPipe] = application.stdio
  holdCompanionsUntilEndOf(output).pipe(process.stdout, { end: false })
  errors.pipe(process.stderr, { end: false })
  launcherPipe.on('error', () => {})
  const quit = () => launcherPipe.end('\n')
  const interrupt = isAttended ? () => launcherPipe.write('\n') : quit
  process.on('SIGINT', interrupt).on('SIGTERM', quit).on('SIGHUP', quit)

  async function untilEnded() {
    const [[code]] = await Promise.all([once(application, 'exit'), once(errors, 'close')])
    process.off('SIGINT', interrupt).off('SIGTERM', quit).off('SIGHUP', quit)
    return code ?? 1
  }
  return { ended: untilEnded(), quit }
}
