import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** In the browser's profile: the browser can read there however it is confined, and other users cannot. */
export const handOverFolder = (profileFolder: string): string => join(profileFolder, 'hand-over')

/** The bytes lie in a private file for as long as `read` runs. */
export async function withHandOverFile(
  folder: string,
  bytes: Uint8Array,
  read: (file: string) => Promise<void>,
): Promise<void> {
  const file = join(folder, randomUUID())
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await writeFile(file, bytes, { flag: 'wx', mode: 0o600 })
    await read(file)
  } finally {
    // What cannot be removed now goes at the browser's next start.
    await rm(file, { force: true, maxRetries: 5 }).catch(() => {})
  }
}
