/*
 * Keeps one random secret for each root in a file, and derives from it the keyed hashes that stand
 * for ids in a ledger. `openReferenceKey` makes the file if there is none, then reads it once and
 * holds the key in memory. `refFor` works from that memory alone, so its callers run
 * `assertCurrent` themselves to learn whether the file is still the one that was read.
 */
import { createHmac, randomBytes as systemRandomBytes } from 'node:crypto'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { diagnosticsFailure, refusing } from '#shared/diagnostics/failures.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { matching, oneOf, orNull, text } from '#shared/kit/records.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { writeScopedTextDurable } from '#main/platform/files/scoped-files.ts'
import { stableReadFile } from '#main/platform/files/stable-reads.ts'
import { REF_KINDS, type RefFor } from './types.ts'

const SECRET_BYTES = 32
const MAX_FILE_BYTES = 128
const SECRET_LINE = /^[0-9a-f]{64}\n$/
/**
 * Half of the 64 hex digits of a SHA-256 hash, which is 128 bits. The patterns for references and
 * ledger file names expect just this length.
 */
const REF_DIGITS = 32

export interface ReferenceKey {
  readonly path: string
  /** Does not look at the file. */
  readonly refFor: RefFor
  /** Another file in its place, or another content, ends the use of this key. */
  readonly assertCurrent: () => void
}

function readSecret(path: string) {
  const { identity, bytes } = stableReadFile(path, { maxBytes: MAX_FILE_BYTES })
  // `latin1` gives each byte a character of its own, so two different contents never compare as
  // equal. UTF-8 would turn different broken bytes into the same replacement character.
  return { object: `${identity.dev}:${identity.ino}`, line: bytes.toString('latin1') }
}

function createSecret(rootPath: string, path: string, randomBytes: (count: number) => Uint8Array): void {
  const secret = randomBytes(SECRET_BYTES)
  // The source of random bytes can be passed in, so its length is checked before a short key
  // reaches the disk.
  if (secret.length !== SECRET_BYTES) throw diagnosticsFailure('SAFE_DIAGNOSTICS_SECRET_INVALID')
  try {
    writeScopedTextDurable(rootPath, path, `${Buffer.from(secret).toString('hex')}\n`, { createOnly: true })
  } catch (error) {
    // Somebody else was faster: that key holds.
    if (errorCode(error) !== 'PORTABLE_TARGET_CONFLICT') throw error
  }
  ignoringFailure(() => chmodSync(path, 0o600))
}

/** Makes the key at the first use of a root. A damaged one is never replaced. */
export function openReferenceKey(
  rootPath: string,
  folder: string,
  randomBytes: (count: number) => Uint8Array = systemRandomBytes,
): ReferenceKey {
  const path = join(folder, 'reference-key')
  if (!linkStatusIfPresent(path)) createSecret(rootPath, path, randomBytes)
  // Read back even when it was just made: if another process was first, its key is the one in the
  // file, and both go on with that.
  const held = readSecret(path)
  const key = Buffer.from(matching(held.line, SECRET_LINE, refusing('SAFE_DIAGNOSTICS_SECRET_INVALID')), 'hex')

  return Object.freeze<ReferenceKey>({
    path,
    refFor(kind, given) {
      oneOf(kind, REF_KINDS, refusing('SAFE_DIAGNOSTICS_REF_KIND_INVALID'))
      const identity = text(given, { maxLength: 1_024, noControls: true }, refusing('SAFE_DIAGNOSTICS_SCHEMA_INVALID'))
      // The kind is part of what is hashed, so one id gives unrelated digits as a node and as an
      // attempt. The identity may hold no control characters, so the zero character marks clearly
      // where the kind ends.
      const digits = createHmac('sha256', key).update(`${kind}\0${identity}`, 'utf8').digest('hex')
      return `${kind}_${digits.slice(0, REF_DIGITS)}`
    },
    assertCurrent() {
      // A file that is missing or cannot be read gives null here, and counts as changed.
      const found = orNull(() => readSecret(path))
      if (found?.object !== held.object || found.line !== held.line) {
        throw diagnosticsFailure('SAFE_DIAGNOSTICS_SECRET_CHANGED')
      }
    },
  })
}
