/*
 * Saves artifacts and exported text where the user chooses. A single save hands askAndSave its
 * dialog options and two write functions: replace for the exact name that the user confirmed,
 * create for a name completed here. A batch asks for one folder and creates each copy under a free
 * name. Artifact sources pass a preflight before the dialog and a recheck right before copying,
 * because the dialog can stay open for long. Most failures come back as answers with ok false, so
 * callers have to look at the answer and not just catch.
 */
import { randomUUID } from 'node:crypto'
import { constants, lstatSync, realpathSync, statSync } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { HOST_UNAVAILABLE, type FileDialogOptions, type HostDialogs } from '#desktop/host.ts'
import {
  SAVE_ARTIFACT_BATCH_MAX_ITEMS,
  type BatchItemOutcome,
  type BatchSaveAnswer,
  type SaveAnswer,
} from '#shared/bridge/user-files.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { renameAtomicAsync, replaceFileDurableAsync, withOpenFile } from '#main/platform/files/atomic-publish.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { linkStatus, linkStatusIfPresent, sameObject } from '#main/platform/files/paths.ts'
import type { ArtifactSource, Preflight } from './artifact-source.ts'
import { completeExtension, sanitizeFileName, textExtension, textFilters } from './file-names.ts'
import { createAtUniquePath } from './unique-target.ts'

const SAVE_TEXT_FILE_MAX_BYTES = 10 * 1024 * 1024
const NO_DIALOG = '当前环境不能选择保存位置'
const INVALID_PLACE = '保存位置无效'

export type SaveDialogs = Pick<HostDialogs, 'saveFile' | 'openFolder'>

interface Content {
  /** Appended to a chosen name that has none. */
  readonly extension: string
  readonly replace: (target: string) => Promise<void>
  /** Fails with `EEXIST` when the target exists. */
  readonly create: (target: string) => Promise<void>
}

export async function saveArtifactAs(
  dialogs: SaveDialogs,
  preflight: Preflight,
  request: UnknownRecord,
): Promise<SaveAnswer> {
  // A refused source becomes the answer itself, told apart by its ok field, so no dialog opens for
  // a file that cannot be saved.
  const source = await preflight(request).catch(failure)
  if ('ok' in source) return source
  const extension = extname(source.path).slice(1)
  const filters = extension ? [{ name: `${extension.toUpperCase()} 文件`, extensions: [extension] }] : []
  // Wraps both ways of copying with the checks that must hold at the moment of writing. The source
  // that recheck returns is the one copied, not the one from before the dialog.
  const checked = (copy: (source: ArtifactSource, target: string) => Promise<void>) => async (target: string) => {
    if (!isFolder(dirname(target))) throw new Error(INVALID_PLACE)
    await copy(await source.recheck(), target)
  }
  return askAndSave(
    dialogs,
    { title: '另存为', defaultPath: source.copyName, filters },
    { extension, replace: checked(copyOver), create: checked(copyExclusively) },
  )
}

export async function saveTextFileAs(dialogs: SaveDialogs, request: UnknownRecord): Promise<SaveAnswer> {
  const { content, defaultExtension, filters, suggestedFileName } = request
  if (typeof content !== 'string') return { ok: false, error: '导出内容无效' }
  // Measured in UTF-8 bytes and before the byte order mark, which adds three more for CSV.
  if (Buffer.byteLength(content) > SAVE_TEXT_FILE_MAX_BYTES) return { ok: false, error: '导出内容过大' }
  const extension = textExtension(defaultExtension)
  // Spreadsheet programs read a CSV file as UTF-8 only when it begins with the byte order mark.
  const text = extension === 'csv' ? `\uFEFF${content}` : content
  return askAndSave(
    dialogs,
    {
      title: extension === 'csv' ? '导出表格' : '另存为',
      defaultPath: completeExtension(sanitizeFileName(suggestedFileName, `tessary-table.${extension}`), extension),
      filters: textFilters(filters, extension),
    },
    {
      extension,
      // A link stays, and leads to the new text.
      replace: (target) => writeBeside(orNull(() => realpathSync.native(target)) ?? target, text),
      // A rename would silently replace a file that took the name meanwhile, so the check is
      // passed as the beforeRename hook, and its EEXIST makes createAtUniquePath search again.
      create: (target) => writeBeside(target, text, () => assertFree(target)),
    },
  )
}

async function askAndSave(dialogs: SaveDialogs, options: FileDialogOptions, content: Content): Promise<SaveAnswer> {
  // Undefined means that the host has no dialogs, another empty value that the user cancelled. The
  // dialog stands outside the try, so its other errors reject the request instead of becoming an
  // answer.
  const chosen = await dialogs.saveFile(options).catch(withoutDialog)
  if (chosen === undefined) return { ok: false, error: NO_DIALOG }
  if (!chosen) return { ok: false, canceled: true }
  try {
    const filePath = await saveAt(resolve(chosen), content)
    return { ok: true, filePath, folderPath: dirname(filePath) }
  } catch (error) {
    return failure(error)
  }
}

/** The dialog confirmed replacing the chosen name only, so a completed name never replaces anything. */
async function saveAt(chosen: string, { extension, replace, create }: Content): Promise<string> {
  const completed = completeExtension(chosen, extension)
  // With the extension png, photo becomes photo.png, or photo (2).png when that is taken. A chosen
  // photo.mov already has an extension, so it stays as it is and goes to replace.
  if (completed !== chosen) return createAtUniquePath(dirname(completed), basename(completed), create)
  await replace(chosen)
  return chosen
}

// What the user replaces goes only when all of the new file is there: the disk may be full, or be taken away.

/** Short, whatever the target's own name is. */
const temporaryPath = (target: string) => join(dirname(target), `.tessary-${randomUUID()}.tmp`)

const writeBeside = (target: string, text: string, beforeRename?: () => void) =>
  replaceFileDurableAsync(target, text, { tempPath: temporaryPath(target), beforeRename })

function assertFree(target: string): void {
  if (linkStatusIfPresent(target)) throw fileError('EEXIST')
}

async function copyOver({ path }: ArtifactSource, target: string): Promise<void> {
  // lstat looks at the link itself, so a link at the target is refused and not followed. The
  // bigint form keeps file numbers exact beyond 2^53, which matters when identities are compared.
  const existing = lstatSync(target, { bigint: true, throwIfNoEntry: false })
  if (existing && !existing.isFile()) throw new Error('保存目标不是普通文件')
  // Saving onto the source itself counts as done: nothing is copied, and the answer still says ok.
  if (existing && sameObject(existing, linkStatus(path))) return
  // The copy lies in the target's folder, so the rename stays within one volume and does not fail
  // with EXDEV. Until that rename the old file is untouched.
  const copy = temporaryPath(target)
  try {
    await copyFile(path, copy)
    // A copy of a read-only file cannot be opened for it.
    await withOpenFile(copy, 'r+', (file) => file.sync()).catch(() => {})
    await renameAtomicAsync(copy, target)
  } catch (error) {
    // A failed cleanup is swallowed so that the caller gets the first error.
    await rm(copy, { force: true }).catch(() => {})
    throw error
  }
}

const copyExclusively = ({ path }: ArtifactSource, target: string) => copyFile(path, target, constants.COPYFILE_EXCL)

const NOTHING_SAVED = { ok: false, savedCount: 0, failedCount: 0, items: [] } as const

export async function saveArtifactsAs(
  dialogs: SaveDialogs,
  preflight: Preflight,
  { items }: UnknownRecord,
): Promise<BatchSaveAnswer> {
  if (!Array.isArray(items)) return { ...NOTHING_SAVED, error: '批量另存为请求无效' }
  if (items.length < 1 || items.length > SAVE_ARTIFACT_BATCH_MAX_ITEMS) {
    return { ...NOTHING_SAVED, error: `批量另存为一次只支持 1-${SAVE_ARTIFACT_BATCH_MAX_ITEMS} 个文件` }
  }
  // Holds sources and failures side by side in request order. The status field tells them apart,
  // and the position gives each outcome its index.
  const checked: (ArtifactSource | BatchItemOutcome)[] = []
  for (const [index, item] of items.entries())
    checked.push(await preflight(item).catch((error) => failedItem(index, error)))
  if (checked.every((item) => 'status' in item)) {
    return { ...NOTHING_SAVED, failedCount: checked.length, items: checked, error: '没有可保存的本地文件' }
  }

  const chosen = await dialogs.openFolder({ title: '选择批量下载位置' }).catch(withoutDialog)
  if (chosen === undefined) return { ...NOTHING_SAVED, error: NO_DIALOG }
  if (!chosen) return { ...NOTHING_SAVED, canceled: true }
  const folderPath = resolve(chosen)
  const outcomes: BatchItemOutcome[] = []
  // One at a time, so that each search for a free name sees the copies made before it: two items
  // named a.png end up under different names.
  for (const [index, item] of checked.entries())
    outcomes.push('status' in item ? item : await saveItem(index, item, folderPath))

  const savedCount = outcomes.filter(({ status }) => status === 'saved').length
  const failedCount = outcomes.length - savedCount
  // Two saved and one failed give ok false without an error; the error sentence is added when
  // nothing was saved.
  const summary = { ok: failedCount === 0, folderPath, savedCount, failedCount, items: outcomes }
  return savedCount > 0 ? summary : { ...summary, error: '批量另存为失败' }
}

async function saveItem(index: number, ready: ArtifactSource, folder: string): Promise<BatchItemOutcome> {
  try {
    // Checked for each item, since the folder can disappear in the middle of a batch. The failure
    // stays with this item, and the loop goes on.
    if (!isFolder(folder)) throw new Error(INVALID_PLACE)
    const source = await ready.recheck()
    const filePath = await createAtUniquePath(folder, source.copyName, (target) => copyExclusively(source, target))
    return { index, status: 'saved', filePath }
  } catch (error) {
    return failedItem(index, error)
  }
}

function failedItem(index: number, error: unknown): BatchItemOutcome {
  return { index, status: 'failed', error: errorMessage(error, '产物文件无效') }
}

const failure = (error: unknown) => ({ ok: false, error: errorMessage(error) }) as const

/** Undefined on a machine that has no dialogs; any other failure of a dialog fails the request. */
function withoutDialog(error: unknown): undefined {
  if (errorCode(error) !== HOST_UNAVAILABLE) throw error
  return undefined
}

/**
 * Follows links, so a linked folder counts. A path that is missing or cannot be examined is a no,
 * not an error.
 */
function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}
