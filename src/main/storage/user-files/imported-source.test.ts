/*
 * Checks on real files what an import may open: a path through a linked folder works, while a
 * linked file, a file with a second hard link, a folder and a relative path are refused.
 */
import { linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { readAndClose } from '#main/platform/files/owned-files.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { openStableImportedSource } from './imported-source.ts'

it('follows linked folders, but takes only an ordinary file with one name', () => {
  const root = temporaryFolder()
  const file = join(root, 'real', 'a.png')
  mkdirSync(join(root, 'real'))
  writeFileSync(file, 'picture')
  symlinkSync(join(root, 'real'), join(root, 'linked'), 'junction')
  const handle = openStableImportedSource(join(root, 'linked', 'a.png'))
  expect([handle.canonicalPath, readAndClose(handle).toString()]).toEqual([file, 'picture'])

  // The hard link has to come after the successful open, since it gives a.png itself a second name
  // too.
  symlinkSync(file, join(root, 'link.png'))
  linkSync(file, join(root, 'second.png'))
  for (const name of ['link.png', 'second.png', 'real']) {
    expect(() => openStableImportedSource(join(root, name))).toThrow('所选素材必须是普通文件')
  }
  expect(() => openStableImportedSource('a.png')).toThrow('素材选择路径无效。')
})
