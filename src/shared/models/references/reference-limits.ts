import { MEDIA_KIND_LABELS, type MediaKind } from '#shared/media/media-kinds.ts'

const MIB = 1024 * 1024

/** The count for each kind, and in total, where a model publishes no slots or a slot no capacity. */
export const LEGACY_IMAGE_REFERENCE_LIMIT = 8

/** The ceiling of each kind and of the total for video models. */
export const VIDEO_REFERENCE_TOTAL_LIMIT = 12

/** The most references that one run may carry. */
export const RUNTIME_REFERENCE_MAX_COUNT = 16

/** The largest reference file that may be uploaded. Whole MiB: the user's texts state them in MB. */
export const PUBLIC_UPLOAD_MAX_BYTES = Object.freeze({ image: 30 * MIB, video: 64 * MIB, audio: 20 * MIB })

/** The most reference bytes that one run reads from local files or embedded data. */
export const RUNTIME_REFERENCE_MATERIALIZE_TOTAL_MAX_BYTES = 192 * MIB

export const AUDIO_PRODUCTION_REFERENCE_MAX_BYTES = 7 * MIB

export const REFERENCE_TOO_LARGE = 'CLIENT_REFERENCE_FILE_TOO_LARGE'

export const uploadLimitInMegabytes = (kind: MediaKind): number => PUBLIC_UPLOAD_MAX_BYTES[kind] / MIB

export const describeUploadLimit = (kind: MediaKind): string =>
  `参考${MEDIA_KIND_LABELS[kind]}超过 ${uploadLimitInMegabytes(kind)}MB 上传上限，请压缩后再生成。`
