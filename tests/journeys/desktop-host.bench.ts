/*
 * Times the desktop host against a plain browser window and against fixed figures. Cold starts
 * come first, each in a fresh host and a fresh browser. One further host then supplies the page
 * and the picture, which the plain browser loads before the host's own window does. Both run the
 * same script texts, so a difference comes from the way the page is hosted. The last figures are
 * stalls: how long a thread was kept from turning while large values crossed.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import sharp from 'sharp'
import { findBrowser } from '#desktop/browser/find-browser.ts'
import { longestStall, median, medianTime, type Benchmark } from '#shared/kit/benchmark.ts'
import { REMOTE_CONTROL, startBareHost, type BareHost } from '../support/bare-host.ts'

/**
 * Builds the body of an async function as text; work is pasted into the loop and may use round and
 * text. The comparator is needed because sort orders numbers as strings by default. The middle is
 * index 2 of 5 rounds and index 250 of 500.
 */
const medianInPage = (rounds: number, work: string) => `const times = [], text = 'x'.repeat(1024)
  for (let round = 0; round < ${rounds}; round++) {
    const start = performance.now()
    ${work}
    times.push(performance.now() - start)
  }
  return times.sort((a, b) => a - b)[times.length >> 1]`

/**
 * The round in the query gives each load a new address, so a picture already loaded does not
 * answer for the next. decode() settles when the picture is ready to be drawn, not merely fetched.
 */
const LOAD_PICTURE = medianInPage(5, `await Object.assign(new Image(), { src: 'picture.png?' + round }).decode()`)

/** The longest time for which a page does not turn while it sends a large picture. */
const SEND_PICTURE = `const pixels = new Uint8Array(64 << 20).fill(7), turn = new MessageChannel()
  let longest = 0, last = performance.now(), sent = false
  turn.port1.onmessage = () => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
    if (!sent) turn.port2.postMessage(null)
  }
  turn.port2.postMessage(null)
  await bridge.request('measure', pixels)
  sent = true
  return longest`

async function withHost<Outcome>(work: (bare: BareHost) => Promise<Outcome>): Promise<Outcome> {
  const bare = startBareHost()
  return work(bare).finally(bare.dispose)
}

/** The baseline of every figure: the same browser in a window, under an ordinary driver. */
async function withPlainBrowser<Outcome>(url: string, work: (page: Page) => Promise<Outcome>): Promise<Outcome> {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined, headless: false })
  try {
    const page = await browser.newPage()
    await page.goto(url)
    // The timer is set inside a frame callback and so runs after that callback has ended, which
    // lets the frame be painted before work begins.
    await page.evaluate('new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))')
    return await work(page)
  } finally {
    await browser.close()
  }
}

async function timeToFirstFrame(bare: BareHost): Promise<number> {
  // The clock starts at the call to open, after the host object has been made.
  const start = performance.now()
  const window = bare.host.windows.open({
    url: bare.page('First'),
    title: 'First',
    size: { width: 1500, height: 920 },
    frameless: true,
  })
  await new Promise<void>((resolve) => window.on('first-frame', resolve))
  return performance.now() - start
}

const benchmark: Benchmark = async () => {
  const [starts, plainStarts]: [number[], number[]] = [[], []]
  return withHost(async (bare) => {
    const url = bare.page()
    for (let round = 0; round < 3; round += 1) {
      starts.push(await withHost(timeToFirstFrame))
      const start = performance.now()
      // The time is read inside the callback, before the browser closes, so that closing does not
      // count.
      plainStarts.push(await withPlainBrowser(url, async () => performance.now() - start))
    }
    // Random pixels without compression keep the file near its raw size: 4540 × 4540 × 3 is
    // 61,834,800 bytes, the 62 MB named in the result.
    const raw = { width: 4540, height: 4540, channels: 3 } as const
    await sharp(randomBytes(raw.width * raw.height * 3), { raw })
      .png({ compressionLevel: 0 })
      .toFile(join(bare.folder, 'picture.png'))
    const plain = await withPlainBrowser(url, async (page) => {
      await page.exposeFunction('echo', (value: unknown) => value)
      // The measured texts contain await and return, so they need an async function around them.
      const run = (body: string) => page.evaluate<number>(`(async () => { ${body} })()`)
      return { request: await run(medianInPage(500, 'await echo(text)')), picture: await run(LOAD_PICTURE) }
    })

    bare.host.messages.handle('echo', (_event, value) => value)
    // Answers with the length alone, so the bytes travel one way.
    bare.host.messages.handle('measure', (_event, value) => (value as Uint8Array).length)
    const window = await bare.open({ url, bridgeScript: REMOTE_CONTROL })
    const run = async (body: string) => Number(await bare.run(window, body))
    const picture = await run(LOAD_PICTURE)
    const request = await run(medianInPage(500, `await bridge.request('echo', text)`))
    const line = '{"id":"node","text":"画布上的文字"},'
    // The line takes 42 bytes in UTF-8, which gives 476,190.47 copies. repeat() drops the
    // fraction, so the text has 19,999,980 bytes.
    const copies = 20_000_000 / Buffer.byteLength(line)
    const stall = await longestStall(() => run(`await bridge.request('echo', '${line}'.repeat(${copies}))`))
    let pageStall = 0
    // One run yields two figures: the script returns the page's own longest stall, while
    // longestStall watches this process during the same transfer.
    const loopStall = await longestStall(async () => (pageStall = await run(SEND_PICTURE)))
    // The baseline is the same text turned into JSON and back in one blocking step.
    const inOnePiece = await medianTime(3, () => JSON.parse(JSON.stringify(line.repeat(copies))))

    return [
      {
        name: 'host: from a cold start to the first painted page',
        value: median(starts),
        baseline: median(plainStarts),
        limit: 2,
      },
      { name: 'host: request and answer of 1 KB', value: request, baseline: plain.request, limit: 2 },
      { name: 'host: a local picture of 62 MB', value: picture, baseline: plain.picture, limit: 1.2 },
      {
        name: 'host: longest stall while a text of 20 MB goes there and back',
        value: stall,
        baseline: inOnePiece,
        limit: 0.5,
      },
      // Nothing that a user waits behind may take longer.
      { name: 'host: longest stall of a page that sends 64 MiB', value: pageStall, baseline: 100, limit: 1 },
      { name: 'host: longest stall of the main loop that takes them', value: loopStall, baseline: 50, limit: 1 },
    ]
  })
}

export default benchmark
