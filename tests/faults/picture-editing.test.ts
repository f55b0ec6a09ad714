/*
 * Plays the surface of an image extension against a headless application, with real picture files
 * on disk. A shared set-up makes a project with one picture and installs a packed extension; a
 * second helper wires the editor's host to a shown canvas and hands back a function that opens a
 * node and returns the props a surface would get. The tests call the handlers in those props and
 * then read the resulting nodes and their files. Each test stops the application half-way and goes
 * on with a canvas opened anew, so the wiring has to be made again for that canvas.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { createExtensionListStore } from '#pages/canvas/features/image-editor/extension-list.ts'
import { createImageEditorHost } from '#pages/canvas/features/image-editor/image-editor-host.ts'
import type { EditorSurfaceProps } from '#pages/canvas/features/image-editor/ports.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { DraftNodeOf } from '#shared/canvas/types.ts'
import { packExtension } from '../../tools/build/extension-packages.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, openCanvas, signIn } from '../support/headless/user.ts'

/**
 * The second test opens its session with this id, and the entry names the one file that the set-up
 * packs, so these have to change together.
 */
const MANIFEST = {
  id: 'tester.crop',
  version: '1.0.0',
  title: '裁剪',
  description: '',
  hostApi: 2,
  documentVersion: 1,
  contribution: 'image.toolbar',
  permissions: ['image.read', 'image.submit'],
  entry: 'index.html',
}

/**
 * The two pictures have the same size and differ in colour alone; comparing bytes is what tells
 * the original from the edit.
 */
const pictureOf = (color: string): Promise<Buffer> =>
  sharp({ create: { width: 40, height: 30, channels: 4, background: color } })
    .png()
    .toBuffer()
/**
 * A Buffer may be a view into a larger pool, whose buffer would bring foreign bytes along. The
 * copy has a buffer of exactly its own length.
 */
const bytesOf = (content: Uint8Array): ArrayBuffer => new Uint8Array(content).buffer

/** The canvas's own logic around the editor's surface, which the test plays. */
async function imageEditorOf(app: HeadlessApplication, canvas: ShownCanvas) {
  const { bridge } = app.page
  const list = createExtensionListStore(bridge)
  // Loaded before the host gets the list, so that the first open already finds the installed
  // extension.
  await list.loadExtensionList()
  const scope = () => 'shown'
  const host = createImageEditorHost(
    {
      bridge,
      session: canvas.session,
      // These answers, like the keys below, stay the same for the whole test: no change of canvas
      // is played here.
      canEditNode: () => true,
      isCurrent: () => true,
      focusCanvas() {},
      focusAfterEdit() {},
      runtime: {
        activeWorkflowScopeKey: canvas.scopeKey,
        safeDiagnosticsScopeKey: scope(),
        mountKey: canvas.mountKey,
        getCurrentMountKey: () => canvas.mountKey,
        getCurrentScopeKey: scope,
        persistCanvasArtifacts: canvas.autosave.save,
        persistCanvasArtifactsAvailable: true,
        editorProjectTitle: '短片',
        activeWorkflowTitle: canvas.title(),
      },
    },
    list,
  )
  // The props are read only after the open has resolved. If there were no editor, the assertion
  // would let undefined through and the test would fail at its first use.
  return async (nodeId: string): Promise<EditorSurfaceProps> => {
    await host.open(nodeId)
    return host.getSnapshot().editor!
  }
}

/** A project with one picture, and an extension that can edit it. */
async function setUp() {
  const app = await startHeadless()
  await signIn(app)
  const canvas = await addProject(app)
  const original = await pictureOf('#37a')
  const filePath = join(canvas.identity.rootPath, '海.png')
  writeFileSync(filePath, original)
  // This changes the draft alone. A test that needs the node after a restart has to get the canvas
  // saved first.
  canvas.session.insertDraftNode(testNode('material', 'sea', { data: { filePath } }))

  const packageFile = join(app.home, 'crop.kelpex')
  writeFileSync(packageFile, packExtension(MANIFEST, { 'index.html': '<p>裁剪</p>' }))
  // The answer is laid ready before the install, which asks for the package through a dialog.
  app.answerDialog([packageFile])
  expect(await app.page.bridge.extensions({ action: 'install' })).toMatchObject({ ok: true })
  const edited = await pictureOf('#a73')
  const save = { requestId: 'save-1', bytes: bytesOf(edited), state: { crop: [1, 2] }, document: bytesOf(original) }
  return { app, canvas, original, edited, save }
}

/**
 * The id's prefix separates the results of edits from the picture "sea", which is a material node
 * too.
 */
function madeOn(canvas: ShownCanvas): DraftNodeOf<'material'>[] {
  const { nodes } = canvas.session.flushDraft()
  return nodes.filter(({ id }) => id.startsWith('extension-result-')) as DraftNodeOf<'material'>[]
}

it('a picture is edited by an installed extension, and goes on with its layers in a renamed folder', async () => {
  const { app, canvas, original, edited, save } = await setUp()
  const editor = await (await imageEditorOf(app, canvas))('sea')
  expect(Buffer.from(editor.session.input.image.bytes)).toEqual(original)
  await editor.onSubmit(save)
  await editor.onClose()
  const [made] = madeOn(canvas)
  expect(readFileSync(made!.data.filePath!)).toEqual(edited)

  await app.quit()
  const { rootPath } = canvas.identity
  // Renamed while the application is down, so the paths from before name a folder that is gone at
  // the next launch.
  renameSync(rootPath, `${rootPath}-新`)
  await app.launch()
  const reopened = await openCanvas(app, canvas.title())
  const again = await (await imageEditorOf(app, reopened))(made!.id)
  expect(again.session).toMatchObject({ recover: false, input: { state: { crop: [1, 2] } } })
  const { image, document } = again.session.input
  // The node's file holds the edited picture, yet the session starts from the original and the
  // stored document. Editing goes on from these and not from the flattened result.
  expect([image.bytes, document].map((bytes) => Buffer.from(bytes!))).toEqual([original, original])
})

it('a saved edit that never got onto its canvas is put there by the next session, once', async () => {
  const { app, canvas, edited, save } = await setUp()
  await canvas.autosave.save()
  const { bridge } = app.page
  // Goes over the bridge without the host, so the submission is accepted but nothing puts a node
  // on the canvas.
  const { session } = (await bridge.extensionSession({
    action: 'open',
    extensionId: MANIFEST.id,
    nodeId: 'sea',
  })) as unknown as Pick<EditorSurfaceProps, 'session'>
  const submitted = { action: 'submit', sessionId: session.sessionId, ...save } as const
  expect(await bridge.extensionSession(submitted)).toMatchObject({ ok: true })
  await app.kill()

  await app.launch()
  const reopened = await openCanvas(app, canvas.title())
  const openEditor = await imageEditorOf(app, reopened)
  const editor = await openEditor('sea')
  expect(editor.session.recover).toBe(true)
  await editor.onRecover()
  await editor.onClose()
  expect(madeOn(reopened).map(({ data }) => readFileSync(data.filePath!))).toEqual([edited])
  // A second open after the recovery must not offer it again, or the same edit could land on the
  // canvas twice.
  expect((await openEditor('sea')).session.recover).toBe(false)
})
