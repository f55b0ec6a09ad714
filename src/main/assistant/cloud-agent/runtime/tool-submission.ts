/*
 * Takes a tool result whose receipt is written, posts it to the service and records what became of
 * it. The work falls into two short steps under the submission lease, `dispatch` before the answer
 * and `settle` after it, with the wait for the network between them outside the lease. Both steps
 * read the run state afresh, because the stream or a stop may have changed it in the meantime.
 * States read or written here are passed to `onState`.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { StreamOutcome } from '../client/client-core.ts'
import type { ProcessStreamClient } from '../client/stream-client.ts'
import { providerProcessRuntimeFailV1 } from '../items/runtime-checks.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { isOpen } from '../schema/run-records.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import { type ProcessRunStorePort, readRunState, type RuntimeStorePort } from './ports.ts'

// The one place that posts a tool's result. That it follows is written first, so a result whose fate is not known is
// never sent again.

const TOO_LONG = 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'

export interface ToolSubmission {
  readonly scope: RunScope
  readonly requestId: string
  readonly toolCallId: string
  readonly toolCatalogVersion: string | undefined
  readonly runtimeStore: Pick<RuntimeStorePort, 'withProviderToolSubmissionLease'> & {
    readonly runStore: Pick<RuntimeStorePort['runStore'], 'getRun'>
  }
  readonly processRunStore: Pick<
    ProcessRunStorePort,
    'read' | 'recordToolSubmitting' | 'recordToolSubmitted' | 'recordToolSubmissionRetryable' | 'recordTerminal'
  >
  readonly transport: Pick<ProcessStreamClient, 'submitToolResult'>
  readonly now: () => number
  readonly readResultText: (scope: RunScope, tool: ProviderProcessToolRecord) => Promise<string>
  readonly onState: (state: ProviderProcessRunState) => void
  /** True from the moment the result may have left until its fate is written down. */
  readonly onSubmissionRequired: (isRequired: boolean) => void
}

/** What became of the one request. */
type Dispatch =
  | { readonly isAnswered: true; readonly outcome: StreamOutcome }
  | { readonly isAnswered: false; readonly error: unknown }

export async function submitAssistantProviderToolResultV1(input: ToolSubmission): Promise<void> {
  const { now, onState, onSubmissionRequired, processRunStore, requestId, runtimeStore, scope, toolCallId } = input

  async function readState(): Promise<ProviderProcessRunState> {
    // A run without a stored state is an error here and not a reason to return quietly.
    const lost = 'provider tool submission lost its durable run'
    const state =
      (await readRunState(processRunStore, { scope, requestId })) ??
      providerProcessRuntimeFailV1('STATE_PERSIST_FAILED', lost)
    onState(state)
    return state
  }

  /** Null for a call whose result the service has. */
  function readyTool({ tools }: ProviderProcessRunState, where = ''): ProviderProcessToolRecord | null {
    // There are three ends: null for `submitted`, the record itself for `ready`, and an error for
    // a missing tool or one in another state. A tool in `submitting` is thus refused, which stops
    // a second post after an uncertain one.
    const refuse = (text: string) => providerProcessRuntimeFailV1('TOOL_STATE_INVALID', `${text}${where}`)
    const tool = tools.find((each) => each.toolCallId === toolCallId) ?? refuse('tool state is missing')
    if (tool.submissionState === 'submitted') return null
    return tool.submissionState === 'ready' ? tool : refuse('tool result is not ready')
  }

  // The clock is read at each use, so the two writes of one submission carry their own times.
  const callOf = ({ providerRunId }: ProviderProcessRunState) => ({
    scope,
    requestId,
    providerRunId,
    toolCallId,
    now: now(),
  })

  async function dispatch(resultText: string): Promise<{ readonly sent: Promise<Dispatch> } | undefined> {
    const state = await readState()
    // The checks made before the text was read are repeated under the lease, since another
    // submission may have come first.
    if (!isOpen(state) || !readyTool(state, ' at submission linearization')) return undefined
    onState(await processRunStore.recordToolSubmitting(callOf(state)))
    // Raised after the write and before the post, so a failed write neither raises the flag nor
    // sends anything.
    onSubmissionRequired(true)
    // A failed post becomes a plain value, so that `settle` can look at the store before deciding
    // whether the error matters.
    const sent = input.transport.submitToolResult({ toolCallId, resultText }).then(
      (outcome) => ({ isAnswered: true, outcome }) as const,
      (error: unknown) => ({ isAnswered: false, error }) as const,
    )
    // The promise is wrapped in an object because an async function that returned it bare would
    // wait for it, and the lease would be held for the whole network call.
    return { sent }
  }

  async function settle(answer: Dispatch): Promise<void> {
    const state = await readState()
    // Once the run is closed nothing more is written, the flag is left as it is, and an error of
    // the post is dropped.
    if (!isOpen(state)) return
    // This answer ends the whole run and not just the call. The tool itself stays in `submitting`.
    if (answer.isAnswered && answer.outcome.status === 'failed' && answer.outcome.reason === TOO_LONG) {
      onState(await processRunStore.recordTerminal({ scope, requestId, reasonCode: TOO_LONG, now: now() }))
      onSubmissionRequired(false)
      return
    }
    // The stream may have said meanwhile that the service has the result, whatever the answer to the post was.
    const tool = state.tools.find((each) => each.toolCallId === toolCallId)
    if (tool?.submissionState === 'submitted') {
      onSubmissionRequired(false)
      return
    }
    if (!answer.isAnswered) {
      // Only a plain rejection makes the result ready to be posted again. After other errors it
      // may have arrived, so the tool stays in `submitting`. The error is thrown in both cases.
      if (errorCode(answer.error) === 'PROVIDER_STREAM_TOOL_RESULT_REJECTED') {
        onState(await processRunStore.recordToolSubmissionRetryable(callOf(state)))
      }
      onSubmissionRequired(true)
      throw answer.error
    }
    // For the second catalogue the answer to the post does not count as an acknowledgement: the
    // tool stays in `submitting` and the flag stays up. The recorder in `tool-versions.ts` writes
    // the acknowledgement from a stream event.
    if (input.toolCatalogVersion === CATALOG_V2) return
    onState(await processRunStore.recordToolSubmitted(callOf(state)))
    onSubmissionRequired(false)
  }

  const state = await readState()
  if (!isOpen(state)) return
  const run = await runtimeStore.runStore.getRun({ scope })
  // A stop already asked for, or an ended run, means that nothing is posted and no error is
  // raised.
  if (!run || run.terminal || run.stopIntent) return
  const tool = readyTool(state)
  if (!tool) return
  // Read before the lease is taken, so that a slow read does not hold up others. If the text
  // cannot be read, the tool is still `ready`.
  const resultText = await input.readResultText(scope, tool)
  const dispatched = await runtimeStore.withProviderToolSubmissionLease({ scope }, () => dispatch(resultText))
  if (!dispatched || !('sent' in dispatched)) return
  const answer = await dispatched.sent
  await runtimeStore.withProviderToolSubmissionLease({ scope }, () => settle(answer))
}
