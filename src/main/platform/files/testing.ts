import fs, { existsSync, mkdtempSync, realpathSync, rmSync, statSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { withOpenFile } from './atomic-publish.ts'
import { isInsideOrSame } from './paths.ts'

/** An empty folder under its real path (owned files refuse links), removed when the running test ends. */
export function temporaryFolder(): string {
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-test-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

interface DiskStep {
  readonly kind: 'create' | 'write' | 'flush' | 'rename'
  readonly path: string
  readonly isFolder: boolean
  /** Of a rename. */
  readonly target: string
}

type Method = (this: unknown, ...args: unknown[]) => unknown

/** The steps of `work` that decide what a loss of power leaves, in their order. */
async function recordDisk(work: () => unknown): Promise<DiskStep[]> {
  const steps: DiskStep[] = []
  const opened = new Map<unknown, string>()
  const undo: (() => void)[] = []

  /** `place` is a path or what was opened there. */
  function note(kind: DiskStep['kind'], place: unknown, target: unknown = ''): void {
    const path = opened.get(place) ?? String(place)
    steps.push({ kind, path, isFolder: existsSync(path) && statSync(path).isDirectory(), target: String(target) })
  }

  /** `before` sees the call's arguments, and the object that it is made on as the last. */
  function watch(owner: object, names: readonly string[], before: (...args: unknown[]) => void, opens = false): void {
    for (const name of names) {
      const original = Reflect.get(owner, name) as Method
      Reflect.set(owner, name, function (this: unknown, ...args: unknown[]) {
        before(...args, this)
        const result = original.apply(this, args)
        if (!opens) return result
        const remember = (file: unknown) => opened.set(file, String(args[0]))
        if (!(result instanceof Promise)) remember(result)
        return result instanceof Promise ? result.then((file) => (remember(file), file)) : result
      })
      undo.push(() => Reflect.set(owner, name, original))
    }
  }

  const handles: object = await withOpenFile(import.meta.filename, 'r', async (file) => Object.getPrototypeOf(file))
  for (const [owner, open] of [[fs, 'openSync'] as const, [fs.promises, 'open'] as const]) {
    watch(owner, [open], (path) => existsSync(String(path)) || note('create', path), true)
  }
  watch(fs, ['copyFileSync'], (_source, path) => ['create', 'write'].forEach((kind) => note(kind as 'write', path)))
  watch(fs, ['writeSync', 'writeFileSync'], (place) => note('write', place))
  watch(handles, ['write', 'writeFile'], (...args) => note('write', args.at(-1)))
  watch(fs, ['fsyncSync'], (place) => note('flush', place))
  watch(handles, ['sync'], (...args) => note('flush', args.at(-1)))
  watch(fs, ['renameSync', 'linkSync'], (path, target) => note('rename', path, target))
  watch(fs.promises, ['rename'], (path, target) => note('rename', path, target))
  syncBuiltinESMExports()
  try {
    await work()
  } finally {
    undo.forEach((restore) => restore())
    syncBuiltinESMExports()
  }
  return steps
}

/** How a file that is replaced whole reaches the disk. */
export const REPLACED_DURABLY = ['write new', 'flush new', 'rename new', 'flush folder']

/** The steps of one write. A temporary file is called "new". */
export async function diskStepsOf(work: () => unknown): Promise<string[]> {
  const nameOf = ({ path, isFolder }: DiskStep) =>
    isFolder ? 'folder' : /^\.|\.tmp$/.test(basename(path)) ? 'new' : 'file'
  const steps = (await recordDisk(work)).filter(({ kind }) => kind !== 'create')
  const lines = steps.map((step) => `${step.kind} ${nameOf(step)}`)
  // A file may be written in many pieces.
  return lines.filter((line, index) => line !== lines[index - 1])
}

/**
 * What a loss of power could take from a whole operation: contents that were not flushed before their file was renamed,
 * and names whose folder was not flushed at the end or, after a rename, before the next write, which may rely on it.
 */
export async function leftUnflushed(work: () => unknown): Promise<string[]> {
  const contents = new Set<string>()
  const names = new Set<string>()
  const renamed = new Set<string>()
  const lost = new Set<string>()
  const note = (paths: Iterable<string>) => [...paths].forEach((path) => lost.add(path))
  for (const { kind, path, target } of await recordDisk(work)) {
    if (kind === 'write') {
      note(renamed)
      contents.add(path)
    }
    if (kind === 'create') names.add(path)
    if (kind === 'flush') {
      contents.delete(path)
      for (const set of [names, renamed]) for (const name of set) if (dirname(name) === path) set.delete(name)
    }
    if (kind === 'rename') {
      note([...contents].filter((content) => isInsideOrSame(path, content)))
      for (const name of names) {
        if (isInsideOrSame(path, name) && names.delete(name)) names.add(target + name.slice(path.length))
      }
      names.add(target)
      renamed.add(target)
    }
  }
  note([...contents, ...names].filter((path) => existsSync(path)))
  return [...lost]
}
