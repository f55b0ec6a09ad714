/*
 * Describes a rendering context as a frozen record and decides whether such a record is good
 * enough to count as proof of WebGL 2. The probe inspects the object itself and reports what it
 * finds; the check reads a finished record and throws unless it holds. Callers pass the result of
 * the first to the second.
 */
import { codedError } from '#shared/kit/errors.ts'
import { asRecord, asText, isRecord } from '#shared/kit/values.ts'

const WEBGL2_CONTEXT_TYPE = 'WebGL2RenderingContext'

/** Proof that a live WebGL 2 context did the drawing. */
export interface BackendCapability {
  readonly actualBackend: string
  readonly capabilityEvidenceId: string
  readonly contextLost: boolean
  readonly contextType: string
  readonly evidenceSource: string
  readonly graphicsApi: string
  readonly verified: boolean
}

export function probeWebgl2Capability(value: unknown): BackendCapability {
  // Judged by constructor name and one WebGL 2 method, not by `instanceof`, so a class of the same
  // name from another realm or a test passes too. A plain object is named `Object` and ends as
  // `unsupported`.
  const context: Partial<WebGL2RenderingContext> = asRecord(value)
  const contextType = asText(context.constructor?.name) || 'UnknownRenderingContext'
  const contextLost = context.isContextLost?.() === true
  const verified = contextType === WEBGL2_CONTEXT_TYPE && typeof context.texStorage2D === 'function' && !contextLost
  const api = verified ? 'webgl2' : 'unsupported'
  return Object.freeze({
    actualBackend: api,
    capabilityEvidenceId: 'scene-runtime-webgl2-context-v1',
    contextLost,
    contextType,
    evidenceSource: 'runtime-context',
    graphicsApi: api,
    verified,
  })
}

export function requireVerifiedWebgl2(receipt: unknown): BackendCapability {
  if (!isRecord(receipt)) throw codedError('BACKEND_CAPABILITY_MISSING', 'a runtime WebGL2 context receipt is required')
  // Copied before it is judged, so the values checked are the very ones returned. The flags count
  // only when they are exactly true or false values, not merely truthy.
  const capability = Object.freeze({
    actualBackend: asText(receipt.actualBackend),
    capabilityEvidenceId: asText(receipt.capabilityEvidenceId),
    contextLost: receipt.contextLost === true,
    contextType: asText(receipt.contextType),
    evidenceSource: asText(receipt.evidenceSource),
    graphicsApi: asText(receipt.graphicsApi),
    verified: receipt.verified === true,
  })
  const proven =
    capability.actualBackend === 'webgl2' &&
    capability.graphicsApi === 'webgl2' &&
    capability.contextType === WEBGL2_CONTEXT_TYPE &&
    capability.evidenceSource === 'runtime-context' &&
    !capability.contextLost &&
    capability.verified
  if (proven) return capability
  throw codedError(
    'BACKEND_CAPABILITY_REJECTED',
    'formal node rendering requires a verified runtime WebGL2RenderingContext graphics API',
  )
}
