/*
 * Runs scripted assistant tasks that take frames out of a video on the canvas. Capturing is
 * replaced by a function that answers at once with one prepared picture, while cleanFrames still
 * handles its answer. A scripted call names its target by a path into the result of an earlier
 * call, so the order of the calls matters. What counts is read from the last save.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { type CaptureVideoFrames, cleanFrames } from '#main/generation/video-frames/capture-view.ts'
import { putFile } from '#main/storage/projects/testing.ts'
import { writePicture } from '#service/media/picture.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { FRAME_KINDS_OF_MODE } from '#shared/media/decoding/jobs.ts'
import type { TableNodeData } from '#shared/canvas/types.ts'
import { connectCanvas } from './shown-canvas.ts'

const VIDEO = '.tessary/artifacts/videos/clip.mp4'
/**
 * Written with the same 8 by 6 pixels that each captured frame states below.
 */
const PICTURE = await writePicture({ prompt: 'sea', seed: '1', width: 8, height: 6 }, 'png')
const dataUrl = `data:image/png;base64,${PICTURE.toString('base64')}`

/** As if a browser had played ten seconds. */
const captureVideoFrames: CaptureVideoFrames = (_bytes, mode) => {
  // The last frame lies just inside the duration of 10 seconds.
  const times = { first: 0, last: 9.9 }
  const answered = FRAME_KINDS_OF_MODE[mode].map((kind) => {
    return { kind, capturedAtSeconds: times[kind], durationSeconds: 10, width: 8, height: 6, dataUrl }
  })
  return cleanFrames(answered, mode, images)
}

it('adds nothing to a canvas that could soon not be read back, and still removes from it', async () => {
  const clip = testNode('material', 'clip', { data: { kind: 'video', filePath: VIDEO, fileName: 'clip.mp4' } })
  // Eight texts of a million characters each bring the canvas to a size at which the frame is no
  // longer added.
  const texts = Array.from({ length: 8 }, (_, at) => testNode('text', `t${at}`, { data: { text: 'a'.repeat(1e6) } }))
  const canvas = await connectCanvas(testDraft({ nodes: [clip, testNode('table', 'table'), ...texts] }), [], {
    captureVideoFrames,
  })
  // The beginning of an MP4 file is enough, since captureVideoFrames ignores the bytes. It is
  // written after connecting because only then is the project root known.
  putFile(join(canvas.project.root, VIDEO), '\0\0\0\x18ftypisom')
  // The table is the second node of the draft. Each call reads the newest save, so rowCount has to
  // be taken before the task starts.
  const rowsOf = () => (canvas.saves.at(-1)!.nodes[1]!.data as TableNodeData).rows.length
  const rowCount = rowsOf()
  // The same path means the clip after the first search and the table after the second, so each
  // search must stay directly before the call that uses it.
  const found = (path: string) => ({ $result: 'canvas_find_nodes', path: `nodes.0.${path}` })
  canvas.service.script([
    { calls: [{ name: 'canvas_find_nodes', arguments: { kind: 'material' } }] },
    { calls: [{ name: 'canvas_extract_frames', arguments: { nodeRef: found('nodeRef'), mode: 'first' } }] },
    { calls: [{ name: 'canvas_find_nodes', arguments: { kind: 'table' } }] },
    {
      calls: [
        {
          name: 'canvas_edit_table',
          arguments: {
            nodeRef: found('nodeRef'),
            operation: 'remove-rows',
            rowRefs: [found('detail.content.rows.0.rowRef')],
          },
        },
      ],
    },
    { answer: 'Done.' },
  ])
  await (
    await canvas.start('Take the frames')
  ).completion
  // Ten nodes are the clip, the table and the eight texts: no picture came in, yet the row was
  // removed.
  expect([canvas.saves.at(-1)!.nodes.length, rowsOf()]).toEqual([10, rowCount - 1])
})

it('takes pictures out of a video once, and later calls can name them', async () => {
  const clip = testNode('material', 'clip', { data: { kind: 'video', filePath: VIDEO, fileName: 'clip.mp4' } })
  const canvas = await connectCanvas(testDraft({ nodes: [clip] }), [], { captureVideoFrames })
  putFile(join(canvas.project.root, VIDEO), '\0\0\0\x18ftypisom')
  const { service, start, store, thread } = canvas
  const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
  // Index 1 is the second of the two pictures that first-last yields.
  const frameRef = { $result: 'canvas_extract_frames', path: 'images.1.nodeRef' }
  service.script([
    { calls: [{ name: 'canvas_find_nodes', arguments: {} }] },
    { calls: [{ name: 'canvas_extract_frames', arguments: { nodeRef, mode: 'first-last' } }] },
    {
      calls: [
        { name: 'canvas_layout', arguments: { nodeRefs: [frameRef], layout: 'move', direction: 'up', distance: 90 } },
      ],
    },
    { answer: 'Done.' },
  ])
  const { runId, completion } = await start('Take the frames')
  expect(await completion).toMatchObject({ status: 'succeeded' })
  const { executionTruthRefs } = (await store.runStore.getRun({ scope: { ...thread, runId } }))!
  const { nodes, edges } = canvas.saves.at(-1)!
  // The extraction and the move leave one entry each, in that order; the search leaves none.
  expect(executionTruthRefs.map(({ owner }) => owner)).toEqual(['local-media-task', 'canvas-action'])
  expect(nodes).toMatchObject([{ id: 'clip' }, { data: { kind: 'image' } }, { data: { kind: 'image' } }])
  expect(edges.map(({ source }) => source)).toEqual(['clip', 'clip'])
})
