import { describe, expect, it, vi } from 'vitest'
import type { BatchSaveAnswer } from '#shared/bridge/user-files.ts'
import { testAsset, testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { createStore } from '#shared/kit/store.ts'
import type { KindChoice } from '../commands/manual-node-creation.ts'
import { testEditing } from '../editing/testing.ts'
import { createPresentationList } from '../media/hosts/presentation-list.ts'
import type { MediaSessionStore, PlaybackState } from '../media/sessions/media-session-store.ts'
import { splitImageCandidates } from './candidates/split-candidates.ts'
import { artifactDownloadDescriptor, downloadArtifactBatch } from './commands/downloads.ts'
import { imagePreviewKey, openVideoFullscreenPreview, type ImagePreviewTarget } from './commands/node-media.ts'
import { createToolbars, type ToolbarsNeeds } from './toolbars.ts'
import type { WorkspaceHost } from '../../core/workspace-host.ts'

const pictures = ['a', 'b', 'c'].map((id) => testAsset(id))
const film = testAsset('film', 'video')
/**
 * One node for each situation that changes the offer. "set" shows picture b, the second of its
 * three candidates, "empty" has no result yet, and "online" has an address but no file path, so it
 * can be opened but not downloaded.
 */
const NODES = [
  testNode('material', 'photo'),
  testNode('material', 'clip', { x: 600, data: { kind: 'video', filePath: '/media/clip.mp4' } }),
  testNode('video', 'shot', { x: 1200, data: { generatedAsset: film, runStatus: 'done' } }),
  testNode('image', 'set', {
    y: 600,
    data: { displayName: '海报', generatedAsset: pictures[1], generatedAssets: pictures },
  }),
  testNode('image', 'empty', { y: 1200 }),
  testNode('material', 'online', {
    x: 600,
    y: 1200,
    data: { filePath: undefined, objectUrl: 'https://elsewhere.example/a.png' },
  }),
  testNode('text', 'note', { y: 1800, data: { text: '字' } }),
  testNode('table', 'sheet', { y: 2400 }),
  testNode('document', 'script', { y: 3000 }),
]

/**
 * A draft passed in replaces the default parts one by one: giving only edges keeps NODES.
 */
function setUp(draft: Partial<CanvasDraft> = {}, choices: readonly KindChoice[] = []) {
  const editing = testEditing({ nodes: NODES, ...draft })
  // This object is returned and read again on each query, so a test can change it after the
  // toolbars exist.
  const playback = { ready: true, failed: false }
  const sessionStore: Partial<MediaSessionStore> = {
    getPublicState: (key) => (key ? (playback as PlaybackState) : null),
    requestFullscreen: async () => true,
  }
  // createToolbars reads the scope key while it builds the menu, so the host needs its runtime
  // beforehand. The presentation list below uses the same scope.
  const host = { ...editing.core.host, runtime: { activeWorkflowScopeKey: 'scope' } } as WorkspaceHost
  const saveArtifactsAs = vi.fn()
  const toolbars = createToolbars({ ...editing.core, host }, {
    editing,
    creation: { typeChoices: () => choices, nodesWithDraftContent: createStore(new Set()) },
    media: { presentations: createPresentationList(editing.core.sceneStore, 'scope', {}), sessionStore },
    frameCapture: { isAvailable: () => true },
    files: { saveArtifactAs: vi.fn(), saveArtifactsAs, saveTextFileAs: vi.fn() },
    clipboard: { hasClipboard: () => false },
    upload: { canUpload: () => true },
    resourceReveal: { canReveal: () => false },
  } as unknown as ToolbarsNeeds)
  // Selects the node first, as the toolbar follows the selection. The result is the action ids in
  // order, or undefined when there is no toolbar.
  function toolbarOf(nodeId: string) {
    editing.session.selectNode(nodeId)
    return toolbars.node
      .getSnapshot()
      ?.actions.map(({ id }) => id)
      .join(' ')
  }
  return { ...editing, toolbars, toolbarOf, playback }
}

describe('a node', () => {
  // Each row gives the node id, the ids in its toolbar and the ids in its context menu, both in
  // order. Undefined means no toolbar at all, while an empty string means a menu without entries,
  // as for "gone", which is not in the draft.
  it.each([
    ['photo', 'download fullscreen-preview', 'rename copy save-as delete'],
    ['clip', 'frame-capture download fullscreen-preview', 'video-fullscreen rename copy save-as delete'],
    ['shot', 'frame-capture download fullscreen-preview', 'video-fullscreen rename copy save-as delete'],
    ['set', 'download fullscreen-preview mj-candidates', 'rename copy split-images save-as delete'],
    ['empty', undefined, 'rename copy delete'],
    ['online', 'fullscreen-preview open-address', 'rename copy delete'],
    ['note', 'text-table-mode text-size text-line-spacing text-align', 'edit-node rename copy delete'],
    [
      'sheet',
      'text-table-mode table-template table-structure table-display table-fullscreen table-more',
      'edit-node table-fullscreen rename copy export-csv export-markdown delete',
    ],
    ['script', undefined, 'copy delete'],
    ['gone', undefined, ''],
  ])('%s is offered what it can do', (id, toolbar, menu) => {
    const { toolbarOf, core } = setUp()
    expect(toolbarOf(id)).toBe(toolbar)
    // The menu is read from the core and not from the toolbars, which also proves that
    // createToolbars filled the slot.
    expect(
      core.slots
        .getMenuActions({ kind: 'node', id })
        .map((action) => action.id)
        .join(' '),
    ).toBe(menu)
  })

  it('loses its preview while that cannot be shown, until 64 later failures push the first out', () => {
    const { toolbarOf, toolbars, playback } = setUp()
    toolbarOf('clip')
    // The clip is still capable of full screen, but its playback is not ready, so the preview
    // action has to go when the node is read again.
    playback.ready = false
    expect(toolbarOf('clip')).toBe('frame-capture download')
    toolbarOf('photo')
    toolbars.node.reportImagePreviewError(
      imagePreviewKey(toolbars.node.getSnapshot()?.fullscreenTarget as ImagePreviewTarget),
    )
    // The photo's failure came first and this loop adds 63 more, which makes 64 remembered in all.
    // The photo is still among them. The next failure, "64", is the 65th, so the oldest is
    // forgotten and the preview returns.
    for (let count = 1; count < 64; count += 1) toolbars.node.reportImagePreviewError(String(count))
    expect(toolbarOf('photo')).toBe('download')
    toolbars.node.reportImagePreviewError('64')
    expect(toolbarOf('photo')).toBe('download fullscreen-preview')
  })

  it('shows the mode action as the text choice of a blank text, disabled with its reason when linked', () => {
    const choices = (['text', 'image'] as const).map((kind) => ({
      kind,
      label: kind,
      selected: false,
      disabled: false,
      reason: '',
    }))
    // With kinds to choose from, the text choice has no entry of its own: the mode action stands
    // in its place under the label "文本", and only the image kind follows. The edge from "note" to
    // "empty" is what disables it.
    const { toolbarOf, toolbars } = setUp({ edges: [testEdge('note', 'empty')] }, choices)
    expect(toolbarOf('note')).toBe('text-table-mode node-kind-image')
    expect(toolbars.node.getSnapshot()?.actions[0]).toMatchObject({
      label: '文本',
      disabledReason: expect.stringContaining('断开'),
    })
  })

  it('refuses an action meant for the selection before', async () => {
    const { toolbarOf, toolbars, revision } = setUp()
    toolbarOf('clip')
    // The revision is current, so the refusal comes from the node id alone: the clip is selected
    // and the request names the photo.
    expect(await toolbars.node.runAction('photo', 'fullscreen-preview', revision())).toEqual({ status: 'canceled' })
  })

  it('is downloaded under its name, and shows its default name again when renamed to nothing', () => {
    const { toolbars, nodeOf } = setUp()
    // The outer spaces are dropped, and ".2" is not mistaken for a file extension, so ".png" is
    // still added. An empty name falls back to "photo".
    toolbars.renaming.write('photo', ' 开场 v1.2 ')
    expect(artifactDownloadDescriptor(nodeOf('photo'))?.suggestedFileName).toBe('开场 v1.2.png')
    toolbars.renaming.write('photo', '')
    expect(artifactDownloadDescriptor(nodeOf('photo'))?.suggestedFileName).toBe('photo.png')
  })
})

// Each row gives the playback state, whether full screen is granted, and the message. The first
// two fail on the state even though full screen would be granted. The third has a good state and
// is turned down by the request itself.
it.each([
  [{ ready: false, failed: false }, true, '视频仍在准备中，请稍后再试'],
  [{ ready: true, failed: true }, true, '视频无法读取，请检查源文件'],
  [{ ready: true, failed: false }, false, '无法打开视频全屏预览，请重试'],
])('tells why a video does not go full screen: %o', async (state, granted, message) => {
  const sessions = { getPublicState: () => state as PlaybackState, requestFullscreen: async () => granted }
  expect(await openVideoFullscreenPreview('key', sessions)).toEqual({ status: 'error', message })
})

it('groups a selection, and refuses a request made against the group as it was', async () => {
  const { toolbars, session, scene } = setUp()
  // Inserting the two nodes leaves them selected, which is why the model for several nodes can be
  // read right after.
  session.insertDraftGraph([testNode('text', 'x', { x: 5000 }), testNode('text', 'y', { x: 6000 })], [])
  const several = toolbars.multiSelection.getModel()!
  expect(several.actions.map(({ id }) => id)).toEqual(['group', 'batch-duplicate'])
  expect(await toolbars.multiSelection.run('other', 'group')).toEqual({ status: 'canceled' })
  await toolbars.multiSelection.run(several.selectionKey, 'group')

  // One actionKey is kept for the three calls below. The default colour answers "canceled" and
  // leaves the key valid, so red succeeds. Turning red changes the group, so the same key is then
  // out of date and the collapse is refused.
  const { actionKey, groupId } = toolbars.group.getModel()!
  expect(await toolbars.group.run(actionKey, 'color', 'default')).toEqual({ status: 'canceled' })
  expect(await toolbars.group.run(actionKey, 'color', 'red')).toEqual({
    status: 'success',
    message: '编组颜色已设为红色',
  })
  expect(await toolbars.group.run(actionKey, 'toggle-collapse')).toEqual({ status: 'canceled' })
  // The colour has arrived, and the refused collapse has left no trace.
  expect(scene().groupsById.get(groupId)).toMatchObject({ surfaceColorId: 'red', collapsed: false })
})

const failedItem = { index: 0, status: 'failed', error: '磁盘已满' } as const
// Each row gives the number of files, what the bridge answers on top of the defaults, and the
// expected report. An answer with nothing saved, nothing failed and no cancel becomes a general
// error. Some saved and some failed is "partial", and none saved is an error that ends with the
// failed item's own text.
it.each<[number, Partial<BatchSaveAnswer>, object]>([
  [101, {}, { status: 'error', message: '一次最多下载 100 个素材，请缩小选择范围后重试' }],
  [3, { canceled: true }, { status: 'canceled' }],
  [3, {}, { status: 'error', message: '批量下载未完成，请重试' }],
  [3, { ok: true, savedCount: 3 }, { status: 'success', message: '已下载 3 个，跳过 3 个' }],
  [3, { savedCount: 2, failedCount: 1 }, { status: 'partial', message: '已下载 2 个，跳过 3 个，失败 1 个' }],
  [
    3,
    { failedCount: 3, items: [failedItem] },
    { status: 'error', message: '已下载 0 个，跳过 3 个，失败 3 个：磁盘已满' },
  ],
])('reports a batch download of %i files answered %o', async (count, answer, result) => {
  // The defaults describe a save that achieved nothing, so a row states only what differs.
  const save = vi.fn(async () => ({ ok: false, savedCount: 0, failedCount: 0, items: [], ...answer }))
  const items = Array.from({ length: count }, () => ({ sourceFilePath: '/a.png' }))
  // The 3 is the number of files skipped before the download, which the messages mention and which
  // does not count towards the limit.
  expect(await downloadArtifactBatch(items, save, 3)).toEqual(result)
  // At 101 files the limit of 100 applies before the bridge is called, so no save may have
  // started.
  expect(save).toHaveBeenCalledTimes(count > 100 ? 0 : 1)
})

it('splits candidates into nodes numbered by their place, unless their group is locked', () => {
  // Each call starts from a new draft, so one split cannot affect the next.
  const split = (all: boolean, draft?: Partial<CanvasDraft>) =>
    splitImageCandidates(testDraft({ nodes: NODES, ...draft }), 'set', all, () => crypto.randomUUID())
  const all = split(true)
  expect(all.map(({ data }) => data.displayName)).toEqual(['海报 · 1', '海报 · 2', '海报 · 3'])
  expect(new Set(all.map(({ position }) => position.x)).size).toBe(3)
  // Splitting only the current picture gives b the same data as in the full split. It is therefore
  // still called "海报 · 2", by its place among the candidates and not by its place in the result.
  expect(split(false).map(({ data }) => data)).toEqual([all.find(({ data }) => data.generatedAsset?.id === 'b')?.data])
  // The slice takes "set" and "empty" into the locked group, and a node in a locked group yields
  // no new nodes.
  expect(split(true, { groups: [testGroup('locked', NODES.slice(3, 5), { locked: true })] })).toEqual([])
})
