import { randomUUID } from 'node:crypto'
import { basename, join } from 'node:path'
import type { ImportedCanvasSummary } from '#shared/bridge/packages.ts'
import { WORKFLOW_FILE_SUFFIX, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { isIsoTime, orNull } from '#shared/kit/records.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { type ContentFileIdentity, stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import { replaceTextDurable } from '#main/platform/files/text-files.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { type CopiedClosureFile, verifyClosureFiles } from '../../references/closure-files.ts'
import { ordinalCompare, validatePortablePath } from '../../references/portable-paths.ts'
import { declaredReferences, validatePortableProjectClosurePaths } from '../closure/package-check.ts'
import { mergePortableReferenceKind } from '../closure/reference-locations.ts'
import { canonicalJson, LIMITS, type PortablePackageManifest, sha256 } from '../container/manifest.ts'
import { type PackageReadOptions, readPackageFile } from '../container/package-reader.ts'
import type { OnBytes } from '../container/package-writer.ts'
import { type JudgedPackage, nameFinalPlaces, type PackageSource, readPackagedCanvas } from './canvas-staging.ts'
import { createEntryWriter } from './entry-writer.ts'

// A project package may hold more canvases than fit in memory: each is taken up, used and let go in its turn.

type ProjectManifest = Extract<PortablePackageManifest, { readonly kind: 'project' }>

const METADATA_KEYS = ['createdAt', 'name', 'version', 'workflowFiles']

/** `onText` gets the entries that are texts, whole. */
function readProject(
  { path, descriptor }: PackageSource,
  onText: (path: string, kind: string, bytes: Buffer) => void,
  others: Omit<PackageReadOptions, 'descriptor' | 'materializeEntry'> = {},
): ProjectManifest {
  let chunks: Buffer[] = []
  const isText = (kind: string) => kind === 'workflow' || kind === 'project-metadata'
  const { manifest } = readPackageFile(path, {
    descriptor,
    onEntryStart(entry) {
      chunks = []
      if (!isText(entry.kind)) others.onEntryStart?.(entry)
      else if (Number(entry.byteLength) > LIMITS.materializedEntryBytes) {
        throw fileError('PORTABLE_MATERIALIZE_LIMIT_EXCEEDED')
      }
    },
    onEntryChunk(entry, chunk) {
      if (isText(entry.kind)) chunks.push(Buffer.from(chunk))
      else others.onEntryChunk?.(entry, chunk)
    },
    onEntryEnd(entry) {
      if (isText(entry.kind)) onText(entry.path, entry.kind, Buffer.concat(chunks))
      else others.onEntryEnd?.(entry)
    },
  })
  if (manifest.kind !== 'project') throw new Error('所选文件不是项目包。')
  return manifest
}

function assertMetadata(condition: unknown, sentence: string): asserts condition {
  if (!condition) throw fileError('PORTABLE_PROJECT_METADATA_INVALID', sentence)
}

export function validateProjectMetadata({ entry }: ProjectManifest, bytes: Uint8Array | undefined): void {
  const metadata = orNull(() => ({ parsed: JSON.parse(Buffer.from(bytes ?? []).toString()) as unknown }))
  assertMetadata(metadata, '项目包元数据无法解析。 ')
  const record = asRecord(metadata.parsed)
  const { createdAt, name, version, workflowFiles } = record
  assertMetadata(Object.keys(record).sort().join() === METADATA_KEYS.join(), '项目包元数据字段无效。 ')
  const isSound = version === 1 && typeof name === 'string' && Array.isArray(workflowFiles)
  assertMetadata(isSound, '项目包元数据内容无效。 ')
  assertMetadata(isIsoTime(createdAt) && createdAt.length === 24, '项目包时间不是规范 UTC 时间。 ')
  const isOfManifest = name === entry.name && JSON.stringify(workflowFiles) === JSON.stringify(entry.workflowPaths)
  assertMetadata(isOfManifest, '项目包元数据与清单不一致。 ')
}

export function judgeProjectPackage(source: PackageSource): JudgedPackage & { readonly packageId: string } {
  const declared = new Map<string, string>()
  let metadata: Buffer | undefined
  const manifest = readProject(source, (_path, kind, bytes) => {
    if (kind === 'project-metadata') metadata = bytes
    else {
      for (const [path, strongest] of declaredReferences([readPackagedCanvas(bytes)])) {
        declared.set(path, mergePortableReferenceKind(declared.get(path), strongest))
      }
    }
  })
  validateProjectMetadata(manifest, metadata)
  validatePortableProjectClosurePaths(declared, manifest, manifest.entry.workflowPaths)
  return {
    title: manifest.entry.name,
    packageId: manifest.packageId,
    totalBytes: Number(manifest.totalBytes),
    entryCount: manifest.entries.length,
    manifestDigest: sha256(canonicalJson(manifest)),
  }
}

export interface ProjectStagingRequest {
  readonly source: PackageSource
  readonly judged: ReturnType<typeof judgeProjectPackage>
  readonly stagingRoot: string
  readonly finalRoot: string
}

export interface StagedProject {
  readonly canvases: readonly ImportedCanvasSummary[]
  readonly files: readonly CopiedClosureFile[]
  /** The project's own record. */
  readonly marker: Pick<ContentFileIdentity, 'sha256' | 'size'>
  readonly projectDigest: string
}

export const importedRelativePath = (packageId: string, packagePath: string): string =>
  validatePortablePath(`.tessary/artifacts/imports/${packageId}/${packagePath.replace(/^files\//, '')}`)

/** One line for each canvas, for the project's record and for each file, by code points. */
export function projectDigest({ canvases, files, marker }: Omit<StagedProject, 'projectDigest'>): string {
  const workflows = new Map(canvases.map((canvas) => [canvas.workflowFileName, canvas.primaryDigest]))
  const assets = new Map(files.map((file) => [file.relativePath, file]))
  const names = (map: ReadonlyMap<string, unknown>) => [...map.keys()].sort(ordinalCompare)
  const lines = [
    ...names(workflows).map((name) => ['workflow', name, workflows.get(name)]),
    ['marker', marker.sha256, marker.size],
    ...names(assets).map((path) => ['asset', path, assets.get(path)!.sha256, assets.get(path)!.byteLength]),
  ]
  return sha256(lines.map((fields) => `${fields.join('\0')}\n`).join(''))
}

export function stageProjectPackage(request: ProjectStagingRequest, onBytes: OnBytes): StagedProject {
  const { source, judged, stagingRoot, finalRoot } = request
  const placeOf = (packagePath: string) => importedRelativePath(judged.packageId, packagePath)
  const files: CopiedClosureFile[] = []
  const canvases: ImportedCanvasSummary[] = []
  let writer: ReturnType<typeof createEntryWriter> | undefined

  function writeCanvas(bytes: Buffer): void {
    const clone = readPackagedCanvas(bytes)
    nameFinalPlaces(clone, (packagePath) => join(finalRoot, placeOf(packagePath)))
    const canvasId = randomUUID()
    const workflowFileName = canvasId + WORKFLOW_FILE_SUFFIX
    const header = { ...asRecord(clone.workflow), id: canvasId, fileName: workflowFileName, updatedAt: Date.now() }
    const draft = { ...asRecord(clone.draft), projectRoot: finalRoot }
    const payload = { version: 1, workflow: header, draft } as unknown as WorkflowPayload
    const { digest } = writeWorkflowPayloadDurable(stagingRoot, workflowFileName, payload, { createOnly: true })
    const title = asText(payload.workflow.title)
    canvases.push({ canvasId, title, workflowFileName, primaryDigest: digest })
  }

  function onText(_path: string, kind: string, bytes: Buffer): void {
    if (kind === 'workflow') writeCanvas(bytes)
  }

  try {
    const manifest = readProject(source, onText, {
      onEntryStart: (entry) => void (writer = createEntryWriter(stagingRoot, placeOf(entry.path), entry)),
      onEntryChunk(_entry, chunk) {
        writer?.write(chunk)
        onBytes(chunk.length)
      },
      onEntryEnd({ path, sha256: digest, byteLength }) {
        writer?.finish()
        writer = undefined
        files.push({ relativePath: placeOf(path), sha256: digest, byteLength: Number(byteLength) })
      },
    })
    if (sha256(canonicalJson(manifest)) !== judged.manifestDigest) throw fileError('PORTABLE_SOURCE_SNAPSHOT_CHANGED')
  } finally {
    writer?.close()
  }
  const time = new Date().toISOString()
  const { projectFilePath } = getProjectMemoryLayout(stagingRoot)
  const workflowFiles = canvases.map(({ workflowFileName }) => workflowFileName).sort()
  const marker = {
    version: 1,
    name: basename(finalRoot),
    projectPath: finalRoot,
    createdAt: time,
    updatedAt: time,
    workflowFiles,
  }
  replaceTextDurable(projectFilePath, prettyJson(marker))
  const { sha256: markerDigest, size } = stableFileIdentity(projectFilePath)
  const staged = { canvases, files, marker: { sha256: markerDigest, size } }
  return { ...staged, projectDigest: projectDigest(staged) }
}

export function verifyImportedProject(root: string, staged: StagedProject): true {
  const { projectFilePath } = getProjectMemoryLayout(root)
  const marker = stableFileIdentity(projectFilePath)
  if (marker.sha256 !== staged.marker.sha256) throw fileError('PORTABLE_RECOVERY_MARKER_INVALID')
  if (!orNull(() => verifyClosureFiles(root, staged.files))) throw fileError('PORTABLE_RECOVERY_CLOSURE_INVALID')
  for (const { workflowFileName, primaryDigest } of staged.canvases) {
    strictReadWorkflowFile(join(root, workflowFileName), primaryDigest)
  }
  if (projectDigest({ ...staged, marker }) !== staged.projectDigest)
    throw fileError('PORTABLE_RECOVERY_CLOSURE_INVALID')
  return true
}
