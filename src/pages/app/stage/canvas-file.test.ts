/*
 * Checks where a canvas is saved once its grant has ended. The fake bridge refuses saves until a
 * storage context is activated, so the first attempt of each `write` fails, the file looks for its
 * canvas again, and a second attempt follows. What `findAgain` returns decides whether that goes
 * to the canvas's own file or to a copy.
 */
import { expect, it, vi } from 'vitest'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { type CanvasFileNeeds, createCanvasFile } from './canvas-file.ts'
import type { HandedCanvas } from './shown-canvas.ts'

function handed(rootPath: string, id: string, isOwnVersion?: boolean): HandedCanvas {
  const fileName = `${id}.kelpflow.json`
  return {
    identity: { storageKind: 'project', canvasId: id, rootPath, workflowId: id, workflowFileName: fileName },
    payload: {
      version: 1,
      workflow: { id, title: '海港', fileName, updatedAt: 1 },
      draft: { nodes: [], edges: [], v2Canvas: {} },
    },
    storageActivationId: id,
    isOwnVersion,
  }
}

/**
 * Carries a running task, so the tests can see what a copy leaves behind.
 */
const running = testNode('image', 'shot', { data: { prompt: '雾', runStatus: 'running', runAsyncTaskId: 'paid' } })

/** A page whose grant for "/film/a" has ended; `found` is what lies there now. */
function withLostGrant(found: HandedCanvas | null) {
  // Only `activateCanvasStorageContext` sets this, so a save before it throws.
  let granted = ''
  const saves: string[] = []
  const kept: CanvasDraft[] = []
  const onMoved = vi.fn()
  const file = createCanvasFile(
    handed('/film', 'a'),
    {
      bridge: {
        holdsCanvasGrant: async () => granted !== '',
        activateCanvasStorageContext: async ({ activationId }: { activationId: string }) => {
          granted = activationId
          return { ok: true, switchId: 's' }
        },
        commitCanvasStorageContext: async () => ({ ok: true }),
        async saveProjectCanvas({ folderPath, workflowFileName }: Record<string, string>) {
          if (!granted) throw new Error('画布存储身份已经变化，请重新打开画布。')
          // Records the path and answers true, since the new length is at least 1.
          return saves.push(`${folderPath}/${workflowFileName}`) > 0
        },
      } as unknown as CanvasFileNeeds['bridge'],
      places: {
        findAgain: async () => found,
        async keepBeside(_identity, { draft }) {
          kept.push(draft.v2Canvas as CanvasDraft)
          return handed('/film', 'copy')
        },
        keepInPersonal: async () => null,
        onMoved,
      },
      onProjectCanvasSaved() {},
      onPersonalCanvasSaved() {},
    },
    () => testDraft({ nodes: [running] }),
  )
  return { file, saves, kept, moves: onMoved.mock.calls }
}

it('saves under a new grant when its own file was only touched, or its folder renamed', async () => {
  const touched = withLostGrant(handed('/film', 'a', true))
  // The root path is the same as before, so the page is not told of any move.
  await touched.file.write()
  expect([touched.saves, touched.kept, touched.moves]).toEqual([['/film/a.kelpflow.json'], [], []])

  // Found under '/film-2', the canvas is saved there, and `onMoved` is called once because the
  // root path changed.
  const renamed = withLostGrant(handed('/film-2', 'a', true))
  await renamed.file.write()
  expect([renamed.saves, renamed.moves.length]).toEqual([['/film-2/a.kelpflow.json'], 1])
})

it.each([
  ['another program wrote', handed('/film', 'a', false)],
  ['is gone', null],
])('never overwrites a file that %s: what the page holds becomes a canvas of its own', async (_, found) => {
  // A version that is not the page's own and a missing file take the same branch.
  const { file, saves, kept, moves } = withLostGrant(found)
  await file.write()
  // The original's path is absent: the first attempt was refused, and the second went to the copy.
  expect(saves).toEqual(['/film/copy.kelpflow.json'])
  expect(moves).toEqual([
    [handed('/film', 'copy').identity, '海港（我的改动）', { from: '海港', because: 'foreign-version' }],
  ])
  // This is the draft as `keepBeside` received it: the prompt is kept, the task id is not.
  const [node] = kept[0]!.nodes
  expect(node!.data).toMatchObject({ prompt: '雾' })
  // Its result is paid for once, and belongs to the original.
  expect(node!.data).not.toHaveProperty('runAsyncTaskId')
})
