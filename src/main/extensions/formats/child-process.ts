import type { ChildProcess } from 'node:child_process'
import { fail } from './file-kinds.ts'

export interface ConversionOptions {
  readonly signal: AbortSignal
}

const TIME_LIMIT_MS = 45_000

/** All that a program for files sees of its surroundings. */
export function reducedEnvironment(): Readonly<Record<string, string>> {
  const entries = ['SystemRoot', 'WINDIR', 'TEMP', 'TMP'].map((name) => [name, process.env[name]])
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

export function proveWanted({ signal }: ConversionOptions): void {
  if (signal.aborted) fail('EDITOR_FORMAT_CANCELED', '格式处理已取消。')
}

export function failResult(sentence = '格式处理结果无效。'): never {
  return fail('EDITOR_FORMAT_RESULT', sentence)
}

const failStart = (): never => fail('EDITOR_FORMAT_RUNTIME', '图像格式组件无法启动。')

/** Starts a child and gives it its request, piece by piece. */
export function startConversion(
  spawn: () => ChildProcess,
  options: ConversionOptions,
  request: readonly Uint8Array[],
): ChildProcess {
  proveWanted(options)
  let child: ChildProcess
  try {
    child = spawn()
  } catch {
    return failStart()
  }
  // It may end before it has read everything.
  child.stdin?.on('error', () => {})
  for (const piece of request) child.stdin?.write(piece)
  child.stdin?.end()
  return child
}

/** Waits until the child is gone, and ends it when it is no longer wanted or takes too long. Gives its exit code. */
export async function untilEnded(
  child: ChildProcess,
  options: ConversionOptions,
  timeoutMs = TIME_LIMIT_MS,
): Promise<number | null> {
  const { signal } = options
  let isLate = false
  const end = () => child.kill('SIGKILL')
  const timer = setTimeout(() => {
    isLate = true
    end()
  }, timeoutMs)
  signal.addEventListener('abort', end)
  const exitCode = await new Promise<number | null>((resolve) => {
    child.once('close', resolve)
    child.on('error', () => child.pid === undefined && resolve(null))
  })
  clearTimeout(timer)
  signal.removeEventListener('abort', end)
  proveWanted(options)
  if (isLate) return fail('EDITOR_FORMAT_TIMEOUT', '格式处理超时，原文件已保留。')
  return child.pid === undefined ? failStart() : exitCode
}
