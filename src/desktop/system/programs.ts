import { spawn, type SpawnOptions } from 'node:child_process'
import { codedError, errorCode } from '../../shared/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'

export interface ProgramOutcome {
  readonly status: number | null
  readonly output: string
}

/** Runs a program without a shell. One that is not installed rejects with `HOST_UNAVAILABLE`. */
export function runProgram(
  program: string,
  args: readonly string[],
  options: SpawnOptions = {},
): Promise<ProgramOutcome> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], ...options })
    let output = ''
    child.stdout?.setEncoding('utf8').on('data', (text: string) => (output += text))
    child.on('error', (error) => reject(errorCode(error) === 'ENOENT' ? codedError(HOST_UNAVAILABLE, program) : error))
    child.on('close', (status) => resolve({ status, output }))
  })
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
