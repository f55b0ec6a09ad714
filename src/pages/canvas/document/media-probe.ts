/*
 * Finds the preview size of a media file, and a video's duration, by letting the browser load it
 * from a URL. Audio gets its default at once. An image or video element reports success or failure
 * through the same promise, which is awaited for a limited time before the element is released.
 */
import { defaultNodeFrames, fitMaterialPreview } from '#shared/canvas/nodes/size-policies.ts'
import type { MediaKind, Size } from '#shared/canvas/types.ts'
import { defer, within } from '#shared/kit/waiting.ts'

export interface ProbedPreview extends Size {
  readonly durationMs?: number
}

const PROBE_TIMEOUT_MS = 4000

/** Starts loading and answers the function that lets go of the file. */
type Probe = (url: string, finish: (preview: ProbedPreview) => void) => () => void

function fitted(width: number, height: number): Size {
  const { previewWidth, previewHeight } = fitMaterialPreview(width, height)
  return { width: previewWidth, height: previewHeight }
}

const probeImage: Probe = (url, finish) => {
  const image = new Image()
  image.decoding = 'async'
  image.onload = () => finish(fitted(image.naturalWidth || image.width, image.naturalHeight || image.height))
  // An error finishes with the default size, so the import need not wait for the timeout.
  image.onerror = () => finish(defaultNodeFrames.material)
  image.src = url
  return () => image.removeAttribute('src')
}

const probeVideo: Probe = (url, finish) => {
  const video = document.createElement('video')
  video.muted = true
  video.preload = 'metadata'
  video.onloadedmetadata = () => {
    // The duration can be NaN or infinite; it then becomes 0 and is left out. 2.5 seconds gives
    // 2500.
    const durationMs = Number.isFinite(video.duration) ? Math.round(video.duration * 1000) : 0
    finish({ ...fitted(video.videoWidth, video.videoHeight), ...(durationMs > 0 && { durationMs }) })
  }
  video.onerror = () => finish(defaultNodeFrames.material)
  video.src = url
  return () => {
    video.removeAttribute('src')
    // Removing `src` alone does not stop a media element; `load()` makes it drop the resource.
    video.load()
  }
}

/** Never fails: a file that cannot be read in time gets the default size. */
export async function probeMediaPreviewSize(kind: MediaKind, url: string): Promise<ProbedPreview> {
  if (kind === 'audio') return defaultNodeFrames.audio
  const probed = defer<ProbedPreview>()
  const release = (kind === 'image' ? probeImage : probeVideo)(url, probed.resolve)
  const preview = await within(PROBE_TIMEOUT_MS, probed.promise)
  // Runs after a timeout too, so a stalled load does not go on.
  release()
  return preview ?? defaultNodeFrames.material
}
