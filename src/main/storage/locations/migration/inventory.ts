import { lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { isAbsolute, join, normalize, sep } from 'node:path'
import { sha256 } from '#primitives'
import { errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asRecord, asText, compareTexts } from '#shared/kit/values.ts'
import { digestFile, type FileDigest } from '#main/platform/files/file-digest.ts'
import { ensure } from './roots.ts'

export const MAX_INVENTORY_ENTRIES = 200_000

// The digest is taken over the entries as they are, so the order of their keys is part of the format.
export interface InventoryFile extends FileDigest {
  readonly relativePath: string
  readonly type: 'file'
}
export type StorageInventoryEntry = InventoryFile | { readonly relativePath: string; readonly type: 'directory' }
export type Inventory = readonly StorageInventoryEntry[]

export interface InventoryOptions {
  readonly excludeRelativePaths?: readonly string[]
  /** For a cache that the page engine is writing to: what vanishes while it is read is left out. */
  readonly isInUse?: boolean
  /** Called between pieces of work; it stops the inventory by throwing. */
  readonly checkpoint?: () => void
}

export const filesOf = (entries: Inventory): InventoryFile[] => entries.filter((entry) => entry.type === 'file')
export const bytesOf = (entries: Inventory): number => filesOf(entries).reduce((sum, file) => sum + file.byteLength, 0)
export const inventoryDigest = (entries: Inventory): string => sha256(JSON.stringify(entries))
export const isByteCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

/** Every folder and file below the root, depth first, in an order that does not depend on the system's language. */
export async function inventory(root: string, options: InventoryOptions = {}): Promise<Inventory> {
  const excluded = new Set(options.excludeRelativePaths?.map(normalize))
  const entries: StorageInventoryEntry[] = []

  async function addEntry(relativePath: string): Promise<void> {
    const stat = lstatSync(join(root, relativePath))
    ensure(!stat.isSymbolicLink(), 'SOURCE_INVALID', 'links are not allowed in owned storage')
    if (excluded.has(relativePath)) return
    if (stat.isDirectory()) {
      entries.push({ relativePath, type: 'directory' })
      return visit(relativePath)
    }
    ensure(stat.isFile(), 'SOURCE_INVALID', 'unknown filesystem entries are not allowed')
    ensure(stat.nlink === 1, 'SOURCE_INVALID', 'multi-link files are not allowed')
    entries.push({ ...(await digestFile(join(root, relativePath), options.checkpoint)), relativePath, type: 'file' })
  }

  async function visit(folder: string): Promise<void> {
    const names = await readdir(join(root, folder))
    for (const name of names.sort((a, b) => compareTexts(a, b, 'zh-CN'))) {
      options.checkpoint?.()
      await addEntry(join(folder, name)).catch((error: unknown) => {
        if (!options.isInUse || errorCode(error) !== 'ENOENT') throw error
      })
      ensure(entries.length <= MAX_INVENTORY_ENTRIES, 'SOURCE_INVALID', 'owned storage inventory is too large')
    }
  }

  await visit('')
  return Object.freeze(entries)
}

function safeEntry(value: unknown, seen: Set<string>): StorageInventoryEntry {
  const { byteLength, digest, relativePath: stored, type } = asRecord(value)
  const relativePath = normalize(asText(stored))
  const isInside = relativePath !== '.' && !isAbsolute(relativePath) && relativePath.split(sep)[0] !== '..'
  ensure(isInside && !seen.has(relativePath), 'CLEANUP_PROOF_INVALID', 'cleanup entry escaped its source root')
  seen.add(relativePath)
  if (type === 'directory') return { relativePath, type }
  const isProven = type === 'file' && isByteCount(byteLength) && matches(digest, HEX64_PATTERN)
  ensure(isProven, 'CLEANUP_PROOF_INVALID', 'cleanup file proof is invalid')
  return { byteLength, digest, relativePath, type }
}

/** The reader of an inventory that goes into or comes out of a proof. */
export function safeInventory(value: unknown): Inventory {
  const isBounded = Array.isArray(value) && value.length <= MAX_INVENTORY_ENTRIES
  ensure(isBounded, 'CLEANUP_PROOF_INVALID', 'cleanup inventory is invalid')
  const seen = new Set<string>()
  return Object.freeze(value.map((entry) => safeEntry(entry, seen)))
}
