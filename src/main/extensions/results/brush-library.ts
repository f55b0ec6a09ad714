/*
 * Keeps the brush presets in one JSON file and answers two actions, reading and saving. A save
 * reads the file again, compares revisions and writes the next one. Nothing is awaited between the
 * comparison and the write, so two saves in this process cannot slip between each other.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { cleanBrushLibrary } from '#shared/extensions/editor/parameters/brushes.ts'
import { MAX_BRUSH_LIBRARY_BYTES } from '#shared/extensions/editor/parameters/brushes.ts'
import type { BrushLibrary } from '#shared/extensions/editor/parameters/types.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'
import { ensureOrdinaryOwnedDirectory } from '#main/platform/files/owned-paths.ts'
import type { EditorServices } from '../canvas/editor-services.ts'
import { atomicWrite } from '../packages/atomic-write.ts'

const FOLDER = 'image-editor'
/**
 * Stands for a missing file, so the first save must carry revision 0 and stores revision 1.
 */
const EMPTY: BrushLibrary = Object.freeze({ version: 1, revision: 0, presets: [] })

function fail(suffix: string, sentence: string): never {
  throw Object.assign(new Error(sentence), { code: `EDITOR_BRUSH_${suffix}` })
}

/** The user's brushes: one file, replaced only by somebody who has read its last revision. */
export function createBrushLibrary({ parent }: { readonly parent: string }): EditorServices['editorBrushes'] {
  const file = join(parent, FOLDER, 'brush-presets.json')

  function read(): BrushLibrary {
    if (!existsSync(file)) return EMPTY
    const bytes = readAndClose(openStableOwnedFile(parent, file, { maxBytes: MAX_BRUSH_LIBRARY_BYTES }))
    return cleanBrushLibrary(JSON.parse(bytes.toString('utf8')))
  }

  function save(library: BrushLibrary): BrushLibrary {
    const { revision } = read()
    // With revision 4 on disk, a save carrying 4 stores 5, and a second one still carrying 4 is
    // refused. At the largest exact integer, adding one would no longer be reliable.
    if (library.revision !== revision || revision === Number.MAX_SAFE_INTEGER) {
      fail('STALE', '笔刷预设已变化，请重新打开编辑器。')
    }
    const next: BrushLibrary = { ...library, revision: revision + 1 }
    const root = ensureOrdinaryOwnedDirectory(parent, [FOLDER])
    atomicWrite({ root, destination: file, bytes: Buffer.from(JSON.stringify(next)) })
    return next
  }

  return {
    async perform({ action, library }, authorize) {
      const isSave = action === 'save-brush-library'
      if (!isSave && action !== 'brush-library') fail('INVALID', '笔刷操作无效。')
      // Cleaned outside the `try`, so a malformed library keeps its own error instead of being
      // reported as a failed write.
      const given = isSave ? cleanBrushLibrary(library) : null
      if (!authorize()) fail('OWNER', '编辑连接已失效。')
      try {
        return given ? save(given) : read()
      } catch (failure) {
        // Errors that already carry a brush code, such as a stale revision, pass unchanged.
        // Others, such as broken JSON, are reported by the action that was under way.
        if (errorCode(failure)?.startsWith('EDITOR_BRUSH_')) throw failure
        return given
          ? fail('WRITE', '笔刷预设保存失败，原记录已保留。')
          : fail('READ', '笔刷预设无法读取，原记录已保留。')
      }
    },
  }
}
