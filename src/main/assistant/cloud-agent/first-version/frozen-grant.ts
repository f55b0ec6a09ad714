/*
 * Decides whether a tool request still matches what its run was started with, and works out which
 * canvas summary that request may rely on. Both answers come from the run's stored records: the
 * grant check compares the request with the start descriptor and with a grant built afresh, and
 * the summary is carried forward over the results of earlier calls. Where the records leave the
 * canvas in doubt, the summary reader throws the shared "uncertain" error instead of returning a
 * guess.
 */
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { createAssistantProviderLocalCapabilityGrantV1 } from '../catalogue/tool-grants.ts'
import { PRESENT_PROMPT_TOOL_NAME, THREAD_TITLE_TOOL_NAME } from '../catalogue/tool-names.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import { readRunState } from '../runtime/ports.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderProcessRunStore } from '../store/run-store.ts'
import { advanceAssistantProviderCanvasContinuationSummaryV1 } from './continuation-summary.ts'
import { isCatalogGrantApproved, OWNER_FAMILY, type ToolRequestV1 } from './tool-request.ts'

export type GrantRecords = Pick<ProviderProcessRunStore, 'read' | 'readStartDescriptor' | 'readToolOwner'>

export const RECOVERY_REQUIRED = `${OWNER_FAMILY}RECOVERY_REQUIRED`
export const uncertain = (cause?: unknown) =>
  recoveryError(RECOVERY_REQUIRED, 'tool execution truth is uncertain', cause)

/** What a request repeats of its run's start. */
const FROZEN = [
  'actionContract',
  'toolNames',
  'actionPermissions',
  'toolDeclarations',
  'safeCanvasSummary',
  'modelCallRef',
  'assistantModeId',
  'toolGrantDigest',
] as const

/** Whether the run was started with exactly these tools, this one among them, and they are still those of the catalogue. */
export async function isFrozenGrant(records: GrantRecords, request: ToolRequestV1): Promise<boolean> {
  const { actionPermissions, declarations, input, requestId, scope, toolNames } = request
  const started = await records.readStartDescriptor({ scope, requestId })
  // A run bound to the second catalogue is refused here even if its other members would agree.
  if (started.status !== 'ok' || started.descriptor.toolCatalogVersion === CATALOG_V2) return false
  const { descriptor } = started
  // A member missing on one side and null on the other counts as equal, since both become null
  // before the comparison.
  const isBound = FROZEN.every((key) => sameCanonical(input[key] ?? null, descriptor[key] ?? null))
  if (!isBound || !isCatalogGrantApproved(request)) return false
  // Summary and mode come from the stored descriptor, the two flags from the requested names. A
  // tool that the rebuilt grant does not contain therefore still fails the comparison of names
  // below.
  const grant = createAssistantProviderLocalCapabilityGrantV1({
    safeCanvasSummary: descriptor.safeCanvasSummary,
    assistantModeId: descriptor.assistantModeId,
    titleEligible: toolNames.includes(THREAD_TITLE_TOOL_NAME),
    presentationEnabled: toolNames.includes(PRESENT_PROMPT_TOOL_NAME),
  })
  return (
    grant.grantDigest === descriptor.toolGrantDigest &&
    sameCanonical(grant.toolNames, toolNames) &&
    sameCanonical(grant.actionPermissions, actionPermissions) &&
    sameCanonical(grant.declarations, declarations)
  )
}

/** What the run was told of its canvas, and what its earlier calls have verifiably changed since. */
export async function readBoundSafeCanvasSummary(
  records: GrantRecords,
  { input, providerRunId, requestId, scope, toolCallId }: ToolRequestV1,
): Promise<SafeCanvasSummary> {
  let summary = cleanAssistantSafeCanvasSummaryV1(input.safeCanvasSummary)
  const state = await readRunState(records, { scope, requestId })
  // The call's own record is needed for its sequence number, which decides what counts as earlier.
  const own = state?.tools.find((tool) => tool.toolCallId === toolCallId)
  if (!state || !own) throw uncertain()
  // With an own sequence of 5 and records 7, 4 and 2, this leaves 2 and then 4. Calls that have no
  // canvas action are passed over.
  const earlier = state.tools
    .filter(({ owner, requestSequence }) => requestSequence < own.requestSequence && owner.state !== 'none')
    .toSorted((a, b) => a.requestSequence - b.requestSequence)
  // One after another, because each step starts from the summary that the step before it returned.
  for (const tool of earlier) {
    const call = { scope, requestId, providerRunId, toolCallId: tool.toolCallId }
    const { execution, result } = await records.readToolOwner(call)
    // An earlier action without a stored result may or may not have changed the canvas, so no
    // summary can be given.
    if (!execution || !result) throw uncertain()
    const change = { scope, safeCanvasSummary: summary, execution, result }
    summary = advanceAssistantProviderCanvasContinuationSummaryV1(change)
  }
  return summary
}
