import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type * as Keyring from '@napi-rs/keyring'
import { codedError } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE, type HostSecrets } from './host.ts'

const CIPHER = 'aes-256-gcm'
const FORMAT_VERSION = 1
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const KEYRING_ACCOUNT = 'secret-storage-key'

/** The key that the system keeps under this service name, made on first use; null without a usable keyring. */
export function readKeyringKey(service: string): Uint8Array | null {
  try {
    const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof Keyring
    // The library's fallback on Linux, the kernel's keyring, forgets the key at the next boot.
    const entry = new Entry(service, KEYRING_ACCOUNT, { linux: { store: 'secret-service' } })
    if (entry.getPassword() === null) entry.setPassword(randomBytes(KEY_BYTES).toString('base64'))
    const key = Buffer.from(entry.getPassword() ?? '', 'base64')
    return key.length === KEY_BYTES ? key : null
  } catch {
    return null
  }
}

/** Encrypted bytes are a version byte, the nonce, the tag and the cipher text. */
export function createSecrets(readKey: () => Uint8Array | null): HostSecrets {
  let knownKey: Uint8Array | null = null
  const currentKey = () => (knownKey ??= readKey())

  function requireKey(): Uint8Array {
    const key = currentKey()
    if (!key) throw codedError(HOST_UNAVAILABLE, 'secret storage')
    return key
  }

  return Object.freeze<HostSecrets>({
    isAvailable: () => currentKey() !== null,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv(CIPHER, requireKey(), nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Uint8Array.of(FORMAT_VERSION), nonce, cipher.getAuthTag(), body])
    },
    decrypt(bytes) {
      const tagStart = 1 + NONCE_BYTES
      const bodyStart = tagStart + TAG_BYTES
      if (bytes[0] !== FORMAT_VERSION || bytes.length < bodyStart) throw codedError('DESKTOP_SECRET_UNREADABLE')
      const decipher = createDecipheriv(CIPHER, requireKey(), bytes.subarray(1, tagStart))
      decipher.setAuthTag(bytes.subarray(tagStart, bodyStart))
      return Buffer.concat([decipher.update(bytes.subarray(bodyStart)), decipher.final()]).toString('utf8')
    },
  })
}
