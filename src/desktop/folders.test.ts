/*
 * Checks on Linux, in a temporary configuration folder, that user data resolves to its real path
 * and that named folders come from `user-dirs.dirs`.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createFolders } from './folders.ts'

test.runIf(process.platform === 'linux')('finds the real folders behind a link and under translated names', () => {
  // Resolved first, because a link in the temporary path itself would make the expected path
  // differ.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'tessary-folders-')))
  onTestFinished(() => rmSync(root, { recursive: true }))
  mkdirSync(join(root, 'real'))
  symlinkSync('real', join(root, 'link'))
  // "relative" is not an absolute path, so downloads falls back to its usual name.
  writeFileSync(join(root, 'real', 'user-dirs.dirs'), 'XDG_DOCUMENTS_DIR="$HOME/文档"\nXDG_DOWNLOAD_DIR="relative"\n')
  vi.stubEnv('XDG_CONFIG_HOME', join(root, 'link'))

  const { folder } = createFolders('Product', [])
  expect(folder('userData')).toBe(join(root, 'real', 'Product'))
  expect([folder('documents'), folder('downloads')]).toEqual([join(homedir(), '文档'), join(homedir(), 'Downloads')])
})
