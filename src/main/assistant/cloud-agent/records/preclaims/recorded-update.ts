import { CONFIGURATION_ARGUMENTS_INVALID } from '#shared/assistant/capabilities/expected-configuration.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import { UPDATE_NODE_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2 } from '../../plans/mutation-arguments.ts'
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
 * Whether an update asks for settings that the saved node's model does not offer. The arguments alone do not say so: the
 * update is planned again on the canvas that the run has kept for it.
 */
export function areSettingsRefused(
  evidence: PreclaimEvidence,
  argumentsText: string,
  { records, start, state }: RunEvidence,
): boolean {
  const { identity, requestSequence } = evidence
  if (evidence.toolName !== UPDATE_NODE_TOOL_NAME) return false
  const { configuration, nodeRef } = cleanAssistantProviderCanvasMutationArgumentsV2(
    UPDATE_NODE_TOOL_NAME,
    argumentsText,
  )
  if (configuration === undefined) return false
  return cleanImmutableQueryData('canvas-preclaim-update-v2', evidence, () => {
    const found = findSource(state, records, identity, start)
    if (found.status !== 'sealed') return false
    const { source } = found
    const { queryReference: sourceReference } = source.reference
    const details = readAssistantMutationDetailEvidenceV2({
      current: state,
      start,
      sourceReference,
      requestSequence,
      nodeRef,
    })
    return isRefusedAs(CONFIGURATION_ARGUMENTS_INVALID, () =>
      createAssistantProviderCanvasMutationPlanV2({
        ...identity,
        requestSequence,
        toolName: UPDATE_NODE_TOOL_NAME,
        startDescriptor: start,
        argumentsText,
        source,
        details,
      }),
    )
  })
}
