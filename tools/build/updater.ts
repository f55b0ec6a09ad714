// The program that installs updates: one CommonJS file that runs alone, as a single executable takes it.
import path from 'node:path'
import type { BuildEnvironmentOptions } from 'vite'

export const UPDATER_SCRIPT = 'updater.cjs'

export const updaterBuild = (outDir: string): BuildEnvironmentOptions => ({
  outDir,
  target: 'node20',
  minify: false,
  reportCompressedSize: false,
  rolldownOptions: {
    input: path.resolve(import.meta.dirname, '../../src/main/updater.ts'),
    output: { format: 'cjs', entryFileNames: UPDATER_SCRIPT, codeSplitting: false },
  },
})
