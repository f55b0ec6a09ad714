import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { type CDPSession, chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { findBrowser } from '#desktop/browser/find-browser.ts'
import type { Benchmark } from '#shared/kit/benchmark.ts'
import { PROJECT_ROOT } from '../../tools/setup/project.js'

const ROUNDS = 4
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
  await page.evaluate(`(async () => {
    const { getSnapshot, loadEarlier } = assistant.conversation
    while (getSnapshot().thread.hasEarlier) await loadEarlier()
  })()`)
  await page.waitForTimeout(1500)
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  return session
}

async function scriptTime(session: CDPSession, work: () => Promise<unknown>): Promise<number> {
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'ScriptDuration')!.value
  }
  const before = await read()
  await work()
  return (await read()) - before
}

const benchmark: Benchmark = async () => {
  const folder = await buildStates()
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--allow-file-access-from-files'],
  })
  try {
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
        await page.bringToFront()
        await page.locator('textarea').focus()
        const typed = await scriptTime(session, async () => {
          for (const character of SENTENCE) await page.keyboard.insertText(character)
        })
        const streamed = await scriptTime(session, () => page.evaluate(STREAM_A_SECOND))
        if (round === 0) continue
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
    ]
  } finally {
    await browser.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
export default benchmark
