/*
 * Packs a project's diagnostic records into one zip inside the project's own diagnostics folder.
 * The export copies the chosen folders to a temporary staging folder, adds a manifest and a
 * readme, zips the result and removes the staging folder whether or not this succeeded.
 * projectDiagnosticsFolder makes and checks the places in the project, and it must run first
 * because the archive is written there. The work is synchronous throughout.
 */
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { arch, platform, release, tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { assertLifecycleManagedLayout } from '#main/storage/projects/managed-paths.ts'
import { ensureProjectMemory } from '#main/storage/projects/metadata-folder.ts'
import { createZipFromFolder } from '../archives/zip.ts'
import { type CategoryFolder, DIAGNOSTICS_FOLDER } from './developer-store.ts'

const PRODUCT = 'Tessary Hub'
/**
 * Only these folders are packed. `exports` is not among them, so earlier archives do not end up
 * inside a new one.
 */
const DIAGNOSTIC_FOLDERS: readonly CategoryFolder[] = [
  'generation-traces',
  'runs',
  'agent-chat',
  'renderer',
  'canvas-snapshots',
]
/**
 * Holds lower-case names with their dot, the form that `extname` gives once lowered.
 */
const BLOCKED_DIAGNOSTIC_EXTENSIONS = new Set(
  'aac avi flac gif jpeg jpg m4a mkv mov mp3 mp4 ogg png wav webm webp'.split(' ').map((name) => `.${name}`),
)

const README = [
  'Tessary Hub诊断包',
  '',
  '请把这个 zip 文件发给管理员排查问题。',
  '里面包含最近的生成链路、节点运行和助手对话诊断，不包含登录 token。',
  '',
  '优先查看 generation-traces 里的 summary.md 和 trace.json。',
  '助手记忆排查优先查看 agent-chat 里的 memory-diagnostics.md、memory-references.md 和 memory-candidates.md。',
  '助手 Skill 调度排查优先查看 agent-chat 里的 skill-dispatch.md。',
  '界面卡死、白屏或按钮无响应优先查看 renderer；画布串图、错位或节点没刷新优先查看 canvas-snapshots。',
].join('\n')

export interface ProjectExportNeeds {
  readonly application: Pick<HostApplication, 'versions'>
  readonly appVersion: string
}

/**
 * Uses local time, and adds 1 because months count from 0: 2 March 2024 at 09:05:07 gives
 * "20240302-090507".
 */
function dateStamp(moment: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [moment.getFullYear(), moment.getMonth() + 1, moment.getDate()].map(two).join('')
  return `${day}-${[moment.getHours(), moment.getMinutes(), moment.getSeconds()].map(two).join('')}`
}

/** Never media, and neither links nor what they lead to. */
function copyDirectory(source: string, target: string): void {
  cpSync(source, target, {
    recursive: true,
    preserveTimestamps: true,
    // Called for the source itself and for each entry below it; refusing a folder skips its
    // contents. `lstatSync` looks at a link and not at its target, so a link is neither folder nor
    // file here and is left out.
    filter(path) {
      const entry = lstatSync(path)
      return entry.isDirectory() || (entry.isFile() && !BLOCKED_DIAGNOSTIC_EXTENSIONS.has(extname(path).toLowerCase()))
    },
  })
}

/**
 * Counts direct subfolders, so loose files do not count. A folder that is missing or cannot be
 * read gives 0 and does not stop the export.
 */
function countFolders(folder: string): number {
  try {
    return readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory()).length
  } catch {
    return 0
  }
}

/** The folder is made when it is missing; one that leads elsewhere is refused. */
export function projectDiagnosticsFolder(projectFolder: string, ...below: readonly string[]): string {
  // The layout check comes before the calls that create folders, so a refused project is left as
  // it was.
  assertLifecycleManagedLayout(projectFolder)
  const folder = join(ensureProjectMemory(projectFolder).metaPath, DIAGNOSTICS_FOLDER, ...below)
  ensureScopedDirectory(projectFolder, folder)
  return folder
}

/**
 * Removes what was written of a failed archive, so that no broken zip stays among the exports,
 * then passes the original error on.
 */
function writePackage(archivePath: string, packageFolder: string): void {
  try {
    createZipFromFolder(packageFolder, archivePath)
  } catch (error) {
    rmSync(archivePath, { force: true })
    throw error
  }
}

/** For a caller that holds the project's gate. */
export function exportProjectDiagnostics({ application, appVersion }: ProjectExportNeeds, projectFolderPath: string) {
  const diagnosticsPath = projectDiagnosticsFolder(projectFolderPath)
  const exportsFolder = projectDiagnosticsFolder(projectFolderPath, 'exports')
  // One moment serves both the name and the manifest, but the name shows local time and
  // `exportedAt` shows UTC, so their hours can differ.
  const now = new Date()
  const exportedAt = now.toISOString()
  const packageName = `${PRODUCT}诊断包-${dateStamp(now)}`
  const zipPath = join(exportsFolder, `${packageName}.zip`)
  const stagingRoot = mkdtempSync(join(tmpdir(), 'tessary-diagnostics-'))
  try {
    // The package name is also the name of the staged folder, because it becomes the top folder
    // inside the zip.
    const staging = join(stagingRoot, packageName)
    mkdirSync(staging)
    // A listed folder that does not exist is no error; the manifest records it as false.
    const included = DIAGNOSTIC_FOLDERS.map((folder) => {
      const source = join(diagnosticsPath, folder)
      const exists = existsSync(source)
      if (exists) copyDirectory(source, join(staging, folder))
      return [folder, exists] as const
    })
    // Counted in the project's folders, not in the staged copy.
    const countIn = (folder: CategoryFolder) => countFolders(join(diagnosticsPath, folder))
    const counts = {
      agentChatCount: countIn('agent-chat'),
      canvasSnapshotCount: countIn('canvas-snapshots'),
      generationTraceCount: countIn('generation-traces'),
      rendererEventCount: countIn('renderer'),
      runCount: countIn('runs'),
    }
    const manifest = {
      app: { name: PRODUCT, version: appVersion },
      diagnostics: counts,
      exportedAt,
      includedFolders: Object.fromEntries(included),
      projectFolderPath,
      runtime: { arch: arch(), ...application.versions(), platform: platform(), release: release() },
      version: 1,
    }
    // Both files must be written before zipping, since the archive takes in what is staged at that
    // point.
    writeFileSync(join(staging, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)
    writeFileSync(join(staging, 'README.txt'), README)
    writePackage(zipPath, staging)
    const { canvasSnapshotCount, generationTraceCount, rendererEventCount } = counts
    return {
      ok: true as const,
      diagnosticsPath,
      exportedAt,
      canvasSnapshotCount,
      generationTraceCount,
      rendererEventCount,
      sizeBytes: statSync(zipPath).size,
      zipPath,
    }
  } finally {
    // Runs after a failure as well, so copies of the records do not stay in the temporary folder.
    rmSync(stagingRoot, { recursive: true, force: true })
  }
}
