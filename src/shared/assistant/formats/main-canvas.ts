import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { WireOperation } from './canvas-operations.ts'

// Main process and page about one canvas: request, answer, and the claim that comes before every write.

export const MAIN_CANVAS_RESPONSE_SCHEMA = 'assistant-main-canvas-response-v1'

export const CANVAS_REFUSAL_CODES = Object.freeze([
  'RENDERER_SCOPE_CHANGED',
  'WRITE_CLAIM_REJECTED',
  'GENERATION_DELIVERY_REJECTED',
  'GENERATION_DELIVERY_UNCONFIRMED',
  'RENDERER_COMMAND_FAILED',
] as const)
export type CanvasRefusalCode = (typeof CANVAS_REFUSAL_CODES)[number]

export interface MainCanvasRequest {
  readonly requestId: string
  readonly operation: WireOperation
  readonly scope: RunScope
  /** Of the tool call that caused the request; a claim repeats it. */
  readonly sourceDigest: string
  readonly payload: unknown
}

interface ResponseHead {
  readonly schema: typeof MAIN_CANVAS_RESPONSE_SCHEMA
  readonly requestId: string
}
export type MainCanvasResponse =
  | (ResponseHead & { readonly ok: true; readonly payload: unknown })
  | (ResponseHead & { readonly ok: false; readonly reasonCode?: CanvasRefusalCode })

export interface MainCanvasClaim {
  readonly requestId: string
  readonly sourceDigest: string
  /** Looks again at a claim that was granted before. */
  readonly verifyOnly?: true
}

/** What the sender reads of the answer to "mutate" and "create"; more fields may stand beside. */
export type CanvasWriteAnswer =
  | { readonly status: 'committed'; readonly receiptId: string; readonly userInteractionRevision?: number }
  | { readonly status: 'duplicate' | 'committed-sync-failed'; readonly userInteractionRevision?: number }
  /** Stage "adapter" promises that nothing was written. */
  | { readonly status: 'rejected'; readonly stage: 'adapter'; readonly reason: string }

export interface CanvasSaveRequest {
  readonly executionKey: string
  readonly receiptId: string
  readonly canvasTransactionId: string
}
export type CanvasSaveAnswer = { readonly status: 'saved' | 'stale' | 'failed' }

export interface CanvasFocusRequest {
  readonly cueId: string
  readonly targetNodeIds: readonly string[]
  readonly userInteractionRevision: number
  readonly presentation: 'inspect' | 'edit-prompt'
  readonly centerTargets?: true
}

export type QueryObjectKind = 'node' | 'group' | 'edge' | 'port'

export interface PrivateReference {
  readonly kind: QueryObjectKind
  readonly privateId: string
}

/** The run that a capture is made for, as the model may know it. */
export interface QueryScope {
  readonly workspaceRef: string
  readonly projectRef: string
  readonly canvasRef: string
  readonly threadRef: string
  readonly runRef: string
}
