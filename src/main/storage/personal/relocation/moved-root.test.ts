/*
 * Checks what happens to canvases when the program folder around them is moved or copied. One
 * helper creates a canvas, moves the whole folder and can rewrite where the canvas says it was,
 * because the search goes by that statement. The later tests cover a canvas that was copied in by
 * hand and the file paths inside a payload that has moved.
 */
import { cpSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { documentShowing, jsonOf, putFile, testCanvas } from '../../projects/testing.ts'
import { movedPayload } from '../../projects/roots/relocated-payload.ts'
import { createTestStorage, draftWith, primaryOf, succeeded } from '../testing.ts'
import { findMovedRoot } from './moved-root.ts'

const BELOW = 'UserData/TessaryCorvelune/我的画布'

/**
 * The canvas is made at the old place and then moved with everything around it, so its
 * project.json still names the old path.
 */
function installed() {
  const folder = temporaryFolder()
  const [old, now] = [join(folder, 'Hub'), join(folder, '整理', '创作')]
  const canvas = createTestStorage(folder, { personalParentPath: join(old, BELOW) }).create()
  mkdirSync(dirname(now))
  renameSync(old, now)
  /** As if the canvas had been somewhere else. */
  function sayItWasIn(parent: string): void {
    const path = join(now, BELOW, canvas.canvasId, '.tessary', 'project.json')
    putFile(path, { ...(jsonOf(path) as object), projectPath: join(parent, canvas.canvasId) })
  }
  return { folder, old, now, lost: join(old, BELOW), sayItWasIn }
}

it('finds the canvases beside the program, by what they say of themselves', () => {
  const { now, lost, sayItWasIn } = installed()
  expect(findMovedRoot(lost, [now])).toEqual({ path: join(now, BELOW), isPerhapsOld: false })
  // Nothing is found when the place looked for is the one where the canvases now are, nor when the
  // search is given the folder above the program.
  expect([findMovedRoot(join(now, BELOW), [now]), findMovedRoot(lost, [dirname(now)])]).toEqual([null, null])
  // The canvas now names a neighbouring folder as its origin, so the match must be on the whole
  // path and not on its beginning.
  sayItWasIn(`${lost} 2`)
  expect(findMovedRoot(lost, [now])).toBeNull()
})

it('chooses neither between two copies, nor one while the disk of the other is away', () => {
  const { now, lost, sayItWasIn } = installed()
  // This path does not exist during the test, as with a disk that is not plugged in. The place is
  // still found, but marked as perhaps old.
  const stick = join('/media/nobody/stick', BELOW)
  sayItWasIn(stick)
  expect(findMovedRoot(stick, [now])).toEqual({ path: join(now, BELOW), isPerhapsOld: true })
  sayItWasIn(lost)
  // Both copies now name the same lost folder, so neither has the better claim.
  cpSync(now, `${now} 2`, { recursive: true })
  expect(findMovedRoot(lost, [now, `${now} 2`])).toBeNull()
})

it('takes over a canvas that the user has copied from elsewhere, and leaves the original alone', async () => {
  const folder = temporaryFolder()
  const [earlier, storage] = [join(folder, 'earlier'), createTestStorage(folder)]
  const canvas = createTestStorage(folder, { personalParentPath: earlier }).create()
  const before = jsonOf(primaryOf(canvas))
  // The copy keeps its canvasId and still names the earlier folder as its place.
  cpSync(canvas.rootPath, join(storage.parent, canvas.canvasId), { recursive: true })
  expect(await storage.lifecycle.readChangedCanvases()).toBe(true)
  const [copy] = storage.lifecycle.listCanvases()
  succeeded(await storage.saveAsPage(copy!, draftWith('worked on')))
  // The primary of the original is read again after the copy was saved, and must equal what was
  // read before.
  expect([copy?.canvasId, jsonOf(primaryOf(canvas))]).toEqual([canvas.canvasId, before])
})

it('names every file that came along where it is now', () => {
  const { old, now } = installed()
  putFile(join(now, '素材/海.png'), 'picture')
  // Builds the payload as it would look with the program at the given place. The thumbnail always
  // stays under the old folder: it lies outside the canvas and did not come along, so its path
  // must not change.
  const showing = (program: string) => {
    const root = join(program, BELOW, 'canvas')
    // One file is missing and one has a space in its name, which the URL encodes as %20. Both must
    // be renamed, since they lie inside the canvas itself.
    const own = { filePath: join(root, '不见了.png'), objectUrl: pathToFileURL(join(root, 'a b.png')).href }
    const beside = { filePath: join(program, '素材/海.png'), thumbnailPath: join(old, '没有来.png') }
    return testCanvas('a', { projectRoot: root, v2Canvas: documentShowing(own, beside) })
  }
  expect(movedPayload(showing(old), join(now, BELOW, 'canvas'))).toEqual(showing(now))
})
