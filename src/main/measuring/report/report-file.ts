import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'

/** Whole or not at all. Two processes that write the same report never share a temporary file. */
export function writeDurableJson(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true })
  replaceFileDurable(path, `${JSON.stringify(value, null, 2)}\n`, { tempPath: `${path}.${process.pid}.tmp` })
}
