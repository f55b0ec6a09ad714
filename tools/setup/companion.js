import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'

/** This process's ends of the pipes on which its companions wait. */
const ties = new Set()

/** Gives the way to end the companion and wait for that. */
function tie(child) {
  const ended = once(child, 'exit')
  ties.add(child.stdin)
  child.stdin.once('close', () => ties.delete(child.stdin))
  return async () => {
    child.stdin.end('\n')
    await ended
  }
}

/**
 * Should this process be killed, its companions stay until a program's output has ended: the program can still save
 * on its screen. Gives the stream from which that output is read from now on.
 */
export function holdCompanionsUntilEndOf(output) {
  if (ties.size === 0) return output
  return spawn('sh', ['-c', 'cat; cat >/dev/null'], { stdio: [output, 'pipe', 'ignore', ...ties], detached: true })
    .stdout
}

// The shell waits on a pipe from this process and ends the program when the pipe closes, even after a kill.
const TIED_TO_PARENT =
  'printf %s "$COMPANION_INPUT" | env -u COMPANION_INPUT "$@" & exec >&-; read _; kill $! 2>/dev/null; wait'

/** Starts a system program that never outlives this process. */
export function startCompanion(command, args, { env = process.env, input = '' } = {}) {
  const child = spawn('sh', ['-c', TIED_TO_PARENT, 'sh', command, ...args], {
    env: { ...env, COMPANION_INPUT: input },
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true,
  })
  return { firstLine: () => firstLine(child.stdout, command), stop: tie(child) }
}

// Programs that end at the same moment may still write there, so a kill is followed by a pause.
const REMOVED_WITH_PARENT = 'read _ || sleep 2; rm -rf -- "$0"'

/** A temporary folder that never outlives this process for long, even after a kill. */
export function createCompanionFolder(prefix) {
  const folder = mkdtempSync(path.join(tmpdir(), prefix))
  const child = spawn('sh', ['-c', REMOVED_WITH_PARENT, folder], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  return { path: folder, remove: tie(child) }
}

/** @returns {Promise<string>} */
export function firstLine(stream, program) {
  return new Promise((resolve, reject) => {
    createInterface({ input: stream })
      .once('line', resolve)
      .once('close', () => reject(new Error(`${program} ended before it was ready.`)))
  })
}
