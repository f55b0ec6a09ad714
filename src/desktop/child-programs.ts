import { type ChildProcess, spawn } from 'node:child_process'
import { isSea } from 'node:sea'

/** The programs that run beside the main process, each in a process of its own. */
export const CHILD_PROGRAMS = ['cutout', 'codec', 'psd', 'pdf'] as const
export type ChildProgram = (typeof CHILD_PROGRAMS)[number]

export interface ChildProgramOptions {
  /** All that the program sees of its surroundings. */
  readonly env: Readonly<Record<string, string>>
  readonly cwd?: string
  /** Three piped streams, or none and a channel for messages, which also takes buffers. */
  readonly stdio: 'pipe' | 'messages'
  /** The program's first script. By default the one that this process was started with. */
  readonly entry?: string
}

const SWITCH = '--child-program='

/** The name after the switch, whatever it is; null for a start of the application itself. */
export function childProgramOf(argv: readonly string[]): string | null {
  return argv.find((argument) => argument.startsWith(SWITCH))?.slice(SWITCH.length) ?? null
}

/** The application's own program, told to be that child. Packaged, it is one file without a script beside it. */
export function startChildProgram(name: ChildProgram, options: ChildProgramOptions): ChildProcess {
  const { env, cwd, stdio, entry = process.argv[1] ?? '' } = options
  return spawn(process.execPath, [...(isSea() ? [] : [entry]), `${SWITCH}${name}`], {
    env,
    cwd,
    stdio: stdio === 'pipe' ? 'pipe' : ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    windowsHide: true,
  })
}
