/*
 * Lists the canvas files at the top of a project folder, and throws unless that list agrees with
 * the caller's expectation and with the project's own record. The folder is read first and sorted,
 * and both other lists are then held against it. Nothing is repaired here.
 */
import { readdirSync } from 'node:fs'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { isCanvasFileName } from '#shared/bridge/workflow-payload.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { managedMarkerPath } from '../../grants/identity/personal-marker.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { pathEntryExists } from '../../projects/managed-paths.ts'
import { ordinalCompare } from '../../references/portable-paths.ts'
import { assertOrdinaryDirectoryPath } from '../container/ordinary-folder.ts'

const SET_CHANGED = 'PORTABLE_PROJECT_WORKFLOW_SET_CHANGED'

/**
 * Mapping makes a copy, so the caller's array keeps its order. It also turns entries of any type
 * from the record into text.
 */
const sorted = (names: readonly unknown[]) => names.map(String).sort(ordinalCompare)
/**
 * Order does not matter but repetition does: b, a equals a, b, while a, a differs from a.
 */
const areSame = (left: readonly unknown[], right: readonly unknown[]) =>
  JSON.stringify(sorted(left)) === JSON.stringify(sorted(right))

function readMarker(path: string): UnknownRecord {
  const { bytes } = stableReadFile(path)
  const marker = orNull((): unknown => JSON.parse(bytes.toString()))
  // A record whose whole text is the JSON word null ends here too.
  if (marker === null) throw fileError('PORTABLE_JSON_INVALID', '项目文件无法解析。 ')
  const { version, name } = asRecord(marker)
  const isSound = isRecord(marker) && version === 1 && typeof name === 'string'
  return isSound ? marker : refuseMarker()
}

function refuseMarker(): never {
  throw fileError('PORTABLE_PROJECT_MARKER_INVALID', '项目标记无效。 ')
}

/** The canvas files of a project, by code points. The page, the folder and the project's own record must agree on them. */
export function exactProjectWorkflowFiles(projectRoot: string, expected?: readonly string[]): readonly string[] {
  const root = assertOrdinaryDirectoryPath(projectRoot).resolved
  if (pathEntryExists(managedMarkerPath(root))) {
    throw fileError('PORTABLE_PROJECT_PERSONAL_ROOT', '个人画布根不能作为项目包来源。 ')
  }
  // Filtered by name first, so other files and folders in the project do not matter. A folder or
  // symbolic link with a canvas name is not a file and stops the export.
  const entries = readdirSync(root, { withFileTypes: true }).filter(({ name }) => isCanvasFileName(name))
  if (!entries.every((entry) => entry.isFile())) {
    throw fileError('PORTABLE_PROJECT_WORKFLOW_UNSAFE', '项目画布主文件不是普通文件。 ')
  }
  const found = sorted(entries.map(({ name }) => name))
  if (found.length === 0) throw fileError('PORTABLE_PROJECT_EMPTY', '项目没有可导出的画布。 ')
  if (expected && !areSame(expected, found)) throw fileError(SET_CHANGED, '项目画布清单已经变化。 ')
  const { workflowFiles } = readMarker(getProjectMemoryLayout(root).projectFilePath)
  // A record that holds no list of canvases has nothing to disagree with and passes.
  const isListed = !Array.isArray(workflowFiles) || areSame(workflowFiles, found)
  if (!isListed) throw fileError(SET_CHANGED, '项目标记与画布主文件不一致。 ')
  return found
}
