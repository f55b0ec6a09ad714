/*
 * Turns the bytes of a package file into a frozen record of its manifest, issuer, digest and
 * decoded resources. verifyPackage bounds the size, parses the JSON and proves the signature
 * against the issuer's key, and then reads the manifest and the resources. A failing step throws,
 * so a caller that receives a result holds a package that passed them all.
 */
import { createPublicKey, verify } from 'node:crypto'
import {
  canonical,
  type ExtensionManifest,
  manifest as readManifest,
  MAX_PACKAGE_BYTES,
  MAX_RESOURCE_BYTES,
  record,
  resourceMime,
} from '#shared/extensions/contract.ts'
import { isPlainObject, orNull } from '#shared/kit/records.ts'
import { sha256 } from '#primitives'

/** By the name of an issuer, its public key as PEM text. */
export type TrustTable = Readonly<Record<string, string>>

export interface ExtensionFile {
  readonly bytes: Buffer
  readonly mime: string
  readonly sha256: string
}

export interface VerifiedExtensionPackage {
  readonly manifest: ExtensionManifest
  readonly issuer: string
  /** Of the package file: its identity everywhere. */
  readonly digest: string
  readonly bytes: Buffer
  readonly files: ReadonlyMap<string, ExtensionFile>
}

const MAX_RESOURCES = 128
/**
 * 86 characters and two padding signs are the Base64 length of 64 bytes, the size of an Ed25519
 * signature.
 */
const SIGNATURE = /^[A-Za-z0-9+/]{86}==$/
/**
 * A first filter that lets "=" stand in either of the last two places. "ab=c" passes it and is
 * caught by the re-encoding in readResources.
 */
const BASE64 = /^[A-Za-z0-9+/]+[A-Za-z0-9+/=]{2}$/

export const hash = (bytes: Uint8Array): string => sha256(bytes)

function parse(bytes: Uint8Array): unknown {
  try {
    // A fatal decoder throws on invalid UTF-8 instead of putting in replacement characters.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) as unknown
  } catch {
    throw new Error('扩展包文件格式无效。')
  }
}

function readResources(value: unknown): ReadonlyMap<string, ExtensionFile> {
  const entries = isPlainObject(value) ? Object.entries(value) : []
  if (entries.length === 0 || entries.length > MAX_RESOURCES) throw new Error('扩展资源数量无效。')
  const files = new Map<string, ExtensionFile>()
  // Names are compared in lower case, so "A.png" and "a.png" cannot both be in one package.
  const names = new Set<string>()
  let total = 0
  for (const [name, content] of entries) {
    const mime = resourceMime(name)
    const isBase64 = typeof content === 'string' && content.length % 4 === 0 && BASE64.test(content)
    if (mime === null || names.has(name.toLowerCase()) || !isBase64) throw new Error('扩展资源路径或内容无效。')
    names.add(name.toLowerCase())
    const bytes = Buffer.from(content, 'base64')
    total += bytes.length
    // Encoding the bytes again must give the same text. "QR==" decodes to the single byte 0x41,
    // which encodes as "QQ==", so it is refused.
    if (bytes.length === 0 || bytes.toString('base64') !== content || total > MAX_RESOURCE_BYTES) {
      throw new Error('扩展资源超过32MB或编码无效。')
    }
    files.set(name, Object.freeze({ bytes, mime, sha256: sha256(bytes) }))
  }
  return files
}

/** The signature is proven before anything else of the package is looked at. */
export function verifyPackage(given: Uint8Array, trust: TrustTable): VerifiedExtensionPackage {
  if (given.length === 0 || given.length > MAX_PACKAGE_BYTES) throw new Error('扩展包为空或超过48MB。')
  // The copy keeps later changes to the caller's array out of the bytes that were verified and
  // hashed.
  const bytes = Buffer.from(given)
  const { signature, ...signed } = record(parse(bytes), [
    'schemaVersion',
    'issuer',
    'manifest',
    'resources',
    'signature',
  ])
  const { issuer } = signed
  // An own-property check keeps inherited names such as "constructor" from counting as issuers.
  const isKnown = typeof issuer === 'string' && Object.hasOwn(trust, issuer)
  if (signed.schemaVersion !== 1 || !isKnown || typeof signature !== 'string' || !SIGNATURE.test(signature)) {
    throw new Error('扩展包不是受信的官方发布。')
  }
  const proof = Buffer.from(signature, 'base64')
  const key = createPublicKey(trust[issuer]!)
  // The signed text is rebuilt from the parsed fields without the signature, while the digest
  // below covers the raw file. An exception from verify counts as a failed signature.
  if (orNull(() => verify(null, Buffer.from(canonical(signed)), key, proof)) !== true) {
    throw new Error('扩展包签名校验失败，文件可能已被修改。')
  }
  const manifest = readManifest(signed.manifest)
  const files = readResources(signed.resources)
  if (!files.has(manifest.entry)) throw new Error('扩展入口文件缺失。')
  return Object.freeze({ manifest, issuer, digest: sha256(bytes), bytes, files })
}
