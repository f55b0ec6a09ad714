/*
 * Sends each PDF request to the function for its operation; pages are inspected, drawn or split
 * off, and serveDocument gets the same error code for all three.
 */
import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import { serveDocument } from '../document-process.ts'
import { inspectPages, renderPage } from './read-pdf.ts'
import { splitPage } from './split-pdf.ts'

export function servePdf(): Promise<void> {
  return serveDocument(
    (request: FormatRequest<'pdf-inspect' | 'pdf-render' | 'pdf-split'>): Promise<object> => {
      if (request.operation === 'pdf-inspect') return inspectPages(request)
      return request.operation === 'pdf-render' ? renderPage(request) : splitPage(request)
    },
    () => 'EDITOR_PDF_UNREADABLE',
  )
}
