import fs, { mkdtempSync, realpathSync, rmSync, statSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { withOpenFile } from './atomic-publish.ts'

/** An empty folder under its real path (owned files refuse links), removed when the running test ends. */
export function temporaryFolder(): string {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-test-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

/** How a file that is replaced whole reaches the disk: no loss of power leaves a part of it under its name. */
export const REPLACED_DURABLY = ['write new', 'flush new', 'rename new', 'flush folder']

/** Loses no step that decides what a loss of power leaves, in their order. A temporary file is called "new". */
export async function diskStepsOf(work: () => unknown): Promise<string[]> {
  const steps: string[] = []
  const opened = new Map<unknown, string>()

  function note(step: string, place: unknown): void {
    const path = opened.get(place) ?? String(place)
    const isTemporary = /^\.|\.tmp$/.test(basename(path))
    const name = statSync(path).isDirectory() ? 'folder' : isTemporary ? 'new' : 'file'
    // A file may be written in many pieces.
    if (steps.at(-1) !== `${step} ${name}`) steps.push(`${step} ${name}`)
  }

  type Method = (this: unknown, ...args: unknown[]) => unknown
  const undo: (() => void)[] = []
  function replace(owner: object, names: readonly string[], replacement: (original: Method) => Method): void {
    for (const name of names) {
      const original = Reflect.get(owner, name) as Method
      Reflect.set(owner, name, replacement(original))
      undo.push(() => Reflect.set(owner, name, original))
    }
  }
  const noting =
    (step: string) =>
    (original: Method): Method =>
      function (...args) {
        note(step, typeof this === 'object' && this !== fs && this !== fs.promises ? this : args[0])
        return original.apply(this, args)
      }
  const remembering = (original: Method): Method =>
    function (...args) {
      const file = original.apply(this, args)
      const remember = (handle: unknown) => opened.set(handle, String(args[0]))
      if (file instanceof Promise) return file.then((handle) => (remember(handle), handle))
      remember(file)
      return file
    }

  const handles: object = await withOpenFile(import.meta.filename, 'r', async (file) => Object.getPrototypeOf(file))
  replace(fs, ['openSync'], remembering)
  replace(fs.promises, ['open'], remembering)
  replace(fs, ['writeSync', 'writeFileSync'], noting('write'))
  replace(handles, ['write', 'writeFile'], noting('write'))
  replace(fs, ['fsyncSync'], noting('flush'))
  replace(handles, ['sync'], noting('flush'))
  replace(fs, ['renameSync', 'linkSync'], noting('rename'))
  replace(fs.promises, ['rename'], noting('rename'))
  syncBuiltinESMExports()
  try {
    await work()
  } finally {
    undo.forEach((restore) => restore())
    syncBuiltinESMExports()
  }
  return steps
}
