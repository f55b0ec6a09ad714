/*
 * Lets the user pick one file and returns its bytes with their hash, their detected kind and a
 * cleaned name. The dialog is awaited, with the owner authorized before and after it; the loading
 * that follows is synchronous and ends with a last look at the owner and the open file. Errors
 * from all these steps meet in one place, where they become file codes with a sentence for the
 * user.
 */
import { basename } from 'node:path'
import type { FileDialogOptions } from '#desktop/host.ts'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { openStableOrdinaryFile } from '#main/platform/files/owned-files.ts'
import { sha256 } from '#primitives'
import type { DialogOwner, EditorServices } from '../canvas/editor-services.ts'
import { fail, type FilePurpose, format } from './file-kinds.ts'
import { createTurns } from './one-at-a-time.ts'

/**
 * A colour profile may have 4 MiB, that is 4 × 1024 × 1024 bytes.
 */
const MAX_BYTES: Readonly<Record<FilePurpose, number>> = { image: MAX_FILE_BYTES, icc: 4_194_304 }
const DIALOGS: Readonly<Record<FilePurpose, FileDialogOptions>> = {
  icc: { title: '选择印刷配置', filters: [{ name: 'ICC配置', extensions: ['icc', 'icm'] }] },
  image: {
    title: '导入图片或设计文件',
    filters: [
      {
        name: '图片与设计',
        extensions: ['png', 'jpg', 'jpeg', 'webp', 'tif', 'tiff', 'psd', 'psb', 'pdf', 'ai'],
      },
    ],
  },
}
const MAX_NAME_LENGTH = 160

const isPurpose = (value: unknown): value is FilePurpose => value === 'image' || value === 'icc'

/**
 * Codes of this module pass unchanged, and the two causes a user can act on get their own
 * sentence. Whatever is left, a lapsed owner included, ends as a failed read.
 */
function failureOf(error: unknown): never {
  const code = errorCode(error) ?? ''
  if (code.startsWith('EDITOR_FILE_')) throw error
  if (code === 'EACCES' || code === 'EPERM') return fail('EDITOR_FILE_ACCESS', '没有权限读取该文件。')
  if (code === 'ENOENT') return fail('EDITOR_FILE_MISSING', '文件不存在或已被移动。')
  return fail('EDITOR_FILE_READ', '文件读取失败或编辑连接已失效。')
}

/** One file that the user picks, read whole. */
export function createEditorFiles({
  pick,
  read = openStableOrdinaryFile,
}: {
  /** On the window of the owner's page. */
  readonly pick: (owner: DialogOwner, options: FileDialogOptions) => Promise<readonly string[]>
  readonly read?: typeof openStableOrdinaryFile
}): EditorServices['editorFiles'] {
  const inTurn = createTurns(() => fail('EDITOR_FILE_BUSY', '请先完成当前文件选择。'))

  function load(path: string, purpose: FilePurpose, authorize: () => true) {
    const maxBytes = MAX_BYTES[purpose]
    const file = read(path)
    try {
      // The size is a bigint. Strict equality with a plain 0 would be false for it, hence 0n,
      // whereas the comparison with the numeric limit works across both types. It comes before the
      // read, so an oversized file is not loaded.
      if (file.size === 0n || file.size > maxBytes) fail('EDITOR_FILE_SIZE', '文件为空或超过大小限制。')
      const bytes = file.readBytes()
      // Judged by the content, so the extension does not matter.
      const kind = format(bytes, purpose)
      authorize()
      // Follows the read, so that the check also covers the time in which the bytes were taken.
      file.verify()
      // Control characters become spaces, so "a\tb.png" turns into "a b.png". The cut comes last
      // and may take off the extension of a long name.
      const name = basename(path)
        .replaceAll(/[\u0000-\u001f\u007f]/g, ' ')
        .slice(0, MAX_NAME_LENGTH)
      return { canceled: false as const, name, kind, sha256: sha256(bytes), bytes: arrayBufferOf(bytes) }
    } finally {
      file.close()
    }
  }

  return Object.freeze({
    async select(owner, purpose, authorize) {
      // Stands outside the try, so it reaches the caller as a plain error and not as a file code.
      if (!isPurpose(purpose)) throw new Error('文件选择类型无效。')
      return inTurn(owner.id, async () => {
        try {
          authorize()
          const paths = await pick(owner, DIALOGS[purpose])
          authorize()
          if (paths.length === 0) return { canceled: true as const }
          const [path, another] = paths
          // An empty path or a second one is refused instead of guessing which was meant, and is
          // reported as a failed read.
          if (!path || another) throw new Error('one path expected')
          return load(path, purpose, authorize)
        } catch (error) {
          return failureOf(error)
        }
      })
    },
  })
}
