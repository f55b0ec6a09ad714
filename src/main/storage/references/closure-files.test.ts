/*
 * Runs copying, verification and removal on real files in temporary folders. `withFiles` makes
 * sources together with true promises about them; the tests then change something on disk and
 * expect the code that names the change.
 */
import { appendFileSync, existsSync, mkdirSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { textOf } from '../projects/testing.ts'
import { closureDigest, copyClosureFiles, removeOwnedTree, verifyClosureFiles } from './closure-files.ts'

/**
 * Each file holds its own name as content. `图` is one character but three bytes, so a length
 * counted in characters would fail.
 */
function withFiles(...names: string[]) {
  const [sourceRoot, destinationRoot] = [temporaryFolder(), temporaryFolder()]
  const items = names.map((name) => {
    const sourcePath = join(sourceRoot, name)
    writeFileSync(sourcePath, name)
    const { dev, ino } = statSync(sourcePath)
    // Two folders deep, so the copy has to create `files` and the folder below it.
    const packagePath = `files/${name}/${name}`
    return {
      packagePath,
      sourcePath,
      sourceIdentityKey: `${dev}:${ino}`,
      byteLength: Buffer.byteLength(name),
      sha256: sha256(name),
    }
  })
  return { sourceRoot, destinationRoot, items }
}

it('copies files into new folders, proves them after a move, and never writes over one', () => {
  const { sourceRoot, destinationRoot, items } = withFiles('a', '图')
  const { copied } = copyClosureFiles({ sourceRoot, destinationRoot, items })
  const moved = join(temporaryFolder(), 'moved')
  // The list of copies holds relative paths and must stay true at the new place.
  renameSync(destinationRoot, moved)
  expect([textOf(join(moved, 'files/图/图')), verifyClosureFiles(moved, copied)]).toEqual(['图', true])
  expect(() => copyClosureFiles({ sourceRoot, destinationRoot: moved, items })).toThrow('EEXIST')
  // The copy of `a` now reads `amore`, five bytes where one was recorded.
  appendFileSync(join(moved, 'files/a/a'), 'more')
  expect(() => verifyClosureFiles(moved, copied)).toThrow('PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED')
  expect(closureDigest(items)).toBe(closureDigest(items.toReversed()))
})

it('copies only the file that was promised', () => {
  const { sourceRoot, destinationRoot, items } = withFiles('a')
  // The source is still the same file, but it has grown since its promise was made.
  appendFileSync(join(sourceRoot, 'a'), 'more')
  expect(() => copyClosureFiles({ sourceRoot, destinationRoot, items })).toThrow(
    'PORTABLE_COPY_SOURCE_IDENTITY_CHANGED',
  )
})

it('removes a tree only when all of it is its own', () => {
  const root = join(temporaryFolder(), 'tree')
  mkdirSync(join(root, 'a/b'), { recursive: true })
  writeFileSync(join(root, 'a/b/own'), '')
  writeFileSync(join(root, 'other'), '')
  expect(() => removeOwnedTree(root, undefined, ['a/b/own'])).toThrow('PORTABLE_COPY_CLEANUP_ENTRY_SET_CHANGED')
  // The call after this one passes no list of files, so only the link can be the reason for its
  // refusal.
  symlinkSync('/', join(root, 'link'))
  expect(() => removeOwnedTree(root)).toThrow('PORTABLE_COPY_CLEANUP_REPARSE')
  expect(existsSync(join(root, 'a/b/own'))).toBe(true)
  // Takes the link out of the tree, which then holds nothing but the two listed files.
  renameSync(join(root, 'link'), join(root, '..', 'link'))
  expect([removeOwnedTree(root, undefined, ['a/b/own', 'other']), existsSync(root)]).toEqual([true, false])
})
