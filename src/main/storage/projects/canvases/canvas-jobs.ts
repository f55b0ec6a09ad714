import { statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { sha256 } from '#primitives'
import { asRecord, asText, finiteOr, type UnknownRecord } from '#shared/kit/values.ts'
import {
  UNTITLED_CANVAS,
  WORKFLOW_FILE_SUFFIX,
  type WorkflowHeader,
  type WorkflowPayload,
  type WorkflowSummary,
} from '#shared/bridge/workflow-payload.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import type { FileContent } from '#main/platform/files/atomic-publish.ts'
import { readJsonOrNull, replaceTextDurable } from '#main/platform/files/text-files.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import { ensureWorkflowMemory } from '../memory-files.ts'
import { ensureProjectMemory, refreshProjectRecord, updateProjectFile } from '../metadata-folder.ts'
import { movedPayload, projectRelocatedPayload } from '../roots/relocated-payload.ts'
import { workflowPayloadHasPersistedActivity } from './canvas-activity.ts'
import {
  assertWorkflowShape,
  getWorkflowFilePath,
  openStrictWorkflowFile,
  readJsonObjectOrThrow,
  readWorkflowPayload,
  strictReadWorkflowFile,
  workflowIdFromPayload,
} from './canvas-file.ts'
import { packCanvas, type PackedCanvas } from './packed-canvas.ts'
import { PAYLOAD_MUTATIONS, type PayloadMutationName } from './payload-mutations.ts'

// The work whose cost grows with a canvas, or that waits for the disk. It runs the same in either thread, and no
// job answers a parsed draft: copying one between threads would cost as much as parsing it.

export type StorageKind = 'project' | 'personal'

/** A canvas in its stored form. */
export interface CanvasText {
  readonly content: FileContent
  readonly digest: string
  readonly header: WorkflowHeader
}

/** A strict read without the draft. */
export interface CanvasEvidence {
  readonly digest: string
  readonly identity: FileIdentity
  readonly payload: Pick<WorkflowPayload, 'workflow'>
}

export interface CanvasPlace {
  readonly root: string
  readonly earlierRoots: readonly string[]
}

export interface CanvasReading extends Pick<CanvasText, 'digest' | 'header'>, PackedCanvas {
  readonly identity: FileIdentity
}

/** A payload that the strict reader would refuse never reaches the disk. */
export function serializeCanvas(payload: unknown): CanvasText & { readonly content: string } {
  const header = assertWorkflowShape(payload).workflow
  const content = prettyJson(payload)
  return { content, digest: sha256(content), header }
}

const asBytes = (text: string) => new TextEncoder().encode(text)

/** `header` and `draft` replace members of the payload's own; `baseHeader` fills what its header lacks. */
type Replacing = Readonly<Partial<Record<'baseHeader' | 'header' | 'draft', object>>>

/** `json` is a text, or its UTF-16 units. */
function encodeCanvas(json: FileContent, replacing: Replacing = {}) {
  const text =
    typeof json === 'string' ? json : Buffer.from(json.buffer, json.byteOffset, json.length).toString('utf16le')
  const payload = assertWorkflowShape(JSON.parse(text))
  const { content, digest, header } = serializeCanvas({
    ...payload,
    workflow: { ...replacing.baseHeader, ...payload.workflow, ...replacing.header },
    draft: { ...payload.draft, ...replacing.draft },
  })
  return { content: asBytes(content), digest, header }
}

/** The canvas file as it is on disk with one change, still to be saved. */
function changeCanvas(filePath: string, change: PayloadMutationName, request: UnknownRecord) {
  const text = serializeCanvas(PAYLOAD_MUTATIONS[change](strictReadWorkflowFile(filePath).payload, request))
  return { ...text, content: asBytes(text.content) }
}

/** The canvas as it has to be in `root`, after its folder was moved there. */
function moveCanvas(filePath: string, root: string) {
  const text = serializeCanvas(movedPayload(strictReadWorkflowFile(filePath).payload, root))
  return { ...text, content: asBytes(text.content) }
}

function verifyCanvas(filePath: string, expectedDigest?: string): CanvasEvidence {
  const { digest, identity, payload } = strictReadWorkflowFile(filePath, expectedDigest)
  return { digest, identity, payload: { workflow: payload.workflow } }
}

function readCanvas(filePath: string, expectedDigest?: string): CanvasText & { readonly identity: FileIdentity } {
  const { raw, digest, identity, payload } = strictReadWorkflowFile(filePath, expectedDigest)
  return { content: asBytes(raw), digest, identity, header: payload.workflow }
}

/** For a page that is about to show the canvas. */
function readForPage(filePath: string, place?: CanvasPlace): CanvasReading {
  const { digest, identity, payload, bytes, close } = openStrictWorkflowFile(filePath)
  close()
  const relocated = place ? projectRelocatedPayload(payload, place.root, place.earlierRoots) : payload
  return {
    digest,
    identity,
    header: payload.workflow,
    ...packCanvas(relocated, relocated === payload ? bytes : undefined),
  }
}

/**
 * A project that is renamed in the middle of a save must not come into being again under its old name: there it would
 * be taken for the project, and the real one never looked for.
 */
const assertFolderStands = (path: string) => void statSync(path)

/** Answers the content, so that bytes which changed threads go back to their sender. */
function replaceFile(filePath: string, content: FileContent): Pick<CanvasText, 'content'> {
  assertFolderStands(dirname(filePath))
  replaceTextDurable(filePath, content)
  return { content }
}

/** `isOwn` says that the canvas file itself was read, and not its backup. */
function summarizeCanvas(
  root: string,
  fileName: string,
  fileTime: number,
): { readonly summary: WorkflowSummary; readonly isOwn: boolean } {
  const own = readJsonOrNull(getWorkflowFilePath(root, fileName))
  const payload = own ?? readWorkflowPayload(root, fileName)
  if (!payload) throw new Error('Workflow payload is unreadable')
  const header = asRecord(asRecord(payload).workflow)
  const summary = {
    id: asText(header.id, basename(fileName, WORKFLOW_FILE_SUFFIX)),
    title: asText(header.title, UNTITLED_CANVAS),
    fileName,
    updatedAt: finiteOr(header.updatedAt, fileTime),
  }
  return { summary, isOwn: own !== null }
}

/** Any JSON object will do: a canvas that cannot be opened can still be deleted. */
function identifyCanvas(filePath: string, label: string) {
  const payload = readJsonObjectOrThrow(filePath, label)
  const { id } = asRecord(payload.workflow)
  const workflowId = workflowIdFromPayload(payload, basename(filePath))
  return { id, workflowId, hasActivity: workflowPayloadHasPersistedActivity(payload) }
}

function prepareRoot(root: string, storageKind: StorageKind): void {
  assertFolderStands(root)
  if (storageKind === 'project') return void ensureProjectMemory(root)
  const { workflowBackupsPath, artifactsPath } = getProjectMemoryLayout(root)
  for (const path of [workflowBackupsPath, artifactsPath]) makeFolder(path)
}

function registerCanvas(root: string, header: WorkflowHeader, fileName: string): void {
  assertFolderStands(root)
  const layout = getProjectMemoryLayout(root)
  refreshProjectRecord(root, layout)
  ensureWorkflowMemory(layout, header, fileName)
}

/** The project record names every canvas file of the root. */
function listCanvases(root: string): void {
  assertFolderStands(root)
  updateProjectFile(root)
}

export const CANVAS_JOBS = Object.freeze({
  encodeCanvas,
  changeCanvas,
  moveCanvas,
  verifyCanvas,
  readCanvas,
  readForPage,
  summarizeCanvas,
  identifyCanvas,
  replaceFile,
  prepareRoot,
  registerCanvas,
  listCanvases,
})

export type CanvasJobs = typeof CANVAS_JOBS
export type JobName = keyof CanvasJobs

export interface JobRequest {
  readonly id: number
  readonly name: JobName
  readonly args: readonly unknown[]
}

export interface JobAnswer {
  readonly id: number
  readonly value?: unknown
  readonly failure?: { readonly message: string; readonly code: string | undefined }
}

export function performJob(name: JobName, args: readonly unknown[]): unknown {
  return Reflect.apply(CANVAS_JOBS[name], undefined, args)
}

/** Bytes change threads without being copied; the sender's view is empty afterwards. */
export function buffersAmong(values: readonly unknown[]): ArrayBuffer[] {
  return values.filter((value) => value instanceof Uint8Array).map((bytes) => bytes.buffer as ArrayBuffer)
}
