/*
 * Keeps media files on disk under the digest of their bytes, and what is known about them in a
 * table. Adding the same bytes twice gives two assets with their own id, owner and token but one
 * shared file, so that file is needed as long as any row names its digest.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { extensionsByMimeType } from '#shared/media/media-types.ts'
import { type NextId, randomHex, sha256Hex, uuidOf } from '../ids.ts'
import type { MediaFacts, MediaFile } from '../media/work-orders.ts'
import { replaceFile, type Store } from '../store.ts'

const EXTENSIONS = extensionsByMimeType(['png', 'jpg', 'webp', 'mp4', 'mov', 'webm', 'mp3', 'wav', 'm4a'])

export interface Asset extends MediaFacts {
  readonly id: string
  readonly accountId: string
  /** An upload's purpose, or "result". */
  readonly purpose: string
  readonly sizeBytes: number
  readonly sha256: string
  /** Whoever knows it may download the file. */
  readonly token: string
}

export interface Assets {
  readonly add: (accountId: string, purpose: string, file: MediaFile) => Asset
  readonly byId: (id: string) => Asset | undefined
  readonly ownedBy: (accountId: string, id: string) => Asset | undefined
  readonly read: (asset: Asset) => Promise<Buffer>
}

export interface AssetsNeeds {
  readonly dataFolder: string
  readonly store: Store
  readonly nextId: NextId
}

/**
 * Made from the kind and the type, not from the name on disk: kind `image` with type `image/png`
 * gives `image.png`. Types outside the list end in `.bin`.
 */
export const assetFileName = (asset: Asset): string => `${asset.kind}.${EXTENSIONS.get(asset.mimeType) ?? 'bin'}`

export function assetUrl(origin: string, asset: Asset): string {
  return `${origin}/runtime/assets/${asset.id}/${assetFileName(asset)}?token=${asset.token}`
}

export function createAssets({ dataFolder, store, nextId }: AssetsNeeds): Assets {
  const assets = store.table<Asset>('assets')
  const pathOf = (sha256: string) => join(dataFolder, 'assets', sha256)

  return Object.freeze<Assets>({
    add(accountId, purpose, { bytes, ...facts }) {
      const sha256 = sha256Hex(bytes)
      // Written before the row, so a write that throws leaves no asset without its file.
      replaceFile(pathOf(sha256), bytes)
      const id = uuidOf(nextId('asset'))
      return assets.put(id, { ...facts, id, accountId, purpose, sizeBytes: bytes.length, sha256, token: randomHex(24) })
    },
    byId: assets.get,
    // Someone else's asset looks the same as an unknown id: both give undefined.
    ownedBy(accountId, id) {
      const asset = assets.get(id)
      return asset?.accountId === accountId ? asset : undefined
    },
    read: (asset) => readFile(pathOf(asset.sha256)),
  })
}
