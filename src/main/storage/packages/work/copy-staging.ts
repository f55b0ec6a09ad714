import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createWorkflowPayloadDurable, writeWorkflowPayloadDurable } from '../../projects/canvases/verified-write.ts'
import { type CopiedClosureFile, copyClosureFiles } from '../../references/closure-files.ts'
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
