/*
 * Recognises a copy of the application by its package name, by its source files, or by the files
 * of a packaged build, in that order.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'

const OWN_PACKAGE = 'tessary-hub'
const ENTRY_FILES = ['src/main/start.ts', 'main/main.js']
const PAGE_SOURCES = ['src/pages/app/root.tsx']
const PACKAGED_PROGRAMS = ['resources/app.asar', 'resources/app', 'Tessary Hub.exe', 'TessaryCorvelune.exe']

/** A copy of the application inside a project holds thousands of files that are nobody's material. */
export function looksLikeTessaryAppDirectory(folder: string): boolean {
  const holds = (paths: readonly string[]) => paths.some((path) => existsSync(join(folder, path)))
  // A missing or broken manifest is no failure: the first two tests then do not match, and the one
  // for a packaged build still runs.
  const manifest = orNull((): unknown => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')))
  if (trimmedText(asRecord(manifest).name).toLowerCase() === OWN_PACKAGE) return true
  if (manifest && holds(ENTRY_FILES) && holds(PAGE_SOURCES)) return true
  return holds(['resources/package-channel.json']) && holds(PACKAGED_PROGRAMS)
}
