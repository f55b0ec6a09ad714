/*
 * Checks that personal canvases are found again after their folder, or the whole program around
 * them, has moved. The first test installs the program in a folder, creates canvases there, kills
 * the application in the middle of a save, and then moves the folder twice, with the same checks
 * after each move. The second moves only the canvases and lets the user point to them through a
 * dialog. Folders are moved while the application is not running, so what it finds comes from the
 * disk and its settings at the next launch.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { installProgram } from '../support/headless/installed-program.ts'
import { createPersonalCanvas, openCanvas } from '../support/headless/user.ts'

// Users tidy their disks, and carry the program on a stick: the canvases that lie beside it come along.

const write = ({ session }: ShownCanvas, text: string) =>
  session.insertDraftNode(testNode('text', crypto.randomUUID(), { data: { text } }))

const textOf = ({ identity }: ShownCanvas) => readFileSync(join(identity.rootPath, identity.workflowFileName), 'utf8')

/** Twice at once, as when a page that has just started is told to look again. */
async function listed({ page }: HeadlessApplication) {
  // Both calls run at the same time, and the list must still come out complete and without
  // duplicates. Titles are sorted because their order does not matter here.
  await Promise.all([page.library.refreshPersonal(), page.library.refreshPersonal()])
  const { status, canvases, recoveries } = page.library.getSnapshot().personal
  return [status, canvases.map(({ title }) => title).sort(), recoveries]
}

it('finds the canvases that were moved with the program, and settles the save that was cut off before', async () => {
  const app = await startHeadless()
  await app.quit()
  const programs = app.folder('程序')
  const [first, renamed, copied] = ['Tessary Hub', '创作', '另一块磁盘/创作'].map((name) => join(programs, name))
  installProgram(first!)
  await app.launch(first)
  const harbour = await createPersonalCanvas(app)
  // The node stores this as an absolute path, which is wrong as soon as the program folder is
  // renamed.
  const picture = join(harbour.identity.rootPath, '海港.png')
  writeFileSync(picture, 'picture')
  harbour.session.insertDraftNode(testNode('material', 'picture', { data: { filePath: picture } }))
  expect(await harbour.autosave.save()).toBe(true)
  const other = await createPersonalCanvas(app)
  write(other, '写到一半')
  // The process dies once the canvas file has been replaced but before the save has finished, so
  // the save may reject, and that is ignored.
  await app.killAfter('canvas file replaced', () => other.autosave.save().catch(() => {}))
  const settingsPath = join(app.userData, 'settings.json')
  const cacheIn = (program: string) => join(program, 'UserData', 'TessaryCorvelune', '缓存')
  const settings = JSON.parse(readFileSync(settingsPath, 'utf8')) as { storage: object }
  // The settings are edited after the kill, so no running application can write over them. They
  // now name a cache inside the first program folder, which has to follow the moves too.
  const storage = { ...settings.storage, cacheRoot: cacheIn(first!), cacheRootConfirmed: true }
  writeFileSync(settingsPath, JSON.stringify({ ...settings, storage }))
  mkdirSync(cacheIn(first!), { recursive: true })

  // Quits before it reads the settings and before the caller moves the folder again. The path of
  // the program serves as a new text, which shows that the canvas can be written at each place.
  async function expectAllFrom(program: string): Promise<void> {
    await app.launch(program)
    expect(await listed(app)).toEqual(['ready', ['画布 1', '画布 2'], []])
    const canvas = await openCanvas(app, '画布 1')
    const material = canvas.session.readDraft().nodes[0] as DraftNodeOf<'material'>
    // The stored path must have been rewritten to the folder in which the canvas lies now.
    expect(dirname(material.data.filePath!)).toBe(canvas.identity.rootPath)
    expect(canvas.identity.rootPath.startsWith(program)).toBe(true)
    expect(readFileSync(material.data.filePath!, 'utf8')).toBe('picture')
    write(canvas, program)
    expect(await canvas.autosave.save()).toBe(true)
    // The text of the interrupted save is there, although the application never got to confirm it.
    expect(textOf(await openCanvas(app, '画布 2'))).toContain('写到一半')
    await app.quit()
    expect(JSON.parse(readFileSync(settingsPath, 'utf8'))).toMatchObject({ storage: { cacheRoot: cacheIn(program) } })
  }
  renameSync(first!, renamed!)
  await expectAllFrom(renamed!)
  // Copying and then deleting is how a folder gets to another disk. `verbatimSymlinks` keeps links
  // as they were written; resolved ones would point into the folder that is deleted next.
  cpSync(renamed!, copied!, { recursive: true, verbatimSymlinks: true })
  rmSync(renamed!, { recursive: true })
  await expectAllFrom(copied!)
  expect([first, renamed].some((path) => existsSync(path!))).toBe(false)
})

it('lets the user show where the canvases are, when no setting leads to them', async () => {
  const app = await startHeadless()
  const canvas = await createPersonalCanvas(app)
  write(canvas, '一')
  expect(await canvas.autosave.save()).toBe(true)
  await app.quit()
  const [usual, tidied] = [join(app.home, 'Tessary'), join(app.home, '整理', '画布')]
  // Only the parent is made, because the rename itself puts the canvas folder at its final name.
  mkdirSync(dirname(tidied))
  renameSync(usual, tidied)
  await app.launch()
  expect(await listed(app)).toEqual(['missing', [], []])
  // Picking the folder above the canvases changes nothing, and the user can simply try again with
  // the right one.
  for (const [picked, status] of [
    [dirname(tidied), 'missing'],
    [tidied, 'ready'],
  ] as const) {
    app.answerDialog([picked])
    await app.page.canvases.locatePersonal()
    expect(app.page.library.getSnapshot().personal.status).toBe(status)
  }
  const found = await openCanvas(app, '画布 1')
  write(found, '二')
  expect(await found.autosave.save()).toBe(true)
  await app.quit()

  // Another machine: the canvases are there, the settings are not.
  renameSync(tidied, usual)
  // The canvases are back at the usual place, but without settings they are still reported missing
  // until the user shows them.
  rmSync(app.userData, { recursive: true })
  await app.launch()
  expect(await listed(app)).toEqual(['missing', [], []])
  app.answerDialog([usual])
  await app.page.canvases.locatePersonal()
  expect(textOf(await openCanvas(app, '画布 1'))).toContain('二')
})
