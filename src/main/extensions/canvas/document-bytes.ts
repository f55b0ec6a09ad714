import { createHash } from 'node:crypto'
import { types } from 'node:util'
import { MAX_DOCUMENT_BYTES } from '#shared/extensions/contract.ts'

const DIGEST_PREFIX = 'tessary-extension-submit-v2\0'
const DOCUMENT_INVALID = '编辑工程素材格式无效。'

/** A private copy of exactly the viewed bytes, or null when the value is none. */
export function copyOfBytes(value: unknown): Buffer<ArrayBuffer> | null {
  if (ArrayBuffer.isView(value)) return Buffer.from(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
  return value instanceof ArrayBuffer ? Buffer.from(value.slice()) : null
}

/** Memory that another thread could change, or that could shrink, is no record of what the user saved. */
function isFixed(memory: ArrayBufferLike): boolean {
  return !types.isSharedArrayBuffer(memory) && !(memory as { readonly resizable?: boolean }).resizable
}

/** The editing document that the second and third host interfaces send along; null for the first. */
export function documentBytes(value: unknown, hostApi: number): Buffer<ArrayBuffer> | null {
  if (hostApi === 1) {
    if (value === undefined) return null
    throw new Error('当前扩展接口不支持工程素材。')
  }
  const memory = ArrayBuffer.isView(value) ? value.buffer : value
  if ((hostApi !== 2 && hostApi !== 3) || !types.isAnyArrayBuffer(memory)) throw new Error(DOCUMENT_INVALID)
  const { byteLength } = value as ArrayBufferView | ArrayBuffer
  if (byteLength === 0 || byteLength > MAX_DOCUMENT_BYTES) throw new Error('编辑工程素材为空或超过64MB。')
  if (!isFixed(memory)) throw new Error('编辑工程素材必须是固定字节。')
  return copyOfBytes(value)
}

/** Identifies one submission. With a document, each part is framed by its length. */
export function submissionDigest(bytes: Uint8Array, stateText: string, document: Uint8Array | null): string {
  const hash = createHash('sha256')
  if (!document) return hash.update(bytes).update(stateText, 'utf8').digest('hex')
  hash.update(DIGEST_PREFIX)
  for (const part of [bytes, Buffer.from(stateText), document]) {
    const length = Buffer.alloc(4)
    length.writeUInt32BE(part.length)
    hash.update(length).update(part)
  }
  return hash.digest('hex')
}
