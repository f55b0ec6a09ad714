/*
 * Takes captured frames from memory to their final image files in steps that can be repeated after
 * a crash. `stage` gives each frame its final path, writes staging copies and appends the result
 * to the record; `promote` writes those copies to the image folder; `cleanup` discards them once
 * the record is committed. In `stage` and `promote` the record moves on after the files are in
 * place, so a crash in between leaves files that the next attempt finds and proves by size and
 * SHA-256. The caller's `guard` is asked again before each write or removal.
 */
import { join } from 'node:path'
import { sha256 } from '#primitives'
import type { LocalFrameOperation } from '#shared/bridge/video-frames.ts'
import {
  cleanFrameResult,
  type DerivedFrame,
  type DerivedFrameResult,
  FRAME_RESULT_SCHEMA,
  MAX_FRAME_BYTES,
} from '#shared/canvas/derived/frame-result.ts'
import type { FrameKind } from '#shared/media/decoding/jobs.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { isInside, linkStatusIfPresent, samePath } from '#main/platform/files/paths.ts'
import { discardStagedImage } from '../delivery/staging/staged-files.ts'
import { stagingDirectory, stagingFilePath } from '#main/storage/grants/work/staging-paths.ts'
import { startsAsPng } from '#main/media/decoding/images/image-header.ts'
import { generatedArtifactDirectory } from '#main/storage/projects/artifacts/artifact-folders.ts'
import { writeExactArtifact } from '#main/storage/projects/artifacts/artifact-writes.ts'
import { ARTIFACT_FOLDERS, METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import type { FrameRootContext } from './canvas-owner.ts'
import type { CapturedVideoFrame } from './capture-view.ts'
import { fail } from '../records/video-frames/failures.ts'
import { resultBelongsTo, stagingFileName } from '../records/video-frames/operation-record.ts'

// No file is ever replaced here. One that an earlier attempt wrote is proved and kept; any other stops the step.

export type OperationContext = Required<FrameRootContext>

const imageFolder = (rootPath: string) => join(rootPath, METADATA_FOLDER, 'artifacts', ARTIFACT_FOLDERS.image)
/**
 * The name follows from operation and kind alone, so a repeated attempt arrives at the same path
 * and finds what it wrote before. Kind `first` of operation `x` gives `frame-x-first.png`.
 */
const finalName = (operationId: string, kind: FrameKind) => `frame-${operationId}-${kind}.png`
const finalPath = (rootPath: string, operationId: string, kind: FrameKind) =>
  join(imageFolder(rootPath), finalName(operationId, kind))

/** The file's bytes when they are exactly the frame's, else null. */
function readFrameFile(rootPath: string, path: string, { sizeBytes, contentSha256 }: DerivedFrame): Buffer | null {
  const bytes = readAndClose(openStableOwnedFile(rootPath, path, { maxBytes: MAX_FRAME_BYTES }))
  // The length is compared first, so bytes of another size are turned down without being hashed.
  return bytes.length === sizeBytes && sha256(bytes) === contentSha256 ? bytes : null
}

/**
 * Reads a staging copy back and throws unless it still matches the frame. `stage` uses it after
 * writing, `promote` before copying and `cleanup` before discarding.
 */
function readStagingCopy({ request, rootPath }: FrameRootContext, operationId: string, frame: DerivedFrame): Buffer {
  const path = stagingFilePath(request, stagingFileName(operationId, frame.kind))
  return readFrameFile(rootPath, path, frame) ?? fail('STAGING_CHANGED')
}

function verifyFinalImage(rootPath: string, frame: DerivedFrame): void {
  // The path comes out of a record, so its folder is checked before anything is opened.
  if (!isInside(imageFolder(rootPath), frame.filePath)) fail('OUTPUT_SCOPE')
  const bytes = readFrameFile(rootPath, frame.filePath, frame)
  // The hash shows that the bytes are the recorded ones, the header that they begin as a PNG; both
  // must hold.
  if (!bytes || !startsAsPng(bytes)) fail('OUTPUT_CHANGED')
}

export function verifyFrameFiles(rootPath: string, value: unknown): DerivedFrameResult {
  const result = cleanFrameResult(value)
  for (const frame of result.frames) verifyFinalImage(rootPath, frame)
  return result
}

export function stage(
  context: OperationContext,
  record: LocalFrameOperation,
  captured: readonly CapturedVideoFrame[],
  completedAt: number,
): LocalFrameOperation {
  const { request, rootPath, guard, store } = context
  const { operationId, sourceNodeId, sourceSelection, sourceSha256 } = record
  // Drops the pixels and the MIME type: the record keeps the measures, the hash and the path,
  // while the bytes stay in `captured`.
  const frames = captured.map(({ mimeType: _type, buffer: _bytes, sha256: contentSha256, ...measures }) => ({
    ...measures,
    contentSha256,
    filePath: finalPath(rootPath, operationId, measures.kind),
  }))
  const source = { operationId, sourceNodeId, sourceSelection, sourceSha256 }
  const result = cleanFrameResult({ schema: FRAME_RESULT_SCHEMA, ...source, completedAt, frames })
  // Comes before the first write, so frames that do not fit the record leave no file behind.
  if (!resultBelongsTo(record, result)) fail('DECODE')

  const stagingFiles = result.frames.map((frame, index) => {
    const name = stagingFileName(operationId, frame.kind)
    guard()
    // A copy left by an earlier attempt is not written again. Old or new, it is read back below,
    // so a leftover with other bytes ends in `STAGING_CHANGED`. `captured[index]` relies on the
    // result keeping the order of the captured frames.
    if (!linkStatusIfPresent(stagingFilePath(request, name))) {
      writeExactArtifact(stagingDirectory(request), name, captured[index]!.buffer)
    }
    readStagingCopy(context, operationId, frame)
    return name
  })
  // Comes last, so that a record in state `staged` names copies that have been proved.
  return store.append(record.revision, { type: 'staged', result, stagingFiles })
}

export function promote(
  context: OperationContext,
  record: LocalFrameOperation,
  beforeWrite?: (frameIndex: number) => void,
): LocalFrameOperation {
  const { request, rootPath, guard, store } = context
  const { operationId, result } = record
  if (record.state !== 'staged' || record.paused || !result) return fail('STATE')
  for (const [index, frame] of result.frames.entries()) {
    guard()
    // The recorded path must equal the one derived from the present root, even when a file already
    // lies there.
    if (!samePath(frame.filePath, finalPath(rootPath, operationId, frame.kind))) fail('OUTPUT_SCOPE')
    // After a crash between two frames, index 0 is proved and skipped here and index 1 is still
    // written. A file with other bytes throws instead of being overwritten.
    if (linkStatusIfPresent(frame.filePath)) {
      verifyFinalImage(rootPath, frame)
      continue
    }
    const bytes = readStagingCopy(context, operationId, frame)
    beforeWrite?.(index)
    // Asked a second time, since the reading and the caller's `beforeWrite` lie between the first
    // check and the write.
    guard()
    writeExactArtifact(generatedArtifactDirectory(request, 'image'), finalName(operationId, frame.kind), bytes)
  }
  // Reads all images once more, kept and new, before the record calls them materialized.
  verifyFrameFiles(rootPath, result)
  return store.append(record.revision, { type: 'materialized' })
}

/** Removes the staging copies of a committed operation. One that cannot be proved stays. */
export function cleanup(context: FrameRootContext, { state, operationId, result, stagingFiles }: LocalFrameOperation) {
  // In the earlier states the staging copies may still be what `promote` reads from, so they are
  // left alone.
  if (state !== 'committed' || !result || !stagingFiles) return
  for (const frame of result.frames) {
    // Each frame has its own attempt, so trouble with one copy does not keep the next from being
    // removed.
    ignoringFailure(() => {
      context.guard()
      readStagingCopy(context, operationId, frame)
      discardStagedImage(context.request, stagingFileName(operationId, frame.kind), frame.sizeBytes)
    })
  }
}
