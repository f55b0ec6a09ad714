/*
 * Runs canvas exports on real temporary folders and checks what is left on disk, beyond the answer
 * alone. One helper builds a canvas with a picture, an optional old file at the target and a
 * capability for that target, and returns functions that start committers and exports over them.
 * The tests then stop an export at successive steps, spoil its result, rename its source folder or
 * occupy its target. Last come the rules for titles.
 */
import { appendFileSync, existsSync, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { stopAfter } from '../../personal/testing.ts'
import { putFile, testCanvas, textOf } from '../../projects/testing.ts'
import { createCapabilityStore } from '../capabilities.ts'
import { readPackageFile } from '../container/package-reader.ts'
import { createExportCommitter } from '../transactions/export-commit.ts'
import { removeLeftWork } from '../transactions/temporary-files.ts'
import type { CanvasOwner } from '../work/assembly.ts'
import { createPackageWork, type StartPackageWork } from '../work/package-work.ts'
import { exportPackage } from './canvas-export.ts'
import { safePackageTitle } from './package-title.ts'

const FILE = 'a.kelpflow.json'

/**
 * Every call has a folder of its own, so the loop below can begin each stop from an untouched
 * state.
 */
function withCanvas(oldContent?: string, isSpoiled = false) {
  const folder = temporaryFolder()
  const [root, userDataPath] = [join(folder, 'canvas'), join(folder, 'user-data')]
  const filePath = join(root, 'a.png')
  mkdirSync(userDataPath)
  putFile(filePath, 'picture')
  const v2Canvas = testDraft({ nodes: [testNode('material', 'node', { data: { filePath } })] })
  putFile(join(root, FILE), testCanvas('a', { v2Canvas, projectRoot: root }))
  const target = join(folder, 'out', '海港.kelpflow')
  mkdirSync(dirname(target))
  if (oldContent) writeFileSync(target, oldContent)

  /** Spoils the package as soon as it stands in its place. */
  const spoiling: StartPackageWork = (onProgress) => {
    const work = createPackageWork()(onProgress)
    const run = (name: string, ...args: unknown[]) => {
      // Appends a byte just before the evidence of the target is taken, but only once its content
      // is no longer the old one. The change therefore hits the new package in its final place.
      if (name === 'fileEvidence' && args[0] === target && textOf(target) !== oldContent) appendFileSync(target, 'x')
      return Reflect.apply(work.run, null, [name, ...args]) as unknown
    }
    return { ...work, run: run as typeof work.run }
  }
  const startWork = isSpoiled ? spoiling : createPackageWork()
  const capabilities = createCapabilityStore()
  const start = () => createExportCommitter({ userDataPath, kind: 'export-commit', startWork })
  // Issued after the old file is written, so that file is part of the state the capability was
  // given for.
  const outputCapabilityId = capabilities.issue({ kind: 'export-target', canonicalPath: target })
  // A new committer is the default, as after a restart; a test passes its own when it must also
  // acknowledge the export.
  const run = (committer = start(), preflight = async () => 'terminal' as const, from: Partial<CanvasOwner> = {}) =>
    exportPackage(
      { userDataPath, capabilities, committer, startWork, projectRootAliases: () => from.earlierRoots ?? [] },
      {
        rootPath: root,
        kind: 'canvas',
        workflowFileNames: [FILE],
        storageKind: 'project',
        outputCapabilityId,
        preflight,
        ...from,
      },
    )
  return { root, target, userDataPath, start, run, leftovers: join(userDataPath, 'portable-packages-v1') }
}

it.each([
  [undefined, 'there'],
  ['an old file', 'there'],
  ['an old file', 'away at the next start'],
])(
  'a stop after any step of an export over %j leaves the old file or the new one (its drive is %s)',
  async (old, drive) => {
    const seen = new Set<string>()
    // Allows one more step each time until an export needs fewer than allowed. With seven steps in
    // all, allowances of 7 and 8 both give done = 8, and the loop ends before 9.
    for (let [allowed, done] = [0, 0]; done >= allowed; allowed += 1) {
      const { target, userDataPath, start, run, leftovers } = withCanvas(old)
      const exportAndAcknowledge = async () => {
        const committer = start()
        const answer = await run(committer)
        if (answer.ok) await committer.acknowledge({ transactionId: answer.recoveryId, packageId: answer.packageId })
      }
      done = (await stopAfter(allowed, exportAndAcknowledge)).length + 1
      if (drive !== 'there') {
        // Moves the target's folder away during the first recovery. The recovery after its return
        // must still be able to finish the job.
        const [folder, away] = [dirname(target), `${dirname(target)}-away`]
        renameSync(folder, away)
        removeLeftWork(userDataPath)
        await start().recover()
        renameSync(away, folder)
      }
      removeLeftWork(userDataPath)
      const next = start()
      for (const { status, recoveryId: transactionId, packageId = '' } of await next.recover()) {
        // A package already in place waits for this acknowledgement; without it, the last check
        // would find the transaction still open.
        if (status === 'awaiting-renderer-ack') await next.acknowledge({ transactionId, packageId })
      }
      const isNew = existsSync(target) && textOf(target) !== old
      // The canvas and its picture: a readable package with both shows that the new file is
      // complete.
      if (isNew) expect(readPackageFile(target).entries).toHaveLength(2)
      seen.add(isNew ? 'new' : 'old')
      expect(readdirSync(dirname(target)), `after ${allowed} steps`).toEqual(isNew || old ? ['海港.kelpflow'] : [])
      // A further recovery finds nothing, and the work folders are gone, so the first one settled
      // everything.
      expect([await next.recover(), existsSync(leftovers) ? readdirSync(leftovers) : []]).toEqual([[], []])
    }
    // Shows that the stops fell both before and after the replacement; otherwise the loop could
    // pass without testing one side.
    expect(seen).toEqual(new Set(['old', 'new']))
  },
)

it.each([undefined, 'an old file'])('a package that is spoiled in its place gives way to %j', async (old) => {
  const { target, run, start } = withCanvas(old, true)
  expect(await run()).toMatchObject({ ok: false, status: 'write-failed', error: '导出新目标内容发生变化。' })
  // Compares the contents of all files in the folder, so a forgotten temporary file would fail
  // here too.
  expect(readdirSync(dirname(target)).map((name) => textOf(join(dirname(target), name)))).toEqual(old ? [old] : [])
  expect(await start().recover()).toEqual([])
})

// The canvas still records the old absolute path of its picture, where a different picture now
// lies. Expecting 'picture' proves that the bytes came from the renamed folder.
it.each(['personal', 'project'] as const)('a %s canvas is exported although its folder was renamed', async (kind) => {
  const { root, target, run, start } = withCanvas()
  const moved = `${root}-renamed`
  renameSync(root, moved)
  // Something else lies at the old place now.
  putFile(join(root, 'a.png'), 'another picture')
  const from = { rootPath: moved, storageKind: kind, earlierRoots: [root] }
  expect(await run(start(), undefined, from)).toMatchObject({ ok: true })
  const { entries } = readPackageFile(target, { materializeEntry: () => true })
  expect(entries.find(({ path }) => path === 'files/a.png')?.bytes?.toString()).toBe('picture')
})

it('never replaces a file that another program put at the target meanwhile', async () => {
  const { target, run, start } = withCanvas()
  // The preflight serves as a hook: it runs after the target was chosen and before the package is
  // committed, just when another program could step in.
  const answer = await run(start(), async () => {
    appendFileSync(target, 'another')
    return 'terminal'
  })
  expect(answer).toMatchObject({ ok: false, status: 'write-failed', error: '导出前目标身份已经变化。' })
  expect([textOf(target), readdirSync(dirname(target))]).toEqual(['another', ['海港.kelpflow']])
})

// The emoji takes two UTF-16 units, so that title has 121, and the expected result holds no half
// of the pair. The next case must not end in the blank left by cutting.
it.each([
  ['a/b:c', 'a-b-c'],
  [' . ', '画布'],
  [`${'海'.repeat(119)}😀`, '海'.repeat(119)],
  [`${'a'.repeat(119)} b`, 'a'.repeat(119)],
  ['a\u007fb', 'a-b'],
])('the title %j travels as %j', (title, safe) => expect(safePackageTitle(title)).toBe(safe))
