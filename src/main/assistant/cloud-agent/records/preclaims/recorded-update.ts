import { CONFIGURATION_ARGUMENTS_INVALID } from '#shared/assistant/capabilities/expected-configuration.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { UPDATE_NODE_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2, MUTATION_TOOLS } from '../../plans/mutation-arguments.ts'
import { createAssistantProviderCanvasMutationPlanV2 } from '../../plans/mutation-plan.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { cleanImmutableQueryData } from '../../wire/verified-queries.ts'
import type { RunView } from '../queries/read-records.ts'
import { readAssistantMutationDetailEvidenceV2 } from '../sources/detail-evidence.ts'
import { findSource } from '../sources/sources.ts'
import type { PreclaimEvidence } from './evidence.ts'
import { isRefusedAs } from './refused-as.ts'

export interface RunEvidence {
  readonly state: RunView
  /** All that precede the outcome. */
  readonly records: readonly JournalRecord[]
  /** Needed for evidence that carries its source. */
  readonly start: ProviderStartDescriptor | undefined
}

/**
 * Whether the canvas cannot take what the model asks for, such as settings that a node's model does not offer, or nodes
 * put where they are. The arguments alone do not say so: the change is planned again on the canvas that the run has kept
 * for it.
 */
export function isChangeRefused(
  evidence: PreclaimEvidence,
  argumentsText: string,
  { records, start, state }: RunEvidence,
): boolean {
  const { identity, reasonCode, requestSequence, toolName } = evidence
  if (!isOneOf(toolName, MUTATION_TOOLS)) return false
  const { configuration, nodeRef } = cleanAssistantProviderCanvasMutationArgumentsV2(toolName, argumentsText)
  // The user was asked about a change that had been planned.
  if (reasonCode === 'CONFIRMATION_REJECTED' && configuration === undefined) return false
  return cleanImmutableQueryData('canvas-preclaim-update-v2', evidence, () => {
    const found = findSource(state, records, identity, start)
    if (found.status !== 'sealed') return false
    const { source } = found
    const { queryReference: sourceReference } = source.reference
    const details =
      toolName === UPDATE_NODE_TOOL_NAME
        ? readAssistantMutationDetailEvidenceV2({ current: state, start, sourceReference, requestSequence, nodeRef })
        : []
    return isRefusedAs(CONFIGURATION_ARGUMENTS_INVALID, () =>
      createAssistantProviderCanvasMutationPlanV2({
        ...identity,
        requestSequence,
        toolName,
        startDescriptor: start,
        argumentsText,
        source,
        details,
      }),
    )
  })
}
