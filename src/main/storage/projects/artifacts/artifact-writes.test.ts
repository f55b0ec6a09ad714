/*
 * Runs the artifact writers on real temporary folders and checks names, refusals, the order of
 * disk steps and the clean-up after failures. Each test starts from its own `project`. The last
 * one drives an exact target directly, because the file has to be swapped between its creation and
 * `finish`, which the writers do in one synchronous call.
 */
import { appendFileSync, mkdirSync, readdirSync, renameSync, symlinkSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { openStableOrdinaryFile } from '#main/platform/files/owned-files.ts'
import { diskStepsOf, temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile, textOf } from '../testing.ts'
import {
  copyImportedArtifact,
  copyImportedArtifactFromStableSource,
  writeExactArtifact,
  writeGeneratedArtifact,
  writeImportedArtifactBuffer,
  writeImportedArtifactThumbnailBuffer,
} from './artifact-writes.ts'
import { createExactTarget } from './exact-target.ts'

const bytes = Buffer.from('picture')
const generated = { kind: 'image', bytes, mimeType: 'image/png', modelName: 'model one/2', extension: 'png' }

function project() {
  const root = temporaryFolder()
  return { root, request: { projectFolderPath: root }, images: join(root, '.tessary/artifacts/images') }
}

it('numbers and names artifacts by kind, day and origin', () => {
  // Month 0 is January. Both this date and the stamp are local, so the result does not depend on
  // the time zone.
  vi.useFakeTimers({ now: new Date(2030, 0, 2) })
  const { root, request, images } = project()
  // One byte more than 1 MiB, so a copy in pieces of that size, or of a smaller power of two, ends
  // in a partial piece.
  const content = 'x'.repeat(1_048_577)
  putFile(join(images, '7-a.png'), '')
  // Carries a higher number than the file, yet the next image must be 8, since folders are not
  // counted.
  mkdirSync(join(images, '20-folder'))
  putFile(join(root, 'Clip A.MOV'), content)
  // The order matters: the generated image takes 8, and the thumbnail then finds it and takes 9.
  // The extensions show the fallbacks: "MOV" is lowered, the empty one becomes "jpg", and "tar.gz"
  // becomes "bin" because of its dot.
  const written = [
    copyImportedArtifact(request, join(root, 'Clip A.MOV'), 'Video '),
    writeGeneratedArtifact(request, generated),
    writeImportedArtifactThumbnailBuffer(request, bytes, '', 'Clip A.MOV'),
    writeImportedArtifactBuffer(request, bytes, 'music', 'tar.gz'),
  ]
  expect(written.map((path) => relative(join(images, '..'), path).replaceAll(sep, '/'))).toEqual([
    'videos/1-20300102-Clip-A.mov',
    'images/8-20300102-model-one-2.png',
    'images/9-20300102-Clip-A-poster.jpg',
    'music/1-20300102-artifact.bin',
  ])
  // Compared outside `expect`, so a mismatch reports a boolean and not a megabyte of text.
  expect(textOf(written[0]!) === content).toBe(true)
})

it('writes neither over a file, nor outside its folder, nor through a link', () => {
  const { root, request, images } = project()
  putFile(join(images, 'a.png'), 'kept')
  expect(() => writeExactArtifact(images, 'a.png', bytes)).toThrow('EEXIST')
  expect(() => writeExactArtifact(images, '../b.png', bytes)).toThrow('画布产物文件名无效。')
  expect(() => writeGeneratedArtifact(request, { ...generated, extension: 'x/../../y' })).toThrow(
    '画布产物文件名无效。',
  )
  expect(() => writeGeneratedArtifact({}, generated)).toThrow('正式生成缺少主进程画布根授权。')
  // The link stands where the audio folder belongs and leads to the project root, so following it
  // would put the file there.
  symlinkSync(root, join(images, '../audio'))
  expect(() => writeGeneratedArtifact(request, { ...generated, kind: 'audio' })).toThrow('链接或联接点')
  expect([readdirSync(images), textOf(join(images, 'a.png'))]).toEqual([['a.png'], 'kept'])
})

it('has an artifact on the disk before it tells its path', async () => {
  const { request } = project()
  const write = () => writeImportedArtifactBuffer(request, bytes, 'image', 'png')
  // The content has to be flushed before the folder entry that makes it reachable.
  expect(await diskStepsOf(write)).toEqual(['write file', 'flush file', 'flush folder'])
})

it('removes the copy of a source that changed', () => {
  const { root, request, images } = project()
  putFile(join(root, 'a.png'), 'a')
  const source = openStableOrdinaryFile(join(root, 'a.png'))
  onTestFinished(source.close)
  // Appended after the opening, so the handle no longer matches the file when the copy verifies
  // it.
  appendFileSync(join(root, 'a.png'), 'b')
  expect(() => copyImportedArtifactFromStableSource(request, source, 'image')).toThrow('受控文件身份已经变化。')
  expect(readdirSync(images)).toEqual([])
})

it('leaves a file that is not its own, and says that recovery is needed', () => {
  const { root } = project()
  const target = createExactTarget(root, 'a.png')
  renameSync(target.filePath, join(root, 'own'))
  putFile(target.filePath, 'foreign')
  // Nothing was written, so the length 0 agrees and the identity alone makes this fail.
  expect(() => target.finish(0)).toThrow('画布产物写入后身份或长度不匹配。')
  // `abandon` answers the error instead of throwing it, and the foreign file must survive.
  expect(target.abandon(new Error('失败。'))).toMatchObject({ code: 'ARTIFACT_RECOVERY_REQUIRED' })
  expect(textOf(target.filePath)).toBe('foreign')
})
