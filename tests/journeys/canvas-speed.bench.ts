/*
 * Measures how long the built application keeps its page busy on canvases of 5,000 and 20,000
 * nodes, and what the browser uses while one node generates. The benchmark writes its canvas files
 * into the project folder before the project is added, then drives the page with mouse and
 * keyboard. Task and script figures come from a browser trace cut down to the page's own thread.
 * Complete openings are timed by marks in the page instead, in turn with a bare scene graph that
 * is given the same file.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Browser } from 'playwright-core'
import sharp from 'sharp'
import { build, type Rolldown } from 'vite'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { median, type Benchmark, type Figure } from '#shared/kit/benchmark.ts'
import { testDraft, testEdge, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { pause } from '#shared/kit/waiting.ts'
import { PROJECT_ROOT } from '../../tools/setup/project.js'
import { type Application, type Keeper, startApplication } from '../support/application.ts'
import { canvasPoint, createNode, drag, readSavedCanvas } from '../support/canvas.ts'
import { chooseModel, runButtonOf, untilPriced, writePrompt } from '../support/generation.ts'
import { FIRST_PATH } from '../support/studio.ts'
import { until } from '../support/until.ts'
import { addProject, openCanvas, signIn, untilSaved } from '../support/user.ts'

// What a user feels in the built application: real input on a canvas file, every task of the page counted.

const CELL = { width: 560, height: 400 }
const PICTURES = 24
const PROSE = '清晨六点，雾还没有散。镜头从湖面缓缓升起，越过一片金黄的芦苇，远处的雪山被第一缕阳光点亮。'.repeat(4)
const START_ZOOM = 0.15
/** So far out that the marquee reaches 500 nodes. */
const PASTED = { columns: 25, rows: 20, zoom: 0.08 }
const MANY_ORIGIN = { x: 80, y: 60 }
const MOVES = 40
const WAITING_MS = 5000
const OPENINGS = 3
const BARE_OPENING = 'src/pages/canvas/engine/benchmark/bare-opening.ts'

/**
 * Without `move` the drag of all nodes is not measured at that size: measureMany returns once the
 * paste is done.
 */
interface Limits {
  readonly opening: number
  readonly zoom: number
  readonly save: number
  readonly paste: number
  readonly move?: number
}

/** In milliseconds. */
const LIMITS: Readonly<Record<number, Limits>> = {
  5000: { opening: 100, zoom: 50, save: 16, paste: 100, move: 33 },
  20_000: { opening: 250, zoom: 50, save: 50, paste: 250 },
}

async function writePictures(folder: string): Promise<string[]> {
  return Promise.all(
    Array.from({ length: PICTURES }, async (_, index) => {
      const file = path.join(folder, `picture-${index}.jpg`)
      const background = { r: 10 * index, g: 120, b: 250 - 10 * index }
      await sharp({ create: { width: 1024, height: 576, channels: 3, background } }).toFile(file)
      return file
    }),
  )
}

/** Texts and pictures in turn, with a link from each node to the next of its row. */
function writeCanvas(
  folder: string,
  id: string,
  count: number,
  pictures: readonly string[],
  viewport: CanvasDraft['viewport'] = { x: -600, y: -400, scale: START_ZOOM },
): void {
  // As near to a square as whole columns allow: 5,000 nodes give 71 columns, 20,000 give 142. Rows
  // fill first, so node 71 of 5,000 lies at x 0, y 400.
  const columns = Math.ceil(Math.sqrt(count))
  const nodes = Array.from({ length: count }, (_, index): CanvasDraftNode => {
    const place = { x: (index % columns) * CELL.width, y: Math.floor(index / columns) * CELL.height }
    if (index % 2 === 0) return testNode('text', `n${index}`, { ...place, data: { text: PROSE } })
    const filePath = pictures[index % pictures.length]!
    return testNode('material', `n${index}`, { ...place, data: { filePath, fileName: path.basename(filePath) } })
  })
  // The end of a row and the very last node get no link. With 71 columns, index 70 gives 71 % 71 =
  // 0 and is left out, since n71 starts the next row.
  const edges = nodes.flatMap((node, index) =>
    (index + 1) % columns > 0 && index + 1 < count ? testEdge(node.id, `n${index + 1}`) : [],
  )
  const canvas = testCanvas(id, { v2Canvas: testDraft({ nodes, edges, viewport }) })
  writeFileSync(path.join(folder, `${id}.kelpflow.json`), JSON.stringify(canvas))
}

function readCanvasFile(folder: string, id: string): CanvasDraft {
  const file = readFileSync(path.join(folder, `${id}.kelpflow.json`), 'utf8')
  return (JSON.parse(file) as { draft: { v2Canvas: CanvasDraft } }).draft.v2Canvas
}

interface TraceEvent {
  readonly name: string
  readonly pid: number
  readonly tid: number
  readonly ts: number
  readonly dur?: number
  /** On the thread's own clock, which stands still while other programs have the processor. */
  readonly tdur?: number
}

/** What the page's thread does while `work` runs. */
async function trace(
  { page }: Application,
  browser: Browser,
  work: () => Promise<unknown>,
  category = 'toplevel',
): Promise<TraceEvent[]> {
  await browser.startTracing(page, { categories: [category, 'blink.user_timing'] })
  // Serves only to find the page's thread: the mark's event carries the pid and tid by which all
  // other threads are dropped. Its category has to be traced too, or there would be nothing to
  // find.
  await page.evaluate(() => performance.mark('canvas-speed'))
  await work()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
  const mark = traceEvents.find(({ name }) => name === 'canvas-speed')!
  return traceEvents.filter(({ pid, tid }) => pid === mark.pid && tid === mark.tid)
}

/**
 * Trace times are in microseconds, so 33,000 becomes 33 ms. The thread's clock is preferred where
 * the event has it.
 */
const millisecondsOf = ({ tdur, dur = 0 }: TraceEvent) => (tdur ?? dur) / 1000

async function longestTask(app: Application, browser: Browser, work: () => Promise<unknown>): Promise<number> {
  const tasks = (await trace(app, browser, work)).filter(({ name }) => name.endsWith('RunTask'))
  return Math.max(...tasks.map(millisecondsOf))
}

/** All script together; a function that another one calls belongs to that one. */
async function scriptTime(app: Application, browser: Browser, work: () => Promise<unknown>): Promise<number> {
  const events = await trace(app, browser, work, 'devtools.timeline')
  const calls = events.filter(({ name }) => name === 'FunctionCall').toSorted((x, y) => x.ts - y.ts)
  let [sum, end] = [0, 0]
  for (const call of calls) {
    // In order of start, an outer call comes before those inside it. A call from 0 to 100 sets
    // `end` to 100, so one starting at 20 is skipped and one starting at 100 counts.
    if (call.ts < end) continue
    sum += millisecondsOf(call)
    // Needs `dur`, which is on the same clock as `ts`; the thread's own length can be shorter, and
    // inner calls would then count twice.
    end = call.ts + (call.dur ?? 0)
  }
  return sum
}

/** From the click in the sidebar until every visible card and picture is on the screen. */
async function timeOpening(app: Application, title: string): Promise<number> {
  const { page } = app
  await page.evaluate(() => {
    // Old marks must go first, or the wait below would end at once on the `canvas-complete` of an
    // earlier opening. The listener captures on the window, so the start is marked before handlers
    // further down the page begin their work.
    performance.clearMarks()
    addEventListener('click', () => performance.mark('canvas-wanted'), { capture: true, once: true })
  })
  await openCanvas(app, title)
  const complete = await page.waitForFunction(() => {
    const [end] = performance.getEntriesByName('canvas-complete')
    // Undefined keeps the wait going until the page has set its mark. Both times are the page's
    // own, so the delay of polling does not enter the result.
    return end && end.startTime - performance.getEntriesByName('canvas-wanted')[0]!.startTime
  })
  return Number(await complete.jsonValue())
}

/** The scene graph alone, in the same page. */
async function prepareBareOpening({
  page,
}: Application): Promise<(file: string, pictures: readonly string[]) => Promise<number>> {
  const lib = { entry: path.join(PROJECT_ROOT, BARE_OPENING), formats: ['iife' as const], name: 'bareOpening' }
  const options = {
    configFile: false,
    root: PROJECT_ROOT,
    logLevel: 'error',
    build: { lib, write: false, rolldownOptions: { checks: { pluginTimings: false } } },
  } as const
  const [output] = (await build(options)) as Rolldown.RolldownOutput[]
  const session = await page.context().newCDPSession(page)
  const evaluate = (expression: string) => session.send('Runtime.evaluate', { expression, awaitPromise: true })
  await evaluate(output!.output[0].code)
  // The script is evaluated once and its global used in every round, so the page must not be
  // reloaded in between.
  return async (file, pictures) => {
    const { result, exceptionDetails } = await evaluate(
      `bareOpening.openBare(${JSON.stringify(file)}, ${JSON.stringify(pictures)})`,
    )
    // The protocol answers normally even when the evaluated code throws, so the failure has to be
    // raised here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return Number(result.value)
  }
}

/** In turn, so that whatever else the machine does slows both alike. */
async function measureOpenings(
  app: Application,
  folder: string,
  pictures: readonly string[],
  counts: readonly number[],
): Promise<Figure[]> {
  const openBare = await prepareBareOpening(app)
  const figures: Figure[] = []
  for (const count of counts) {
    const title = `speed-${count}`
    const [own, bare]: [number[], number[]] = [[], []]
    for (let round = 0; round < OPENINGS; round += 1) {
      // Going back to the two-node canvas makes each timed opening a real change of canvas. The
      // pauses keep the work of one step out of the next one's time.
      await openCanvas(app, 'speed-0')
      await pause(1000)
      bare.push(await openBare(path.join(folder, `${title}.kelpflow.json`), pictures))
      await pause(500)
      own.push(await timeOpening(app, title))
    }
    const name = `opening, ${count.toLocaleString('en')} nodes: complete picture, against a bare scene graph`
    figures.push({ name, value: median(own), baseline: median(bare), limit: 1.5 })
  }
  return figures
}

async function measureCanvas(app: Application, browser: Browser, folder: string, count: number): Promise<Figure[]> {
  const { page } = app
  const limits = LIMITS[count]!
  const title = `speed-${count}`
  const file = path.join(folder, `${title}.kelpflow.json`)
  const figures: Figure[] = []
  // The budget in milliseconds goes in as the baseline with a factor of 1, the same form as a
  // comparison of two measurements.
  const longest = async (name: string, limit: number, work: () => Promise<unknown>) => {
    const value = await longestTask(app, browser, work)
    const nodes = `${count.toLocaleString('en')} nodes`
    figures.push({ name: `${name}, ${nodes}: longest task`, value, baseline: limit, limit: 1 })
  }

  await longest('opening', limits.opening, async () => {
    await openCanvas(app, title)
    await pause(1500)
  })
  const centre = await canvasPoint(app, 0.5, 0.5)
  // Wheel input goes to what lies under the pointer, so it has to rest on the canvas before the
  // scroll and the zoom.
  await page.mouse.move(centre.x, centre.y)
  await longest('a save after a small edit', limits.save, async () => {
    // Read before the scroll: afterwards it could already be the time of the new save, and the
    // wait would not end.
    const before = statSync(file).mtimeMs
    await page.mouse.wheel(0, 40)
    await until('the saved file', () => statSync(file).mtimeMs > before)
    await untilSaved(app)
    await pause(200)
  })
  await longest('zoom from 15 % to 100 %', limits.zoom, async () => {
    await page.keyboard.down('Control')
    for (let notch = 0; notch < 42; notch += 1) {
      await page.mouse.wheel(0, -5)
      await pause(30)
    }
    await page.keyboard.up('Control')
    await pause(1000)
  })
  return figures
}

/** Copies 500 nodes under a marquee and pastes them beside; then drags all nodes of the canvas at once. */
async function measureMany(app: Application, browser: Browser, folder: string, count: number): Promise<Figure[]> {
  const { page } = app
  const limits = LIMITS[count]!
  const name = count.toLocaleString('en')
  const savedCount = () => readCanvasFile(folder, `many-${count}`).nodes.length
  const { x, y } = (await page.locator('.canvas-v3-root').boundingBox())!
  // Turns a grid position into a screen point, using the origin and zoom written into the `many`
  // files. Cell 10.3, 10.3 lies 541.44 px right of the canvas's corner and 389.6 px below it.
  const atCell = (column: number, row: number) => ({
    x: x + MANY_ORIGIN.x + column * CELL.width * PASTED.zoom,
    y: y + MANY_ORIGIN.y + row * CELL.height * PASTED.zoom,
  })
  // Ends a tenth of a cell before column 25 and row 20, so the marquee touches columns 0 to 24 and
  // rows 0 to 19: 25 * 20 = 500 nodes.
  await drag(app, atCell(-0.1, -0.1), atCell(PASTED.columns - 0.1, PASTED.rows - 0.1))
  await page.keyboard.press('Control+c')
  const pasting = await longestTask(app, browser, async () => {
    await page.keyboard.press('Control+v')
    await pause(1500)
  })
  // The figure counts only if the paste really happened: a canvas of 5,000 must be saved with
  // 5,500 nodes.
  await until('the pasted nodes', () => savedCount() === count + PASTED.columns * PASTED.rows)
  const figures: Figure[] = [
    {
      name: `pasting 500 nodes, ${name} nodes: longest task`,
      value: pasting,
      baseline: limits.paste,
      limit: 1,
    },
  ]
  if (!limits.move) return figures
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+a')
  const from = atCell(10.3, 10.3)
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  // The first small move gets the drag under way before the trace begins, so its start is not
  // spread over the measured moves.
  await page.mouse.move(from.x + 8, from.y + 8)
  await pause(500)
  const moving = await scriptTime(app, browser, async () => {
    for (let move = 1; move <= MOVES; move += 1) {
      await page.mouse.move(from.x + 8 + 3 * move, from.y + 8 + 2 * move)
      // A frame after each move keeps the browser from merging several moves into one. The last of
      // the 40 ends 8 + 120 = 128 px across and 88 px down from the start.
      await page.evaluate(() => new Promise(requestAnimationFrame))
    }
  })
  await page.mouse.up()
  return [
    ...figures,
    {
      name: `moving all nodes, ${name} nodes: script for each move`,
      value: moving / MOVES,
      baseline: limits.move,
      limit: 1,
    },
  ]
}

/** What the browser's processes take while one node generates and nobody touches anything. */
async function measureWaiting(app: Application, browser: Browser): Promise<Figure> {
  const folder = await addProject(app, '等待')
  await createNode(app, folder, FIRST_PATH.picture.label)
  await chooseModel(app, FIRST_PATH.picture.model)
  await writePrompt(app, '雾中的湖')
  await untilPriced(app)
  await runButtonOf(app).click()
  await until('the running node', () => readSavedCanvas(folder).nodes.some(({ data }) => 'runStatus' in data))
  await pause(3000)
  const session = await browser.newBrowserCDPSession()
  const cpuSeconds = async () =>
    (await session.send('SystemInfo.getProcessInfo')).processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
  // Both readings take processor time first and the clock right after, so the two spans match.
  // Half a second of processor time in 5,000 ms gives 1000 * 0.5 / 5000 = 0.1 cores.
  const [before, startedAt] = [await cpuSeconds(), performance.now()]
  await pause(WAITING_MS)
  const cores = (1000 * ((await cpuSeconds()) - before)) / (performance.now() - startedAt)
  return { name: 'one running node, against one processor core', value: cores, baseline: 1, limit: 1, unit: 'cores' }
}

const benchmark: Benchmark = async () => {
  // Filled while the application starts, newest first, so `finally` undoes things in reverse
  // order, even after a start that failed halfway.
  const releases: Parameters<Keeper>[0][] = []
  try {
    // Tasks of 60 seconds outlast the 3 seconds of settling and 5 of measuring in measureWaiting,
    // so the node is still running at the end.
    const app = await startApplication({ motion: true, serviceOptions: ['--task-ms', '60000'] }, (release) =>
      releases.unshift(release),
    )
    const browser = app.page.context().browser()!
    await signIn(app)
    const folder = app.folder('短片')
    const pictures = await writePictures(folder)
    writeCanvas(folder, 'speed-0', 2, pictures)
    const counts = Object.keys(LIMITS).map(Number)
    for (const count of counts) {
      writeCanvas(folder, `speed-${count}`, count, pictures)
      writeCanvas(folder, `many-${count}`, count, pictures, { ...MANY_ORIGIN, scale: PASTED.zoom })
    }
    await addProject(app)
    const figures: Figure[] = []
    for (const count of counts) {
      await openCanvas(app, 'speed-0')
      figures.push(...(await measureCanvas(app, browser, folder, count)))
      await openCanvas(app, `many-${count}`)
      figures.push(...(await measureMany(app, browser, folder, count)))
    }
    figures.push(...(await measureOpenings(app, folder, pictures, counts)))
    return [...figures, await measureWaiting(app, browser)]
  } finally {
    for (const release of releases) await release()
  }
}

export default benchmark
