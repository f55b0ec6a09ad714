/*
 * Runs the opening, reading and rename proofs against real files in temporary folders. A case
 * builds a small tree, disturbs it with plain `node:fs` calls and expects one particular refusal.
 * Where a path or a change concerns both ways of reading, the held handle and the stable read are
 * tried on the same file.
 */
import { appendFileSync, linkSync, mkdirSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { sha256 } from '#primitives'
import { openOrdinaryRenameWitness, openStableOrdinaryFile, openStableOwnedFile, readAndClose } from './owned-files.ts'
import { ensureOrdinaryOwnedDirectory } from './owned-paths.ts'
import { stableFileIdentity, stableReadFile } from './stable-reads.ts'
import { temporaryFolder } from './testing.ts'

/**
 * `..b` is an ordinary name that merely begins with two dots, so containment must not take it for
 * a step upwards. The limits of 2 and 3 bytes used below count on the three bytes of `abc`.
 */
function withFile() {
  const root = temporaryFolder()
  const file = join(ensureOrdinaryOwnedDirectory(root, ['a', '..b']), 'file')
  writeFileSync(file, 'abc')
  return { root, file }
}

/** Windows lets nothing take the place of an open file, but lets it be moved aside. */
function replace(file: string): void {
  // The old file lives on under its new name, so its inode number cannot pass to the replacement.
  // Size and text stay equal and give nothing away.
  renameSync(file, `${file}.old`)
  writeFileSync(file, 'abc')
}

// A row holds the path, the refusal of the owned open and that of the stream read.
// `../missing-outside` shows the difference: containment is arithmetic and refuses before the disk
// is asked, while the stream read has no root and meets ENOENT.
it.each([
  ['link/..b/file', '受控文件路径包含链接或联接点。', 'PORTABLE_SOURCE_REPARSE_INVALID'],
  ['twice', '受控文件不是单链接普通文件。', 'PORTABLE_SOURCE_NOT_ORDINARY'],
  ['a', '受控文件不是单链接普通文件。', 'PORTABLE_SOURCE_NOT_ORDINARY'],
  ['twice/x', '受控文件路径不是普通目录。', 'PORTABLE_SOURCE_PATH_INVALID'],
  ['../missing-outside', '受控文件不属于当前画布根。', 'ENOENT'],
])('opens no file at %s', (path, ownedRefusal, streamRefusal) => {
  const { root } = withFile()
  // `link/..b/file` reaches a real file, so the link on the way is the sole ground for refusing
  // it.
  symlinkSync(join(root, 'a'), join(root, 'link'))
  writeFileSync(join(root, 'once'), '')
  // The second hard link raises the link count to 2, which `isSingleLinkFile` refuses under either
  // name.
  linkSync(join(root, 'once'), join(root, 'twice'))
  expect(() => openStableOwnedFile(root, path)).toThrow(ownedRefusal)
  expect(() => stableFileIdentity(join(root, path))).toThrow(streamRefusal)
})

it('reads up to the limit, and never through a closed handle', () => {
  const { root, file } = withFile()
  // A file of exactly the limit passes: 3 > 3 is false, while 3 > 2 below is refused.
  const handle = openStableOwnedFile(root, 'a/..b/file', { maxBytes: 3 })
  expect(String(readAndClose(handle))).toBe('abc')
  expect(handle.readBytes).toThrow('EBADF')
  expect(() => openStableOrdinaryFile(file, { maxBytes: 2 })).toThrow('受控文件超过允许大小。')
  expect(() => stableReadFile(file, { maxBytes: 2 })).toThrow('项目文件超过读取上限。 ')
  const content = Buffer.alloc(2_500_000, 'abcdefg')
  writeFileSync(file, content)
  const { bytes, identity } = stableReadFile(file)
  expect([bytes.equals(content), identity.sha256]).toEqual([true, sha256(content)])
})

it.each([
  ['replaced', replace, '受控文件读取期间身份发生变化。'],
  ['appended to', (file: string) => appendFileSync(file, 'd'), '受控文件读取期间身份发生变化。'],
  ['cut', (file: string) => truncateSync(file, 1), '受控文件读取不完整。'],
])('notices a file that is %s while it is held', (_name, change, refusal) => {
  const { file } = withFile()
  const handle = openStableOrdinaryFile(file)
  expect(() => stableReadFile(file, { inject: () => change(file) })).toThrow(
    expect.objectContaining({ code: 'PORTABLE_SOURCE_CHANGED' }),
  )
  // The handle recorded a size of 3. After the cut, the first read gives 1 byte and the next 0,
  // hence the message about incompleteness. An appended byte is not read at all and shows only in
  // the identity afterwards.
  expect(() => readAndClose(handle)).toThrow(refusal)
})

it('follows a folder across its rename, and no other', () => {
  const { root } = withFile()
  const witness = openOrdinaryRenameWitness(join(root, 'a'), { expectDirectory: true })
  onTestFinished(witness.close)
  renameSync(join(root, 'a'), join(root, 'b'))
  // The original folder still exists as `b`, so the new `a` must be another object under the old
  // name.
  mkdirSync(join(root, 'a'))
  expect(witness.verifyAt(join(root, 'b')).ino).toBe(witness.identity.ino)
  expect(() => witness.verifyAt(join(root, 'a'))).toThrow('受控改名目标不是原对象。')
})

it.each(['', '..', 'a/b'])('creates no folder named %j', (segment) => {
  expect(() => ensureOrdinaryOwnedDirectory(temporaryFolder(), [segment])).toThrow('受控目录片段无效。')
})
