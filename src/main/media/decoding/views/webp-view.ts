/*
 * Decodes WebP bytes in one of two view slots and confirms that the picture has the size the
 * caller expects. Width and height travel to the page with the bytes, and the page's answer must
 * repeat both exactly.
 */
import type { PixelSize } from '#shared/media/decoding/jobs.ts'
import { literal } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { failing } from '../failures.ts'
import { createDecodeView, type ViewKind, type ViewNeeds } from './decode-view.ts'

export type DecodeWebp = (buffer: Uint8Array, expected: PixelSize, signal?: AbortSignal) => Promise<PixelSize>

const WEBP_VIEW: ViewKind = {
  name: 'tessaryImageDecoder',
  page: 'image-decoder.html',
  slots: 2,
  partition: () => 'tessary-private-image-decoder',
  timeLimitMs: 10_000,
  // The two views share a partition, and so perhaps a process.
  terminates: false,
  codes: {
    unavailable: 'IMAGE_RUN_IMAGE_DECODER_UNAVAILABLE',
    timeout: 'IMAGE_RUN_IMAGE_DECODE_TIMEOUT',
    cancelled: 'IMAGE_RUN_HTTP_ABORTED',
    failed: 'IMAGE_RUN_IMAGE_DECODE',
  },
}

export function createWebpDecoder(needs: ViewNeeds): DecodeWebp {
  const view = createDecodeView(needs, WEBP_VIEW)
  const fail = failing(WEBP_VIEW.codes.failed)
  return (bytes, { width, height }, signal) => {
    // Made anew for each call because it holds that call's size. It reads two fields of the answer
    // and leaves others unchecked, unlike the exact record that the media decoder requires.
    const readSize = (answer: UnknownRecord) => ({
      width: literal(answer.width, width, fail),
      height: literal(answer.height, height, fail),
    })
    return view.run({ bytes, width, height }, readSize, signal)
  }
}
