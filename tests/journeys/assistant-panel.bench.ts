/*
 * Measures whether the assistant panel stays cheap as its conversation grows, and whether a
 * streaming answer slows the canvas beside it. For the first, it builds the panel's test page,
 * opens it with 5 and with 500 messages and compares the script time of typing and of streamed
 * text. For the second, it starts the application, pans over a canvas of 200 nodes and compares
 * the frames with the assistant at rest and at work. Both parts drop a warm-up round and give the
 * smaller or quieter case as the baseline.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { type CDPSession, chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { findBrowser } from '#desktop/browser/find-browser.ts'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import type { Benchmark, Figure } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { PROJECT_ROOT } from '../../tools/setup/project.js'
import { type Application, type Keeper, startApplication } from '../support/application.ts'
import { canvasPoint } from '../support/canvas.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

const ROUNDS = 4
/**
 * Nine characters six times over make 54, which is the number of keys in a typing round and the
 * length of the text in each node of the panned canvas.
 */
const SENTENCE = '把第三镜改成黄昏，'.repeat(6)

/** One second of an answer as the page reads it: ten reads, each with a little more. */
const STREAM_A_SECOND = `(async () => {
  const { mainPublicReply } = runtime.getState().runs['run-2']
  const start = (window.written ?? 100)
  for (let read = 1; read <= 10; read++) {
    const text = mainPublicReply.text.repeat(3).slice(0, start + read * 30)
    runtime.changeRun('thread-1', 'run-2', { mainPublicReply: { ...mainPublicReply, text } })
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  window.written = start + 300
})()`

async function buildStates(): Promise<string> {
  const outDir = mkdtempSync(path.join(tmpdir(), 'assistant-panel-'))
  // The relative base lets the page open from a `file:` address, and the production setting keeps
  // the development checks of libraries out of the measured time.
  await build({
    configFile: false,
    root: path.join(PROJECT_ROOT, 'src/pages/app/assistant/testing'),
    base: './',
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { outDir, modulePreload: false },
  })
  return outDir
}

/** The panel with so many messages, all of them read. */
async function openPanel(page: Page, folder: string, messages: number): Promise<CDPSession> {
  await page.goto(`${pathToFileURL(path.join(folder, 'index.html')).href}?state=streaming&messages=${messages}`)
  await page.locator('.chat-turn').last().waitFor()
  // Goes on until the thread has nothing earlier left; otherwise the panel could hold fewer
  // messages than the address asks for, and the comparison would mean little.
  await page.evaluate(`(async () => {
    const { getSnapshot, loadEarlier } = assistant.conversation
    while (getSnapshot().thread.hasEarlier) await loadEarlier()
  })()`)
  await page.waitForTimeout(1500)
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  return session
}

/**
 * `ScriptDuration` is a running total in seconds, so the difference of two readings, times 1000,
 * is the JavaScript time of `work` in milliseconds. Time spent merely waiting is not in it, which
 * is why the pauses in the streamed second do not count. The session needs `Performance.enable`
 * first, which `openPanel` has sent.
 */
async function scriptTime(session: CDPSession, work: () => Promise<unknown>): Promise<number> {
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'ScriptDuration')!.value
  }
  const before = await read()
  await work()
  return (await read()) - before
}

const PAN_ROUNDS = 4
const PAN_MS = 2500
const NODES = 200

function writeCanvas(folder: string): void {
  // A grid of 20 columns and 10 rows, 400 apart: node 25 stands at x 2000, y 400. At scale 0.3 the
  // columns spread over some 2400 pixels, more than the window's 1500, so panning brings nodes in
  // and out of view.
  const nodes = Array.from({ length: NODES }, (_, index) =>
    testNode('text', `n${index}`, {
      x: (index % 20) * 400,
      y: Math.floor(index / 20) * 400,
      data: { text: SENTENCE },
    }),
  )
  const canvas = testCanvas('pan', { v2Canvas: testDraft({ nodes, edges: [], viewport: { x: 0, y: 0, scale: 0.3 } }) })
  writeFileSync(path.join(folder, 'pan.kelpflow.json'), JSON.stringify(canvas))
}

/** The length of every frame while the user pans to and fro, in milliseconds. */
async function panFrames({ page }: Application): Promise<number[]> {
  await page.evaluate(() => {
    const times: number[] = []
    Object.assign(window, { frameTimes: times })
    // `push` returns the new length, so its comparison is true and merely joins the two steps. The
    // loop ends when `frameTimes` is gone from `window`.
    const note = (time: number) => times.push(time) > 0 && 'frameTimes' in window && requestAnimationFrame(note)
    requestAnimationFrame(note)
  })
  const startedAt = performance.now()
  for (let step = 0; performance.now() - startedAt < PAN_MS; step += 1) {
    // Thirty steps of 24 go one way and thirty come back, so the view strays by no more than 720
    // from where this pan began, however long it lasts.
    await page.mouse.wheel(step % 60 < 30 ? 24 : -24, 0)
    await pause(16)
  }
  const times = await page.evaluate(() => {
    const holder = window as unknown as { frameTimes?: number[] }
    const { frameTimes = [] } = holder
    // Deleting the list also stops the frame loop; left in place, it would run on into the next
    // measurement.
    delete holder.frameTimes
    return frameTimes
  })
  // After `slice(1)` the index lags by one and points at the frame before: times of 100, 116 and
  // 150 give lengths of 16 and 34.
  return times.slice(1).map((time, index) => time - times[index]!)
}

/** In the built application: the same pan with the panel at rest and while an answer of 100 pieces a second comes in. */
async function measurePan(): Promise<Figure[]> {
  const releases: Parameters<Keeper>[0][] = []
  try {
    const screen = { width: 1500, height: 920 }
    // Each release goes to the front of the list, so the `finally` block undoes things in the
    // reverse of their order, also when the start fails halfway.
    const app = await startApplication({ screen, assistant: true }, (release) => releases.unshift(release))
    await signIn(app)
    writeCanvas(app.folder('短片'))
    await addProject(app)
    await openCanvas(app, 'pan')
    const panel = app.page.getByRole('complementary', { name: '助手' })
    const stop = panel.getByRole('button', { name: '停止任务', exact: true })
    const over = await canvasPoint(app, 0.5, 0.5)
    const [quiet, streaming]: [number[], number[]] = [[], []]
    // The first round only warms up.
    for (let round = 0; round <= PAN_ROUNDS; round += 1) {
      // The wheel acts where the pointer is, and the click on the stop button has left it over the
      // panel in the round before.
      await app.page.mouse.move(over.x, over.y)
      const before = await panFrames(app)
      // An answer of 250 times 56 characters, two at a time, makes 7000 pieces; with 10 ms between
      // them it lasts about 70 seconds, far beyond a pan of 2.5. The script has to be set before
      // the message is sent.
      await controlOf(app).script([{ answer: `${SENTENCE}\n\n`.repeat(250), pieceLength: 2, pauseMs: 10 }])
      await panel.locator('textarea').fill(`第 ${round} 版`)
      await panel.locator('textarea').press('Enter')
      await panel.locator('.chat-turn').last().getByText(SENTENCE.slice(0, 8)).first().waitFor()
      await app.page.mouse.move(over.x, over.y)
      const during = await panFrames(app)
      // If the stop button has gone, some of the frames were taken without a stream and would
      // flatter the result, so the measurement fails instead.
      if ((await stop.count()) === 0) throw new Error('The answer was over before the pan.')
      await stop.click()
      await stop.waitFor({ state: 'detached' })
      if (round === 0) continue
      quiet.push(...before)
      streaming.push(...during)
    }
    const mean = (frames: readonly number[]) => frames.reduce((sum, each) => sum + each, 0) / frames.length
    const name = 'a pan frame while an answer streams, against a quiet one'
    return [
      { name, value: mean(streaming), baseline: mean(quiet), limit: 1.5 },
      { name: `${name}: the longest`, value: Math.max(...streaming), baseline: Math.max(...quiet), limit: 1.5 },
    ]
  } finally {
    for (const release of releases) await release()
  }
}

const benchmark: Benchmark = async () => {
  const folder = await buildStates()
  // The built page loads its script as a module, which Chromium refuses from a `file:` address
  // without this flag.
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--allow-file-access-from-files'],
  })
  try {
    // The order matters: index 0 is the page with 5 messages and becomes the baseline, index 1 the
    // page with 500 and becomes the value.
    const pages = await Promise.all([5, 500].map(async (messages) => ({ messages, page: await browser.newPage() })))
    const panels = []
    for (const { messages, page } of pages) panels.push({ page, session: await openPanel(page, folder, messages) })
    const [typing, streaming] = [
      [0, 0],
      [0, 0],
    ]
    // In turn, so that what else the machine does weighs on both alike; the first round only warms up.
    for (let round = 0; round <= ROUNDS; round += 1) {
      for (const [index, { page, session }] of panels.entries()) {
        // Both pages live in one browser, which may slow the one in the background, and inserted
        // text goes to the focused element.
        await page.bringToFront()
        await page.locator('textarea').focus()
        const typed = await scriptTime(session, async () => {
          for (const character of SENTENCE) await page.keyboard.insertText(character)
        })
        // The page keeps the length reached in `window.written`, so the text grows from round to
        // round: the first call goes from 130 to 400 characters, the next from 430 to 700.
        const streamed = await scriptTime(session, () => page.evaluate(STREAM_A_SECOND))
        if (round === 0) continue
        // Adds one round's share of the mean. Four rounds of 108 ms for 54 keys add 0.5 each and
        // end at 2 ms a key.
        typing[index]! += typed / ROUNDS / SENTENCE.length
        streaming[index]! += streamed / ROUNDS
      }
    }
    return [
      { name: 'a key in the composer, 500 messages against 5', value: typing[1]!, baseline: typing[0]!, limit: 1.5 },
      {
        name: 'a second of a streamed answer, 500 messages against 5',
        value: streaming[1]!,
        baseline: streaming[0]!,
        limit: 1.5,
      },
      ...(await measurePan()),
    ]
  } finally {
    await browser.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
export default benchmark
