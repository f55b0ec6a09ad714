/*
 * Declares the request channels through which a page opens paths, saves artifacts or text and
 * exports co-creation resources, with the shapes of their arguments and answers. Refusals come
 * back as values with `ok` false, so a caller tests that first. Both artifact saves name
 * `rootGrantId` as their grant; the other channels here name none.
 */
import { request, type Failure, type Result } from './channel.ts'

export interface ArtifactSource {
  readonly sourceFilePath: string
  readonly suggestedFileName?: string
}

export interface FileFilter {
  readonly name: string
  readonly extensions: readonly string[]
}

export interface SaveTextRequest {
  readonly content: string
  readonly defaultExtension?: string
  readonly filters?: readonly FileFilter[]
  readonly suggestedFileName?: string
}

export type OpenAnswer = { readonly ok: true; readonly error?: '' } | Failure

/**
 * `canceled` is declared on both shapes without a path, so it can be tested directly: true means a
 * cancelled save, undefined a failure.
 */
export type SaveAnswer =
  | { readonly ok: true; readonly filePath: string; readonly folderPath: string }
  | { readonly ok: false; readonly canceled: true; readonly error?: undefined }
  | (Failure & { readonly canceled?: undefined })

export type BatchItemOutcome =
  | { readonly index: number; readonly status: 'saved'; readonly filePath: string }
  | { readonly index: number; readonly status: 'failed'; readonly error: string }

/**
 * The counts stand beside `ok`, so a partial result can be told: two saved and one failed gives 2
 * and 1.
 */
export interface BatchSaveAnswer {
  readonly ok: boolean
  readonly canceled?: true
  readonly folderPath?: string
  readonly savedCount: number
  readonly failedCount: number
  readonly items: readonly BatchItemOutcome[]
  readonly error?: string
}

export type CoCreationResourceId = 'guide' | 'delivery-template'
export type CoCreationAnswer = Result<{ readonly label: string; readonly path: string; readonly rootPath: string }>

/**
 * The type of `saveArtifactsAs` admits a longer list, so only a check at run time can hold this
 * limit.
 */
export const SAVE_ARTIFACT_BATCH_MAX_ITEMS = 100

export const USER_FILES_CHANNELS = Object.freeze({
  openPath: request<[path: string], OpenAnswer>('desktop:open-path'),
  showInFolder: request<[path: string], OpenAnswer>('desktop:open-item-folder'),
  saveArtifactAs: request<[source: ArtifactSource], SaveAnswer>('desktop:save-artifact-as', { grant: 'rootGrantId' }),
  saveArtifactsAs: request<[batch: { readonly items: readonly ArtifactSource[] }], BatchSaveAnswer>(
    'desktop:save-artifacts-as',
    { grant: 'rootGrantId' },
  ),
  saveTextFileAs: request<[request: SaveTextRequest], SaveAnswer>('desktop:save-text-file-as'),
  exportCoCreation: request<[request: { readonly resourceId: CoCreationResourceId }], CoCreationAnswer>(
    'desktop:export-co-creation-resource',
  ),
})
