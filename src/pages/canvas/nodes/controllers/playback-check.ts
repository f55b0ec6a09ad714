/*
 * Decides whether a freshly generated video can be shown by loading it in a video element outside
 * the page. The probe ends with a size, a decoding failure or a timeout. Once no gesture is
 * running, the pending video is then promoted or rejected under its token.
 */
import { assetDisplayUrl } from '../../../../shared/canvas/draft/media-paths.ts'
import type { CanvasSceneSession } from '../../../../shared/canvas/scene/session/scene-session.ts'
import type { PendingGeneratedArtifact, Size } from '../../../../shared/canvas/types.ts'
import { untilNoGesture } from '../runs/node-access.ts'
import type { VideoNodeController } from './video-controller.ts'

const PLAYBACK_TIMEOUT_MS = 20_000

/** The size of the video's first picture once it is decoded. */
function probePlayback(url: string): Promise<Size | 'decode' | 'timeout'> {
  const video = document.createElement('video')
  let timer: ReturnType<typeof setTimeout>
  return new Promise<Size | 'decode' | 'timeout'>((resolve) => {
    // The first call of resolve wins, so a late event after the timeout changes nothing.
    timer = setTimeout(resolve, PLAYBACK_TIMEOUT_MS, 'timeout')
    // Data without a picture, such as a file with sound alone, has width 0 and counts as a
    // decoding failure.
    video.addEventListener('loadeddata', () =>
      resolve(video.videoWidth > 0 ? { width: video.videoWidth, height: video.videoHeight } : 'decode'),
    )
    video.addEventListener('error', () => resolve('decode'))
    Object.assign(video, { muted: true, preload: 'auto', src: url })
  }).finally(() => {
    clearTimeout(timer)
    // Removing the source and calling load makes the element drop its media, which could otherwise
    // go on loading after a timeout.
    video.removeAttribute('src')
    video.load()
  })
}

/** Tries a pending video off screen, so that its result arrives wherever the user is looking. */
export async function checkPendingVideo(
  session: CanvasSceneSession,
  videos: VideoNodeController,
  nodeId: string,
  { token, generatedAsset }: PendingGeneratedArtifact,
): Promise<void> {
  const outcome = await probePlayback(assetDisplayUrl(generatedAsset))
  await untilNoGesture(session)
  // The size is recorded only if the promotion was accepted for this token.
  if (typeof outcome === 'string') videos.rejectPendingVideo(nodeId, token, outcome)
  else if (videos.promotePendingVideo(nodeId, token))
    videos.recordVideoIntrinsicSize(nodeId, generatedAsset.path, outcome.width, outcome.height)
}
