/*
 * Checks the rules for exporting a project, for the age of run evidence, for package metadata and
 * for the project digest. Real folders are written to a temporary place and then damaged or
 * changed one way at a time, and the refusals are compared by their sentences. The export test
 * drives the real export code with its own capability store and committer, while the evidence test
 * moves a clock by hand.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { succeeded } from '../../personal/testing.ts'
import { putFile, testCanvas } from '../../projects/testing.ts'
import { exportPackage } from '../canvas/canvas-export.ts'
import { createCapabilityStore } from '../capabilities.ts'
import { createExportCommitter } from '../transactions/export-commit.ts'
import { createPackageWork } from '../work/package-work.ts'
import { projectDigest, validateProjectMetadata } from '../work/project-staging.ts'
import { createPortableProjectRunEvidenceBroker } from './run-evidence.ts'
import { exactProjectWorkflowFiles } from './workflow-set.ts'

/**
 * In code unit order `B` comes before `a`. Lists given as `[A, B]` are therefore unsorted, and an
 * answer of `[B, A]` shows that sorting took place.
 */
const [B, A] = ['B.kelpflow.json', 'a.kelpflow.json']

/**
 * Writes a folder with both canvases and a marker. The default marker agrees with the folder, so a
 * test passes its own only to make them differ.
 */
function createProject(marker: object = { version: 1, name: '短片', workflowFiles: [A, B] }): string {
  const root = join(temporaryFolder(), '短片')
  for (const name of [A, B]) putFile(join(root, name), testCanvas(name[0]))
  putFile(join(root, '.tessary/project.json'), marker)
  return root
}

it('the page, the folder and the record of a project have to agree on its canvases', () => {
  expect(exactProjectWorkflowFiles(createProject(), [A, B])).toEqual([B, A])
  // Without a list from the page, and with a marker that names no canvases, the folder alone
  // decides. An empty project name does not matter here.
  expect(exactProjectWorkflowFiles(createProject({ version: 1, name: '' }))).toEqual([B, A])
})

// Each row holds the expected sentence, a change to the folder and, optionally, a marker to start
// with. Rows whose fault lies in the marker leave the folder as it is.
it.each<[string, (root: string) => unknown, object?]>([
  ['项目画布清单已经变化。 ', (root) => putFile(join(root, 'c.kelpflow.json'), '')],
  ['项目标记与画布主文件不一致。 ', () => {}, { version: 1, name: '短片', workflowFiles: [] }],
  ['项目标记无效。 ', () => {}, { version: 2, name: '短片' }],
  ['项目文件无法解析。 ', (root) => putFile(join(root, '.tessary/project.json'), '{')],
  ['项目画布主文件不是普通文件。 ', (root) => mkdirSync(join(root, 'c.kelpflow.json'))],
  ['个人画布根不能作为项目包来源。 ', (root) => putFile(join(root, '.tessary/managed-canvas.json'), '{}')],
  ['项目没有可导出的画布。 ', (root) => [A, B].forEach((name) => rmSync(join(root, name)))],
])('no project is exported: %s', (sentence, change, marker) => {
  // A row without a marker passes undefined, which brings in the default one.
  const root = createProject(marker)
  change(root)
  expect(() => exactProjectWorkflowFiles(root, [A, B])).toThrow(sentence)
})

it('a project that cannot be exported names the canvas, the node and the file', async () => {
  const root = createProject()
  // The node points at a picture that is not created in the folder, so the export has a missing
  // file to report.
  const v2Canvas = testDraft({ nodes: [testNode('material', 'node', { data: { filePath: join(root, '海.png') } })] })
  putFile(join(root, A), testCanvas('a', { v2Canvas }))
  const capabilities = createCapabilityStore()
  const startWork = createPackageWork()
  const userDataPath = temporaryFolder()
  const committer = createExportCommitter({ userDataPath, kind: 'project-export', startWork })
  const source = { kind: 'project', rootPath: root, workflowFileNames: [B, A], storageKind: 'project' } as const
  const needs = { userDataPath, capabilities, committer, startWork }
  // The runs count as finished here, so a refusal comes from the files and not from run evidence.
  const preflight = async () => 'terminal' as const
  // Each attempt issues its own output capability, so the second does not depend on the one handed
  // to the first.
  const exportIt = () => {
    const canonicalPath = join(userDataPath, 'a.tessary')
    const outputCapabilityId = capabilities.issue({ kind: 'export-target', canonicalPath })
    return exportPackage(needs, { ...source, outputCapabilityId, preflight })
  }
  expect(await exportIt()).toMatchObject({
    status: 'write-failed',
    error: '画布“画布 a”，节点“node.png”，文件“海.png”：画布使用的文件已经不在原位置。',
  })
  // The picture is still missing, yet the answer now names this canvas: an unreadable canvas file
  // is reported ahead of a missing material.
  putFile(join(root, B), '{')
  expect(await exportIt()).toMatchObject({ error: `画布文件“${B}”无法读取，请修复或移走这个文件后重试。` })
})

// The age of a report counts up to the preflight, and the reading time after it does not. In the
// first row the report is made at 1, the preflight at 15001 and the verdict at 75001, which is
// still `terminal`. One millisecond more before the preflight gives `state-unverified`.
it.each([
  ['terminal', 'takes long to read', 15_000, 60_000],
  ['state-unverified', 'was reported on long ago', 15_001, 0],
])('the runs of a project are %s when it %s', async (status, _when, age, readingTime) => {
  const root = createProject()
  let time = 1
  const capabilities = createCapabilityStore()
  const assertVerifiedProjectRoot = (path: string) => path
  const evidence = createPortableProjectRunEvidenceBroker({ assertVerifiedProjectRoot, capabilities, now: () => time })
  const sourceCapabilityId = capabilities.issue({ kind: 'project-source', canonicalPath: root })
  const states = { renderer: 'terminal', removal: 'terminal', assistant: 'terminal', ownerEpoch: 'a' }
  const revisions = { rendererRevision: 1, removalRevision: 1, assistantRevision: 1 }
  const page = { sourceCapabilityId, rendererSessionId: randomUUID() }
  const report = succeeded(evidence.report({ ...page, ...states, ...revisions, workflowFileName: A }))
  time += age
  const source = capabilities.consume(sourceCapabilityId, 'project-source')
  // The preflight has to be taken before the clock moves on, since that moment is the one compared
  // with the report.
  const judge = evidence.preflight(source, { [A]: report.evidenceToken })
  time += readingTime
  expect(await judge('terminal', report.primaryDigest, A)).toBe(status)
})

const METADATA = {
  createdAt: '2024-05-01T08:30:00.000Z',
  name: '短片',
  version: 1,
  workflowFiles: ['workflows/a.json'],
}

// Each row departs from the good metadata in one respect. The time without `.000` is valid ISO
// 8601 but not the one accepted spelling, and `长片` is well formed but differs from the manifest.
it.each<[string, unknown]>([
  ['项目包元数据无法解析。 ', undefined],
  ['项目包元数据字段无效。 ', { ...METADATA, more: 1 }],
  ['项目包元数据内容无效。 ', { ...METADATA, version: 2 }],
  ['项目包时间不是规范 UTC 时间。 ', { ...METADATA, createdAt: '2024-05-01T08:30:00Z' }],
  ['项目包元数据与清单不一致。 ', { ...METADATA, name: '长片' }],
])('a package is refused: %s', (sentence, metadata) => {
  const manifest = { entry: { name: '短片', workflowPaths: METADATA.workflowFiles } } as never
  // `JSON.stringify(undefined)` returns undefined, so the first row becomes an empty buffer, which
  // is not JSON.
  const check = (value: unknown) => () => validateProjectMetadata(manifest, Buffer.from(JSON.stringify(value) ?? ''))
  // The unchanged metadata has to pass first, otherwise a refusal below would prove nothing about
  // the change.
  expect(check(METADATA)).not.toThrow()
  expect(check(metadata)).toThrow(sentence)
})

it('a project has the digest of its canvases, its record and its files', () => {
  const [one, two] = ['1'.repeat(64), '2'.repeat(64)]
  const canvasOf = (workflowFileName: string, primaryDigest: string) => ({
    canvasId: '',
    title: '',
    workflowFileName,
    primaryDigest,
  })
  const digest = projectDigest({
    canvases: [canvasOf('b', two), canvasOf('a', one)],
    marker: { sha256: one, size: '5' },
    files: [{ relativePath: 'x/y.png', sha256: two, byteLength: 7 }],
  })
  // A fixed value, so a change in what is hashed, or in its order or layout, shows up here even if
  // the function still agrees with itself.
  expect(digest).toBe('e01818639a0cb0ac119db204ab548bd34c584f4734e63eed734f573bf95ad215')
})
