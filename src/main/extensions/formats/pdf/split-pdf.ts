import { EncryptedPDFError, PDFArray, PDFDict, PDFDocument, PDFName, type PDFPage } from 'pdf-lib'
import { arrayBufferOf } from '#shared/extensions/byte-buffers.ts'
import { MAX_FILE_BYTES } from '#shared/extensions/editor/clean-format.ts'
import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import { failDocument } from '../document-process.ts'

/** What programs keep beside the page for themselves, and what ties it to other pages. */
const PAGE_EXTRAS = ['PieceInfo', 'Thumb', 'Metadata', 'B', 'AA', 'StructParents']
/** A field's parent knows all its places, and with them their pages. */
const NOTE_TIES = ['P', 'A', 'AA', 'Dest', 'Popup', 'IRT', 'Parent']
const FIELD_ENTRIES = ['FT', 'Ff', 'V', 'DA']

function cutTies({ node }: PDFPage): void {
  for (const name of PAGE_EXTRAS) node.delete(PDFName.of(name))
  const notes = node.Annots()
  if (!(notes instanceof PDFArray)) return
  for (let index = 0; index < notes.size(); index++) {
    const note = notes.lookup(index)
    if (!(note instanceof PDFDict)) continue
    const field = note.lookup(PDFName.of('Parent'))
    for (const name of FIELD_ENTRIES.map((entry) => PDFName.of(entry))) {
      const inherited = field instanceof PDFDict ? field.get(name) : undefined
      if (inherited && !note.has(name)) note.set(name, inherited)
    }
    for (const name of NOTE_TIES) note.delete(PDFName.of(name))
  }
}

/** One page as a document of its own, with nothing of the others. */
export async function splitPage({ bytes, page: number }: FormatRequest<'pdf-split'>): Promise<{ bytes: ArrayBuffer }> {
  const source = await PDFDocument.load(bytes, { updateMetadata: false }).catch((error: unknown) =>
    failDocument(error instanceof EncryptedPDFError ? 'EDITOR_PDF_ENCRYPTED' : 'EDITOR_PDF_UNREADABLE'),
  )
  if (number > source.getPageCount()) return failDocument('EDITOR_PDF_PAGE')
  cutTies(source.getPage(number - 1))
  const single = await PDFDocument.create()
  const [page] = await single.copyPages(source, [number - 1])
  single.addPage(page)
  const file = await single.save()
  return file.length <= MAX_FILE_BYTES ? { bytes: arrayBufferOf(file) } : failDocument('EDITOR_PDF_LIMIT')
}
