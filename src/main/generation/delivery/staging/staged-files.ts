import { randomUUID } from 'node:crypto'
import { unlinkSync } from 'node:fs'
import { sha256 } from '#primitives'
import { errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { renameAtomicSync } from '#main/platform/files/atomic-publish.ts'
import { writeExactArtifact } from '#main/storage/projects/artifacts/artifact-writes.ts'
import { assertOrdinaryFileIdentity, fileExists } from './file-proofs.ts'
import {
  artifactRelativePath,
  stagingDirectory,
  stagingFilePath,
  type StagingRequest,
} from '#main/storage/grants/work/staging-paths.ts'

export interface StagedFile {
  readonly contentSha256: string
  readonly sizeBytes: number
  readonly stagingFileName: string
  readonly stagingPath: string
}

/** How a run path puts a download into the staging folder without holding the main thread. */
export interface ResultStaging {
  readonly stageGeneratedImage: (request: StagingRequest, bytes: Uint8Array, extension: string) => Promise<StagedFile>
  /** False when the file was gone already. */
  readonly discardStagedImage: (request: StagingRequest, stagingFileName: string, size: number) => Promise<boolean>
}

/** Stages any kind of generated file. The name is never used twice: a promoted group's entry still owns its own. */
export function stageGeneratedImage(request: StagingRequest, bytes: Uint8Array, extension?: string): StagedFile {
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('生成图片暂存内容无效。')
  const ending = matches(extension, /^[A-Za-z0-9]{1,12}$/) ? extension.toLowerCase() : 'png'
  const stagingFileName = `generation-staging-${randomUUID()}.${ending}`
  const stagingPath = writeExactArtifact(stagingDirectory(request), stagingFileName, bytes)
  return Object.freeze({ contentSha256: sha256(bytes), sizeBytes: bytes.length, stagingFileName, stagingPath })
}

function discardFile(path: string, expectedSize: number): boolean {
  try {
    assertOrdinaryFileIdentity(path, expectedSize)
    unlinkSync(path)
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}

export const discardStagedImage = (request: StagingRequest, stagingFileName: string, expectedSize: number): boolean =>
  discardFile(stagingFilePath(request, stagingFileName), expectedSize)

/** The caller has proven that nothing refers to the file. */
export const discardPromotedImage = (request: StagingRequest, relativePath: string, expectedSize: number): boolean =>
  discardFile(artifactRelativePath(request, relativePath), expectedSize)

export function moveWithoutOverwriting(stagedPath: string, finalPath: string): void {
  if (fileExists(finalPath)) throw new Error('生成图片晋级目标已存在，拒绝覆盖。')
  renameAtomicSync(stagedPath, finalPath)
}

/** For a caller that keeps a record of its own: no digest, no journal entry, no flush. */
export function promoteStagedImageTo(
  request: StagingRequest,
  stagingFileName: string,
  finalPath: string,
  expectedSize: number,
): string {
  const stagedPath = stagingFilePath(request, stagingFileName)
  assertOrdinaryFileIdentity(stagedPath, expectedSize)
  moveWithoutOverwriting(stagedPath, finalPath)
  assertOrdinaryFileIdentity(finalPath, expectedSize)
  return finalPath
}
