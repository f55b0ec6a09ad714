/*
 * Decides whether the tool calls of a provider run leave a canvas change in doubt, and closes the
 * prepared ones at a stop. The stop path in run-recovery.ts settles prepared owners first and then
 * tests the state that comes back, so that changes just closed no longer count as uncertain. Both
 * steps answer with an empty reason or the tool recovery code.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { createAssistantProviderCanvasZeroWriteResultV1 } from '../schema/tool-owner.ts'
import type { ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'
import type { CoordinatorPorts } from './coordinator-ports.ts'
import { TOOL_RECOVERY } from './manual-recovery.ts'
import { assistantProviderToolClaimAcceptedV1, readAssistantProviderProcessToolV1 } from './tool-ownership.ts'

export interface StoppedOwners {
  readonly state: ProviderProcessRunState
  /** Empty when every change is accounted for. */
  readonly reasonCode: '' | typeof TOOL_RECOVERY
}

/** Why a run cannot simply go on or stop; empty when nothing is uncertain. */
export function providerToolRecoveryReason({
  tools,
}: Pick<ProviderProcessRunState, 'tools'>): StoppedOwners['reasonCode'] {
  // A submission under way is uncertain whatever its owner says. An executing tool is uncertain
  // until its owner is reported with a status other than 'recovery-required'; a tool that is
  // merely requested is not.
  const isUncertain = ({ executionState, owner, submissionState }: ProviderProcessToolRecord): boolean => {
    const { status } = (owner?.result ?? {}) as { readonly status?: string }
    const isUnreported = owner?.state !== 'reported' || status === 'recovery-required'
    return submissionState === 'submitting' || (executionState === 'executing' && isUnreported)
  }
  return tools.some(isUncertain) ? TOOL_RECOVERY : ''
}

/** At a stop: the changes that no page was let write are over. */
export async function settlePreparedStopOwners(
  { now, processRunStore }: Pick<CoordinatorPorts, 'now' | 'processRunStore'>,
  state: ProviderProcessRunState,
): Promise<StoppedOwners> {
  const { settlePreparedToolOwner } = processRunStore
  const { identity, providerRunId } = state
  const { modelCallRef, requestId, scope } = identity
  // An accepted claim keeps a tool out of this list, since its page may already be writing.
  const prepared = state.tools.filter(
    (tool) =>
      tool.executionState === 'executing' &&
      tool.owner?.state === 'prepared' &&
      !assistantProviderToolClaimAcceptedV1(tool),
  )
  if (prepared.length === 0) return { state, reasonCode: '' }
  let current = state
  for (const { owner, toolCallId } of prepared) {
    const { executionKey, intentDigest } = owner as unknown as Record<'executionKey' | 'intentDigest', string>
    const keys = { executionKey, intentDigest }
    const result = createAssistantProviderCanvasZeroWriteResultV1(keys, 'cancel')
    const call = { scope, requestId, providerRunId, toolCallId, modelCallRef, ...keys, result, now: now() }
    // Without this store method the result is undefined, which counts as not settled, just like a
    // rejection.
    const isSettled = await settlePreparedToolOwner?.(call).then(
      () => true,
      () => false,
    )
    // The tool is read back even after a failed write, because its owner may have been reported by
    // then. A rejected write followed by a reported owner with a definite status is accepted.
    const { state: next, tool } = await readAssistantProviderProcessToolV1({ processRunStore, scope, toolCallId })
    current = next
    const { status } = (tool?.owner.result ?? {}) as { readonly status?: string }
    const isReported = tool?.owner.state === 'reported' && !isOneOf(status, [undefined, 'recovery-required'])
    // The first change without proof ends the loop, and the prepared owners after it stay as they
    // are.
    if (!isSettled && !isReported) return { state: current, reasonCode: TOOL_RECOVERY }
  }
  return { state: current, reasonCode: '' }
}
