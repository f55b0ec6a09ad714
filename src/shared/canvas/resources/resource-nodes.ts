/*
 * Builds canvas draft nodes from media assets. `materialNodeOf` is the base: it derives the frame
 * and the file facts from the asset, and `materializeArtifactMaterialNode` then overrides the
 * title, position and selection for a list entry. Documents take a separate path, because their
 * content is the text output of the entry. No state is shared, so distinct ids depend on the time
 * and index that the caller passes.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import { displayUrl, extensionOfPath, fileNameOfPath, formatFileSize, mimeTypeOfPath } from '../draft/media-paths.ts'
import { centredPosition, defaultNodeFrameSize, defaultNodeFrames, fitMaterialPreview } from '../nodes/size-policies.ts'
import type { DraftNodeOf, MaterialNodeData, MediaAsset, MediaKind, Point } from '../types.ts'
import type { CanvasResourceItem } from './resource-item.ts'

// The nodes that show an entry of the resource list.

export function materialNodeOf(
  asset: MediaAsset,
  kind: MediaKind,
  id: string,
  position: Point,
): DraftNodeOf<'material'> {
  const { audio } = defaultNodeFrames
  // Audio has no picture to fit, so it takes the default audio frame. The result is used as the
  // preview size and as the style, which keeps the two equal.
  const preview =
    kind === 'audio'
      ? { previewWidth: audio.width, previewHeight: audio.height }
      : fitMaterialPreview(asset.width, asset.height)
  const data = withoutAbsent<MaterialNodeData>({
    ...preview,
    durationMs: asset.durationMs,
    fileName: fileNameOfPath(asset.path) || asset.title,
    filePath: asset.path,
    fileSize: formatFileSize(asset.sizeBytes),
    kind,
    mimeType: asset.mimeType ?? mimeTypeOfPath(asset.path) ?? '',
    objectUrl: displayUrl(asset.path),
    thumbnailPath: asset.thumbnailPath,
  })
  return {
    id,
    type: NODE_TYPES.material,
    data,
    position,
    style: { width: preview.previewWidth, height: preview.previewHeight },
  }
}

/** Nodes made together share the time and differ by their index. */
interface ResourceOrigin {
  readonly time: number
  readonly index: number
}

export function materializeArtifactMaterialNode(
  item: CanvasResourceItem,
  asset: MediaAsset,
  kind: MediaKind,
  centre: Point,
  { time, index }: ResourceOrigin,
): DraftNodeOf<'material'> {
  // `centre` stands in as the position here: the real corner needs the frame size, known once the
  // node is built. A 200 by 100 image is fitted to 480 by 240, so a centre of 0, 0 becomes -240,
  // -120.
  const node = materialNodeOf(asset, kind, `v2-artifact-material-${time}-${index}`, centre)
  const { filePath, objectUrl } = node.data
  const data = { ...node.data, fileName: item.title || asset.title, sourceMissing: !filePath && !objectUrl }
  return { ...node, data, position: centredPosition(centre, defaultNodeFrameSize(node)), selected: true }
}

export function materializeArtifactDocumentNode(
  item: CanvasResourceItem,
  asset: MediaAsset,
  centre: Point,
  { time, index }: ResourceOrigin,
): DraftNodeOf<'document'> {
  // Output of spaces alone therefore counts 0 characters, is not readable, and previews the
  // summary or else the title.
  const text = item.output.trim()
  return {
    id: `v2-artifact-document-${time}-${index}`,
    type: NODE_TYPES.document,
    data: {
      characterCount: text.length,
      extension: extensionOfPath(asset.path),
      fileName: item.title || asset.title,
      filePath: asset.path,
      fileSize: formatFileSize(asset.sizeBytes),
      importedAt: time,
      kind: 'document',
      mimeType: asset.mimeType ?? '',
      preview: text || item.summary || item.title,
      readable: text !== '',
      text,
    },
    position: centredPosition(centre, defaultNodeFrames.document),
    style: { ...defaultNodeFrames.document },
    selected: true,
  }
}
