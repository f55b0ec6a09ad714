import { CanvasSource, ImageSource, Texture } from 'pixi.js'
import { isAbsolutePath, localFileUrl } from '#shared/canvas/draft/media-paths.ts'
import { codedError } from '#shared/kit/errors.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'
import type { TextureHooks } from './texture-source-pool.ts'

const POSTER_WAIT_MS = 10_000
const POSTER_MAX_PIXELS = 4096 * 4096
const POSTER_LONGER_SIDE = 1024
/** Every WebGL 2 context of a desktop takes a texture of this side; a larger one would stay black. */
const IMAGE_LONGER_SIDE = 4096
const HAVE_CURRENT_DATA = 2

/** Cards are mostly seen smaller than their pictures: without mipmaps these shimmer. */
const SAMPLING = { autoGenerateMipmaps: true, scaleMode: 'linear', resolution: 1 } as const

const aborted = () => codedError('RENDERER_TEXTURE_PREPARE_ABORTED')
const posterUnavailable = () => codedError('RENDERER_VIDEO_POSTER_UNAVAILABLE')

function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw aborted()
}

/** Turns a bare file path into its address and leaves addresses alone, so applying it twice changes nothing. */
export function normalizeMediaAddress(address: string): string {
  const text = address.trim()
  return isAbsolutePath(text) ? localFileUrl(text) : text
}

/** WebGL refuses the pixels of another origin unless they were asked for as shared. */
function pointAt(element: HTMLImageElement | HTMLVideoElement, address: string): void {
  const url = normalizeMediaAddress(address)
  if (/^https?:/i.test(url)) element.crossOrigin = 'anonymous'
  element.src = url
}

export function fitWithin(width: number, height: number, longerSide: number): { width: number; height: number } {
  const scale = Math.min(1, longerSide / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

function scaledTexture(picture: CanvasImageSource, size: { width: number; height: number }): Texture | null {
  const canvas = Object.assign(document.createElement('canvas'), size)
  const context = canvas.getContext('2d')
  if (!context) return null
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, size.width, size.height)
  return new Texture({ source: new CanvasSource({ resource: canvas, transparent: true, ...SAMPLING }) })
}

async function loadImageTexture(sourceUrl: string, signal: AbortSignal): Promise<Texture | null> {
  if (typeof Image === 'undefined') throw codedError('RENDERER_TEXTURE_BROWSER_REQUIRED')
  throwIfAborted(signal)
  const image = new Image()
  image.decoding = 'async'
  let stopListening = () => {}
  await new Promise((resolve, reject) => {
    stopListening = releaseAll(
      listen(image, { load: resolve, error: () => reject(codedError('RENDERER_TEXTURE_PREPARE_FAILED')) }),
      listen(signal, {
        abort() {
          reject(aborted())
          image.removeAttribute('src')
        },
      }),
    )
    pointAt(image, sourceUrl)
  }).finally(() => stopListening())
  throwIfAborted(signal)
  await image.decode().catch(() => {})
  throwIfAborted(signal)
  const { naturalWidth: width, naturalHeight: height } = image
  if (Math.max(width, height) > IMAGE_LONGER_SIDE)
    return scaledTexture(image, fitWithin(width, height, IMAGE_LONGER_SIDE))
  return new Texture({ source: new ImageSource({ resource: image, ...SAMPLING }) })
}

function firstVideoFrame(video: HTMLVideoElement, sourceUrl: string, signal: AbortSignal): Promise<void> {
  let stopWaiting = () => {}
  return new Promise<void>((resolve, reject) => {
    const giveUp = () => reject(posterUnavailable())
    const timer = setTimeout(giveUp, POSTER_WAIT_MS)
    stopWaiting = releaseAll(
      () => clearTimeout(timer),
      listen(video, { loadeddata: () => video.readyState >= HAVE_CURRENT_DATA && resolve(), error: giveUp }),
      listen(signal, { abort: () => reject(aborted()) }),
    )
    pointAt(video, sourceUrl)
  }).finally(() => stopWaiting())
}

export async function captureVideoPoster(sourceUrl: string, signal: AbortSignal): Promise<Texture> {
  throwIfAborted(signal)
  const video = Object.assign(document.createElement('video'), { preload: 'auto', muted: true, playsInline: true })
  try {
    await firstVideoFrame(video, sourceUrl, signal)
    throwIfAborted(signal)
    const { videoWidth: width, videoHeight: height } = video
    if (!width || !height || width * height > POSTER_MAX_PIXELS) throw codedError('RENDERER_VIDEO_POSTER_SIZE')
    const poster = scaledTexture(video, fitWithin(width, height, POSTER_LONGER_SIDE))
    if (!poster) throw posterUnavailable()
    return poster
  } finally {
    video.pause()
    video.removeAttribute('src')
    video.load()
  }
}

/** The address of a poster may be a picture file or the video itself. */
export function createDefaultTextureLoader(): TextureHooks['loadTexture'] {
  return async ({ kind, signal, sourceUrl }) => {
    try {
      return await loadImageTexture(sourceUrl, signal)
    } catch (error) {
      if (kind !== 'video-poster' || signal.aborted) throw error
      return captureVideoPoster(sourceUrl, signal)
    }
  }
}
