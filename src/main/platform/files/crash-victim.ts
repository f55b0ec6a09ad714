/*
 * Wraps Node's disk functions in a counter and then runs the one write that the first argument
 * names. The wrapping must be finished before the write starts, or early steps would go uncounted.
 * A fatal step beyond the last one kills nothing, so the process ends normally and the caller
 * learns that it has tried them all.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { publishJsonAtomic, withOpenFile } from './atomic-publish.ts'
import { createJournal } from './journal.ts'
import { writeScopedTextDurable } from './scoped-files.ts'
import { replaceTextResponsive } from './staged-replacement.ts'

// The process that crashes.test.ts runs: it does one write and kills itself right before the numbered step on the disk.

const [write, root, fatalStep, journalOptions] = process.argv.slice(2) as [keyof typeof WRITES, string, string, string]
const target = join(root, 'state.json')

const WRITES = {
  scoped: () => writeScopedTextDurable(root, target, '"new"\n'),
  staged: () => replaceTextResponsive(root, target, '"new"\n'),
  published: () => publishJsonAtomic(target, 'new'),
  journal: () =>
    createJournal(JSON.parse(journalOptions)).appendCurrentVerified({ kind: 'note', payload: 'new', occurredAt: 1 }),
}

let steps = 0

function countAsSteps(owner: object, names: readonly string[]): void {
  for (const name of names) {
    const original: (...values: unknown[]) => unknown = Reflect.get(owner, name)
    Reflect.set(owner, name, function (this: unknown, ...values: unknown[]) {
      steps += 1
      if (steps === Number(fatalStep)) process.kill(process.pid, 'SIGKILL')
      return original.apply(this, values)
    })
  }
}

/**
 * Taken from a live handle, because Node does not export the class. This open comes before the
 * wrapping and is not counted.
 */
const fileHandles: object = await withOpenFile(import.meta.filename, 'r', async (file) => Object.getPrototypeOf(file))
countAsSteps(fileHandles, ['writeFile', 'sync'])
countAsSteps(fs, ['openSync', 'writeSync', 'writeFileSync', 'fsyncSync', 'renameSync'])
countAsSteps(fs.promises, ['mkdir', 'open', 'rename'])
// Carries the replaced functions over to the named imports in other modules, which would otherwise
// go on calling the originals.
syncBuiltinESMExports()
await WRITES[write]()
