/*
 * Builds the frozen list of tools for a run from either catalogue, and checks a stored list
 * against a fresh one. The first catalogue filters each tool by its visibility label and makes do
 * with an unreadable summary; the second throws on bad input and leaves out at most two tools.
 * Both take a digest over the tools together with the facts behind them. The check feeds the
 * stored descriptor through the same builder as the creation, so a difference in tools or facts
 * comes to light when the two are compared.
 */
import { hasAssistantNodeCapabilityReadV1 } from '#shared/assistant/capabilities/capability-view.ts'
import {
  type PublicDescriptor,
  readAssistantNodeCapabilityDescriptorV2,
} from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { assertAssistantNodeCapabilitySummaryConsistencyV2 } from '#shared/assistant/capabilities/transport.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA, type SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { ASSISTANT_MODES } from '#shared/assistant/runtime/risk-policy.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { runScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { BINDING_FIELDS, CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import {
  type CanvasCapabilityVisibility,
  createAssistantProviderCanvasCreationBindingV1,
  readAssistantProviderCanvasCapabilityVisibilityV1,
} from './canvas-context.ts'
import { listAssistantToolCapabilitiesV1, listAssistantToolCapabilitiesV2 } from './catalogues.ts'
import { declarationsV1, declarationsV2, failToolContract } from './declarations.ts'
import * as names from './tool-names.ts'
import type { AssistantToolCapability, ToolDeclaration } from './types.ts'

// Which tools a run is offered, frozen when it starts. Holding a tool is no leave to carry out a call of it.

export interface ToolGrant {
  readonly actionPermissions: readonly string[]
  readonly declarations: readonly ToolDeclaration[]
  /**
   * In the same order as actionPermissions: the entries at one index come from the same tool.
   */
  readonly toolNames: readonly string[]
  /**
   * Absent from the read-context grant, which is not digested.
   */
  readonly grantDigest?: string
}

/**
 * Flags count only when they are exactly true, so a missing one means no.
 */
export interface GrantInput {
  readonly safeCanvasSummary?: unknown
  readonly assistantModeId?: unknown
  readonly titleEligible?: boolean
  readonly presentationEnabled?: boolean
}

/**
 * The caller passes the declaring function because each catalogue has its own.
 */
function grantOf(
  tools: readonly AssistantToolCapability[],
  declare: (tools: readonly AssistantToolCapability[]) => readonly ToolDeclaration[],
): ToolGrant {
  return {
    actionPermissions: tools.map(({ permission }) => permission),
    declarations: declare(tools),
    toolNames: tools.map(({ toolName }) => toolName),
  }
}

/**
 * A refusal by the cleaner ends as null here. The second catalogue calls the cleaner directly and
 * lets the error through.
 */
const readSummary = (value: unknown): SafeCanvasSummary | null => orNull(() => cleanAssistantSafeCanvasSummaryV1(value))
const isSafeSummary = (summary: SafeCanvasSummary | null) => summary?.schema === SAFE_CANVAS_SUMMARY_SCHEMA

/** Reading the canvas and nothing else. */
export function createAssistantProviderReadContextGrantV1(safeCanvasSummary: unknown): ToolGrant {
  // Without a safe summary the grant is empty rather than an error.
  const isOffered = isSafeSummary(readSummary(safeCanvasSummary))
  const tools = listAssistantToolCapabilitiesV1().filter(({ toolName }) => toolName === names.READ_CONTEXT_TOOL_NAME)
  return deepFreeze(grantOf(isOffered ? tools : [], declarationsV1))
}

function isVisible(
  visibility: string,
  input: GrantInput,
  summary: SafeCanvasSummary | null,
  canvas: CanvasCapabilityVisibility,
): boolean {
  switch (visibility) {
    case 'safe-canvas-summary-v1':
      return isSafeSummary(summary)
    case 'safe-node-capability-read-v1':
      return hasAssistantNodeCapabilityReadV1(summary)
    case 'thread-title-eligible-v1':
      return input.titleEligible === true
    case 'prompt-presentation-enabled-v1':
      return input.presentationEnabled === true
    // This case and the two after it only pass on answers that were worked out from the summary
    // beforehand; nothing is counted here.
    case 'single-unlocked-selected-node-v2':
      return canvas.moveSelected
    case 'two-to-six-unlocked-selected-nodes-v2':
      return canvas.arrangeSelected
    case 'safe-canvas-create-node-v1':
      return canvas.createNode
    // A label without a case keeps its tool hidden, so a new visibility in the catalogue needs a
    // case here before the tool is offered.
    default:
      return false
  }
}

/** The tools of the first catalogue. A summary that cannot be read gives fewer of them. */
export function createAssistantProviderLocalCapabilityGrantV1(input: GrantInput = {}): ToolGrant {
  const summary = readSummary(input.safeCanvasSummary)
  // Called even when the summary is null, since its digests go into the grant digest below as
  // well.
  const canvas = readAssistantProviderCanvasCapabilityVisibilityV1(summary)
  const tools = listAssistantToolCapabilitiesV1().filter(({ visibility }) =>
    isVisible(visibility, input, summary, canvas),
  )
  const grant = grantOf(tools, declarationsV1)
  // The digest of the node capabilities is taken in only if the tool that reads them is offered;
  // otherwise its key is left out altogether.
  const readsCapabilities = grant.toolNames.includes(names.READ_NODE_CAPABILITIES_TOOL_NAME)
  // Covers more than the grant that is returned: two runs with equal tools get different digests
  // when their canvas context differs. Any mode but 'ask-each-step', a missing one included, is
  // digested as 'low-risk-auto'.
  const grantDigest = digest('assistant-provider-local-capability-grant-v1', {
    ...grant,
    assistantModeId: input.assistantModeId === 'ask-each-step' ? 'ask-each-step' : 'low-risk-auto',
    canvasContextDigest: canvas.contextDigest,
    canvasCreationContextDigest: canvas.creationContextDigest,
    canvasScopeDigest: canvas.scopeDigest,
    capabilityIds: tools.map(({ capabilityId }) => capabilityId),
    ...(readsCapabilities && {
      nodeCapabilitySnapshotDigest: asRecord(summary?.nodeConfigurationCapabilities).snapshotDigest,
    }),
  })
  return deepFreeze({ ...grant, grantDigest })
}

/**
 * Required makes grantDigest mandatory, as the later check compares it with the toolGrantDigest of
 * the descriptor.
 */
export interface CapabilitySnapshot extends Required<ToolGrant> {
  readonly toolCatalogVersion: typeof CATALOG_V2
  readonly nodeCapabilityDescriptorDigest: string
  readonly nodeCapabilityCatalogRevision: string
  readonly nodeCapabilityScopeDigest: string
}

/**
 * Takes the scope as a digest, because a stored descriptor offers only that. This lets creation
 * and check share one builder.
 */
interface SnapshotFacts {
  readonly scopeDigest: string
  readonly summary: SafeCanvasSummary
  readonly assistantModeId: unknown
  readonly titleEligible: boolean
  readonly presentationEnabled: boolean
}

/**
 * Must give the same result for the same facts, as the check of a started run rests on building
 * its snapshot a second time.
 */
function buildSnapshot(facts: SnapshotFacts): CapabilitySnapshot {
  const { assistantModeId, presentationEnabled, summary, titleEligible } = facts
  const descriptor: PublicDescriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  assertAssistantNodeCapabilitySummaryConsistencyV2(summary, descriptor)
  // Stricter than the first catalogue: an unknown mode fails here instead of being taken for
  // 'low-risk-auto'.
  if (!matches(facts.scopeDigest, HEX64_PATTERN) || !isOneOf(assistantModeId, ASSISTANT_MODES)) {
    failToolContract('v2 capability snapshot requires an exact scope and assistant mode')
  }
  // Only these two tools depend on a flag; the rest of the catalogue is offered whatever is
  // selected on the canvas. With titleEligible false and presentationEnabled true, the title tool
  // alone drops out.
  const isOffered = ({ toolName }: AssistantToolCapability) =>
    (titleEligible || toolName !== names.THREAD_TITLE_TOOL_NAME) &&
    (presentationEnabled || toolName !== names.PRESENT_PROMPT_TOOL_NAME)
  const payload = {
    toolCatalogVersion: CATALOG_V2,
    nodeCapabilityDescriptorDigest: descriptor.descriptorDigest,
    nodeCapabilityCatalogRevision: descriptor.catalogRevision,
    nodeCapabilityScopeDigest: facts.scopeDigest,
    ...grantOf(listAssistantToolCapabilitiesV2().filter(isOffered), declarationsV2),
  } as const
  // The whole cleaned summary is digested, so a change on the canvas gives another grantDigest
  // even where the tools stay the same.
  const grantDigest = digest('assistant-provider-capability-snapshot-v2', {
    ...payload,
    assistantModeId,
    canvasFactsDigest: digest('assistant-provider-capability-canvas-facts-v2', summary),
  })
  return deepFreeze({ ...payload, grantDigest })
}

/**
 * Narrows the loose input: scope, summary and mode can no longer be left out.
 */
export interface SnapshotInput extends GrantInput {
  readonly scope: RunScope
  readonly safeCanvasSummary: unknown
  readonly assistantModeId: string
}

/** The tools of the second catalogue, bound to what the run's page said of its nodes. */
export function createAssistantProviderCapabilitySnapshotV2(input: SnapshotInput): CapabilitySnapshot {
  // Refuses extra keys as well as missing ones, so a caller that spreads its facts in may bring
  // only these five names.
  const given = exactRecord(
    input,
    ['scope', 'safeCanvasSummary', 'assistantModeId'],
    () => failToolContract('v2 capability snapshot input has unknown or missing fields'),
    ['titleEligible', 'presentationEnabled'],
  )
  const scope = runScope(given.scope)
  const summary = cleanAssistantSafeCanvasSummaryV1(given.safeCanvasSummary)
  // The result is dropped; the call matters only for the input it refuses, before any snapshot is
  // built.
  createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary: summary })
  return buildSnapshot({
    scopeDigest: scopeDigest(scope),
    summary,
    assistantModeId: given.assistantModeId,
    titleEligible: given.titleEligible === true,
    presentationEnabled: given.presentationEnabled === true,
  })
}

/** Whether the tools that a run was started with are still the same, to the last character. */
export function assertAssistantProviderCapabilitySnapshotV2(
  descriptor: ProviderStartDescriptor,
  scope?: RunScope,
): true {
  const { actionPermissions, toolDeclarations, toolNames } = descriptor
  const summary = cleanAssistantSafeCanvasSummaryV1(descriptor.safeCanvasSummary)
  // Both flags are read back from the stored names. A list with the title tool but without the
  // prompt tool gives true and false, which repeats the choice made at the start.
  const current = buildSnapshot({
    scopeDigest: descriptor.nodeCapabilityScopeDigest ?? '',
    summary,
    assistantModeId: descriptor.assistantModeId,
    titleEligible: toolNames.includes(names.THREAD_TITLE_TOOL_NAME),
    presentationEnabled: toolNames.includes(names.PRESENT_PROMPT_TOOL_NAME),
  })
  // Compared ahead of the tools, so that a changed binding is reported under its own message.
  if (!BINDING_FIELDS.every((field) => descriptor[field] === current[field])) {
    failToolContract('v2 capability snapshot binding changed')
  }
  // The digest alone would not do. It is computed anew from the current catalogue, so altered
  // toolDeclarations beside an unaltered toolGrantDigest would still match it. The lists are
  // compared in order, too.
  const isSame =
    descriptor.toolGrantDigest === current.grantDigest &&
    sameCanonical(toolDeclarations, current.declarations) &&
    sameCanonical(toolNames, current.toolNames) &&
    sameCanonical(actionPermissions, current.actionPermissions)
  if (!isSame) failToolContract('v2 capability snapshot declaration or permission changed')
  // Without a scope the descriptor is only checked against itself and the current catalogue. With
  // one, the digest of the actual scope must equal the stored digest as well.
  if (scope) {
    if (scopeDigest(scope) !== descriptor.nodeCapabilityScopeDigest) {
      failToolContract('v2 capability snapshot scope mismatch')
    }
    createAssistantProviderCanvasCreationBindingV1({ scope, safeCanvasSummary: summary })
  }
  return true
}
