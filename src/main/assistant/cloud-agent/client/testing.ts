/*
 * Starts a small HTTP service for tests of the stream client and builds the events it sends. A
 * test hands over a table of routes; each request is logged, its body is read, and the handler
 * found for its route answers. The returned options already point the client at the service, and
 * the event batches it delivers gather beside the log, so a test can compare what was asked with
 * what arrived.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { PROVIDER_RUN_ID_HEADER } from '#shared/assistant/provider/stream-routes.ts'
import { serializeProviderStreamV1SseEvent } from '#shared/assistant/provider/stream-frames.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { serve } from '#main/account/cloud/testing.ts'
import { createProviderNodeFetchV1 } from '#main/platform/http/node-fetch.ts'
import type { StreamClientOptions } from './client-core.ts'

// A service that answers about one run as a test says.

export const BUDGET = {
  protocol: 'runtime-input-tokens-v1',
  maxInputTokens: 6_000,
  outputReasoningReserveTokens: 1_000,
  toolContinuationReserveTokens: 1_000,
  runtimeReserveTokens: 192,
} as const

/**
 * The budget fills the context exactly: 6,000 + 1,000 + 1,000 + 192 = 8,192. The 10 admission
 * tokens lie below the 6,000 allowed, hence fits.
 */
export const ADMISSION = {
  ok: true,
  protocol: 'runtime-input-tokens-v1',
  contextTokens: 8_192,
  admissionTokens: 10,
  maxInputTokens: 6_000,
  fits: true,
  inputTokenBudget: BUDGET,
}

export const eventOf = (sequence: number, type = 'answer_delta', payload: object = { text: `${sequence}` }) =>
  ({ version: 'provider-stream-v1', runId: 'cloud-run', sequence, type, payload }) as ProviderStreamV1Event
export const endOf = (sequence: number) => eventOf(sequence, 'terminal', { finishReason: 'stop' })
export const callOf = (sequence: number, phase: string, toolCallId = 'call:1') => {
  // Only the ready phase carries a name and arguments; events of other phases have just the call's
  // id and round.
  const details = phase === 'call_ready' ? { name: 'tool', arguments: '{}' } : {}
  return eventOf(sequence, 'tool', { phase, round: 1, toolCallId, ...details })
}

export interface Exchange {
  readonly request: IncomingMessage
  readonly response: ServerResponse
  readonly url: URL
  readonly body: string
}

/** By "METHOD /path"; the paths are those below the run's collection. */
export type Routes = Readonly<Record<string, (exchange: Exchange) => unknown>>

export function openStream({ response }: Exchange, ...events: readonly ProviderStreamV1Event[]): void {
  response.writeHead(200, { 'content-type': 'text/event-stream', [PROVIDER_RUN_ID_HEADER]: 'cloud-run' })
  // Sends the headers even when no events are given. The response is left open, so the test
  // decides when the stream goes on or ends.
  response.flushHeaders()
  for (const event of events) response.write(serializeProviderStreamV1SseEvent(event))
}

export const answering =
  (status: number, body: object = {}) =>
  ({ response }: Exchange) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))

export async function startService(routes: Routes) {
  const log: string[] = []
  const bodies: string[] = []
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url!, 'http://service')
    // The query is left out: "GET /runtime/process-streams/cloud-run?after=2" becomes "GET
    // /cloud-run".
    const route = `${request.method} ${url.pathname.replace('/runtime/process-streams', '')}`
    log.push(route)
    const body = await text(request)
    bodies.push(body)
    // The test's routes are spread last, so they can replace the default admission. A route in
    // neither gets a 404.
    const reply = { 'POST /runtime/input-tokens': answering(200, ADMISSION), ...routes }[route] ?? answering(404)
    reply({ request, response, url, body })
  }
  const { baseUrl } = await serve((request, response) => void answer(request, response))
  const taken: ProviderStreamV1Event[][] = []
  const options: StreamClientOptions = {
    accessToken: 'token',
    appId: 'app',
    baseUrl: `${baseUrl}/`,
    modelId: 'model',
    fetchImpl: createProviderNodeFetchV1(),
    processStreamCapability: {
      protocol: 'provider-stream-v1',
      reasoning: 'summary',
      answerStreaming: true,
      toolEvents: true,
    },
    // Copies each batch and keeps the batches apart; sequences() flattens them.
    onEvents: async (events) => void taken.push([...events]),
    prompt: '画海',
    clientRunId: 'client-run',
    contextTokens: 8_192,
    inputTokenBudget: BUDGET,
    onInputAdmission: () => {},
  }
  return { options, log, bodies, taken, sequences: () => taken.flat().map(({ sequence }) => sequence) }
}
