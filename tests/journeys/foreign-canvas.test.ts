/*
 * Opens a canvas file whose nodes point to a foreign web address and to a batch file, and checks
 * that showing it contacts nobody and runs nothing. A local HTTP server plays the stranger and
 * records each request it gets. The nodes are written into the project's file while the
 * application is stopped; afterwards the test compares what the system was asked to open with what
 * the server recorded.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { testAsset, testDraft, testNode } from '#shared/canvas/testing.ts'
import { startApplication } from '../support/application.ts'
import { clickNode } from '../support/canvas.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

it('shows a canvas from a stranger without contacting anybody or running anything that it names', async () => {
  const contacts: string[] = []
  const stranger = createServer(({ url = '' }, response) => void (contacts.push(url), response.end()))
  onTestFinished(() => void stranger.close())
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(stranger.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/`

  const app = await startApplication()
  await signIn(app)
  const folder = await addProject(app)
  await app.quit()
  // The document node below shows this file under the name 剧本.pdf, so the label and the real
  // target disagree.
  const program = path.join(folder, 'run.bat')
  writeFileSync(program, 'echo hello')
  const file = path.join(
    folder,
    readdirSync(folder).find((name) => name.endsWith('.kelpflow.json'))!,
  )
  const payload = JSON.parse(readFileSync(file, 'utf8')) as WorkflowPayload
  const online = (id: string, type: 'image' | 'video' | 'audio') => ({
    generatedAsset: testAsset(id, type, { path: address + id, url: address + id }),
    runStatus: 'done' as const,
  })
  const picture = testNode('image', 'picture', { data: online('picture', 'image') })
  const nodes = [
    picture,
    testNode('video', 'clip', { x: 500, data: online('clip', 'video') }),
    testNode('audio', 'sound', { x: 1000, data: online('sound', 'audio') }),
    testNode('material', 'material', { y: 600, data: { filePath: undefined, objectUrl: `${address}material` } }),
    testNode('document', 'script', {
      x: 500,
      y: 600,
      data: { fileName: '剧本.pdf', filePath: program },
    }),
  ]
  const draft = { ...payload.draft, v2Canvas: testDraft({ nodes }) }
  writeFileSync(file, JSON.stringify({ ...payload, draft }))
  await app.launch()
  await openCanvas(app, '画布 1')

  await app.page.getByText('素材在网上').first().waitFor()
  await clickNode(app, picture)
  await app.screenshot('foreign-canvas')
  await app.page.getByRole('button', { name: '在浏览器中打开' }).click()
  await app.page.getByRole('button', { name: '画布资源' }).click()
  await app.page.locator('.artifact-card', { hasText: '剧本.pdf' }).click()
  await app.page.getByRole('button', { name: '打开文件' }).click()
  // Exactly two entries may appear, in the order of the presses: the web address is handed to the
  // browser, while the batch file is only shown in its folder.
  const opened = () => app.systemLog().filter(({ type }) => /^(?:open|show)-/.test(String(type)))
  await expect.poll(opened).toEqual([
    { type: 'open-address', url: `${address}picture` },
    { type: 'show-in-folder', path: program },
  ])
  // A no-cors fetch resolves even when the answer cannot be read, so false means that the request
  // failed. The service's own address serves as the counter-check: it gives true, so the false for
  // the stranger is not a general loss of network.
  const reaches = (url: string) =>
    app.page.evaluate((target) => fetch(target, { mode: 'no-cors' }).then(Boolean, () => false), url)
  expect([await reaches(app.service.baseUrl), await reaches(address)]).toEqual([true, false])
  expect(contacts).toEqual([])
})
