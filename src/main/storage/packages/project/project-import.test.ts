/*
 * Runs real exports and imports in temporary folders and checks what an import leaves behind when
 * it is cut short. withPackage builds a project, exports it and returns functions that import the
 * package, with a new imports object for each start over the same user data, much as after a
 * restart. The tests interrupt the changes an import makes, let a new start recover, and then
 * confirm in order: acknowledge, then finalize. The last test checks the choice of a folder name
 * by itself.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { interceptingChanges, stopAfter } from '../../personal/testing.ts'
import { putFile, testCanvas } from '../../projects/testing.ts'
import { createCapabilityStore } from '../capabilities.ts'
import { exportPackage } from '../canvas/canvas-export.ts'
import { createExportCommitter } from '../transactions/export-commit.ts'
import { removeLeftWork } from '../transactions/temporary-files.ts'
import { createPackageWork } from '../work/package-work.ts'
import { chooseFinalRoot, createProjectImports } from './project-import.ts'

const startWork = createPackageWork()

/** A package of two canvases that share a picture. */
async function withPackage() {
  const folder = temporaryFolder()
  const [root, userDataPath, parent] = ['project', 'user-data', 'received'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  for (const path of [userDataPath, parent]) mkdirSync(path)
  const filePath = join(root, 'a.png')
  putFile(filePath, 'picture')
  const v2Canvas = testDraft({ nodes: [testNode('material', 'node', { data: { filePath } })] })
  for (const name of ['a', 'b']) putFile(join(root, `${name}.kelpflow.json`), testCanvas(name, { v2Canvas }))
  const capabilities = createCapabilityStore()
  const target = join(folder, '短片.tessary')
  const committer = createExportCommitter({ userDataPath, kind: 'project-export', startWork })
  const exported = await exportPackage(
    { userDataPath, capabilities, committer, startWork },
    {
      kind: 'project',
      name: '短片',
      rootPath: root,
      workflowFileNames: ['a.kelpflow.json', 'b.kelpflow.json'],
      storageKind: 'project',
      outputCapabilityId: capabilities.issue({ kind: 'export-target', canonicalPath: target }),
      preflight: async () => 'terminal',
    },
  )
  if (!exported.ok) throw new Error(exported.error)
  // The export is closed first, so whatever later lies among the leftovers comes from the import.
  await committer.acknowledge({ transactionId: exported.recoveryId, packageId: exported.packageId })
  const start = () =>
    createProjectImports({
      userDataPath,
      capabilities,
      startWork,
      addVerifiedProjectRoot: () => {},
      addApprovedProjectRoot: () => {},
      assertVerifiedProjectRoot: (path) => path,
    })
  // Both capabilities are issued anew for each run, so no run depends on one that an earlier run
  // has used.
  const run = () =>
    start().importProject(
      undefined,
      capabilities.issue({ kind: 'package-source', canonicalPath: target }),
      capabilities.issue({ kind: 'project-target-parent', canonicalPath: parent }),
    )
  return { parent, userDataPath, start, run, leftovers: join(userDataPath, 'portable-packages-v1') }
}

it('a stop after any step of an import leaves a whole project or none', async () => {
  // Collects how many folders each round left. Both 0 and 1 must turn up in the end, otherwise the
  // stops would have covered one side of the arrival and missed the other.
  const seen = new Set<number>()
  // Each round allows one step more, until a round has stayed below its allowance. If a whole
  // import records 30 steps, done is 31: the round with 31 allowed still runs, and 32 ends the
  // loop.
  for (let [allowed, done] = [0, 0]; done >= allowed; allowed += 1) {
    const { parent, userDataPath, start, run, leftovers } = await withPackage()
    const importAndConfirm = async () => {
      const answer = await run()
      if (!answer.ok) return
      const receipt = { ...answer.project, transactionId: answer.recoveryId }
      await start().acknowledgeImport(receipt)
      await start().finalizeImport(receipt)
    }
    done = (await stopAfter(allowed, importAndConfirm)).length + 1
    removeLeftWork(userDataPath)
    const next = start()
    for (const { status, recoveryId: transactionId = '', project } of await next.recoverProjectTransactions()) {
      // Recoveries that wait for no confirmation are passed over here. They must have settled by
      // themselves, since the list is expected to be empty below.
      if (!project || !status.startsWith('awaiting')) continue
      const receipt = { ...project, transactionId }
      expect((await next.acknowledgeImport(receipt)).status, `after ${allowed} steps`).toBe('ready-to-finalize')
      expect((await next.finalizeImport(receipt)).status).toBe('acknowledged')
    }
    const found = readdirSync(parent)
    seen.add(found.length)
    if (found.length > 0) {
      expect(found, `after ${allowed} steps`).toEqual(['短片'])
      expect(readdirSync(join(parent, '短片')).filter((name) => name.endsWith('.kelpflow.json'))).toHaveLength(2)
    }
    // A second recovery finds nothing more to do and no work files are left. A leftovers folder
    // that does not exist counts as empty.
    expect([await next.recoverProjectTransactions(), existsSync(leftovers) ? readdirSync(leftovers) : []]).toEqual([
      [],
      [],
    ])
  }
  expect(seen).toEqual(new Set([0, 1]))
})

it.each([false, true])('a volume may number the folder anew when it arrives (stopped there: %s)', async (isStopped) => {
  const { parent, start, run } = await withPackage()
  const [arrivedAt, aside] = [join(parent, '短片'), join(parent, 'aside')]
  let [isNumberedAnew, isOver] = [false, false]
  // Wraps each change of the import. After the first one that leaves a folder at the final place,
  // that folder is swapped for a copy with another inode, once.
  const change = (_step: string | null, apply: () => unknown) => {
    // Tested before the change is applied, so in the stopped case nothing more reaches the disk
    // after the swap.
    if (isOver) throw new Error('stopped')
    const outcome = apply()
    if (!isNumberedAnew && existsSync(arrivedAt)) {
      isNumberedAnew = true
      // The copy is made while the original still exists, so the two cannot share an inode. The
      // rename afterwards keeps the new one.
      cpSync(arrivedAt, aside, { recursive: true })
      rmSync(arrivedAt, { recursive: true })
      renameSync(aside, arrivedAt)
      isOver = isStopped
    }
    return outcome
  }
  await interceptingChanges(change, run)
  const next = start()
  const [found] = await next.recoverProjectTransactions()
  // Stopped or not, the new start must accept the renumbered folder and wait for the page.
  expect(found).toMatchObject({ ok: true, status: 'awaiting-renderer-ack' })
  const receipt = { ...found!.project!, transactionId: found!.recoveryId! }
  expect(await next.acknowledgeImport(receipt)).toMatchObject({ status: 'ready-to-finalize' })
})

it('an imported project gets a name that is free and good on every system', () => {
  const parent = temporaryFolder()
  mkdirSync(join(parent, 'A'))
  mkdirSync(join(parent, 'A (2)'))
  // A and A (2) are taken, so the count goes on to 3. The name con is reserved on Windows and gets
  // a prefix, the colon becomes a hyphen, and a blank name falls back to the default.
  expect(['A', 'con', 'a:b', ' '].map((name) => chooseFinalRoot(parent, name))).toEqual(
    ['A (3)', '项目-con', 'a-b', '项目'].map((name) => join(parent, name)),
  )
  // A name with path parts must still give a direct child of the parent.
  expect(dirname(chooseFinalRoot(parent, '../x'))).toBe(parent)
})
