import { realpathSync } from 'node:fs'
import { dirname, join, parse, sep } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asText, unique } from '#shared/kit/values.ts'
import { linkStatus, linkStatusIfPresent, pathPrefixes, samePath } from '#main/platform/files/paths.ts'
import { readManagedCanvasMarkerMetadata } from '../../grants/identity/personal-marker.ts'
import { candidateRoots } from '../lifecycle/canvas-roots.ts'

// Personal canvases may lie beside the program, and users move, rename and copy the two together.

export interface MovedRoot {
  readonly path: string
  /** The disk of the old place is away: it may come back, with later versions than these. */
  readonly isPerhapsOld: boolean
}

/** `a/b/c`, `b/c` and `c`. */
export const endsOf = (path: string): string[] => {
  const names = path.slice(parse(path).root.length).split(sep)
  return names.map((_, index) => join(...names.slice(index)))
}

/** Canvases say themselves where they were, so a folder is never taken by its name. */
function holdsCanvasesOf(folder: string, earlier: string): boolean {
  const isReal = orNull(() => linkStatus(folder).isDirectory() && samePath(realpathSync.native(folder), folder))
  const placeOf = (root: string) => asText(readManagedCanvasMarkerMetadata(root, { isMoved: true }).project.projectPath)
  return (
    isReal === true && candidateRoots(folder).some((root) => orNull(() => samePath(dirname(placeOf(root)), earlier)))
  )
}

/** Where systems other than Windows put a disk that a user plugs in. Its folder may stay when the disk is away. */
const PLUGGED_IN = /^\/(?:media\/[^/]+|run\/media\/[^/]+|mnt|Volumes)\/[^/]+/

function isDiskAway(path: string): boolean {
  const deviceOf = (folder: string) => orNull(() => linkStatus(folder).dev)
  const disk = PLUGGED_IN.exec(path)?.[0] ?? parse(path).root
  return deviceOf(disk) === null || (disk !== parse(path).root && deviceOf(disk) === deviceOf(dirname(disk)))
}

/**
 * The personal root that is gone from `lost`, at the same place relative to one of the `anchors`: the program and the
 * user data. Two that would do are none.
 */
export function findMovedRoot(lost: string, anchors: readonly string[]): MovedRoot | null {
  if (orNull(() => linkStatusIfPresent(lost) === null) !== true) return null
  const bases = unique(anchors.flatMap((anchor) => [parse(anchor).root, ...pathPrefixes(anchor)]))
  const places = unique(bases.flatMap((base) => endsOf(lost).map((end) => join(base, end))))
  const [path, another] = places.filter((place) => holdsCanvasesOf(place, lost))
  return path && !another ? { path, isPerhapsOld: isDiskAway(lost) } : null
}
