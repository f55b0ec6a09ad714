/*
 * Measures what a notch of the wheel costs the page in the resource panel, with 5,000 files
 * against 50. For each count it fills a project folder, waits until the thumbnails are recorded,
 * scrolls once unmeasured and then six times measured. The small list is the baseline for both
 * results, the mean and the worst round, so the speed of the machine largely cancels out.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { CDPSession } from 'playwright-core'
import sharp from 'sharp'
import type { Benchmark } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { type Application, type Keeper, startApplication } from '../support/application.ts'
import { until } from '../support/until.ts'
import { addProject, signIn } from '../support/user.ts'

/**
 * The order matters: the costs are later taken apart as the small list first, then the large one.
 */
const COUNTS = [50, 5000] as const
const ROUNDS = 6
/** As far as the shorter list goes. */
const NOTCHES = 24
const THUMBNAILS_MS = 300_000

async function writeFiles(folder: string, count: number): Promise<void> {
  for (let index = 0; index < count; index += 1) {
    // The colours vary with the index: file 300 gets red 44 and green 52. They repeat after 256
    // files.
    const background = { r: index % 256, g: (index * 7) % 256, b: 120 }
    const picture = await sharp({ create: { width: 320, height: 180, channels: 3, background } })
      .png()
      .toBuffer()
    // A hundred files to a folder, so file 250 goes into 第 2 场.
    const scene = path.join(folder, `第 ${Math.floor(index / 100)} 场`)
    mkdirSync(scene, { recursive: true })
    writeFileSync(path.join(scene, `${index}.png`), picture)
  }
}

/** Opens the panel and waits until all of its files have their thumbnails. */
async function openPanel(app: Application, folder: string, count: number): Promise<void> {
  const panel = app.page.getByRole('complementary', { name: '资源' })
  if (!(await panel.isVisible())) await app.page.getByRole('button', { name: '画布资源' }).click()
  await panel.locator('header').getByText(String(count), { exact: true }).waitFor()
  const library = path.join(folder, '.tessary', 'resources', 'library.json')
  // Counts the key in the raw text. Without any match the result is undefined, which equals no
  // count, and the wait goes on.
  const done = () => readFileSync(library, 'utf8').match(/"thumbnailPath"/g)?.length === count
  await until('the thumbnails', done, THUMBNAILS_MS)
  await pause(2000)
  // The wheel acts on what lies under the pointer, so it must rest on the list before scrolling
  // starts.
  await panel.locator('.artifact-card').first().hover()
}

/** What the page works while the list is scrolled down and back, in milliseconds for each notch of the wheel. */
async function scrollCost(app: Application, session: CDPSession): Promise<number> {
  // The metric is a running total in seconds; only the difference between two readings, here in
  // milliseconds, means anything.
  const taskTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  const before = await taskTime()
  // 24 notches down and 24 back up, so the next round starts from the same place. A difference of
  // 96 ms would come to 2 ms a notch.
  for (let notch = 0; notch < 2 * NOTCHES; notch += 1) {
    await app.page.mouse.wheel(0, notch < NOTCHES ? 120 : -120)
    await pause(30)
  }
  await pause(300)
  return ((await taskTime()) - before) / (2 * NOTCHES)
}

const benchmark: Benchmark = async () => {
  const releases: Parameters<Keeper>[0][] = []
  try {
    const screen = { width: 1500, height: 920 }
    // Each release goes to the front, so the last thing started is the first to be released, one
    // at a time, even when the measurement fails.
    const app = await startApplication({ screen, motion: true }, (release) => releases.unshift(release))
    await signIn(app)
    const session = await app.page.context().newCDPSession(app.page)
    // The thread's own time: what else the machine does weighs on neither.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    const costs: number[][] = []
    for (const count of COUNTS) {
      const folder = app.folder(`${count} 个文件`)
      await writeFiles(folder, count)
      await addProject(app, path.basename(folder))
      await openPanel(app, folder, count)
      // The first time only warms up.
      await scrollCost(app, session)
      const rounds: number[] = []
      for (let round = 0; round < ROUNDS; round += 1) rounds.push(await scrollCost(app, session))
      costs.push(rounds)
    }
    const [few, many] = costs as [number[], number[]]
    const mean = (rounds: readonly number[]) => rounds.reduce((sum, each) => sum + each, 0) / rounds.length
    const name = 'a notch of scrolling the panel, 5,000 files against 50'
    return [
      { name, value: mean(many), baseline: mean(few), limit: 1.5 },
      { name: `${name}: the worst round`, value: Math.max(...many), baseline: Math.max(...few), limit: 1.5 },
    ]
  } finally {
    for (const release of releases) await release()
  }
}

export default benchmark
