import { request, type Result } from './channel.ts'

export const SUPPORTED_MATERIAL_TYPES = ['audio', 'image', 'video', 'document'] as const
export type MaterialType = (typeof SUPPORTED_MATERIAL_TYPES)[number]

export interface InCanvas {
  /** The canvas root as the page knows it: when given, it must be the granted one. */
  readonly projectFolderPath?: string
}

export interface OwnedSource extends InCanvas {
  /** Inside the canvas root: absolute, or relative to it. */
  readonly sourceFilePath: string
}

export interface MaterialImportRequest extends InCanvas {
  readonly assetType: MaterialType
  readonly fileName: string
  /** From `registerDroppedMaterialSource`; the import uses it up. */
  readonly sourceCapabilityId: string
}

export interface ImportedMaterial {
  readonly filePath: string
  readonly document?: { readonly ok: true; readonly content: string; readonly extension: string }
}

const GRANTED = { grant: 'rootGrantId' } as const

export const MATERIAL_CHANNELS = Object.freeze({
  importMaterialFile: request<[MaterialImportRequest], Result<ImportedMaterial>>(
    'desktop:import-material-file',
    GRANTED,
  ),
  /** Every call writes a new picture among the canvas's images. */
  ensureMaterialVideoThumbnail: request<
    [OwnedSource & { readonly fileName?: string }],
    Result<{ readonly thumbnailPath: string }>
  >('desktop:ensure-material-video-thumbnail', GRANTED),
  /** A PNG picture of at most 960 pixels a side, from a cache outside the canvas. */
  ensureCanvasImageThumbnail: request<
    [OwnedSource & { readonly expectedContentSha256?: string }],
    Result<{
      readonly contentSha256: string
      readonly thumbnailPath: string
      /** The same picture for a card of at most 384 pixels. */
      readonly cardPath: string
    }>
  >('desktop:ensure-canvas-image-thumbnail', GRANTED),
  readMaterialAudioBytes: request<[OwnedSource], Result<{ readonly bytes: Uint8Array }>>(
    'desktop:read-material-audio-bytes',
    GRANTED,
  ),
  saveCapturedVideoFrame: request<
    [InCanvas & { readonly dataUrl: string; readonly fileName?: string }],
    Result<{ readonly filePath: string; readonly fileSize: number }>
  >('desktop:save-captured-video-frame', GRANTED),
})
