/*
 * Builds signed package files for tests, together with the trust table that accepts them. Both
 * come from one key pair, so a package verifies against the table made in the same module load.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { canonical, type ExtensionManifest } from '#shared/extensions/contract.ts'
import type { TrustTable } from './package.ts'

/**
 * The pair is new on each load, so no private key has to be stored, and packages from another load
 * do not verify.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519')
export const TEST_TRUST: TrustTable = { tester: publicKey.export({ type: 'spki', format: 'pem' }) as string }

export const TEST_MANIFEST: ExtensionManifest = {
  id: 'tester.crop',
  version: '1.0.0',
  title: '裁剪',
  description: '',
  hostApi: 1,
  documentVersion: 1,
  contribution: 'image.toolbar',
  permissions: ['image.read', 'image.submit'],
  entry: 'index.html',
}

const base64 = (text: string) => Buffer.from(text).toString('base64')

/** A signed package file. `change` alters what is signed, `afterwards` what has been signed. */
export function packedExtension(
  manifest: Partial<ExtensionManifest> = {},
  { change = {}, afterwards = {} }: { readonly change?: object; readonly afterwards?: object } = {},
): Buffer {
  // A field in change replaces the whole default: given resources take the place of both files.
  const signed = {
    schemaVersion: 1,
    issuer: 'tester',
    manifest: { ...TEST_MANIFEST, ...manifest },
    resources: { 'index.html': base64('<p>裁剪'), 'img/a.png': base64('a') },
    ...change,
  }
  const signature = sign(null, Buffer.from(canonical(signed)), privateKey).toString('base64')
  // afterwards is spread last, so it can replace the signature itself or alter a field that the
  // signature already covers.
  return Buffer.from(JSON.stringify({ ...signed, signature, ...afterwards }))
}
