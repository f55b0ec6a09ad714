/**
 * Holds the checks and byte readers that the container readers share. The two checks differ in the
 * error code they throw.
 */
export function checkAudio(condition: unknown): asserts condition {
  if (!condition) throw new Error('MEDIA_AUDIO_DECODE')
}

export function checkVideo(condition: unknown): asserts condition {
  if (!condition) throw new Error('MEDIA_VIDEO_DECODE')
}

/**
 * Keeps the offset, so positions count from the start of a subarray.
 */
export const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export const tagAt = (bytes: Uint8Array, offset: number, length = 4) =>
  String.fromCharCode(...bytes.subarray(offset, offset + length))
