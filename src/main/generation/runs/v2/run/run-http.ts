/*
 * Turns the operations on a generation run into requests, and their replies into checked values.
 * Each operation supplies a path, perhaps a body, and decoders tied to its prepared request or
 * task; `perform` does the sending, the time limit and the error codes. The overview protocol is
 * agreed on first and then remembered for the life of the client. A create checks its quote twice,
 * once for the header and once directly before sending.
 */
import { canonical, fail, id } from '#shared/models/protocols/run-v2/core.ts'
import { cleanError, type ErrorReply, type FailureDetail } from '#shared/models/protocols/run-v2/error-replies.ts'
import {
  type ExecutionObservation,
  type GenerationRunQuote,
  type GenerationRunStatus,
  type GenerationRunV2Result,
  type GenerationTaskHandle,
  type OverviewProtocol,
  QUOTE_HEADER,
  RUN_ROOT,
  type StopAcknowledgement,
  type TaskAcknowledgement,
} from '#shared/models/protocols/run-v2/replies.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { assertProfileDeliverable } from '#main/generation/records/run-v2/delivery-limits.ts'
import * as observations from '#main/generation/records/run-v2/observation.ts'
import {
  assertPrepared,
  cleanAck,
  cleanHandle,
  cleanQuote,
  cleanStop,
  type PreparedRequest,
} from '#main/generation/records/run-v2/request.ts'
import { cleanResult } from '#main/generation/records/run-v2/result.ts'
import { cleanStatus, type KnownTask } from '#main/generation/records/run-v2/status.ts'
import { createRunRequests, type RunHttpOptions, type SubmitHook } from './run-request.ts'

const CAPABILITY_PATH = '/runtime/v2/generation-observation-capability'

/**
 * Callers have to look at `ok` before they use the value, since a refusal arrives by the same path
 * as a success.
 */
type Answer<Value> = Promise<Value | ErrorReply>
type ObservationAnswer<Value> = Promise<Value | observations.ObservationRefusal>
type Create = (
  prepared: PreparedRequest,
  quote: GenerationRunQuote,
  signal?: AbortSignal,
  submit?: SubmitHook,
) => Answer<TaskAcknowledgement>

/** A refusal of the service is returned (`ok` false); every other failure is thrown with `requestState` "unknown". */
export interface GenerationRunV2Http {
  /**
   * A successful answer is remembered by the client; a refusal is not, so the next call asks
   * again.
   */
  readonly observationCapability: (
    prepared: PreparedRequest,
    signal?: AbortSignal,
  ) => ObservationAnswer<observations.ObservationCapability>
  readonly quote: (prepared: PreparedRequest, signal?: AbortSignal) => Answer<GenerationRunQuote>
  readonly create: Create
  /** The create as the runner sends it, under its owner's hook. */
  readonly createOwned: Create
  readonly lookup: (prepared: PreparedRequest, signal?: AbortSignal) => Answer<TaskAcknowledgement>
  readonly stop: (
    prepared: PreparedRequest,
    clientCancelId: string,
    handle?: GenerationTaskHandle,
    signal?: AbortSignal,
  ) => Answer<StopAcknowledgement>
  readonly status: (task: KnownTask, signal?: AbortSignal) => Answer<GenerationRunStatus>
  /** Negotiates first when this client has not yet. */
  readonly overview: (task: KnownTask, signal?: AbortSignal) => ObservationAnswer<ExecutionObservation>
  /**
   * The status is the one read earlier, and the result is checked against it. `resultValidation`
   * is only passed on to that check.
   */
  readonly result: (
    task: KnownTask,
    status: GenerationRunStatus,
    signal?: AbortSignal,
    resultValidation?: unknown,
  ) => Answer<GenerationRunV2Result>
  /**
   * Optional, and the client built below does not offer it, so a caller must be able to go on
   * without the detail.
   */
  readonly failureDetail?: (
    prepared: PreparedRequest,
    handle: GenerationTaskHandle,
    status: GenerationRunStatus,
    signal?: AbortSignal,
  ) => Promise<FailureDetail | null>
}

/**
 * `encodeURIComponent` leaves dots as they are, and URL parsing resolves "." and ".." as path
 * steps: "tasks/.." would address the parent of "tasks". Both are therefore refused before
 * encoding.
 */
export function pathSegment(value: unknown): string {
  return value === '.' || value === '..' ? fail('IDENTITY') : encodeURIComponent(id(value))
}

const appQuery = ({ body }: PreparedRequest) => `?appId=${encodeURIComponent(body.appId)}`
const runPath = ({ body }: PreparedRequest) => `${RUN_ROOT}/by-client-id/${pathSegment(body.clientRunId)}`
/**
 * The ending goes before the query, as in "tasks/t1/result?appId=a". Since a query is already
 * there, `overview` can append its own parameter with "&".
 */
const taskPath = ([prepared, , handle]: KnownTask, ending = '') =>
  `${RUN_ROOT}/tasks/${pathSegment(cleanHandle(handle).taskId)}${ending}${appQuery(prepared)}`

/** What every request about this run has in common. */
function about(prepared: PreparedRequest, signal?: AbortSignal, taskId?: string) {
  // The prepared request is checked here, before `perform` is called, so a bad one fails without
  // any request. The run and task ids are kept for decoding a refusal, which is thus read in the
  // light of this run.
  const { appId, clientRunId } = assertPrepared(prepared).body
  const decodeRefusal = (reply: UnknownRecord, httpStatus: number) =>
    cleanError(reply, { httpStatus, clientRunId, taskId })
  return { appId, signal, decodeRefusal }
}

/**
 * The reply names the protocol by which it is decoded. With an unknown name it is thrown as a
 * failure and not returned as a refusal.
 */
function decodeCapabilityRefusal(reply: UnknownRecord, httpStatus: number): observations.ObservationRefusal {
  if (!isOneOf(reply.protocol, observations.CAPABILITY_PROTOCOLS)) return fail('OBSERVATION_CAPABILITY')
  return observations.cleanError(reply, httpStatus, reply.protocol)
}

function decodeCapability(reply: UnknownRecord): observations.ObservationCapability {
  const capability = observations.cleanCapability(reply, 200)
  // The result is dropped, so this call matters only when it throws: the capability is then
  // neither returned nor remembered.
  observations.preferredProtocol(capability)
  return capability
}

export function createGenerationRunV2Http(options: RunHttpOptions): GenerationRunV2Http {
  const { allowLoopback, now = Date.now } = options
  const perform = createRunRequests(options)
  // Shared by `observationCapability` and `overview`. It is not keyed by request, so one accepted
  // answer serves later calls whichever prepared request they bring.
  let negotiated: observations.ObservationCapability | undefined

  const ensureObservationCapability: GenerationRunV2Http['observationCapability'] = async (prepared, signal) => {
    if (negotiated) return negotiated
    const ask = (protocol: OverviewProtocol) =>
      perform({
        ...about(prepared, signal),
        operation: 'capability',
        path: `${CAPABILITY_PATH}${appQuery(prepared)}&observationProtocol=${protocol}`,
        decode: decodeCapability,
        decodeRefusal: decodeCapabilityRefusal,
      })
    const first = await ask(observations.CURRENT_PROTOCOL)
    // All three conditions are needed before the second question is asked. A 401 with
    // AUTH_REQUIRED, for instance, goes back to the caller after one request, since an older
    // protocol would not help there.
    const isOlderService =
      !first.ok &&
      first.protocol !== observations.CURRENT_CAPABILITY_PROTOCOL &&
      first.code === 'GENERATION_RUN_INPUT_INVALID'
    const answer = isOlderService ? await ask(observations.RETENTION_PROTOCOL) : first
    // Storing a refusal would make a passing trouble last as long as the client.
    if (answer.ok) negotiated = answer
    return answer
  }

  const create: Create = async (prepared, quote, signal, submit) => {
    // This check and the first reading of the quote run before `perform`, so when they fail
    // nothing is sent and no event is reported.
    assertProfileDeliverable(prepared)
    // Each call takes the time anew. Reading the connection and waiting for the owner's hook can
    // take long enough for a quote to run out after its id went into the header, so `beforeSend`
    // repeats the check.
    const validQuote = () => cleanQuote(quote, prepared, now())
    return perform({
      ...about(prepared, signal),
      operation: 'create',
      path: RUN_ROOT,
      body: prepared.bodyJson,
      headers: { [QUOTE_HEADER]: validQuote().quote.id },
      beforeSend: validQuote,
      submit,
      successStatuses: [200, 201],
      decode: (reply) => cleanAck(reply, prepared),
    })
  }

  // `create` and `createOwned` are the same function; what makes a create owned is the hook that
  // its caller passes.
  return Object.freeze<GenerationRunV2Http>({
    observationCapability: ensureObservationCapability,
    create,
    createOwned: create,

    quote: async (prepared, signal) =>
      perform({
        ...about(prepared, signal),
        operation: 'quote',
        path: `${RUN_ROOT}/quote`,
        body: prepared.bodyJson,
        // The time is taken when the reply is decoded, so a quote that ran out on its way is
        // judged by its arrival.
        decode: (reply) => cleanQuote(reply, prepared, now()),
      }),

    // Goes by the run's own client id, so it can find a task whose acknowledgement was lost. The
    // reply passes the same check as that of a create.
    lookup: async (prepared, signal) =>
      perform({
        ...about(prepared, signal),
        operation: 'lookup',
        path: runPath(prepared) + appQuery(prepared),
        decode: (reply) => cleanAck(reply, prepared),
      }),

    async stop(prepared, clientCancelId, handle, signal) {
      const { appId, clientRunId } = prepared.body
      // A run can be stopped before its task is known. The path names only the run, and `taskId`
      // then stays undefined for both decoders.
      const taskId = handle && cleanHandle(handle).taskId
      return perform({
        ...about(prepared, signal, taskId),
        operation: 'owner',
        path: `${runPath(prepared)}/cancel`,
        body: canonical({ appId, clientCancelId: id(clientCancelId) }),
        decode: (reply) => cleanStop(reply, { clientRunId, clientCancelId, taskId }),
      })
    },

    async status(task, signal) {
      // A known task is a tuple with the prepared request first and the handle third; the decoder
      // gets all of it.
      const [prepared, , { taskId }] = task
      const decode = (reply: UnknownRecord) => cleanStatus(reply, ...task)
      return perform({ ...about(prepared, signal, taskId), operation: 'status', path: taskPath(task), decode })
    },

    async overview(task, signal) {
      const [prepared] = task
      const capability = await ensureObservationCapability(prepared, signal)
      // A refused negotiation is itself the answer, and no overview is asked for.
      if (!capability.ok) return capability
      const protocol = observations.preferredProtocol(capability)
      return perform({
        ...about(prepared, signal),
        operation: 'status',
        path: `${taskPath(task, '/overview')}&observationProtocol=${protocol}`,
        // The reply must name the very protocol that was asked for. Another one, even a supported
        // one, is thrown.
        decode: (reply) =>
          reply.protocol === protocol ? observations.clean(reply, ...task) : fail('EXECUTION_OBSERVATION'),
        // Placed after the spread of `about`, this replaces the decoder from there, so refusals
        // are read in the form of the observation protocol.
        decodeRefusal: (reply, httpStatus) => observations.cleanError(reply, httpStatus, protocol),
      })
    },

    async result(task, status, signal, resultValidation) {
      const [prepared, , { taskId }] = task
      return perform({
        ...about(prepared, signal, taskId),
        operation: 'result',
        path: taskPath(task, '/result'),
        // `apiOrigin` is the origin that `perform` took from the connection it read for this
        // request. It goes into the check of the result together with the loopback setting and the
        // time of decoding.
        decode: (reply, apiOrigin) =>
          cleanResult(reply, status, prepared, { now: now(), apiOrigin, allowLoopback, resultValidation }),
      })
    },
  })
}
