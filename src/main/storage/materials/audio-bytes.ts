/*
 * Reads a canvas's own audio file whole, under the read gate and up to a size limit, and hands its
 * bytes to the page.
 */
import type { MaterialRequest } from './canvas-root.ts'
import { readHeldFile } from './held-file.ts'

/**
 * 128 MiB, enforced when the source is opened.
 */
export const MAX_AUDIO_WAVEFORM_BYTES = 134_217_728
export const WAVEFORM_FAILED = '音频波形读取失败。'

/** For the page to draw a waveform from. */
export async function readAudioBytes(request: MaterialRequest): Promise<{ readonly bytes: Uint8Array }> {
  const bytes = await request
    .withOwnedCanvasRoot('read', (canvas) =>
      readHeldFile(request.openOwnedSource(canvas, { maxBytes: MAX_AUDIO_WAVEFORM_BYTES })),
    )
    .catch((cause: unknown) => {
      // A busy root and a failed read look alike to the page; `cause` keeps the difference.
      throw new Error(WAVEFORM_FAILED, { cause })
    })
  if (bytes.length === 0) throw new Error('音频素材路径无效。')
  return { bytes }
}
