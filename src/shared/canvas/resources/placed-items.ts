/*
 * Converts placed nodes, remembered media records and project folder files into the one item shape
 * of the resource panel. Each builder starts from the shared defaults, directly or through
 * onCanvas, and overrides them with its own fields, so those spreads must stay first. Where a
 * material or project file has no path, or a text node has no text, the builder returns undefined
 * and leaves the skipping to its caller.
 */
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import { choice, nonBlank, nonEmpty, summarizeText } from '../draft/fields.ts'
import { fileNameOfPath, formatFileSize, materialDisplayUrl } from '../draft/media-paths.ts'
import { normalizeTableData } from '../table/table-data.ts'
import { tableAsText } from '../table/table-text.ts'
import { TABLE_TEMPLATES } from '../table/templates.ts'
import type { DraftNodeOf, MediaAsset, MediaResource } from '../types.ts'
import { classifyResourceCategory, resourceCategoryLabel } from './classifiers.ts'
import { BARE_ITEM, labelledLines, type CanvasResourceItem, type ProjectResourceRecord } from './resource-item.ts'

// The items of what the user placed on the canvas or keeps in the project folder.

const SHORT_SUMMARY = 72

/**
 * The const type parameter keeps the source a literal type, so the one value fits both itemSource
 * and resourceSource. The id has the same form, `canvas:` and the node id, that
 * createMediaResource falls back to for a node's record.
 */
function onCanvas<const Source extends 'project' | 'canvas'>(nodeId: string, source: Source, sourceTitle: string) {
  const origin = { itemSource: source, resourceSource: source, resourceStatus: 'onCanvas', sourceTitle } as const
  return { ...BARE_ITEM, ...origin, id: `canvas:${nodeId}`, sourceNodeId: nodeId }
}

/**
 * The one asset is also the primary one, and its type becomes the content type of the item.
 */
const withAsset = (asset: MediaAsset) => ({ assets: [asset], contentType: asset.type, primaryAsset: asset })

export function buildCanvasMaterialAsset({ id, data }: DraftNodeOf<'material'>): MediaAsset | undefined {
  // The file's path, not the address made from it, is what other lists know this material by.
  const path = data.filePath || data.objectUrl
  // A material with neither a file path nor an object URL has nothing to show, and the item
  // builder passes this undefined on.
  if (!path) return undefined
  return withoutAbsent<MediaAsset>({
    id: `canvas-material:${id}`,
    type: data.kind,
    title: data.displayName || data.fileName || fileNameOfPath(path),
    path,
    url: nonEmpty(materialDisplayUrl(data)),
    mimeType: nonEmpty(data.mimeType),
    thumbnailPath: nonEmpty(data.thumbnailPath),
    width: data.previewWidth,
    height: data.previewHeight,
    durationMs: data.durationMs,
  })
}

/**
 * The item's path is taken from the asset, so it is the object URL when the node has no file path,
 * whereas the text in the output names only a real file path. A size of `2 MB` and the path
 * `/a/b.png` are summed up from `2 MB · /a/b.png`.
 */
export function buildCanvasMaterialResourceItem(node: DraftNodeOf<'material'>): CanvasResourceItem | undefined {
  const { fileName, filePath, fileSize } = node.data
  const asset = buildCanvasMaterialAsset(node)
  if (!asset) return undefined
  const title = asset.title || '项目素材'
  return {
    ...onCanvas(node.id, 'project', '项目素材'),
    ...withAsset(asset),
    title,
    output: labelledLines(['项目素材：', title], ['源文件：', filePath], ['大小：', fileSize]),
    summary: summarizeText([fileSize, filePath].filter(Boolean).join(' · '), '已放入画布的项目素材', SHORT_SUMMARY),
    sourceFileName: fileName,
    sourcePath: asset.path,
  }
}

export function buildCanvasDocumentResourceItem({ id, data }: DraftNodeOf<'document'>): CanvasResourceItem {
  // Used when the document has neither preview nor text, and tells a readable document from one
  // whose body is still to be parsed. The output prefers the full text, the summary prefers the
  // preview.
  const emptySummary = data.readable ? '已放入画布的文本资料' : '正文待解析'
  return {
    ...onCanvas(id, 'project', '项目文档'),
    contentType: 'text',
    title: data.fileName || '项目文档',
    output: data.text || data.preview,
    summary: summarizeText(data.preview || data.text, emptySummary, SHORT_SUMMARY),
    completedAt: data.importedAt,
    sourceFileName: nonEmpty(data.fileName),
    sourcePath: nonEmpty(data.filePath),
  }
}

export function buildCanvasTextResourceItem({ id, data }: DraftNodeOf<'text'>): CanvasResourceItem | undefined {
  // A blank text node is no resource, unlike a document, which is listed even while it has no
  // text.
  if (!nonBlank(data.text)) return undefined
  return {
    ...onCanvas(id, 'canvas', '画布文本'),
    contentType: 'text',
    title: nonBlank(data.title) ?? summarizeText(data.text, '画布文本', 24),
    output: data.text,
    summary: summarizeText(data.text, '已入画布文本', SHORT_SUMMARY),
  }
}

export function createTableResourceItem({ id, data }: DraftNodeOf<'table'>): CanvasResourceItem {
  // Title, text, row and column counts and tableData all come from this one normalized table, so
  // they agree with each other. Only updatedAt is read from the raw data, and a value that is not
  // finite becomes 0, which stands for an unknown time.
  const table = normalizeTableData(data)
  const { category, label } = TABLE_TEMPLATES[table.template]
  const output = tableAsText(table, 8, 8)
  return {
    ...onCanvas(id, 'canvas', '画布表格'),
    contentType: 'table',
    title: nonBlank(table.title) ?? label,
    output,
    summary: summarizeText(output, `${label} · ${table.rows.length} 行 ${table.columns.length} 列`),
    completedAt: Number.isFinite(data.updatedAt) ? data.updatedAt : 0,
    resourceContentCategory: category,
    resourceContentCategoryLabel: resourceCategoryLabel(category),
    tableData: table,
  }
}

/**
 * Describes a remembered file that no other item covers, so its status is `unimported` even if it
 * was generated. The caller says whether the source node is gone. A record without a time gets 0
 * and so sorts behind the dated ones, and the output stays empty as in the defaults.
 */
export function buildMediaResourceItem(resource: MediaResource, sourceNodeMissing: boolean): CanvasResourceItem {
  const { asset, createdAt = 0, id, modelTitle, prompt, sourceNodeId } = resource
  const isGenerated = resource.source === 'generated'
  return {
    ...BARE_ITEM,
    ...withAsset(asset),
    id,
    itemSource: isGenerated ? 'current' : 'project',
    title: asset.title,
    summary: asset.title,
    completedAt: createdAt,
    resourceSource: isGenerated ? 'generated' : 'project',
    resourceStatus: 'unimported',
    modelTitle,
    prompt,
    sourceNodeId,
    sourceNodeMissing,
    sourceFileName: asset.title,
    sourcePath: asset.path,
    sourceTitle: asset.title,
  }
}

export function buildProjectFileResourceItem(file: ProjectResourceRecord): CanvasResourceItem | undefined {
  const { mimeType, sizeBytes, width, height, thumbnailPath, relativePath, textPreview } = file
  const path = trimmedText(file.path)
  if (!path) return undefined
  // A kind outside this list, or none at all, is listed as a plain file.
  const type = choice(file.kind, ['image', 'video', 'audio', 'text', 'document']) ?? 'file'
  const title = nonBlank(file.fileName) ?? fileNameOfPath(path)
  const facts = { mimeType, thumbnailPath, width, height, sizeBytes }
  const category = classifyResourceCategory(file.contentCategory)
  // Lines without a value drop out: with no preview, the description starts at the path, which is
  // the relative one where known.
  const description = labelledLines(
    ['', textPreview],
    ['路径：', relativePath || path],
    ['大小：', formatFileSize(sizeBytes)],
  )
  // A text file offers its preview as output, any other type the description above. Labels that
  // come with the file win over those derived here, and a file without a category or label of its
  // own gets no category label. Blank tags are dropped, because an empty array adds nothing in
  // flatMap.
  return {
    ...BARE_ITEM,
    ...withAsset(withoutAbsent<MediaAsset>({ id: `project-resource:${file.id}`, type, title, path, ...facts })),
    id: `project:${file.id}`,
    itemSource: 'project',
    title,
    output: type === 'text' ? trimmedText(textPreview) : description,
    summary: summarizeText(textPreview || relativePath, title),
    completedAt: file.modifiedAt ?? 0,
    resourceSource: 'project',
    resourceStatus: file.favorite ? 'favorite' : 'unimported',
    sourceFileName: title,
    sourcePath: path,
    sourceTitle: '项目文件夹',
    projectDirectory: file.directory,
    projectDirectoryRole: file.directoryRole || 'uncategorized',
    projectDirectoryRoleLabel: file.directoryRoleLabel || '未分类',
    resourceContentCategory: category,
    resourceContentCategoryLabel: file.contentCategoryLabel || (category && resourceCategoryLabel(category)),
    resourceNote: nonBlank(file.note),
    resourceTags: file.tags?.flatMap((tag) => nonBlank(tag) ?? []),
  }
}
