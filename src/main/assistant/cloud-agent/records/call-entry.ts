import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { fail } from '../schema/fields.ts'
import { isOpen } from '../schema/run-records.ts'
import type { FoldedTool, FoldState, ProviderProcessRunState, ProviderProcessToolRecord } from '../types.ts'

/** The run goes on, and the call was begun and has no result yet. `expected` is for one whose outcome has ended it. */
export const isUnanswered = (
  state: Pick<FoldState, 'terminal' | 'cancelIntent'>,
  { executionState, submissionState }: Pick<ProviderProcessToolRecord, 'executionState' | 'submissionState'>,
  expected: ProviderProcessToolRecord['executionState'] = 'executing',
): boolean => isOpen(state) && executionState === expected && submissionState === 'not-ready'

type StateOf<Tool> = Pick<FoldState, 'identity' | 'providerRunId'> & { readonly tools: ToolsOf<Tool> }
type ToolsOf<Tool> = ReadonlyMap<string, Tool> | readonly Tool[]

/** The entry of a call that was accepted by exactly this run and model call. */
export function callEntryOf(state: FoldState, call: AcceptedToolIdentity, scope?: RunScope): FoldedTool
export function callEntryOf(
  state: ProviderProcessRunState | null,
  call: AcceptedToolIdentity,
  scope?: RunScope,
): ProviderProcessToolRecord
export function callEntryOf(
  state: StateOf<{ readonly toolCallId: string }> | null,
  { modelCallRef, providerRunId, requestId, scope, toolCallId }: AcceptedToolIdentity,
  owner = scope,
): unknown {
  const identity = state?.identity
  const isOwn =
    identity?.requestId === requestId &&
    identity.modelCallRef === modelCallRef &&
    state!.providerRunId === providerRunId &&
    new Set([identity.scope, scope, owner].map(scopeDigest)).size === 1
  const tools = state?.tools ?? []
  const tool = 'get' in tools ? tools.get(toolCallId) : tools.find((each) => each.toolCallId === toolCallId)
  return isOwn && tool ? tool : fail('IDENTITY_CONFLICT', 'provider tool call belongs to another run or model call')
}
