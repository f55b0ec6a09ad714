/*
 * Checks the value by which a page names a canvas, and turns it into a typed locator or refuses
 * it. The project reader narrows the result of the general one, and the key gives a locator one
 * text for use in maps.
 */
import type { CanvasLocator } from '#shared/bridge/packages.ts'
import { exactRecord, refuse, text } from '#shared/kit/records.ts'

const invalid = refuse('PORTABLE_COPY_LOCATOR_INVALID')

export type ProjectLocator = CanvasLocator & { readonly storageKind: 'project'; readonly projectId: string }

/** How a page names a canvas: an unknown canvas id is for whoever looks it up. */
export function readCanvasLocator(value: unknown): CanvasLocator | ProjectLocator {
  const record = exactRecord(value, ['storageKind', 'canvasId'], invalid, ['projectId'])
  const canvasId = text(record.canvasId, { allowEmpty: true }, invalid)
  const projectId = record.projectId ?? null
  // A missing project id counts as null. A personal locator that does carry one falls through to
  // the refusal.
  if (record.storageKind === 'personal' && projectId === null) return { storageKind: 'personal', canvasId, projectId }
  return record.storageKind === 'project'
    ? { storageKind: 'project', canvasId, projectId: text(projectId, {}, invalid) }
    : invalid()
}

export function readProjectLocator(value: unknown): ProjectLocator {
  const locator = readCanvasLocator(value)
  return locator.storageKind === 'project' ? (locator as ProjectLocator) : invalid()
}

export const locatorKey = ({ storageKind, canvasId, projectId }: CanvasLocator): string =>
  JSON.stringify([storageKind, projectId ?? null, canvasId])
