/*
 * Gives the shared run transport its image types: ImageReplies fills the reply slots of both the
 * stored state and the events that change it, so the two cannot drift apart.
 */
import type { ImageRunAck, ImageRunQuote, ImageRunStopAck } from '#shared/models/protocols/image-run/replies.ts'
import type { ImageRunError } from '#shared/models/protocols/image-run/errors.ts'
import type { PreparedImageRun } from '#shared/models/protocols/image-run/request.ts'
import type { ImageRunStatus } from '#shared/models/protocols/image-run/status.ts'
import type { StableImageRunResult } from '#main/generation/runs/older/image-results.ts'
import type { RunEvent, RunTransport } from '../run-transport.ts'

export interface ImageRunBinding {
  /**
   * Must agree with the protocol in prepared.body; cleanImageBinding refuses a mismatch.
   */
  readonly schema: 'main-image-run-binding-v1' | 'main-image-run-binding-v2'
  readonly accountDigest: string
  readonly prepared: PreparedImageRun
  /**
   * Held against prepared when it is checked, so the two must be replaced together.
   */
  readonly quote: ImageRunQuote
}

export interface ImageReplies {
  readonly refusal: ImageRunError
  readonly ack: ImageRunAck
  readonly status: ImageRunStatus
  readonly result: StableImageRunResult
  readonly stop: ImageRunStopAck
}

export type ImageTransportState = RunTransport<ImageReplies>
export type ImageEvent = RunEvent<ImageReplies>
