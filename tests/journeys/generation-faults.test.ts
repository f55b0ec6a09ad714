/*
 * Disturbs paid generation runs in many ways and checks that money is spent only when the user
 * presses, and that a result can still be had afterwards. The tables at the top pair each mishap
 * with the way it is brought about and, for each of two run paths, the ending it may have. Each
 * mishap is set up, met by one press, and then followed by further presses until a picture exists.
 * Costs are counted from the requests that the test service received, outcomes from the saved
 * canvas and the files in the project folder.
 */
import { readdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { describe, expect, it } from 'vitest'
import type { Fault, RequestFilter } from '#service/control/faults.ts'
import type { CanvasDraftNode, GenerationNodeData } from '#shared/canvas/types.ts'
import { RUN_ROOT } from '#shared/models/protocols/run-v2/replies.ts'
import { type Application, type ApplicationOptions, BRISK, startApplication } from '../support/application.ts'
import { clickNode, createNode, readSavedCanvas, untilCanvas } from '../support/canvas.ts'
import {
  bannerOf,
  chooseModel,
  controlOf,
  editorOf,
  runButtonOf,
  startRun,
  untilNode,
  untilPriced,
  writePrompt,
} from '../support/generation.ts'
import { addProject, canvasShown, openCanvas, signIn } from '../support/user.ts'

/**
 * The result arrives by itself; or a sentence stands, and the next press fetches that same run or starts a new one;
 * or presses ask for the run until the service rules it out, and only the press after that starts a new one.
 */
type Ending = 'result' | 'fetch' | 'anew' | 'ruled out'

/**
 * One disturbance, as faults of the service, as something done to the application, or both.
 * Without `meanwhile` nothing releases a held task, so the wait has to end by itself.
 */
interface Mishap {
  /** Met by the paid request, or by the reads of its task. */
  readonly submit?: Fault
  readonly poll?: Fault
  /** Happens while the page waits for the task. */
  readonly meanwhile?: (app: Application) => Promise<unknown>
}

const HELD: Fault = { kind: 'hold-task' }
const CANVAS = '画布 1'

/**
 * `satisfies` checks the entries and keeps their names as literal types, from which MishapName is
 * made.
 */
const SERVICE_FAULTS = {
  'answer dropped': { submit: { kind: 'close-after' } },
  'status 429': { submit: { kind: 'status', status: 429 } },
  'status 500': { submit: { kind: 'status', status: 500 } },
  'status 500 while waiting': { poll: { kind: 'status', status: 500 } },
  'task failed': { submit: { kind: 'fail-task' } },
  'time-out': { submit: HELD },
  'token refused': { submit: { kind: 'token-refused' } },
} satisfies Record<string, Mishap>

const INTERRUPTIONS = {
  'token expired': { submit: HELD, meanwhile: (app) => controlOf(app).expireAccessTokens() },
  'service restarted': { submit: HELD, meanwhile: (app) => app.restartService() },
  'page reloaded': {
    submit: HELD,
    meanwhile: (app) => app.page.reload().then(() => openCanvas(app, CANVAS)),
  },
  'application killed': {
    submit: HELD,
    meanwhile: (app) =>
      app
        .kill()
        .then(app.launch)
        .then(() => openCanvas(app, CANVAS)),
  },
} satisfies Record<string, Mishap>

/**
 * Since `endings` is a full record over these names, a new mishap does not compile until each run
 * path states how it ends.
 */
type MishapName = keyof typeof SERVICE_FAULTS | keyof typeof INTERRUPTIONS

interface RunPath {
  readonly name: string
  readonly pictureModel: string
  readonly videoModel: string
  readonly submit: RequestFilter
  readonly poll: RequestFilter
  /** Makes the waits that a fault of the service brings about end within seconds. */
  readonly impatience: ApplicationOptions
  /** Otherwise the result waits at the service until its canvas is shown again. */
  readonly fetchesWhileAway: boolean
  /** Where a mishap has to be brought about differently. */
  readonly own?: Readonly<Partial<Record<MishapName, Mishap>>>
  /** Several where the ending depends on who is faster. */
  readonly endings: Readonly<Record<MishapName, Ending | readonly Ending[]>>
}

/**
 * The same mishap may end differently: after 'status 500' the first path starts anew at the next
 * press, while the second must first have the old run ruled out.
 */
const RUN_PATHS: readonly RunPath[] = [
  {
    name: 'the first run path',
    pictureModel: '绘境 · 速写',
    videoModel: '流光 · 轻量',
    submit: { method: 'POST', path: '/runtime/run' },
    poll: { method: 'GET', path: '/runtime/tasks/*' },
    fetchesWhileAway: true,
    impatience: { env: { TESSARY_CLOUD_TASK_WATCH_MAX_MS: '10000' } },
    endings: {
      'answer dropped': 'anew',
      'status 429': 'anew',
      'status 500': 'anew',
      'status 500 while waiting': 'fetch',
      'task failed': 'anew',
      'time-out': 'fetch',
      'token refused': 'anew',
      'token expired': ['result', 'fetch'],
      'service restarted': ['result', 'fetch'],
      'page reloaded': 'result',
      'application killed': 'result',
    },
  },
  {
    name: 'run protocol v2',
    pictureModel: '云绘 · 通用',
    videoModel: '云影 · 通用',
    submit: { method: 'POST', path: RUN_ROOT },
    poll: { method: 'GET', path: `${RUN_ROOT}/tasks/*` },
    fetchesWhileAway: false,
    impatience: { serviceOptions: [...BRISK.serviceOptions, '--quote-ms', '15000'] },
    own: { 'time-out': { submit: { kind: 'hold' } } },
    endings: {
      'answer dropped': 'result',
      'status 429': 'ruled out',
      'status 500': 'ruled out',
      'status 500 while waiting': 'fetch',
      'task failed': 'anew',
      'time-out': 'result',
      'token refused': 'ruled out',
      'token expired': 'result',
      'service restarted': ['result', 'fetch'],
      'page reloaded': 'result',
      'application killed': 'result',
    },
  },
]

const hasEnded = ({ runStatus }: GenerationNodeData) => runStatus === 'done' || runStatus === 'error'
/**
 * Holds one file for each result that has reached the project folder, unlike madeByService, which
 * looks at what the service has produced.
 */
const filesIn = (folder: string, kind: string) => readdirSync(path.join(folder, '.tessary', 'artifacts', kind))
const madeByService = ({ serviceData }: Application) => readdirSync(path.join(serviceData, 'assets'))

describe.each(RUN_PATHS)('on $name', (runPath) => {
  async function startWithNode(label: '图片' | '视频', options?: ApplicationOptions) {
    // The spread replaces whole options, so a `serviceOptions` given here has to repeat those of
    // BRISK, as the second run path does.
    const app = await startApplication({ ...BRISK, ...options })
    await signIn(app)
    const folder = await addProject(app)
    const node = await createNode(app, folder, label)
    await chooseModel(app, label === '图片' ? runPath.pictureModel : runPath.videoModel)
    return { app, folder, node }
  }

  // Counts since the last clearRequests, so suffer gets the number for one mishap, and a test that
  // does not clear gets its total.
  const paidRequests = async (app: Application) => (await controlOf(app).requests(runPath.submit)).length

  /** Presses, and answers a wait for the end of that very run. */
  async function press(app: Application, folder: string, node: CanvasDraftNode) {
    const count = readSavedCanvas(folder, CANVAS).artifactRuns.length
    await startRun(app)
    return async () => {
      await runButtonOf(app).and(app.page.locator('[data-state="retry"], [data-state="regenerate"]')).waitFor()
      const data = await untilNode(folder, node, hasEnded, CANVAS)
      // A successful run adds exactly one entry to the canvas's runs and a failed one adds none,
      // so neither a lost nor a doubled result passes.
      expect(readSavedCanvas(folder, CANVAS).artifactRuns).toHaveLength(count + (data.runStatus === 'done' ? 1 : 0))
      return data
    }
  }

  /** Presses whatever the button offers until the result is there. */
  async function goOn(app: Application, folder: string, node: CanvasDraftNode): Promise<Ending> {
    let ending: Ending = 'anew'
    // The button offers to fetch as long as the old run may still have a result. If the first such
    // press succeeds, the ending is 'fetch'. If two fail and the button then offers a new run,
    // that run must succeed and the ending is 'ruled out'. With no offer to fetch at all it is
    // 'anew'.
    while ((await runButtonOf(app).innerText()).includes('继续获取')) {
      if ((await (await press(app, folder, node))()).runStatus === 'done') return 'fetch'
      ending = 'ruled out'
    }
    expect(await (await press(app, folder, node))()).toMatchObject({ runStatus: 'done' })
    return ending
  }

  async function suffer(app: Application, folder: string, node: CanvasDraftNode, name: MishapName, mishap: Mishap) {
    const service = controlOf(app)
    // The mishap's name serves as the prompt, so the later comparison shows that the prompt
    // survived the disturbance.
    await writePrompt(app, name)
    await untilPriced(app)
    await service.clearRequests()
    if (mishap.submit) await service.addFault({ ...runPath.submit, ...mishap.submit })
    if (mishap.poll) await service.addFault({ ...runPath.poll, ...mishap.poll })
    const untilEnded = await press(app, folder, node)
    if (mishap.meanwhile) {
      // Waits until the task's id is in the saved canvas. Interrupted earlier, the application
      // would have nothing on disk by which to find the task again.
      await untilNode(folder, node, (data) => data.runAsyncTaskId)
      await mishap.meanwhile(app)
      await service.release()
      // After a reload or a new launch the node may not be selected, and the wait for the end
      // needs the run button in its editor.
      if (!(await editorOf(app).isVisible())) await clickNode(app, node)
    }
    const data = await untilEnded()
    const paid = await paidRequests(app)
    // A restarted service has forgotten the one request that was pressed for.
    expect(paid).toBeLessThanOrEqual(name === 'service restarted' ? 0 : 1)
    expect(data.prompt).toBe(name)
    if (data.runStatus === 'done') return 'result'

    await bannerOf(app, node).waitFor()
    await app.screenshot(`generation-fault-${name.replaceAll(' ', '-')}`)
    // Faults still set would also hit the presses that goOn makes, which are expected to succeed.
    await service.clearFaults()
    const ending = await goOn(app, folder, node)
    // Fetching costs nothing, and a new run costs exactly one request: from 1 paid request,
    // 'fetch' stays at 1 while 'anew' and 'ruled out' give 2. The name is compared along with it
    // so that a failure tells which mishap it was.
    expect({ name, paid: await paidRequests(app) }).toEqual({ name, paid: ending === 'fetch' ? paid : paid + 1 })
    return ending
  }

  it.each([
    ['faults of the service', SERVICE_FAULTS, runPath.impatience],
    ['interruptions', INTERRUPTIONS, {}],
  ])('pays only for presses and leaves a way on after %s', async (_group, mishaps, options) => {
    const { app, folder, node } = await startWithNode('图片', options)
    // The mishaps of a group share one application and one node, so each also has to leave the
    // node fit for the next.
    for (const [name, mishap] of Object.entries(mishaps) as [MishapName, Mishap][]) {
      const ending = await suffer(app, folder, node, name, runPath.own?.[name] ?? mishap)
      // A soft check lets the remaining mishaps run after a wrong ending. Flattening turns a
      // single ending into a list, like those with several.
      expect.soft([runPath.endings[name]].flat(), name).toContain(ending)
    }
    // One picture for each mishap, 7 for the faults and 4 for the interruptions, so no result was
    // lost or stored twice.
    expect(filesIn(folder, 'images')).toHaveLength(Object.keys(mishaps).length)
    expect(app.pageErrors).toEqual([])
  })

  it('brings a video home while the user is elsewhere, deletes its node or renames the folder', async () => {
    const { app, folder, node } = await startWithNode('视频')
    const service = controlOf(app)
    const versions = (count: number) => (data: GenerationNodeData) =>
      data.runStatus === 'done' && data.artifactVersions?.length === count

    // Leaves with the task held at the service and its id saved, so that the caller decides where
    // the user is when it finishes.
    async function startHeld(prompt: string): Promise<void> {
      if (!(await editorOf(app).isVisible())) await clickNode(app, node)
      await writePrompt(app, prompt)
      await service.addFault({ ...runPath.submit, ...HELD })
      await startRun(app)
      await untilNode(folder, node, (data) => data.runAsyncTaskId, CANVAS)
    }

    await startHeld('先回来')
    await app.page.getByRole('button', { name: '在“短片”中新建画布' }).click()
    await app.page.getByRole('heading', { name: '画布 2' }).waitFor()
    await canvasShown(app)
    await openCanvas(app, CANVAS)
    // The canvas was left and shown again while the task was held, and still has to receive the
    // result.
    await service.release()
    await untilNode(folder, node, versions(1), CANVAS)

    await startHeld('后回来')
    await openCanvas(app, '画布 2')
    await service.release()
    // Canvas 2 is on screen when the task finishes. The first path stores the file at once; on the
    // other only the service has it until the canvas is opened again.
    const finished = () => (runPath.fetchesWhileAway ? filesIn(folder, 'videos') : madeByService(app))
    await expect.poll(finished).toHaveLength(2)
    await openCanvas(app, CANVAS)
    await untilNode(folder, node, versions(2), CANVAS)

    await startHeld('节点已删除')
    await clickNode(app, node)
    await app.page.keyboard.press('Delete')
    await untilCanvas(folder, ({ nodes }) => nodes.length === 0, CANVAS)
    await service.release()
    await app.page.getByRole('button', { name: '画布资源' }).click()
    await app.page.locator('.artifact-card', { hasText: '待取回' }).waitFor()
    await app.screenshot('generation-retained')
    // The third video is in the folder although its node is gone, and the card among the resources
    // is the way to it.
    expect(filesIn(folder, 'videos')).toHaveLength(3)

    await app.quit()
    const renamed = `${folder}（终稿）`
    // Renamed while the application is stopped. It has to find the project at its new place, and
    // the new run has to be saved there.
    renameSync(folder, renamed)
    await app.launch()
    await openCanvas(app, '画布 2')
    await app.page.getByRole('button', { name: '添加节点' }).click()
    await app.page.getByRole('menuitem', { name: '图片' }).click()
    await chooseModel(app, runPath.pictureModel)
    await writePrompt(app, '改名之后')
    await startRun(app)
    await untilCanvas(renamed, ({ artifactRuns }) => artifactRuns.length === 1, '画布 2')
    // Three videos and one picture for the whole test: neither leaving, deleting nor starting
    // again has paid a second time.
    expect(await paidRequests(app)).toBe(4)
    expect(app.pageErrors).toEqual([])
  })
})
