/*
 * Turns picked files into draft nodes by storing them through the desktop bridge. The whole batch
 * is checked first, and a missing project folder or an unsupported type throws before anything is
 * stored. Media files are imported next, then the documents one after another below them, and a
 * document that fails is added to importFailures without stopping the rest. Nothing is inserted
 * into the scene here; the caller does that with the returned nodes.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { extensionOfPath, formatFileSize } from '#shared/canvas/draft/media-paths.ts'
import { defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import type { CanvasDraftNode, DraftNodeOf, Point } from '#shared/canvas/types.ts'
import { DOCUMENT_EXTENSIONS } from '#shared/media/document-extensions.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { importMaterialFiles, mediaKindOfFile, type MaterialImport } from '../../document/material-import.ts'

export type UploadBridge = Pick<DesktopBridge, 'registerDroppedMaterialSource' | 'importMaterialFile'>

export interface UploadOutcome extends Pick<MaterialImport, 'importFailures'> {
  readonly nodes: readonly CanvasDraftNode[]
}

export const UPLOAD_ACCEPT = [
  'image/*',
  'video/*',
  'audio/*',
  ...DOCUMENT_EXTENSIONS.map((extension) => `.${extension}`),
].join(',')
/**
 * Upper limit for the text kept in a node, counted in UTF-16 code units as String.length does.
 */
export const DOCUMENT_NODE_MAX_CHARS = 160_000
const PREVIEW_CHARS = 1000
const DOCUMENT_SIZE = { width: 420, height: 260 }
const DOCUMENT_COLUMNS = 2
const GAP = 32

/** A refusal whose sentence is for the user as it stands, file names included. */
export class UploadRefusal extends Error {}

/**
 * characterCount holds the full length while text is cut: content of 200,000 gives 160,000 in
 * text, 1,000 in preview and textTruncated set. The flag is absent when nothing was cut.
 */
function documentNode(file: File, filePath: string, content: string, position: Point): DraftNodeOf<'document'> {
  const text = content.slice(0, DOCUMENT_NODE_MAX_CHARS)
  return {
    id: `v3-document-${crypto.randomUUID()}`,
    type: NODE_TYPES.document,
    position,
    style: { ...DOCUMENT_SIZE },
    data: {
      characterCount: content.length,
      extension: extensionOfPath(file.name),
      fileName: file.name,
      filePath,
      fileSize: formatFileSize(file.size),
      importedAt: Date.now(),
      kind: 'document',
      mimeType: file.type,
      preview: text.slice(0, PREVIEW_CHARS),
      readable: true,
      text,
      ...(text.length < content.length && { textTruncated: true }),
    },
  }
}

/**
 * Two steps in fixed order: registering the file yields a capability id, and the import names its
 * source by that id. Each failed step throws an UploadRefusal that names the file or carries the
 * bridge's own reason.
 */
async function importDocument(file: File, position: Point, projectFolderPath: string, bridge: UploadBridge) {
  const source = await bridge.registerDroppedMaterialSource(file, 'material-import')
  if (!source.ok || !source.capabilityId) throw new UploadRefusal(userSentence(source, `无法读取文件：${file.name}`))
  const request = {
    assetType: 'document',
    sourceCapabilityId: source.capabilityId,
    fileName: file.name,
    projectFolderPath,
  } as const
  const imported = await bridge.importMaterialFile(request)
  if (!imported.ok || !imported.filePath) throw new UploadRefusal(userSentence(imported, `文件未能保存：${file.name}`))
  if (!imported.document) throw new UploadRefusal(`导入结果没有返回文档正文：${file.name}`)
  return documentNode(file, imported.filePath, imported.document.content, position)
}

/**
 * A refusal is passed on word for word; other failures go through userSentence with the fallback.
 */
export const uploadSentence = (failure: unknown, fallback: string): string =>
  failure instanceof UploadRefusal ? failure.message : userSentence(failure, fallback)

/** Stores the files in the canvas and makes their nodes: media in rows from `origin`, documents below them. */
export async function importCanvasUploadFiles(
  files: readonly File[],
  origin: Point,
  projectFolderPath: string,
  bridge: UploadBridge,
): Promise<UploadOutcome> {
  if (!projectFolderPath) throw new UploadRefusal('请先打开画布，再上传文件。')
  // Whatever has no media kind counts as a document here, which is why the extensions are checked
  // next.
  const documents = files.filter((file) => !mediaKindOfFile(file))
  const unsupported = documents
    .map(({ name }) => name)
    .filter((name) => !isOneOf(extensionOfPath(name), DOCUMENT_EXTENSIONS))
  if (unsupported.length > 0)
    throw new UploadRefusal(`暂不支持这些文件：${unsupported.join('、')}。请选择图片、视频、音频或文本类文档。`)

  const media = await importMaterialFiles(files, origin, projectFolderPath, bridge)
  const nodes: CanvasDraftNode[] = [...media.nodes]
  const importFailures = media.importFailures.map(({ fileName, message }) => ({
    fileName,
    message: userSentence(message, '文件导入失败。'),
  }))
  // Documents start below the lowest media node. One at y 200 with height 300 gives 200 + 300 + 32
  // = 532; with no media, top stays at origin.y.
  const top = Math.max(
    origin.y,
    ...nodes.map(({ position, style }) => position.y + (style ?? defaultNodeFrames.material).height + GAP),
  )
  for (const [index, file] of documents.entries()) {
    // Columns step by 420 + 32 = 452 and rows by 260 + 32 = 292. From origin (100, 200) without
    // media, index 1 lands at (552, 200) and index 2 at (100, 492). A failed document leaves its
    // cell empty, since the index counts files and not nodes.
    const position = {
      x: Math.round(origin.x + (index % DOCUMENT_COLUMNS) * (DOCUMENT_SIZE.width + GAP)),
      y: Math.round(top + Math.floor(index / DOCUMENT_COLUMNS) * (DOCUMENT_SIZE.height + GAP)),
    }
    try {
      nodes.push(await importDocument(file, position, projectFolderPath, bridge))
    } catch (failure) {
      importFailures.push({ fileName: file.name, message: uploadSentence(failure, '文件导入失败。') })
    }
  }
  return { nodes, importFailures }
}
