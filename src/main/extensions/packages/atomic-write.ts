import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { openStableOwnedFile, readAndClose } from '#main/platform/files/owned-files.ts'

export interface AtomicWrite {
  /** Holds the temporary file. The destination lies in it or below. */
  readonly root: string
  readonly destination: string
  readonly bytes: Uint8Array
  /** Right before the new bytes take the destination's name; what it throws stops the write. */
  readonly beforePublish?: () => void
}

export function atomicWrite({ root, destination, bytes, beforePublish }: AtomicWrite): void {
  replaceFileDurable(destination, bytes, {
    tempPath: join(root, `.publish-${randomUUID()}.tmp`),
    beforeRename(path) {
      const written = readAndClose(openStableOwnedFile(root, path, { maxBytes: bytes.length }))
      if (!written.equals(bytes)) throw new Error('扩展保存复读不一致。')
      beforePublish?.()
    },
  })
}
