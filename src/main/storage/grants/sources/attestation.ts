import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { sourceAttestationPayload } from '#shared/bridge/canvas-storage.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { Sender } from '../types.ts'

// A page may not name a file of the user's disk. The bridge can, for a dropped file, and signs the path with a key
// that the page's own scripts never see.

const KEY_BYTES = 32
const MAX_CLOCK_DISTANCE_MS = 30_000
const REMEMBERED_NONCES = 256
const NONCE_PATTERN = /^[0-9a-f-]{36}$/i
const SIGNATURE_PATTERN = /^[0-9a-f]{64}$/i

export interface AttestedSource {
  readonly sourceFilePath: string
  readonly purpose: string
  readonly rootGrantId: string
}

export function createSourceAttestations(now: () => number) {
  const pages = new Map<number, { readonly key: Buffer; readonly nonces: Set<string> }>()

  /** Each new document of a page asks once; its key replaces the earlier one. */
  function issueKey(sender: Sender): string {
    if (!Number.isSafeInteger(sender.id) || sender.id < 1) return ''
    if (!pages.has(sender.id)) sender.on('destroyed', () => void pages.delete(sender.id))
    const key = randomBytes(KEY_BYTES)
    pages.set(sender.id, { key, nonces: new Set() })
    return key.toString('hex')
  }

  const isRecent = (time: unknown): time is number =>
    Number.isSafeInteger(time) && Math.abs(now() - Number(time)) <= MAX_CLOCK_DISTANCE_MS

  /** Answers exactly what was signed. */
  function verify(sender: Sender, request: UnknownRecord): AttestedSource {
    const page = pages.get(sender.id)
    const { issuedAt, nonce, signature } = asRecord(request.sourceAttestation)
    const isWellFormed = isRecent(issuedAt) && matches(nonce, NONCE_PATTERN) && matches(signature, SIGNATURE_PATTERN)
    if (!page || !isWellFormed || page.nonces.has(nonce)) throw new Error('素材来源未经受信预加载桥接确认。')
    const source = {
      sourceFilePath: asText(request.sourceFilePath),
      purpose: asText(request.purpose) || 'material-import',
      rootGrantId: asText(request.rootGrantId),
    }
    const expected = createHmac('sha256', page.key).update(sourceAttestationPayload(source, { issuedAt, nonce }))
    if (!timingSafeEqual(expected.digest(), Buffer.from(signature, 'hex'))) {
      throw new Error('素材来源预加载桥接签名无效。')
    }
    page.nonces.add(nonce)
    if (page.nonces.size > REMEMBERED_NONCES) page.nonces.delete(page.nonces.values().next().value!)
    return source
  }

  return Object.freeze({ issueKey, verify })
}
