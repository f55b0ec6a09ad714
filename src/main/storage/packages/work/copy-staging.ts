import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { portableControlledActionValidators } from '#shared/registry/controlled-actions.ts'
import { asRecord } from '#shared/kit/values.ts'
import { getWorkflowFilePath, strictReadWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { createWorkflowPayloadDurable, writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { closureDigest, type CopiedClosureFile, copyClosureFiles } from '../../references/closure-files.ts'
import { canonicalFileReference, type KnownFiles, takeOwnerEvidence } from '../closure/file-reference.ts'
import { referenceLocations } from '../closure/reference-locations.ts'
import type { PortableFrameSource } from '../container/manifest.ts'
import type { OnBytes } from '../container/package-writer.ts'
import { nameFinalPlaces } from './canvas-staging.ts'

type FileSource = Extract<PortableFrameSource, { readonly sourcePath: string }>

export interface FileCopyRequest {
  readonly frames: readonly PortableFrameSource[]
  readonly sourceRoot: string
  readonly destinationRoot: string
  /** In the destination, instead of "files". */
  readonly folder: string
}

const placeIn = (folder: string, packagePath: string) => packagePath.replace(/^files/, folder)
const isFile = (frame: PortableFrameSource): frame is FileSource => frame.kind !== 'workflow' && 'sourcePath' in frame

export function copyFrames(request: FileCopyRequest, onBytes: OnBytes): readonly CopiedClosureFile[] {
  const { frames, sourceRoot, destinationRoot, folder } = request
  const items = frames
    .filter(isFile)
    .map((frame) => ({ ...frame, packagePath: frame.path, byteLength: Number(frame.byteLength) }))
  const targetRelativePath = ({ packagePath }: { readonly packagePath: string }) => placeIn(folder, packagePath)
  return copyClosureFiles({ destinationRoot, sourceRoot, items, targetRelativePath, onBytes }).copied
}

export interface CanvasCopyRequest {
  readonly frames: readonly PortableFrameSource[]
  /** Where it is written now, and where it will lie. */
  readonly writeRoot: string
  readonly finalRoot: string
  readonly folder: string
  readonly workflowId: string
  readonly workflowFileName: string
  readonly title: string
  /** In a project the name must be free; in a new canvas's own folder a blank file already has it. */
  readonly isNewName: boolean
}

/** Answers the digest of the canvas file. */
export function writeCopiedCanvas(request: CanvasCopyRequest): string {
  const { frames, writeRoot, finalRoot, folder, workflowId: id, workflowFileName: fileName, title, isNewName } = request
  const clone = asRecord(JSON.parse(readFileSync((frames[0] as FileSource).sourcePath, 'utf8')))
  nameFinalPlaces(clone, (packagePath) => join(finalRoot, placeIn(folder, packagePath)))
  const payload = {
    version: 1,
    workflow: { ...asRecord(clone.workflow), id, title, fileName, updatedAt: Date.now() },
    draft: { ...asRecord(clone.draft), projectRoot: finalRoot },
  } as unknown as WorkflowPayload
  return isNewName
    ? createWorkflowPayloadDurable(writeRoot, fileName, payload).digest
    : writeWorkflowPayloadDurable(writeRoot, fileName, payload, { createOnly: true }).digest
}

/** The digest that `readCopiedCanvas` finds once a canvas that names exactly these files stands in their root. */
export const copiedFilesDigest = (files: readonly CopiedClosureFile[]): string =>
  closureDigest(files.map(({ relativePath: packagePath, ...file }) => ({ ...file, packagePath })))

export interface CopiedCanvas {
  readonly workflow: WorkflowPayload['workflow']
  readonly primaryDigest: string
  /** Of the files that the canvas names, by their places in the root. */
  readonly closureDigest: string
}

/** Every file is read whole; one that is missing or lies elsewhere fails it. */
export function readCopiedCanvas(rootPath: string, workflowFileName: string, expectedDigest = ''): CopiedCanvas {
  const filePath = getWorkflowFilePath(rootPath, workflowFileName)
  const { payload, digest: primaryDigest } = strictReadWorkflowFile(filePath, expectedDigest)
  const owner = takeOwnerEvidence(rootPath)
  const knownFiles: KnownFiles = new Map()
  const files = new Map<string, CopiedClosureFile>()
  for (const { object, key, jsonPath } of referenceLocations(payload, portableControlledActionValidators)) {
    const file = canonicalFileReference(owner, object[key], jsonPath, { knownFiles })
    const { identityKey, sourceRelativePath: relativePath, byteLength, sha256 } = file
    files.set(identityKey, { relativePath, byteLength, sha256 })
  }
  return { workflow: payload.workflow, primaryDigest, closureDigest: copiedFilesDigest([...files.values()]) }
}
