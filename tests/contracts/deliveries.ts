import { onTestFinished } from 'vitest'
import { images } from '#desktop/images.ts'
import { type GenerationDeliveryNeeds, registerGenerationDelivery } from '#main/generation/delivery/register.ts'
import { createImageDownload } from '#main/media/decoding/downloads/image-download.ts'
import { createMediaDownload } from '#main/media/decoding/downloads/media-download.ts'
import { createImageDecoder } from '#main/media/decoding/images/decode-image.ts'
import { headerSize } from '#main/media/decoding/images/image-header.ts'
import type { DecodeMedia } from '#main/media/decoding/views/media-view.ts'
import type { startStorage } from '#main/storage/grants/testing.ts'
import type { MediaDecodeFacts } from '#shared/media/decoding/jobs.ts'

const unused = () => Promise.reject(new Error('not needed here'))
const ofFirstPath = async () => ({ ok: false, error: 'first path' }) as const

/** The service's word, where the application would ask a browser. */
const believe: DecodeMedia = async (_bytes, { durationMs, width, height, hasAudio }) =>
  ({ durationMs, width, height, hasAudio }) as MediaDecodeFacts

/** Reads pictures as the application does; of other media the bytes are proven, not their content. */
export function pictureDecoding() {
  const decodeImage = createImageDecoder({ images, decodeWebp: unused })
  return {
    headerSize,
    decodeImage,
    downloadImageAsset: createImageDownload(decodeImage),
    downloadMediaAsset: createMediaDownload(believe),
  }
}

/** Where the results of a project's generations go. Models of the first run path are answered by `firstPath`. */
export function deliverTo(
  project: ReturnType<typeof startStorage>,
  createManualRuntime?: GenerationDeliveryNeeds['createManualRuntime'],
  firstPath: Partial<Pick<GenerationDeliveryNeeds, 'runDesktopNodeExecution' | 'quoteDesktopNodeExecution'>> = {},
) {
  const delivery = registerGenerationDelivery({
    ...project,
    assertTrustedFeedbackFrame: () => undefined,
    pageById: () => undefined,
    runDesktopNodeExecution: unused,
    previewDesktopNodePrice: ofFirstPath,
    quoteDesktopNodeExecution: ofFirstPath,
    createManualRuntime,
    ...firstPath,
  })
  onTestFinished(delivery.dispose)
  return delivery
}
