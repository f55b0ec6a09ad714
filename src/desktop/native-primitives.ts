import { createHash } from 'node:crypto'
import { types } from 'node:util'

// What '#primitives' resolves to under Node; src/shared/kit/portable-primitives.ts gives the same answers in a page.

export const isProxy: (value: unknown) => boolean = types.isProxy

export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

export function utf8Length(text: string): number {
  return Buffer.byteLength(text, 'utf8')
}
