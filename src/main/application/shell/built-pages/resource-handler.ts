/*
 * Turns a request for a bundled page resource into a response, by way of the manifest and then the
 * file. Both are loaded on first need and held as promises, so requests that arrive together share
 * one load. An unknown address or method gives 404, and a failed check or read gives 503.
 */
import { createHash } from 'node:crypto'
import { lstat, readFile, realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { SchemeRequest, SchemeResponse } from '#desktop/host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { MANIFEST_NAME, resourcePath, type ResourceEntry } from '#shared/bridge/renderer-resources.ts'
import { validateManifest } from './resource-manifest.ts'
import { isRead, served, unavailable } from './responses.ts'

const MAX_MANIFEST_BYTES = 1024 * 1024

/**
 * Serves what the manifest of `root`/dist lists. Each file is read and checked once; its bytes, or its failure, are
 * kept for the life of the process, so a file that changes on disk is never served.
 */
export function createRendererResourceHandler({
  root,
}: {
  readonly root: string
}): (request: SchemeRequest) => Promise<SchemeResponse> {
  const dist = join(root, 'dist')
  const loads = new Map<string, Promise<Uint8Array>>()
  let manifest: Promise<ReadonlyMap<string, ResourceEntry>> | undefined

  return async (request) => {
    const path = resourcePath(request.url)
    // Comes before any disk access, so an unusable address gives 404 even when the manifest is
    // broken.
    if (path === null || !isRead(request)) return unavailable(404)
    try {
      // A rejected promise is kept too: after one failed load, later requests that need the
      // manifest also get 503.
      manifest ??= loadManifest(dist)
      const entry = (await manifest).get(path)
      if (!entry) return unavailable(404)
      const load = loads.get(path) ?? loadResource(dist, entry)
      // There is no `await` between looking up and storing, so two requests for one path cannot
      // both start a load.
      loads.set(path, load)
      return served(request, entry.mime, await load)
    } catch {
      // The codes thrown below end here; the page learns the status alone.
      return unavailable(503)
    }
  }
}

async function loadManifest(dist: string): Promise<ReadonlyMap<string, ResourceEntry>> {
  const file = join(dist, MANIFEST_NAME)
  // `lstat` does not follow links, so a manifest that is itself a link is no file here and is
  // refused.
  const status = await lstat(file)
  if (!status.isFile() || status.size > MAX_MANIFEST_BYTES) throw codedError('RENDERER_MANIFEST_UNAVAILABLE')
  return validateManifest(JSON.parse(await readFile(file, 'utf8')))
}

async function loadResource(dist: string, entry: ResourceEntry): Promise<Uint8Array> {
  const file = join(dist, entry.path)
  const status = await lstat(file)
  // The size is compared before reading, so a file of the wrong size is not loaded into memory.
  if (!status.isFile() || status.size !== entry.bytes) throw codedError('RENDERER_RESOURCE_UNAVAILABLE')
  // `dist` is resolved as well, since it may itself lie below a link and the two would then never
  // share a start.
  const [realDist, realFile] = await Promise.all([realpath(dist), realpath(file)])
  // Without the separator a neighbour such as `/app/dist-old/a.js` would count as inside
  // `/app/dist`.
  if (!realFile.startsWith(realDist + sep)) throw codedError('RENDERER_RESOURCE_OUTSIDE_BUNDLE')
  const bytes = await readFile(realFile)
  // The length is checked again because the file can change between `lstat` and the read.
  const intact = bytes.length === entry.bytes && createHash('sha256').update(bytes).digest('hex') === entry.sha256
  if (!intact) throw codedError('RENDERER_RESOURCE_INTEGRITY')
  return bytes
}
