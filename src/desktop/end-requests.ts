import { Socket } from 'node:net'
import type { HostApplication } from './host.ts'

/** With this switch the descriptor is a pipe from the launcher: a word on it, or its end, asks for the end. */
export const LAUNCHER_PIPE = { switch: '--launcher-pipe', descriptor: 3 }

/** A little longer than a page is given for its save. */
const QUIT_LIMIT_MS = 15_000

/**
 * A signal, or the end of the launcher, quits as the user would, so that the pages save first. Nobody may be there to
 * answer a question about a failed save, so after a while the process ends anyway.
 */
export function quitWhenAsked(
  application: Pick<HostApplication, 'quit' | 'exit'>,
  launchArguments: readonly string[],
): void {
  let limit: NodeJS.Timeout | undefined

  function quit(): void {
    if (limit) return
    limit = setTimeout(() => application.exit(1), QUIT_LIMIT_MS)
    application.quit()
  }

  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit)
  if (!launchArguments.includes(LAUNCHER_PIPE.switch)) return
  const launcher = new Socket({ fd: LAUNCHER_PIPE.descriptor, readable: true, writable: false })
  for (const event of ['data', 'end', 'error']) launcher.on(event, quit)
}
