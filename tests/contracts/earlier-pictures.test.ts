/*
 * Takes picture tasks with earlier terms through approval, a lost answer and a failed poll, and
 * counts the create requests to show that the picture is paid for once. Two helpers bring a task
 * to the point where its price can be approved: askForPicture meets one confirmation, while
 * askForFirstPicture has to accept a budget before the price appears. Faults are added between the
 * helper and the approval, and the outcome is read from the last save.
 */
import { existsSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import { testDraft } from '#shared/canvas/testing.ts'
import { asRecord } from '#shared/kit/values.ts'
import { until } from '../support/until.ts'
import { connectGenerating, draftAndGenerate, EARLIER, resultOf } from './generating-tasks.ts'

const CREATE = { method: 'POST', path: '/runtime/v2/image-runs' }
const POLL = { method: 'GET', path: '/runtime/v2/image-runs/tasks/*' }

async function askForPicture() {
  const canvas = await connectGenerating(testDraft(), EARLIER)
  canvas.service.script(draftAndGenerate('image', '绘境 · 速写', '雪山下的湖'))
  const task = await canvas.begin('Paint it')
  expect(await task.settled()).toBe('waiting-confirmation')
  const { confirmationId, summary } = await task.offered()
  return {
    ...canvas,
    ...task,
    summary,
    // Bound to the offer read above, so it approves the same offer whose summary the test
    // compares.
    approve: () => task.decide(confirmationId, 'approve'),
    node: () => asRecord(canvas.saves.at(-1)!.nodes[0]!.data),
    creates: () => canvas.service.requests(CREATE).length,
  }
}

describe('a picture of a task that began with an earlier version', () => {
  it('is priced, paid for once although the answer was lost, and saved', async () => {
    const { summary, service, approve, settled, told, node, creates } = await askForPicture()
    // The offer shown to the user carries the count, the model, the size and the price: one
    // picture at 1K for 2 points.
    expect(summary).toBe('生成图片1 · 绘境 · 速写 · 1K；2 积分')
    service.addFault({ kind: 'close-after', ...CREATE })
    await approve()
    expect(await settled()).toBe('succeeded')
    expect(await told('canvas_generate')).toMatch(/"state":"generated"/)
    const { runStatus, generatedAsset } = node()
    expect(runStatus).toBe('done')
    // A status of done would not prove that the picture reached the disk, so the saved path is
    // looked up as well.
    expect(existsSync(String(asRecord(generatedAsset).path))).toBe(true)
    expect(creates()).toBe(1)
  })

  it('is fetched by a recovery when its result could not be read', async () => {
    const { service, approve, settled, tasks, scope, node, creates } = await askForPicture()
    service.addFault({ kind: 'status', status: 500, times: 'always', ...POLL })
    await approve()
    expect(await settled()).toBe('recovery-required')
    // Without this the recovery would meet the same status 500 on its polls.
    service.clearFaults()
    await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
    expect(node().runStatus).toBe('done')
    expect(creates()).toBe(1)
  })
})

describe('a picture of a task of the first version', () => {
  async function askForFirstPicture() {
    const canvas = await connectGenerating(testDraft(), {
      ...EARLIER,
      registryRevision: 'main-canvas-tools-v2',
      modelTurnProtocol: 'model-turn-v1',
      hasFirstPath: true,
    })
    const { service, begin, saves, store } = canvas
    const nodeRef = resultOf('canvas_create_draft', 'nodeRef')
    service.script([
      { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'image', content: '雪山下的湖' } }] },
      { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] },
      { answer: 'Done.' },
    ])
    const task = await begin('Paint it')
    const { settled, offered, decide, readGenerations, scope } = task
    expect(await settled()).toBe('waiting-confirmation')
    // The first confirmation concerns the budget, and its id is taken from the stored model
    // session instead of from the task's offer.
    const { budgetOffer } = (await store.runStore.readHarnessModelSession({ scope })).state
    await decide(budgetOffer!.confirmationId, 'approve')
    // The generation goes on after the budget is approved, so its operation shows up some time
    // later. Waiting here keeps approve from asking for an offer that does not exist yet.
    await until('the price', async () => Object.keys((await readGenerations()).operations).length > 0)
    return {
      ...canvas,
      ...task,
      // Reads the offer when called, because the price confirmation follows the budget
      // confirmation and has an id of its own.
      approve: async () => decide((await offered()).confirmationId, 'approve'),
      node: () => asRecord(saves.at(-1)!.nodes[0]!.data),
      // These tasks send their paid request to another route than the pictures above, so the count
      // and the poll fault use that route's paths.
      creates: () => service.requests({ method: 'POST', path: '/runtime/run' }).length,
    }
  }

  it('is priced and run like a node of the user', async () => {
    const { approve, settled, told, node, creates } = await askForFirstPicture()
    await approve()
    expect(await settled()).toBe('succeeded')
    expect(await told('canvas_generate')).toMatch(/"state":"generated"/)
    expect(node()).toMatchObject({ runStatus: 'done' })
    expect(creates()).toBe(1)
  })

  it('is fetched by a recovery when its result could not be read', async () => {
    const { service, approve, settled, tasks, scope, node, creates } = await askForFirstPicture()
    service.addFault({ kind: 'status', status: 500, times: 'always', method: 'GET', path: '/runtime/tasks/*' })
    await approve()
    expect(await settled()).toBe('recovery-required')
    service.clearFaults()
    await tasks.recoverRun!({ scope, trigger: 'user-resume' } as never)
    expect(node().runStatus).toBe('done')
    expect(creates()).toBe(1)
  })
})
