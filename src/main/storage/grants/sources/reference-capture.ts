import { createHash } from 'node:crypto'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import type { StorageGrantContext } from '../types.ts'
import type { OwnedRequest, SanitizedReference } from './references.ts'

interface CaptureProof {
  readonly request: OwnedRequest
  readonly binding: string
  readonly assets: readonly SanitizedReference[]
  readonly digests: readonly (string | undefined)[]
}

/** Without the canvas file's digest: a save between two stages of one piece of work keeps the proof. */
function bindingOf(context: StorageGrantContext): string {
  const { ownerId, grantId, epoch, locatorKey, canvasId, workflowFileName, rootPath, rootIdentity: root } = context
  return JSON.stringify([ownerId, grantId, epoch, locatorKey, canvasId, workflowFileName, rootPath, root.dev, root.ino])
}

function digestOf({ __mainOwnedBytes: bytes }: SanitizedReference): string | undefined {
  return bytes && createHash('sha256').update(bytes).digest('hex')
}

/** Lets later stages trust the bytes that an earlier one read. A proof belongs to the request object, not to a copy. */
export function createReferenceCaptureOwner() {
  const proofs = new WeakMap<object, CaptureProof>()

  function capture(request: OwnedRequest, context: StorageGrantContext): OwnedRequest {
    if (request.referenceAssets.length === 0) return request
    const assets = Object.freeze(request.referenceAssets)
    for (const asset of assets) Object.freeze(asset)
    proofs.set(request, { request, binding: bindingOf(context), assets, digests: assets.map(digestOf) })
    return request
  }

  function read(request: UnknownRecord, context: StorageGrantContext): OwnedRequest | undefined {
    const proof = proofs.get(request)
    if (!proof) return undefined
    const holds =
      proof.binding === bindingOf(context) &&
      proof.assets === request.referenceAssets &&
      proof.assets.every((asset, index) => digestOf(asset) === proof.digests[index])
    if (!holds) throw fileError('CANVAS_REFERENCE_CAPTURE_CHANGED')
    return proof.request
  }

  return Object.freeze({ capture, read })
}
