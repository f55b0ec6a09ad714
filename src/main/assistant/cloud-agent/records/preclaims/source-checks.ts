/*
 * Holds evidence about a call that changed nothing against the run's frozen start and the argument
 * text found in its records, and throws an identity conflict where they disagree. One check
 * derives a reported argument issue again. The other, for source-bound tools, goes from the start
 * to the tool's grant, then to whether the arguments are refused, and last to whether a
 * confirmation was required at all.
 */
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { getAssistantToolCapabilityV2 } from '../../catalogue/catalogues.ts'
import { CREATE_NODE_TOOL_NAME, RUN_GENERATION_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { cleanAssistantProviderCanvasCreateArgumentsV2 } from '../../plans/create-plan.ts'
import { cleanGenerationActionArgumentsV2 } from '../../plans/generation-action-plan.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2 } from '../../plans/mutation-arguments.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'
import { deriveArgumentIssueV1 } from './argument-issue.ts'
import {
  acceptedArgumentsOf,
  isMutationPreclaimV2,
  isSourceBoundPreclaimV2,
  type PreclaimEvidence,
} from './evidence.ts'
import { isChangeRefused, type RunEvidence } from './recorded-update.ts'
import { isRefusedAs } from './refused-as.ts'

// Whoever says that a call ended without a change is held against what the run accepted and was started with, whenever
// its journal is read.

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

/** Null for evidence of a run that was started otherwise. */
function startOf({ identity, startDescriptorDigest }: PreclaimEvidence, descriptor: RunEvidence['start']) {
  const start = cleanFrozenStart(descriptor, identity.scope)
  // The model call and the catalogue may agree while other settings differ, so the digest of the
  // whole start has to match too. The callers turn null into a conflict of their own.
  const isOwn =
    start.toolCatalogVersion === CATALOG_V2 &&
    start.modelCallRef === identity.modelCallRef &&
    frozenStartDigest(start) === startDescriptorDigest
  return isOwn ? start : null
}

export function assertArgumentIssueSourceV1(
  evidence: PreclaimEvidence,
  { records, start: descriptor }: RunEvidence,
): void {
  const { argumentIssue, toolName } = evidence
  if (!argumentIssue) return
  const start = startOf(evidence, descriptor)
  const argumentsText = acceptedArgumentsOf(evidence, records)
  // The issue is derived afresh and compared whole, so one that names the right tool but another
  // fault does not pass.
  const isDerived =
    start !== null &&
    argumentsText !== null &&
    sameCanonical(deriveArgumentIssueV1(start, toolName, argumentsText), argumentIssue)
  if (!isDerived) return conflict('argument issue differs from its accepted source')
  if (toolName !== CREATE_NODE_TOOL_NAME) return
  // For the create tool, a text that its cleaner takes contradicts any reported issue.
  if (orNull(() => cleanAssistantProviderCanvasCreateArgumentsV2(argumentsText))) {
    conflict('argument issue of arguments that are right')
  }
}

function areArgumentsRefused(evidence: PreclaimEvidence, argumentsText: string, run: RunEvidence): boolean {
  const { toolName } = evidence
  // Only this one code counts as a refusal. Another failure is thrown on by isRefusedAs, and so is
  // not recorded as a mistake in the arguments.
  const areWrong = isRefusedAs('ASSISTANT_PROVIDER_CANVAS_MUTATION_V2_ARGUMENTS_INVALID', () =>
    toolName === RUN_GENERATION_TOOL_NAME
      ? cleanGenerationActionArgumentsV2(argumentsText)
      : cleanAssistantProviderCanvasMutationArgumentsV2(toolName, argumentsText),
  )
  // The order matters: isChangeRefused cleans the text itself, outside of isRefusedAs, and would
  // throw on arguments that are wrong.
  return areWrong || isChangeRefused(evidence, argumentsText, run)
}

export function assertMutationPreclaimSourceV2(evidence: PreclaimEvidence, run: RunEvidence): void {
  const { confirmation, reasonCode, toolName } = evidence
  if (!isSourceBoundPreclaimV2(toolName)) return
  const { capabilityId, permission } = getAssistantToolCapabilityV2(toolName)!
  const start = startOf(evidence, run.start)
  // A missing start has no mode and fails the first test, so the two after it can rely on the
  // start being there.
  const isGranted =
    isOneOf(start?.assistantModeId, ['low-risk-auto', 'ask-each-step']) &&
    start!.toolNames.includes(toolName) &&
    start!.actionPermissions.includes(permission)
  if (!isGranted) conflict('mutation preclaim differs from original frozen start')
  const argumentsText =
    acceptedArgumentsOf(evidence, run.records) ?? conflict('mutation preclaim differs from original accepted bytes')
  // Holds in both directions. Refused arguments need the reason INVALID_ARGUMENTS, and that reason
  // needs refused arguments: a rejected confirmation for a change that could not be planned is a
  // conflict, as is INVALID_ARGUMENTS for one that could.
  if (areArgumentsRefused(evidence, argumentsText, run) !== (reasonCode === 'INVALID_ARGUMENTS')) {
    conflict('mutation preclaim cannot change the actual argument classification')
  }
  if (!confirmation) return
  const { reference } = confirmation
  // For a mutation tool the mode 'ask-each-step' is enough, whatever the risk. For other tools the
  // mode plays no part here and the reference has to say 'paid'.
  const wasRequired = isMutationPreclaimV2(toolName)
    ? start!.assistantModeId === 'ask-each-step' || reference.riskLevel === 'confirm'
    : reference.riskLevel === 'paid'
  if (reference.capabilityId !== capabilityId || !wasRequired) {
    conflict('rejection lacks the exact required confirmation policy')
  }
}
