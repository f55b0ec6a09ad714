/*
 * Times how fast a canvas with 200 large pictures opens once the application has made small copies
 * of them. It writes the pictures and two canvases, opens the full one a first time to have the
 * copies made, and waits until they are all in the cache folder. Each round then returns to the
 * empty canvas, decodes the originals directly in the page and opens the full canvas again. The
 * medians of the two times form the figure, so the speed of the machine weighs on both sides.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import sharp from 'sharp'
import { testCanvas } from '#main/storage/projects/testing.ts'
import { testDraft, testNode } from '#shared/canvas/testing.ts'
import { median, type Benchmark } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { type Application, type Keeper, startApplication } from '../support/application.ts'
import { until } from '../support/until.ts'
import { addProject, openCanvas, signIn } from '../support/user.ts'

// A canvas with many large pictures, opened again: how long until the last of them is there.

const PICTURES = 200
const MOTIFS = 10
const SIZE = { width: 2560, height: 1440 }
const COLUMNS = 18
const ROUNDS = 3
/**
 * A pause in reading longer than this counts as the end of an opening, so it has to exceed the
 * gaps between two pictures.
 */
const QUIET_MS = 2500
/** On a busy machine the first opening, which decodes all originals, takes minutes. */
const LONGEST_OPENING_MS = 600_000
/** As many as the canvas decodes at once, to the size that it shows. */
const DECODERS = 6
const SHOWN_WIDTH = 128

async function drawMotif(): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const background = { r: 0, g: 0, b: 0 }
  // Random noise of 80 by 45 is enlarged 32 times in both directions to 2560 by 1440. That gives a
  // picture with detail all over, and a different one at each call.
  const grain = sharp({ create: { width: 80, height: 45, channels: 3, background, noise } })
  const small = await grain.png().toBuffer()
  return sharp(small).resize(SIZE.width, SIZE.height).png({ adaptiveFiltering: true }).toBuffer()
}

/** What follows the end of a PNG is no part of its picture, so a few motifs make files that all differ. */
async function writePictures(folder: string): Promise<string[]> {
  const motifs = await Promise.all(Array.from({ length: MOTIFS }, drawMotif))
  return Array.from({ length: PICTURES }, (_, index) => {
    const file = path.join(folder, `picture-${index}.png`)
    // Each motif serves 20 files: picture 13 has motif 3. The number added at the end makes the
    // bytes differ, so that copies kept by content could not be shared between files.
    writeFileSync(file, Buffer.concat([motifs[index % MOTIFS]!, Buffer.from(`picture ${index}`)]))
    return file
  })
}

function writeCanvas(folder: string, id: string, pictures: readonly string[]): void {
  const nodes = pictures.map((filePath, index) => {
    // Picture 20 stands in the second row at x 1120, y 400. At scale 0.11 the 18 columns and 12
    // rows take about 1110 by 530 pixels, small enough to be seen together. An empty list gives an
    // empty canvas.
    const place = { x: (index % COLUMNS) * 560, y: Math.floor(index / COLUMNS) * 400 }
    return testNode('material', `n${index}`, { ...place, data: { filePath, fileName: path.basename(filePath) } })
  })
  const canvas = testCanvas(id, { v2Canvas: testDraft({ nodes, viewport: { x: 40, y: 40, scale: 0.11 } }) })
  writeFileSync(path.join(folder, `${id}.kelpflow.json`), JSON.stringify(canvas))
}

/** The time from the click to the last file that the page reads for its pictures. */
async function timeOpening(app: Application, title: string): Promise<number> {
  const startedAt = performance.now()
  let lastReadAt = startedAt
  const note = () => void (lastReadAt = performance.now())
  // Listens before the canvas is opened, so that no early read is missed.
  app.page.on('requestfinished', note)
  await openCanvas(app, title)
  await until('the last picture', () => performance.now() - lastReadAt > QUIET_MS, LONGEST_OPENING_MS)
  app.page.off('requestfinished', note)
  // Counts up to the last read and leaves out the quiet wait after it: with the last read at 3
  // seconds the result is 3, though the function returns after 5.5.
  return lastReadAt - startedAt
}

const timeDecoding = ({ page }: Application, pictures: readonly string[]): Promise<number> =>
  page.evaluate(
    async ({ addresses, decoders, width }) => {
      const startedAt = performance.now()
      // The six workers share this one iterator, so an address is handed out once and whoever is
      // free takes the next. An array in its place would have each worker decode everything.
      const rest = addresses.values()
      const read = (address: string) =>
        new Promise<Blob>((resolve, reject) => {
          // `fetch` does not read `file:` addresses in Chromium, whereas `XMLHttpRequest` can
          // where the page is allowed to.
          const request = new XMLHttpRequest()
          request.responseType = 'blob'
          request.onload = () => resolve(request.response as Blob)
          request.onerror = request.onabort = () => reject(new Error(`${address} was not read.`))
          request.open('GET', address)
          request.send()
        })
      const work = async () => {
        // Closing the bitmap frees its memory at once, so the decoded pictures do not pile up.
        // Read and decode follow one another within a worker, which keeps the number under way at
        // six.
        for (const address of rest)
          (await createImageBitmap(await read(address), { resizeWidth: width, resizeQuality: 'medium' })).close()
      }
      await Promise.all(Array.from({ length: decoders }, work))
      return performance.now() - startedAt
    },
    { addresses: pictures.map((file) => `file://${encodeURI(file)}`), decoders: DECODERS, width: SHOWN_WIDTH },
  )

const benchmark: Benchmark = async () => {
  // Filled from the front, so that what was started last is released first.
  const releases: Parameters<Keeper>[0][] = []
  try {
    const app = await startApplication({}, (release) => releases.unshift(release))
    await signIn(app)
    const folder = app.folder('短片')
    const pictures = await writePictures(folder)
    writeCanvas(folder, 'empty', [])
    writeCanvas(folder, 'pictures', pictures)
    await addProject(app)
    await openCanvas(app, 'empty')
    // The time of this opening is dropped; it is here to make the application produce the small
    // copies.
    await timeOpening(app, 'pictures')
    const copies = path.join(app.userData, 'rebuildable-cache-v1', 'canvas-image-thumbnails')
    const countCopies = () =>
      existsSync(copies) ? readdirSync(copies).filter((name) => name.endsWith('.png')).length : 0
    // The rounds must not start before there is a copy for each picture, or they would time the
    // making of the copies too.
    while (countCopies() < PICTURES) await pause(500)
    await pause(1000)
    const [openings, decodings]: [number[], number[]] = [[], []]
    for (let round = 0; round < ROUNDS; round += 1) {
      // Leaves the full canvas, so that opening it is a real change again and the decoding does
      // not compete with its pictures.
      await openCanvas(app, 'empty')
      decodings.push(await timeDecoding(app, pictures))
      openings.push(await timeOpening(app, 'pictures'))
    }
    const name = 'a second opening with 200 large pictures, against decoding them'
    return [{ name, value: median(openings), baseline: median(decodings), limit: 0.5 }]
  } finally {
    for (const release of releases) await release()
  }
}

export default benchmark
