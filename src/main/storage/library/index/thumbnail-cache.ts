/*
 * Draws small preview pictures for images and videos, keeps them in a cache folder below the
 * root's metadata folder and records them in the resource library. The function that
 * createThumbnailStep returns picks the items without a thumbnail, draws them one by one, reports
 * each success through onPatch and writes the results to the library in batches. Once the library
 * names the new files, older ones of the same items are deleted. Failures are remembered in a set
 * that lives as long as the step, across calls. A thumbnail whose file has gone can be stripped
 * from its item beforehand, which makes that item wanted again.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { HostImages } from '#desktop/images.ts'
import type {
  ProjectResourceIndexItem,
  ProjectResourceIndexPatch,
  ResourcePresentation,
} from '#shared/bridge/project-resources.ts'
import { sha256 } from '#primitives'
import { replaceFileDurableAsync } from '#main/platform/files/atomic-publish.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'
import { type ItemDetail, mergeProjectResourceIndexDetails } from '../library-edits.ts'
import type { ResourceLibraryStore } from '../library-file.ts'

const MAX_THUMBNAIL_EDGE = 540
const FIRST_SIDEWAYS_ORIENTATION = 5
/**
 * Each record rewrites the whole library file, so results are gathered first: 90 drawn items are
 * written as 40, 40 and 10.
 */
const RECORDED_TOGETHER = 40
/**
 * Bounds the set of failures. Once it is full, further failures are not remembered and those files
 * are tried again on a later call.
 */
const MAX_REMEMBERED_FAILURES = 10_000

const cacheFolder = (root: string) => join(root, METADATA_FOLDER, 'cache', 'resource-thumbnails')

/** The paths of the thumbnails that are there. */
export async function thumbnailNames(root: string): Promise<ReadonlySet<string>> {
  // A folder that is missing or cannot be read counts as empty, so recorded thumbnails then look
  // absent.
  const names = await readdir(cacheFolder(root)).catch(() => [])
  return new Set(names.map((name) => join(cacheFolder(root), name)))
}

/** The user may clear a cache at any time. */
export function usableThumbnail(
  item: ProjectResourceIndexItem,
  present: ReadonlySet<string>,
): ProjectResourceIndexItem {
  if (!item.thumbnailPath || present.has(item.thumbnailPath)) return item
  // The four fields describe one file and go together. The result is a copy, and lacksThumbnail
  // holds for it again if it is an image or a video.
  const { thumbnailPath, thumbnailCacheKey, thumbnailSizeBytes, thumbnailUpdatedAt, ...rest } = item
  return rest
}

export const lacksThumbnail = ({ kind, thumbnailPath }: ProjectResourceIndexItem): boolean =>
  (kind === 'image' || kind === 'video') && !thumbnailPath

export interface ThumbnailNeeds {
  readonly images: Pick<HostImages, 'inspect' | 'convert'>
  /** JPEG bytes, or null for a file that cannot be played. */
  readonly drawPoster: (videoPath: string) => Promise<Uint8Array | null>
  readonly libraries: ResourceLibraryStore
}

export interface PrewarmOptions {
  readonly maxThumbnails: number
  readonly signal: AbortSignal
  readonly onPatch: (patch: ProjectResourceIndexPatch['items'][number]) => void
}

export function createThumbnailStep({ images, drawPoster, libraries }: ThumbnailNeeds) {
  /** A file that cannot be drawn is not tried at every listing. */
  const hopeless = new Set<string>()

  async function draw({ path, kind }: ProjectResourceIndexItem) {
    const source = kind === 'video' ? await drawPoster(path) : path
    if (!source) throw new Error('The video has no frame to show.')
    const { width, height, orientation, hasAlpha } = await images.inspect(source)
    // Orientations from 5 up turn the picture by a quarter, so the stored sides are swapped before
    // the longer one is chosen. A 4000 by 3000 photo with orientation 6 is seen as 3000 by 4000,
    // which gives a scale of height 540.
    const [across, down] = orientation >= FIRST_SIDEWAYS_ORIENTATION ? [height, width] : [width, height]
    const edge = across >= down ? 'width' : 'height'
    // A picture whose longer side is 540 or less gets no scale and so is not enlarged.
    const scale = Math.max(across, down) > MAX_THUMBNAIL_EDGE ? { [edge]: MAX_THUMBNAIL_EDGE } : undefined
    // JPEG has no transparency, hence PNG for pictures with alpha.
    const format = hasAlpha ? 'png' : 'jpeg'
    const { bytes } = await images.convert(source, { applyOrientation: true, scale, format })
    // A poster may be smaller than its video.
    return { bytes, extension: hasAlpha ? 'png' : 'jpg', ...(kind === 'image' && { width: across, height: down }) }
  }

  async function make(root: string, item: ProjectResourceIndexItem): Promise<ResourcePresentation> {
    const { bytes, extension, ...size } = await draw(item)
    // The name depends on the fingerprint, so changed contents get a new file name and the old
    // file stays until removeOutdated.
    const thumbnailCacheKey = `${item.id}-${sha256(item.resourceFingerprint ?? '').slice(0, 12)}`
    const folder = cacheFolder(root)
    const thumbnailPath = join(folder, `${thumbnailCacheKey}.${extension}`)
    ensureScopedDirectory(root, folder)
    await replaceFileDurableAsync(thumbnailPath, bytes)
    return {
      ...size,
      thumbnailPath,
      thumbnailCacheKey,
      thumbnailSizeBytes: bytes.length,
      thumbnailUpdatedAt: Date.now(),
    }
  }

  /** What earlier contents of the same file left. */
  async function removeOutdated(root: string, made: ReadonlyMap<string, string>): Promise<void> {
    for (const path of await thumbnailNames(root)) {
      // The id is what stands before the first hyphen of the name, so this match relies on ids
      // without hyphens. The 1 skips the path separator.
      const id = path.slice(cacheFolder(root).length + 1).split('-', 1)[0]!
      const current = made.get(id)
      // Files of items that were not drawn in this call have no entry in the map and stay. A
      // change from jpg to png also makes the old file outdated.
      if (current && current !== path) await rm(path, { force: true }).catch(() => {})
    }
  }

  return async function prewarmProjectResourceThumbnails(
    root: string,
    items: readonly ProjectResourceIndexItem[],
    { maxThumbnails, signal, onPatch }: PrewarmOptions,
  ): Promise<void> {
    // The fingerprint is part of the key, so a file that failed is tried again once its contents
    // change.
    const keyOf = ({ id, resourceFingerprint }: ProjectResourceIndexItem) => `${id}:${resourceFingerprint}`
    const wanted = items
      .filter((item) => lacksThumbnail(item) && !hopeless.has(keyOf(item)))
      .sort((a, b) => (b.modifiedAt ?? 0) - (a.modifiedAt ?? 0))
      .slice(0, maxThumbnails)
    const made = new Map<string, string>()
    let waiting: ItemDetail[] = []
    async function record(): Promise<void> {
      const details = waiting
      waiting = []
      if (details.length === 0) return
      await libraries.changeProjectResourceLibrary(root, (library) =>
        mergeProjectResourceIndexDetails(library, details),
      )
    }
    for (const item of wanted) {
      // An abort takes effect between two items. What has been drawn by then is still recorded
      // below.
      if (signal.aborted) break
      try {
        const presentation = await make(root, item)
        made.set(item.id, presentation.thumbnailPath!)
        waiting.push({ id: item.id, ...presentation })
        onPatch({ id: item.id, ...presentation })
      } catch {
        if (hopeless.size < MAX_REMEMBERED_FAILURES) hopeless.add(keyOf(item))
      }
      // This stands outside the try, so a failed library write ends the call instead of marking
      // the item as one that cannot be drawn.
      if (waiting.length >= RECORDED_TOGETHER) await record()
    }
    await record()
    // Comes after the last record, when the library no longer points to the files that are deleted
    // here.
    if (made.size > 0) await removeOutdated(root, made)
  }
}
