/*
 * Builds the main process with vite into a temporary folder, exchanging the desktop host module
 * for the headless one. The default export serves vitest as global setup: it builds, provides the
 * program's path to the tests, and returns the removal of the folder, which vitest calls as
 * teardown.
 */
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { build } from 'vite'
import type { TestProject } from 'vitest/node'
import { prepareApplicationFolder, RUNTIME_PACKAGES } from '../../../tools/build/application-folder.ts'
import { trustTable } from '../../../tools/build/extension-packages.ts'
import { codecBuild, codecRecord } from '../../../tools/build/image-codec.ts'
import { programEntries } from '../../../tools/build/outputs.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The main process with the stand-in host, built from today's sources. */
    readonly headlessProgram: string
  }
}

/** Builds the real main process, with only the desktop host exchanged. */
export async function buildHeadlessProgram() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'tessary-headless-')))
  const outDir = path.join(folder, 'main')
  prepareApplicationFolder(folder)
  // `writeFileSync` makes no folders, so `prepareApplicationFolder` has to run first.
  writeFileSync(path.join(folder, 'standalone', 'bridge.js'), '')
  // Shared by both builds: dependencies are bundled except `RUNTIME_PACKAGES`, and no vite config
  // file is read.
  const common = {
    configFile: false,
    publicDir: false,
    logLevel: 'error',
    ssr: { noExternal: true, external: RUNTIME_PACKAGES },
  } as const
  await build({ ...common, plugins: [codecRecord()], build: { ...codecBuild(folder), ssr: true } })
  // The alias path is resolved from the working directory, so the build has to start at the
  // repository root. Entry files keep their names without a hash, which lets the path to start.js
  // be fixed below.
  await build({
    ...common,
    define: { EXTENSION_TRUST: JSON.stringify(trustTable()) },
    resolve: { alias: { '#desktop/create-host.ts': path.resolve('tests/support/headless/host.ts') } },
    build: {
      ssr: true,
      outDir,
      emptyOutDir: true,
      target: 'node20',
      sourcemap: true,
      minify: false,
      rolldownOptions: {
        input: programEntries('src/main'),
        output: { format: 'esm', entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  })
  return {
    program: path.join(outDir, 'start.js'),
    remove: () => rmSync(folder, { recursive: true, force: true }),
  }
}

/** Once for a run of the tests. */
export default async function provideHeadlessProgram(project: TestProject): Promise<() => void> {
  const { program, remove } = await buildHeadlessProgram()
  project.provide('headlessProgram', program)
  return remove
}
