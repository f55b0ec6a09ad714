/*
 * Stores artifact bytes as new numbered files in a project's folders, from generated data, from
 * imported buffers or from an open source file. Each writer finds the folder for the kind, has a
 * name built from what is already there, creates the target and passes its content through `fill`,
 * which finishes or abandons it. Buffers are handed over in one write, file copies in pieces.
 * `createImportTarget` stops at the empty target, so whoever calls it must finish or abandon that
 * target.
 */
import { readSync } from 'node:fs'
import { extname, parse } from 'node:path'
import { sha256 } from '#primitives'
import { openStableOrdinaryFile, type StableFileHandle } from '#main/platform/files/owned-files.ts'
import { STREAM_CHUNK_BYTES } from '#main/platform/files/stable-reads.ts'
import {
  type ArtifactRequest,
  buildGeneratedArtifactFileName,
  generatedArtifactDirectory,
  projectArtifactDirectory,
} from './artifact-folders.ts'
import { createExactTarget, type ExactTarget } from './exact-target.ts'

// Every path answered here names a complete, flushed file that did not exist before the call.

export interface GeneratedArtifact {
  readonly kind: string
  readonly bytes: Uint8Array
  readonly mimeType: string
  readonly modelName: string
  readonly extension: string
}

export interface ArtifactIdentity {
  readonly contentSha256: string
  readonly filePath: string
  readonly mimeType: string
  readonly sizeBytes: number
}

/**
 * `writeContent` answers the length that `finish` compares with the size on the disk. A failure of
 * either goes to `abandon`, whose answer is thrown: the failure itself, or a recovery error when
 * the clean-up did not fully succeed.
 */
function fill(target: ExactTarget, writeContent: () => number): string {
  try {
    return target.finish(writeContent())
  } catch (error) {
    throw target.abandon(error)
  }
}

export function writeExactArtifact(directory: string, fileName: string, bytes: Uint8Array): string {
  // Stays outside `fill`: when the name is taken there is no target to abandon, and the existing
  // file is left alone.
  const target = createExactTarget(directory, fileName)
  return fill(target, () => {
    target.write(bytes, 0)
    return bytes.length
  })
}

/**
 * If the name is taken between the lookup and the creation, the call fails with EEXIST; there is
 * no second try.
 */
function writeNumbered(directory: string, namePart: string, extension: string, bytes: Uint8Array): string {
  return writeExactArtifact(directory, buildGeneratedArtifactFileName(directory, namePart, extension), bytes)
}

export function writeGeneratedArtifact(request: ArtifactRequest, artifact: GeneratedArtifact): string {
  const { kind, modelName, extension, bytes } = artifact
  return writeNumbered(generatedArtifactDirectory(request, kind), modelName, extension, bytes)
}

export function writeGeneratedArtifactWithIdentity(request: ArtifactRequest, artifact: GeneratedArtifact) {
  const { bytes, mimeType } = artifact
  const filePath = writeGeneratedArtifact(request, artifact)
  // Digest and size come from the buffer in memory, without reading the file back.
  return Object.freeze<ArtifactIdentity>({ contentSha256: sha256(bytes), filePath, mimeType, sizeBytes: bytes.length })
}

function importDirectory(request: ArtifactRequest, kind: string): string {
  const directory = projectArtifactDirectory(request, kind)
  if (!directory) throw new Error('Project artifact directory is required')
  return directory
}

/**
 * Just 1 to 12 ASCII letters or digits pass, so neither a dot nor a separator gets into the name
 * through an imported extension.
 */
const importExtension = (extension: string, fallback: string) =>
  /^[A-Za-z0-9]{1,12}$/.test(extension) ? extension.toLowerCase() : fallback

/** The empty artifact that a copy of the source goes into. */
export function createImportTarget(request: ArtifactRequest, sourcePath: string, kind: string, displayName?: string) {
  const directory = importDirectory(request, kind)
  // The display name supplies only the name part; the extension is taken from the source path,
  // even if the two differ.
  const namePart = parse(displayName || sourcePath).name || 'import'
  const extension = importExtension(extname(sourcePath).slice(1), 'bin')
  return createExactTarget(directory, buildGeneratedArtifactFileName(directory, namePart, extension))
}

/** The source stays the caller's to close. */
export function copyImportedArtifactFromStableSource(
  request: ArtifactRequest,
  source: StableFileHandle,
  kind: string,
  displayName?: string,
): string {
  const target = createImportTarget(request, source.canonicalPath, kind, displayName)
  return fill(target, () => {
    // The copy is bound to the size the handle reports; an empty source skips the loop and leaves
    // an empty file.
    const size = Number(source.size)
    const piece = Buffer.allocUnsafe(Math.min(size, STREAM_CHUNK_BYTES))
    for (let position = 0; position < size;) {
      // The explicit position leaves the descriptor's own file position unused.
      const count = readSync(source.descriptor, piece, 0, Math.min(piece.length, size - position), position)
      // The source ended before its reported size; without this the loop would never advance.
      if (count === 0) throw new Error('导入素材读取不完整。')
      // The buffer was allocated without clearing, and a read may fill less than asked, so just
      // the bytes read are passed on.
      target.write(piece.subarray(0, count), position)
      position += count
    }
    // Comes before `finish`, so that the copy of a source that changed meanwhile is abandoned and
    // its path is never answered.
    source.verify()
    return size
  })
}

export function copyImportedArtifact(request: ArtifactRequest, sourcePath: string, kind: string, displayName?: string) {
  const source = openStableOrdinaryFile(sourcePath)
  try {
    return copyImportedArtifactFromStableSource(request, source, kind, displayName)
  } finally {
    source.close()
  }
}

export function writeImportedArtifactBuffer(
  request: ArtifactRequest,
  bytes: Uint8Array,
  kind: string,
  extension: string,
  displayName = '',
): string {
  // Tested before the folder is looked up, so missing or empty data creates nothing.
  if (!bytes?.length) throw new Error('Invalid artifact data')
  const namePart = parse(displayName).name || 'artifact'
  return writeNumbered(importDirectory(request, kind), namePart, importExtension(extension, 'bin'), bytes)
}

export function writeImportedArtifactThumbnailBuffer(
  request: ArtifactRequest,
  bytes: Uint8Array,
  extension: string,
  displayName = 'video-thumbnail',
): string {
  if (!bytes?.length) throw new Error('Invalid thumbnail data')
  // "Clip A.MOV" becomes "Clip A-poster", and later "Clip-A-poster" in the file name. An empty
  // display name gives "video-poster", an omitted one "video-thumbnail-poster".
  const namePart = `${parse(displayName).name || 'video'}-poster`
  return writeNumbered(importDirectory(request, 'image'), namePart, importExtension(extension, 'jpg'), bytes)
}
