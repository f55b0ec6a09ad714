import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { PROVIDER_PROCESS_CLIENT_TIMING } from '#main/account/cloud/model-http/control-deadline.ts'
import { createClientCore, type StreamClientOptions, type StreamOutcome } from './client-core.ts'
import { DELIVERY_LIMITS } from './event-delivery.ts'
import { createRunControls, type ToolResultInput } from './run-controls.ts'
import { createRunCourse } from './run-course.ts'
import { MAX_REQUEST_BODY_BYTES } from './start-request.ts'
import { DECODE_SLICE_BYTES } from './stream-reading.ts'

export const ASSISTANT_PROVIDER_PROCESS_STREAM_CLIENT_LIMITS = Object.freeze({
  ...DELIVERY_LIMITS,
  decodeSliceBytes: DECODE_SLICE_BYTES,
  replayEvents: PROVIDER_STREAM_V1_LIMITS.eventsPerRun,
  replayBytes: PROVIDER_STREAM_V1_LIMITS.publicReplayBytes,
  timeoutMs: PROVIDER_PROCESS_CLIENT_TIMING.sessionTimeoutMs,
  requestBodyBytes: MAX_REQUEST_BODY_BYTES,
})

export interface ProcessStreamClient {
  /** Starts the run, or goes on with it, and answers when it has ended. */
  readonly start: () => Promise<StreamOutcome>
  /** Answers when the service has taken the stop; the run's own end is the service's to say. */
  readonly cancel: () => Promise<StreamOutcome>
  /** Stops listening and asks for nothing. */
  readonly leave: () => void
  readonly submitToolResult: (input: ToolResultInput) => Promise<StreamOutcome>
}

/** Speaks with the service about one run, and keeps nothing itself: what must last goes through the callbacks. */
export function createAssistantProviderProcessStreamClientV1(options: StreamClientOptions): ProcessStreamClient {
  const core = createClientCore(options)
  return Object.freeze<ProcessStreamClient>({ start: createRunCourse(core), ...createRunControls(core) })
}
