import { renameSync } from 'node:fs'
import { orNull } from '#shared/kit/records.ts'
import { isRecord, type UnknownRecord } from '#shared/kit/values.ts'

/** The record that a file holds. One that holds none is kept beside the file that will take its place. */
export function recordOrSetAside(path: string, text: string): UnknownRecord | undefined {
  const stored = orNull((): unknown => JSON.parse(text))
  if (isRecord(stored)) return stored
  renameSync(path, `${path}.damaged-${Date.now()}`)
  return undefined
}
