/*
 * Gathers evidence about the tools of a failed run and tracks what a failure would leave
 * uncertain. Evidence comes from the run's result if it carries some, else from the tool records
 * and tool names, with risks looked up in the catalogue. The tracker takes its two flags from the
 * record once, at creation; after that the caller must keep them current through the setters. Only
 * the evidence of an uncertain result is built from the state at the time of asking.
 */
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  assistantToolFailureEvidenceFromProviderStateV1,
  cleanAssistantToolFailureEvidenceV1,
  type FindToolRisk,
  TOOL_FAILURE_RISK_CLASSES,
} from '../../records/failures/tool-failure.ts'
import type { ToolFailureEvidence } from '../../records/runs/types.ts'
import { getAssistantToolCapabilityV1 } from '../catalogue/catalogues.ts'
import type { ToolRecoveryTracker } from '../runtime/tool-calls.ts'
import type { ProviderProcessRunState } from '../types.ts'
import { assistantProviderToolUncertainRecoveryResultV1 } from './tool-ownership.ts'

type Tools = Pick<ProviderProcessRunState, 'tools'>
type ExecutionStage = Parameters<ToolRecoveryTracker['requireExecution']>[0]

/**
 * A name the catalogue does not know, or a risk class outside the failure classes, gives
 * undefined.
 */
const riskOf: FindToolRisk = (name) => {
  const risk = getAssistantToolCapabilityV1(name)?.riskClass
  return isOneOf(risk, TOOL_FAILURE_RISK_CLASSES) ? risk : undefined
}

export const evidenceOf = (state: Tools, toolNames: unknown): ToolFailureEvidence =>
  assistantToolFailureEvidenceFromProviderStateV1(
    { state, toolNames: Array.isArray(toolNames) ? toolNames : [] },
    riskOf,
  )

/** What the result of a run says itself, else what its record says. */
export function assistantProviderToolFailureEvidenceForRecoveryV1(
  result: unknown,
  state: Tools,
  toolNames: unknown,
): ToolFailureEvidence {
  const { toolFailureEvidence } = asRecord(result)
  // Only undefined falls back to the record. Any other value, null included, goes through the
  // cleaning.
  return toolFailureEvidence === undefined
    ? evidenceOf(state, toolNames)
    : cleanAssistantToolFailureEvidenceV1(toolFailureEvidence)
}

export interface TrackerInput {
  readonly getState: () => Tools
  readonly toolNames: readonly string[]
}

/** Knows at any time whether a failure now would leave a call's execution or the delivery of its result uncertain. */
export function createAssistantProviderToolRecoveryTrackerV1({ getState, toolNames }: TrackerInput) {
  const refuse = (text: string): never => {
    throw new TypeError(`assistant provider tool ${text} is invalid`)
  }
  if (typeof getState !== 'function' || !Array.isArray(toolNames)) refuse('recovery tracker input')
  const { tools } = getState() ?? {}
  if (!Array.isArray(tools)) refuse('recovery tracker state')
  const isUnowned = ({ owner }: Tools['tools'][number]) => !owner || owner.state === 'none'
  // An executing call counts only while nobody owns it; one whose owner has a state other than
  // 'none' leaves the flag false.
  let executionRequired = tools.some((tool) => tool.executionState === 'executing' && isUnowned(tool))
  let submissionRequired = tools.some(({ submissionState }) => submissionState === 'submitting')
  // Stays undefined when the flag above came from the record, so the evidence then names no stage
  // until requireExecution is called.
  let failureStage: ExecutionStage | undefined

  return Object.freeze({
    anyRequired: () => executionRequired || submissionRequired,
    executionRequired: () => executionRequired,
    submissionRequired: () => submissionRequired,
    requireExecution(stage: ExecutionStage): void {
      if (!isOneOf(stage, ['execute', 'persist-result'])) refuse('execution failure stage')
      executionRequired = true
      failureStage = stage
    },
    setExecutionRequired(isRequired: boolean): void {
      executionRequired = isRequired === true
      // Cleared with the flag, so that a later uncertain result does not carry the stage of a
      // finished execution.
      if (!executionRequired) failureStage = undefined
    },
    setSubmissionRequired(isRequired: boolean): void {
      submissionRequired = isRequired === true
    },
    uncertainResult() {
      const evidence = evidenceOf(getState(), toolNames)
      // The stage is told only if execution alone is uncertain. After
      // requireExecution('persist-result') it is 'persist-result'; once submission is required
      // too, it is left out.
      const isLocal = executionRequired && !submissionRequired && failureStage !== undefined
      return assistantProviderToolUncertainRecoveryResultV1(isLocal ? { ...evidence, stage: failureStage } : evidence)
    },
  })
}
