/*
 * Gathers what the stream events of a run say of the model's tool calls, and builds the request
 * with which the owner of a call is asked to act. A log takes events through `note` and is read
 * back through `calls` and `verdicts`; its three maps are keyed by call id and live as long as the
 * log. `toolRequestOf` then joins a logged call with the ids of its owner and picks the form of
 * the request by the catalogue version in the start descriptor.
 */
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import type { ProviderStartDescriptor } from '../types.ts'

/** A call that the model has made, with whole arguments. */
export interface RequestedCall {
  readonly toolCallId: string
  readonly name: string
  readonly argumentsText: string
  /** Of the event with which it began. */
  readonly requestSequence: number
}

export type Verdict = Extract<ProviderStreamV1Event, { readonly type: 'tool' }>

/** What the service says of a posted result. */
export const isVerdict = (event: ProviderStreamV1Event): event is Verdict =>
  event.type === 'tool' && isOneOf(event.payload.phase, ['result_accepted', 'result_rejected'])

/** What the events of a run say of its tool calls. */
export function createCallLog() {
  const begun = new Map<string, number>()
  const calls = new Map<string, RequestedCall>()
  const verdicts = new Map<string, Verdict>()

  return Object.freeze({
    note(event: ProviderStreamV1Event): void {
      if (event.type !== 'tool') return
      const { payload, sequence } = event
      const { toolCallId } = payload
      if (payload.phase === 'call_start') begun.set(toolCallId, sequence)
      // A later verdict on the same call replaces an earlier one.
      if (isVerdict(event)) verdicts.set(toolCallId, event)
      if (payload.phase !== 'call_ready') return
      const { arguments: argumentsText, name } = payload
      // A call that has begun but is not ready stays out of `calls`. The sequence of its start is
      // used if that was noted, otherwise that of the ready event: start at 3 and ready at 7 gives
      // 3, a lone ready at 7 gives 7. A second ready event for the same id replaces the arguments.
      calls.set(toolCallId, { toolCallId, name, argumentsText, requestSequence: begun.get(toolCallId) ?? sequence })
    },
    // The map holds calls in the order in which they became ready, so they are sorted by where
    // they began: if the call begun at 5 is ready before the one begun at 2, the one from 2 still
    // comes first.
    calls: (): readonly RequestedCall[] =>
      [...calls.values()].toSorted((a, b) => a.requestSequence - b.requestSequence),
    verdicts: (): readonly Verdict[] => [...verdicts.values()],
  })
}

export type CallLog = ReturnType<typeof createCallLog>

export interface CallOwner {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly modelCallRef: string
  readonly startDescriptor: ProviderStartDescriptor
}

/**
 * `toolRequestOf` passes only scope, request, provider run and call id, so asking again for the
 * same call gives the same key. The name and arguments do not enter into it.
 */
export const providerToolExecutionKey = (call: UnknownRecord): string =>
  `provider-tool-${digest('assistant-provider-tool-execution-v1', call).slice(0, 40)}`

/** What the owner of a call is asked with. In a run of the second catalogue it reads everything else for itself. */
export function toolRequestOf(owner: CallOwner, call: RequestedCall): UnknownRecord {
  const { modelCallRef, providerRunId, requestId, scope, startDescriptor } = owner
  const { argumentsText, name, toolCallId } = call
  const identity = { scope, requestId, providerRunId, toolCallId }
  if (startDescriptor.toolCatalogVersion === CATALOG_V2) {
    return Object.freeze({ protocol: 'assistant-provider-tool-request-v2', ...identity, modelCallRef })
  }
  const { actionContract, actionPermissions, assistantModeId, safeCanvasSummary } = startDescriptor
  const { toolDeclarations, toolGrantDigest, toolNames } = startDescriptor
  // Optional fields are left out altogether when they have no value, so the owner does not see a
  // key that holds undefined.
  return Object.freeze({
    protocol: 'assistant-provider-tool-request-v1',
    ...identity,
    name,
    argumentsText,
    ...(modelCallRef && { modelCallRef }),
    executionKey: providerToolExecutionKey(identity),
    actionContract,
    ...(assistantModeId !== undefined && { assistantModeId }),
    toolNames,
    actionPermissions,
    toolDeclarations,
    safeCanvasSummary,
    ...(toolGrantDigest !== undefined && { toolGrantDigest }),
  })
}
