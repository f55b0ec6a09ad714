/*
 * Checks the path guard, the search for moved projects and the folder inspection against real
 * folders, links and renames in a temporary place. Most tests start from one approved and verified
 * project; creating another guard on the same user data stands for a new run of the program, which
 * knows only what the files kept.
 */
import { cpSync, mkdirSync, renameSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { orNull } from '#shared/kit/records.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '../testing.ts'
import { identityKeyForPath } from './folder-identity.ts'
import { inspectProjectFolder } from './folder-inspection.ts'
import { lookupProjectFolderById } from './folder-lookup.ts'
import { createSafePathGuard } from './safe-path-guard.ts'

/**
 * The metadata folder matters: without project content, a moved root would not be recognised
 * again.
 */
function admitted() {
  const base = temporaryFolder()
  const root = join(base, 'Film')
  mkdirSync(join(root, '.tessary'), { recursive: true })
  const start = () => createSafePathGuard({ userDataPath: join(base, 'data'), homePath: join(base, 'home') })
  const guard = start()
  guard.addApprovedProjectRoot(root)
  guard.addVerifiedProjectRoot(identityKeyForPath(root))
  return { base, root, guard, start }
}

it('admits paths only under the home, the user data and the approved roots', () => {
  const { base, root, guard } = admitted()
  for (const path of ['home/x', 'data', 'Film/x']) expect(guard.assertSafePath(join(base, path))).toBe(join(base, path))
  // The first path merely begins with the root's name, and the second climbs out of it. A plain
  // comparison of prefixes would admit both.
  for (const path of [`${root}-2`, `${root}/../x`])
    expect(() => guard.assertSafePath(path, '素材')).toThrow('素材 超出允许范围')
  // The home is an allowed place but no verified project, so this stricter check refuses what the
  // one above admits.
  expect(() => guard.assertPathWithinVerifiedProjectRoot(join(base, 'home/x'))).toThrow(
    '文件不属于主进程已登记的项目根。',
  )
  // One entry that is not approved makes the whole list false, and a bare string is not accepted
  // as a list.
  expect([[root], [root, 'Film'], root].map(guard.areProjectRootsAlreadyApproved)).toEqual([true, false, false])
})

it('admits what lies in the home by its real path, and in the storage on another disk', () => {
  const base = temporaryFolder()
  mkdirSync(join(base, 'profiles/me'), { recursive: true })
  // The home is itself a link here, so its files have a second, real path. The junction type
  // matters on Windows only.
  symlinkSync(join(base, 'profiles/me'), join(base, 'home'), 'junction')
  const guard = createSafePathGuard({
    userDataPath: join(base, 'data'),
    homePath: join(base, 'home'),
    listStorageRoots: () => [join(base, 'disk/mine')],
  })
  for (const path of ['profiles/me/x', 'disk/mine/x'])
    expect(guard.assertSafePath(join(base, path))).toBe(join(base, path))
  // Neighbours of the two admitted folders: admitting profiles/me and disk/mine must not open
  // their parents.
  for (const path of ['profiles/you', 'disk/x'])
    expect(() => guard.assertSafePath(join(base, path))).toThrow('超出允许范围')
})

it('refuses the project through a link, and another folder under its name', () => {
  const { base, root, start } = admitted()
  const guard = start()
  expect(guard.assertVerifiedProjectRoot(root)).toBe(root)
  symlinkSync(root, join(base, 'link'))
  expect(() => guard.assertVerifiedProjectRoot(join(base, 'link'))).toThrow('项目根尚未完成主进程身份登记。')
  // The new folder has the same path but another identity. The plain check finds no matching
  // registration, while the ensuring one reports the change.
  renameSync(root, `${root}-aside`)
  mkdirSync(root)
  expect(() => guard.assertVerifiedProjectRoot(root)).toThrow('项目根尚未完成主进程身份登记。')
  expect(() => guard.ensureVerifiedProjectRoot(root)).toThrow('项目文件夹身份已经变化，请重新选择项目。')
})

it('verifies a root that an earlier run approved, but none that this run only approved', () => {
  const { base, root, start } = admitted()
  // Unfinished JSON, so the verified list is lost while the approved list survives. The next guard
  // has only the earlier approval to go by.
  putFile(join(base, 'data/verified-project-roots.json'), '[')
  const guard = start()
  guard.ensureVerifiedProjectRoot(root)
  // A third guard confirms that the new verification was written to the file and not just held in
  // memory.
  expect(start().assertVerifiedProjectRoot(root)).toBe(root)
  // This approval was made during the present run, which is not enough to verify the folder.
  guard.addApprovedProjectRoot(base)
  expect(() => guard.ensureVerifiedProjectRoot(base)).toThrow('请重新添加项目后再试')
})

it('follows a vanished root neither to a copy nor to a folder that merely has its inode', () => {
  const { base, root, guard } = admitted()
  // The copy has the project's metadata but another identity. The original, renamed below, keeps
  // its identity but has lost its metadata, so neither passes both conditions.
  cpSync(root, `${root}-copy`, { recursive: true })
  renameSync(join(root, '.tessary'), join(base, 'metadata'))
  renameSync(root, join(base, 'Holiday'))
  expect(() => guard.ensureVerifiedProjectRoot(root)).toThrow('ENOENT')
  expect(guard.listApprovedProjectRoots()).toEqual([root])
})

it.each([
  ['home/desk/Client-2', true],
  ['home/archive/2026/Client', true],
  ['home/.Trash/Client', false],
])('after the folder around a project went to %s, finding the project is %s', (destination, isFound) => {
  const base = temporaryFolder()
  const [root, moved] = [join(base, 'home/desk/Client/Film'), join(base, destination)]
  putFile(join(root, '.tessary/kept'), '')
  // A decoy with the project's own name and content, close to the old place. A search by name
  // would stop here.
  cpSync(root, join(base, 'home/desk/Film'), { recursive: true })
  const guard = createSafePathGuard({
    userDataPath: join(base, 'data'),
    homePath: join(base, 'home'),
    lookupProjectFolderById: (grant) => lookupProjectFolderById(grant, join(base, 'home')),
  })
  guard.addVerifiedProjectRoot(identityKeyForPath(root))
  mkdirSync(dirname(moved), { recursive: true })
  // Moves the parent, not the project itself, so the old parent is gone as well and the lookup is
  // needed. The search starts at the nearest folder left, home/desk, and reaches home/archive
  // through home; .Trash is never entered because its name starts with a dot.
  renameSync(dirname(root), moved)
  expect(orNull(() => guard.ensureVerifiedProjectRoot(root).canonicalPath)).toBe(isFound ? join(moved, 'Film') : null)
})

it('blocks a new folder whose tree is too large to check or holds a link', () => {
  const root = temporaryFolder()
  const refusal = (ordinaryTreeLimit: number) =>
    inspectProjectFolder(root, { ordinaryTreeLimit, readPersonalCanvasId: () => '' }).error
  putFile(join(root, 'a/b/c'), '')
  // The tree has three entries below the root: a, a/b and a/b/c. A limit of 3 just admits them,
  // and 2 does not.
  expect([refusal(3), refusal(2)]).toEqual([undefined, '文件夹内容过多，无法完成安全检查。'])
  symlinkSync(root, join(root, 'a/b/link'))
  // With the link there are four entries, well under 9, so the refusal comes from the link and not
  // from the size.
  expect(refusal(9)).toBe('文件夹包含符号链接或目录联接，已阻止自动写入。')
})
