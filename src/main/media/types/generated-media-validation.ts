/*
 * Finds the MIME type of generated media and throws when the bytes look like an error page or fit
 * no known format of the wanted kind. The error check runs before detection, and both work on a
 * short sample from the start, so large files are not scanned. A successful result pairs the
 * caller's own bytes with the type found.
 */
import { asText, trimmedText } from '#shared/kit/values.ts'

// The real type of a file comes from its first bytes. The declared type only exposes error pages, tells QuickTime
// from MP4 and names raw PCM, which has no signature.

const SAMPLE_BYTES = 256
const PREVIEW_BYTES = 180
const PREVIEW_LENGTH = 120
/**
 * In a full sample of 256 bytes, 236 printable ones are enough (0.922) and 235 are not (0.918).
 */
const TEXT_SHARE = 0.92

export interface ValidatedMedia<Bytes extends Uint8Array = Uint8Array> {
  /** The very bytes that were given. */
  readonly bytes: Bytes
  readonly mimeType: string
}

type Signature = readonly [pattern: RegExp, mimeType: string]

/**
 * Patterns run over latin1 text, where one character stands for one byte, so \xff matches the byte
 * 255. The s flag lets the dots also match a size byte that happens to be a line break.
 */
const IMAGE_SIGNATURES: readonly Signature[] = [
  [/^\x89PNG\r\n\x1a\n/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^GIF8[79]a/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^.{4}ftypavi[fs]/s, 'image/avif'],
]

const AUDIO_SIGNATURES: readonly Signature[] = [
  [/^ID3/, 'audio/mpeg'],
  [/^\xff[\xe0-\xff]/, 'audio/mpeg'],
  [/^fLaC/, 'audio/flac'],
  [/^OggS/, 'audio/ogg'],
  [/^RIFF.{4}WAVE/s, 'audio/wav'],
  [/^.{4}ftyp(?:M4A.|mp42|isom|iso2)/s, 'audio/mp4'],
]

/**
 * The first match wins, so the QuickTime brand must stand before the general ftyp pattern.
 */
const VIDEO_SIGNATURES: readonly Signature[] = [
  [/^\x1a\x45\xdf\xa3/, 'video/webm'],
  [/^.{4}ftypqt {2}/s, 'video/quicktime'],
  [/^.{4}ftyp/s, 'video/mp4'],
]

function sampleOf(bytes: unknown): Buffer {
  if (!(bytes instanceof Uint8Array)) return Buffer.alloc(0)
  // Buffer.from on an ArrayBuffer makes a view, not a copy. The byte offset matters when the given
  // array is itself a slice of a larger buffer.
  return Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, SAMPLE_BYTES))
}

/**
 * Images and video need all 12 bytes, since a brand such as avif ends at the twelfth. Audio needs
 * 4. An empty string means that nothing was recognised.
 */
function detect(bytes: unknown, signatures: readonly Signature[], minimumLength: number): string {
  const head = sampleOf(bytes).toString('latin1', 0, 12)
  return head.length < minimumLength ? '' : (signatures.find(([pattern]) => pattern.test(head))?.[1] ?? '')
}

const isRawSound = (mimeType: string) => /pcm|l16/.test(mimeType)

/**
 * Audio/L16; rate=24000 becomes audio/l16.
 */
export const cleanMimeType = (value: unknown): string => asText(value).split(';')[0]!.trim().toLowerCase()

export const detectImageMimeType = (bytes: unknown): string => detect(bytes, IMAGE_SIGNATURES, 12)

export function detectAudioMimeType(bytes: unknown, declaredMimeType?: unknown): string {
  if (sampleOf(bytes).length < 4) return ''
  const declared = cleanMimeType(declaredMimeType)
  // A signature wins over the declared type. Without one, a declared raw type is believed and
  // returned without its parameters.
  return detect(bytes, AUDIO_SIGNATURES, 4) || (isRawSound(declared) ? declared : '')
}

export function detectVideoMimeType(bytes: unknown, declaredMimeType?: unknown): string {
  const detected = detect(bytes, VIDEO_SIGNATURES, 12)
  // The declared type can change MP4 into QuickTime, but detected WebM stays WebM.
  return detected === 'video/mp4' && /quicktime|mov/.test(cleanMimeType(declaredMimeType))
    ? 'video/quicktime'
    : detected
}

function textPreview(bytes: unknown): string {
  return sampleOf(bytes).toString('utf8', 0, PREVIEW_BYTES).replace(/\s+/g, ' ').trim().slice(0, PREVIEW_LENGTH)
}

function bufferLooksLikeText(bytes: unknown): boolean {
  const sample = sampleOf(bytes).toString('latin1')
  // Bytes above 0x7e count against text, so a UTF-8 message written mostly in Chinese does not
  // look like text here.
  return sample !== '' && sample.replace(/[^\t\n\r\x20-\x7e]/g, '').length / sample.length > TEXT_SHARE
}

function assertNotObviousErrorPayload(bytes: unknown, declaredMimeType: unknown, label: string): void {
  if (sampleOf(bytes).length === 0) throw new Error(`${label}没有返回有效文件。`)
  const declared = cleanMimeType(declaredMimeType)
  const preview = textPreview(bytes)
  // A raw sample may well have the value of a bracket.
  const beginsLikeJson = /^[{[]/.test(preview) && (!isRawSound(declared) || bufferLooksLikeText(bytes))
  // The declared type alone can cause refusal: image/svg+xml contains xml and is refused whatever
  // its bytes are.
  if (/html|json|text|xml/.test(declared) || /^<(?:!doctype|html|\?xml)/i.test(preview) || beginsLikeJson) {
    throw new Error(`${label}返回的不是有效文件：${preview || declared || '空内容'}`)
  }
}

const KINDS = new Map([
  ['image', { detect: detectImageMimeType, noun: '图片', label: '图片产物' }],
  ['audio', { detect: detectAudioMimeType, noun: '音频', label: '生成产物' }],
  ['video', { detect: detectVideoMimeType, noun: '视频', label: '生成产物' }],
])
const OTHER_KIND = { detect: () => '', noun: '文件', label: '生成产物' }

export function normalizeGeneratedMediaBuffer<Bytes extends Uint8Array>(
  bytes: Bytes,
  declaredMimeType: unknown,
  mediaKind: unknown,
  label?: string,
): ValidatedMedia<Bytes> {
  // An unknown kind falls back to a detector that finds nothing, so the call ends in an error.
  const kind = KINDS.get(trimmedText(mediaKind).toLowerCase()) ?? OTHER_KIND
  const subject = label ?? kind.label
  // Must come before detection: a JSON error declared as audio/pcm has no signature and would
  // otherwise be accepted as raw sound.
  assertNotObviousErrorPayload(bytes, declaredMimeType, subject)
  const mimeType = kind.detect(bytes, declaredMimeType)
  if (mimeType) return { bytes, mimeType }
  // The content is quoted if it looks like text, which keeps binary data out of the message.
  throw new Error(`${subject}返回的不是有效${kind.noun}${bufferLooksLikeText(bytes) ? `：${textPreview(bytes)}` : ''}`)
}

export function normalizeGeneratedImageBuffer<Bytes extends Uint8Array>(
  bytes: Bytes,
  declaredMimeType?: unknown,
  label?: string,
): ValidatedMedia<Bytes> {
  return normalizeGeneratedMediaBuffer(bytes, declaredMimeType, 'image', label)
}
