import { assetDisplayUrl } from '#shared/canvas/draft/media-paths.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { PendingGeneratedArtifact, Size } from '#shared/canvas/types.ts'
import { within } from '#shared/kit/waiting.ts'
import { untilNoGesture } from '../runs/node-access.ts'
import type { VideoNodeController } from './video-controller.ts'

export const PLAYBACK_TIMEOUT_MS = 20_000

/** The size of the video's first picture once it is decoded. */
async function probePlayback(url: string): Promise<Size | 'decode' | 'timeout'> {
  const video = document.createElement('video')
  const probed = new Promise<Size | 'decode'>((resolve) => {
    video.addEventListener('loadeddata', () =>
      resolve(video.videoWidth > 0 ? { width: video.videoWidth, height: video.videoHeight } : 'decode'),
    )
    video.addEventListener('error', () => resolve('decode'))
    Object.assign(video, { muted: true, preload: 'auto', src: url })
  })
  const outcome = await within(PLAYBACK_TIMEOUT_MS, probed)
  video.removeAttribute('src')
  video.load()
  return outcome ?? 'timeout'
}

/** The node's player and the probe both try a pending video; the first verdict holds. */
export async function settlePendingVideo(
  session: CanvasSceneSession,
  videos: VideoNodeController,
  { nodeId, token }: { readonly nodeId: string; readonly token: string },
  verdict: 'plays' | 'decode' | 'timeout',
): Promise<void> {
  await untilNoGesture(session)
  if (verdict === 'plays') videos.promotePendingVideo(nodeId, token)
  else videos.rejectPendingVideo(nodeId, token, verdict)
}

/** Tries a pending video off screen, so that its result arrives also while its node is given no player. */
export async function checkPendingVideo(
  session: CanvasSceneSession,
  videos: VideoNodeController,
  nodeId: string,
  { token, generatedAsset }: PendingGeneratedArtifact,
): Promise<void> {
  const outcome = await probePlayback(assetDisplayUrl(generatedAsset))
  if (typeof outcome === 'string') return settlePendingVideo(session, videos, { nodeId, token }, outcome)
  await settlePendingVideo(session, videos, { nodeId, token }, 'plays')
  videos.recordVideoIntrinsicSize(nodeId, generatedAsset.path, outcome.width, outcome.height)
}
