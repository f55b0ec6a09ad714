/*
 * Turns a canvas package into the files of a new canvas, and checks both the package and the
 * result. Judging reads the package through an open descriptor, checks its canvas against the
 * manifest and answers with a digest of that manifest; staging reads the source again and accepts
 * it only under the same digest. Staging writes the other entries to disk as they stream by but
 * holds the canvas in memory, because its references must be rewritten before it is saved.
 * Verification then works on the final folder, with the file list and canvas digest that staging
 * returned.
 */
import { readdirSync } from 'node:fs'
import { join, relative, resolve, sep } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { readStoredCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { portableControlledActionValidators } from '#shared/registry/controlled-actions.ts'
import {
  type MutableRecord,
  validateAndCloneWorkflowPayload,
} from '#shared/registry/portable-canvas-schema-registry.ts'
import { asRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { type CopiedClosureFile, verifyClosureFiles } from '../../references/closure-files.ts'
import { validatePortableClosure } from '../closure/package-check.ts'
import { referenceLocations } from '../closure/reference-locations.ts'
import { canonicalJson, type PortablePackageManifest, sha256 } from '../container/manifest.ts'
import type { OnBytes } from '../container/package-writer.ts'
import { readPackageFile } from '../container/package-reader.ts'
import { createEntryWriter } from './entry-writer.ts'

// Reads a package twice: first to judge it as a whole, then to lay its files where a new canvas is being made.

export interface PackageSource {
  readonly path: string
  readonly descriptor: number
}

const titleOf = (manifest: PortablePackageManifest) =>
  manifest.kind === 'canvas' ? manifest.entry.title : manifest.entry.name

/** Throws for a canvas of which the document would drop a node. */
export function readPackagedCanvas(bytes: Uint8Array): MutableRecord {
  // Fatal decoding makes invalid UTF-8 throw. Without it, broken bytes would turn into replacement
  // characters and slip into the canvas's texts.
  const clone = validateAndCloneWorkflowPayload(
    JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)),
    portableControlledActionValidators,
  )
  // A canvas can pass the schema above and still hold nodes that the draft reader refuses, so the
  // draft is read here as well, just to learn of them.
  const { refusedNodes } = readStoredCanvasDraft(asRecord(clone.draft).v2Canvas)
  if (refusedNodes.length > 0) throw fileError('PORTABLE_GRAPH_REFERENCE_INVALID')
  return clone
}

function readCanvasPackage({ path, descriptor }: PackageSource) {
  const { manifest, entries } = readPackageFile(path, {
    descriptor,
    // Only the canvas is wanted in memory. The other entries may be large, and the closure check
    // below works from the manifest.
    materializeEntry: ({ kind }) => kind === 'workflow',
  })
  if (manifest.kind !== 'canvas') throw new Error('所选文件不是画布包。')
  const entry = entries.find(({ path: entryPath }) => entryPath === manifest.entry.workflowPath)
  // An entry without bytes counts as missing too, as when `workflowPath` names an entry whose kind
  // is not `workflow`.
  if (!entry?.bytes) throw new Error('画布包缺少入口画布。')
  const clone = readPackagedCanvas(entry.bytes)
  validatePortableClosure(clone, manifest, entry.path)
  return { manifest, clone }
}

export interface JudgedPackage {
  readonly title: string
  readonly totalBytes: number
  readonly entryCount: number
  /** Of the manifest: a second read must find the same one. */
  readonly manifestDigest: string
}

export function judgeCanvasPackage(source: PackageSource): JudgedPackage {
  const { manifest } = readCanvasPackage(source)
  return {
    title: titleOf(manifest),
    totalBytes: Number(manifest.totalBytes),
    entryCount: manifest.entries.length,
    manifestDigest: sha256(canonicalJson(manifest)),
  }
}

export interface CanvasStagingRequest {
  readonly source: PackageSource
  readonly manifestDigest: string
  readonly stagingRoot: string
  readonly finalRoot: string
  readonly workflowFileName: string
  readonly workflowId: string
  readonly title: string
}

export interface StagedPackage {
  readonly files: readonly CopiedClosureFile[]
  /**
   * Digest of the canvas file as it was written, with its new id and paths, so it differs from the
   * digest of the entry in the package.
   */
  readonly primaryDigest: string
}

/** A page loads only absolute paths, so the references name the files where they will finally lie. */
export function nameFinalPlaces(payload: unknown, placeOf: (packagePath: string) => string): void {
  // Changes the payload in place. With a final root of `/canvases/x`, `files/a.png` becomes
  // `/canvases/x/files/a.png`.
  for (const { object, key } of referenceLocations(payload)) {
    const value = object[key]
    // An empty reference stays empty; resolved against a root it would name the root folder
    // itself.
    if (typeof value === 'string' && value !== '') object[key] = placeOf(value)
  }
}

export function stageCanvasPackage(request: CanvasStagingRequest, onBytes: OnBytes): StagedPackage {
  const { source, manifestDigest, stagingRoot, finalRoot, workflowFileName, workflowId, title } = request
  const files: CopiedClosureFile[] = []
  // Held outside the callbacks so that `finally` can close a half-written file when the read
  // throws.
  let writer: ReturnType<typeof createEntryWriter> | undefined
  let workflow: Buffer[] = []
  try {
    const { manifest } = readPackageFile(source.path, {
      descriptor: source.descriptor,
      onEntryStart(entry) {
        // File entries leave the buffer alone: the canvas may come before them in the stream and
        // is needed only after the read.
        workflow = entry.kind === 'workflow' ? [] : workflow
        if (entry.kind !== 'workflow') writer = createEntryWriter(stagingRoot, entry.path, entry)
      },
      onEntryChunk(entry, chunk) {
        // `Buffer.from` copies the chunk, so the collected canvas stays right even if the reader
        // uses its buffer again.
        if (entry.kind === 'workflow') workflow.push(Buffer.from(chunk))
        else writer?.write(chunk)
        onBytes(chunk.length)
      },
      onEntryEnd({ path: relativePath, sha256: digest, byteLength, kind }) {
        if (kind === 'workflow') return
        writer?.finish()
        // Cleared only after `finish` succeeds. If that throws, the writer is still set and
        // `finally` closes it.
        writer = undefined
        files.push({ relativePath, sha256: digest, byteLength: Number(byteLength) })
      },
    })
    // This can be checked only after the whole read, so the files are already on disk when it
    // throws, and this function leaves them there.
    if (sha256(canonicalJson(manifest)) !== manifestDigest) throw fileError('PORTABLE_SOURCE_SNAPSHOT_CHANGED')
  } finally {
    writer?.close()
  }
  const clone = readPackagedCanvas(Buffer.concat(workflow))
  // The canvas is written under `stagingRoot` but names files under `finalRoot`, so its references
  // hold only once the files stand there.
  nameFinalPlaces(clone, (packagePath) => resolve(finalRoot, packagePath))
  // Id, title and file name of the request replace those of the package because they follow the
  // spread; the other fields of the canvas travel on.
  const payload = {
    version: 1,
    workflow: { ...asRecord(clone.workflow), id: workflowId, title, fileName: workflowFileName, updatedAt: Date.now() },
    draft: { ...asRecord(clone.draft), projectRoot: finalRoot },
  } as unknown as WorkflowPayload
  const { digest } = writeWorkflowPayloadDurable(stagingRoot, workflowFileName, payload, { createOnly: true })
  return { files, primaryDigest: digest }
}

export interface CommittedPackage extends StagedPackage {
  readonly finalRoot: string
  readonly workflowFileName: string
  readonly transactionId: string
}

/** Everything that a new personal canvas may hold; all of it are relative paths. */
export const personalAllowedFiles = ({ files, workflowFileName, transactionId }: CommittedPackage): string[] => [
  ...files.map(({ relativePath }) => relativePath),
  workflowFileName,
  `.tessary/backups/workflows/${workflowFileName}.bak`,
  `.tessary/backups/workflows/${workflowFileName}.bak.verified.json`,
  '.tessary/project.json',
  '.tessary/managed-canvas.json',
  `.tessary/transactions/${transactionId}.json`,
]

/** Nothing but ordinary folders, and the files that were written. */
function assertEntrySet(rootPath: string, allowed: readonly string[]): void {
  // The recursive listing reports links instead of following them, so a link is caught here and
  // its target is not walked.
  const entries = readdirSync(rootPath, { recursive: true, withFileTypes: true })
  for (const entry of entries) {
    if (entry.isSymbolicLink()) throw fileError('PORTABLE_STAGING_REPARSE_DETECTED')
    // Allowed names use forward slashes, so `files\a.png` on Windows has to be compared as
    // `files/a.png`.
    const relativePath = relative(rootPath, join(entry.parentPath, entry.name)).split(sep).join('/')
    // Folders pass under any name, and an allowed file that is absent goes unnoticed here, since
    // some of the allowed files are optional to this check.
    if (!entry.isDirectory() && !allowed.includes(relativePath)) throw fileError('PORTABLE_STAGING_ENTRY_SET_CHANGED')
  }
}

/**
 * Answers `true` or throws. The listing comes first, so an unexpected file or link fails before
 * any content is read.
 */
export function verifyStagedPackage(committed: CommittedPackage): true {
  const { finalRoot, workflowFileName, files, primaryDigest } = committed
  assertEntrySet(finalRoot, personalAllowedFiles(committed))
  verifyClosureFiles(finalRoot, files)
  strictReadWorkflowFile(join(finalRoot, workflowFileName), primaryDigest)
  return true
}
