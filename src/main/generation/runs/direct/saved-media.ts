/*
 * Checks received audio or video bytes and stores them as an artifact of the run's project,
 * returning what the result of the run needs to refer to the file.
 */
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import { extensionFromMimeType } from '#main/media/types/file-extension.ts'
import { normalizeGeneratedMediaBuffer } from '#main/media/types/generated-media-validation.ts'
import { writeGeneratedArtifact } from '#main/storage/projects/artifacts/artifact-writes.ts'
import type { DirectRunRequest } from './direct-run.ts'

/**
 * The keys are also the kinds that the save accepts, so a new row widens its parameter type.
 */
const KINDS = {
  audio: { folder: 'audio', label: '音频模型产物' },
  video: { folder: 'videos', label: '视频模型产物' },
}

export interface SavedMedia {
  readonly path: string
  readonly mimeType: string
  readonly sizeBytes: number
}

/** Nothing is written unless the bytes are of the kind. Raw PCM is named like any unknown sound, ".mp3". */
export function saveGeneratedMedia(
  kind: keyof typeof KINDS,
  received: MediaBytes,
  modelName: string,
  request: DirectRunRequest,
): SavedMedia {
  const { folder, label } = KINDS[kind]
  // From here on the checked bytes and type count, not the received ones: extension, stored file
  // and reported size must describe the same data.
  const { bytes, mimeType } = normalizeGeneratedMediaBuffer(received.bytes, received.mimeType, kind, label)
  const extension = extensionFromMimeType(mimeType, kind).replace('pcm', 'mp3')
  const path = writeGeneratedArtifact(request, { kind: folder, bytes, mimeType, modelName, extension })
  return { path, mimeType, sizeBytes: bytes.length }
}
