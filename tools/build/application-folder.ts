import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { RUNTIME_FILES, RUNTIME_FOLDER } from '../../src/main/extensions/jobs/runtime-files.ts'
import { writeBuildMetadata } from './build-metadata.ts'
import { hiddenViews } from './outputs.ts'

const project = JSON.parse(readFileSync('package.json', 'utf8')) as {
  name: string
  version: string
  dependencies: Record<string, string>
}

/** They hold native code or programs, so they are loaded from their folders and never bundled. */
export const RUNTIME_PACKAGES = Object.keys(project.dependencies)

/** Puts in place what is copied and not built, so that the application runs from `out` wherever that is. */
export function prepareApplicationFolder(out: string): void {
  for (const folder of ['resources', 'standalone', 'node_modules']) {
    rmSync(path.join(out, folder), { recursive: true, force: true })
  }
  mkdirSync(path.join(out, 'standalone'), { recursive: true })
  const description = { name: project.name, version: project.version, type: 'module' }
  writeFileSync(path.join(out, 'package.json'), `${JSON.stringify(description, null, 2)}\n`)
  writeBuildMetadata(out)
  cpSync('resources', path.join(out, 'resources'), { recursive: true })
  for (const { name, source, license } of Object.values(RUNTIME_FILES)) {
    const copied = path.join(out, 'resources', RUNTIME_FOLDER, name)
    cpSync(path.join('node_modules', source), copied)
    cpSync(path.join('node_modules', license), `${copied}.LICENSE`)
  }
  for (const markup of hiddenViews()) cpSync(markup, path.join(out, 'standalone', path.basename(markup)))
  if (!out.startsWith(process.cwd() + path.sep)) {
    symlinkSync(path.resolve('node_modules'), path.join(out, 'node_modules'), 'junction')
  }
}
