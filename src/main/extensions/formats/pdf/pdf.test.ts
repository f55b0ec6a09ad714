/*
 * Builds small PDFs in memory and passes them through inspecting, splitting and drawing. The pages
 * are made so that a missed rotation, a leftover of another page or a blank letter shows up in
 * sizes, object counts or pixels.
 */
import { PDFDocument, PDFName, rgb } from 'pdf-lib'
import { expect, it } from 'vitest'
import { inspectPages, renderPage } from './read-pdf.ts'
import { splitPage } from './split-pdf.ts'

/**
 * Copies into a buffer of exactly this length, as the given array may be a view of a larger one.
 */
const buffer = (bytes: Uint8Array): ArrayBuffer => new Uint8Array(bytes).buffer

/** A wide page, and a turned one whose upper half is red as it is shown, with a link to the first. */
async function twoPages(): Promise<ArrayBuffer> {
  const file = await PDFDocument.create()
  const first = file.addPage([300, 100])
  first.drawText('SECRET')
  const second = file.addPage([40, 20])
  // A quarter turn clockwise shows the 40 by 20 page as 20 by 40 and brings its left half, the red
  // one, to the top.
  second.node.set(PDFName.of('Rotate'), file.context.obj(90))
  second.drawRectangle({ width: 20, height: 20, color: rgb(1, 0, 0) })
  // Dest and P both refer to pages. A copy that followed Dest would drag the first page along.
  const link = { Type: 'Annot', Subtype: 'Link', Rect: [0, 0, 9, 9], Dest: [first.ref, 'Fit'], P: second.ref }
  second.node.addAnnot(file.context.register(file.context.obj(link)))
  return buffer(await file.save({ useObjectStreams: false }))
}

it('tells the sizes of the pages as they are shown', async () => {
  const { pages } = await inspectPages({ operation: 'pdf-inspect', bytes: await twoPages() })
  expect(pages).toEqual([
    { width: 300, height: 100 },
    { width: 20, height: 40 },
  ])
})

it('splits one page off, with nothing of the others, and draws a part of it', async () => {
  const single = await splitPage({ operation: 'pdf-split', bytes: await twoPages(), page: 2 })
  // The few objects left show that the first page did not come with the second.
  expect((await PDFDocument.load(single.bytes)).context.enumerateIndirectObjects().length).toBeLessThan(8)
  const draw = async (y: number) => {
    // Fractions of the page as shown: y = 0 takes its upper half, y = 0.5 its lower. Those 20 by
    // 20 points go into 2 by 6 pixels, so the two axes scale differently.
    const region = { x: 0, y, width: 1, height: 0.5 }
    const request = { operation: 'pdf-render', page: 1, width: 2, height: 6, region } as const
    // PDF.js may take over the buffer it is given, so each drawing gets a copy.
    const { bytes } = await renderPage({ ...request, bytes: single.bytes.slice(0) })
    return [...new Uint8Array(bytes)]
  }
  // Twelve pixels of opaque red, four bytes each. The lower half must be 48 zeros, which is
  // transparent and not white.
  expect(await draw(0)).toEqual(Array.from({ length: 12 }, () => [255, 0, 0, 255]).flat())
  expect(await draw(0.5)).toEqual(Array.from({ length: 48 }, () => 0))
})

/** Names a font of every Chinese system, and does not hold it. */
async function chineseText(): Promise<ArrayBuffer> {
  const file = await PDFDocument.create()
  const page = file.addPage([100, 100])
  const { context } = file
  const system = { Registry: 'Adobe', Ordering: 'GB1', Supplement: 2 }
  const letters = { Type: 'Font', Subtype: 'CIDFontType0', BaseFont: 'STSong-Light', CIDSystemInfo: system, DW: 1000 }
  const font = {
    Type: 'Font',
    Subtype: 'Type0',
    BaseFont: 'STSong-Light',
    Encoding: 'UniGB-UCS2-H',
    DescendantFonts: [context.register(context.obj(letters))],
  }
  page.node.setFontDictionary(PDFName.of('Song'), context.register(context.obj(font)))
  // The encoding takes two-byte Unicode values, so 9F98 stands for U+9F98. At size 80 the letter
  // fills most of the page.
  page.node.addContentStream(context.register(context.stream('BT /Song 80 Tf 10 20 Td <9F98> Tj ET')))
  return buffer(await file.save())
}

it('draws Chinese text also when its font is not in the file', async () => {
  const request = { operation: 'pdf-render', page: 1, width: 100, height: 100, region: null } as const
  const { bytes } = await renderPage({ ...request, bytes: await chineseText() })
  // Counts the pixels that are more than half opaque by looking at every fourth byte, the alpha.
  // The empty page is transparent and adds none.
  const inked = new Uint8Array(bytes).filter((value, at) => at % 4 === 3 && value > 127).length
  // A frame in place of the letter (龘) would be a tenth of that.
  expect(inked).toBeGreaterThan(1500)
})

it.each([
  ['EDITOR_PDF_UNREADABLE', new Uint8Array(100).buffer, 1],
  ['EDITOR_PDF_PAGE', null, 3],
])('refuses with %s', async (code, broken, page) => {
  // Null selects the good document, which has two pages, so that page 3 is the only thing wrong.
  const given = broken ?? (await twoPages())
  await expect(splitPage({ operation: 'pdf-split', bytes: given.slice(0), page })).rejects.toMatchObject({ code })
  const drawing = { operation: 'pdf-render', bytes: given, page, width: 1, height: 1, region: null } as const
  await expect(renderPage(drawing)).rejects.toMatchObject({ code })
})
