/*
 * The file layer under saved results: it places records and documents in the canvas folder, reads
 * files under a size limit and mostly against a digest, and writes records atomically.
 * `editDocument` and `readEditable` are the two halves of one format, so a change to the keys of
 * one needs the same change in the other. Paths and digests come from the source record, which is
 * cleaned before its paths are opened.
 */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { EditedResult } from '#shared/bridge/extensions.ts'
import { cleanImageEditSource } from '#shared/canvas/derived/image-edit.ts'
import type { ImageEditSource } from '#shared/canvas/types.ts'
import {
  canonical,
  type ExtensionManifest,
  IMAGE_EDITOR_ID,
  MAX_DOCUMENT_BYTES,
  record,
  stateJson,
} from '#shared/extensions/contract.ts'
import { availableBytesOf } from '#main/platform/files/free-space.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import { sha256 } from '#primitives'
import { MAX_IMAGE_BYTES } from '../canvas/image-bytes.ts'
import type { EditableDocument } from '../canvas/results.ts'
import type { EditedSession } from '../canvas/types.ts'
import { atomicWrite } from '../packages/atomic-write.ts'

// Everything lies in the canvas's own folder. Nothing here deletes or rewrites a file of a result.

const RESULTS = ['.tessary', 'extension-results']
const DOCUMENTS = ['.tessary', 'artifacts', 'extension-documents']
/**
 * Must stay free after the write: 512 MiB. Saving 100 MiB therefore needs 612 MiB available.
 */
const FREE_SPACE_MARGIN = 536_870_912
const MAX_EDIT_DOCUMENT_BYTES = 4 * 1024 * 1024 + 8192

/**
 * Other types have no entry; `planOf` refuses a base picture when the lookup gives undefined.
 */
export const BASE_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
}

export const resultPath = (rootPath: string, ...names: string[]): string => join(rootPath, ...RESULTS, ...names)
export const makeResultFolder = (rootPath: string, ...names: string[]): string =>
  ensureOrdinaryOwnedDirectory(rootPath, [...RESULTS, ...names])
export const makeDocumentFolder = (rootPath: string, id: string): string =>
  ensureOrdinaryOwnedDirectory(rootPath, [...DOCUMENTS, id])

export const hasRoomFor = (rootPath: string, bytes: number): boolean =>
  availableBytesOf(rootPath) >= bytes + FREE_SPACE_MARGIN

/**
 * Without `expected`, only the size limit is enforced. Records are read that way, since no digest
 * of them is kept, and their callers check the content instead.
 */
export function readBytes(rootPath: string, file: string, maxBytes: number, expected?: string): Buffer {
  const bytes = readAndClose(openStableOwnedFile(rootPath, file, { maxBytes }))
  if (expected !== undefined && sha256(bytes) !== expected) throw new Error('扩展产物文件已变化。')
  return bytes
}

/** Null when there is none. */
export function readRecord(rootPath: string, file: string, maxBytes: number): unknown {
  return existsSync(file) ? (JSON.parse(readBytes(rootPath, file, maxBytes).toString('utf8')) as unknown) : null
}

/**
 * Makes no folder itself; batches call `makeResultFolder` for it first.
 */
export function writeRecord(file: string, value: unknown, beforePublish?: () => void): void {
  atomicWrite({ root: dirname(file), destination: file, bytes: Buffer.from(canonical(value)), beforePublish })
}

/** Proves every file of a result against its digest. */
export function verifyFiles(rootPath: string, { filePath, contentSha256, extensionSource }: EditedResult): void {
  const source = cleanImageEditSource(extensionSource)
  readBytes(rootPath, filePath, MAX_IMAGE_BYTES, contentSha256)
  readBytes(rootPath, source.baseImagePath, MAX_IMAGE_BYTES, source.baseImageSha256)
  readBytes(rootPath, source.documentPath, MAX_EDIT_DOCUMENT_BYTES, source.documentSha256)
  // Results without a binary document have no such path, and then there is nothing more to check.
  if (source.documentBinaryPath !== undefined) {
    readBytes(rootPath, source.documentBinaryPath, MAX_DOCUMENT_BYTES, source.documentBinarySha256)
  }
}

/** The text of `document.json`, by which the edit is reopened. */
export function editDocument(
  { pkg, baseBytes }: Pick<EditedSession, 'pkg' | 'baseBytes'>,
  stateText: string,
  document: Buffer | null,
): Buffer {
  // The schema version is 2 exactly when there is a binary document, and only then is its digest
  // added. The state is parsed first so that it is stored as nested JSON and not as a quoted
  // string.
  const { id, version, documentVersion } = pkg.manifest
  return Buffer.from(
    canonical({
      schemaVersion: document ? 2 : 1,
      extensionId: id,
      extensionVersion: version,
      documentVersion,
      baseImageSha256: sha256(baseBytes),
      state: JSON.parse(stateText) as unknown,
      ...(document && { documentBinarySha256: sha256(document) }),
    }),
  )
}

const EDIT_KEYS = [
  'schemaVersion',
  'extensionId',
  'extensionVersion',
  'documentVersion',
  'baseImageSha256',
  'state',
] as const
/**
 * Stored both in the document and in the source record; `readEditable` demands that the two agree.
 */
const MIRRORED_KEYS = ['extensionId', 'extensionVersion', 'documentVersion', 'baseImageSha256'] as const

/** What an earlier edit has left, for the extension of this manifest. */
export function readEditable(rootPath: string, given: ImageEditSource, manifest: ExtensionManifest): EditableDocument {
  const source = cleanImageEditSource(given)
  const { hostApi, documentVersion } = manifest
  // The one exception to equal document versions: the image editor with host interface 3 and
  // document version 2 also opens version 1. Any other extension at version 2 is refused a version
  // 1 document.
  const readsFirstFormat =
    manifest.id === IMAGE_EDITOR_ID && hostApi === 3 && documentVersion === 2 && source.documentVersion === 1
  if (source.extensionId !== manifest.id || (source.documentVersion !== documentVersion && !readsFirstFormat)) {
    throw new Error('当前扩展不支持这份编辑数据，原图片和数据已保留。')
  }
  const written = readBytes(rootPath, source.documentPath, MAX_EDIT_DOCUMENT_BYTES, source.documentSha256)
  const parsed = JSON.parse(written.toString('utf8')) as unknown
  const isBinary = source.documentBinaryPath !== undefined
  // The first host interface has no binary documents, so the edit is refused here rather than
  // opened without its pixels.
  if (isBinary && hostApi === 1) throw new Error('当前扩展版本不支持这份工程，成品和数据已保留。')
  const document: Readonly<Record<string, unknown>> = record<string>(
    parsed,
    isBinary ? [...EDIT_KEYS, 'documentBinarySha256'] : EDIT_KEYS,
  )
  // Without a binary document both digests must be undefined, so a source that names a digest but
  // no path is refused.
  const isSame =
    document.schemaVersion === (isBinary ? 2 : 1) &&
    document.documentBinarySha256 === source.documentBinarySha256 &&
    MIRRORED_KEYS.every((key) => document[key] === source[key])
  if (!isSame) throw new Error('图片编辑数据与来源记录不一致。')
  // Called only for its check, the one a submitted state goes through in `checkBatch`; its text is
  // not needed.
  stateJson(document.state)
  return {
    state: document.state,
    bytes: readBytes(rootPath, source.baseImagePath, MAX_IMAGE_BYTES, source.baseImageSha256),
    document: isBinary
      ? readBytes(rootPath, source.documentBinaryPath!, MAX_DOCUMENT_BYTES, source.documentBinarySha256)
      : null,
  }
}
