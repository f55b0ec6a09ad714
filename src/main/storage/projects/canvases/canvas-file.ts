/*
 * Locates, reads and checks canvas files and their backups. The strict readers take the bytes from
 * a stable handle, check first the shape and then the digest, and answer the payload together with
 * evidence about the file. Two looser readers serve other needs: one takes any JSON object, the
 * other falls back to the backup. File names pass `assertWorkflowFileName` before they are joined
 * to a folder.
 */
import { isUtf8 } from 'node:buffer'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sha256 } from '#primitives'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { CANVAS_FILE_DAMAGED, WORKFLOW_FILE_SUFFIX, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { openStableOrdinaryFile, type StableFileHandle } from '#main/platform/files/owned-files.ts'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'
import { isSingleName, linkStatus } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import { readJsonOrNull } from '#main/platform/files/text-files.ts'
import { getProjectMemoryLayout, type ProjectMemoryLayout } from '../layout.ts'
import { assertManagedProjectPath } from '../managed-paths.ts'
import { workflowMemoryId } from '../memory-files.ts'

/**
 * 1 GiB, passed as the limit when a canvas file is opened strictly.
 */
export const MAX_WORKFLOW_FILE_BYTES = 1_073_741_824

/**
 * The digest belongs to the text as it was read. It equals `workflowPayloadDigest` of the payload
 * only if that text is formatted as `prettyJson` would write it.
 */
export interface StrictWorkflowText {
  readonly digest: string
  readonly payload: WorkflowPayload
  readonly raw: string
}

/** Evidence of one moment: callers compare `identity` and `digest` again after every wait. */
export interface StrictWorkflowFile extends StrictWorkflowText {
  readonly identity: FileIdentity
}

export interface OpenWorkflowFile
  extends StrictWorkflowFile, Pick<StableFileHandle, 'descriptor' | 'verify' | 'close'> {
  /** Of `raw`, as they are in the file. */
  readonly bytes: Buffer
}

export function assertWorkflowFileName(name: unknown): string {
  const isCanvasName = typeof name === 'string' && name.endsWith(WORKFLOW_FILE_SUFFIX)
  // A backslash separates folders on Windows but is an ordinary character elsewhere; refusing it
  // here makes the rule the same on each platform.
  if (!isCanvasName || !isSingleName(name) || /[\\\u0000-\u001f]/.test(name)) throw new Error('画布文件名无效。')
  return name
}

export const getWorkflowFilePath = (root: string, name: unknown): string => join(root, assertWorkflowFileName(name))

export function workflowBackupFilePath(layout: ProjectMemoryLayout, fileName: string, label = '画布备份'): string {
  const path = join(layout.workflowBackupsPath, `${assertWorkflowFileName(fileName)}.bak`)
  // The project root is derived as the parent of the metadata folder, and the finished path is
  // checked against it.
  return assertManagedProjectPath(dirname(layout.metaPath), path, label)
}

export const backupVerificationPath = (backupPath: string): string => `${backupPath}.verified.json`

/** The digest that a write of this payload produces. */
export const workflowPayloadDigest = (payload: unknown): string => sha256(prettyJson(payload))

export function workflowIdFromPayload(payload: unknown, fileName: string): string {
  return workflowMemoryId(asRecord(payload).workflow, fileName)
}

/**
 * Looks only at whether both lists exist; their elements stay unchecked.
 */
export function isWorkflowDraft(value: unknown): value is WorkflowPayload['draft'] {
  return isRecord(value) && Array.isArray(value.nodes) && Array.isArray(value.edges)
}

export function assertWorkflowShape(value: unknown): WorkflowPayload {
  // The version must be the number 1; the text "1" is refused.
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.workflow) || !isWorkflowDraft(value.draft)) {
    throw new Error('画布主文件内容或 schema 无效。')
  }
  return value as unknown as WorkflowPayload
}

function readWorkflowShape(raw: string): WorkflowPayload {
  try {
    return assertWorkflowShape(JSON.parse(raw))
  } catch (error) {
    // Invalid JSON and a wrong shape get the same code, so callers can tell damaged content from a
    // failure to open. The error object itself is kept, with its message and stack.
    throw Object.assign(error as Error, { code: CANVAS_FILE_DAMAGED })
  }
}

/**
 * Bytes that are not valid UTF-8 are not hashed themselves; the digest is then that of `raw`, in
 * which decoding has put replacement characters.
 */
export function assertStrictWorkflowPayload(raw: string, expectedDigest = '', bytes?: Buffer): StrictWorkflowText {
  // Runs before the digest check, so content that is both damaged and unexpected is reported as
  // damaged.
  const payload = readWorkflowShape(raw)
  // The same for either, and much faster for the bytes.
  const digest = sha256(bytes && isUtf8(bytes) ? bytes : raw)
  // Without an expected digest nothing is compared. A mismatch does not carry the damaged code,
  // since the content itself parsed well.
  if (expectedDigest && digest !== expectedDigest) throw new Error('画布文件摘要复核失败。')
  return { digest, payload, raw }
}

/** The caller closes it. */
export function openStrictWorkflowFile(filePath: string, expectedDigest = ''): OpenWorkflowFile {
  // Outside the `try`, because a failed opening leaves no handle to close.
  const { readBytes, identity, descriptor, verify, close } = openStableOrdinaryFile(filePath, {
    maxBytes: MAX_WORKFLOW_FILE_BYTES,
  })
  try {
    const bytes = readBytes()
    return {
      ...assertStrictWorkflowPayload(bytes.toString(), expectedDigest, bytes),
      bytes,
      identity,
      descriptor,
      verify,
      close,
    }
  } catch (error) {
    // The caller never receives the handle on this path, so it has to be closed here.
    close()
    throw error
  }
}

/** The reader of every verifying step. */
export function strictReadWorkflowFile(filePath: string, expectedDigest = ''): StrictWorkflowFile {
  // Answers only what outlives the handle; `descriptor` and `verify` are left out because the
  // handle is closed at once.
  const { digest, payload, raw, identity, close } = openStrictWorkflowFile(filePath, expectedDigest)
  close()
  return { digest, payload, raw, identity }
}

/** Any JSON object in a regular file: no version, shape or digest is checked. */
export function readPrimaryWorkflowPayload(root: string, fileName: string): UnknownRecord {
  const filePath = getWorkflowFilePath(root, fileName)
  if (!linkStatus(filePath).isFile()) throw new Error('画布主文件不是可验证的普通文件。')
  // A syntax error passes through as it is, without the damaged code that the strict readers add.
  const payload: unknown = JSON.parse(readFileSync(filePath, 'utf8'))
  // Lists, numbers and null are valid JSON too, but callers are promised an object.
  if (!isRecord(payload)) throw new Error('画布主文件内容无效。')
  return payload
}

/** Whatever the canvas file parses to, else its backup, else null. */
export function readWorkflowPayload(root: string, fileName: string): unknown {
  // Only null leads to the backup: a file that holds `false` or `0` is answered as it is, while
  // one that holds a plain `null` is passed over.
  const primary = readJsonOrNull(getWorkflowFilePath(root, fileName))
  return primary ?? readJsonOrNull(workflowBackupFilePath(getProjectMemoryLayout(root), fileName))
}

export function readJsonObjectOrThrow(filePath: string, label: string): UnknownRecord {
  const value = readJsonOrNull(filePath)
  // A null from the reader and a value that is no object end in the same error, so the label is
  // what tells the user which file is meant.
  if (!isRecord(value)) throw new Error(`${label}无法读取或格式无效。`)
  return value
}
