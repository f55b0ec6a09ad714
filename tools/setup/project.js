import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

export const PROJECT_ROOT = fileURLToPath(new URL('../..', import.meta.url))

/** Where builds go; set TESSARY_OUT to build and try the application beside someone else in one checkout. */
export const OUT = path.resolve(PROJECT_ROOT, process.env.TESSARY_OUT ?? 'out')

/** What `npm start` keeps between runs: the local service's accounts and, where needed, a keyring. */
export const DEVELOPMENT_DATA = path.resolve(
  process.env.TESSARY_DEVELOPMENT_DATA ?? path.join(homedir(), '.tessary-development'),
)

/** Runs a command in the project's folder with its output shown, and gives its exit code. */
export async function run(command, args, options = {}) {
  const [code] = await once(spawn(command, args, { cwd: PROJECT_ROOT, stdio: 'inherit', ...options }), 'exit')
  return code ?? 1
}

/** Runs a program of an installed package. */
export function runTool(name, args, env = process.env) {
  const windows = process.platform === 'win32'
  const program = path.join(PROJECT_ROOT, 'node_modules', '.bin', name)
  return run(windows ? `"${program}.cmd"` : program, args, { env, shell: windows })
}

export function stopWith(sentence) {
  console.error(sentence)
  process.exit(1)
}
