import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { MEDIA_FOLDER } from '#shared/measuring/shipped-media.ts'
import { digestReferences } from './references.ts'

/** The pictures, clips and sounds of the canvases that the page makes come with the built pages. */
export async function digestShippedMedia(applicationRoot: string) {
  const folder = join(applicationRoot, 'dist', MEDIA_FOLDER)
  const names = await readdir(folder).catch(() => [])
  return digestReferences(names.map((name) => ({ normalizedPath: name, resolvedPath: join(folder, name) })))
}
