/*
 * Produces and checks the evidence of how far a tool call had come when its run stopped. One path
 * takes a single tool by name. The other reads the stored state of many calls, drops those that
 * were merely requested and lets the heaviest of the rest set the stage, while a possible canvas
 * change in any of them sets the boundary flag. The stored state names its tools by digest, so the
 * names that the caller supplies are digested for comparison.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, isPlainObject, matches, plainRecord } from '#shared/kit/records.ts'
import { asRecord, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { ToolFailureEvidence } from '../runs/types.ts'

// For a run that stopped while a tool call was in flight: how risky the tool was, how far the call had come, and
// whether it may already have changed the canvas. Both lists stand in the order of their weight, lightest first.

export const TOOL_FAILURE_RISK_CLASSES = Object.freeze([
  'read-only',
  'metadata',
  'reversible-canvas',
  'unknown',
] as const)
/**
 * The position in this list is worth ten points each in the weight further down, so reordering it
 * changes which call speaks for the run.
 */
export const TOOL_FAILURE_STAGES = Object.freeze([
  'continuation',
  'execute',
  'persist-result',
  'submit-result',
] as const)

const CODE = 'ASSISTANT_RUNTIME_TOOL_FAILURE_EVIDENCE_INVALID'
const EVIDENCE_KEYS = ['riskClass', 'stage', 'sideEffectBoundaryCrossed'] as const
const MAX_TOOL_NAMES = 16
const MAX_TOOLS = 64

type ToolRisk = ToolFailureEvidence['riskClass']
type ToolStage = ToolFailureEvidence['stage']

/** The risk class of a tool in the first catalogue; any other tool is unknown there. */
export type FindToolRisk = (toolName: string) => ToolRisk | undefined

/**
 * Returns the error instead of throwing it, so the `throw` at the call site lets the compiler
 * narrow the types after it.
 */
const invalid = (text: string) => codedError(CODE, text)

function plainObject(value: unknown, label: string): UnknownRecord {
  return plainRecord(value, () => {
    throw invalid(`${label} must be a plain object`)
  })
}

/**
 * Plainness is tested separately so that a value of the wrong kind and an object with wrong fields
 * get different messages.
 */
function exactFields<const Key extends string>(value: unknown, keys: readonly Key[], label: string) {
  if (!isPlainObject(value)) throw invalid(`${label} must be a plain object`)
  return exactRecord(value, keys, () => {
    throw invalid(`${label} has unknown or missing fields`)
  })
}

function cleanName(name: unknown): string {
  if (!matches(name, /^[A-Za-z0-9_-]{1,64}$/)) throw invalid('tool name is invalid')
  return name
}

/**
 * The three values are checked one by one, not against each other, so it is up to the caller that
 * they fit together.
 */
export function cleanAssistantToolFailureEvidenceV1(value: unknown): ToolFailureEvidence {
  const { riskClass, stage, sideEffectBoundaryCrossed } = exactFields(value, EVIDENCE_KEYS, 'tool failure evidence')
  const isValid = isOneOf(riskClass, TOOL_FAILURE_RISK_CLASSES) && isOneOf(stage, TOOL_FAILURE_STAGES)
  if (!isValid || typeof sideEffectBoundaryCrossed !== 'boolean') {
    throw invalid('tool failure evidence contains an invalid value')
  }
  return deepFreeze({ riskClass, stage, sideEffectBoundaryCrossed })
}

/**
 * The domain text and the shape `{ name }` both enter the digest. Changing either would leave
 * stored calls unmatched, and their risk would become `unknown`.
 */
export function assistantToolNameDigestV1(toolName: unknown): string {
  return digest('assistant-provider-tool-name-v1', { name: cleanName(toolName) })
}

/**
 * For a caller that knows the tool by name. A name that `findRisk` does not know becomes `unknown`
 * instead of failing, while a bad stage or flag is caught by the final check.
 */
export function createAssistantToolFailureEvidenceV1(input: unknown, findRisk: FindToolRisk): ToolFailureEvidence {
  const keys = ['toolName', 'stage', 'sideEffectBoundaryCrossed'] as const
  const { toolName, stage, sideEffectBoundaryCrossed } = exactFields(input, keys, 'tool failure evidence input')
  const riskClass = findRisk(cleanName(toolName)) ?? 'unknown'
  return cleanAssistantToolFailureEvidenceV1({ riskClass, stage, sideEffectBoundaryCrossed })
}

/**
 * A submission under way outranks the execution state. While a call is executing, a reported owner
 * means that the result exists and still has to be stored. A call that is neither submitting nor
 * executing is at `submit-result` if its result is ready, and otherwise at `continuation`.
 */
function stageOf({ submissionState, executionState, owner }: UnknownRecord): ToolStage {
  if (submissionState === 'submitting') return 'submit-result'
  if (executionState === 'executing') return asRecord(owner).state === 'reported' ? 'persist-result' : 'execute'
  return submissionState === 'ready' ? 'submit-result' : 'continuation'
}

/** A receipt proves that the canvas was written, even when the page's report never arrived. */
function crossedBoundary(tool: UnknownRecord, risk: ToolRisk): boolean {
  const owner = asRecord(tool.owner)
  const execution = asRecord(tool.ownerExecutionV2)
  const { status, mutationCount } = asRecord(owner.result)
  // The receipt may sit on the owner or on the execution record, and either one is enough.
  const hasReceipt = Boolean(owner.receipt ?? execution.receipt)
  const endedWithoutChange = mutationCount === 0 && isOneOf(status, ['rejected', 'cancelled', 'failed'])
  // A report of no change is believed only when nothing contradicts it: the count is exactly 0,
  // the status is one of the three endings, and there is neither a crossed flag nor a receipt.
  // This has to come before the claim is looked at, since a reported call may still carry its
  // claim and would then count as crossed.
  if (owner.state === 'reported' && endedWithoutChange && !owner.sideEffectBoundaryCrossed && !hasReceipt) return false
  const changed = typeof mutationCount === 'number' && mutationCount > 0
  // A claim is enough to count as a possible change, because the page may have written before it
  // could report.
  const wasClaimed = owner.state === 'claimed' || owner.claimedAt !== undefined || Boolean(execution.claim)
  return (
    risk === 'reversible-canvas' && (owner.sideEffectBoundaryCrossed === true || hasReceipt || wasClaimed || changed)
  )
}

/**
 * Bounds both lists before going through their entries. Of each tool only plainness is checked, so
 * its fields remain unknown values for the functions that read them.
 */
function cleanState(input: unknown) {
  const { state, toolNames } = exactFields(input, ['state', 'toolNames'], 'provider failure state input')
  const { tools } = plainObject(state, 'provider process state')
  const areBounded = Array.isArray(toolNames) && toolNames.length <= MAX_TOOL_NAMES
  if (!areBounded || !Array.isArray(tools) || tools.length > MAX_TOOLS)
    throw invalid('provider failure state is invalid')
  if (!toolNames.every((name) => matches(name, /^[A-Za-z0-9_-]{1,64}$/))) {
    throw invalid('provider failure tool names are invalid')
  }
  return {
    tools: tools.map((tool: unknown) => plainObject(tool, 'provider tool state')),
    toolNames: toolNames as string[],
  }
}

/** The evidence of a run of the cloud service, from the durable state of its tool calls. */
export function assistantToolFailureEvidenceFromProviderStateV1(
  input: unknown,
  findRisk: FindToolRisk,
): ToolFailureEvidence {
  const { tools, toolNames } = cleanState(input)
  const names = new Map(toolNames.map((name) => [assistantToolNameDigestV1(name), name]))
  // A call counts as active once either state has left its starting value, so one that is still
  // `requested` and `not-ready` gives no evidence.
  const active = tools
    .filter(({ executionState, submissionState }) => executionState !== 'requested' || submissionState !== 'not-ready')
    .map((tool) => {
      const name = names.get(String(tool.nameDigest))
      const riskClass = (name !== undefined && findRisk(name)) || 'unknown'
      return { tool, riskClass, stage: stageOf(tool), crossed: crossedBoundary(tool, riskClass) }
    })
  // A stable sort: among equals the first in the state's order stays first.
  const weight = ({ stage, riskClass }: { stage: ToolStage; riskClass: ToolRisk }) =>
    TOOL_FAILURE_STAGES.indexOf(stage) * 10 + TOOL_FAILURE_RISK_CLASSES.indexOf(riskClass)
  // The heaviest call comes first. A `reversible-canvas` call at `persist-result` weighs 22 and a
  // `read-only` call at `submit-result` weighs 30, so the latter is the focus. With four risk
  // classes the last digit is at most 3, and risk decides only between equal stages.
  const focus = active.toSorted((a, b) => weight(b) - weight(a))[0]
  if (!focus) {
    return deepFreeze({ riskClass: 'unknown', stage: 'continuation', sideEffectBoundaryCrossed: false })
  }
  const { stage, riskClass, tool } = focus
  // Looks at all active calls and not just the focus, or a lighter call that may have changed the
  // canvas would go unmentioned. The risk is then raised to `reversible-canvas`, while the stage
  // remains that of the focus.
  if (active.some(({ crossed }) => crossed)) {
    return deepFreeze({ riskClass: 'reversible-canvas', stage, sideEffectBoundaryCrossed: true })
  }
  // `crossedBoundary` can be true only for canvas tools, so a metadata call gets its flag here, as
  // soon as its execution has left `requested`.
  const crossed = riskClass === 'metadata' && tool.executionState !== 'requested'
  return deepFreeze({ riskClass, stage, sideEffectBoundaryCrossed: crossed })
}
