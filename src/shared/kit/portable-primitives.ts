import { sha256 as nobleSha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'

// Import these as '#primitives': under Node the same names resolve to src/desktop/native-primitives.ts.

const encoder = new TextEncoder()

/** A page cannot tell a proxy from an object; nothing that crosses the bridge can be one. */
export function isProxy(_value: unknown): boolean {
  return false
}

/** Lowercase hex SHA-256 of bytes, or of a text's UTF-8 form. */
export function sha256(content: string | Uint8Array): string {
  return bytesToHex(nobleSha256(typeof content === 'string' ? encoder.encode(content) : content))
}

export function utf8Length(text: string): number {
  return encoder.encode(text).length
}
