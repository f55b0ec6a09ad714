/*
 * Checks that a task keeps working on its canvas after the user's tab has left it, and that canvas
 * and changes come back intact. The hidden windows run the real page code in this process, over a
 * transport that joins it to the main side's test bridge. `goElsewhere` binds both sides and gives
 * the tests their moves. Most tests hold a model turn, switch the canvas and then release the
 * turn, so that the switch falls at a known point of the task.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { CANVAS_STORAGE_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { until } from '../support/until.ts'
import type { HiddenPageOptions, HostPage, HostWindow } from '#desktop/host.ts'
import { bindBackgroundCanvasApp } from '#main/assistant/loop/background-canvas/background-app.ts'
import type { TestPage } from '#main/application/shell/testing/test-bridge.ts'
import { openBackgroundCanvas } from '#pages/canvas-executor/background-canvas.ts'
import { createPageBridge } from '#pages/bridge/page-bridge.ts'
import type { BackgroundBootstrap } from '#shared/bridge/background-canvas.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import type { PageTransport } from '#shared/bridge/transport.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { GENERATION_CHANNELS } from '#shared/bridge/generation.ts'
import { registerGenerationDelivery } from '#main/generation/delivery/register.ts'
import { ATTEMPT, stagedAsset, TASK } from '#main/generation/delivery/testing.ts'
import { createCanvasWorker } from '#main/storage/projects/canvases/canvas-worker.ts'
import { commitNarrowMutation } from '#main/storage/projects/lifecycle/narrow-mutations.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '#main/storage/projects/testing.ts'
import { defer, pause } from '#shared/kit/waiting.ts'
import { connectGenerating, lake } from './generating-tasks.ts'
import { connectCanvas, type ConnectedCanvas } from './shown-canvas.ts'

/** What a page's script gets of the host. */
function transportOf(page: TestPage, launchArguments: readonly string[]): PageTransport {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  // Replaces the `send` of this page's sender, so that what the main side sends reaches the
  // listeners registered below.
  Object.assign(page.event().sender, {
    send(name: string, payload: unknown) {
      // The round trip through JSON gives each listener a copy of its own, so page and main side
      // share no objects, as across a real process boundary.
      for (const listener of listeners.get(name) ?? []) listener(JSON.parse(JSON.stringify(payload)))
      return true
    },
  })
  return {
    request: (name, ...args) => page.request({ name } as never, ...args),
    send: () => {},
    callSync: (name, ...args) => page.callSync({ name } as never, ...args),
    subscribe(name, listener) {
      // One set per channel. The function returned below removes just this listener and leaves the
      // others of the channel in place.
      const known = listeners.get(name) ?? new Set()
      listeners.set(name, known.add(listener))
      return () => void known.delete(listener)
    },
    pathOfFile: () => '',
    launchArguments,
  }
}

/** Hidden windows whose page runs here. */
function hiddenWindows(
  { app, project, scope, settings, storage }: ConnectedCanvas,
  beforeSave: (canvas: string) => unknown,
) {
  const { root, openPage, registrar, canvasPath } = project
  registrar.handleSync(BRIDGE_OWN_CHANNELS.isTrustedDocument, () => true)
  const opened: HostWindow[] = []

  // Does what the hidden page's script does: it builds the bridge from the launch arguments,
  // fetches the bootstrap, opens the canvas with it and only then reports that it is ready.
  async function run(page: TestPage, launchArguments: readonly string[]) {
    const { tessaryBackgroundCanvas: control, tessaryDesktop } = createPageBridge(transportOf(page, launchArguments))
    const bridge: DesktopBridge = {
      ...tessaryDesktop,
      // Writes the canvas file directly, after the test has had its chance to delay the save.
      async saveProjectCanvas({ payloadPieces }) {
        await beforeSave(payloadPieces.join(''))
        // Asked after the delay and not before it, because the canvas may have changed hands
        // meanwhile. A page that no longer holds it must not overwrite the file, and is told so by
        // `false`.
        if (!app.holdsCanvas(page.event().sender, scope)) return false
        writeFileSync(canvasPath('a'), payloadPieces.join(''))
        // Comes after the write, so that the storage takes up the file as this save has left it.
        storage.refreshAfterSave(page.event(), root)
        return true
      },
    }
    const { bootstrap } = (await control!.bootstrap()) as { readonly bootstrap: BackgroundBootstrap }
    await openBackgroundCanvas(bridge, bootstrap, settings.readSettingsFromDisk() as never)
    await control!.ready()
  }

  function openHidden({ launchArguments = [] }: HiddenPageOptions): HostWindow {
    const page = openPage()
    const { sender } = page.event()
    Object.assign(sender, { setResourcePolicy() {}, setNavigationPolicy() {} })
    const loaded = defer<void>()
    const window = {
      page: sender as HostPage,
      loaded: loaded.promise,
      isDestroyed: sender.isDestroyed,
      destroy: page.destroy,
      on: () => () => {},
    } as unknown as HostWindow
    // Kept in the order of opening, which is the order in which `areClosed` reports.
    opened.push(window)
    // Deferred, so that the caller already has the window when it loads and the page makes its
    // first requests. Nobody awaits the page's run, so its errors are logged here.
    queueMicrotask(() => {
      loaded.resolve()
      run(page, launchArguments).catch((error: unknown) => console.error(error))
    })
    return window
  }
  return { opened, openHidden }
}

/** The main window turns to other canvases, and hidden ones take its place. */
function goElsewhere(canvas: ConnectedCanvas, beforeHiddenSave: (canvas: string) => unknown = () => {}) {
  const { app, project, runtimeStore, storage, tab } = canvas
  const { opened, openHidden } = hiddenWindows(canvas, beforeHiddenSave)
  const root = temporaryFolder()
  // Empty is enough, because the hidden windows here run their page in this process and do not
  // load the file.
  putFile(join(root, 'standalone', 'bridge.js'), '')
  const background = bindBackgroundCanvasApp({
    host: {
      application: { onShutdown: (end: () => void) => onTestFinished(end) } as never,
      windows: { openHidden } as never,
    },
    installation: { root } as never,
    registrar: project.registrar,
    canvasApp: app,
    runtimeStore,
    storage,
    // Makes the test's tab the main window, whose leaving and returning decide when a hidden page
    // is needed.
    getMainWindow: () => ({ page: tab.event().sender, isDestroyed: () => false }) as never,
    allowsResource: () => true,
  })
  /** Says whether a task was at work on either canvas. */
  async function turnTo(id: string, whileLoading: () => unknown = () => {}): Promise<boolean> {
    const place = { storageKind: 'project', rootPath: project.root, workflowFileName: `${id}.kelpflow.json` } as const
    // Has to come before the load, while the tab still has its old canvas. It yields a handoff
    // only if a task is at work, and that handoff is told the activation id as soon as there is
    // one.
    const handoff = await background.beforeLoad(tab.event(), place)
    // Runs while the tab is between two canvases, so that a test can let the task go on at just
    // that moment.
    await whileLoading()
    const activationId = project.load(id)
    handoff?.prepared(activationId)
    const { switchId } = await project.activate(activationId)
    await tab.request(CANVAS_STORAGE_CHANNELS.commit, { switchId })
    return handoff !== undefined
  }
  // Reads the file and not any page's memory, so the tests see what has really been saved. It is
  // canvas `a` throughout, the one the tasks work on.
  const readCanvas = () => JSON.parse(readFileSync(project.canvasPath('a'), 'utf8'))
  const savedNode = (at = 0) => readCanvas().draft.v2Canvas.nodes[at].data
  const leave = () => tab.request(ASSISTANT_CHANNELS.leaveCanvas)
  const { withoutHiddenPage } = background
  return {
    turnTo,
    leave,
    readCanvas,
    savedNode,
    withoutHiddenPage,
    // One entry for each hidden window ever opened, so an empty list means that there was none.
    areClosed: () => opened.map((window) => window.isDestroyed()),
  }
}

/**
 * The script is written before the node's reference is known, so it points at the first node in
 * the result of the earlier search. `find` must therefore come before any call that uses it.
 */
const nodeRef = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
const find = { calls: [{ name: 'canvas_find_nodes', arguments: {} }] }
const append = (text: string) => ({ calls: [{ name: 'canvas_append_text', arguments: { nodeRef, text } }] })

/** From this turn on the model answers `times` of them only after `service.release()`. Waits until one has begun. */
function holdTurns({ service }: ConnectedCanvas, first: number, times = 1) {
  const turns = { method: 'POST', path: '/runtime/v2/model-turns' }
  // Turns count from 1: with `first` 2 and `times` 2, the first turn passes and the second and
  // third are held.
  service.addFault({ ...turns, kind: 'hold-task', skip: first - 1, times })
  // Waits until the log shows a status for the given turn, which stands at `turn - 1` in the list.
  // Without an argument it waits for the first held turn.
  return (turn = first) => until(`turn ${turn}`, () => service.requests(turns)[turn - 1]?.status)
}

it.each([
  ['another canvas', 'b'],
  ['none', null],
])('lets a task go on while the user looks at %s, and hands it over when he comes back', async (_name, next) => {
  const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea.' } })
  const canvas = await connectCanvas(testDraft({ nodes: [sea] }))
  const { service, start } = canvas
  const { areClosed, leave, savedNode, turnTo } = goElsewhere(canvas)
  service.script([find, append(' Blue.'), { answer: 'Done.' }])
  // The first turn finds the node and the second changes it. Holding the second lets the user
  // leave in between, with a reference obtained from the page that was shown.
  const untilHeld = holdTurns(canvas, 2)
  const { completion } = await start('Go on')
  await untilHeld()
  await (next ? turnTo(next) : leave())
  service.release()
  expect(await completion).toMatchObject({ status: 'succeeded' })
  expect(savedNode().text).toBe('A sea. Blue.')
  // The hidden page stays open when the task is over; it closes when the user comes back, as
  // checked below.
  expect(areClosed()).toEqual([false])
  expect(await turnTo('a')).toBe(true)
  expect(areClosed()).toEqual([true])
})

it('opens no hidden page for a canvas that is on its way to the shown one', async () => {
  const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea.' } })
  const canvas = await connectCanvas(testDraft({ nodes: [sea] }))
  const { app, scope, service, start, tab } = canvas
  const { areClosed, savedNode, turnTo } = goElsewhere(canvas)
  service.script([find, append(' Blue.'), { answer: 'Done.' }])
  const untilHeld = holdTurns(canvas, 2)
  const { completion } = await start('Go on')
  await untilHeld()
  await turnTo('b')
  // The turn is released while the canvas belongs to neither page, and the wait gives the task
  // time to ask for it. The task has to wait for the shown page and must not open a hidden one.
  await turnTo('a', () => {
    service.release()
    return pause(1500)
  })
  // Now the shown page holds the canvas again, and the waiting change can go through.
  app.attachVisible(tab.event(), scope, 1)
  expect(await completion).toMatchObject({ status: 'succeeded' })
  // Leaving for `b` opened no window either, because the held turn had asked nothing of the canvas
  // yet.
  expect([savedNode().text, areClosed()]).toEqual(['A sea. Blue.', []])
})

it('lets the user leave a canvas that is too large to be read back', async () => {
  // Nine texts of a million characters each, so the file has more than nine million.
  const nodes = Array.from({ length: 9 }, (_, at) => testNode('text', `n${at}`, { data: { text: 'a'.repeat(1e6) } }))
  const canvas = await connectCanvas(testDraft({ nodes }))
  const { turnTo } = goElsewhere(canvas)
  canvas.service.script([{ answer: 'Done.' }])
  const untilHeld = holdTurns(canvas, 1)
  const { completion } = await canvas.start('Go on')
  await untilHeld()
  // The switch goes through and still reports the task at work. That task can finish, because its
  // only turn is an answer and needs nothing of the canvas.
  expect(await turnTo('b')).toBe(true)
  canvas.service.release()
  expect(await completion).toMatchObject({ status: 'succeeded' })
})

it('goes on from what somebody else has written to the file meanwhile', async () => {
  const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea.' } })
  const canvas = await connectCanvas(testDraft({ nodes: [sea] }))
  const { project, service, start } = canvas
  const { areClosed, savedNode, turnTo } = goElsewhere(canvas)
  service.script([find, append(' Blue.'), append(' Green.'), { answer: 'Done.' }])
  // Holds turns 2 and 3, one for each change. The third turn is asked for only when the first
  // change has its result, so the file can be altered between the two.
  const untilHeld = holdTurns(canvas, 2, 2)
  const { completion } = await start('Go on')
  await untilHeld()
  await turnTo('b')
  service.release()
  // The first change has been saved.
  await untilHeld(3)
  const path = project.canvasPath('a')
  const payload = JSON.parse(readFileSync(path, 'utf8'))
  // Changes the title alone, so that the end shows whether this edit and both of the task's texts
  // have survived.
  payload.draft.v2Canvas.nodes[0].data.title = 'Lake'
  writeFileSync(path, JSON.stringify(payload))
  // Lets the second change begin, which now meets a file that differs from what the hidden page
  // had saved.
  service.release()
  expect(await completion).toMatchObject({ status: 'succeeded' })
  expect(savedNode()).toMatchObject({ title: 'Lake', text: 'A sea. Blue. Green.' })
  // The page that held the outdated canvas was closed, and a second one was opened from the file
  // for the last change.
  expect(areClosed()).toEqual([true, false])
})

it('takes a picture that was started by hand, and a new name, while a hidden page saves the canvas', async () => {
  const sea = testNode('text', 'sea', { data: { title: 'Sea', text: 'A sea.' } })
  // The node already waits for this attempt with this input. The request below names the same two
  // values, which is how the picture finds its place.
  const waiting = { runStatus: 'running', runExecutionKey: ATTEMPT, runInputSignature: 'input' } as const
  const canvas = await connectCanvas(testDraft({ nodes: [sea, testNode('image', 'node', { data: waiting })] }))
  const { project, service, start, storage, tab } = canvas
  const { root, guard, registrar } = project
  const saving = defer<void>()
  // Holds up the first save that contains the task's text for 600 ms and tells the test when it
  // begins. Saves without that text pass at once.
  const { readCanvas, savedNode, turnTo, withoutHiddenPage } = goElsewhere(canvas, async (saved) => {
    if (!saved.includes('Blue')) return
    saving.resolve()
    await pause(600)
  })
  const arrived = defer<void>()
  const delivery = registerGenerationDelivery({
    registrar,
    storage,
    guard,
    withoutHiddenPage,
    assertTrustedFeedbackFrame: () => {},
    pageById: () => undefined,
    async runDesktopNodeExecution(_request, { withRuntimeSubmit }) {
      // Submits at once, but the result waits until the test lets it arrive in the middle of the
      // save.
      await withRuntimeSubmit!(async () => {})
      await arrived.promise
      const assets = [stagedAsset(root, 'image', 'one')]
      return { ok: true, output: '', model: 'Model', taskId: TASK, assets }
    },
    quoteDesktopNodeExecution: async () => ({ ok: false, error: '' }),
    previewDesktopNodePrice: async () => ({ ok: false, error: '' }),
  })
  onTestFinished(delivery.dispose)
  // Not awaited here, since it ends only after `arrived`, which is resolved much further down.
  const generated = tab.request(GENERATION_CHANNELS.runNodeExecution, {
    rootGrantId: storage.authority.currentContextForSender(tab.event().sender)!.grantId,
    node: { id: 'node', nodeView: 'content', kind: 'image' },
    executionIdentity: { executionRequestId: 'request', generationAttemptId: ATTEMPT },
    generationCommitBinding: {
      inputSignature: 'input',
      nodeId: 'node',
      nodeType: 'image',
      workflowScopeKey: `${root}::a`,
    },
  })

  service.script([find, append(' Blue.'), { answer: 'Done.' }])
  const untilHeld = holdTurns(canvas, 2)
  const { completion } = await start('Go on')
  await untilHeld()
  await turnTo('b')
  service.release()
  // From here the hidden page's save is under way, and both the picture and the new name come up
  // against it.
  await saving.promise
  arrived.resolve()
  // Started without waiting, so that the rename, the delivery and the save overlap. All three
  // promises are awaited only afterwards.
  const renamed = commitNarrowMutation(
    { guard, storage, worker: createCanvasWorker(), withoutHiddenPage, isPerformanceMode: false },
    tab.event(),
    'metadata',
    { folderPath: root, workflowFileName: 'a.kelpflow.json', workflowId: 'a', title: 'Ocean' },
  )
  expect(await generated).toMatchObject({ ok: true })
  expect(await completion).toMatchObject({ status: 'succeeded' })
  expect(await renamed).toMatchObject({ ok: true })
  // Polls the file for the picture, so the check does not depend on its being written before the
  // answers above return.
  await until('the picture', () => savedNode(1).runStatus === 'done')
  // Text, picture and title are all in the file, so none of the three writers has undone the work
  // of another.
  expect(savedNode().text).toBe('A sea. Blue.')
  expect(readCanvas().workflow.title).toBe('Ocean')
})

it('brings a paid picture to a canvas that nobody looks at', async () => {
  const canvas = await connectGenerating(testDraft({ nodes: [lake()] }))
  const { savedNode, turnTo } = goElsewhere(canvas)
  canvas.service.script([find, { calls: [{ name: 'canvas_generate', arguments: { nodeRef } }] }, { answer: 'Done.' }])
  const { decide, offered, settled } = await canvas.begin('Paint it')
  // The user leaves with the confirmation still open and approves from the other canvas, so the
  // picture is made and placed while no shown page holds this one.
  await settled()
  await turnTo('b')
  await decide((await offered()).confirmationId, 'approve')
  expect(await settled()).toBe('succeeded')
  // Read from the file, so the picture has not merely reached the hidden page but has been saved.
  expect(savedNode()).toMatchObject({ runStatus: 'done', generatedAsset: { type: 'image' } })
})
