import type { ImageRunAck, ImageRunQuote, ImageRunStopAck } from '#shared/models/protocols/image-run/replies.ts'
import type { ImageRunError } from '#shared/models/protocols/image-run/errors.ts'
import type { PreparedImageRun } from '#shared/models/protocols/image-run/request.ts'
import type { ImageRunStatus } from '#shared/models/protocols/image-run/status.ts'

export interface ImageRunBinding {
  readonly schema: 'main-image-run-binding-v1' | 'main-image-run-binding-v2'
  readonly accountDigest: string
  readonly prepared: PreparedImageRun
  readonly quote: ImageRunQuote
}

export interface TransportRecovery {
  readonly id: string
  readonly active: boolean
}

export interface ImageTransportState {
  /** The create may have been sent. */
  readonly dispatched: boolean
  /** Proven: the create was never sent. */
  readonly dispatchBlocked: boolean
  readonly createRejection: ImageRunError | null
  readonly ack: ImageRunAck | null
  readonly status: ImageRunStatus | null
  readonly result: unknown
  readonly stop: { readonly clientCancelId: string; readonly ack: ImageRunStopAck | null } | null
  readonly recovery: TransportRecovery | null
}

export type ImageEvent =
  | { readonly type: 'dispatch-requested' | 'dispatch-blocked' }
  | { readonly type: 'create-rejected'; readonly rejection: ImageRunError }
  | { readonly type: 'task-ack'; readonly ack: ImageRunAck }
  | { readonly type: 'status'; readonly status: ImageRunStatus }
  | { readonly type: 'result'; readonly result: unknown }
  | { readonly type: 'stop-requested'; readonly clientCancelId: string }
  | { readonly type: 'stop-ack'; readonly ack: ImageRunStopAck }
  | { readonly type: 'recovery-authorized'; readonly recoveryId: string; readonly source: 'user' }
  | { readonly type: 'recovery-ended'; readonly recoveryId: string }
