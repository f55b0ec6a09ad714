/*
 * Answers PSD requests by reading layers or writing a file, and chooses the error code for
 * serveDocument by the same operation.
 */
import type { FormatRequest } from '#shared/extensions/editor/formats.ts'
import { serveDocument } from '../document-process.ts'
import { readLayers } from './read-psd.ts'
import { writeLayers } from './write-psd.ts'

export function servePsd(): Promise<void> {
  return serveDocument(
    (request: FormatRequest<'psd-read' | 'psd-write'>) =>
      request.operation === 'psd-read' ? readLayers(request.bytes) : { bytes: writeLayers(request) },
    ({ operation }) => (operation === 'psd-read' ? 'EDITOR_PSD_UNREADABLE' : 'EDITOR_PSD_ENCODE'),
  )
}
