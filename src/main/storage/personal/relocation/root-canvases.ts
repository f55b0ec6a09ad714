/*
 * Decides which folders of a personal root count as canvases and whether work on them is still
 * unfinished. The obstacle search, the rebinding and the snapshot all take their canvas names from
 * here, so they see the same set in the same order. Nothing is remembered between calls: each
 * check reads the disk again and throws a coded error at the first fault.
 */
import { type Dirent, readdirSync, realpathSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { codedError } from '#shared/kit/errors.ts'
import { compareTexts } from '#shared/kit/values.ts'
import { UUID_V4_SHAPE } from '../../grants/identity/personal-marker.ts'
import { linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { readGenerationWork } from '../../grants/work/generation-work.ts'
import { METADATA_FOLDER } from '../../projects/layout.ts'
import { isOwnName } from '../journal/durable-json.ts'
import { getDeleteTombstoneDirectory } from '../journal/tombstone-format.ts'

type Fault =
  | 'ROOT_INVALID'
  | 'ROOT_LINK'
  | 'ACTIVE_WORK'
  | 'PRIMARY_ROOT'
  | 'REFERENCE_EXTERNAL'
  | 'REFERENCE_CHANGED'
  | 'DESCRIPTOR_MISSING'
  | 'DESCRIPTOR_INVALID'
  | 'DESCRIPTOR_SCOPE'
  | 'PROVIDER_INVALID'
  | 'PROVIDER_SCOPE'
  | 'CANVAS_SET'
  | 'CANVAS_IDENTITY'
  | 'BUSINESS_CHANGED'

/**
 * The fault becomes part of the error code: CANVAS_SET gives PERSONAL_STORAGE_BUSINESS_CANVAS_SET.
 * The assertion signature also narrows the condition's type for the lines after the call.
 */
export function ensure(condition: unknown, fault: Fault, text: string): asserts condition {
  if (!condition) throw codedError(`PERSONAL_STORAGE_BUSINESS_${fault}`, text)
}

/** Answers the real path. */
export function ordinaryFolder(path: string): string {
  // A relative path is refused and not resolved, as its meaning would depend on the working
  // directory of the process.
  ensure(isAbsolute(path), 'ROOT_INVALID', 'root must be absolute')
  ensure(linkStatus(path).isDirectory(), 'ROOT_INVALID', 'root is not an ordinary directory')
  return realpathSync.native(path)
}

/**
 * A folder that is absent, or a path that is no directory, counts as having no entries.
 */
export const hasEntries = (path: string): boolean =>
  linkStatusIfPresent(path)?.isDirectory() === true && readdirSync(path).some(isOwnName)

/**
 * The business digest covers the canvases as an ordered list, so a source and its copy have to be
 * listed in the same order.
 */
export const entriesByName = (folder: string): Dirent[] =>
  readdirSync(folder, { withFileTypes: true }).sort((a, b) => compareTexts(a.name, b.name, 'zh-CN'))

/**
 * A link directly in the root fails the whole call, whatever its name. Plain files and folders
 * without a UUID v4 name are passed over.
 */
export function canvasFolderNames(root: string, label = 'personal root'): string[] {
  const entries = entriesByName(root)
  ensure(!entries.some((entry) => entry.isSymbolicLink()), 'ROOT_LINK', `${label} contains a link`)
  return entries.filter((entry) => entry.isDirectory() && UUID_V4_SHAPE.test(entry.name)).map(({ name }) => name)
}

/** Only what is on disk counts; the caller's lease keeps new work from starting. */
export function assertNoPendingWork(root: string): void {
  // Deletion records belong to the root and not to one canvas, so they are checked once, before
  // the loop.
  const isDeleting = hasEntries(getDeleteTombstoneDirectory(root))
  ensure(!isDeleting, 'ACTIVE_WORK', 'personal Canvas deletion is not settled')
  for (const name of canvasFolderNames(root)) {
    const isSaving = hasEntries(join(root, name, METADATA_FOLDER, 'transactions'))
    ensure(!isSaving, 'ACTIVE_WORK', 'personal Canvas save is not settled')
    const generation = readGenerationWork(join(root, name))
    ensure(generation !== 'damaged', 'ACTIVE_WORK', 'personal Canvas generation journal is damaged')
    ensure(generation === 'settled', 'ACTIVE_WORK', 'personal Canvas generation is not settled')
  }
}
