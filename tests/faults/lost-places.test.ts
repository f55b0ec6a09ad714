/*
 * Checks that no work is lost when the file or folder of an open canvas changes under it. Each
 * test opens a canvas in a headless application, alters the disk directly with Node's file
 * functions, and then saves, sends a message or moves the canvas to the personal ones. The page
 * then goes on in a new canvas at another place, which the tests wait for before they compare the
 * texts on disk. The old canvas object keeps pointing at the old file, so both places can be read
 * side by side.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, DraftNodeOf } from '#shared/canvas/types.ts'
import { allEntries } from '#pages/app/library/entries.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, openCanvas, showConversations, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

// Other programs, and disks that are pulled out, under an open canvas.

const fileOf = ({ identity }: ShownCanvas) => join(identity.rootPath, identity.workflowFileName)
const readCanvas = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as WorkflowPayload
/**
 * Reads from the disk and not from the session, in the order of the nodes, so it shows what was
 * really saved.
 */
const textsIn = (path: string) =>
  (readCanvas(path).draft.v2Canvas as CanvasDraft).nodes.map(({ data }) => (data as { text?: string }).text)

const titles = ({ page }: HeadlessApplication) =>
  allEntries(page.library.getSnapshot())
    .map(({ title }) => title)
    .sort()

/**
 * Changes only the session; the text reaches the file with a save. A random id lets one canvas
 * take several texts.
 */
function write({ session }: ShownCanvas, text: string): void {
  session.insertDraftNode(testNode('text', crypto.randomUUID(), { data: { text } }))
}

/** The page goes on in a copy at once, and shows it from there in the user's next pause. */
const untilFollowed = (app: HeadlessApplication, from: ShownCanvas) =>
  until('the canvas to be opened from its new place', () => {
    const { shown, entering } = app.page.stage.getSnapshot()
    // The result is the new canvas itself, and as long as none is shown the condition stays false.
    return entering === null && shown !== from && shown
  })

/** What any other program does: it writes the whole file anew. */
function writeAsAnother(path: string, text: string): void {
  const { draft, ...rest } = readCanvas(path)
  // The nodes are replaced and not added to, so whatever the page had saved is gone from this
  // file.
  const nodes = [testNode('text', 'theirs', { data: { text } })]
  writeFileSync(
    path,
    JSON.stringify({ ...rest, draft: { ...draft, v2Canvas: { ...(draft.v2Canvas as object), nodes } } }),
  )
}

it('keeps both versions of a personal canvas that another program wrote, and opens either', async () => {
  const app = await startHeadless()
  const canvas = await createPersonalCanvas(app)
  for (const text of ['一', '二']) {
    write(canvas, text)
    expect(await canvas.autosave.save()).toBe(true)
  }
  writeAsAnother(fileOf(canvas), '别人写的')
  write(canvas, '三')
  // The save succeeds although the file holds foreign content: the page's three texts go to a
  // copy, and the other program's file is left as it was.
  expect(await canvas.autosave.save()).toBe(true)

  const own = await untilFollowed(app, canvas)
  expect([textsIn(fileOf(own)), textsIn(fileOf(canvas))]).toEqual([['一', '二', '三'], ['别人写的']])
  await app.page.library.refresh()
  expect([titles(app), app.page.library.getSnapshot().personal.recoveries]).toEqual([
    ['画布 1', '画布 1（我的改动）'],
    [],
  ])
  // The original title still belongs to the other program's file, so a further text is added to
  // theirs.
  const theirs = await openCanvas(app, '画布 1')
  write(theirs, '四')
  expect(await theirs.autosave.save()).toBe(true)
  expect(textsIn(fileOf(theirs))).toEqual(['别人写的', '四'])
})

it('takes the work of a canvas whose project is gone to the personal ones', async () => {
  const app = await startHeadless()
  const canvas = await addProject(app)
  write(canvas, '一')
  expect(await canvas.autosave.save()).toBe(true)
  rmSync(canvas.identity.rootPath, { recursive: true })
  write(canvas, '二')
  // With the folder gone the save reports false, while the session still holds both texts for the
  // move below.
  expect(await canvas.autosave.save()).toBe(false)

  // A new user is asked where personal canvases are to be kept, and may think better of it.
  await app.page.canvases.moveToPersonal()
  // No dialog answer was queued for the first attempt, so nothing moved and the canvas still
  // counts as failed. The second attempt, with an answer, succeeds.
  expect(canvas.autosave.getSnapshot().status).toBe('failed')
  app.answerDialog(0)
  await app.page.canvases.moveToPersonal()
  const kept = await untilFollowed(app, canvas)
  expect([kept.identity.storageKind, textsIn(fileOf(kept))]).toEqual(['personal', ['一', '二']])
  write(kept, '三')
  expect(await kept.autosave.save()).toBe(true)
  // The third text shows that the canvas keeps saving at its new place, and not just that it was
  // copied once.
  expect(textsIn(fileOf(kept))).toEqual(['一', '二', '三'])
})

it('answers beside a canvas whose file another program has rewritten, and never about a version that it cannot see', async () => {
  const app = await startHeadless()
  await signIn(app)
  const canvas = await addProject(app)
  write(canvas, '一')
  expect(await canvas.autosave.save()).toBe(true)
  const { ask, state } = await showConversations(app, canvas)
  app.service.script([{ answer: 'A' }, { answer: 'B' }])
  await ask('甲')
  // Writes the same bytes again: the file is touched but its content is equal, so the conversation
  // carries on beside the same canvas.
  writeFileSync(fileOf(canvas), readFileSync(fileOf(canvas)))
  await ask('乙')
  expect(state().thread!.messages.map(({ body }) => body)).toEqual(['甲', 'A', '乙', 'B'])

  writeAsAnother(fileOf(canvas), '别人写的')
  // Here the content differs. Sending the message is enough to move the page to a copy with its
  // own text, without a save by the test.
  app.page.assistant.sending.type('丙')
  await app.page.assistant.sending.send()
  const own = await untilFollowed(app, canvas)
  expect([textsIn(fileOf(own)), textsIn(fileOf(canvas))]).toEqual([['一'], ['别人写的']])
})

it('takes the pictures along while the project, which cannot be written to, can still be read', async () => {
  const app = await startHeadless()
  const canvas = await addProject(app)
  const filePath = join(canvas.identity.rootPath, '海港.png')
  writeFileSync(filePath, 'picture')
  // The test does not save this node, so the move has to work from the draft in the session.
  canvas.session.insertDraftNode(testNode('material', 'picture', { data: { filePath } }))
  app.answerDialog(0)
  await app.page.canvases.moveToPersonal()
  const kept = await untilFollowed(app, canvas)
  const [node] = kept.session.readDraft().nodes as DraftNodeOf<'material'>[]
  // The path in the node must follow the picture into the new canvas, or it would still lead to
  // the project.
  expect(node!.data.filePath).toBe(join(kept.identity.rootPath, 'files', '海港.png'))
  expect(readFileSync(node!.data.filePath!, 'utf8')).toBe('picture')
})
