import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import type { HostImages, ImageConversion } from '#desktop/images.ts'
import { HEX64_PATTERN, orNull } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import { replaceFileDurableAsync } from '#main/platform/files/atomic-publish.ts'
import type { StableFileHandle } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { createReadMemory } from '../grants/identity/read-memory.ts'
import type { MaterialRequest } from './canvas-root.ts'
import { readHeldFile } from './held-file.ts'

export const CANVAS_IMAGE_THUMBNAIL_MAX_EDGE = 960
/** A canvas shows hundreds of small cards at once, and reading as many whole thumbnails takes it seconds. */
const CARD_MAX_EDGE = 384
export const THUMBNAIL_FAILED = '图片缩略图生成失败。'

const MAX_IMAGE_SOURCE_BYTES = 134_217_728
const FIRST_SIDEWAYS_ORIENTATION = 5
const MOST_KNOWN_IMAGES = 4096

export interface ThumbnailNeeds {
  readonly images: Pick<HostImages, 'inspect' | 'convert'>
  readonly userDataPath: string
  /** Asked on every request; empty for the folder in the user data. */
  readonly thumbnailCacheRoot?: () => string
}

export function resolveCanvasImageThumbnailCacheRoot(userDataPath: string, configured = ''): string {
  const folder = configured.trim() || join(userDataPath, 'canvas-image-thumbnails')
  if (!isAbsolute(folder)) throw new Error('图片缩略图缓存位置无效。')
  makeFolder(folder)
  return assertOrdinaryAbsolutePath(folder, { expectDirectory: true }).canonicalPath
}

/** A missing or malformed expectation is not compared. */
export function verifyCanvasImageThumbnailContentIdentity(expectation: unknown, contentSha256: string): void {
  const expected = trimmedText(expectation).toLowerCase()
  if (HEX64_PATTERN.test(expected) && expected !== contentSha256) {
    throw new Error('图片素材内容身份冲突，请刷新画布后重试。')
  }
}

interface ImageDigests {
  readonly contentSha256: string
  readonly cacheIdentity: string
}

async function readImage(source: StableFileHandle): Promise<ImageDigests & { readonly bytes: Uint8Array }> {
  const content = createHash('sha256')
  const pathAndContent = createHash('sha256').update(source.canonicalPath)
  const bytes = await readHeldFile(source, (piece) => {
    content.update(piece)
    pathAndContent.update(piece)
  })
  if (bytes.length === 0) throw new Error('图片素材数据无效。')
  return { bytes, contentSha256: content.digest('hex'), cacheIdentity: pathAndContent.digest('hex') }
}

/** Undefined when it fits already. */
function scaleToFit(width: number, height: number, maxEdge: number): ImageConversion['scale'] {
  const factor = maxEdge / Math.max(width, height, 1)
  const scaled = (length: number) => Math.max(1, Math.round(length * factor))
  return factor < 1 ? { width: scaled(width), height: scaled(height) } : undefined
}

/** A PNG file carries no orientation, so a photograph is turned here as a page would show it. */
async function encodeThumbnail(images: ThumbnailNeeds['images'], bytes: Uint8Array): Promise<Buffer> {
  const { width, height, orientation } = await images.inspect(bytes)
  const [across, down] = orientation >= FIRST_SIDEWAYS_ORIENTATION ? [height, width] : [width, height]
  const scale = scaleToFit(across, down, CANVAS_IMAGE_THUMBNAIL_MAX_EDGE)
  return (await images.convert(bytes, { applyOrientation: true, scale, format: 'png' })).bytes
}

async function publishEntry(entry: string, png: Buffer): Promise<void> {
  try {
    await replaceFileDurableAsync(entry, png, {
      tempPath: `${entry}.${process.pid}.${Date.now()}.tmp`,
      beforeRename: (tempPath) => assertOrdinaryAbsolutePath(tempPath, { expectFile: true }),
    })
  } catch (error) {
    // Another writer's entry serves as well.
    if (!existsSync(entry)) throw error
  }
}

/** The root's gate is held for the read only: a canvas that opens with a hundred pictures can still be saved. */
export function createImageThumbnails({ images, userDataPath, thumbnailCacheRoot }: ThumbnailNeeds) {
  const inTurn = createQueue()
  /** A canvas that is opened again asks for all of its copies at once: unchanged originals are not read again. */
  const knownImages = createReadMemory<ImageDigests>(MOST_KNOWN_IMAGES)

  const entryOf = ({ cacheIdentity }: ImageDigests) =>
    join(resolveCanvasImageThumbnailCacheRoot(userDataPath, thumbnailCacheRoot?.()), `${cacheIdentity}.png`)

  async function readUnlessKnown(source: StableFileHandle): Promise<ImageDigests & { readonly bytes?: Uint8Array }> {
    const known = knownImages.recall(source.canonicalPath)
    if (known && orNull(() => existsSync(entryOf(known)))) {
      source.close()
      return known
    }
    const { bytes, ...digests } = await readImage(source)
    knownImages.remember(source.canonicalPath, source.identity, digests)
    return { bytes, ...digests }
  }

  async function ensureCanvasImageThumbnailFromOwnedBytes(entry: string, bytes?: Uint8Array): Promise<string> {
    if (bytes && !existsSync(entry)) await publishEntry(entry, await encodeThumbnail(images, bytes))
    return assertOrdinaryAbsolutePath(entry, { expectFile: true }).canonicalPath
  }

  /** The thumbnail once more, as small as a card needs it. */
  async function ensureCardPicture(thumbnail: string): Promise<string> {
    const entries = (['jpeg', 'png'] as const).map((format) => `${thumbnail.slice(0, -'.png'.length)}-card.${format}`)
    const known = entries.find((entry) => existsSync(entry))
    if (known) return assertOrdinaryAbsolutePath(known, { expectFile: true }).canonicalPath
    const { width, height, hasAlpha } = await images.inspect(thumbnail)
    const [entry, format] = hasAlpha ? ([entries[1]!, 'png'] as const) : ([entries[0]!, 'jpeg'] as const)
    const { bytes } = await images.convert(thumbnail, { scale: scaleToFit(width, height, CARD_MAX_EDGE), format })
    await publishEntry(entry, bytes)
    return entry
  }

  /** One at a time, so that only one picture's bytes are in memory. */
  async function ensureThumbnail(request: MaterialRequest) {
    const { bytes, ...digests } = await request.withOwnedCanvasRoot('read', (canvas) =>
      readUnlessKnown(request.openOwnedSource(canvas, { maxBytes: MAX_IMAGE_SOURCE_BYTES })),
    )
    const { contentSha256 } = digests
    verifyCanvasImageThumbnailContentIdentity(request.fields.expectedContentSha256, contentSha256)
    const thumbnailPath = await ensureCanvasImageThumbnailFromOwnedBytes(entryOf(digests), bytes)
    return { contentSha256, thumbnailPath, cardPath: await ensureCardPicture(thumbnailPath).catch(() => thumbnailPath) }
  }

  return (request: MaterialRequest) => inTurn(() => ensureThumbnail(request))
}
