// The codec of the image editor: one program in one file, with a record by which the application knows it again.
import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { EnvironmentOptions, Plugin } from 'vite'
import {
  CODEC_FOLDER,
  CODEC_PROGRAM,
  CODEC_RECORD,
  type CodecBuildRecord,
} from '../../src/main/extensions/formats/codec/codec-files.ts'

const SOURCE = 'src/main/extensions/formats/codec/image-codec.ts'

/**
 * With code splitting off, dynamic imports also end up in the one file, so a single digest covers
 * the whole program. The folder is emptied on each build, and the record has to be written after
 * that.
 */
export const codecBuild = (out: string): EnvironmentOptions['build'] => ({
  outDir: path.join(out, 'resources', CODEC_FOLDER),
  emptyOutDir: true,
  target: 'node20',
  minify: false,
  reportCompressedSize: false,
  rolldownOptions: {
    input: SOURCE,
    output: { format: 'esm', entryFileNames: CODEC_PROGRAM, codeSplitting: false },
  },
})

/**
 * One digest over the contents in the order given, without names or separators, so the same files
 * in another order give another digest.
 */
const digestOf = (...files: readonly string[]): string => {
  const hash = createHash('sha256')
  for (const file of files) hash.update(readFileSync(file))
  return hash.digest('hex')
}

/** Writes the record beside the program. */
export function codecRecord(): Plugin {
  return {
    name: 'image-codec-record',
    writeBundle({ dir = '' }, bundle) {
      const program = bundle[CODEC_PROGRAM]
      // An output without the program gets no record.
      if (program?.type !== 'chunk') return
      // Modules that the bundler makes up have no absolute path and no file to read, so they are
      // left out of the source digest. The helper's digest is read from the written file, which is
      // why this happens in `writeBundle`.
      const record: CodecBuildRecord = {
        schemaVersion: 1,
        architecture: process.arch,
        managedRuntime: 'node',
        sourceSha256: digestOf(...program.moduleIds.filter((id) => path.isAbsolute(id))),
        helperSha256: digestOf(path.join(dir, CODEC_PROGRAM)),
      }
      writeFileSync(path.join(dir, CODEC_RECORD), `${JSON.stringify(record, null, 2)}\n`)
    },
  }
}
