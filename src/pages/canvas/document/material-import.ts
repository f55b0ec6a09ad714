import type { CanvasStorageMethods } from '#shared/bridge/canvas-storage.ts'
import type { MaterialImportRequest } from '#shared/bridge/materials.ts'
import { NODE_GAP, NODE_TYPES } from '#shared/canvas/constants.ts'
import { assetTypeOfMimeType, displayUrl, formatFileSize, mimeTypeOfPath } from '#shared/canvas/draft/media-paths.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { defaultNodeFrames } from '#shared/canvas/nodes/size-policies.ts'
import type { DraftNodeOf, MediaKind, Point, Size } from '#shared/canvas/types.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { probeMediaPreviewSize, type ProbedPreview } from './media-probe.ts'

/** The page never writes a file itself: it names the dropped file to the main process, which copies it. */
export interface MaterialImportBridge {
  readonly registerDroppedMaterialSource?: CanvasStorageMethods['registerDroppedMaterialSource']
  readonly importMaterialFile?: (
    request: MaterialImportRequest,
  ) => Promise<{ readonly ok: boolean; readonly filePath?: string; readonly error?: string }>
}

export interface StoredMaterial {
  /** Empty on failure. */
  readonly filePath: string
  readonly error?: string
}

export interface MaterialImport {
  readonly nodes: readonly DraftNodeOf<'material'>[]
  readonly importFailures: readonly { readonly fileName: string; readonly message: string }[]
  /** Always empty: each file's address is released as soon as the file is stored. */
  readonly temporaryObjectUrls: readonly string[]
}

const IMPORT_FAILED = '素材导入失败。'
const GRID_COLUMNS = 3

export function mediaKindOfFile(file: Pick<File, 'name' | 'type'>): MediaKind | undefined {
  return [file.type, mimeTypeOfPath(file.name)].map(assetTypeOfMimeType).find(isMediaKind)
}

export async function saveDroppedMaterialFile(
  file: File,
  kind: MediaKind,
  rootFolderPath: string,
  bridge: MaterialImportBridge = desktop(),
): Promise<StoredMaterial> {
  const failure = (error: string) => ({ filePath: '', error })
  // The folder's name may itself end in a blank.
  if (!rootFolderPath.trim() || !bridge.importMaterialFile || !bridge.registerDroppedMaterialSource) {
    return failure('当前画布的素材导入尚未就绪。')
  }
  try {
    const source = await bridge.registerDroppedMaterialSource(file, 'material-import')
    if (!source.ok || !source.capabilityId) return failure((!source.ok && source.error) || '素材来源无法确认。')
    const { ok, filePath, error } = await bridge.importMaterialFile({
      assetType: kind,
      fileName: file.name,
      projectFolderPath: rootFolderPath,
      sourceCapabilityId: source.capabilityId,
    })
    return ok && filePath ? { filePath } : failure(error || '素材未能保存到当前画布。')
  } catch (error) {
    return failure(errorMessage(error, IMPORT_FAILED))
  }
}

/** Gives the files their places in turn. A row starts below the tallest node of the one above. */
export function createMaterialGrid(origin: Point) {
  const cell = defaultNodeFrames.material
  let [top, bottom] = [origin.y, origin.y]
  return (index: number, { width, height }: Size): Point => {
    const column = index % GRID_COLUMNS
    if (column === 0 && index > 0) top = bottom + NODE_GAP
    bottom = Math.max(bottom, top + Math.max(cell.height, height))
    return { x: Math.round(origin.x + column * (Math.max(cell.width, width) + NODE_GAP)), y: Math.round(top) }
  }
}

function materialData(file: File, kind: MediaKind, filePath: string, { durationMs, width, height }: ProbedPreview) {
  return {
    ...(durationMs ? { durationMs } : {}),
    fileName: file.name,
    filePath,
    fileSize: formatFileSize(file.size),
    kind,
    mimeType: file.type,
    objectUrl: displayUrl(filePath),
    previewHeight: height,
    previewWidth: width,
  }
}

/**
 * Stores the image, video and audio files among `files` and makes their nodes; the caller inserts them. Files go one
 * after another, because the main process admits one import into a canvas at a time.
 */
export async function importMaterialFiles(
  files: Iterable<File>,
  origin: Point,
  rootFolderPath: string,
  bridge: MaterialImportBridge = desktop(),
): Promise<MaterialImport> {
  const startedAt = Date.now()
  const nodes: DraftNodeOf<'material'>[] = []
  const placeInGrid = createMaterialGrid(origin)
  const importFailures: MaterialImport['importFailures'][number][] = []
  const media = [...files].flatMap((file) => {
    const kind = mediaKindOfFile(file)
    return kind ? { file, kind } : []
  })
  for (const [index, { file, kind }] of media.entries()) {
    const url = URL.createObjectURL(file)
    const [preview, { filePath, error }] = await Promise.all([
      probeMediaPreviewSize(kind, url),
      saveDroppedMaterialFile(file, kind, rootFolderPath, bridge),
    ]).finally(() => URL.revokeObjectURL(url))
    const position = placeInGrid(index, preview)
    if (!filePath) {
      importFailures.push({ fileName: file.name, message: error || IMPORT_FAILED })
      continue
    }
    nodes.push({
      id: `v2-material-${startedAt}-${index}`,
      type: NODE_TYPES.material,
      data: materialData(file, kind, filePath, preview),
      position,
      style: { height: preview.height, width: preview.width },
    })
  }
  return Object.freeze({ nodes, importFailures, temporaryObjectUrls: [] })
}
