/*
 * Proves that a folder is a personal canvas by reading its marker, the project record beside it
 * and the canvas file, and making the three agree. The metadata reader checks the folders, then
 * the marker, then the project record, and throws at the first mismatch; the canvas file is a
 * separate, second step. A caller that already knows the canvas file can thus stop after the
 * metadata. Nothing is cached here, so each call looks at the disk again.
 */
import { type BigIntStats, existsSync, readFileSync } from 'node:fs'
import { basename, isAbsolute, join, resolve } from 'node:path'
import { HEX64_PATTERN, matches, UUID_PATTERN } from '#shared/kit/records.ts'
import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatus, samePath } from '#main/platform/files/paths.ts'
import { strictReadWorkflowFile, type StrictWorkflowFile } from '../../projects/canvases/canvas-file.ts'
import { METADATA_FOLDER, PERSONAL_MARKER_FILE, PROJECT_RECORD_FILE } from '../../projects/layout.ts'
import type { StorageKind } from '../types.ts'

/** What a stored canvas id may look like: versions 1 to 5. New ids and transactions take `UUID_V4_PATTERN`. */
export const UUID_V4_SHAPE = UUID_PATTERN

/**
 * Admits one plain file name. Separators are excluded, so `../a.kelpflow.json` fails and joining
 * the name to the root cannot lead out of the folder.
 */
const PRIMARY_NAME_PATTERN = /^[^<>:"/\\|?*\u0000-\u001f]+\.kelpflow\.json$/i

/** Ties a folder to exactly one canvas file with a known digest. Title and times are not checked here. */
export interface ManagedCanvasMarker {
  readonly version: 1
  readonly storageKind: 'personal'
  readonly canvasId: string
  readonly workflowFileName: string
  readonly primaryDigest: string
  readonly title: string
  readonly createdAt: number
  readonly updatedAt: number
}

export interface ManagedCanvasMetadata {
  readonly marker: ManagedCanvasMarker
  readonly markerFile: string
  readonly project: UnknownRecord
  readonly rootPath: string
}

export interface VerifiedManagedRoot extends ManagedCanvasMetadata {
  readonly primary: StrictWorkflowFile
}

export const managedMarkerPath = (rootPath: string): string => resolve(rootPath, METADATA_FOLDER, PERSONAL_MARKER_FILE)

/**
 * Tells presence alone: a damaged marker counts as well, and shows itself when it is read.
 */
export const hasManagedCanvasMarker = (rootPath: string): boolean => existsSync(managedMarkerPath(rootPath))

export function lstatOrdinaryDirectory(path: string, label: string): BigIntStats {
  const stat = linkStatus(path)
  if (!stat.isDirectory()) throw new Error(`${label}不是普通目录。`)
  return stat
}

export function lstatSingleFile(path: string, label: string): BigIntStats {
  const stat = linkStatus(path)
  if (!isSingleLinkFile(stat)) throw new Error(`${label}不是单链接普通文件。`)
  return stat
}

/**
 * The link check comes before the read, so a symbolic link or a file with a second hard link is
 * refused before its content is parsed. Broken JSON throws from here too.
 */
function readRecordFile(path: string, label: string): UnknownRecord {
  lstatSingleFile(path, label)
  return asRecord(JSON.parse(readFileSync(path, 'utf8')))
}

/**
 * The folder must bear the canvas id as its name, with case ignored. A folder copied under another
 * name therefore fails, even with an intact marker inside.
 */
function isMarkerOf(rootPath: string, marker: UnknownRecord): marker is UnknownRecord & ManagedCanvasMarker {
  return (
    marker.version === 1 &&
    marker.storageKind === 'personal' &&
    matches(marker.canvasId, UUID_V4_SHAPE) &&
    marker.canvasId.toLowerCase() === basename(rootPath).toLowerCase() &&
    matches(marker.workflowFileName, PRIMARY_NAME_PATTERN) &&
    matches(marker.primaryDigest, HEX64_PATTERN)
  )
}

function readCompatibleProject(rootPath: string, workflowFileName: string, isMoved: boolean): UnknownRecord {
  const project = readRecordFile(join(rootPath, METADATA_FOLDER, PROJECT_RECORD_FILE), '兼容项目标记')
  const projectPath = asText(project.projectPath)
  // For a folder moved from `/a/x` to `/b/x` the record may still say `/a/x`: that passes with
  // `isMoved`, where being absolute is enough, and fails without it. An empty path fails either
  // way.
  const isPlace = isMoved ? isAbsolute(projectPath) : projectPath !== '' && samePath(projectPath, rootPath)
  if (project.version !== 1 || !isPlace) {
    throw new Error('兼容项目标记与个人画布根不匹配。')
  }
  // Exactly one canvas may be listed, spelled just as in the marker; a difference in case is
  // already a mismatch.
  const files = asList(project.workflowFiles)
  if (files.length !== 1 || files[0] !== workflowFileName) throw new Error('兼容项目标记的主画布身份无效。')
  return project
}

/** Everything but the canvas file itself. The project record of a folder that `isMoved` may name its earlier place. */
export function readManagedCanvasMarkerMetadata(root: string, { isMoved = false } = {}): ManagedCanvasMetadata {
  const rootPath = resolve(root)
  const markerFile = managedMarkerPath(rootPath)
  // Both folders are proved to be real directories before anything inside them is read, since a
  // linked folder would lead the later reads elsewhere.
  lstatOrdinaryDirectory(rootPath, '个人画布根')
  lstatOrdinaryDirectory(join(rootPath, METADATA_FOLDER), '个人画布元数据目录')
  const marker = readRecordFile(markerFile, '个人画布标记')
  if (!isMarkerOf(rootPath, marker)) throw new Error('“我的画布”标记身份无效。')
  return { marker, markerFile, project: readCompatibleProject(rootPath, marker.workflowFileName, isMoved), rootPath }
}

/** The id inside the file is not compared: a personal canvas is who its marker and its root say. */
export function readManagedPrimary({ marker, rootPath }: ManagedCanvasMetadata): StrictWorkflowFile {
  // The marker's digest goes into the strict read, which ties the content to the marker; the name
  // held inside the file is then compared separately.
  const primary = strictReadWorkflowFile(join(rootPath, marker.workflowFileName), marker.primaryDigest)
  if (primary.payload.workflow.fileName !== marker.workflowFileName) throw new Error('个人画布主文件名不匹配。')
  return primary
}

/**
 * The full proof for a folder in its own place. `isMoved` stays false, so a project record that
 * names an earlier place makes this throw.
 */
export function readManagedCanvasMarker(rootPath: string): VerifiedManagedRoot {
  const metadata = readManagedCanvasMarkerMetadata(rootPath)
  return { ...metadata, primary: readManagedPrimary(metadata) }
}

/** Throws for a damaged personal marker, so that such a folder is never taken for a project. */
export function storageKindForRoot(rootPath: string, { verifiedProjectRoot = false } = {}): StorageKind | 'unknown' {
  // The marker outranks `verifiedProjectRoot`: a folder that has one is either proved personal or
  // refused. The flag counts for folders without a marker, and is the caller's word, not checked
  // here.
  if (hasManagedCanvasMarker(rootPath)) return readManagedCanvasMarker(rootPath).marker.storageKind
  return verifiedProjectRoot ? 'project' : 'unknown'
}
