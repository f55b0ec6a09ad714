/*
 * Measures a private canvas while the application has it open, and compares the files and the
 * service's requests from before and after. The report is then searched for anything that belongs
 * to the canvas, and the application must still be able to edit and save.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { asList } from '#shared/kit/values.ts'
import { startApplication } from '../support/application.ts'
import { createNode, readSavedCanvas } from '../support/canvas.ts'
import { controlOf } from '../support/generation.ts'
import { makePrivateCanvas } from '../support/measuring.ts'
import { untilSaved } from '../support/user.ts'

/** A software GPU on a busy machine is slow, and a report says so. */
const isAboutTime = (error: unknown) => /dispatch window|must not exceed \d/.test(String(error))

/** Every canvas with its backups, and every medium. What the running application notes of its own work may grow. */
const contentsOf = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(?:kelpflow\.json|jpg)$/.test(entry.name))
    .map(({ parentPath, name }) => [name, readFileSync(path.join(parentPath, name), 'base64')])

it('measures a canvas that is open in the running application, and leaves no trace of it or in it', async () => {
  const app = await startApplication()
  const { folder, workflow, secrets } = await makePrivateCanvas(app)
  const look = async () => ({ files: contentsOf(folder), requests: await controlOf(app).requests({}) })
  const before = await look()

  const { status, report } = await app.measure({
    test: 'real-workflow-local-v1',
    workflow,
    probe: 'true-overview',
    runs: '1',
  })

  // This has to come before the new node below, whose saving changes the canvas file. Equal
  // requests mean that measuring asked the service for nothing.
  expect(await look()).toEqual(before)
  const errors = asList(report?.['errors'])
  expect([errors.filter((error) => !isAboutTime(error)), status]).toEqual([[], errors.length === 0 ? 0 : 2])
  expect(report).toMatchObject({
    inputSource: { unchanged: true, referenceCount: 1 },
    wholeWorldFit: { fitsWholeWorld: true },
    windowProfile: { contentWidth: 1500 },
  })
  const written = JSON.stringify(report)
  const { nodes } = readSavedCanvas(folder)
  // Even the ids of the nodes count as private here, besides the secrets planted in the canvas.
  expect([...nodes.map(({ id }) => id), ...secrets].filter((secret) => written.includes(secret))).toEqual([])
  await createNode(app, folder, '表格')
  await untilSaved(app)
  expect(app.pageErrors).toEqual([])
})
