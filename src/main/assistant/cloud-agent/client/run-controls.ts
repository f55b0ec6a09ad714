/*
 * Cancels a run, leaves it or sends it a tool result, beside the course that reads its stream.
 * Both sides share the state, the root signal and the sets of tool call ids through the core. An
 * id sits in `submitting` during its post and in `submitted` afterwards; a post that throws leaves
 * it in neither.
 */
import { TOOL_CALL_ID_PATTERN } from '#shared/assistant/provider/stream-events.ts'
import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { isPlainObject, matching, text } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { FetchResponse } from '#main/platform/http/node-fetch.ts'
import type { ClientCore, StreamOutcome } from './client-core.ts'
import { failClient, ProcessStreamClientError, refuseClient } from './client-error.ts'
import { providerProcessResponseErrorV1 } from './http-answers.ts'

export interface ToolResultInput {
  readonly toolCallId: string
  readonly resultText: string
}

/** The requests beside a run's stream. */
export function createRunControls(core: ClientCore) {
  const { capability, state, root, live, results, requests, pathOf, outcome, hasEnded } = core
  const { submitting, submitted } = results
  let cancelling: Promise<StreamOutcome> | undefined

  async function cancelRemotely(runId: string): Promise<void> {
    const request = { method: 'POST', path: pathOf(runId, 'cancel'), body: '{}' } as const
    // The run counts as cancelled only once the service has agreed.
    if (!(await requests.send(request, ({ ok }) => ok))) failClient('PROVIDER_STREAM_CANCEL_FAILED')
    live.isCancelled = true
    live.phase = 'cancel-requested'
  }

  async function requestCancel(): Promise<StreamOutcome> {
    const runId = state.runId()
    // With no run id there is nothing to name to the service. The state is ended before the abort,
    // so that the course finds an ended run and returns its outcome instead of throwing the reason
    // for the stop.
    if (!runId) {
      live.isCancelled = true
      state.end({ status: 'cancelled', reason: 'CLIENT_CANCELLED' })
      root.abort()
      return outcome()
    }
    try {
      await cancelRemotely(runId)
    } catch (cause) {
      // The run may have come to its own end meanwhile.
      if (hasEnded()) return outcome()
      state.end({ status: 'failed', reason: 'PROVIDER_STREAM_INTERRUPTED' })
      if (cause instanceof ProcessStreamClientError) throw cause
      failClient('PROVIDER_STREAM_CANCEL_FAILED', { cause })
    } finally {
      // Comes last because the cancel request hangs on the root signal itself and would be cut off
      // by an earlier abort.
      root.abort()
    }
    return outcome()
  }

  function checkResult(input: unknown): ToolResultInput {
    const refuse = refuseClient('PROVIDER_STREAM_TOOL_RESULT_INVALID')
    const given = isPlainObject(input) ? input : refuse()
    const toolCallId = matching(trimmedText(given.toolCallId), TOOL_CALL_ID_PATTERN, refuse)
    const resultText = text(given.resultText, { maxBytes: PROVIDER_STREAM_V1_LIMITS.toolResultBytes }, refuse)
    // The result is taken only while the run is open, for a call the stream has reported as ready,
    // and while the id is in neither set.
    const isOpen = capability.toolEvents && state.runId() !== '' && !hasEnded()
    const isWaiting = state.progress().readyToolCalls.has(toolCallId)
    const isKnown = submitting.has(toolCallId) || submitted.has(toolCallId)
    return isOpen && isWaiting && !isKnown ? { toolCallId, resultText } : refuse()
  }

  function readAnswer(response: FetchResponse): void | Promise<never> {
    // A 413 needs its body read, as that may hold the token numbers for the failure.
    if (response.status === 413) return providerProcessResponseErrorV1(response, 'tool-continuation')
    // Nothing in it matters, but an answer that is not read keeps its connection.
    void response.text().catch(() => {})
    if (!response.ok) failClient('PROVIDER_STREAM_TOOL_RESULT_REJECTED')
  }

  async function post({ toolCallId, resultText }: ToolResultInput): Promise<void> {
    const path = pathOf(state.runId(), 'tools', toolCallId, 'result')
    try {
      await requests.send({ method: 'POST', path, body: JSON.stringify({ resultText }) }, readAnswer)
    } catch (cause) {
      // A client error while the root signal is quiet is taken as the service's answer. After
      // anything else nobody knows whether the result arrived, hence the UNCERTAIN code.
      const isAnswered = cause instanceof ProcessStreamClientError && !root.signal.aborted
      if (!isAnswered) failClient('PROVIDER_STREAM_TOOL_RESULT_UNCERTAIN', { cause })
      // A plain rejection goes to the caller and leaves the run open. A limit failure ends the
      // run, and the caller then gets the outcome rather than an error.
      if (!cause.publicFailure) throw cause
      state.end({ status: 'failed', reason: cause.code }, cause.publicFailure)
      root.abort()
    }
    submitted.add(toolCallId)
  }

  return {
    async cancel(): Promise<StreamOutcome> {
      if (hasEnded() || live.isCancelled) return outcome()
      // Calls that come in during a cancel share its request and its result.
      cancelling ??= requestCancel().finally(() => (cancelling = undefined))
      return cancelling
    },
    /** The run goes on without this client. */
    leave(): void {
      root.abort()
    },
    async submitToolResult(input: ToolResultInput): Promise<StreamOutcome> {
      const result = checkResult(input)
      // Entered before the first wait, so a second submit of the same id is refused while this one
      // is under way.
      submitting.add(result.toolCallId)
      await post(result).finally(() => submitting.delete(result.toolCallId))
      return outcome()
    },
  }
}
