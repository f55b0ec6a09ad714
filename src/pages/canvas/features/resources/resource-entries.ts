import { pathKey } from '#shared/canvas/draft/media-paths.ts'
import type { ProjectResourceIndexItem } from '#shared/bridge/project-resources.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { buildProjectFileResourceItem } from '#shared/canvas/resources/placed-items.ts'
import type { CanvasResourceItem, ResourceContentType } from '#shared/canvas/resources/resource-item.ts'
import { appendMediaResourceItems, buildCanvasResourceList } from '#shared/canvas/resources/resource-list.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, MediaResource } from '#shared/canvas/types.ts'
import { nodePathKey } from './node-resource-reveal.ts'

export const STANDING_LABELS = Object.freeze({
  onCanvas: '在画布上',
  earlier: '历史版本',
  removed: '不在画布上',
  retained: '待取回',
  file: '项目文件夹',
})
export const SOURCE_LABELS = Object.freeze({ generated: '生成结果', project: '导入素材', canvas: '画布内容' })
export const TYPE_LABELS: Readonly<Record<ResourceContentType, string>> = Object.freeze({
  ...CONTENT_KIND_LABELS,
  mixed: '混合内容',
  file: '文件',
})

export interface ResourceEntry extends CanvasResourceItem {
  readonly standing: keyof typeof STANDING_LABELS
  readonly favorite?: boolean
  /** Of a text file of which only the beginning is here. */
  readonly isExcerpt?: boolean
  /** Of a file of the folder, its path as it is compared: thousands of them are, at each edit. */
  readonly fileKey?: string
}

export interface ResourceFilter {
  readonly query: string
  readonly type: ResourceContentType | 'all'
  readonly source: CanvasResourceItem['resourceSource'] | 'all'
  readonly standing: ResourceEntry['standing'] | 'favorite' | 'all'
}

/** Of a text file the index gives no more. */
const TEXT_PREVIEW_LENGTH = 1_400

export const NO_FILTER: ResourceFilter = Object.freeze({ query: '', type: 'all', source: 'all', standing: 'all' })

function standingOf({ sourceNodeId, assets }: CanvasResourceItem, nodes: SceneSnapshot['nodesById']) {
  const node = nodes.get(sourceNodeId ?? '')
  if (!node) return 'removed'
  const shown = nodePathKey(node)
  return assets.length === 0 || assets.some(({ path }) => pathKey(path) === shown) ? 'onCanvas' : 'earlier'
}

/** The retained results that the canvas does not know yet, then the canvas's own resources, newest first. */
export function buildResourceEntries(
  draft: CanvasDraft,
  nodes: SceneSnapshot['nodesById'],
  retained: readonly MediaResource[],
): ResourceEntry[] {
  const items = buildCanvasResourceList(draft)
  const own = items.map((item): ResourceEntry => ({ ...item, standing: standingOf(item, nodes) }))
  appendMediaResourceItems(items, retained, nodes)
  return [...items.slice(own.length).map((item): ResourceEntry => ({ ...item, standing: 'retained' })), ...own]
}

/** The files of the project's folder, newest first. */
export function buildFileEntries(files: readonly ProjectResourceIndexItem[]): ResourceEntry[] {
  return files
    .flatMap((file): ResourceEntry[] => {
      const item = buildProjectFileResourceItem(file)
      const isExcerpt = file.kind === 'text' && !((file.characterCount ?? Infinity) <= TEXT_PREVIEW_LENGTH)
      return item
        ? [{ ...item, standing: 'file', favorite: file.favorite, isExcerpt, fileKey: pathKey(file.path) }]
        : []
    })
    .sort((a, b) => b.completedAt - a.completedAt)
}

/** A file that lies on the canvas is listed as the canvas's own; the rest takes its place among them by its time. */
export function withFileEntries(
  own: readonly ResourceEntry[],
  files: readonly ResourceEntry[],
): readonly ResourceEntry[] {
  if (files.length === 0) return own
  const covered = new Set(own.flatMap((item) => [item.sourcePath, ...item.assets.map(({ path }) => path)].map(pathKey)))
  const waiting = files.filter(({ fileKey = '' }) => !covered.has(fileKey)).values()
  const merged: ResourceEntry[] = []
  let next = waiting.next()
  for (const entry of own) {
    for (
      ;
      !next.done && entry.standing !== 'retained' && next.value.completedAt > entry.completedAt;
      next = waiting.next()
    )
      merged.push(next.value)
    merged.push(entry)
  }
  for (; !next.done; next = waiting.next()) merged.push(next.value)
  return merged
}

/** Every word of the query must occur in the entry's names, prompt, model, text or marks. */
export function filterResourceEntries(entries: readonly ResourceEntry[], filter: ResourceFilter): ResourceEntry[] {
  const words = filter.query.toLowerCase().split(/\s+/).filter(Boolean)
  const fits = (wanted: string, value: string) => wanted === 'all' || wanted === value
  function holdsWords(entry: ResourceEntry): boolean {
    const { title, sourceTitle, sourceFileName, prompt, modelTitle } = entry
    const marks = [
      entry.resourceContentCategoryLabel,
      entry.projectDirectory,
      entry.resourceNote,
      ...(entry.resourceTags ?? []),
    ]
    // A medium's own text only describes its file, with a path that would match almost anything.
    const text = entry.primaryAsset ? '' : entry.output
    const searched = [title, sourceTitle, sourceFileName, prompt, modelTitle, text, ...marks].join('\n').toLowerCase()
    return words.every((word) => searched.includes(word))
  }
  return entries.filter(
    (entry) =>
      fits(filter.type, entry.contentType) &&
      fits(filter.source, entry.resourceSource) &&
      (filter.standing === 'favorite' ? entry.favorite === true : fits(filter.standing, entry.standing)) &&
      (words.length === 0 || holdsWords(entry)),
  )
}
