import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ChildProgram } from '#desktop/child-programs.ts'
import { readInstallation } from '#main/platform/installation.ts'
import { CODEC_FOLDER, CODEC_PROGRAM } from './formats/codec/codec-files.ts'

/** One file, which has been checked before this process was started. */
function loadCodec(): Promise<unknown> {
  const { resourcesFolder } = readInstallation(import.meta.url)
  return import(/* @vite-ignore */ pathToFileURL(join(resourcesFolder, CODEC_FOLDER, CODEC_PROGRAM)).href)
}

/** Each runs as soon as it is loaded, and serves the one job that its parent sends. */
const PROGRAMS: Readonly<Partial<Record<ChildProgram, () => Promise<unknown>>>> = {
  cutout: async () => (await import('./jobs/cutout/cutout-child.ts')).serveCutout(),
  codec: loadCodec,
  psd: async () => (await import('./formats/psd/psd-child.ts')).servePsd(),
  pdf: async () => (await import('./formats/pdf/pdf-child.ts')).servePdf(),
}

/** Never a path: a name that is not in the table ends the process with a failure. */
export async function runChildProgram(name: string): Promise<void> {
  const load = Object.hasOwn(PROGRAMS, name) ? PROGRAMS[name as ChildProgram] : undefined
  if (!load) process.exit(1)
  await load()
}
