/*
 * Saves a finished picture at a place that the user picks, through a temporary file that is
 * checked and then renamed over the target. The request is cleaned and its real format compared
 * before a turn is taken and the dialog opens. The owner is proved before and after the dialog,
 * and again inside the write, up to just before the rename. The write itself is synchronous, so no
 * other work of this process comes between its checks and the replacement.
 */
import { randomUUID } from 'node:crypto'
import { basename, dirname, join, resolve } from 'node:path'
import type { FileDialogOptions } from '#desktop/host.ts'
import { cleanExport, MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import type { ImageExport } from '#shared/extensions/editor/formats.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { openStableOrdinaryFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { assertOrdinaryAbsolutePath } from '#main/platform/files/owned-paths.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { sha256 } from '#primitives'
import type { DialogOwner, EditorServices } from '../canvas/editor-services.ts'
import { fail, format } from './file-kinds.ts'
import { createTurns } from './one-at-a-time.ts'

const FILE_EXTENSIONS: Readonly<Record<ImageExport['format'], string>> = {
  png: 'png',
  jpeg: 'jpg',
  webp: 'webp',
  tiff: 'tif',
  psd: 'psd',
}
/** Of a file that an export replaces. */
const MAX_REPLACED_BYTES = 268_435_456

const refuseOwner = () => fail('EDITOR_EXPORT_OWNER', '编辑连接已失效。')

/**
 * Reads the file back from disk, so the comparison covers what was stored and not merely what was
 * meant to be written.
 */
function proveContent(path: string, digest: string, sentence: string): void {
  const found = readAndClose(openStableOrdinaryFile(path, { maxBytes: MAX_FILE_BYTES }))
  if (sha256(found) !== digest) fail('EDITOR_EXPORT_WRITE', sentence)
}

/** Replaces the target whole or leaves it as it was. Nothing else runs meanwhile. */
export function writeExport(given: string, bytes: Uint8Array, authorize: () => unknown): string {
  const target = resolve(given)
  const folder = assertOrdinaryAbsolutePath(dirname(target), { expectDirectory: true }).canonicalPath
  const destination = join(folder, basename(target))
  const digest = sha256(bytes)
  // An async authorize would return a Promise, which is truthy and cannot be awaited here, so it
  // counts as a refusal. One that returns nothing passes, as it may refuse by throwing.
  function guard(): void {
    const answer = authorize()
    if (answer === false || answer instanceof Promise) refuseOwner()
  }

  // Held open, so that a link, a file with several names or a huge one ends the export.
  let held = linkStatusIfPresent(destination)
    ? openStableOrdinaryFile(destination, { maxBytes: MAX_REPLACED_BYTES })
    : null
  try {
    guard()
    held?.verify()
    // The temporary file lies in the target's own folder, because a rename is atomic only within
    // one file system. Its random name keeps it apart from other exports.
    replaceFileDurable(destination, bytes, {
      tempPath: join(folder, `.tessary-export-${randomUUID()}.tmp`),
      mode: 0o600,
      beforeRename(path) {
        // The order matters: first the new content is proved, then that the old target is still
        // the one held open, then the owner. The old file is closed only after that, since an open
        // handle can prevent its replacement on Windows.
        proveContent(path, digest, '图片写入校验失败。')
        held?.verify()
        guard()
        held?.close()
        // Tells the finally block that there is nothing left to close.
        held = null
        assertOrdinaryAbsolutePath(folder, { expectDirectory: true })
      },
    })
  } finally {
    held?.close()
  }
  // Checked once more under the final name, before the path is reported as written.
  proveContent(destination, digest, '导出后文件已变化。')
  return destination
}

/**
 * The export's own codes keep their sentence. Missing permission gets one of its own, as the user
 * can choose another place, and everything else counts as a failed write.
 */
function failureOf(error: unknown): never {
  const code = errorCode(error) ?? ''
  if (code.startsWith('EDITOR_EXPORT_')) throw error
  if (code === 'EACCES' || code === 'EPERM') return fail('EDITOR_EXPORT_ACCESS', '没有权限写入这个位置。')
  return fail('EDITOR_EXPORT_WRITE', '导出文件写入或校验失败。')
}

function suggestedName({ name, format: kind }: ImageExport): string {
  // Replaces characters that Windows forbids in names, then drops dots and spaces at the end: a
  // TIFF called "a:b. " is suggested as "a_b.tif".
  const allowed = name.replaceAll(/[<>:"|?*]/g, '_').replace(/[. ]+$/, '')
  return `${allowed}.${FILE_EXTENSIONS[kind]}`
}

/** A finished picture, written where the user chooses. */
export function createEditorExports({
  pick,
  write = writeExport,
}: {
  /** On the window of the owner's page. */
  readonly pick: (owner: DialogOwner, options: FileDialogOptions) => Promise<string | null>
  readonly write?: typeof writeExport
}): EditorServices['editorExports'] {
  const inTurn = createTurns(() => fail('EDITOR_EXPORT_BUSY', '请先完成当前导出。'))

  return Object.freeze({
    async perform(owner, { format: kind, name, bytes: given }, authorize) {
      const picture = orNull(() => cleanExport({ format: kind, name, bytes: given }))
      if (!picture) return fail('EDITOR_EXPORT_INVALID', '导出图片参数无效。')
      const bytes = Buffer.from(picture.bytes)
      // The format found in the bytes must be the one requested, because the request decides the
      // extension.
      if (format(bytes, 'image') !== picture.format) fail('EDITOR_EXPORT_INVALID', '导出文件格式不一致。')
      return inTurn(owner.id, async () => {
        const proveOwner = () => authorize() || refuseOwner()
        try {
          proveOwner()
          const path = await pick(owner, {
            title: '导出图片',
            defaultPath: suggestedName(picture),
            filters: [{ name: `${picture.format.toUpperCase()}图片`, extensions: [FILE_EXTENSIONS[picture.format]] }],
          })
          // The dialog may stay open for long, and the owner's right may have ended meanwhile.
          proveOwner()
          if (path === null) return { canceled: true as const }
          // Null means that the user cancelled, while an empty path is an error.
          if (path === '') return fail('EDITOR_EXPORT_PATH', '请选择有效的导出位置。')
          // Gets authorize itself and not just the proof above, so that it can ask again right
          // before the rename.
          const written = write(path, bytes, authorize)
          return { canceled: false as const, name: basename(written), sizeBytes: bytes.length, sha256: sha256(bytes) }
        } catch (error) {
          return failureOf(error)
        }
      })
    },
  })
}
