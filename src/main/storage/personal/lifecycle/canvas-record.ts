/*
 * Builds the records, locators, titles and empty drafts that describe personal canvases. It reads
 * no files itself: the caller hands in a marker and a canvas header that it has already obtained.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { finiteOr, trimmedText } from '#shared/kit/values.ts'
import { UNTITLED_CANVAS, type WorkflowDraft, type WorkflowHeader } from '#shared/bridge/workflow-payload.ts'
import type { ManagedCanvasMarker } from '../../grants/identity/personal-marker.ts'

const MAX_TITLE_LENGTH = 160

export interface PersonalLocator {
  readonly canvasId: string
  readonly storageKind: 'personal'
  readonly projectId: null
}

export interface LocatedCanvas {
  readonly canvas: ManagedCanvasRecord
  readonly locator: PersonalLocator
}

interface VerifiedRoot {
  readonly marker: ManagedCanvasMarker
  readonly primary: { readonly digest: string; readonly payload: { readonly workflow: Pick<WorkflowHeader, 'title'> } }
  readonly rootPath: string
}

/** The first `length` units, without the half of an emoji that the cut would leave. */
export const cutTitle = (title: string, length: number): string =>
  title.slice(0, length).replace(/[\ud800-\udbff]$/, '')

/**
 * Control characters are removed before the fallback is chosen, so a value made up only of them
 * counts as empty. The cut comes last and limits the fallback too.
 */
export function managedCanvasTitle(value: unknown, fallback: string): string {
  return cutTitle(trimmedText(value).replace(/[\u0000-\u001f]/g, '') || fallback, MAX_TITLE_LENGTH)
}

/**
 * The title in the canvas file takes precedence over the one in the marker. A time that is not
 * finite becomes 0, which puts the canvas behind dated ones in a list sorted by newest first.
 */
export function managedCanvasRecordFromVerifiedRoot({ marker, primary, rootPath }: VerifiedRoot): ManagedCanvasRecord {
  return Object.freeze({
    canvasId: marker.canvasId,
    formatVersion: 1,
    primaryDigest: primary.digest,
    rootPath,
    workflowFileName: marker.workflowFileName,
    title: managedCanvasTitle(primary.payload.workflow.title, String(marker.title || UNTITLED_CANVAS)),
    createdAt: finiteOr(marker.createdAt, 0),
    updatedAt: finiteOr(marker.updatedAt, 0),
  })
}

export function managedCanvasLocator({ canvasId }: ManagedCanvasRecord): PersonalLocator {
  return Object.freeze({ canvasId, storageKind: 'personal', projectId: null })
}

export const located = (canvas: ManagedCanvasRecord): LocatedCanvas => ({
  canvas,
  locator: managedCanvasLocator(canvas),
})

/** The page completes it when the canvas is opened. */
export function defaultManagedCanvasDraft(rootPath: string): WorkflowDraft {
  return { nodes: [], edges: [], groups: [], projectRoot: rootPath, viewport: { x: 0, y: 0, scale: 1 } }
}

export function allocateCanvasTitle(canvases: readonly Pick<ManagedCanvasRecord, 'title'>[]): string {
  // Other titles yield NaN, which the counter cannot meet. With "画布 1" and "画布 3" taken, the loop
  // stops at 2.
  const taken = new Set(canvases.map(({ title }) => Number(/^画布\s+(\d+)$/.exec(title)?.[1])))
  let number = 1
  while (taken.has(number)) number += 1
  return `画布 ${number}`
}
