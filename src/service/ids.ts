import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Store } from './store.ts'

export type NextId = (prefix: string) => string

export const sha256Hex = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')
/** In the same time for every wrong text. */
export const isSameSecret = (a: string, b: string) =>
  timingSafeEqual(Buffer.from(sha256Hex(a)), Buffer.from(sha256Hex(b)))

export const randomHex = (bytes: number): string => randomBytes(bytes).toString('hex')

/** For ids that must have the form of a UUID, as the references of a run request do. */
export function uuidOf(id: string): string {
  return sha256Hex(id).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5')
}

/** Ids follow from a seed and a stored count: the same seed gives the same ids. Never use one as a secret. */
export function createIds(store: Store, seed = randomHex(16)): NextId {
  const counts = store.table<number>('idCounts')
  return (prefix) => {
    const count = counts.put(prefix, (counts.get(prefix) ?? 0) + 1)
    return `${prefix}-${sha256Hex(`${seed}:${prefix}:${count}`).slice(0, 24)}`
  }
}
