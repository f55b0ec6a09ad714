/*
 * Tests that encrypted text comes back only under its own key and from intact bytes, and that a
 * missing key makes encryption throw.
 */
import { expect, test } from 'vitest'
import { HOST_UNAVAILABLE } from './host.ts'
import { createSecrets } from './secrets.ts'

const withKey = (filler: number) => createSecrets(() => Buffer.alloc(32, filler))

test('only the same key reads a text back, and only from unchanged bytes', () => {
  const bytes = Buffer.from(withKey(1).encrypt('token 令牌'))
  expect(bytes.includes('token')).toBe(false)
  // Encrypting the same text twice under one key must give different bytes.
  expect(bytes.equals(withKey(1).encrypt('token 令牌'))).toBe(false)
  expect(withKey(1).decrypt(bytes)).toBe('token 令牌')
  expect(() => withKey(2).decrypt(bytes)).toThrow()
  // Flips one bit in each byte in turn and tries each shorter prefix, down to the empty one, so no
  // position may go unchecked.
  for (const index of bytes.keys()) {
    expect(() => withKey(1).decrypt(bytes.map((byte, at) => (at === index ? byte ^ 1 : byte)))).toThrow()
    expect(() => withKey(1).decrypt(bytes.subarray(0, index))).toThrow()
  }
})

test('nothing is encrypted without a keyring, which may still be unlocked later', () => {
  let key: Uint8Array | null = null
  const secrets = createSecrets(() => key)
  expect(secrets.isAvailable()).toBe(false)
  expect(() => secrets.encrypt('token')).toThrow(HOST_UNAVAILABLE)
  // The existing object must notice the new key, so it has to ask the callback again.
  key = Buffer.alloc(32)
  expect(secrets.isAvailable()).toBe(true)
})
