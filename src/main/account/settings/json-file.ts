import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { writeScopedJsonDurable } from '#main/platform/files/scoped-files.ts'

/** Null only for a file that is not there: one that cannot be read for a moment must never pass for a missing one. */
export function readIfPresent(path: string): Buffer | null {
  try {
    return readFileSync(path)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null
    throw error
  }
}

export const parseJson = (bytes: Buffer): unknown => JSON.parse(bytes.toString('utf8'))

export function writeAndReadBack(folder: string, fileName: string, value: object, mismatchCode: string): void {
  const path = join(folder, fileName)
  writeScopedJsonDurable(folder, path, value)
  if (JSON.stringify(parseJson(readFileSync(path))) !== JSON.stringify(value)) throw codedError(mismatchCode)
}
