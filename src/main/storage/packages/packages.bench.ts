/*
 * Measures export, import and copying of about 1 GiB of media, and reports time, longest hold of
 * the event loop and growth of memory. For export and import, the same reads, writes and hashes
 * are also done bare, which gives a time baseline from the same machine and disk. Each round
 * exports a package, imports that very package, then runs both bare versions and clears their
 * folders. The copy is measured once at the end, after the project has been rebuilt around one
 * large file, so it must follow the rounds.
 */
import { createHash, randomFillSync } from 'node:crypto'
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  rmSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, median } from '#shared/kit/benchmark.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { createTestStorage, succeeded } from '../personal/testing.ts'
import { measure } from '../projects/canvases/save-measurement.ts'
import { updateProjectFile } from '../projects/metadata-folder.ts'
import { putFile, testCanvas } from '../projects/testing.ts'
import { exportPackage } from './canvas/canvas-export.ts'
import { createCapabilityStore } from './capabilities.ts'
import { createPortableCrossOwnershipCopy } from './copies/canvas-copies.ts'
import { createProjectImports } from './project/project-import.ts'
import { createExportCommitter } from './transactions/export-commit.ts'
import { BUILT_PACKAGE_WORKER_PATH, createPackageWork } from './work/package-work.ts'

const MIB = 1_048_576
const GIB = 1_024 * MIB
/**
 * Eight files share 1 GiB, which makes 128 MiB or 134,217,728 bytes each. That is a whole number
 * of MiB, so fill writes exactly this size.
 */
const FILES = 8
const ROUNDS = 3
const HOLD_BUDGET_MS = 100
const MEMORY_BUDGET_MIB = 200

/**
 * One block serves fill and hash alike. This works because both are synchronous and finish with it
 * before anything else can run.
 */
const buffer = Buffer.allocUnsafe(MIB)

function fill(path: string, bytes: number): void {
  const descriptor = openSync(path, 'w')
  // Whole blocks are written, so a size that is no multiple of 1 MiB would be rounded up. New
  // random bytes for each block keep the files different from one another.
  for (let written = 0; written < bytes; written += MIB) writeSync(descriptor, randomFillSync(buffer))
  closeSync(descriptor)
}

function hash(path: string, onChunk?: (chunk: Buffer) => void): void {
  const descriptor = openSync(path, 'r')
  const digest = createHash('sha256')
  // Without a position, readSync goes on from where the last read ended and returns 0 at the end
  // of the file. The final read may be short, so the chunk is cut to count.
  for (let count = 0; (count = readSync(descriptor, buffer)) > 0;) {
    const chunk = buffer.subarray(0, count)
    digest.update(chunk)
    // The chunk is a view of the shared block and holds these bytes until the next read. A
    // callback has to use it before it returns.
    onChunk?.(chunk)
  }
  digest.digest()
  closeSync(descriptor)
}

/**
 * Joins the paths in their order into one target and hashes while it copies. The fsync puts the
 * cost of reaching the disk into the measured time.
 */
function copyHashing(paths: readonly string[], target: string): void {
  const descriptor = openSync(target, 'w')
  for (const path of paths) hash(path, (chunk) => void writeSync(descriptor, chunk))
  fsyncSync(descriptor)
  closeSync(descriptor)
}

/** Each file is hashed, copied into the package and proven there; the package is read back, and proven at each step. */
function exportBare(paths: readonly string[], target: string): void {
  // For 1 GiB of files this hashes 6 GiB and writes 1: one pass before copying, one during it, and
  // four over the finished package.
  for (const path of paths) hash(path)
  copyHashing(paths, target)
  for (const _step of ['as a package', 'as a file', 'in its place', 'when acknowledged']) hash(target)
}

/** The package is judged whole, its files are copied and read back, and the project is proven by both last words. */
function importBare(source: string, paths: readonly string[], folder: string): void {
  // For a package of 1 GiB this hashes 5 GiB and writes 1: the package, the copies as they are
  // made, and three passes over the results. The results are named 0 to 7, which keeps them clear
  // of the package in the same folder.
  hash(source)
  for (const [index, path] of paths.entries()) copyHashing([path], join(folder, `${index}`))
  for (const _step of ['read back', 'acknowledged', 'finalized']) {
    for (const index of paths.keys()) hash(join(folder, `${index}`))
  }
}

async function measureMemory(work: () => Promise<unknown>): Promise<{ hold: number; total: number; grown: number }> {
  // The resident size covers the whole process, worker threads included. What counts is the growth
  // over this starting value, so memory that earlier rounds kept is not charged again.
  const before = process.memoryUsage.rss()
  let most = before
  const sampler = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 20)
  // The timer is cleared on failure too; left running, it would keep the process alive.
  const measured = await measure(work).finally(() => clearInterval(sampler))
  return { ...measured, grown: (most - before) / MIB }
}

const benchmark: Benchmark = async () => {
  // The system's temporary folder can be a symbolic link, as on macOS. Taking the real path first
  // gives all paths below one spelling.
  const folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const [project, parent, bare] = ['project', 'received', 'bare'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  for (const path of [project, parent, bare]) mkdirSync(path)
  try {
    const { lifecycle, userDataPath } = createTestStorage(folder)
    const startWork = createPackageWork({ workerPath: BUILT_PACKAGE_WORKER_PATH })
    const capabilities = createCapabilityStore()
    const committer = createExportCommitter({ userDataPath, kind: 'project-export', startWork })
    const files = Array.from({ length: FILES }, (_, index) => join(project, `${index}.mp4`))
    for (const path of files) fill(path, GIB / FILES)
    // Both canvases show every file, and each node names it.
    const nodes = files.map((filePath, index) => testNode('material', `node-${index}`, { data: { filePath } }))
    const workflowFileNames = ['a', 'b'].map((name) => `${name}.kelpflow.json`)
    for (const name of ['a', 'b']) {
      putFile(join(project, `${name}.kelpflow.json`), testCanvas(name, { v2Canvas: testDraft({ nodes }) }))
    }
    updateProjectFile(project)
    const target = join(folder, 'a.tessary')

    async function exportProject(): Promise<void> {
      const outputCapabilityId = capabilities.issue({ kind: 'export-target', canonicalPath: target })
      const source = { name: 'a', rootPath: project, workflowFileNames, storageKind: 'project' } as const
      const { recoveryId: transactionId, packageId } = succeeded(
        await exportPackage(
          { userDataPath, capabilities, committer, startWork },
          { kind: 'project', ...source, outputCapabilityId, preflight: async () => 'terminal' },
        ),
      )
      // Acknowledging belongs to the measured export, just as the bare version has a last pass for
      // it.
      succeeded(await committer.acknowledge({ transactionId, packageId }))
    }

    const roots = { addVerifiedProjectRoot() {}, addApprovedProjectRoot() {} }
    const assertVerifiedProjectRoot = (path: string) => path
    const imports = createProjectImports({
      ...roots,
      assertVerifiedProjectRoot,
      userDataPath,
      capabilities,
      startWork,
    })
    async function importProject(): Promise<void> {
      const sourceId = capabilities.issue({ kind: 'package-source', canonicalPath: target })
      const parentId = capabilities.issue({ kind: 'project-target-parent', canonicalPath: parent })
      const { recoveryId: transactionId, project: made } = succeeded(
        await imports.importProject(undefined, sourceId, parentId),
      )
      const receipt = { transactionId, ...made }
      // Acknowledging comes before finalizing, with the same receipt. A refusal throws, so an
      // import that stopped halfway cannot pass as a fast one.
      if (!(await imports.acknowledgeImport(receipt)).ok) throw new Error('not acknowledged')
      if (!(await imports.finalizeImport(receipt)).ok) throw new Error('not finalized')
    }

    const exported = []
    const imported = []
    const bareExports = []
    const bareImports = []
    for (let round = 0; round < ROUNDS; round += 1) {
      // The export starts with a free target. The first round has nothing to remove, which force
      // allows.
      rmSync(target, { force: true })
      exported.push(await measureMemory(exportProject))
      imported.push(await measureMemory(importProject))
      // The received project is removed outside the measured work, so the next import finds the
      // parent empty and its name free again.
      for (const name of readdirSync(parent)) rmSync(join(parent, name), { recursive: true })
      bareExports.push(await measure(() => exportBare(files, join(bare, 'package'))))
      bareImports.push(await measure(() => importBare(join(bare, 'package'), files, bare)))
      for (const name of readdirSync(bare)) rmSync(join(bare, name))
    }

    for (const path of files.slice(1)) rmSync(path)
    // Opening for writing truncates the file, so the first one grows from 128 MiB to 1 GiB while
    // the other seven are gone. Canvas a is then rewritten to name this file alone.
    fill(files[0]!, GIB)
    putFile(join(project, 'a.kelpflow.json'), testCanvas('a', { v2Canvas: testDraft({ nodes: nodes.slice(0, 1) }) }))
    const copies = createPortableCrossOwnershipCopy({
      userDataPath,
      startWork,
      lifecycle,
      personal: lifecycle,
      duringOwnWrite: async (_root, write) => write(),
      resolveProjectRoot: assertVerifiedProjectRoot,
      // The project folder plays the personal canvas: the requested kind is given back, with the
      // path of canvas a in the project.
      resolveCanvasSource: async ({ storageKind }) => ({
        storageKind,
        rootPath: project,
        workflowFileName: 'a.kelpflow.json',
        primaryDigest: '',
      }),
      takeRunEvidence: () => async () => 'terminal',
    })
    // The emptied parent now becomes the target project. Its path also serves as the project id,
    // because resolveProjectRoot returns here what it is given.
    updateProjectFile(parent)
    const copied = await measureMemory(async () =>
      succeeded(await copies.copyPersonalToProject(undefined, { storageKind: 'personal', canvasId: 'a' }, parent)),
    )

    // Holds and memory are judged by their worst round, times by the median: rounds of 4, 9 and 5
    // seconds count as 5, while holds of 4, 9 and 5 ms count as 9.
    const most = (samples: readonly number[]) => Math.max(...samples)
    const time = (samples: readonly { readonly total: number }[]) => median(samples.map(({ total }) => total))
    const hold = { baseline: HOLD_BUDGET_MS, limit: 1 }
    const memory = { baseline: MEMORY_BUDGET_MIB, limit: 1, unit: 'MiB' }
    const bareWork = 'against its copies and hashes done bare'
    return [
      { name: `export of 1 GiB, ${bareWork}`, value: time(exported), baseline: time(bareExports), limit: 1.5 },
      { name: `import of 1 GiB, ${bareWork}`, value: time(imported), baseline: time(bareImports), limit: 1.5 },
      { name: 'export of 1 GiB: longest hold of the loop', value: most(exported.map((each) => each.hold)), ...hold },
      { name: 'import of 1 GiB: longest hold of the loop', value: most(imported.map((each) => each.hold)), ...hold },
      { name: 'export of 1 GiB: growth of memory', value: most(exported.map(({ grown }) => grown)), ...memory },
      { name: 'import of 1 GiB: growth of memory', value: most(imported.map(({ grown }) => grown)), ...memory },
      { name: 'copy of a canvas with one file of 1 GiB: growth of memory', value: copied.grown, ...memory },
      { name: 'copy of a canvas with one file of 1 GiB: longest hold of the loop', value: copied.hold, ...hold },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export default benchmark
