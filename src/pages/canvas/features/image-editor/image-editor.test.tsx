/*
 * Runs the host, its sessions, the picker and the installers against a fake bridge and a test
 * canvas session. `setUp` logs bridge actions and saves in the order of their calls, so that a
 * test can prove what came before what. Its `world` object is changed in the middle of a test to
 * make saves fail or the canvas go stale.
 */
import { expect, it, vi } from 'vitest'
import type { ExtensionRow } from '#shared/bridge/extensions.ts'
import { testNode, testSession } from '#shared/canvas/testing.ts'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import type { WorkspaceRuntime } from '../../core/workspace-host.ts'
import { createExtensionListStore } from './extension-list.ts'
import { createImageEditorHost } from './image-editor-host.ts'
import { ImageEditorLayer } from './image-editor-layer.tsx'
import { installEditorArtboards } from './install-results.ts'
import type { ExtensionBridge } from './ports.ts'

const EDITOR: ExtensionRow = {
  id: 'tessary.image-editor',
  version: '1.0.0',
  title: '编辑器',
  description: '',
  canRollback: false,
  hostApi: 3,
  builtIn: true,
  enabled: true,
  available: true,
  contribution: 'image.toolbar',
}
/**
 * Sixty-four hexadecimal digits, the length of a SHA-256 digest in text form.
 */
const DIGEST = 'a'.repeat(64)
/**
 * Fits both `onSubmit` and `onSubmitBatch`, each of which takes only the members it needs. The
 * outputs may be empty because the results come from the fake answer.
 */
const SAVE = { requestId: 'request', bytes: new ArrayBuffer(1), outputs: [], state: null, document: new ArrayBuffer(1) }

/**
 * Each call gets a new result id and so new node ids, unless the caller passes one. The size of
 * 1536 bytes is 1.5 times 1024, hence the "1.5 KB" expected further down.
 */
function output(sourceNodeId: string | null, resultId: string = crypto.randomUUID()) {
  const extensionSource = {
    resultId,
    sourceNodeId,
    extensionId: EDITOR.id,
    extensionVersion: '1.0.0',
    documentVersion: 2,
    baseImagePath: '/base.png',
    baseImageSha256: DIGEST,
    documentPath: '/document.json',
    documentSha256: DIGEST,
    documentBinaryPath: '/document.bin',
    documentBinarySha256: DIGEST,
  }
  const file = { filePath: '/edited.png', contentSha256: DIGEST, width: 800, height: 800, sizeBytes: 1536 }
  return { resultId, sourceNodeId, artboardId: resultId, name: '画板', extensionSource, ...file }
}

/**
 * `payload` is spread over the answer to every action, so one object can serve `result` to a
 * submit and `record` to an inspect.
 */
async function setUp(payload: object = {}, tools = [EDITOR]) {
  const { session, scene } = testSession({ nodes: [testNode('material', 'photo')] })
  const steps: string[] = []
  const world = { saves: true, current: true, onRequest() {} }
  const bridge: ExtensionBridge = {
    extensions: async () => ({ ok: true, extensions: tools }),
    async extensionSession({ action }) {
      steps.push(action)
      // Runs before the answer is returned, which lets a test change `world` while a request is in
      // flight.
      world.onRequest()
      return { ok: true, session: { sessionId: 'session', hostApi: 3, title: '修图' }, ...payload }
    },
  }
  // `activeWorkflowScopeKey` is absent both at creation and at each later check, so it compares
  // equal and `world.current` alone decides whether the canvas is current.
  const runtime: Partial<WorkspaceRuntime> = {
    safeDiagnosticsScopeKey: 'scope',
    getCurrentScopeKey: () => 'scope',
    async persistCanvasArtifacts() {
      // The node count shows whether the result was already on the canvas when the save ran.
      steps.push(`save ${scene().nodesById.size}`)
      return world.saves
    },
  }
  const list = createExtensionListStore(bridge)
  const host = createImageEditorHost(
    {
      session,
      bridge,
      runtime: runtime as WorkspaceRuntime,
      canEditNode: () => true,
      isCurrent: () => world.current,
      focusCanvas() {},
      focusAfterEdit: vi.fn(),
    },
    list,
  )
  // The host has already begun loading when it was created; this call joins that request, so the
  // tools are there when `setUp` returns.
  await list.loadExtensionList()
  return { host, session, steps, world, editor: () => host.getSnapshot().editor! }
}

it('commits a result only once it is saved, and recovers it without a second node', async () => {
  const result = output('photo')
  const { host, editor, session, steps, world } = await setUp({ result, record: { result } })
  await host.open('photo')
  // Turned off only after opening, which needs a save of its own. The submit then installs its
  // node and stops before the commit.
  world.saves = false
  await expect(editor().onSubmit(SAVE)).rejects.toThrow('画布尚未完成正式保存，请核对项目状态。')
  world.saves = true
  await editor().onRecover()
  // Both later saves see two nodes, so the recovery added none, and the only commit follows the
  // save that succeeded.
  expect(steps).toEqual(['save 1', 'open', 'submit', 'save 2', 'inspect', 'save 2', 'commit'])
  expect(session.flushDraft()).toMatchObject({
    nodes: [{}, { data: { displayName: 'photo.png · 修图', fileSize: '1.5 KB' } }],
    edges: [{ source: 'photo' }],
  })
})

it('puts no artboards on the canvas whose files were only planned', async () => {
  const batch = { batchId: 'batch', outputs: [output('photo')] }
  const { host, editor, session } = await setUp({ record: { phase: 'staged', result: batch } })
  await host.open('photo')
  await expect(editor().onRecover()).rejects.toThrow('原保存结果尚未确认，请保留当前编辑数据。')
  expect(session.flushDraft().nodes).toHaveLength(1)
})

it('installs nothing when the source image changed under the session', async () => {
  const { host, editor, session } = await setUp({ result: output('photo') })
  await host.open('photo')
  // Another file path changes the source text that the session noted when it opened.
  session.commitNodeEdit('photo', { filePath: '/other.png' })
  await expect(editor().onSubmit(SAVE)).rejects.toThrow('原图或画布已变化，原提交已保留。')
  expect(session.flushDraft().nodes).toHaveLength(1)
})

it('closes a session that opened after the canvas was left', async () => {
  const { host, steps, world } = await setUp()
  // The canvas goes stale during the open request. The close is still sent, because `abandon`
  // calls the bridge without asking whether the canvas is current.
  world.onRequest = () => void (world.current = false)
  await expect(host.open('photo')).rejects.toThrow('画布已切换。')
  expect(steps).toEqual(['save 1', 'open', 'close'])
})

it('lays the artboards of a blank design in a row from its anchor', async () => {
  const { host, editor, session } = await setUp({ batch: { batchId: 'batch', outputs: [output(null), output(null)] } })
  await host.createBlank({ x: 1000, y: 50 })
  await editor().onSubmitBatch(SAVE)
  const [, first, second] = session.flushDraft().nodes
  // The second artboard starts at the anchor's 1000, plus the gap of 48, plus the width of the
  // first.
  expect([first?.position, second?.position]).toEqual([
    { x: 1000, y: 50 },
    { x: 1048 + Number(first?.style?.width), y: 50 },
  ])
})

const twice = output(null)
// Each row breaks one rule: the limit of 16, the single common source, and ids that are unique
// within the batch.
it.each([
  ['17 outputs', Array.from({ length: 17 }, () => output(null))],
  ['different sources', [output('photo'), output(null)]],
  ['one id twice', [twice, twice]],
])('refuses a batch of %s', (_, outputs) => {
  const { session } = testSession({ nodes: [testNode('material', 'photo')] })
  expect(installEditorArtboards(session, { batchId: 'batch', outputs }, { x: 0, y: 0 })).toBe(false)
  expect(session.flushDraft().nodes).toHaveLength(1)
})

it('lets the user pick among several tools, and keeps the picker open on a failure', async () => {
  const { host, steps, world } = await setUp({}, [EDITOR, { ...EDITOR, id: 'other', title: '抠图' }])
  await host.open('photo')
  // While the picker waits, nothing has been saved and no session has been asked for.
  expect(steps).toEqual([])
  render(<ImageEditorLayer host={host} surface={() => null} />)
  world.saves = false
  await click(button('抠图'))
  expect(document.querySelector('[role="alert"]')?.textContent).toContain('正式保存')
  // Escape closes the dialog again because the failed pick has ended its busy state.
  press('Escape')
  expect(document.querySelector('[role="dialog"]')).toBeNull()
})
