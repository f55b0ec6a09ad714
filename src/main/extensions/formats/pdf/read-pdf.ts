/*
 * Reads PDFs with PDF.js, either to tell the size of every page or to draw one page, or a part of
 * it, as RGBA pixels. Both ways go through withDocument, which turns a failed opening into an
 * error code and releases the document whatever happens. Sizes and regions refer to the page after
 * its rotation.
 */
import { createRequire } from 'node:module'
import { dirname, join, sep } from 'node:path'
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { PDF_LIMITS } from '#shared/extensions/editor/clean-format.ts'
import type { Conversions, FormatRequest } from '#shared/extensions/editor/formats.ts'
import { failDocument } from '../document-process.ts'
import { type CanvasFactory, drawChinese } from './canvases.ts'

/**
 * In fractions of the shown page, like any region in a request.
 */
const WHOLE_PAGE = { x: 0, y: 0, width: 1, height: 1 }

/** Opens the document, works with it and closes it. Nothing in it is run. */
async function withDocument<Result>(
  file: ArrayBuffer,
  work: (document: PDFDocumentProxy) => Promise<Result>,
): Promise<Result> {
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const library = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
  // PDF.js appends file names directly to these paths, so they must end with a separator.
  const folder = (name: string) => join(library, name) + sep
  const task = getDocument({
    data: new Uint8Array(file),
    cMapUrl: folder('cmaps'),
    standardFontDataUrl: folder('standard_fonts'),
    wasmUrl: folder('wasm'),
    iccUrl: folder('iccs'),
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  })
  try {
    // Only errors of opening are translated here; those thrown by the work pass through unchanged.
    const document = await task.promise.catch((error: Error) =>
      failDocument(error.name === 'PasswordException' ? 'EDITOR_PDF_ENCRYPTED' : 'EDITOR_PDF_UNREADABLE'),
    )
    // Without the await, the document would be destroyed while the work still uses it.
    return await work(document)
  } finally {
    await task.destroy()
  }
}

/** In points, as the page is shown. */
function sizeOf(page: PDFPageProxy) {
  // The viewport includes the page's rotation: a 40 by 20 page turned by 90 degrees gives 20 by
  // 40.
  const { width, height } = page.getViewport({ scale: 1 })
  return { width, height }
}

export const inspectPages = ({ bytes }: FormatRequest<'pdf-inspect'>): Promise<Conversions['pdf-inspect']['result']> =>
  withDocument(bytes, async (document) => {
    // Checked first, so that an overlong document is refused before any page is loaded.
    if (document.numPages > PDF_LIMITS.pages) return failDocument('EDITOR_PDF_LIMIT')
    const pages = []
    for (let number = 1; number <= document.numPages; number++) pages.push(sizeOf(await document.getPage(number)))
    return { pages }
  })

/** Transparent where the page is empty. */
export const renderPage = ({
  bytes,
  page: number,
  width,
  height,
  region,
}: FormatRequest<'pdf-render'>): Promise<Conversions['pdf-render']['result']> =>
  withDocument(bytes, async (document) => {
    if (number > document.numPages) return failDocument('EDITOR_PDF_PAGE')
    const page = await document.getPage(number)
    const factory = document.canvasFactory as CanvasFactory
    // Has to come before create, because it replaces that method and leaves earlier canvases as
    // they are.
    drawChinese(factory)
    const { canvas, context } = factory.create(width, height)
    const whole = sizeOf(page)
    const part = region ?? WHOLE_PAGE
    // For the lower half of a 20 by 40 page in 2 by 6 pixels, scaleX is 2 / 20 = 0.1 and scaleY is
    // 6 / (0.5 * 40) = 0.3.
    const [scaleX, scaleY] = [width / (part.width * whole.width), height / (part.height * whole.height)]
    // The viewport knows one scale only, so the transform stretches the height by the rest and
    // moves the region to the origin. In that example it stretches by 3 and shifts by -0.5 * 40 *
    // 0.3 = -6 pixels, which puts the middle of the page at the top edge.
    await page.render({
      canvas: canvas as never,
      canvasContext: context as never,
      viewport: page.getViewport({ scale: scaleX }),
      transform: [1, 0, 0, scaleY / scaleX, -part.x * whole.width * scaleX, -part.y * whole.height * scaleY],
      background: 'rgba(0, 0, 0, 0)',
    }).promise
    const { data } = context.getImageData(0, 0, width, height)
    return { width, height, bytes: arrayBufferOf(new Uint8Array(data.buffer, data.byteOffset, data.byteLength)) }
  })
