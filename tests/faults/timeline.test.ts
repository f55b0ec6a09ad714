/*
 * Lets the assistant carry out one scripted task on a canvas and reads the diagnostics that this
 * leaves on disk, for a project and for a personal canvas. The assistant is first seated on the
 * canvas, then a message is sent, and the canvas is saved once the run has ended. The timeline has
 * to name every expected stage while holding none of the text that was written or the canvas's id.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { AssistantDiagnosticsTimeline } from '#main/diagnostics/timeline/types.ts'
import { createAssistantPlace } from '#pages/app/assistant/place.ts'
import { createAssistantCanvas } from '#pages/app/stage/assistant-canvas.ts'
import type { ShownCanvas } from '#pages/app/stage/shown-canvas.ts'
import { attachDiagnosticActivityRecorder } from '#pages/canvas/features/tools/diagnostics/activity-recorder.ts'
import { createModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import { type HeadlessApplication, startHeadless } from '../support/headless/application.ts'
import { addProject, createPersonalCanvas, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

async function seatAssistant({ page }: HeadlessApplication, canvas: ShownCanvas): Promise<void> {
  const { assistant, bridge, library, settings, stage } = page
  const isPersonal = canvas.identity.storageKind === 'personal'
  const readKey = () => library.getSnapshot().projects[0]?.identityKey
  // A personal canvas goes with an empty key. For a project the key is awaited, since the
  // library's snapshot may not list the project yet; the first entry will do because the test adds
  // only one.
  const projectKey = isPersonal ? '' : await until('the key of the project', readKey)
  const seat = createAssistantCanvas({
    bridge,
    canvas,
    getProjectKey: () => projectKey,
    getModels: createModelCatalog(settings).getSnapshot,
    isShown: () => stage.getSnapshot().shown === canvas,
  })
  // The seat listens before the conversation is shown, and the function returns only when that is
  // ready, so a caller can type at once.
  seat.listen()
  const { host, undo } = seat
  assistant.conversation.show(createAssistantPlace({ canvas, host, undo, projectKey, getChatCanvas: () => null }))
  await until('the conversation', () => assistant.conversation.getSnapshot().phase === 'ready')
}

it.each<[string, (app: HeadlessApplication) => Promise<ShownCanvas>]>([
  ['project', addProject],
  ['personal', createPersonalCanvas],
])(
  'the timeline of a %s canvas tells of a task, its tools and the saves, and not of their content',
  async (_kind, open) => {
    const app = await startHeadless()
    await signIn(app)
    // Turned on before the canvas is opened, so that its mounting already falls under the setting.
    await app.page.settings.update(() => ({ developerDiagnosticsEnabled: true }))
    const canvas = await open(app)
    const { session, identity } = canvas
    const { stop } = attachDiagnosticActivityRecorder({
      bridge: app.page.bridge,
      scene: session.sceneStore,
      page: new EventTarget(),
    })
    await seatAssistant(app, canvas)
    // The service needs its replies before the message is sent: first a tool call, then the
    // closing answer. The same secret words stand in the tool's arguments and in the user's
    // message, so the search at the end catches a leak from either.
    app.service.script([
      { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'text', title: '新', content: '秘密文字' } }] },
      { answer: '写好了。' },
    ])
    const { conversation, sending } = app.page.assistant
    sending.type('写一段秘密文字')
    await sending.send()
    // An assistant message can be last while its run is still active, so both conditions are
    // needed.
    await until('the answer', () => {
      const { thread } = conversation.getSnapshot()
      return thread?.messages.at(-1)?.role === 'assistant' && thread.activeRunId === null
    })
    await canvas.saveAll()

    const diagnostics = join(identity.rootPath, '.tessary/diagnostics')
    const folder = join(diagnostics, 'safe/timelines')
    // Reads the disk afresh at each call. Before the folder exists, "{}" stands in for the file,
    // which gives no run and no stages, so all thirteen expected ones count as missing and the
    // wait goes on.
    const read = () => {
      const text = existsSync(folder) ? readFileSync(join(folder, readdirSync(folder)[0]!), 'utf8') : '{}'
      const { runs = [], canvasEvents = [] } = JSON.parse(text) as Partial<AssistantDiagnosticsTimeline>
      return { text, run: runs[0], stages: [...(runs[0]?.events ?? []), ...canvasEvents].map(({ stage }) => stage) }
    }
    const expected = [
      'run-start',
      'model-dispatched',
      'model-first-event',
      'model-first-answer',
      'model-terminal',
      'tool-requested',
      'tool-start',
      'tool-result',
      'run-terminal',
      'cloud-diagnostics',
      'canvas-mount',
      'canvas-change',
      'canvas-save',
    ]
    // Checks presence only; neither order nor repetition matters.
    const missing = () => expected.filter((stage) => !(read().stages as string[]).includes(stage))
    await until('the whole timeline', () => missing().length === 0)
    const { text, run } = read()
    expect(run!.terminal).toBe(true)
    expect(run!.events.find(({ stage }) => stage === 'tool-result')).toMatchObject({
      tool: 'canvas_create_draft',
      status: 'completed',
      effectsCommitted: true,
    })
    expect(run!.events.find(({ stage }) => stage === 'cloud-diagnostics')).toMatchObject({ cloudAvailable: true })
    expect(text).not.toMatch(/秘密|写好了/)
    expect(text).not.toContain(identity.canvasId)

    // For developers, the service's own ids stand beside it, until they are cleared.
    const details = join(diagnostics, 'assistant-details')
    expect(readFileSync(join(details, readdirSync(details)[0]!), 'utf8')).toMatch(/"taskId":"model-task-/)
    expect(await app.page.bridge.clearCanvasDiagnostics({})).toEqual({ ok: true })
    // Clearing empties the developers' details but leaves the one timeline file in place.
    expect([readdirSync(details), readdirSync(folder).length]).toEqual([[], 1])
    stop()
  },
)
