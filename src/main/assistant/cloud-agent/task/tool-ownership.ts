/*
 * Judges from the stored record of a tool call whether a write may have happened, and builds the
 * recovery result for a call whose end is unknown. It also reads such a record from the run store
 * and makes the signal that cancels a run. Bad input and an unreadable store are thrown under one
 * error code, while failures during a cancellation are swallowed.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { cleanAssistantToolFailureEvidenceV1 } from '../../records/failures/tool-failure.ts'
import type { StreamRuntimeOptions } from '../runtime/stream-runtime.ts'
import { assistantProviderToolRecoveryResultV1 } from '../runtime/tool-support.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'

// What a run's own record says of a tool call that was cut off.

const CODE = 'ASSISTANT_PROVIDER_PROCESS_TOOL_CANCEL_OWNERSHIP_INVALID'

function fail(text: string): never {
  throw codedError(CODE, text)
}

type Tool = Pick<ProviderProcessToolRecord, 'owner'>

/** The page was let write: the canvas may have changed. */
export const assistantProviderToolClaimAcceptedV1 = ({ owner }: Tool): boolean => owner?.claimedAt !== undefined

/** It is proven that nothing was written. */
export function assistantProviderToolDeterminateZeroWriteV1({ owner }: Tool): boolean {
  // A call without an owner or without a result has neither count nor status, and so proves
  // nothing.
  const { mutationCount, status } = (owner?.result ?? {}) as {
    readonly mutationCount?: number
    readonly status?: string
  }
  // All three must hold. A reported 'failed' with mutationCount 0 is proof; the same without a
  // count is not, nor is a count of 0 with a status outside the list.
  return owner?.state === 'reported' && mutationCount === 0 && isOneOf(status, ['cancelled', 'failed', 'rejected'])
}

export interface ToolReadback {
  readonly state: ProviderProcessRunState
  readonly tool?: ProviderProcessToolRecord
}

export async function readAssistantProviderProcessToolV1(input: {
  readonly processRunStore: Pick<ProviderProcessRunStore, 'read'>
  readonly scope: RunScope
  readonly toolCallId: string
}): Promise<ToolReadback> {
  const { processRunStore, scope, toolCallId } = input
  if (typeof processRunStore?.read !== 'function' || !toolCallId) fail('provider tool owner readback input is invalid')
  const answer = await processRunStore.read({ scope })
  if (answer.status !== 'ok') return fail('provider tool owner readback is unavailable')
  const { state } = answer
  const tool = state.tools.find((each) => each.toolCallId === toolCallId)
  // A call the run does not know is no failure here: the state is returned and the tool key is
  // absent, which the caller has to check.
  return Object.freeze({ state, ...(tool && { tool }) })
}

/** The service hears of a stop only once it is written down. A stop that could not be written is not sent. */
export const createAssistantProviderProcessCancelSignalV1: StreamRuntimeOptions['createCancelSignal'] = (input) => {
  const { now, processRunStore, requestId, scope, transport } = input
  const operations = [processRunStore?.recordCancelRequested, now, transport?.cancel]
  // Checked when the signal is made, because the signal itself has no way to report a failure.
  if (!operations.every((each) => typeof each === 'function') || typeof requestId !== 'string' || requestId === '') {
    fail('provider cancel signal owner is invalid')
  }
  async function stop(): Promise<void> {
    await processRunStore.recordCancelRequested({ scope, requestId, now: now() })
    await transport.cancel()
  }
  // The signal returns at once and does not wait for the write or the cancel. Each call of it
  // starts both steps again.
  return () => void stop().catch(() => {})
}

export function assistantProviderToolUncertainRecoveryResultV1(evidence?: unknown) {
  const { handled, result } = assistantProviderToolRecoveryResultV1()
  // Without evidence the key is left out of the result altogether, and nothing is cleaned.
  const toolFailureEvidence = evidence === undefined ? undefined : cleanAssistantToolFailureEvidenceV1(evidence)
  return Object.freeze({
    handled,
    result: Object.freeze({
      ...result,
      toolResultUncertain: true,
      ...(toolFailureEvidence && { toolFailureEvidence }),
    }),
  })
}
