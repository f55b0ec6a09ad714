/*
 * Checks that a paid result reaches the canvas once, even if the application is killed during
 * delivery or the download brings an error page. The first test kills and restarts the application
 * after each durable step, with all six runs on the same node, so versions, files and submissions
 * grow together by one each round. The second gets a faulty answer for the picture itself and
 * tries again once the fault is gone.
 */
import { readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { readPendingEntries } from '#main/generation/delivery/staging/pending-entries.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { startApplication } from '../support/application.ts'
import { clickNode, createNode } from '../support/canvas.ts'
import { bannerOf, chooseModel, controlOf, editorOf, startRun, untilNode, writePrompt } from '../support/generation.ts'
import { startWithKillSwitch } from '../support/killing.ts'
import { until } from '../support/until.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

const DURABLE_STEPS = ['staged', 'journaled', 'promoted', 'sealed', 'canvas saved', 'committed']

const RUNS = [
  { label: '图片', model: '绘境 · 速写', artifacts: 'images', submitPath: '/runtime/run' },
  { label: '视频', model: '流光 · 轻量', artifacts: 'videos', submitPath: '/runtime/run' },
  { label: '图片', model: '云绘 · 通用', artifacts: 'images', submitPath: RUN_ROOT },
  { label: '视频', model: '云影 · 通用', artifacts: 'videos', submitPath: RUN_ROOT },
] as const

it.each(RUNS)(
  'brings a result of $model home once, whichever durable step the application is killed after',
  async ({ label, model, artifacts, submitPath }) => {
    const { app, killAfter } = await startWithKillSwitch()
    await signIn(app)
    const folder = await addProject(app)
    const node = await createNode(app, folder, label)
    await chooseModel(app, model)
    const service = controlOf(app)
    const submit = { method: 'POST', path: submitPath }

    for (const [index, step] of DURABLE_STEPS.entries()) {
      if (!(await editorOf(app).isVisible())) await clickNode(app, node)
      await writePrompt(app, step)
      await service.addFault({ ...submit, kind: 'hold-task' })
      await startRun(app)
      await untilNode(folder, node, (data) => data.runAsyncTaskId)
      // The task is held until its id is in the saved canvas, so the restarted application has
      // something to resume. `release` is handed over rather than called before, so the result
      // cannot arrive ahead of the kill switch.
      await killAfter(step, service.release)

      await app.launch()
      await openCanvas(app, '画布 1')
      const count = index + 1
      await untilNode(folder, node, (data) => data.runStatus === 'done' && data.artifactVersions?.length === count)
      // A finished node is not enough: the delivery's journal entry has to be cleared too.
      await until(
        `an empty journal after "${step}"`,
        () => readPendingEntries({ projectFolderPath: folder }).length === 0,
      )
      const files = readdirSync(path.join(folder, '.tessary', 'artifacts', artifacts)).length
      const paid = (await service.requests(submit)).length
      // After the third step, for example, there must be 3 files and 3 submissions. A fourth file
      // would mean a result stored twice, a fourth submission a run paid for twice. `step` is
      // included so that a failure names its round.
      expect({ step, files, paid }).toEqual({ step, files: count, paid: count })
    }
    expect(app.pageErrors).toEqual([])
  },
)

it.each(RUNS.filter(({ label }) => label === '图片'))(
  'keeps an error page of $model off the canvas, says so, and fetches the picture at the next press',
  async ({ label, model, artifacts, submitPath }) => {
    const app = await startApplication()
    await signIn(app)
    const folder = await addProject(app)
    const node = await createNode(app, folder, label)
    await chooseModel(app, model)
    const service = controlOf(app)
    // Status 200 makes the answer look like a success, so only its content can give it away. It
    // stays in force until the faults are cleared.
    const errorPage = { kind: 'status', status: 200, body: '<html>Bad gateway</html>', times: 'always' } as const
    await service.addFault({ method: 'GET', path: '/runtime/assets/*', ...errorPage })

    await writePrompt(app, '湖')
    await startRun(app)
    const refused = await untilNode(folder, node, (data) => data.runStatus === 'error')
    expect(refused.generatedAsset).toBeUndefined()
    expect(await bannerOf(app, node).innerText()).toContain('素材校验失败')
    await app.screenshot(`delivery-error-page-${model}`)

    await service.clearFaults()
    await startRun(app)
    await untilNode(folder, node, (data) => data.runStatus === 'done')
    expect(readdirSync(path.join(folder, '.tessary', 'artifacts', artifacts))).toHaveLength(1)
    // Still one submission after two presses: the second fetched the finished picture and did not
    // order a new one.
    expect(await service.requests({ method: 'POST', path: submitPath })).toHaveLength(1)
  },
)
