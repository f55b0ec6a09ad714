/*
 * Turns a reason code into a failure class and the text that goes with it. One entry point also
 * knows the stage and whether a provider run existed, while the other has the code alone and tests
 * for an uncertain tool result before anything else. Both then prefer a whole code over a pattern
 * and end at `unknown` when nothing matches. `textOf` supplies the wording and looks at tool
 * evidence only for an uncertain result.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { asRecord, asText, isOneOf, isRecord } from '#shared/kit/values.ts'
import { type FailureClass, type FailureDisposition, FAILURE_TEXTS, toolFailureText } from './failure-classes.ts'
import { cleanAssistantToolFailureEvidenceV1 } from './tool-failure.ts'

// Internal reason codes, told as classes. Rules are tried in their order, and the first that holds names the class.

export const SAFE_FAILURE_STAGES = Object.freeze([
  'context',
  'start',
  'stream',
  'persist',
  'project',
  'tool',
  'cancel',
  'recovery',
] as const)

export type FailureStage = (typeof SAFE_FAILURE_STAGES)[number]

export interface ReasonFailure {
  readonly failureClass: FailureClass
  readonly message: string
  readonly retryable: boolean
  /** Of an uncertain tool result only. */
  readonly disposition?: FailureDisposition
}

export interface StagedFailure extends ReasonFailure {
  readonly stage: FailureStage
  readonly disposition: FailureDisposition
}

export interface FailureFacts {
  readonly stage: FailureStage
  readonly reasonCode?: string
  /** A run of the cloud service existed. */
  readonly hasProviderRun?: boolean
  /**
   * Ignored, and not even checked, unless the class turns out to be `tool-result-uncertain`.
   */
  readonly toolFailureEvidence?: unknown
}

/** Whole codes, in lower case. */
const EXACT_CODES: Readonly<Record<string, FailureClass>> = {
  'model-context-limit': 'context-too-large',
  'main-task-preparation-failed': 'preparation-failed',
  'no-progress': 'no-progress',
  'model-funding-review-required': 'funding-review-required',
  'model-funding-insufficient': 'funding-insufficient',
  'model-wallet-insufficient': 'wallet-insufficient',
  'model-billing-protocol-required': 'billing-protocol-required',
  model_billing_protocol_required: 'billing-protocol-required',
  'model-wallet-unavailable': 'wallet-unavailable',
  'model-turn-failed': 'model-response-incomplete',
  'model-turn-incomplete': 'model-response-incomplete',
  'model-turn-cancelled': 'model-response-incomplete',
  'model-preflight-rejected': 'input-rejected',
  provider_stream_input_token_limit_exceeded: 'input-limit',
  provider_stream_http_error: 'service-unavailable',
}

interface Rule {
  readonly pattern: RegExp
  readonly failureClass: FailureClass
  /**
   * Left out, the rule holds in every stage.
   */
  readonly stage?: FailureStage
  /** Holds only for a run of the cloud service. */
  readonly ofProviderRun?: true
}

const rule = (pattern: RegExp, failureClass: FailureClass, condition: Omit<Rule, 'pattern' | 'failureClass'> = {}) => ({
  pattern,
  failureClass,
  ...condition,
})

/**
 * The spelling with two Ls counts only after PROVIDER: `PROVIDER_CANCELLED` matches and
 * `TASK_CANCELLED` does not.
 */
const CANCELED =
  /USER_CANCEL_CONFIRMED|PROVIDER.*(CANCELLED|CANCEL_CONFIRMED)|MODEL[-_]TASK[-_]CANCELED|SELECTED[-_]LAYOUT[-_]CANCELED/
/**
 * Used twice below: widened by the disabled owner for the stage `start`, and alone as a later rule
 * for the other stages.
 */
const UNAVAILABLE = /UNAVAILABLE|PROVIDER[-_]DISABLED|SETTINGS[-_]INVALID|NOT[-_]CONFIGURED/

/**
 * The patterns are in upper case because the code is raised before the test. Narrow rules must
 * stay above broad ones: `PROVIDER_STREAM_SEQUENCE_GAP` becomes `protocol-invalid` only because
 * that rule comes before the last one, which would match on STREAM. The storage pattern stands
 * twice, first for a provider run and then for whatever else fails in `persist`, so swapping the
 * two would make the first unreachable.
 */
const STAGED_RULES: readonly Rule[] = [
  rule(/AUTH_REQUIRED|UNAUTHORIZED/, 'authentication-required'),
  rule(/ACCESS_DENIED|FORBIDDEN/, 'access-denied'),
  rule(/RATE_LIMIT/, 'rate-limited'),
  // Other runtimes write these families with hyphens.
  rule(/ASSISTANT[-_]CONTEXT[-_]TOO[-_]LARGE/, 'context-too-large'),
  rule(/ASSISTANT[-_]CONTEXT[-_]CHANGED/, 'context-changed'),
  rule(/ASSISTANT[-_]CONTEXT[-_]INVALID/, 'context-invalid'),
  rule(CANCELED, 'user-cancelled', { stage: 'cancel' }),
  rule(/TOOL.*(RECOVERY_REQUIRED|RESULT.*UNCERTAIN)|EXECUTION.*UNKNOWN/, 'tool-result-uncertain', { stage: 'tool' }),
  rule(/SEQUENCE_CONFLICT|SEQUENCE_GAP|PROTOCOL|MALFORMED|INVALID_EVENT|STREAM_CONFLICT/, 'protocol-invalid'),
  rule(/OWNER_BUSY|STORAGE|PERSIST|JOURNAL|CURSOR/, 'local-storage-temporary', {
    stage: 'persist',
    ofProviderRun: true,
  }),
  rule(/OWNER_BUSY|STORAGE|PERSIST|JOURNAL|CURSOR/, 'interrupted', { stage: 'persist' }),
  rule(/DETACH|NETWORK|CONNECT|TIMEOUT|SOCKET|FETCH|ABORT/, 'network-detached', { ofProviderRun: true }),
  rule(new RegExp(`OWNER[-_]DISABLED|${UNAVAILABLE.source}`), 'provider-unavailable', { stage: 'start' }),
  rule(/EXECUTION.*OWNER_LOST|OWNER_LOST.*EXECUTION|EXTERNAL.*UNKNOWN/, 'execution-unknown'),
  rule(/NETWORK|CONNECT|TIMEOUT|SOCKET|FETCH/, 'connection'),
  rule(UNAVAILABLE, 'service-unavailable'),
  rule(/INTERRUPT|OWNER_LOST|ORPHAN|STARTUP|ABORT/, 'interrupted'),
  rule(/INVALID|MALFORMED|PARSE|PROTOCOL|STREAM/, 'invalid-response'),
]

const UNCERTAIN_TOOL = /tool.*(recovery[-_]required|result.*uncertain)|execution.*unknown/
/**
 * Matched against the lower-cased code, without any condition. Classes that depend on the stage or
 * on a provider run, such as `user-cancelled`, `network-detached` and `local-storage-temporary`,
 * cannot be told from a code alone and have no rule here. A detached watch therefore ends as
 * `unknown`.
 */
const REASON_RULES: readonly Rule[] = [
  rule(/auth[-_]required|unauthorized/, 'authentication-required'),
  rule(/access[-_]denied|forbidden/, 'access-denied'),
  rule(/rate[-_]limit/, 'rate-limited'),
  rule(/assistant-context-too-large/, 'context-too-large'),
  rule(/assistant-context-changed/, 'context-changed'),
  rule(/assistant-context-invalid/, 'context-invalid'),
  rule(/execution.*owner-lost|owner-lost.*execution|external.*unknown/, 'execution-unknown'),
  rule(/network|connect|timeout|socket|fetch/, 'connection'),
  rule(/unavailable|provider-disabled|settings-invalid|not-configured/, 'service-unavailable'),
  rule(/interrupt|owner-lost|orphan|startup|abort/, 'interrupted'),
  rule(/invalid|malformed|parse|protocol|stream/, 'invalid-response'),
]

/**
 * Used when an uncertain result comes without evidence. The unknown risk selects a text that makes
 * no statement about the canvas.
 */
const NO_EVIDENCE = { riskClass: 'unknown', stage: 'continuation', sideEffectBoundaryCrossed: false } as const

/**
 * Own keys only, so that a code such as `constructor` does not return something from the
 * prototype.
 */
const exactClassOf = (code: string): FailureClass | undefined =>
  Object.hasOwn(EXACT_CODES, code) ? EXACT_CODES[code] : undefined

/**
 * Only `undefined` counts as evidence left out. Any other value has to pass the check, which
 * throws when it is malformed.
 */
function textOf(failureClass: FailureClass, evidence: unknown) {
  if (failureClass !== 'tool-result-uncertain') return FAILURE_TEXTS[failureClass]
  return toolFailureText(evidence === undefined ? NO_EVIDENCE : cleanAssistantToolFailureEvidenceV1(evidence))
}

export function normalizeAssistantRuntimeFailureV1(input: FailureFacts): StagedFailure {
  // Reads through `asRecord` before the check, so that input that is no record is refused below
  // with the coded error instead of failing in the destructuring.
  const { stage, reasonCode, hasProviderRun, toolFailureEvidence } = asRecord(input)
  if (!isRecord(input) || !isOneOf(stage, SAFE_FAILURE_STAGES)) {
    const code = 'ASSISTANT_RUNTIME_PUBLIC_FAILURE_STAGE_INVALID'
    throw Object.assign(new Error(code), { code })
  }
  const code = asText(reasonCode)
  // All conditions of a rule must hold together. `hasProviderRun` has to be exactly true, so
  // leaving it out counts as no provider run.
  const holds = (each: Rule) =>
    each.pattern.test(code.toUpperCase()) &&
    (each.stage === undefined || each.stage === stage) &&
    (!each.ofProviderRun || hasProviderRun === true)
  // The whole code goes first because patterns would class some of them differently:
  // `model-wallet-unavailable` contains UNAVAILABLE and would end as `service-unavailable`, or as
  // `provider-unavailable` in the stage `start`.
  const failureClass = exactClassOf(code.toLowerCase()) ?? STAGED_RULES.find(holds)?.failureClass ?? 'unknown'
  const { disposition, retryable, message } = textOf(failureClass, toolFailureEvidence)
  return deepFreeze({ stage, failureClass, disposition, retryable, message })
}

/** For a run that is about to end: nothing is known but the code. */
export function assistantPublicFailureForReasonV1(reasonCode: unknown, toolFailureEvidence?: unknown): ReasonFailure {
  const code = asText(reasonCode).toLowerCase()
  // Tested ahead of the whole codes and without regard to a stage.
  // `PROVIDER_TOOL_RECOVERY_REQUIRED` is thus uncertain here, while the staged function says so
  // only in the stage `tool`.
  const isUncertain = UNCERTAIN_TOOL.test(code)
  const failureClass = isUncertain
    ? 'tool-result-uncertain'
    : (exactClassOf(code) ?? REASON_RULES.find(({ pattern }) => pattern.test(code))?.failureClass ?? 'unknown')
  const { message, retryable, disposition } = textOf(failureClass, toolFailureEvidence)
  // Spreading `false` adds nothing, so the key `disposition` is absent, not undefined, for the
  // other classes.
  return deepFreeze({ failureClass, message, retryable, ...(isUncertain && { disposition }) })
}
