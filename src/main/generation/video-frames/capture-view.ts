/*
 * Turns an MP4 video into checked PNG frames by way of a page in a decode view. The input is
 * checked for mode, size and type, copied and handed to the view; the page's answer then goes
 * through cleanFrames, which first checks the fields and ranges of the frames and then decodes the
 * pictures one by one. Byte size and digest are computed here from the received bytes. One failed
 * check rejects the whole capture, so there is no partial list.
 */
import { sha256 } from '#primitives'
import type { HostImages } from '#desktop/images.ts'
import { LAST_FRAME_TOLERANCE_SECONDS } from '#shared/canvas/derived/frame-identity.ts'
import { MAX_FRAME_BYTES } from '#shared/canvas/derived/frame-result.ts'
import {
  FRAME_KINDS_OF_MODE,
  type FrameKind,
  type FrameMode,
  isFrameMode,
  type PixelSize,
} from '#shared/media/decoding/jobs.ts'
import { MEDIA_LIMITS } from '#shared/media/decoding/limits.ts'
import { exactRecord, finiteNumber, list, literal, safeInteger, text } from '#shared/kit/records.ts'
import { detectVideoMimeType } from '#main/media/types/generated-media-validation.ts'
import { isSameSize, startsAsPng } from '#main/media/decoding/images/image-header.ts'
import type { MediaDecodingNeeds } from '#main/media/decoding/media-decoding.ts'
import { createDecodeView, type ViewKind } from '#main/media/decoding/views/decode-view.ts'
import { fail } from '../records/video-frames/failures.ts'

const FRAME_VIEW: ViewKind = {
  name: 'tessaryFrameCapture',
  page: 'frame-capture.html',
  slots: 1,
  // The job id is part of the name, so jobs with different ids do not share a partition.
  partition: (jobId) => `tessary-private-frame-capture-${jobId}`,
  timeLimitMs: MEDIA_LIMITS.timeoutMs,
  terminates: true,
  codes: {
    unavailable: 'LOCAL_FRAME_UNAVAILABLE',
    timeout: 'LOCAL_FRAME_TIMEOUT',
    cancelled: 'LOCAL_FRAME_ABORTED',
    failed: 'LOCAL_FRAME_DECODE',
  },
}

const FRAME_KEYS = ['kind', 'capturedAtSeconds', 'durationSeconds', 'width', 'height', 'dataUrl'] as const
const PNG_ADDRESS = 'data:image/png;base64,'
/**
 * Counts characters, not bytes: base64 spends four characters on three bytes, so this admits just
 * under 36 MiB of picture. It bounds the text before decoding; MAX_FRAME_BYTES bounds the bytes
 * after it.
 */
const MAX_ADDRESS_LENGTH = 48 * 1024 * 1024

export interface CapturedVideoFrame extends PixelSize {
  readonly kind: FrameKind
  readonly capturedAtSeconds: number
  readonly durationSeconds: number
  readonly mimeType: 'image/png'
  readonly sizeBytes: number
  readonly sha256: string
  readonly buffer: Buffer
}

export type CaptureVideoFrames = (
  buffer: Uint8Array,
  mode: FrameMode,
  signal?: AbortSignal,
) => Promise<readonly CapturedVideoFrame[]>

/**
 * Throws, so it can serve both as the failure callback of the record readers and as the last
 * branch of an expression.
 */
const refused = () => fail('RESULT')

function readPng(value: unknown): Buffer {
  const address = text(value, { maxLength: MAX_ADDRESS_LENGTH }, refused)
  const encoded = address.slice(PNG_ADDRESS.length).replace(/={1,2}$/, '')
  // Buffer.from does not throw on characters outside the base64 alphabet, so they must be caught
  // here. Up to two trailing = signs were removed above; one anywhere else is refused.
  if (!address.startsWith(PNG_ADDRESS) || /[^A-Za-z0-9+/]/.test(encoded)) refused()
  const bytes = Buffer.from(encoded, 'base64')
  return bytes.length <= MAX_FRAME_BYTES && startsAsPng(bytes) ? bytes : refused()
}

function readFrame(value: unknown, kind: FrameKind): CapturedVideoFrame {
  const frame = exactRecord(value, FRAME_KEYS, refused)
  literal(frame.kind, kind, refused)
  const width = safeInteger(frame.width, { min: 1, max: MEDIA_LIMITS.maxDimension }, refused)
  const height = safeInteger(frame.height, { min: 1, max: MEDIA_LIMITS.maxDimension }, refused)
  // The smallest positive double as an inclusive minimum means that the duration must be above 0.
  const durationSeconds = finiteNumber(frame.durationSeconds, { min: Number.MIN_VALUE }, refused)
  // Two sides can each be within maxDimension and still give too many pixels, so the product has
  // its own limit.
  if (width * height > MEDIA_LIMITS.maxPixels || durationSeconds * 1000 > MEDIA_LIMITS.maxVideoMs) refused()
  // A last frame must lie within the tolerance before the end. Math.max keeps the lower bound at 0
  // for a video shorter than the tolerance; a frame of another kind must be taken at exactly 0.
  const atTheEnd = { min: Math.max(0, durationSeconds - LAST_FRAME_TOLERANCE_SECONDS), max: durationSeconds }
  const capturedAtSeconds = finiteNumber(
    frame.capturedAtSeconds,
    kind === 'last' ? atTheEnd : { min: 0, max: 0 },
    refused,
  )
  const buffer = readPng(frame.dataUrl)
  const file = { mimeType: 'image/png', sizeBytes: buffer.length, sha256: sha256(buffer), buffer } as const
  return Object.freeze({ kind, capturedAtSeconds, durationSeconds, width, height, ...file })
}

/** Nothing that the page says of a picture is believed: each is decoded again here. */
export async function cleanFrames(answered: unknown, mode: FrameMode, images: Pick<HostImages, 'decodeCompletely'>) {
  const kinds = FRAME_KINDS_OF_MODE[mode]
  const bounds = { min: kinds.length, max: kinds.length }
  // The count must be exact and the order counts too: the frame at index 1 must be of the second
  // kind of the mode.
  const frames = list(answered, bounds, (frame, index) => readFrame(frame, kinds[index]!), refused)
  for (const frame of frames) {
    // The frames stem from one video, so their durations must be identical, with no tolerance.
    literal(frame.durationSeconds, frames[0]?.durationSeconds, refused)
    if (!isSameSize(await images.decodeCompletely(frame.buffer).catch(refused), frame)) refused()
  }
  return frames
}

export const isMp4 = (bytes: Uint8Array) => detectVideoMimeType(bytes) === 'video/mp4'

/** One capture at a time in the process; the checks before the view exists throw at once. */
export function createFrameCapture(needs: MediaDecodingNeeds): CaptureVideoFrames {
  const view = createDecodeView(needs, FRAME_VIEW)
  return (buffer, mode, signal) => {
    if (!isFrameMode(mode)) fail('MODE')
    // Stands before the copy, so an oversized input is never duplicated in memory.
    if (buffer.length < 1 || buffer.length > MEDIA_LIMITS.maxBytes) fail('INPUT_LIMIT')
    view.assertAvailable(signal)
    // A copy, so that a caller who changes its buffer during the capture cannot alter the bytes
    // whose type was checked.
    const bytes = Buffer.from(buffer)
    if (!isMp4(bytes)) fail('TYPE')
    return view.run({ bytes, mode }, ({ frames }) => cleanFrames(frames, mode, needs.host.images), signal)
  }
}
