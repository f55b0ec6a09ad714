/*
 * Replaces or creates canvas files so that a stop at any step leaves readable content. The shared
 * generator verifiedBackupSteps writes the backup, pauses, checks the backup's digest and records
 * it; the caller writes the canvas file only afterwards. CanvasAccess hides whether the file work
 * runs in the calling thread or through a job runner. The synchronous functions run the generator
 * in one go, while prepareWorkflowPayloadSteps lets a caller drive the pause and then call commit
 * and verify, in that order.
 */
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'
import type { FileContent } from '#main/platform/files/atomic-publish.ts'
import { createTextDurable, replaceTextDurable } from '#main/platform/files/text-files.ts'
import { getProjectMemoryLayout, type ProjectMemoryLayout } from '../layout.ts'
import { pathEntryExists } from '../managed-paths.ts'
import {
  backupVerificationPath,
  getWorkflowFilePath,
  strictReadWorkflowFile,
  type StrictWorkflowFile,
  workflowBackupFilePath,
} from './canvas-file.ts'
import { type CanvasEvidence, type CanvasText, serializeCanvas } from './canvas-jobs.ts'
import type { RunJob } from './canvas-worker.ts'
import { type Later, outcomeOf, runAtOnce, type Steps } from './steps.ts'

// A canvas file is replaced only after its present content lies in a backup that was read back and recorded.

export type WriteKind = 'staged-workflow-backup' | 'staged-workflow-verification' | 'staged-workflow-primary'

export interface CanvasPaths {
  readonly filePath: string
  readonly backupPath: string
}

/**
 * Both implementations feed the same generator, which takes their results through outcomeOf and so
 * need not know which one it has.
 */
export interface CanvasAccess {
  readonly read: (filePath: string) => Later<Pick<CanvasText, 'content' | 'digest'>>
  readonly verify: (filePath: string, expectedDigest: string) => Later<CanvasEvidence>
  /** Bytes that are handed in may be emptied: the answer holds them. */
  readonly write: (filePath: string, content: FileContent, kind: WriteKind) => Later<Pick<CanvasText, 'content'>>
}

export interface VerifiedWrite extends CanvasPaths {
  readonly digest: string
  /** As read back. */
  readonly payload: WorkflowPayload
}

export interface VerifiedWriteOptions {
  readonly layout?: ProjectMemoryLayout
  /** Does not look for an existing canvas file. */
  readonly createOnly?: boolean
  /**
   * Replaces the default writer for all three writes; `kind` tells them apart.
   */
  readonly writeTextDurable?: (filePath: string, text: string, kind: WriteKind) => void
  /**
   * Called without a digest to read the present canvas, and with one to check the backup and the
   * finished canvas.
   */
  readonly strictReadWorkflow?: (filePath: string, expectedDigest?: string) => StrictWorkflowFile
}

/**
 * verify compares the file on disk with the digest of the new text, so it can succeed only after
 * commit.
 */
export interface PreparedWrite {
  readonly commit: () => void
  readonly verify: () => VerifiedWrite & Pick<StrictWorkflowFile, 'identity'>
}

export function canvasPaths(root: string, fileName: string, layout = getProjectMemoryLayout(root)): CanvasPaths {
  return { filePath: getWorkflowFilePath(root, fileName), backupPath: workflowBackupFilePath(layout, fileName) }
}

/**
 * Has no declared return type because `satisfies` keeps the exact one: verify then yields the
 * payload and identity directly, which PreparedWrite.verify depends on.
 */
export function blockingAccess(options: VerifiedWriteOptions = {}) {
  const { writeTextDurable = replaceTextDurable, strictReadWorkflow = strictReadWorkflowFile } = options
  return {
    read(filePath) {
      const { raw, digest } = strictReadWorkflow(filePath)
      return { content: raw, digest }
    },
    verify: strictReadWorkflow,
    write(filePath, content, kind) {
      // Bytes are decoded as UTF-8 because the writer takes text. The answer is the content as
      // handed in, since nothing here empties it.
      writeTextDurable(filePath, typeof content === 'string' ? content : Buffer.from(content).toString(), kind)
      return { content }
    },
  } satisfies CanvasAccess
}

export function workerAccess(run: RunJob): CanvasAccess {
  return {
    read: (filePath) => run('readCanvas', filePath),
    verify: (filePath, expectedDigest) => run('verifyCanvas', filePath, expectedDigest),
    // The write kind is not passed on; the job needs only the path and the content.
    write: (filePath, content) => run('replaceFile', filePath, content),
  }
}

/**
 * Backs up the present canvas file (the new text when there is none), pauses once, then verifies and records the
 * backup. Ends with the content to commit.
 */
export function* verifiedBackupSteps(
  { filePath, backupPath }: CanvasPaths,
  next: CanvasText,
  access: CanvasAccess,
  createOnly = false,
): Steps<FileContent> {
  // With createOnly a canvas file that has arrived meanwhile is ignored here; the exclusive
  // creation that follows has to refuse it.
  const hasIncumbent = !createOnly && pathEntryExists(filePath)
  // A damaged canvas makes this read throw before the backup is touched, so bad content cannot
  // replace a good backup.
  const kept = hasIncumbent ? yield* outcomeOf(access.read(filePath)) : next
  const written = yield* outcomeOf(access.write(backupPath, kept.content, 'staged-workflow-backup'))
  yield
  // Compares with the digest taken before the pause. A digest computed afresh from the backup
  // would accept any change made during it.
  const { digest } = yield* outcomeOf(access.verify(backupPath, kept.digest))
  const record = prettyJson({ version: 1, digest, verifiedAt: Date.now() })
  // The record comes last: until it is written, the earlier record does not match a backup with
  // new content, and readers refuse that backup.
  yield* outcomeOf(access.write(backupVerificationPath(backupPath), record, 'staged-workflow-verification'))
  // Without an incumbent, next.content itself was handed to the write and may have been emptied,
  // so the content that came back is used. Otherwise next.content was never handed over.
  return hasIncumbent ? next.content : written.content
}

export function* prepareWorkflowPayloadSteps(
  root: string,
  fileName: string,
  payload: WorkflowPayload,
  options: VerifiedWriteOptions = {},
): Steps<PreparedWrite> {
  const text = serializeCanvas(payload)
  const paths = canvasPaths(root, fileName, options.layout)
  const access = blockingAccess(options)
  // The returned content can be ignored here: blocking access leaves text.content intact for the
  // commit.
  yield* verifiedBackupSteps(paths, text, access, options.createOnly)
  return {
    commit: () => void access.write(paths.filePath, text.content, 'staged-workflow-primary'),
    verify() {
      const { digest, payload: readBack, identity } = access.verify(paths.filePath, text.digest)
      return { ...paths, digest, payload: readBack, identity }
    },
  }
}

export function writeWorkflowPayloadDurable(
  root: string,
  fileName: string,
  payload: WorkflowPayload,
  options?: VerifiedWriteOptions,
): VerifiedWrite {
  const prepared = runAtOnce(prepareWorkflowPayloadSteps(root, fileName, payload, options))
  prepared.commit()
  const { identity, ...result } = prepared.verify()
  return result
}

export interface CreateOnlyOptions {
  readonly layout?: ProjectMemoryLayout
  readonly beforePrimaryCommit?: (filePath: string, tempPath: string) => void
  readonly afterPrimaryCommit?: (filePath: string) => void
}

/** Refuses a name of which anything is left: the canvas file, its backup or the backup's record. */
export function createWorkflowPayloadDurable(
  root: string,
  fileName: string,
  payload: WorkflowPayload,
  { layout, beforePrimaryCommit, afterPrimaryCommit }: CreateOnlyOptions = {},
): VerifiedWrite {
  const paths = canvasPaths(root, fileName, layout)
  // Has to come before the backup step, which would replace a leftover backup without asking.
  if ([paths.filePath, paths.backupPath, backupVerificationPath(paths.backupPath)].some(pathEntryExists)) {
    throw new Error('画布身份已存在，拒绝覆盖。')
  }
  const text = serializeCanvas(payload)
  runAtOnce(verifiedBackupSteps(paths, text, blockingAccess(), true))
  // Fails when the file exists, unlike the replacing writer, so a file that appeared after the
  // check above is kept.
  createTextDurable(paths.filePath, text.content, beforePrimaryCommit)
  afterPrimaryCommit?.(paths.filePath)
  // Reading with the expected digest, after the hook has run, makes the call throw if the canvas
  // no longer holds the text just written.
  return { ...paths, digest: text.digest, payload: strictReadWorkflowFile(paths.filePath, text.digest).payload }
}
