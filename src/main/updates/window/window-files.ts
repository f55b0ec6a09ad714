/*
 * Puts the logo, the first status and the page into one folder and returns their paths. The logo
 * comes first, because the page can only name it once the copy has succeeded. A failed copy merely
 * leaves the logo out, whereas a failure to make the folder or to write the status or the page
 * rejects the whole call.
 */
import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { UPDATE_WINDOW_FILES, updateWindowStatus } from '#shared/updates/window-status.ts'
import { createUpdateWindowHtml } from './window-page.ts'

export interface UpdateWindowFilesRequest {
  readonly updateDir: string
  readonly latestVersion: string
  readonly preview?: boolean
  readonly brandPicturePath: string
}

export interface UpdateWindowPaths {
  /** Empty without a logo. */
  readonly logoPath: string
  readonly statusPath: string
  readonly windowPath: string
}

/** Everything that the window needs, so that it can be shown while the application's own files are exchanged. */
export async function writeUpdateWindowFiles(request: UpdateWindowFilesRequest): Promise<UpdateWindowPaths> {
  const { updateDir, latestVersion, preview = false, brandPicturePath } = request
  await mkdir(updateDir, { recursive: true })
  const copiedLogo = join(updateDir, UPDATE_WINDOW_FILES.logo)
  const logoPath = await copyFile(brandPicturePath, copiedLogo).then(
    () => copiedLogo,
    () => '',
  )
  const statusPath = join(updateDir, UPDATE_WINDOW_FILES.status)
  // The page is built with the same phase and version, so its first reading of this file changes
  // no text.
  await writeFile(statusPath, JSON.stringify(updateWindowStatus('working', latestVersion)))
  const windowPath = join(updateDir, UPDATE_WINDOW_FILES.page)
  await writeFile(windowPath, createUpdateWindowHtml({ latestVersion, logoPath, preview }))
  return Object.freeze({ logoPath, statusPath, windowPath })
}
