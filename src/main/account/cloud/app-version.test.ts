/*
 * Pins down how versions are ordered and which update offers get through. A complete offer is
 * altered one field at a time, so each refusal can be traced to that field.
 */
import { expect, it } from 'vitest'
import { compareAppVersions, resolveUpdateMetadata } from './app-version.ts'

/**
 * Upper case and padding are deliberate here: the cleaned result must differ from what was sent.
 */
const offer = {
  updateAvailable: true,
  buildCommit: 'A'.repeat(40),
  signatureStatus: ' Trusted ',
  downloadUrl: 'https://files.test/setup.exe',
  etag: '"7"',
  sha256: 'B'.repeat(64),
  differential: { enabled: true },
}
const resolve = (changes: object, latest = '2.0.0') =>
  resolveUpdateMetadata({ ...offer, ...changes }, '1.0.0', latest, ['files.test'])

// In 1.2.3-beta.1 `beta` counts as 0 and the final 1 decides; `v2` has no leading digits and also
// counts as 0.
it.each([
  ['1.10.0', '1.9.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.3-beta.1', '1.2.3', 1],
  ['v2.0.0', '1.0.0', -1],
])('compares %s with %s', (left, right, sign) => expect(Math.sign(compareAppVersions(left, right))).toBe(sign))

it('offers only a newer version, with its metadata cleaned', () => {
  expect(resolve({})).toEqual({
    ...offer,
    buildCommit: 'a'.repeat(40),
    signatureStatus: 'trusted',
    sha256: 'b'.repeat(64),
    differential: { enabled: false, reason: 'not_enabled', strategy: 'nsis-blockmap' },
  })
  // 1.0 equals the current 1.0.0, so nothing is offered, and no `ok` or error appears.
  expect(resolve({}, '1.0')).toEqual({ downloadUrl: '', sha256: '', updateAvailable: false })
})

// The last size is one byte over 512 MiB.
it.each([
  { buildCommit: 'a'.repeat(39) },
  { signatureStatus: '' },
  { downloadUrl: 'https://other.test/setup.exe' },
  { downloadUrl: 'http://files.test/setup.exe' },
  { downloadUrl: 'https://files.test/setup.exe?a=1' },
  { etag: 'W/"7"' },
  { sha256: 'b' },
  { sizeBytes: 0 },
  { sizeBytes: 512 * 1024 * 1024 + 1 },
])('refuses an update with %j', (changes) => {
  expect(resolve(changes)).toMatchObject({ ok: false, updateAvailable: false, downloadUrl: '' })
})
