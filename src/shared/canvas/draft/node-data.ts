/*
 * Cleans the stored data of material, text and document nodes. Missing or unreadable fields mostly
 * get defaults, and several are worked out from others: a material's address from its file path, a
 * document's count, preview and readability from its text. Image-only facts on another kind of
 * material, and refused pixel sizes, throw a coded error instead, so such a node is rejected
 * rather than quietly changed.
 */
import { codedError } from '#shared/kit/errors.ts'
import { optional, refuse, safeInteger } from '#shared/kit/records.ts'
import { asRecord, asText, finiteOr, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { DEFAULT_TEXT_PLACEHOLDER } from '../constants.ts'
import { cleanVideoFrameRecord } from '../derived/frame-identity.ts'
import { cleanImageEditSource } from '../derived/image-edit.ts'
import { cleanTranscriptRecord } from '../derived/transcript-identity.ts'
import { defaultNodeFrames, fitMaterialPreview } from '../nodes/size-policies.ts'
import { normalizeTextTableMode } from '../table/content-record.ts'
import type { DocumentNodeData, MaterialNodeData, MediaKind, TextNodeData } from '../types.ts'
import { normalizeReferenceAnnotation, normalizeVisualSummary } from './annotations.ts'
import { normalizeArtifactVersions } from './artifact-versions.ts'
import { choice, flag, nonBlank, nonEmpty, onlyTrue, positive, sha256Text } from './fields.ts'
import { displayUrl, lastingAddress } from './media-paths.ts'
import { normalizeTextLayoutFields } from './text-layout.ts'

// The data rules of material, text and document nodes. Key order is part of the file format.

const IMAGE_SIDE = { min: 1, max: 16384 }
/**
 * A floor for width and height separately; audio previews are not fitted as a pair.
 */
const MINIMUM_AUDIO_SIDE = 80
const PREVIEW_LINES = 6

export function normalizeMaterialNodeData(data: unknown): MaterialNodeData {
  const stored = asRecord(data)
  const kind = choice(stored.kind, MEDIA_KINDS) ?? 'image'
  const filePath = trimmedText(stored.filePath)
  // A file path overrules any stored address. Without one, a blob address becomes empty, because
  // it can't outlive its page, and the material then counts as missing unless a stored flag says
  // otherwise.
  const objectUrl = filePath ? displayUrl(filePath) : lastingAddress(stored.objectUrl)
  const imageOnly = <Value>(value: unknown, code: string, clean: (present: unknown) => Value) =>
    optional(value, (present) => {
      // A present value on a video or audio material throws under the caller's code. An unknown
      // kind has already become `'image'`, so it passes this check.
      if (kind !== 'image') throw codedError(code)
      return clean(present)
    })
  // A stored `sourceMissing` boolean wins over the computed one, so a caller wanting a fresh
  // answer must pass undefined. `contentSha256` on other kinds is dropped without an error, unlike
  // the two sources.
  return withoutAbsent<MaterialNodeData>({
    ...imagePixelSize(stored, kind),
    extensionSource: imageOnly(stored.extensionSource, 'CANVAS_EXTENSION_IMAGE_TYPE_INVALID', cleanImageEditSource),
    frameSource: imageOnly(stored.frameSource, 'CANVAS_FRAME_TYPE_INVALID', cleanVideoFrameRecord),
    displayName: nonEmpty(stored.displayName),
    contentSha256: kind === 'image' ? sha256Text(stored.contentSha256) : undefined,
    durationMs: positive(stored.durationMs),
    fileName: asText(stored.fileName, '未命名素材'),
    filePath,
    fileSize: asText(stored.fileSize),
    kind,
    locked: onlyTrue(stored.locked),
    mimeType: asText(stored.mimeType),
    objectUrl,
    ...previewSize(stored, kind),
    referenceAnnotation: normalizeReferenceAnnotation(stored.referenceAnnotation),
    sourceMissing: flag(stored.sourceMissing) ?? (!filePath && !objectUrl),
    thumbnailPath: nonBlank(stored.thumbnailPath),
    visualSummary: normalizeVisualSummary(stored.visualSummary),
  })
}

function imagePixelSize({ imageWidth, imageHeight }: UnknownRecord, kind: MediaKind) {
  // No size at all is fine, but once either side is present both are checked, so a width can't be
  // kept alone beside a refused height.
  if (imageWidth === undefined && imageHeight === undefined) return {}
  const fail = () => refuse('CANVAS_IMAGE_DIMENSIONS_INVALID')()
  if (kind !== 'image') return fail()
  return {
    imageWidth: safeInteger(imageWidth, IMAGE_SIDE, fail),
    imageHeight: safeInteger(imageHeight, IMAGE_SIDE, fail),
  }
}

function previewSize(stored: UnknownRecord, kind: MediaKind) {
  const fallback = defaultNodeFrames[kind === 'audio' ? 'audio' : 'material']
  const width = finiteOr(stored.previewWidth, fallback.width)
  const height = finiteOr(stored.previewHeight, fallback.height)
  const audioSide = (side: number) => Math.max(MINIMUM_AUDIO_SIDE, Math.round(side))
  // Each audio side is rounded and raised on its own: 120.6 becomes 121 and 40 becomes 80. Other
  // kinds pass both sides together to `fitMaterialPreview`.
  if (kind === 'audio') return { previewHeight: audioSide(height), previewWidth: audioSide(width) }
  const { previewHeight, previewWidth } = fitMaterialPreview(width, height)
  return { previewHeight, previewWidth }
}

export function normalizeTextNodeData(data: unknown): TextNodeData {
  const stored = asRecord(data)
  const transcriptionSource = optional(stored.transcriptionSource, cleanTranscriptRecord)
  // Versions are kept only beside a transcription source; without one the `&&` yields undefined
  // and stored versions are not read. `title` stays absent when it was absent, instead of turning
  // into a default text.
  return withoutAbsent<TextNodeData>({
    transcriptionSource,
    artifactVersions: transcriptionSource && normalizeArtifactVersions(stored.artifactVersions),
    autoFocus: false,
    kind: 'text',
    locked: onlyTrue(stored.locked),
    placeholder: asText(stored.placeholder, DEFAULT_TEXT_PLACEHOLDER),
    text: asText(stored.text),
    ...normalizeTextLayoutFields(stored),
    ...normalizeTextTableMode(stored),
    title: optional(stored.title, asText),
  })
}

export function normalizeDocumentNodeData(data: unknown): DocumentNodeData {
  const stored = asRecord(data)
  // Read first because the count, preview and readability fall back on it.
  const text = asText(stored.text)
  // A stored count is rounded and kept at 0 or above: 12.6 becomes 13 and -3 becomes 0. Without
  // one, `'  ab '` counts as 2. An extension of `'.PDF'` is stored as `'pdf'`.
  return withoutAbsent<DocumentNodeData>({
    characterCount: Math.max(0, Math.round(finiteOr(stored.characterCount, text.trim().length))),
    extension: asText(stored.extension).replace(/^\.+/, '').toLowerCase(),
    fileName: asText(stored.fileName, '未命名文档'),
    filePath: trimmedText(stored.filePath),
    fileSize: asText(stored.fileSize),
    importedAt: finiteOr(stored.importedAt, 0),
    kind: 'document',
    locked: onlyTrue(stored.locked),
    mimeType: asText(stored.mimeType),
    preview: nonEmpty(stored.preview) ?? documentPreview(text),
    readable: flag(stored.readable) ?? text.trim() !== '',
    text,
    textTruncated: onlyTrue(stored.textTruncated),
  })
}

function documentPreview(text: string): string {
  // Blank lines go before the cut, so the limit counts six lines with text, each trimmed. Empty
  // text gives an empty preview.
  return text
    .split('\n')
    .flatMap((line) => nonBlank(line) ?? [])
    .slice(0, PREVIEW_LINES)
    .join('\n')
}
