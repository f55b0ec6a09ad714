import type { SelfTestCase, SelfTestReport } from '#shared/bridge/self-test.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import { type App, createApp } from '../app.ts'
import { createAssistantCanvas } from '../stage/assistant-canvas.ts'
import { localCases } from './local-cases.ts'
import { modelCases } from './model-cases.ts'
import { until } from './until.ts'

// The application tests the assistant's road: on a canvas of its own, through the same session, gateway and save as for
// a user, and without an element on the page.

export type Seat = Awaited<ReturnType<typeof openSeat>>

/** One thing that has to work. Answers what was found; throws when it does not work. */
export interface Case {
  readonly title: string
  readonly run: () => Promise<string>
}

/** Nobody signs in here, and the page keeps no session alive: the main process does that when it needs one. */
const withoutAccount = (settings: PublicDesktopSettings): PublicDesktopSettings => ({
  ...settings,
  cloud: { ...settings.cloud, autoLoginEnabled: false },
})

/** A canvas in a project of its own, with the assistant beside it. */
async function openSeat(app: App) {
  const { bridge, canvases, library, settings, stage } = app
  // There is no drawing to wait for.
  const release = stage.subscribe(() => stage.getSnapshot().shown?.registerSurface(Promise.resolve()))
  const folder = await canvases.chooseFolder()
  if (!folder) throw new Error('没有得到自测项目的文件夹。')
  await canvases.addProject(folder)
  const canvas = await until('画布没有打开。', () => {
    const { shown, entering } = stage.getSnapshot()
    return entering === null && shown
  })
  release()
  const projectKey = await until('没有读到自测项目。', () => library.getSnapshot().projects[0]?.identityKey)
  const assistant = createAssistantCanvas({
    bridge,
    canvas,
    getProjectKey: () => projectKey,
    getModels: createModelCatalog(settings).getSnapshot,
    isShown: () => stage.getSnapshot().shown === canvas,
  })
  assistant.listen()
  return { app, canvas, assistant, projectKey }
}

/** A case needs the ones before it, so the first failure is the last case. */
async function runCases(cases: readonly Case[]): Promise<readonly SelfTestCase[]> {
  const results: SelfTestCase[] = []
  for (const { title, run } of cases) {
    try {
      results.push({ status: 'passed', title, detail: await run() })
    } catch (error) {
      results.push({ status: 'failed', title, detail: errorMessage(error, '原因未知。') })
      break
    }
  }
  return results
}

export async function runSelfTest(
  bridge: DesktopBridge,
  storage: Storage,
  mode: SelfTestReport['mode'],
): Promise<SelfTestReport> {
  let seat: Seat | undefined
  const getSeat = () => seat!
  const { settings } = await bridge.getSettings()
  const cases: readonly Case[] = [
    {
      title: '新建并保存画布',
      async run() {
        seat = await openSeat(createApp(bridge, storage, withoutAccount(settings)))
        if (!(await seat.canvas.saveAll())) throw new Error('画布没有保存成功。')
        return '画布已写入自测项目。'
      },
    },
    ...localCases(getSeat),
    ...(mode === 'model' ? modelCases(getSeat) : []),
  ]
  const results = await runCases(cases)
  const failed = results.filter(({ status }) => status === 'failed').length
  const summary =
    failed === 0 ? `全部 ${results.length} 项通过。` : `${cases.length} 项中第 ${results.length} 项没有通过。`
  return { mode, summary, failed, cases: results }
}
