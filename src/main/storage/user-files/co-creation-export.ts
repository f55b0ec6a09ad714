/*
 * Copies a bundled folder of co-creation material into the user's documents, replacing an earlier
 * copy by way of the recycle function. An unknown id or a missing source is answered with ok:
 * false, while a failing file operation rejects the promise.
 */
import { existsSync } from 'node:fs'
import { cp, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { CoCreationAnswer } from '#shared/bridge/user-files.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'

/**
 * The keys are typed unknown so that an unchecked request value can be looked up as it is; only an
 * exact match finds an entry.
 */
const RESOURCES = new Map<unknown, { folder: string; label: string; source: string }>([
  ['guide', { folder: 'TessaryCorvelune共创说明包', label: '共创说明包', source: '' }],
  ['delivery-template', { folder: 'TessaryCorvelune共创交付包模板', label: '交付包模板', source: '交付包模板' }],
])

export interface CoCreationNeeds {
  readonly resourcesFolder: string
  readonly documentsFolder: string
  readonly recycle: (path: string) => Promise<void>
}

export async function exportCoCreationResource(needs: CoCreationNeeds, resourceId: unknown): Promise<CoCreationAnswer> {
  const resource = RESOURCES.get(resourceId)
  if (!resource) return { ok: false, error: 'Unknown co-creation resource' }
  const source = join(needs.resourcesFolder, 'co-creation-guide', resource.source)
  if (!existsSync(source)) return { ok: false, error: 'Co-creation resource not found' }
  const rootPath = join(needs.documentsFolder, 'TessaryCorvelune', '共创中心')
  const path = join(rootPath, resource.folder)
  await mkdir(rootPath, { recursive: true })
  // The template is there to be filled in: an earlier copy may hold the user's own work.
  if (linkStatusIfPresent(path)) await needs.recycle(path)
  // Reached only after recycling has succeeded, so a failure there leaves the earlier copy
  // unmerged. Links are followed, so the copy holds real files instead of links back into the
  // resources.
  await cp(source, path, { recursive: true, dereference: true })
  return { ok: true, label: resource.label, path, rootPath }
}
