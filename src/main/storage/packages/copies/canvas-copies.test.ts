/*
 * Checks copies between personal storage and projects, and package imports, on real temporary
 * folders. `prepare` builds a source canvas with a picture and a target project, and its `start`
 * makes a fresh copier over the same folders, which stands for the next start of the application.
 * `atEachStep` repeats a whole scenario with a later stop each time, so recovery meets the states
 * that a stop can leave. The remaining tests let a copy fail or change it on disk, and compare the
 * answers with what is left in the folders.
 */
import { appendFileSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, describe, expect, it } from 'vitest'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { finishCreate } from '../../personal/crash-operations.ts'
import { getCentralLedgerPath, getRootAnchorDirectory, getRootAnchorPath } from '../../personal/journal/ledger.ts'
import { createTestStorage, namesIn, stopAfter, succeeded, withoutFlushes } from '../../personal/testing.ts'
import { updateProjectFile } from '../../projects/metadata-folder.ts'
import { jsonOf, putFile, testCanvas, textOf } from '../../projects/testing.ts'
import { exportPackage } from '../canvas/canvas-export.ts'
import { importCanvas } from '../canvas/canvas-import.ts'
import { createCapabilityStore } from '../capabilities.ts'
import { LIMITS } from '../container/manifest.ts'
import { createExportCommitter } from '../transactions/export-commit.ts'
import { removeLeftWork } from '../transactions/temporary-files.ts'
import { createPackageWork } from '../work/package-work.ts'
import { type CanvasCopyNeeds, createPortableCrossOwnershipCopy } from './canvas-copies.ts'

beforeAll(withoutFlushes)

const FILE = 'source.kelpflow.json'
const startWork = createPackageWork()

/** A canvas with a picture, in a folder that serves as either kind of owner, and a project that holds another one. */
function prepare(text = '') {
  const folder = temporaryFolder()
  const storage = createTestStorage(folder)
  const [sourceRoot, projectRoot] = [join(folder, 'source'), join(folder, 'project')]
  const filePath = join(sourceRoot, 'a.png')
  putFile(filePath, 'picture')
  // The picture has to stay the first node, because `pictureOf` reads `nodes[0]`. `text` sets the
  // size of the canvas file.
  const nodes = [testNode('material', 'node', { data: { filePath } }), testNode('document', 'text', { data: { text } })]
  const v2Canvas = testDraft({ nodes })
  putFile(join(sourceRoot, FILE), testCanvas('source', { v2Canvas }))
  putFile(join(projectRoot, 'b.kelpflow.json'), testCanvas('b'))
  updateProjectFile(projectRoot)
  const { userDataPath } = storage

  // A new copier begins with no running transactions, so its `recoverTransactions` takes up
  // records that an earlier one left. `changed` replaces single needs, such as a hook that throws.
  function start(changed: Partial<CanvasCopyNeeds> = {}) {
    const { lifecycle } = createTestStorage(folder)
    return createPortableCrossOwnershipCopy({
      userDataPath,
      startWork,
      lifecycle,
      personal: lifecycle,
      duringOwnWrite: async (_root, write) => write(),
      resolveProjectRoot: (path) => path,
      // The file name is looked up at the time of the call, so a rename between the two
      // resolutions of one copy shows in the second.
      resolveCanvasSource: async ({ storageKind }) => ({
        storageKind,
        rootPath: sourceRoot,
        workflowFileName: readdirSync(sourceRoot).find((name) => name.endsWith('.kelpflow.json'))!,
        primaryDigest: '',
      }),
      takeRunEvidence: () => async () => 'terminal',
      ...changed,
    })
  }
  const toProject = (copies = start()) =>
    copies.copyPersonalToProject(undefined, { storageKind: 'personal', canvasId: 'source' }, projectRoot)
  const toPersonal = () =>
    start().copyProjectToPersonal(undefined, { storageKind: 'project', canvasId: 'source', projectId: sourceRoot })
  return { folder, storage, sourceRoot, projectRoot, userDataPath, start, toProject, toPersonal }
}

/**
 * Follows the path that the copied canvas itself names: a picture that was copied but is not
 * reachable from the canvas fails.
 */
const pictureOf = (canvasPath: string): string => {
  const { draft } = jsonOf(canvasPath) as WorkflowPayload
  return textOf((draft.v2Canvas as { nodes: { data: { filePath: string } }[] }).nodes[0]!.data.filePath)
}

/** Runs `work` on ever later stops; `check` says what the next start found. */
async function atEachStep(
  check: (allowed: number) => Promise<{ readonly done: number; readonly seen: string }>,
): Promise<Set<string>> {
  const seen = new Set<string>()
  // `done` is the number of steps a run reports plus one. If 5 steps are reported with 5 allowed,
  // `done` is 6 and the loop goes on with 6. If 5 are reported with 6 allowed, the work ended by
  // itself: `done` is 6, `allowed` becomes 7, and the loop ends.
  for (let [allowed, done] = [0, 0]; done >= allowed; allowed += 1) {
    const outcome = await check(allowed)
    done = outcome.done
    seen.add(outcome.seen)
  }
  return seen
}

describe('a stop after any step', () => {
  it('of a copy into a project leaves a whole canvas, or its files with a record that says so', async () => {
    const seen = await atEachStep(async (allowed) => {
      const { projectRoot, userDataPath, start, toProject } = prepare()
      const done = (await stopAfter(allowed, () => toProject())).length + 1
      removeLeftWork(userDataPath)
      const next = start()
      const [outcome] = await next.recoverTransactions()
      // The copy is named by a UUID, so `b.kelpflow.json` from `prepare` does not match.
      const copied = readdirSync(projectRoot).filter((name) => /^[0-9a-f-]{36}\.kelpflow\.json$/.test(name))
      const files = namesIn(join(projectRoot, '.tessary/artifacts/imports'))
      if (outcome?.status === 'renderer-ack-required') {
        expect(copied, `after ${allowed} steps`).toHaveLength(1)
        expect(pictureOf(join(projectRoot, copied[0]!))).toBe('picture')
        // The two are `b` and the copy: the project's own record has to name the canvas before the
        // page is asked to show it.
        expect(jsonOf(join(projectRoot, '.tessary/project.json'))).toHaveProperty('workflowFiles.length', 2)
        const { recoveryId: transactionId, locator, primaryDigest } = outcome
        const receipt = { transactionId, workflowId: locator.canvasId, primaryDigest }
        succeeded(await next.acknowledgeCopy(receipt))
        // The first receipt removed the record, and a receipt without a record counts as
        // acknowledged.
        expect(await next.acknowledgeCopy(receipt)).toEqual({ ok: true, status: 'already-acknowledged' })
        expect(await next.recoverTransactions()).toEqual([])
        expect(namesIn(getRootAnchorDirectory(projectRoot))).toEqual([])
      } else {
        // Without a canvas, copied files may remain as long as an outcome reports them. Files that
        // no record mentions would make the second value true.
        expect([copied, files.length > 0 && !outcome], `after ${allowed} steps`).toEqual([[], false])
      }
      return { done, seen: outcome?.status ?? 'nothing' }
    })
    // The exact set also fails when one of the states is no longer reached, so a loop that ends
    // too early does not pass unnoticed.
    expect(seen).toEqual(new Set(['nothing', 'recovery-required', 'renderer-ack-required']))
  })

  it.each(['a copy to personal storage', 'an import'])('of %s leaves a whole canvas or none', async (kind) => {
    const seen = await atEachStep(async (allowed) => {
      const { folder, storage, sourceRoot, userDataPath, toPersonal } = prepare()
      const target = join(folder, 'a.kelpflow')
      const capabilities = createCapabilityStore()
      const committer = createExportCommitter({ userDataPath, kind: 'export-commit', startWork })
      const outputCapabilityId = capabilities.issue({ kind: 'export-target', canonicalPath: target })
      const source = { rootPath: sourceRoot, workflowFileNames: [FILE], storageKind: 'project' } as const
      const exported = succeeded(
        await exportPackage(
          { userDataPath, capabilities, committer, startWork },
          { kind: 'canvas', ...source, outputCapabilityId, preflight: async () => 'terminal' },
        ),
      )
      // The export is made and acknowledged before `stopAfter` runs, so the stops fall within the
      // import or the copy alone.
      await committer.acknowledge({ transactionId: exported.recoveryId, packageId: exported.packageId })
      const importIt = () => {
        const id = capabilities.issue({ kind: 'package-source', canonicalPath: target })
        return importCanvas({ capabilities, lifecycle: storage.lifecycle, startWork }, undefined, id)
      }
      const done = (await stopAfter(allowed, kind === 'an import' ? importIt : toPersonal)).length + 1
      removeLeftWork(userDataPath)
      const next = createTestStorage(folder)
      for (const { recoveryId, canvasId, status } of next.lifecycle.recoverTransactions()) {
        // Creations with a status other than `recovered` are finished here, since the check below
        // demands that no record stays open.
        if (status !== 'recovered') finishCreate(next, recoveryId!, next.lifecycle.getCanvas(canvasId)!)
      }
      const canvases = next.lifecycle.listCanvases()
      for (const { rootPath, workflowFileName } of canvases) {
        expect(pictureOf(join(rootPath, workflowFileName)), `after ${allowed} steps`).toBe('picture')
      }
      const folders = namesIn(next.parent).filter((name) => name !== '.tessary-lifecycle-v1')
      // Folder names have to equal the ids of the listed canvases: a folder without a canvas fails
      // as much as a canvas without its folder.
      expect([folders, next.openRecords()], `after ${allowed}`).toEqual([canvases.map((canvas) => canvas.canvasId), []])
      return { done, seen: `${canvases.length}` }
    })
    expect(seen).toEqual(new Set(['0', '1']))
  })
})

describe('a copy into a project', () => {
  it('takes back what it wrote when it fails', async () => {
    const { projectRoot, start, toProject } = prepare()
    let calls = 0
    const resolveProjectRoot = (path: string) => {
      calls += 1
      // The second call is the registration, when the canvas stands already.
      return calls > 1 ? join(path, 'elsewhere') : path
    }
    // The failing registration makes `commitCanvas` withdraw the canvas and its backup, and
    // `intoProject` then deletes the copied files and the record. With the folder and the canvas
    // gone, the answer is `blocked` and not `recovery-required`.
    expect(await toProject(start({ resolveProjectRoot }))).toEqual({
      ok: false,
      status: 'blocked',
      error: '目标项目无法确认，请重新打开项目后重试。',
    })
    expect(readdirSync(projectRoot).filter((name) => name.endsWith('.kelpflow.json'))).toEqual(['b.kelpflow.json'])
    expect(namesIn(join(projectRoot, '.tessary/artifacts/imports'))).toEqual([])
    expect(namesIn(join(projectRoot, '.tessary/backups/workflows'))).toEqual([])
    expect(await start().recoverTransactions()).toEqual([])
  })

  it('may be larger than a package could hold', async () => {
    // The text alone has as many characters as the limit has bytes, so the canvas file with its
    // JSON around it is larger than the limit.
    const { projectRoot, toProject } = prepare('a'.repeat(LIMITS.materializedEntryBytes))
    const { locator } = succeeded(await toProject())
    expect(pictureOf(join(projectRoot, `${locator.canvasId}.kelpflow.json`))).toBe('picture')
  })

  it('notices that its source got another name meanwhile', async () => {
    const { sourceRoot, start, toProject } = prepare()
    // The hook runs after the files are assembled and before the source is resolved again, so it
    // is the comparison of file names that has to notice.
    const afterSourceSnapshot = () => renameSync(join(sourceRoot, FILE), join(sourceRoot, 'other.kelpflow.json'))
    expect(await toProject(start({ afterSourceSnapshot }))).toMatchObject({ ok: false, error: /变化/ })
  })

  // Each change passes the checks of `verifyCopy` that come before the one it is meant for, which
  // is why the exact error can be expected. An added space, for instance, leaves the JSON valid
  // and alters just the digest.
  it.each<[string, string, (project: string, transactionId: string, canvasPath: string) => unknown]>([
    [
      'the canvas was changed',
      '画布文件摘要复核失败。',
      (_project, _id, canvasPath) => appendFileSync(canvasPath, ' '),
    ],
    [
      'a file of it was changed',
      'PORTABLE_COPY_RECOVERY_CLOSURE_MISMATCH',
      (project, id) => appendFileSync(join(project, `.tessary/artifacts/imports/${id}/a.png`), 'more'),
    ],
    [
      'another folder took the place of the project',
      'PORTABLE_COPY_PROJECT_IDENTITY_CHANGED',
      (project) => {
        // Renaming instead of deleting keeps the old inode in use, so the new folder at the same
        // path cannot be given the same identity.
        renameSync(project, `${project}-old`)
        mkdirSync(project)
      },
    ],
    [
      'the anchor is of another copy',
      'PORTABLE_COPY_ANCHOR_MISMATCH',
      (project, id) => putFile(getRootAnchorPath(project, id), { version: 1, transactionId: id }),
    ],
  ])('is not acknowledged when %s', async (_, error, change) => {
    const { projectRoot, userDataPath, start, toProject } = prepare()
    const copied = succeeded(await toProject())
    const { recoveryId: transactionId, locator, primaryDigest } = copied
    const receipt = { transactionId, workflowId: locator.canvasId, primaryDigest }
    // A wrong digest is refused without touching the record: the right receipt afterwards still
    // gets as far as the gate.
    expect(await start().acknowledgeCopy({ ...receipt, primaryDigest: 'other' })).toMatchObject({ status: 'blocked' })
    // With the project's gate held elsewhere, an acknowledgement has to answer at once and not
    // wait.
    const lease = tryAcquireCanonicalObjects([projectRoot])
    expect(await start().acknowledgeCopy(receipt)).toMatchObject({ status: 'busy' })
    lease!.release()

    change(projectRoot, transactionId, join(projectRoot, `${locator.canvasId}.kelpflow.json`))
    const refused = { ok: false, status: 'blocked-evidence', recoveryId: transactionId, error }
    expect(await start().acknowledgeCopy(receipt)).toEqual(refused)
    // The locator comes along because the record had reached `main-registered` before the change.
    expect(await start().recoverTransactions()).toEqual([{ ...refused, locator }])
    expect(existsSync(getCentralLedgerPath(userDataPath, transactionId))).toBe(true)
  })

  it('that was acknowledged just before a stop is ended by the next start', async () => {
    const { projectRoot, start, toProject } = prepare()
    const { recoveryId: transactionId, locator, primaryDigest } = succeeded(await toProject())
    // Runs between the `renderer-acked` record and the clean-up. Taking the anchor away imitates a
    // stop halfway through `endCopy`, which removes the anchor before the record, so recovery has
    // to accept that it is missing.
    const afterAcknowledgementJournal = () => {
      rmSync(getRootAnchorPath(projectRoot, transactionId))
      throw new Error('stopped')
    }
    const receipt = { transactionId, workflowId: locator.canvasId, primaryDigest }
    expect(await start({ afterAcknowledgementJournal }).acknowledgeCopy(receipt)).toHaveProperty('ok', false)
    expect(await start().recoverTransactions()).toEqual([
      { ok: true, status: 'acknowledged-recovered', recoveryId: transactionId },
    ])
  })
})
