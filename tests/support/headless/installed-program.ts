import { copyFileSync, cpSync, linkSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { inject } from 'vitest'
import { orNull } from '#shared/kit/records.ts'
import { PROGRAM_FILE } from '#shared/updates/install-entries.ts'

export const installedExecutable = (folder: string): string => path.join(folder, PROGRAM_FILE)
export const installedEntry = (folder: string): string => path.join(folder, 'main', 'start.js')

/** Puts the main process into a folder as it is installed on Windows, where the user's canvases may lie beside it. */
export function installProgram(folder: string): void {
  cpSync(path.dirname(path.dirname(inject('headlessProgram'))), folder, { recursive: true, verbatimSymlinks: true })
  const descriptionPath = path.join(folder, 'package.json')
  const description = JSON.parse(readFileSync(descriptionPath, 'utf8')) as object
  writeFileSync(descriptionPath, JSON.stringify({ ...description, packaged: true }))
  const executable = installedExecutable(folder)
  // Temporary folders may lie on another disk.
  if (orNull(() => (linkSync(process.execPath, executable), true)) === null) copyFileSync(process.execPath, executable)
}
