/*
 * Turns the library's state into flat lists of canvases that views can sort and show without
 * asking where a canvas is kept. Both builders put the shared fields on top and keep the source
 * record beside them, so `kind` tells which record is there. The scope key ties an entry to the
 * remembered order of opening.
 */
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import type { WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { scopeKeyOf } from '../stage/shown-canvas.ts'
import type { LibraryState, Project } from './library.ts'

export const PERSONAL_SPACE_NAME = '我的画布'

/** One canvas in a list, wherever it is kept. */
export type CanvasEntry = {
  readonly scopeKey: string
  readonly title: string
  readonly placeName: string
  readonly updatedAt: number
} & (
  | { readonly kind: 'personal'; readonly record: ManagedCanvasRecord }
  | { readonly kind: 'project'; readonly project: Project; readonly workflow: WorkflowSummary }
)

export function personalEntry(record: ManagedCanvasRecord): CanvasEntry {
  const scopeKey = scopeKeyOf({ storageKind: 'personal', rootPath: record.rootPath, canvasId: record.canvasId })
  return {
    kind: 'personal',
    scopeKey,
    title: record.title,
    placeName: PERSONAL_SPACE_NAME,
    updatedAt: record.updatedAt,
    record,
  }
}

export function projectEntry(project: Project, workflow: WorkflowSummary): CanvasEntry {
  // The key contains the folder path, so a project listed under another path gives its canvases
  // other keys.
  const scopeKey = scopeKeyOf({ storageKind: 'project', rootPath: project.folderPath, canvasId: workflow.id })
  return {
    kind: 'project',
    scopeKey,
    title: workflow.title,
    placeName: project.name,
    updatedAt: workflow.updatedAt,
    project,
    workflow,
  }
}

export function allEntries({ personal, projects }: LibraryState): readonly CanvasEntry[] {
  return [
    ...personal.canvases.map(personalEntry),
    ...projects.flatMap((project) => project.canvases.map((workflow) => projectEntry(project, workflow))),
  ]
}

/** The last opened first; canvases that were never opened here follow, the newest first. */
export function recentEntries(library: LibraryState, count: number): readonly CanvasEntry[] {
  // With recent keys [k2, k1], k2 ranks 0, k1 ranks 1 and any other canvas 2, so ties among the
  // unopened fall through to `updatedAt`. A remembered key without a canvas takes no place.
  const rank = ({ scopeKey }: CanvasEntry) =>
    library.recent.includes(scopeKey) ? library.recent.indexOf(scopeKey) : library.recent.length
  return allEntries(library)
    .toSorted((a, b) => rank(a) - rank(b) || b.updatedAt - a.updatedAt)
    .slice(0, count)
}

/** The time today, "昨天", the day this year, else the date. */
export function describeTime(time: number, now = Date.now()): string {
  const [date, today] = [new Date(time), new Date(now)]
  // Day 0 rolls back into the month before: on 1 March this is the last day of February, on 1
  // January it is 31 December, hence the test before the year is compared.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1)
  if (date.toDateString() === today.toDateString()) return date.toTimeString().slice(0, 5)
  if (date.toDateString() === yesterday.toDateString()) return '昨天'
  const day = `${date.getMonth() + 1}月${date.getDate()}日`
  return date.getFullYear() === today.getFullYear() ? day : `${date.getFullYear()}年${day}`
}
