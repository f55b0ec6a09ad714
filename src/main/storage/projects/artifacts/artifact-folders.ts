/*
 * Decides where a project's artifacts go and what they are called. A kind is mapped to a folder
 * below the project's metadata folder, that folder is created when missing, and a file name is put
 * together from a running number, the local day and a cleaned name part. The number is read from
 * the folder's present content, so the folder is needed before the name. Nothing is held between
 * naming and creating, so the creation itself has to refuse a name that was taken meanwhile.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asText } from '#shared/kit/values.ts'
import { ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import { isSingleName, linkStatus, sameObject } from '#main/platform/files/paths.ts'
import { type DirectoryEvidence, directoryEvidence, isSameDirectory } from '#main/platform/files/scoped-directories.ts'
import { ARTIFACT_FOLDERS, type ArtifactKind, mapArtifactFolders, METADATA_FOLDER } from '../layout.ts'

const MAX_NAME_PART_LENGTH = 60

/** The caller has verified the root, or a storage grant names it. */
export interface ArtifactRequest {
  readonly projectFolderPath?: string
}

/**
 * The slash and the space in "model one/2" each become a hyphen, giving "model-one-2"; a run of
 * white space becomes a single one. Null or empty input gives "artifact".
 */
export function safeFilePart(value: string | null | undefined): string {
  const name = (value || 'artifact').replace(/[\\/:*?"<>|]/g, '-').replace(/\s+/g, '-')
  return cutText(name, MAX_NAME_PART_LENGTH)
}

export function artifactFolderForType(kind: string | null | undefined): string {
  const name = (kind || 'file').trim().toLowerCase()
  // The own-property test keeps a kind such as "constructor" from finding something on the
  // prototype. An unlisted kind gets a folder of its own cleaned name.
  return Object.hasOwn(ARTIFACT_FOLDERS, name) ? ARTIFACT_FOLDERS[name as ArtifactKind] : safeFilePart(name)
}

/** The kind's folder, created when missing; the empty text for a request without an absolute root. */
export function projectArtifactDirectory(request: ArtifactRequest, kind?: string): string {
  const root = asText(request.projectFolderPath)
  // A relative root would depend on the working directory of the process, so it counts as no root.
  if (!isAbsolute(root)) return ''
  return ensureOrdinaryOwnedDirectory(root, [METADATA_FOLDER, 'artifacts', artifactFolderForType(kind)])
}

/**
 * Turns the empty answer into an error, since a file name joined to an empty directory would land
 * in the working directory.
 */
export function generatedArtifactDirectory(request: ArtifactRequest, kind?: string): string {
  const directory = projectArtifactDirectory(request, kind)
  if (!directory) throw new Error('正式生成缺少主进程画布根授权。')
  return directory
}

function isStillDirectory({ resolved, stat }: DirectoryEvidence): boolean {
  const now = linkStatus(resolved)
  return now.isDirectory() && sameObject(now, stat)
}

/** Creates the folders of all kinds below a project's `.tessary/artifacts`, and answers their paths. */
export function ensureArtifactDirectories(artifactsPath: string): Partial<Record<ArtifactKind, string>> {
  if (typeof artifactsPath !== 'string' || artifactsPath === '') return {}
  const metaPath = dirname(resolve(artifactsPath))
  // Both names are checked before anything is created, so a path with another layout leaves no
  // folders behind.
  if (basename(artifactsPath) !== 'artifacts' || basename(metaPath) !== METADATA_FOLDER) {
    throw new Error('画布产物目录布局无效。')
  }
  const parent = directoryEvidence(ensureOrdinaryOwnedDirectory(dirname(metaPath), [METADATA_FOLDER, 'artifacts']))
  // Two levels above `artifacts` is the project root, one level above is the metadata folder.
  const ancestors = [join(parent.resolved, '..', '..'), join(parent.resolved, '..')].map(directoryEvidence)
  const created: DirectoryEvidence[] = []

  function assertUnchanged(folders: readonly DirectoryEvidence[]): void {
    if (!ancestors.every(isStillDirectory) || ![...folders, parent].every(isSameDirectory)) {
      throw new Error('ARTIFACT_DIRECTORY_CHANGED')
    }
  }
  const paths = mapArtifactFolders((folder) => {
    const path = join(parent.resolved, folder)
    // Repeated before each `mkdirSync`, so that a parent replaced during the loop stops it before
    // the next folder is made.
    assertUnchanged([])
    try {
      mkdirSync(path)
    } catch (error) {
      // A folder from an earlier call is accepted, which makes repeated calls work.
      if (errorCode(error) !== 'EEXIST') throw error
    }
    created.push(directoryEvidence(path))
    return path
  })
  // Also covers the new folders, whose evidence was taken one by one while the loop went on.
  assertUnchanged(created)
  return paths
}

/** YYYYMMDD in the local time zone. */
export function formatArtifactDateStamp(date = new Date()): string {
  // 2 January 2030 gives 20300000 + 100 + 2 = 20300102; `getMonth` counts from 0.
  return String(date.getFullYear() * 10_000 + (date.getMonth() + 1) * 100 + date.getDate()).padStart(8, '0')
}

export function nextArtifactIndex(directory: string): number {
  const entries = existsSync(directory) ? readdirSync(directory, { withFileTypes: true }) : []
  // A name without leading digits and a hyphen gives `Number(undefined)`, which is NaN and is
  // dropped below. With a file "7-a.png" and a folder "20-folder" the answer is 8, and 1 when
  // nothing matches.
  const indexes = entries.filter((entry) => entry.isFile()).map(({ name }) => Number(/^(\d+)-/.exec(name)?.[1]))
  // Beyond the safe integers "one more" would be the same number again.
  return indexes.filter(Number.isSafeInteger).reduce((highest, index) => Math.max(highest, index), 0) + 1
}

export function assertArtifactFileName(fileName: string): string {
  if (!isSingleName(fileName)) throw new Error('画布产物文件名无效。')
  return fileName
}

/** The next free name; it is not reserved. */
export function buildGeneratedArtifactFileName(directory: string, namePart: string | undefined, extension: string) {
  // The extension is not cleaned like the name part, so the whole ending is checked: a separator
  // in it fails here.
  const ending = assertArtifactFileName(`-${formatArtifactDateStamp()}-${safeFilePart(namePart)}.${extension}`)
  // A number would stop growing at 2 to the 53rd, and the loop below could then run forever on a
  // taken name.
  let index = BigInt(nextArtifactIndex(directory))
  // Needed for entries that the count skips, such as a folder that already bears the name.
  while (existsSync(join(directory, `${index}${ending}`))) index += 1n
  return `${index}${ending}`
}
