/*
 * Checks the record that tells how an edited image came about, selects an image node as the source
 * of an edit and proves that an edited image stands in a draft. Every check of the record ends in
 * a sentence for the user, and the order of checks decides which one appears when several fields
 * are wrong. Selection and proof both pass stored records through the same cleaning, then compare
 * them as canonical JSON.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, matching, optional, safeInteger, text, type Fail } from '#shared/kit/records.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import type { ImageEditSource } from '../types.ts'
import { selectOriginal, showsMedium, type OriginalSelection } from './media-source.ts'
import { hasDerivedLink, hasFields, holds, NODE_ID_BOUNDS, onlyNodeData, PATH_BOUNDS, withId } from './proofs.ts'

export interface ImageEditSelection extends OriginalSelection<(typeof NODE_TYPES)['image' | 'material']> {
  readonly edit: ImageEditSource | null
}

export interface EditedImageResult {
  readonly resultId: string
  readonly sourceNodeId: string | null
  readonly filePath: string
  readonly contentSha256: string
  readonly extensionSource: unknown
}

const KEYS = [
  'resultId',
  'extensionId',
  'extensionVersion',
  'documentVersion',
  'sourceNodeId',
  'baseImagePath',
  'baseImageSha256',
  'documentPath',
  'documentSha256',
] as const
const BINARY_KEYS = ['documentBinaryPath', 'documentBinarySha256'] as const
/**
 * Lowercase only, in groups of 8, 4, 4, 4 and 12 hexadecimal digits.
 */
const RESULT_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
/**
 * Lowercase words joined by single dots or hyphens, starting with a letter: "image.editor-2"
 * passes, "image..editor" does not. The two barred names are refused only as the whole id.
 */
const EXTENSION_ID = /^(?!(?:constructor|prototype)$)[a-z][a-z0-9]*(?:[.-][a-z0-9]+)*$/
/**
 * Each number has at most six digits and no leading zero, so "1.0.0" passes and "1.01.0" does not.
 */
const EXTENSION_VERSION = /^(?:0|[1-9]\d{0,5})(?:\.(?:0|[1-9]\d{0,5})){2}$/

const saying =
  (sentence: string): Fail =>
  () => {
    throw new Error(sentence)
  }
const badKeys = saying('扩展包字段不完整或包含未支持字段。')
const badProof = saying('图片编辑来源记录无效，原数据已保留。')
const badExtension = saying('扩展信息无效。')
const badOrigin = saying('图片编辑来源记录无效。')

/** A text of an extension's own description, blank only where that is allowed. */
export function extensionText(value: unknown, maxLength: number, { mayBeBlank = false } = {}): string {
  const written = text(value, { maxLength, noControls: true, allowEmpty: mayBeBlank }, badExtension)
  // A text of spaces alone gets past a check for emptiness, hence the trim. The text is returned
  // as written, not trimmed.
  return mayBeBlank || written.trim() ? written : badExtension()
}

export const extensionId = (value: unknown): string =>
  matching(extensionText(value, 96), EXTENSION_ID, saying('扩展标识无效。'))

/** Three numbers: major, minor and patch. */
export const extensionVersion = (value: unknown): string =>
  matching(extensionText(value, 32), EXTENSION_VERSION, saying('扩展版本格式无效。'))

export function cleanImageEditSource(value: unknown): ImageEditSource {
  const stored = exactRecord(value, KEYS, badKeys, BINARY_KEYS)
  const hasBinary = Object.hasOwn(stored, 'documentBinaryPath')
  // The path and the digest of the binary belong together: both are present or neither is.
  if (hasBinary !== Object.hasOwn(stored, 'documentBinarySha256')) return badKeys()

  // Identity, version and digests come before the extension fields, so a record with a bad digest
  // and a bad extension id reports the digest.
  const resultId = matching(stored.resultId, RESULT_ID, badProof)
  const documentVersion = safeInteger(stored.documentVersion, { min: 1, max: 100_000 }, badProof)
  const baseImageSha256 = hex64(stored.baseImageSha256, badProof)
  const documentSha256 = hex64(stored.documentSha256, badProof)
  const documentBinarySha256 = hasBinary ? hex64(stored.documentBinarySha256, badProof) : undefined
  const id = extensionId(stored.extensionId)
  const version = extensionVersion(stored.extensionVersion)
  // Only this combination may leave the source node null. In any other record null goes to the
  // text check below and is refused.
  const isBlankDesign =
    stored.sourceNodeId === null && id === 'tessary.image-editor' && documentVersion === 2 && hasBinary
  // Absent binary fields are dropped, not kept as undefined: a kept key would count as present
  // when the record is cleaned again.
  return Object.freeze(
    withoutAbsent<ImageEditSource>({
      resultId,
      extensionId: id,
      extensionVersion: version,
      documentVersion,
      sourceNodeId: isBlankDesign ? null : text(stored.sourceNodeId, NODE_ID_BOUNDS, badOrigin),
      baseImagePath: text(stored.baseImagePath, PATH_BOUNDS, badOrigin),
      baseImageSha256,
      documentPath: text(stored.documentPath, PATH_BOUNDS, badOrigin),
      documentSha256,
      documentBinaryPath: hasBinary ? text(stored.documentBinaryPath, PATH_BOUNDS, badOrigin) : undefined,
      documentBinarySha256,
    }),
  )
}

/**
 * Throws unless the node shows an image with a usable address. A picture without an edit record
 * gets null, but a malformed record throws.
 */
export function resolveImageEditSource(node: unknown): ImageEditSelection {
  if (!showsMedium(node, 'image')) throw new Error('请选择一张可用图片。')
  return Object.freeze({
    ...selectOriginal(node, 'image', saying('图片来源不可用。')),
    edit: optional(asRecord(asRecord(node).data).extensionSource, cleanImageEditSource) ?? null,
  })
}

/** Whether a node still offers the selected picture, and these are the bytes that it records. */
export function imageEditMatches(node: unknown, selection: ImageEditSelection, sha256: string): boolean {
  // Canonical JSON compares the nested edit record by content, which `===` could not. An empty
  // expected digest accepts any bytes, as the node recorded none.
  return holds(
    () =>
      canonicalJson(resolveImageEditSource(node)) === canonicalJson(selection) &&
      ['', sha256].includes(selection.expectedSha256),
  )
}

export function imageEditResultIds(resultId: unknown): { readonly nodeId: string; readonly edgeId: string } {
  const id = matching(resultId, RESULT_ID, saying('扩展结果身份无效。'))
  return { nodeId: `extension-result-${id}`, edgeId: `extension-source-${id}` }
}

/**
 * A malformed result id throws here, whereas a draft that differs from the result gives false.
 */
export function verifyEditedImageInstalled(draft: unknown, result: EditedImageResult): boolean {
  const { sourceNodeId, filePath, contentSha256 } = result
  const ids = imageEditResultIds(result.resultId)
  const data = onlyNodeData(draft, ids.nodeId, NODE_TYPES.material)
  // Cleaning both sides before comparing means that the order of keys in a saved file doesn't
  // matter.
  const sourceText = (source: unknown) => canonicalJson(cleanImageEditSource(source))
  // An image without a source must not have the link either: an edge with its id would claim an
  // origin that the result denies.
  const isLinkedAsRecorded =
    sourceNodeId === null
      ? withId(asRecord(draft).edges, ids.edgeId).length === 0
      : hasDerivedLink(draft, { ...ids, sourceNodeId })
  return (
    isLinkedAsRecorded &&
    hasFields(data, { kind: 'image', filePath, contentSha256, mimeType: 'image/png' }) &&
    holds(() => sourceText(data?.extensionSource) === sourceText(result.extensionSource))
  )
}
