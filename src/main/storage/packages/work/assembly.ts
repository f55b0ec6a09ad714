import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { portableControlledActionValidators } from '#shared/registry/controlled-actions.ts'
import type { MutableRecord } from '#shared/registry/portable-canvas-schema-registry.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { linkStatus } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { writeTextExclusive } from '#main/platform/files/text-files.ts'
import { movedPayload, projectRelocatedPayload } from '../../projects/roots/relocated-payload.ts'
import { inspectMainDiskRunEvidence, type RunState } from '../../references/run-preflight.ts'
import { declaredReferences, type ReferencedPaths } from '../closure/package-check.ts'
import { createClosureCollector, nameInPackage } from '../closure/reference-closure.ts'
import { mergePortableReferenceKind } from '../closure/reference-locations.ts'
import { LIMITS, type PackageKind, type PortableFrameSource, sha256 } from '../container/manifest.ts'
import type { OnBytes } from '../container/package-writer.ts'
import { readPackagedCanvas } from './canvas-staging.ts'
import { readNamedCanvas } from './project-canvases.ts'

// Turns the canvases of an owner into the entries of a package. Their texts were copied when they were read, so that
// the owner is free while large files are hashed.

/** Below the folder that an import gives the files, a path grows by so much. */
const IMPORT_PATH_GROWTH = 58
const MAX_PATH = 1_024

export interface CanvasSnapshot {
  readonly digest: string
  readonly disk: RunState
  readonly title: string
}

export interface CanvasOwner {
  readonly rootPath: string
  readonly storageKind: 'personal' | 'project'
  /** Where a project lay before. */
  readonly earlierRoots?: readonly string[]
}

/** `copyPath` is new. The copy names the files where they are now, as a page does when the folder has moved. */
export function snapshotCanvas(
  filePath: string,
  expectedDigest: string,
  copyPath: string,
  { rootPath, storageKind, earlierRoots = [] }: CanvasOwner,
): CanvasSnapshot {
  const { digest, payload, raw } = readNamedCanvas(filePath, expectedDigest)
  const present =
    storageKind === 'project'
      ? projectRelocatedPayload(payload, rootPath, earlierRoots)
      : movedPayload(payload, rootPath)
  writeTextExclusive(copyPath, present === payload ? raw : prettyJson(present))
  return { digest, disk: inspectMainDiskRunEvidence(payload), title: String(payload.workflow.title ?? '') }
}

export interface AssemblyRequest {
  /** A copy is never packed, so its canvas may be of any size. */
  readonly kind: PackageKind | 'copy'
  readonly ownerRoot: string
  readonly storageKind: 'personal' | 'project'
  readonly assemblyRoot: string
  /** Copies of the canvas files, in the order of their file names. */
  readonly canvasPaths: readonly string[]
}

export interface Assembly {
  readonly frames: readonly PortableFrameSource[]
  readonly titles: readonly string[]
  /** As an import will find them. */
  readonly referencedPaths: ReferencedPaths
}

function stageCanvas(
  { assemblyRoot, kind }: AssemblyRequest,
  clone: MutableRecord,
  entryPath: string,
): PortableFrameSource {
  const text = prettyJson(clone)
  const bytes = Buffer.from(text)
  // No import could read it.
  const isTooLarge = kind !== 'copy' && bytes.length > LIMITS.materializedEntryBytes
  if (isTooLarge) throw fileError('PORTABLE_MATERIALIZE_LIMIT_EXCEEDED')
  const sourcePath = join(assemblyRoot, entryPath)
  writeTextExclusive(sourcePath, text)
  const { dev, ino } = linkStatus(sourcePath)
  return {
    path: entryPath,
    kind: 'workflow',
    contentType: 'application/json',
    sourcePath,
    sourceIdentityKey: `${dev}:${ino}`,
    byteLength: String(bytes.length),
    sha256: sha256(bytes),
  }
}

/** The user hears which of the canvases it was. */
function naming<Value>(canvasPath: string, step: () => Value): Value {
  try {
    return step()
  } catch (error) {
    throw Object.assign(error as Error, { canvasPath })
  }
}

export function assembleCanvases(request: AssemblyRequest, onBytes: OnBytes): Assembly {
  const { kind, ownerRoot, storageKind, assemblyRoot, canvasPaths } = request
  const collector = createClosureCollector({
    ownerRoot,
    storageKind,
    fileReferenceOptions: { onBytes },
    ...portableControlledActionValidators,
  })
  mkdirSync(join(assemblyRoot, 'workflows'), { recursive: true })
  const referencedPaths = new Map<string, string>()
  /** Whoever receives the canvas has to be able to read it. */
  function noteReferences(clone: MutableRecord): void {
    const travelled = readPackagedCanvas(Buffer.from(JSON.stringify(clone)))
    for (const [path, strongest] of declaredReferences([travelled])) {
      referencedPaths.set(path, mergePortableReferenceKind(referencedPaths.get(path), strongest))
    }
  }
  const canvases = canvasPaths.map((path, index) =>
    naming(path, () => {
      const clone = collector.add(JSON.parse(readFileSync(path, 'utf8')))
      const { id, title } = nameInPackage(clone, index + 1)
      noteReferences(clone)
      const entryPath = `workflows/${kind === 'canvas' ? 'canvas' : id}.json`
      return { title, frame: stageCanvas(request, clone, entryPath) }
    }),
  )
  const files = collector.items().map((item): PortableFrameSource => ({
    path: item.packagePath,
    kind: item.kind,
    sourcePath: item.sourcePath,
    sourceIdentityKey: item.sourceIdentityKey,
    byteLength: String(item.byteLength),
    sha256: item.sha256,
  }))
  if (kind === 'project' && files.some(({ path }) => path.length + IMPORT_PATH_GROWTH > MAX_PATH)) {
    throw fileError('PORTABLE_PATH_LIMIT_EXCEEDED')
  }
  const frames = [...canvases.map(({ frame }) => frame), ...files]
  return { frames, titles: canvases.map(({ title }) => title), referencedPaths }
}
