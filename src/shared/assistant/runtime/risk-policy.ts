/*
 * Decides from an assistant mode and a risk class whether a step runs at once, needs the user's
 * confirmation or is blocked. The mode is normalized first and the class is checked next, so the
 * rules in `decide` see only known values; a bad mode or class throws before a decision is made.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { oneOf, refuse } from '#shared/kit/records.ts'

export const ASSISTANT_MODES = Object.freeze(['low-risk-auto', 'ask-each-step'] as const)
export const DEFAULT_ASSISTANT_RUNTIME_MODE = 'low-risk-auto'

/** Whether a reversible change of the canvas runs at once or asks the user first. */
export type AssistantRuntimeMode = (typeof ASSISTANT_MODES)[number]

/**
 * 'unknown' is a class of its own and leads to 'blocked', while a string outside this list throws.
 */
export const RISK_CLASSES = Object.freeze([
  'read-only',
  'reversible-canvas',
  'cost-bearing',
  'destructive',
  'external-write',
  'irreversible',
  'unknown',
] as const)

export type RiskClass = (typeof RISK_CLASSES)[number]
export type RiskDecision = 'auto-authorized' | 'confirmation-required' | 'blocked'

const CODE = 'ASSISTANT_RUNTIME_RISK_POLICY_INVALID'

/** What did not name a mode gets the default; what names an unknown one is refused. */
export function normalizeAssistantRuntimeModeV1(value: unknown): AssistantRuntimeMode {
  if (isOneOf(value, [undefined, null, ''])) return DEFAULT_ASSISTANT_RUNTIME_MODE
  return oneOf(value, ASSISTANT_MODES, refuse(CODE, 'assistant mode is invalid'))
}

export function decideAssistantRuntimeRiskV1(
  mode: unknown,
  riskClass: unknown,
): { readonly modeId: AssistantRuntimeMode; readonly risk: RiskClass; readonly decision: RiskDecision } {
  const modeId = normalizeAssistantRuntimeModeV1(mode)
  const risk = oneOf(riskClass, RISK_CLASSES, refuse(CODE, 'risk class is invalid'))
  return Object.freeze({ modeId, risk, decision: decide(modeId, risk) })
}

function decide(mode: AssistantRuntimeMode, risk: RiskClass): RiskDecision {
  if (risk === 'unknown') return 'blocked'
  // The mode counts only for 'reversible-canvas'. The classes not named here need confirmation in
  // both modes, and so would a class newly added to RISK_CLASSES.
  const runsAtOnce = risk === 'read-only' || (risk === 'reversible-canvas' && mode === 'low-risk-auto')
  return runsAtOnce ? 'auto-authorized' : 'confirmation-required'
}
