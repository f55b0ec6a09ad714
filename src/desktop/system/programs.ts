import { spawn, type SpawnOptions } from 'node:child_process'
import { once } from 'node:events'
import { codedError } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'

export interface ProgramOutcome {
  readonly status: number | null
  readonly output: string
}

/** Runs a program without a shell. One that is not installed, or may not run, rejects with `HOST_UNAVAILABLE`. */
export async function runProgram(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): Promise<ProgramOutcome> {
  try {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], ...options })
    let output = ''
    child.stdout?.setEncoding('utf8').on('data', (text: string) => (output += text))
    const [status] = (await once(child, 'close')) as [number | null]
    return { status, output }
  } catch (error) {
    throw options.signal?.aborted ? error : codedError(HOST_UNAVAILABLE, program)
  }
}

/** The input travels as JSON in the environment and is `$request` in the script: nothing of it is ever script text. */
export function runPowerShell(script: string, input: unknown, signal?: AbortSignal): Promise<ProgramOutcome> {
  const prelude = `$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$request = $env:TESSARY_REQUEST | ConvertFrom-Json`
  const encoded = Buffer.from(`${prelude}\n${script}`, 'utf16le').toString('base64')
  return runProgram('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', encoded], {
    env: { ...process.env, TESSARY_REQUEST: JSON.stringify(input) },
    windowsHide: true,
    signal,
  })
}
