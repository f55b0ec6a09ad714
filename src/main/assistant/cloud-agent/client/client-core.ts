import { PROCESS_STREAMS_PATH } from '#shared/assistant/provider/stream-routes.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { text } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'
import {
  type CloudInputTokenBudget,
  type CloudProcessStreamCapability,
  normalizeCloudProcessStreamCapability,
} from '#shared/models/cloud/assistant-context.ts'
import type { ProviderFetch } from '#main/platform/http/node-fetch.ts'
import type { InputAdmissionSnapshot } from '../schema/identity.ts'
import {
  CONFIG_INVALID,
  failClient,
  ProcessStreamClientError,
  type PublicInputLimit,
  refuseClient,
} from './client-error.ts'
import type { DeliveryOptions } from './event-delivery.ts'
import { cleanBaseAddress, createServiceRequests } from './service-requests.ts'
import { createStreamState, recoverStreamState, type StreamTerminal } from './stream-state.ts'

/** What a start needs beside the connection. A client that only goes on with a bound run, or stops one, does without. */
export interface StartTerms {
  readonly prompt: string
  readonly toolDeclarations: unknown
  readonly toolCatalogVersion: string
  /** The same for every attempt of one request. */
  readonly clientRunId: string
  readonly contextTokens: number
  readonly inputTokenBudget: CloudInputTokenBudget
  readonly onInputAdmission: (admission: InputAdmissionSnapshot) => unknown
  readonly admissionClock: () => number
  /** What was recorded earlier for the same request body. */
  readonly inputAdmission: unknown
  /** As its owner recorded it; the client must come to the same. */
  readonly requestBodyDigest: string
  /** A start was sent before and its answer is not known. It is never sent again: the service is asked for its run. */
  readonly wasStartSent: boolean
}

export interface StreamClientOptions extends DeliveryOptions, Partial<StartTerms> {
  readonly accessToken: string
  readonly appId: string
  readonly baseUrl: string
  readonly modelId: string
  readonly fetchImpl: ProviderFetch
  readonly processStreamCapability: CloudProcessStreamCapability
  /** A run that was bound before, and its recorded events in their order. */
  readonly recovery?: { readonly runId: string; readonly events: readonly ProviderStreamV1Event[] }
  readonly onRunId?: (runId: string) => unknown
  /** The service is there: its events can be read from now on. */
  readonly onStream?: () => void
  /** Writes down that a request follows which starts the run, or goes on with it. */
  readonly onAttempt?: (kind: 'start' | 'resume') => unknown
}

export type StreamClientPhase = 'idle' | 'starting' | 'streaming' | 'resuming' | 'cancel-requested'

export interface StreamOutcome extends Partial<PublicInputLimit> {
  readonly status: StreamTerminal['status'] | StreamClientPhase
  readonly reason?: string
  readonly runId?: string
  readonly lastSequence: number
  readonly replayBytes: number
  readonly replayEventCount: number
  readonly admission?: InputAdmissionSnapshot
}

const required = (value: unknown): string => text(trimmedText(value), {}, refuseClient(CONFIG_INVALID))

/** What the course of a run and the requests beside it have in common. */
export function createClientCore(options: StreamClientOptions) {
  const capability =
    normalizeCloudProcessStreamCapability(options.processStreamCapability) ?? failClient(CONFIG_INVALID)
  const { onEvents, fetchImpl, recovery } = options
  if (typeof onEvents !== 'function' || typeof fetchImpl !== 'function') failClient(CONFIG_INVALID)
  const appId = required(options.appId)
  const modelId = required(options.modelId)
  const accessToken = required(options.accessToken)
  const baseUrl = cleanBaseAddress(options.baseUrl)
  const state = recovery ? recoverStreamState(capability, recovery) : createStreamState(capability)
  /** Ends whatever the client does. */
  const root = new AbortController()
  const live: { phase: StreamClientPhase; isCancelled: boolean; admission?: InputAdmissionSnapshot } = {
    phase: 'idle',
    isCancelled: false,
  }

  const whyStopped = () =>
    new ProcessStreamClientError(live.isCancelled ? 'CLIENT_CANCELLED' : 'PROVIDER_STREAM_TIMEOUT')

  function outcome(): StreamOutcome {
    const { terminal, lastSequence, replayBytes, publicFailure } = state.progress()
    const runId = state.runId()
    return Object.freeze({
      status: terminal?.status ?? live.phase,
      ...(terminal?.reason && { reason: terminal.reason }),
      ...(runId && { runId }),
      lastSequence,
      replayBytes,
      replayEventCount: lastSequence,
      ...(live.admission && { admission: live.admission }),
      ...publicFailure,
    })
  }

  return {
    options,
    capability,
    appId,
    modelId,
    baseUrl,
    state,
    root,
    live,
    /** Tool calls whose result is on its way, and those whose result has arrived. */
    results: { submitting: new Set<string>(), submitted: new Set<string>() },
    requests: createServiceRequests({ baseUrl, accessToken, fetchImpl, root: root.signal, whyStopped }),
    whyStopped,
    outcome,
    hasEnded: () => state.progress().terminal !== null,
    /** Of a request about a run that exists. */
    pathOf: (...parts: readonly string[]) =>
      `${[PROCESS_STREAMS_PATH, ...parts.map(encodeURIComponent)].join('/')}?appId=${encodeURIComponent(appId)}`,
  }
}

export type ClientCore = ReturnType<typeof createClientCore>
