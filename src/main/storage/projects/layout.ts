/*
 * Computes where everything in a project's metadata folder lies, from the root path alone and
 * without touching the disk. getProjectMemoryLayout joins fixed names onto the root and freezes
 * the result, so callers can share a layout without one changing it for another.
 */
import { join } from 'node:path'
import { METADATA_FOLDER } from '#main/platform/files/folders.ts'

export { METADATA_FOLDER }
export const PROJECT_RECORD_FILE = 'project.json'
export const PERSONAL_MARKER_FILE = 'managed-canvas.json'

/**
 * The keys are artifact kinds and the values folder names. They differ in part, as in `image` and
 * `images`, so a kind must be mapped and not used as a folder.
 */
export const ARTIFACT_FOLDERS = Object.freeze({
  audio: 'audio',
  file: 'files',
  image: 'images',
  text: 'text',
  video: 'videos',
})

export type ArtifactKind = keyof typeof ARTIFACT_FOLDERS

/** The paths of a canvas root's metadata folder: computed, never stored. */
export interface ProjectMemoryLayout {
  readonly metaPath: string
  readonly memoryPath: string
  readonly agentsPath: string
  readonly skillsPath: string
  readonly workflowsPath: string
  readonly manifestPath: string
  readonly projectFilePath: string
  readonly runsPath: string
  readonly artifactsPath: string
  /** Relative to the metadata folder. */
  readonly artifactFolders: Readonly<Record<ArtifactKind, string>>
  readonly cachePath: string
  readonly backupPath: string
  /**
   * Lies inside backupPath, so removing that folder removes the canvas backups too.
   */
  readonly workflowBackupsPath: string
}

/**
 * Object.fromEntries loses the key names, hence the cast; it holds because the entries come from
 * ARTIFACT_FOLDERS itself.
 */
export function mapArtifactFolders(pathOf: (folder: string) => string): Readonly<Record<ArtifactKind, string>> {
  const entries = Object.entries(ARTIFACT_FOLDERS).map(([kind, folder]) => [kind, pathOf(folder)])
  return Object.freeze(Object.fromEntries(entries) as Record<ArtifactKind, string>)
}

export function getProjectMemoryLayout(folderPath: string): ProjectMemoryLayout {
  // Relative folders pass, and then every path derived from them is relative as well, because join
  // does not resolve.
  if (typeof folderPath !== 'string' || folderPath === '') throw new Error('Invalid project folder path')
  const metaPath = join(folderPath, METADATA_FOLDER)
  const memoryPath = join(metaPath, 'memory')
  // The artifact folders use a plain slash, as in `artifacts/images`, and so read the same on each
  // platform, while the other paths take the platform's separator from join.
  return Object.freeze({
    metaPath,
    memoryPath,
    agentsPath: join(memoryPath, 'agents'),
    skillsPath: join(memoryPath, 'skills'),
    workflowsPath: join(memoryPath, 'workflows'),
    manifestPath: join(memoryPath, 'manifest.json'),
    projectFilePath: join(metaPath, PROJECT_RECORD_FILE),
    runsPath: join(metaPath, 'runs'),
    artifactsPath: join(metaPath, 'artifacts'),
    artifactFolders: mapArtifactFolders((folder) => `artifacts/${folder}`),
    cachePath: join(metaPath, 'cache'),
    backupPath: join(metaPath, 'backups'),
    workflowBackupsPath: join(metaPath, 'backups', 'workflows'),
  })
}
