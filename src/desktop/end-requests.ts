import { Socket } from 'node:net'
import type { HostApplication } from './host.ts'

/** With this switch the descriptor is a pipe from the launcher: a word on it is a Ctrl+C, its end a termination. */
export const LAUNCHER_PIPE = { switch: '--launcher-pipe', descriptor: 3 }

/** A little longer than a page is given for its save. */
export const QUIT_LIMIT_MS = 15_000

/**
 * A signal, or the end of the launcher, quits as the user would, so that the pages save first. Whoever pressed Ctrl+C
 * can answer a question about a failed save, and may stay. After a termination nobody may be there, so the process
 * ends anyway after a while.
 */
export function quitWhenAsked(
  application: Pick<HostApplication, 'quit' | 'exit'>,
  launchArguments: readonly string[],
  signals: Pick<NodeJS.EventEmitter, 'on'> = process,
): void {
  let limit: NodeJS.Timeout | undefined
  const interrupt = () => application.quit()

  function terminate(): void {
    if (limit) return
    limit = setTimeout(() => application.exit(1), QUIT_LIMIT_MS)
    application.quit()
  }

  signals.on('SIGINT', interrupt).on('SIGTERM', terminate).on('SIGHUP', terminate)
  if (!launchArguments.includes(LAUNCHER_PIPE.switch)) return
  const launcher = new Socket({ fd: LAUNCHER_PIPE.descriptor, readable: true, writable: false })
  launcher.on('data', interrupt).on('end', terminate).on('error', terminate)
}
