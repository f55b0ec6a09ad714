/*
 * Checks which feedback follows from a node's run fields, and how long a closed entry stays
 * closed. The table calls the derivation directly with video nodes, while the second test takes a
 * session through error, running and error again. Local storage is emptied before each test so
 * that nothing remembered by one reaches the next.
 */
import { beforeEach, expect, it } from 'vitest'
import { testAsset, testNode, testScene, testSession } from '#shared/canvas/testing.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import { createRunFeedbackStore } from './feedback-store.ts'
import { deriveNodeRunFeedback } from './node-feedback.ts'

beforeEach(() => localStorage.clear())

// The first two rows share one outcome code: with `done` it counts as a success and shows nothing,
// with `error` it is treated as a failed run.
it.each<[object, object | null]>([
  [{ runStatus: 'done', runOutcomeCode: 'same-content' }, null],
  [
    { runStatus: 'error', runOutcomeCode: 'same-content', generatedAsset: testAsset('old', 'video') },
    { title: '视频生成未完成', message: '未获得具体失败原因，可导出生成诊断包排查。' },
  ],
  [
    { runStatus: 'error', runMessage: '参考图片超过 30 MB。' },
    { message: '参考图片超过 30 MB。', tone: 'error' },
  ],
  [
    { runStatus: 'error', runAsyncTaskId: 'task' },
    { title: '结果尚未确认', message: '结果尚未同步，原请求已保留。' },
  ],
  [
    { runStatus: 'error', runMessage: COPY.GENERATION_RESULT_RETAINED.message },
    { title: COPY.GENERATION_RESULT_RETAINED.title, tone: 'notice' },
  ],
  [
    {
      runStatus: 'error',
      runOutcomeCode: 'submission-uncertain',
      runMessage: COPY.GENERATION_OUTCOME_UNKNOWN.message,
    },
    { title: '点数可能已扣除' },
  ],
])('a video node with %o shows %o', (fields, expected) => {
  const node = testScene({ nodes: [testNode('video', 'n')] }).nodesById.get('n')!
  const feedback = deriveNodeRunFeedback({ ...node, content: { ...node.content, ...fields } }, false)
  // An expected null is compared as null; otherwise only the listed fields have to match.
  expect(feedback).toEqual(expected && expect.objectContaining(expected))
})

it('a closed banner stays closed after reopening, until the node has run again', () => {
  const { session } = testSession({
    nodes: [testNode('image', 'n', { data: { runStatus: 'error', runMessage: '点数不足。' } })],
  })
  const first = createRunFeedbackStore(session.sceneStore, 'scope')
  first.dismiss('n', first.getSnapshot()[0]!.key)
  first.dispose()
  const reopened = createRunFeedbackStore(session.sceneStore, 'scope')
  expect(reopened.getSnapshot()).toMatchObject([{ dismissed: true }])

  // The progress 0.426 is 42.6 percent and rounds to 43. Running also ends the stored dismissal.
  session.patchNodeContent('n', { runStatus: 'running', runRequestedAt: 5, runProgress: 0.426 })
  expect([reopened.getSnapshot(), reopened.running.getSnapshot()]).toEqual([
    [],
    [{ nodeId: 'n', startedAt: 5, label: '生成中，43%' }],
  ])
  // Equal feedback would have stayed closed, had the run in between not removed the dismissal.
  session.patchNodeContent('n', { runStatus: 'error' })
  expect(reopened.getSnapshot()).toMatchObject([{ dismissed: false }])
})
