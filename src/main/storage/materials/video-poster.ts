/*
 * Makes the poster picture of a video that lies inside a canvas. The source is opened while the
 * canvas root is held, copied to a fresh temporary folder and handed to `drawPoster`; the root is
 * then held a second time to write the JPEG among the artifacts. `PosterOrder` carries what this
 * needs from a request, and `posterOrderOf` builds one from a `MaterialRequest`. The temporary
 * folder and the source handle are given up on success and failure alike.
 */
import { mkdtemp, open, realpath, rm } from 'node:fs/promises'
import { extname, isAbsolute, join } from 'node:path'
import { asText } from '#shared/kit/values.ts'
import { isStrictlyInside } from '../grants/work/granted-canvas.ts'
import { openStableOwnedFile, type StableFileHandle } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { writeImportedArtifactThumbnailBuffer } from '../projects/artifacts/artifact-writes.ts'
import type { MaterialRequest } from './canvas-root.ts'
import { copyHeldFile } from './held-file.ts'

export const POSTER_FAILED = '视频缩略图生成失败。'
const COPY_SHORT = '视频素材复制不完整。'

export interface PosterNeeds {
  readonly temporaryFolder: string
  /** JPEG bytes, or null for a file that cannot be played. */
  readonly drawPoster: (videoPath: string) => Promise<Uint8Array | null>
}

export interface PosterOrder {
  /**
   * A function, so that the path is worked out inside the `withRoot` step, while the gate is held.
   */
  readonly sourceFilePath: () => string
  readonly fileName: string
  /** Runs a short step with the canvas root proved and its gate held. */
  readonly withRoot: <Result>(step: (root: string) => Result) => Promise<Result>
  readonly assertCurrent: () => void
}

/** The decoder opens a path, and a path inside the canvas could be swapped under it. */
async function makePrivateCopy(source: StableFileHandle, folder: string, beforePiece: () => void): Promise<string> {
  const extension = extname(source.canonicalPath).toLowerCase()
  // Only a plain extension of up to 12 letters or digits is kept: '.MOV' gives 'source.mov', while
  // a file without one gives 'source.mp4'.
  const path = join(folder, `source${/^\.[a-z0-9]{1,12}$/.test(extension) ? extension : '.mp4'}`)
  assertOrdinaryAbsolutePath(folder, { expectDirectory: true })
  // The flag 'wx' makes opening fail if the path already exists, so nothing is written over.
  const copy = await open(path, 'wx')
  try {
    await copyHeldFile(source, copy.fd, { whenReadShort: COPY_SHORT, whenWriteShort: COPY_SHORT, beforePiece })
    if ((await copy.stat({ bigint: true })).size !== source.size) throw new Error('视频素材复制长度不匹配。')
  } finally {
    await copy.close()
  }
  return assertOrdinaryAbsolutePath(path, { expectFile: true }).canonicalPath
}

async function createVideoThumbnailFromStableSource(needs: PosterNeeds, source: StableFileHandle, order: PosterOrder) {
  if (source.size < 1n) throw new Error('视频素材数据无效。')
  // Each request gets a folder of its own, so copies that have the same name cannot meet.
  const folder = await mkdtemp(join(await realpath(needs.temporaryFolder), 'tessary-video-thumbnail-'))
  try {
    const poster = await needs.drawPoster(await makePrivateCopy(source, folder, order.assertCurrent))
    // Checked after the copy and the decoding, because the gate was free all that time and the
    // video could have changed.
    source.verify()
    return poster
  } finally {
    // A failed removal is ignored, so that it neither hides an earlier error nor costs a finished
    // poster.
    await rm(folder, { recursive: true, force: true }).catch(() => undefined)
  }
}

/** The gate is taken to open the video and again to write the poster: copying and decoding would hold up saves. */
export async function ensureOwnedMaterialVideoThumbnail(needs: PosterNeeds, order: PosterOrder) {
  const source = await order.withRoot((root) => {
    const path = order.sourceFilePath()
    if (!isAbsolute(path) || !isStrictlyInside(root, path)) throw new Error('视频素材路径无效。')
    return openStableOwnedFile(root, path)
  })
  // The handle is closed here whether or not a poster was drawn; after this, only the path of
  // `source` is used.
  const poster = await createVideoThumbnailFromStableSource(needs, source, order).finally(source.close)
  // The page may have left the canvas during the decoding, so this is asked again before anything
  // is written.
  order.assertCurrent()
  // Covers both null, for a video that cannot be played, and an empty array.
  if (!poster?.length) throw new Error(POSTER_FAILED)
  const displayName = order.fileName || source.canonicalPath
  const thumbnailPath = await order.withRoot((projectFolderPath) =>
    writeImportedArtifactThumbnailBuffer({ projectFolderPath }, poster, 'jpg', displayName),
  )
  return { thumbnailPath }
}

export function posterOrderOf(request: MaterialRequest): PosterOrder {
  return {
    sourceFilePath: request.ownedSourcePath,
    fileName: asText(request.fields.fileName),
    withRoot: (step) => request.withOwnedCanvasRoot('read', ({ rootPath }) => step(rootPath)),
    assertCurrent: request.assertCurrent,
  }
}
