/*
 * Exercises the project file, the memory files and the managed-path checks on real temporary
 * folders. Links, renames and folders are made on disk because the checked behaviour depends on
 * what the file system reports. The last cases cover exclusive writing and the cleaning of memory
 * ids.
 */
import { mkdirSync, readdirSync, renameSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { writeTextExclusive } from '#main/platform/files/text-files.ts'
import { assertFreshManagedLayout, assertLifecycleManagedLayout, assertManagedProjectPath } from './managed-paths.ts'
import { safeMemoryId } from './memory-files.ts'
import { ensureProjectMemory, updateProjectFile } from './metadata-folder.ts'
import { jsonOf, putFile, textOf } from './testing.ts'

it('lists canvas files by code unit and keeps an edited project name', () => {
  const root = temporaryFolder()
  // By code unit 'B' (66) comes before 'a' (97). The name with the upper-case suffix is absent
  // from the expected list, so the suffix match is case-sensitive.
  for (const name of ['a.kelpflow.json', 'B.kelpflow.json', 'y.KELPFLOW.JSON']) putFile(join(root, name), '')
  putFile(join(root, '.tessary/project.json'), { name: '片名', createdAt: 'then' })
  expect(jsonOf(updateProjectFile(root).projectFilePath)).toMatchObject({
    name: '片名',
    createdAt: 'then',
    workflowFiles: ['B.kelpflow.json', 'a.kelpflow.json'],
  })
})

it('upgrades the project memory once, and keeps a damaged or unreadable one', () => {
  const root = temporaryFolder()
  const path = join(root, '.tessary/memory/project.memory.json')
  // The old key holds one usable list and one value of the wrong kind: the notes must move over,
  // and 'none' must become an empty list.
  putFile(path, { own: 1, projectBible: { story: { notes: ['雨夜'] }, decisions: 'none' } })
  const { memoryPath } = ensureProjectMemory(root)
  // Replacing a file by renaming a new one into place gives the path another inode, so an
  // unchanged inode after the second call shows that the file was not replaced.
  const upgraded = statSync(path).ino
  expect(jsonOf(path)).toMatchObject({
    own: 1,
    projectSettingSet: { story: { logline: '', notes: ['雨夜'] }, decisions: [] },
  })
  expect(textOf(path)).not.toContain('projectBible')
  ensureProjectMemory(root)
  expect(statSync(path).ino).toBe(upgraded)

  putFile(path, '{"facts": ["主角')
  ensureProjectMemory(root)
  const kept = readdirSync(memoryPath).filter((name) => name.includes('.damaged-'))
  expect(kept.map((name) => textOf(join(memoryPath, name)))).toEqual(['{"facts": ["主角'])

  // A folder in place of the file makes reading fail with an error other than ENOENT, and the path
  // must then be left as it is.
  renameSync(path, `${path}.aside`)
  mkdirSync(path)
  ensureProjectMemory(root)
  expect(statSync(path).isDirectory()).toBe(true)
})

it('accepts a project chosen through a link, but no link or escape below it', () => {
  const base = temporaryFolder()
  const root = join(base, 'link')
  mkdirSync(join(base, 'Film/.tessary'), { recursive: true })
  symlinkSync(join(base, 'Film'), root)
  // The answer is the path of the link, not of the folder behind it, because the root is resolved
  // as text only.
  expect(assertLifecycleManagedLayout(root)).toBe(root)
  symlinkSync(base, join(root, '.tessary/cache'))
  expect(() => assertLifecycleManagedLayout(root)).toThrow('项目托管路径包含符号链接或目录联接，已拒绝文件操作。')
  // 'cache/x' is reached through the link, so the walk stops at 'cache' and the label passed in
  // opens the message.
  expect(() => assertManagedProjectPath(root, join(root, '.tessary/cache/x'), '备份')).toThrow('备份包含符号链接')
  expect(() => assertManagedProjectPath(root, base, '备份')).toThrow('备份超出当前项目目录。')
})

it('notices a file that was swapped between the two passes of the layout check', () => {
  const root = temporaryFolder()
  const { projectFilePath } = ensureProjectMemory(root)
  // The code after the yield runs when the first pass asks for its next path. By then project.json
  // has been seen, so the swap falls between the first look and the second.
  function* pathsThenSwap() {
    yield ['.tessary', 'project.json']
    putFile(join(root, 'other'), '{}')
    renameSync(join(root, 'other'), projectFilePath)
  }
  expect(() => assertFreshManagedLayout(root, pathsThenSwap())).toThrow('项目托管路径在核验期间发生变化。')
})

it('leaves an existing file and nothing else when an exclusive write is refused', () => {
  const root = temporaryFolder()
  writeTextExclusive(join(root, 'a'), 'first')
  expect(() => writeTextExclusive(join(root, 'a'), 'second')).toThrow('EEXIST')
  expect([readdirSync(root), textOf(join(root, 'a'))]).toEqual([['a'], 'first'])
})

// The last two rows differ on purpose: an empty id takes the fallback 'stem', while one made of
// spaces counts as given and cleans down to 'workflow'.
it.each([
  [' a/b  c ', 'a-b-c'],
  ['x'.repeat(100), 'x'.repeat(80)],
  ['', 'stem'],
  ['  ', 'workflow'],
])('cleans the memory id %j', (id, expected) => expect(safeMemoryId(id, 'stem')).toBe(expected))
