/*
 * Generates sets of four candidates and follows them up, first in a project and then on a personal
 * canvas. The helpers share the variable `folder`, so they work on whichever canvas was opened
 * last. Each run hands back its task id with the request that was sent, and the next follow-up is
 * checked against that id.
 */
import { expect, it } from 'vitest'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { startApplication } from '../support/application.ts'
import { createNode, nodeAddedBy } from '../support/canvas.ts'
import {
  chooseModel,
  controlOf,
  shownBalance,
  startRun,
  untilNode,
  untilPriced,
  writePrompt,
} from '../support/generation.ts'
import { addProject, createPersonalCanvas, signIn } from '../support/user.ts'

const PRICE = 8

it('follows four candidates up with a variation in a project, and with a remix and a reroll on a personal canvas', async () => {
  const app = await startApplication({ serviceOptions: ['--task-ms', '0'] })
  const { page } = app
  await signIn(app)
  let folder = await addProject(app)
  const creates = () => controlOf(app).requests({ method: 'POST', path: RUN_ROOT })

  /** Runs the selected node at the price that it shows, and answers what the service was asked for. */
  async function run(node: CanvasDraftNode, name: string) {
    // The balance has to be read before the start, since the check below expects exactly one price
    // less than this.
    const before = await shownBalance(app)
    expect(await untilPriced(app)).toBe(String(PRICE))
    await app.screenshot(`midjourney-${name}-priced`)
    await startRun(app)
    // An asset alone is not enough: the node is finished only when its execution key has gone as
    // well.
    const data = await untilNode(folder, node, (saved) => saved.generatedAsset && !saved.runExecutionKey)
    expect(data.generatedAssets).toMatchObject([1, 2, 3, 4].map((candidateIndex) => ({ candidateIndex })))
    // One digit of precision allows a difference below 0.05, so sizes rounded to whole pixels
    // still pass as 16:9.
    expect(data.generatedAsset!.width! / data.generatedAsset!.height!).toBeCloseTo(16 / 9, 1)
    // The balance on the screen may follow later than the saved node, hence the polling.
    await expect.poll(() => shownBalance(app)).toBe(before - PRICE)
    await app.screenshot(`midjourney-${name}`)
    // The newest create request belongs to this run, because the runs follow one another and none
    // starts before the last has finished.
    return { taskId: data.generatedAsset!.parentTaskId, ...((await creates()).at(-1)!.body as RequestBody) }
  }

  async function followUp(candidate: number, action: string): Promise<CanvasDraftNode> {
    await page.getByRole('radio', { name: `切换到候选 ${candidate}` }).click()
    await page
      .getByRole('toolbar')
      .getByRole('button', { name: /候选|创作/ })
      .click()
    const menu = page.getByRole('group', { name: 'MJ 操作' })
    // Waiting for the number makes sure that the menu speaks of the candidate just chosen, not of
    // one selected before.
    await menu.getByText(`基于候选 ${candidate}`).waitFor()
    await app.screenshot('midjourney-menu')
    return nodeAddedBy(folder, () => menu.getByRole('button', { name: action, exact: true }).click())
  }

  async function imagine(name: string) {
    const node = await createNode(app, folder, '图片')
    await chooseModel(app, /云绘 · Midjourney/)
    await writePrompt(app, '雪山下的湖 --ar 16:9 --s 250')
    const sent = await run(node, name)
    // The switches typed into the prompt must leave its text and arrive as parameters: `--ar 16:9`
    // as aspectRatio, `--s 250` as the number 250.
    expect(sent.input).toMatchObject({ prompt: '雪山下的湖', parameters: { aspectRatio: '16:9', stylize: 250 } })
    return sent
  }

  const first = await imagine('candidates')
  // The screen and the saved candidates count from 1, the request from 0, so candidate 3 is sent
  // as index 2. No prompt is written for this action, and an empty one is expected.
  const variation = await run(await followUp(3, '轻微变化'), 'variation')
  expect(variation).toMatchObject({
    input: { prompt: '' },
    actionContext: { action: 'vary_subtle', source: { taskId: first.taskId, candidateIndex: 2 } },
  })

  // From here on the helpers look for their nodes on the personal canvas.
  folder = await createPersonalCanvas(app)
  const personal = await imagine('personal')
  const remixNode = await followUp(2, '重塑 · 大幅')
  // The remix takes a prompt of its own, so it is written into the new node before the run; the
  // request must say that it replaces the old one.
  await writePrompt(app, '夜晚的城市')
  const remix = await run(remixNode, 'remix')
  expect(remix).toMatchObject({
    input: { prompt: '夜晚的城市' },
    actionContext: { promptMode: 'replace', source: { taskId: personal.taskId, candidateIndex: 1 } },
  })

  const reroll = await run(await followUp(1, '重新生成一组'), 'reroll')
  // A reroll refers to the whole set and not to one picture, so its index is null although
  // candidate 1 was selected.
  expect(reroll.actionContext?.source).toMatchObject({ taskId: remix.taskId, role: 'batch', candidateIndex: null })
  // Two first sets, a variation, a remix and a reroll make five; a sixth request would mean that
  // something was bought twice.
  expect(await creates()).toHaveLength(5)
  expect(app.pageErrors).toEqual([])
})
