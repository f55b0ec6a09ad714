import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { defer } from '#shared/kit/waiting.ts'

// The events of one answer, a line each. They are read from memory while it lives, and from their file ever after.

export const appendLine = (path: string, line: string): void => appendFileSync(path, `${line}\n`)

/** A line that a crash cut off was never sent. */
export const storedLines = (path: string): readonly string[] =>
  existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []

export interface LiveLines {
  readonly lines: readonly string[]
  readonly add: (line: string) => void
  /** Wakes the readers, who look for more. */
  readonly wake: () => void
  readonly changed: () => Promise<void>
}

export function createLiveLines(): LiveLines {
  const lines: string[] = []
  let change = defer()
  function wake(): void {
    change.resolve()
    change = defer()
  }
  return Object.freeze<LiveLines>({
    lines,
    wake,
    changed: () => change.promise,
    add(line) {
      lines.push(line)
      wake()
    },
  })
}

export interface FollowedLines {
  /** Undefined once nothing more is added. */
  readonly live: () => LiveLines | undefined
  readonly stored: () => readonly string[]
  readonly stopped: AbortSignal
}

/** The lines after the first `after` ones, until the last that will ever come. */
export async function* followLines({ live, stored, stopped }: FollowedLines, after: number): AsyncGenerator<string> {
  const stop = defer()
  stopped.addEventListener('abort', () => stop.resolve(), { once: true })
  for (let next = after; ;) {
    const growing = live()
    const changed = growing?.changed()
    const lines = growing?.lines ?? stored()
    while (next < lines.length) yield lines[next++]!
    if (!changed || stopped.aborted) return
    await Promise.race([changed, stop.promise])
  }
}
