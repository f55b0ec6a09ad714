import { hmac } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js'
import { sourceAttestationPayload, type CanvasStorageMethods } from '#shared/bridge/canvas-storage.ts'
import type { BridgeSecrets } from './channel-methods.ts'
import type { StorageRequests } from './storage-switch.ts'

export interface DroppedSourceNeeds {
  readonly main: Pick<StorageRequests, 'registerDroppedSource'>
  readonly secrets: Readonly<BridgeSecrets>
  /** 64 hex digits from the main process; anything else when the document is not trusted. */
  readonly attestationKey: unknown
  readonly pathOfFile: (file: unknown) => string
}

/**
 * The page hands over a file, never a path: the bridge looks the path up and signs it. The key is kept away from
 * `crypto.subtle`, whose methods the page could replace.
 */
export function droppedSourceMethod({
  main,
  secrets,
  attestationKey,
  pathOfFile,
}: DroppedSourceNeeds): CanvasStorageMethods['registerDroppedMaterialSource'] {
  const isKey = typeof attestationKey === 'string' && /^[0-9a-f]{64}$/i.test(attestationKey)
  const signer = isKey ? hmac.create(sha256, hexToBytes(attestationKey)) : null

  return async (file, purpose = 'material-import') => {
    const sourceFilePath = pathOfFile(file)
    if (sourceFilePath === '') return { ok: false, error: '素材来源无法确认。' }
    if (!signer) return { ok: false, error: '素材来源预加载授权不可用。' }
    const source = { purpose, rootGrantId: secrets.grantId, sourceFilePath }
    const issue = { issuedAt: Date.now(), nonce: crypto.randomUUID() }
    const payload = utf8ToBytes(sourceAttestationPayload(source, issue))
    const signature = bytesToHex(signer.clone().update(payload).digest())
    return main.registerDroppedSource({ ...source, sourceAttestation: { ...issue, signature } })
  }
}
