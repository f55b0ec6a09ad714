/*
 * Wraps the HTTP client in the calls a model task needs, from its creation to its close. The codec
 * supplies the paths, the limits and the reading of error answers. Calls that give a bare body
 * have judged the status already and throw on a refusal; those that give a `JsonAnswer` leave this
 * to the caller, who can use `refuseAnswer` for it. No state is kept between calls, so their order
 * and repetition are the caller's concern.
 */
import type {
  EventsRequest,
  JsonAnswer,
  JsonRequest,
  ModelTurnHttp,
} from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import type { TurnInput } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isRecord } from '#shared/kit/values.ts'

// The service's routes for one model task. Creating a task and starting a turn are claimed in the session before they
// are asked for, and asked for once; everything else may be repeated.

const ANSWER_BYTES = 16_384
const ADMISSION_BYTES = 65_536
/**
 * 20 MiB, the ceiling for one event stream even if the task's limits allow more.
 */
const MAX_STREAM_BYTES = 20_971_520
/** Lines around each event, which the task's own limit does not count. */
const FRAMING = 1.25

export type ModelHttp = Pick<ModelTurnHttp, 'accountDigest' | 'json' | 'events'> &
  Partial<Pick<ModelTurnHttp, 'controlTimeoutMs' | 'assertAccount'>>

type Body = JsonAnswer['body']

interface Asking {
  readonly signal?: AbortSignal
  readonly timeoutMs?: number
}

type Read = (id: string, signal?: AbortSignal) => Promise<Body>
type Control = (id: string, body: object) => Promise<Body>

interface Follow extends Asking, Pick<EventsRequest, 'onEvent'> {
  readonly taskId: string
  readonly afterSequence: number
}

export interface ModelService {
  // These four say more than yes or no, so their callers judge the status:
  readonly createTask: (body: object, asking?: Asking) => Promise<JsonAnswer>
  readonly admit: (input: TurnInput, asking?: Asking) => Promise<JsonAnswer>
  readonly start: (input: TurnInput, admissionId: string, asking?: Asking) => Promise<JsonAnswer>
  readonly turnResult: (turnId: string, signal?: AbortSignal) => Promise<JsonAnswer>
  readonly taskByClientId: Read
  readonly taskStatus: Read
  readonly fenceCreation: Control
  readonly cancelTask: Control
  readonly closeTask: Control
  readonly turnByClientId: (taskId: string, clientTurnId: string, signal?: AbortSignal) => Promise<Body>
  readonly turnStatus: Read
  readonly events: (turnId: string, follow: Follow) => Promise<void>
}

/** A failing gateway answers in a form of its own, which says nothing about the request. */
export function assertOfService(codec: ModelCodec, { status, body }: JsonAnswer): void {
  // A 5xx counts as the service's own only if its body reads as an error envelope. Lower statuses
  // pass here without a look at the body.
  const isForeign = status >= 500 && !orNull(() => codec.cleanErrorEnvelope(body, status))
  if (isForeign) throw codedError('MODEL_TURN_HTTP_UNCONFIRMED')
}

/** Throws the service's own code. */
export function refuseAnswer(codec: ModelCodec, answer: JsonAnswer): never {
  // Has to come first: a gateway's page would otherwise be read as an envelope and not be reported
  // as unconfirmed.
  assertOfService(codec, answer)
  const { code, retryable } = codec.cleanErrorEnvelope(answer.body, answer.status)
  // `isServiceRefusal` looks for the `retryable` property and not at its value, so it must be set
  // even when false.
  throw Object.assign(new Error(code), { code, retryable })
}

/** Whether the service itself said no, and not the way to it. */
export const isServiceRefusal = (failure: unknown): boolean => isRecord(failure) && 'retryable' in failure

export function createModelService(http: ModelHttp, codec: ModelCodec, appId: string): ModelService {
  const { tasksPath: tasks, turnsPath: turns, capability } = codec
  const { limits } = capability
  // Starts the query string, so a path joined with it must have none yet, and `events` adds its
  // own field with `&`.
  const ofApp = `?appId=${encodeURIComponent(appId)}`

  // `more` is spread last and may replace the defaults; `admit` raises the answer limit this way
  // from 16 KiB to 64 KiB.
  const post = (path: string, body: object, more: Partial<JsonRequest> = {}): Promise<JsonAnswer> =>
    http.json({ path, method: 'POST', bodyJson: canonicalJson(body), maxBytes: ANSWER_BYTES, ...more })

  // A body that comes back had an expected status, as others end in `refuseAnswer`. With the
  // default list even a 202 is refused.
  async function accepted(answer: Promise<JsonAnswer>, statuses: readonly number[] = [200]): Promise<Body> {
    const settled = await answer
    return statuses.includes(settled.status) ? settled.body : refuseAnswer(codec, settled)
  }

  const read = (path: string, signal?: AbortSignal): Promise<Body> =>
    accepted(http.json({ path: path + ofApp, maxBytes: ANSWER_BYTES, signal }))

  return Object.freeze<ModelService>({
    createTask: (body, asking) => post(tasks, body, asking),
    admit: (input, asking) => post(`${turns}/input-tokens`, input, { maxBytes: ADMISSION_BYTES, ...asking }),
    // Needs an earlier admission: its id goes along with the header name that the codec gives.
    start: (input, admissionId, asking) =>
      post(turns, input, { admissionId, admissionHeader: codec.admissionHeader, ...asking }),
    taskByClientId: (clientTaskId, signal) => read(`${tasks}/by-client-id/${clientTaskId}`, signal),
    taskStatus: (taskId, signal) => read(`${tasks}/${taskId}`, signal),
    fenceCreation: (clientTaskId, body) => accepted(post(`${tasks}/by-client-id/${clientTaskId}/cancel`, body)),
    // A cancellation may be answered with 202 as well as 200, unlike fencing and closing.
    cancelTask: (taskId, body) => accepted(post(`${tasks}/${taskId}/cancel`, body), [200, 202]),
    closeTask: (taskId, body) => accepted(post(`${tasks}/${taskId}/close`, body)),
    turnByClientId: (taskId, clientTurnId, signal) =>
      read(`${tasks}/${taskId}/turns/by-client-id/${clientTurnId}`, signal),
    turnStatus: (turnId, signal) => read(`${turns}/${turnId}`, signal),
    // Uses the task's own limit, not the fixed 16 KiB that the status reads have.
    turnResult: (turnId, signal) =>
      http.json({ path: `${turns}/${turnId}/result${ofApp}`, maxBytes: limits.resultJsonBytes, signal }),
    // The byte limit is the task's own plus a quarter, rounded up and capped. A limit of 1,000,001
    // bytes gives 1,250,002; from 16,777,216 bytes on, the cap of 20 MiB holds. `afterSequence` is
    // taken out of `follow` because it belongs in the query.
    events: (turnId, { afterSequence, ...follow }) =>
      http.events({
        path: `${turns}/${turnId}/events${ofApp}&afterSequence=${afterSequence}`,
        capability,
        eventBytes: limits.eventBytes,
        maxBytes: Math.min(MAX_STREAM_BYTES, Math.ceil(FRAMING * limits.eventsBytesPerTurn)),
        ...follow,
      }),
  })
}
