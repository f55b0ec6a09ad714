/*
 * Checks that the content of a canvas file is not lost when a part of it cannot be read or when
 * the user goes back in the history. The first test exchanges the file while the application is
 * closed, then expects a notice, a canvas that still works and the exact original among the
 * backups. The second generates a picture, undoes everything, redoes it and restarts, and expects
 * the paid result to be there throughout. Both judge by the file on disk, so a save has to be
 * awaited or brought about before it is read.
 */
import { hash } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { hasManagedCanvasMarker, managedMarkerPath } from '#main/storage/grants/identity/personal-marker.ts'
import { describeRefusedNodes } from '#shared/canvas/draft/canvas-draft.ts'
import { testDraft, testEdge, testNode } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX, type WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { startApplication } from '../support/application.ts'
import { centreOf, createNode, drag, placeOfNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import { generate } from '../support/generation.ts'
import { addProject, createPersonalCanvas, openCanvas, signIn, untilSaved } from '../support/user.ts'

/**
 * Reads the folder anew at each call, so the payload is the latest save. It takes the first name
 * with the suffix and therefore expects a folder with one canvas; with none, joining the path
 * throws.
 */
function canvasFileIn(folder: string) {
  const file = path.join(
    folder,
    readdirSync(folder).find((name) => name.endsWith(WORKFLOW_FILE_SUFFIX))!,
  )
  return { file, payload: JSON.parse(readFileSync(file, 'utf8')) as WorkflowPayload }
}

/** As another version of the application would write it: a personal canvas's marker names its file's digest. */
function replaceCanvasFile(folder: string, text: string): void {
  writeFileSync(canvasFileIn(folder).file, text)
  // A folder without a marker needs no more than the new file.
  if (!hasManagedCanvasMarker(folder)) return
  const marker = JSON.parse(readFileSync(managedMarkerPath(folder), 'utf8')) as object
  // The digest has to cover the very text that was written, line ending included, or the marker
  // and the file would disagree. The marker's other fields are kept.
  writeFileSync(managedMarkerPath(folder), JSON.stringify({ ...marker, primaryDigest: hash('sha256', text) }))
}

it.each([
  ['project', addProject],
  ['personal', createPersonalCanvas],
])('opens a %s canvas without its unreadable node, says so, and keeps the file as it was', async (_kind, create) => {
  const app = await startApplication()
  await signIn(app)
  const folder = await create(app)
  // The application must be closed before the file is exchanged, or a save of its own could
  // overwrite the damaged one.
  await app.quit()

  const { payload } = canvasFileIn(folder)
  // `data` comes after the spread and so replaces the node's data as a whole, with text where the
  // seed should be a number.
  const damaged = { ...testNode('image', 'damaged', { x: 600 }), data: { prompt: '雪山', seed: 'not a number' } }
  const nodes = [testNode('text', 'sound', { x: 80, y: 120, data: { text: '第一场' } }), damaged]
  // The nodes are put in after `testDraft` has run, so the damaged one reaches the file as it is.
  // The edge leads to it on purpose.
  const v2Canvas = { ...testDraft({ edges: [testEdge('sound', 'damaged')] }), nodes }
  // Tabs and a closing CRLF set this text apart from plain `JSON.stringify` output, so a backup
  // that was parsed and written again would not pass as the original.
  const original = `${JSON.stringify({ ...payload, draft: { ...payload.draft, v2Canvas } }, null, '\t')}\r\n`
  replaceCanvasFile(folder, original)

  await app.launch()
  await openCanvas(app, payload.workflow.title)
  await app.page.getByText(describeRefusedNodes(1)).waitFor()
  await app.screenshot('canvas-refused-node')
  // Adding a node makes the application save the canvas, which is the moment when the unreadable
  // node would be lost without a backup.
  const added = await createNode(app, folder, '表格')
  // The edge has gone as well, because one of its ends was the node that could not be read.
  expect(readSavedCanvas(folder)).toMatchObject({ nodes: [{ id: 'sound' }, { id: added.id }], edges: [] })
  const backups = path.join(folder, '.tessary', 'backups', 'workflows')
  const kept = readdirSync(backups).filter((name) => name.endsWith('.original'))
  expect(kept.map((name) => readFileSync(path.join(backups, name), 'utf8'))).toEqual([original])
  expect(app.pageErrors).toEqual([])
})

it('keeps a paid picture through undo, redo and a restart', async () => {
  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  const created = await createNode(app, folder, '图片')
  const from = centreOf(await placeOfNode(app, created))
  // The move gives the history a step of its own, and the position is compared again at the end.
  await drag(app, from, { x: from.x - 120, y: from.y - 40 })
  expect(await generate(app, '雪山下的湖')).toBe('succeeded')
  const [done] = (await untilCanvas(folder, ({ nodes }) => 'generatedAsset' in nodes[0]!.data)).nodes
  const { generatedAsset, artifactVersions, runStatus } = asRecord(done!.data)
  const result = { generatedAsset, artifactVersions, runStatus }

  // Back over the prompt, the move and the node's creation, which all came before the result.
  const undo = app.page.getByRole('button', { name: '撤销' })
  const redo = app.page.getByRole('button', { name: '重做' })
  while (await undo.isEnabled()) {
    // Checked before the press, while the node is still there; the last undo takes away the node
    // itself.
    expect(readSavedCanvas(folder).nodes[0]!.data).toMatchObject(result)
    const { updatedAt } = canvasFileIn(folder).payload.workflow
    await undo.click()
    // Waits for a save newer than the one read before the click. Without this, the next turn of
    // the loop could check the file from before the undo.
    await expect.poll(() => canvasFileIn(folder).payload.workflow.updatedAt).toBeGreaterThan(updatedAt)
    await untilSaved(app)
  }
  await untilCanvas(folder, ({ nodes }) => nodes.length === 0)
  while (await redo.isEnabled()) await redo.click()

  await app.quit()
  await app.launch()
  await openCanvas(app, canvasFileIn(folder).payload.workflow.title)
  await app.screenshot('canvas-result-after-undo')
  // A new node makes the restarted application write the canvas out again, so the check below sees
  // what was loaded and not just what lay on disk.
  await createNode(app, folder, '文本')
  expect(readSavedCanvas(folder).nodes[0]).toMatchObject({
    position: done!.position,
    data: { ...result, prompt: '雪山下的湖' },
  })
  expect(app.pageErrors).toEqual([])
})
