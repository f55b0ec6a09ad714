/*
 * Takes one run from counting its input through its start and its event stream to an outcome.
 * `run` calls `begin` for a new run and then `follow`, which reads the stream and resumes it after
 * each loss; a run with a known id, or whose start was already sent, goes straight to resuming.
 * Events pass through the delivery into the shared state, and that state decides when the run has
 * ended. Steps that matter for a later restart are told to the owner before they take effect.
 */
import { PROVIDER_RUN_ID_PATTERN, TOOL_CALL_ID_PATTERN } from '#shared/assistant/provider/stream-events.ts'
import { PROCESS_STREAMS_PATH, PROVIDER_RUN_ID_HEADER } from '#shared/assistant/provider/stream-routes.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { matching, orNull, text } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { pause, withRetries } from '#shared/kit/waiting.ts'
import { PROVIDER_PROCESS_CLIENT_TIMING } from '#main/account/cloud/model-http/control-deadline.ts'
import type { FetchResponse } from '#main/platform/http/node-fetch.ts'
import type { ClientCore, StreamOutcome } from './client-core.ts'
import { CONFIG_INVALID, failClient, ProcessStreamClientError, refuseClient } from './client-error.ts'
import { createEventDelivery } from './event-delivery.ts'
import { providerProcessResponseErrorV1, readBoundedProviderJsonV1 } from './http-answers.ts'
import { createAssistantProviderProcessInputAdmissionV1, inputLimitFailureFromAdmissionV1 } from './input-admission.ts'
import type { ServiceRequest } from './service-requests.ts'
import {
  cleanTransportDeclarationsForCatalog,
  createFrozenProviderStartRequestV1,
  type FrozenProviderStartRequest,
  MAX_REQUEST_BODY_BYTES,
} from './start-request.ts'
import { readStream } from './stream-reading.ts'

// From the start of a run to its end. A start is sent once: when its answer is lost, the service is asked what became
// of it, and a stream that breaks off is gone on with from its last event.

const UNAVAILABLE = 'PROVIDER_STREAM_SERVICE_UNAVAILABLE'
/** Before each new attempt. An event that comes in starts the count anew. */
const RESUME_DELAYS_MS = [100, 500, 2_000, 5_000]
/** Counting changes nothing at the service, so it is asked again when it was away for a moment. */
const COUNT_DELAYS_MS = [500, 2_000]
/**
 * Only these codes let a count be repeated; any other failure of it is final.
 */
const AWAY = ['PROVIDER_STREAM_INTERRUPTED', UNAVAILABLE] as const

const interrupted = (cause: unknown) => new ProcessStreamClientError('PROVIDER_STREAM_INTERRUPTED', { cause })

/**
 * Awaiting inside the `try` catches both a write that throws at once and one that rejects later.
 */
async function persist(write: () => unknown): Promise<void> {
  try {
    await write()
  } catch (cause) {
    failClient('PROVIDER_STREAM_STATE_PERSIST_FAILED', { cause })
  }
}

/**
 * Builds the body from the options and compares its digest with the recorded one, if there is one.
 * A prompt or tool list that has changed since then fails as an identity conflict, instead of
 * going out under the same `clientRunId`.
 */
function freezeRequest({ options, appId, modelId, capability }: ClientCore): FrozenProviderStartRequest {
  const { prompt, toolDeclarations, toolCatalogVersion, clientRunId, requestBodyDigest } = options
  const refuse = refuseClient('PROVIDER_STREAM_REQUEST_INVALID')
  const checked = text(prompt, { maxBytes: MAX_REQUEST_BODY_BYTES }, refuse)
  if (checked.includes('\0')) refuse()
  const tools = orNull(() => cleanTransportDeclarationsForCatalog(toolDeclarations, toolCatalogVersion)) ?? refuse()
  const request = createFrozenProviderStartRequestV1({
    appId,
    taskType: 'assistant.chat',
    modelId,
    taskInput: { prompt: checked, tools },
    streamProtocol: capability.protocol,
    clientRunId: matching(clientRunId, TOOL_CALL_ID_PATTERN, refuseClient(CONFIG_INVALID)),
  })
  const isRecorded = requestBodyDigest === undefined || requestBodyDigest === request.publicBodyDigest
  return isRecorded ? request : failClient('PROVIDER_STREAM_REQUEST_IDENTITY_CONFLICT')
}

export function createRunCourse(core: ClientCore): () => Promise<StreamOutcome> {
  const { options, state, root, live, results, requests, pathOf, whyStopped, outcome, hasEnded } = core
  const delivery = createEventDelivery(state, options)
  /** Closes whatever stream is still open when the course has ended. */
  const closing = new AbortController()

  async function bindRunId(value: unknown): Promise<void> {
    const runId = matching(value, PROVIDER_RUN_ID_PATTERN, refuseClient('PROVIDER_STREAM_RESPONSE_INVALID'))
    const bound = state.runId()
    // The same id may come again, for instance from a look-up, and is not written twice. A
    // different one is refused, because the state belongs to one run.
    if (bound === runId) return
    if (bound) failClient('PROVIDER_STREAM_RUN_MISMATCH')
    // The owner writes the id down first. If that fails, the state stays unbound.
    await persist(() => options.onRunId?.(runId))
    state.bind(runId)
  }

  /** Whether the model can take the input. */
  async function admit({ publicBodyText, publicBodyDigest }: FrozenProviderStartRequest): Promise<boolean> {
    const { contextTokens, inputTokenBudget, onInputAdmission, admissionClock = Date.now, inputAdmission } = options
    const admissions = createAssistantProviderProcessInputAdmissionV1({
      baseUrl: core.baseUrl,
      headers: requests.headers,
      checkedFetch: requests.checkedFetch,
      signal: root.signal,
      contextTokens,
      inputTokenBudget,
      onInputAdmission: onInputAdmission ?? refuseClient(CONFIG_INVALID),
      admissionClock,
    })
    // `attempts` starts at 1: the first failure waits 500 ms, the second 2000 ms, and the third
    // finds no delay, which ends the retries. That makes three counts at most.
    const count = () =>
      withRetries({
        attempt: () => admissions.preflight(publicBodyText, publicBodyDigest),
        pauseAfter: (outcome, attempts) =>
          outcome.status === 'rejected' && isOneOf(errorCode(outcome.reason), AWAY)
            ? COUNT_DELAYS_MS[attempts - 1]
            : undefined,
        wait: (milliseconds) => pause(milliseconds, root.signal),
      })
    // A recorded admission is checked against the present body and not counted again.
    const admission =
      inputAdmission === undefined ? await count() : admissions.restore(inputAdmission, publicBodyDigest)
    live.admission = admission
    if (admission.fits) return true
    // An input that is too large ends the state and throws nothing; `run` then sees the end and
    // skips `follow`.
    const failure = inputLimitFailureFromAdmissionV1(admission)
    state.end({ status: 'failed', reason: failure.code }, failure)
    return false
  }

  /** Its body is read later, and ends when nothing more can be taken from it. */
  function openStream(request: ServiceRequest): Promise<FetchResponse> {
    // A failed delivery has to close the stream as well, since events that can't be written must
    // not be read on.
    const signal = AbortSignal.any([delivery.failed, closing.signal])
    return requests.send({ ...request, accept: 'text/event-stream', signal }, async (response) =>
      response.ok ? response : providerProcessResponseErrorV1(response),
    )
  }

  /** Undefined when the input does not fit, or when it is not known what became of the start. */
  async function begin(): Promise<FetchResponse | undefined> {
    const request = freezeRequest(core)
    if (!(await admit(request))) return undefined
    // The owner hears of the attempt before the request leaves, and a failed write keeps the start
    // from being sent.
    await persist(() => options.onAttempt?.('start'))
    const start = { method: 'POST', path: PROCESS_STREAMS_PATH, body: request.publicBodyText } as const
    // A gateway answers 5xx for a service that may have taken the start all the same.
    const response = await openStream(start).catch((error: unknown) => {
      // A client error other than UNAVAILABLE is a clear refusal and is thrown. After a lost
      // connection or an UNAVAILABLE the result is undefined, so `follow` looks the run up by its
      // client id rather than sending a second start that might create another run.
      const isRefused = error instanceof ProcessStreamClientError && error.code !== UNAVAILABLE
      if (isRefused || root.signal.aborted) throw error
    })
    // A missing or malformed header is refused here, so no stream is read without a bound run id.
    if (response) await bindRunId(response.headers.get(PROVIDER_RUN_ID_HEADER))
    return response ?? undefined
  }

  async function lookUp(): Promise<void> {
    const clientRunId = matching(options.clientRunId, TOOL_CALL_ID_PATTERN, refuseClient(CONFIG_INVALID))
    const answer = await requests.send({ method: 'GET', path: pathOf('by-client-id', clientRunId) }, (response) =>
      response.ok ? readBoundedProviderJsonV1(response) : providerProcessResponseErrorV1(response),
    )
    // An empty answer gives undefined, which `bindRunId` refuses as an invalid response.
    await bindRunId(answer?.runId)
  }

  async function resume(): Promise<FetchResponse> {
    live.phase = 'resuming'
    await persist(() => options.onAttempt?.('resume'))
    if (!state.runId()) await lookUp()
    // The leading `&` relies on `pathOf` giving a path that already has a query. With 41 as the
    // last sequence taken, the service is asked for what follows 41.
    const path = `${pathOf(state.runId(), 'events')}&afterSequence=${state.progress().lastSequence}`
    return openStream({ method: 'GET', path })
  }

  function read({ body }: FetchResponse): Promise<void> {
    live.phase = 'streaming'
    options.onStream?.()
    return readStream(body, async (event) => {
      // Events count as a continuation as soon as one tool result is being sent or has been sent.
      await delivery.take(event, results.submitting.size + results.submitted.size > 0)
      return { hasEnded: hasEnded() }
    })
  }

  /** A broken connection says nothing about the run, nor does a service that is away for a moment. */
  function isPassing(error: unknown): boolean {
    if (!(error instanceof ProcessStreamClientError)) return true
    // Before an id is bound, a run that is not found may simply not be registered yet, so the
    // look-up is tried again. Once the id is known, the same code is final.
    const isLate = error.code === 'PROVIDER_STREAM_RUN_NOT_FOUND' && !state.runId()
    return isLate || error.code === UNAVAILABLE
  }

  async function follow(started: FetchResponse | undefined): Promise<void> {
    let response = started
    // Without new events the pauses are 100, 500, 2000 and 5000 ms, and the fifth loss in a row
    // throws. An attempt that moved the sequence forward sets `losses` to 0, so its pause is 100
    // ms again.
    for (let losses = 0; ; losses += 1) {
      const { lastSequence } = state.progress()
      // The error is kept as a value, so that the events already taken are written before it is
      // judged. Undefined means the stream closed quietly; if the run has not ended, that is a
      // loss like any other.
      const failure = await (response ? read(response) : resume().then(read)).catch((error: unknown) => error)
      // Must precede the checks below: the end of the run and the point to resume from may rest
      // only on written events. A failed write throws here and leaves the loop.
      await delivery.drain()
      if (hasEnded()) return
      root.signal.throwIfAborted()
      if (failure !== undefined && !isPassing(failure)) throw failure
      if (state.progress().lastSequence > lastSequence) losses = 0
      const delay = RESUME_DELAYS_MS[losses]
      if (delay === undefined) throw failure
      await pause(delay, root.signal)
      response = undefined
    }
  }

  async function run(): Promise<StreamOutcome> {
    if (hasEnded()) return outcome()
    // The time limit covers the whole session, pauses and resumes included, and works by firing
    // the root signal.
    const budget = setTimeout(() => root.abort(), PROVIDER_PROCESS_CLIENT_TIMING.sessionTimeoutMs)
    live.phase = 'starting'
    try {
      const response = state.runId() || options.wasStartSent ? undefined : await begin()
      if (!hasEnded()) await follow(response)
      return outcome()
    } catch (error) {
      // An end that the state already holds outranks the error, as when a cancel ends the state
      // and its abort then breaks the stream. Next comes the reason for a stop, and only then the
      // error itself.
      if (hasEnded()) return outcome()
      if (root.signal.aborted) throw whyStopped()
      throw error instanceof ProcessStreamClientError ? error : interrupted(error)
    } finally {
      clearTimeout(budget)
      closing.abort()
    }
  }

  // Every call shares one promise, so the run is started once, and a failure is handed to later
  // callers too.
  let running: Promise<StreamOutcome> | undefined
  return () => (running ??= run())
}
