/*
 * Answers the two requests of a self-test's page and ends the process once the test is over. One
 * request reads a saved canvas and checks a planned change against it; the other hands in the
 * report. A report, a crash of the page and the time limit all lead to `finish`, where the first
 * to arrive decides the result and stops both timers.
 */
import type { HostApplication, HostWindow } from '#desktop/host.ts'
import { type SavedProof, SELF_TEST_CHANNELS } from '#shared/bridge/self-test.ts'
import { orNull } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { type CanvasFileStorage, canvasOf, readSavedCanvas } from '#main/assistant/context/saved-canvas/read-canvas.ts'
import { mutationProof } from '#main/assistant/records/canvas-plans/retained-change.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { SelfTestOptions } from '../shell/launch/launch-options.ts'
import { concludeSelfTest, failedReport } from './failed-report.ts'

/**
 * The failure text for this limit says five minutes in words, so the two have to change together.
 */
const TIME_LIMIT_MS = 300_000
const LOOK_MS = 200

export interface SelfTestNeeds {
  readonly application: Pick<HostApplication, 'exit'>
  readonly registrar: Registrar
  readonly options: SelfTestOptions
  readonly userFolder: string
  readonly storage: CanvasFileStorage
  readonly getMainWindow: () => HostWindow | null
}

/** Only the saved file proves a change. What the page holds or reports proves nothing. */
function readProof(canvas: Parameters<typeof canvasOf>[0], plan: UnknownRecord | undefined): SavedProof {
  const draft = canvasOf(canvas)
  // Without a plan there is nothing to prove: the nodes are still answered, with `isProven` false.
  const isProven =
    plan !== undefined &&
    orNull(() => {
      const intent = plan as unknown as Parameters<typeof mutationProof.verifyReadback>[1]
      return mutationProof.verifyReadback(mutationProof.readDraft(draft, intent), intent)
    }) !== null
  return { nodes: draft.nodes, isProven }
}

/** What the page of a self-test asks for, and the end of the process after its report. */
export function registerSelfTest(needs: SelfTestNeeds): void {
  const { application, registrar, options, userFolder, storage, getMainWindow } = needs
  // A crash can follow a report that is already being concluded; without this flag the second
  // would overwrite the first one's file.
  let isOver = false

  // Uses `limit` and `look`, which are declared further down. That works because `finish` is
  // called from callbacks alone, after both have been set.
  function finish(report: object | null): void {
    if (isOver) return
    isOver = true
    clearTimeout(limit)
    clearInterval(look)
    application.exit(concludeSelfTest(options, userFolder, report))
  }
  const giveUp = (detail: string) => finish(failedReport(options, { title: '自测页面', detail }))
  const limit = setTimeout(() => giveUp('五分钟内没有得到结果。'), TIME_LIMIT_MS)
  // The window is opened after the requests are registered.
  const look = setInterval(() => {
    const window = getMainWindow()
    if (!window) return
    // Stopped before listening, so the crash handler is attached to the window once and not every
    // 200 ms.
    clearInterval(look)
    window.page.on('crashed', () => giveUp('页面意外终止。'))
  }, LOOK_MS)

  registrar.handle(SELF_TEST_CHANNELS.readSelfTestCanvas, (event, request) => {
    const { scope, plan } = asRecord(request)
    // An absent plan has to stay undefined, since `readProof` tells by that whether there is
    // anything to prove.
    const planned = plan === undefined ? undefined : asRecord(plan)
    return readSavedCanvas(storage, event, scope as RunScope, (canvas) => readProof(canvas, planned))
  })
  // A report that is no record becomes null, which is written as such and ends the process with
  // status 1.
  registrar.handle(SELF_TEST_CHANNELS.finishSelfTest, (_event, report) => {
    // The page gets its answer first.
    setImmediate(() => finish(isRecord(report) ? report : null))
  })
}
