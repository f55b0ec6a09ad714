/*
 * Assembles the decoders and downloads into one frozen object. Each decoder is built once and used
 * twice, directly by callers and inside the matching download, so both paths go through the same
 * instance and whatever state it keeps.
 */
import type { DesktopHost } from '#desktop/host.ts'
import { createImageDownload, type DownloadImageAsset } from './downloads/image-download.ts'
import { createMediaDownload, type DownloadMediaAsset } from './downloads/media-download.ts'
import { createImageDecoder, type DecodeImage } from './images/decode-image.ts'
import { headerSize } from './images/image-header.ts'
import type { ViewNeeds } from './views/decode-view.ts'
import { createMediaDecoder, type DecodeMedia } from './views/media-view.ts'
import { createWebpDecoder } from './views/webp-view.ts'

export interface MediaDecodingNeeds extends ViewNeeds {
  /**
   * Widens the host that the views need by the images part, which only the image decoder uses.
   */
  readonly host: ViewNeeds['host'] & Pick<DesktopHost, 'images'>
}

export interface MediaDecoding {
  readonly headerSize: typeof headerSize
  readonly decodeImage: DecodeImage
  readonly decodeMedia: DecodeMedia
  readonly downloadImageAsset: DownloadImageAsset
  readonly downloadMediaAsset: DownloadMediaAsset
}

/** One for the process: it owns the slots of the hidden views. */
export function createMediaDecoding(needs: MediaDecodingNeeds): MediaDecoding {
  const decodeMedia = createMediaDecoder(needs)
  const decodeImage = createImageDecoder({ images: needs.host.images, decodeWebp: createWebpDecoder(needs) })
  return Object.freeze({
    headerSize,
    decodeImage,
    decodeMedia,
    downloadImageAsset: createImageDownload(decodeImage),
    downloadMediaAsset: createMediaDownload(decodeMedia),
  })
}
