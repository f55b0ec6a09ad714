/*
 * Decides what a chosen folder is: a personal canvas, a project, an empty or ordinary folder, or
 * one that is blocked. projectSelectionRoot first maps a path inside a metadata folder to its
 * project, and inspectProjectFolder then determines the identity of a folder and classifies it.
 * The checks signal a refusal by throwing a sentence for the user, which the inspection turns into
 * a blocked verdict. Their order matters, since an earlier check can settle the class before a
 * later one would refuse the folder.
 */
import { type Dirent, existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join, parse, resolve } from 'node:path'
import type { FolderClassification } from '#shared/bridge/projects.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { isCanvasFileName } from '#shared/bridge/workflow-payload.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { isInsideOrSame, linkStatus, pathPrefixes, samePath } from '#main/platform/files/paths.ts'
import { isWorkflowDraft } from '../canvases/canvas-file.ts'
import { METADATA_FOLDER, PERSONAL_MARKER_FILE, PROJECT_RECORD_FILE } from '../layout.ts'
import { pathEntryExists } from '../managed-paths.ts'
import { sentenceOf } from '../sentences.ts'
import { identityKeyForPath, type ProjectFolderIdentity } from './folder-identity.ts'

// Sorts a folder that the user chose into its class. Nothing here writes.

export const REACHED_THROUGH_LINK = '所选文件夹经过符号链接或目录联接，不能作为新的项目根。'
/**
 * Counts files and folders of the whole tree together, not the depth.
 */
const DEFAULT_TREE_LIMIT = 100_000

const FILE_SYSTEM_SENTENCES: Readonly<Record<string, string>> = {
  ENOENT: '找不到原项目文件夹。若已改名或移动，请通过“添加项目”重新选择。',
  ENOTDIR: '原项目路径已不是文件夹，请重新选择项目文件夹。',
  EACCES: '没有权限读取项目文件夹，请检查文件夹权限。',
  EPERM: '系统阻止访问项目文件夹，请检查权限或安全软件拦截。',
  EBUSY: '项目文件夹正被占用，请稍后重试。',
  EIO: '项目所在磁盘读取失败，请检查磁盘连接。',
  ENODEV: '项目所在磁盘不可用，请重新连接磁盘。',
  ENAMETOOLONG: '项目路径过长，请缩短文件夹路径后重新选择。',
}

/**
 * Tells for each marker file which fields prove ownership; the version is checked separately by
 * the caller.
 */
const OWNER_MARKERS: Readonly<Record<string, (marker: UnknownRecord) => boolean>> = {
  [PROJECT_RECORD_FILE]: ({ name }) => typeof name === 'string',
  [PERSONAL_MARKER_FILE]: ({ storageKind, canvasId }) => storageKind === 'personal' && typeof canvasId === 'string',
}

export interface FolderInspection extends ProjectFolderIdentity {
  readonly classification: FolderClassification
  readonly workflowCount: number
  readonly canvasId?: string
  readonly error?: string
}

export interface InspectionOptions {
  readonly readPersonalCanvasId: (root: string) => string
  /**
   * Lets a root that is itself a link be classified by its content instead of being refused.
   */
  readonly allowLinkedDuplicate?: boolean
  readonly blockedPersonalParentPath?: () => string
  readonly blockedExactRoots?: readonly string[]
  readonly ordinaryTreeLimit?: number
}

type Verdict = Omit<FolderInspection, keyof ProjectFolderIdentity>

export const isMetadataEntry = (name: string): boolean => name.toLowerCase() === METADATA_FOLDER
/**
 * The name is put in lower case first, so "A.KELPFLOW.JSON" counts as a canvas as well.
 */
export const isCanvasEntry = (name: string): boolean => isCanvasFileName(name.toLowerCase())

export function projectEntryErrorMessage(error: unknown, fallback = '项目文件夹读取失败，请重试。'): string {
  const code = errorCode(error)
  // An error with a system code never shows its raw message: it gets the sentence for the code, or
  // the fallback for an unlisted one.
  return code === undefined ? sentenceOf(error, fallback) : (FILE_SYSTEM_SENTENCES[code] ?? fallback)
}

export function blockedVerdict(error: unknown): Verdict {
  return { classification: 'blocked', workflowCount: 0, error: projectEntryErrorMessage(error) }
}

function readJsonObject(filePath: string, label: string): UnknownRecord {
  // The entry itself is examined, not its target, so a link to a proper file is refused too.
  if (!linkStatus(filePath).isFile()) throw new Error(`${label}不是可读取的普通文件。`)
  let value: unknown
  try {
    value = JSON.parse(readFileSync(filePath, 'utf8'))
  } catch (cause) {
    throw new Error(`${label}内容损坏，已阻止自动写入。`, { cause })
  }
  if (!isRecord(value)) throw new Error(`${label}内容无效。`)
  return value
}

/** A folder inside a project's metadata folder selects that project, the outermost one; any other selects itself. */
export function projectSelectionRoot(selectionPath: string): string {
  const selected = resolve(selectionPath)
  let owner = selected
  // Each match overwrites owner and the outermost folder comes last, so it wins: with valid
  // markers in both, /p/.tessary/x/.tessary/y gives /p. A metadata folder without a marker is
  // passed over, but an invalid marker throws instead of falling back to another folder.
  for (const folder of pathPrefixes(selected).reverse()) {
    if (!isMetadataEntry(basename(folder))) continue
    const markers = Object.entries(OWNER_MARKERS).filter(([name]) => pathEntryExists(join(folder, name)))
    for (const [name, isValid] of markers) {
      assertOrdinaryAbsolutePath(selected, { expectDirectory: true })
      const marker = readJsonObject(join(folder, name), '项目归属标记')
      if (marker.version !== 1 || !isValid(marker)) throw new Error('项目归属标记无效，原文件保持不变。')
      owner = dirname(folder)
    }
  }
  return owner
}

function assertNotBroad(root: string, blockedRoots: readonly string[] = []): void {
  if (samePath(root, parse(root).root)) throw new Error('磁盘根目录不能登记为项目。')
  // Only an exact match is refused, so folders inside these remain allowed; an empty entry is
  // ignored.
  if (blockedRoots.some((blocked) => blocked && samePath(blocked, root)))
    throw new Error('系统用户目录不能登记为项目。')
}

function assertApartFrom(root: string, personalParent = ''): void {
  // Both directions count: a project may neither lie in the personal folder nor contain it.
  // Without a known parent there is nothing to compare.
  if (personalParent && (isInsideOrSame(personalParent, root) || isInsideOrSame(root, personalParent))) {
    throw new Error('“我的画布”目录及其父级或子级不能登记为项目。')
  }
}

function assertOrdinaryNestedTree(root: string, limit = DEFAULT_TREE_LIMIT): void {
  // The walk keeps its own stack, so a deep tree cannot exhaust the call stack. The count runs
  // across all folders: with a limit of 3, the fourth entry throws.
  const pending = [root]
  let count = 0
  for (let folder = pending.pop(); folder !== undefined; folder = pending.pop()) {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      count += 1
      if (count > limit) throw new Error('文件夹内容过多，无法完成安全检查。')
      const path = join(folder, entry.name)
      // For anything not listed as a plain file the entry is examined once more, so a junction
      // listed as a directory is caught before it is followed.
      if (entry.isSymbolicLink() || (!entry.isFile() && linkStatus(path).isSymbolicLink())) {
        throw new Error('文件夹包含符号链接或目录联接，已阻止自动写入。')
      }
      if (entry.isDirectory()) pending.push(path)
    }
  }
}

function assertMetadataEntry(root: string, entry: Dirent, hasCanvases: boolean): void {
  if (!entry.isDirectory()) throw new Error('项目标识不是安全的普通目录。')
  const recordPath = join(root, entry.name, PROJECT_RECORD_FILE)
  if (!pathEntryExists(recordPath)) {
    // A metadata folder without a record is tolerated if canvases lie beside it. A record that
    // does exist needs a numeric version, though any number will do here.
    if (!hasCanvases) throw new Error('项目标识不完整，已阻止自动写入。')
  } else if (typeof readJsonObject(recordPath, '项目标识').version !== 'number') {
    throw new Error('项目标识缺少有效版本，已阻止自动写入。')
  }
}

function assertCanvasEntry(root: string, entry: Dirent): void {
  if (!entry.isFile()) throw new Error('项目中包含链接或非普通画布文件。')
  const { draft, workflow } = readJsonObject(join(root, entry.name), '画布文件')
  // An id made only of blanks counts as missing.
  if (!isWorkflowDraft(draft) || !trimmedText(asRecord(workflow).id)) {
    throw new Error('画布文件缺少有效的画布身份或画布内容。')
  }
}

function classify({ canonicalPath: root, rootIsLink }: ProjectFolderIdentity, options: InspectionOptions): Verdict {
  assertNotBroad(root, options.blockedExactRoots)
  // This must come before the check against the personal folder: a managed canvas lies inside that
  // folder and would otherwise be blocked.
  if (existsSync(join(root, METADATA_FOLDER, PERSONAL_MARKER_FILE))) {
    return { classification: 'managed-personal', workflowCount: 1, canvasId: options.readPersonalCanvasId(root) }
  }
  assertApartFrom(root, options.blockedPersonalParentPath?.())
  if (rootIsLink && !options.allowLinkedDuplicate) throw new Error(REACHED_THROUGH_LINK)

  const entries = readdirSync(root, { withFileTypes: true })
  const metadata = entries.find(({ name }) => isMetadataEntry(name))
  const canvases = entries.filter(({ name }) => isCanvasEntry(name))
  if (metadata) assertMetadataEntry(root, metadata, canvases.length > 0)
  for (const canvas of canvases) assertCanvasEntry(root, canvas)
  if (metadata || canvases.length > 0) return { classification: 'tessary-project', workflowCount: canvases.length }
  // Only a folder without metadata or canvases is walked in full; one invalid canvas above already
  // blocks a project.
  assertOrdinaryNestedTree(root, options.ordinaryTreeLimit)
  return { classification: entries.length === 0 ? 'first-empty' : 'ordinary-nonempty', workflowCount: 0 }
}

/** Never throws: any failure is a "blocked" result with its sentence. */
export function inspectProjectFolder(folderPath: string, options: InspectionOptions): FolderInspection {
  // These values stand only while the identity is unknown. Once it is determined, a blocked result
  // still carries the real path and key.
  let identity = { canonicalPath: resolve(folderPath), identityFingerprint: '', identityKey: '', rootIsLink: false }
  try {
    identity = identityKeyForPath(folderPath)
    return { ...identity, ...classify(identity, options) }
  } catch (error) {
    return { ...identity, ...blockedVerdict(error) }
  }
}
