/*
 * Exercises the media store on real temporary folders: keeping and reading bytes, a file with
 * wrong content, the caps of a run, and a root swapped after the store was created. A refusal by
 * the store's own checks shows as one shared error code.
 */
import { mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, test } from 'vitest'
import { sha256 } from '#primitives'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { SCOPE } from '../run-methods/testing.ts'
import { createHarnessMediaBlobStore } from './blob-store.ts'

const CODE = 'HARNESS_MEDIA_SOURCE_BYTES_UNCONFIRMED'
const picture = Buffer.from('picture')
const FACTS = { sha256: sha256(picture), sizeBytes: 7 }

function createStore() {
  // The root is a child of the temporary folder, so that tests can rename it and put something
  // else in its place.
  const ownedRoot = join(temporaryFolder(), 'canvas')
  mkdirSync(ownedRoot)
  const store = createHarnessMediaBlobStore({ ownedRoot })
  const folder = join(ownedRoot, 'runs', scopeDigest(SCOPE), 'media-input')
  const write = (bytes: Uint8Array = picture, caps: object = {}) => store.write({ scope: SCOPE, bytes, ...caps })
  return { store, ownedRoot, folder, write }
}

test('the same bytes are kept once, and read whole each time', () => {
  const { store, folder, write } = createStore()
  expect([write(), write()]).toEqual([FACTS, FACTS])
  expect(readdirSync(folder)).toEqual([`${FACTS.sha256}.bin`])
  const blob = store.open({ scope: SCOPE, ...FACTS })
  expect(Buffer.from(blob.readBytes())).toEqual(picture)
  blob.close()
  // Closing twice is allowed; reading after it is not.
  blob.close()
  expect(blob.readBytes).toThrow(CODE)
  expect(() => store.open({ scope: SCOPE, ...FACTS, sizeBytes: 8 })).toThrow(CODE)
  expect(() => write(Buffer.alloc(0))).toThrow(CODE)
})

test('a damaged file is never taken for the picture, and never touched', () => {
  const { folder, write } = createStore()
  mkdirSync(folder, { recursive: true })
  // This text has 7 bytes, just like the picture, so the size matches and only the digest can tell
  // them apart.
  writeFileSync(join(folder, `${FACTS.sha256}.bin`), 'damaged')
  expect(() => write()).toThrow(CODE)
  expect(() => write()).toThrow(CODE)
})

// The run already holds 7 bytes when the picture adds 7 more: 14 bytes in 2 files just fit, 13
// bytes or 1 file do not. A single cap without the other is refused.
it.each([
  [{ maxPinnedBytes: 14, maxSources: 2 }, true],
  [{ maxPinnedBytes: 13, maxSources: 2 }, false],
  [{ maxPinnedBytes: 14, maxSources: 1 }, false],
  [{ maxPinnedBytes: 14 }, false],
])('holds a run to %o', (caps, isWithin) => {
  const { write } = createStore()
  write(Buffer.from('a sound'))
  const attempt = () => write(picture, caps)
  if (!isWithin) return expect(attempt).toThrow(CODE)
  // The second attempt finds the picture already counted, so it still fits although the caps are
  // full.
  expect([attempt(), attempt()]).toEqual([FACTS, FACTS])
})

test('nothing is written through a root that was replaced', () => {
  const { ownedRoot, write } = createStore()
  renameSync(ownedRoot, `${ownedRoot}-old`)
  // The new folder has the same path but is another object on disk, which is what the store
  // compares.
  mkdirSync(ownedRoot)
  expect(() => write()).toThrow(CODE)
  const linked = createStore()
  renameSync(linked.ownedRoot, `${linked.ownedRoot}-old`)
  // Here the path leads to the original folder again, but through a symbolic link.
  symlinkSync(`${linked.ownedRoot}-old`, linked.ownedRoot)
  expect(() => linked.write()).toThrow()
})
