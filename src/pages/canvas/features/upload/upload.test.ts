/*
 * Runs the upload from picked files to finished nodes with a fake bridge in place of the desktop.
 * Most cases drive createFileUpload with the real import function and a plain array as the scene.
 * One case uses createCanvasUpload on a test workspace, because finding free space needs a scene
 * with obstacles.
 */
import { expect, it, vi } from 'vitest'
import { framesIntersect } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode, DocumentNodeData } from '#shared/canvas/types.ts'
import type { WorkspaceHost } from '../../core/workspace-host.ts'
import { testEditing } from '../editing/testing.ts'
import { createCanvasUpload } from './canvas-upload.ts'
import { createFileUpload } from './file-upload.ts'
import { importCanvasUploadFiles, type UploadBridge } from './import-upload-files.ts'

/**
 * File names starting with 坏 fail at the import step, after registration has succeeded. Other
 * files return 200,000 characters, enough to pass the limit for a node's text.
 */
const bridge: UploadBridge = {
  registerDroppedMaterialSource: async () => ({ ok: true, capabilityId: 'source', fileName: '', sizeBytes: 0 }),
  importMaterialFile: async ({ fileName }) =>
    fileName.startsWith('坏')
      ? { ok: false, error: '文档无法读取。' }
      : {
          ok: true,
          filePath: `/root/${fileName}`,
          document: { ok: true, content: '字'.repeat(200_000), extension: 'txt' },
        },
}

/**
 * Opens the picker at (100, 200), answers it with empty files of the given names and waits until
 * the store is at rest. The options set the project folder and whether the canvas is left during
 * the import.
 */
async function upload(names: readonly string[], { folder = '/root', leaves = false } = {}) {
  const nodes: CanvasDraftNode[] = []
  let shown = true
  const uploader = createFileUpload({
    canImport: () => shown,
    showPicker: () => true,
    onStart() {},
    storeFiles: (files, origin) => importCanvasUploadFiles(files, origin!, folder, bridge),
    insertNodes: (added) => nodes.push(...added) > 0,
    onImported() {},
  })
  uploader.open({ x: 100, y: 200 })
  uploader.onPicked(names.map((name) => new File([], name)))
  // The first import is still running, so a second one must be refused.
  expect(uploader.importFiles([new File([], '又一个.txt')], { x: 0, y: 0 })).toBe(false)
  // Changed after the import has started, so that the canvas counts as left by the time the
  // outcome arrives.
  shown = !leaves
  await vi.waitUntil(() => uploader.getSnapshot().busyCount === 0)
  return { nodes, message: uploader.getSnapshot().message }
}

it('lays documents out in two columns and cuts a long text', async () => {
  const { nodes } = await upload(['a.txt', 'b.md', 'c.TXT'])
  expect(nodes.map(({ position }) => position)).toEqual([
    { x: 100, y: 200 },
    { x: 552, y: 200 },
    { x: 100, y: 492 },
  ])
  const { text, preview, characterCount, textTruncated } = nodes[0]!.data as DocumentNodeData
  expect([text.length, preview.length, characterCount, textTruncated]).toEqual([160_000, 1000, 200_000, true])
})

// Two nodes are there beforehand and four files are added, two documents and two audio files,
// hence 4 ids and 6 frames.
it('finds room for all files of an upload whose place the user did not choose', async () => {
  const { core, session } = testEditing({ nodes: [testNode('text', 'old'), testNode('table', 'wide', { y: 500 })] })
  const host = { ...core.host, canvas: { rootPath: '/root ' } } as WorkspaceHost
  const uploader = createCanvasUpload({ ...core, host, isCurrent: () => true }, bridge)
  const ids = await uploader.importInFreeSpace(['a.txt', 'b.mp3', 'c.mp3', 'd.txt'].map((name) => new File([], name)))
  const frames = [...session.sceneStore.getSnapshot().nodesById.values()].map((node) => visibleNodeFrame(node))
  expect([ids.length, frames.length]).toEqual([4, 6])
  // Compares each frame with all others, so new nodes may cover neither the old ones nor each
  // other.
  expect(frames.filter((frame) => frames.some((other) => other !== frame && framesIntersect(frame, other)))).toEqual([])
})

// Each row holds file names, options, the number of nodes added and the message. One unsupported
// file refuses the whole batch, a failed document leaves its neighbours in place, and leaving the
// canvas yields neither nodes nor a message.
it.each<[string[], object, number, string]>([
  [['a.txt', 'b.exe', 'c.zip'], {}, 0, '暂不支持这些文件：b.exe、c.zip。请选择图片、视频、音频或文本类文档。'],
  [['坏.txt', 'a.txt'], {}, 1, '部分文件未能导入，成功导入的文件已保留。\n坏.txt：文档无法读取。'],
  [['坏.txt'], {}, 0, '文件未能保存到当前画布。\n坏.txt：文档无法读取。'],
  [['a.txt'], { folder: '' }, 0, '请先打开画布，再上传文件。'],
  [['a.txt'], { leaves: true }, 0, ''],
])('%j with %j adds %i nodes', async (names, options, count, expected) => {
  const { nodes, message } = await upload(names, options)
  expect([nodes.length, message]).toEqual([count, expected])
})
