/*
 * Runs the storage location code against real temporary folders: how startup chooses the personal
 * root, which folders the path authority refuses, and how long an issued selection can be used.
 * The refusal cases check both the sentence that is thrown and what safeError makes of it. The
 * selection case supplies its own clock, so the time limit is tested without waiting.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '../projects/testing.ts'
import { createStoragePathAuthority } from '../personal/path-authority.ts'
import { resolveStartupStoragePaths } from '../personal/startup-paths.ts'
import { safeError } from './requests/selection.ts'

it.each([
  ['canvas', false, 'legacy'],
  ['.staging', false, 'unconfirmed'],
  ['canvas', true, 'configured'],
])('with "%s" in the documents and a root confirmed: %s, starts as %s', (name, confirmed, personalRootMode) => {
  const folder = temporaryFolder()
  // `gone` is not created here, so the third case shows that a confirmed root is kept even while
  // it is absent from the disk.
  const [legacy, gone] = [join(folder, 'TessaryCorvelune', '我的画布'), join(folder, 'gone')]
  putFile(join(legacy, name, '.tessary', 'managed-canvas.json'), {})
  const storageSettings = { personalCanvasRoot: gone, personalCanvasRootConfirmed: confirmed, cacheRoot: gone }
  expect(resolveStartupStoragePaths({ documentsPath: folder, userDataPath: folder, storageSettings })).toMatchObject({
    personalRootMode,
    personalCanvasRoot: confirmed ? gone : legacy,
    thumbnailCacheRoot: join(folder, 'rebuildable-cache-v1', 'canvas-image-thumbnails'),
  })
})

it.each([
  ['home', '不能直接使用系统用户目录或文档宽泛根位置，请选择其中一个专用子目录。', 'unusable'],
  ['data/inner', '所选位置与程序、项目或现有数据目录重叠。', '与程序或现有数据范围重叠'],
  ['program/inner', '程序目录内只能使用专用用户数据位置，请选择其它文件夹。', 'unusable'],
  ['project/inner', '不能把存储位置放在现有项目或画布归属目录内部。', 'unusable'],
  ['link/inner', '位置上级不是普通目录或包含链接。', '不是可安全使用的普通文件夹'],
  ['taken', '目标位置的上级路径不是普通目录或包含链接。', '不是可安全使用的普通文件夹'],
  ['used', '目标位置已有同名内容，不能自动覆盖或合并。', '已经有同名内容'],
])('refuses %s as a location', (base, sentence, told) => {
  const folder = temporaryFolder()
  const at = (name: string) => join(folder, name)
  putFile(at('project/.tessary/project.json'), {})
  putFile(at('taken/TessaryCorvelune'), '')
  mkdirSync(at('used/TessaryCorvelune/我的画布'), { recursive: true })
  // The junction type matters on Windows alone, where it spares the test the right to create
  // symbolic links.
  symlinkSync(at('taken'), at('link'), 'junction')
  // This has to follow the link: for `link/inner` the folder is made through it and ends up inside
  // `taken`.
  mkdirSync(at(base), { recursive: true })
  const blocked = { blockedExactRoots: [at('home')], blockedRoots: [at('data')], installRoot: at('program') }
  const inspect = () => createStoragePathAuthority(blocked).inspect({ basePath: at(base), kind: 'personal' })
  expect(inspect).toThrow(sentence)
  expect(inspect).toThrow(expect.toSatisfy((error) => safeError(error, 'unusable').includes(told)))
})

it('takes a selection once, and for five minutes', () => {
  let time = 0
  const { issue, consume } = createStoragePathAuthority({ now: () => time })
  const request = { basePath: temporaryFolder(), kind: 'cache' } as const
  const [first, second] = [issue(request), issue(request)]
  // At exactly 300,000 ms the first selection is still accepted; the second, tried at 300,001, is
  // refused.
  time = 300_000
  expect(consume(first.selectionId, 'cache').targetPath).toBe(join(request.basePath, 'TessaryCorvelune', '缓存'))
  expect(() => consume(first.selectionId, 'cache')).toThrow('存储位置选择已失效')
  time += 1
  expect(() => consume(second.selectionId, 'cache')).toThrow('存储位置选择已失效')
})
