import { pathKey } from '#shared/canvas/draft/media-paths.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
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
})
export const SOURCE_LABELS = Object.freeze({ generated: '生成结果', project: '导入素材', canvas: '画布内容' })
export const TYPE_LABELS: Readonly<Record<ResourceContentType, string>> = Object.freeze({
  ...CONTENT_KIND_LABELS,
  mixed: '混合内容',
  file: '文件',
})

export interface ResourceEntry extends CanvasResourceItem {
  readonly standing: keyof typeof STANDING_LABELS
}

export interface ResourceFilter {
  readonly query: string
  readonly type: ResourceContentType | 'all'
  readonly source: CanvasResourceItem['resourceSource'] | 'all'
  readonly standing: ResourceEntry['standing'] | 'all'
}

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

/** Every word of the query must occur in the entry's names, prompt, model, text or marks. */
export function filterResourceEntries(entries: readonly ResourceEntry[], filter: ResourceFilter): ResourceEntry[] {
  const words = filter.query.toLowerCase().split(/\s+/).filter(Boolean)
  const fits = (wanted: string, value: string) => wanted === 'all' || wanted === value
  function holdsWords(entry: ResourceEntry): boolean {
    const { title, sourceTitle, sourceFileName, prompt, modelTitle } = entry
    const marks = [entry.resourceContentCategoryLabel, entry.resourceNote, ...(entry.resourceTags ?? [])]
    // A medium's own text only describes its file, with a path that would match almost anything.
    const text = entry.primaryAsset ? '' : entry.output
    const searched = [title, sourceTitle, sourceFileName, prompt, modelTitle, text, ...marks].join('\n').toLowerCase()
    return words.every((word) => searched.includes(word))
  }
  return entries.filter(
    (entry) =>
      fits(filter.type, entry.contentType) &&
      fits(filter.source, entry.resourceSource) &&
      fits(filter.standing, entry.standing) &&
      (words.length === 0 || holdsWords(entry)),
  )
}
