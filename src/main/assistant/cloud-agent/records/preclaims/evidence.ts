/*
 * Checks the evidence for an unclaimed call in two stages: by itself, then against the journal of
 * its run. cleanPreclaimEvidence settles the form and the allowed combinations of tool, reason,
 * source and issue, and returns a frozen record. assertReadyAccepted compares such a record with
 * the accepted events. acceptedArgumentsOf builds on that check and hands out the argument text
 * after the event, bound again to its predecessor, gives the recorded digest.
 */
import { bindAssistantProviderStreamV1Event } from '#shared/assistant/provider/stream-binding.ts'
import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import {
  cleanAssistantProviderCanvasConfirmationReferenceV2,
  type ProviderCanvasConfirmation,
} from '#shared/assistant/undo/canvas-action-references.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf, pickMembers } from '#shared/kit/values.ts'
import type { JournalRecord } from '#main/platform/files/journal-records.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2 as cleanIdentity,
} from '../../../records/tools/accepted-identity.ts'
import { CREATE_NODE_TOOL_NAME, FOCUS_NODES_TOOL_NAME, RUN_GENERATION_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { MUTATION_TOOLS } from '../../plans/mutation-arguments.ts'
import { IDENTITY_KEYS } from '../../plans/plan-fields.ts'
import { DIGEST, exact, fail, LOCAL_ID, safeId, sameCanonical } from '../../schema/fields.ts'
import { assertAcceptedToolEvent } from '../acknowledgements.ts'
import { type ArgumentIssue, cleanArgumentIssueV1 } from './argument-issue.ts'

// Why a call ended before any page could claim it. Either its arguments are wrong or the user has refused it; nothing else
// proves that the canvas was not touched.

export const EVIDENCE_SCHEMA = 'assistant-provider-canvas-preclaim-evidence-v2'

/** That the user refused exactly this action, as the run's events say. */
export interface DurableRejection {
  readonly reference: ProviderCanvasConfirmation
  readonly requiredEventId: string
  readonly decisionEventId: string
}

export interface PreclaimEvidence {
  readonly schema: typeof EVIDENCE_SCHEMA
  readonly identity: AcceptedToolIdentity
  readonly toolName: string
  readonly requestSequence: number
  /**
   * Must be greater than requestSequence, which starts at 1, so the lowest possible value is 2.
   */
  readonly readySequence: number
  readonly readyEventDigest: string
  readonly startDescriptorDigest: string
  readonly argumentsDigest: string
  /** What was accepted, word for word. */
  readonly acceptedSource?: { readonly readyEvent: ProviderStreamV1Event; readonly previousDigest: string }
  readonly reasonCode: 'INVALID_ARGUMENTS' | 'CONFIRMATION_REJECTED'
  /**
   * Null for INVALID_ARGUMENTS; a refusal must carry it.
   */
  readonly confirmation: DurableRejection | null
  /**
   * Allowed with INVALID_ARGUMENTS alone, and its presence makes acceptedSource mandatory for
   * whichever tool was called.
   */
  readonly argumentIssue?: ArgumentIssue
}

/** A changed argument or rule counts for these too, so their evidence carries its source. */
export const isMutationPreclaimV2 = (toolName: unknown): boolean => isOneOf(toolName, MUTATION_TOOLS)
/**
 * Generation joins the mutation tools here although it can end this way by refusal alone, so its
 * refusals carry the accepted event too.
 */
export const isSourceBoundPreclaimV2 = (toolName: unknown): boolean =>
  isMutationPreclaimV2(toolName) || toolName === RUN_GENERATION_TOOL_NAME

const TOOLS = [CREATE_NODE_TOOL_NAME, ...MUTATION_TOOLS, RUN_GENERATION_TOOL_NAME, FOCUS_NODES_TOOL_NAME]
/** They have answers of their own for everything but a refusal. */
const ONLY_REFUSED = [RUN_GENERATION_TOOL_NAME, FOCUS_NODES_TOOL_NAME]

const KEYS = [
  'schema',
  'identity',
  'toolName',
  'requestSequence',
  'readySequence',
  'readyEventDigest',
  'startDescriptorDigest',
  'argumentsDigest',
  'reasonCode',
  'confirmation',
] as const

/**
 * The return type never lets this stand inside an expression, as in the fallback of
 * acceptedArgumentsOf.
 */
const invalid = (): never => fail('INVALID', 'canvas preclaim evidence is invalid')

/**
 * The raw text is hashed, not the parsed value, so a change in spacing alone gives another digest.
 */
export const argumentsDigestOf = (argumentsText: string): string =>
  digest('assistant-provider-canvas-preclaim-arguments-v2', { argumentsText })

function cleanRejection(value: unknown, identity: AcceptedToolIdentity, toolName: unknown): DurableRejection {
  const given = exact(value, ['reference', 'requiredEventId', 'decisionEventId'], [], 'canvas preclaim confirmation')
  const reference = cleanAssistantProviderCanvasConfirmationReferenceV2(given.reference)
  // The refusal must name the same tool and the same call. Without this, the refusal of one call
  // could end another.
  const isOfCall = reference.toolName === toolName && sameCanonical(pickMembers(reference, IDENTITY_KEYS), identity)
  return {
    reference: isOfCall ? reference : fail('IDENTITY_CONFLICT', 'the user refused another call'),
    requiredEventId: safeId(given.requiredEventId, LOCAL_ID, 'required event id'),
    decisionEventId: safeId(given.decisionEventId, LOCAL_ID, 'decision event id'),
  }
}

/**
 * The event is rebuilt by its own constructor, while previousDigest is checked for its form.
 * Whether the two belong to the run is settled later, against the journal.
 */
function cleanSource(value: unknown): NonNullable<PreclaimEvidence['acceptedSource']> {
  const { previousDigest, readyEvent } = exact(value, ['readyEvent', 'previousDigest'], [], 'canvas preclaim source')
  return {
    readyEvent: createProviderStreamV1Event(readyEvent),
    previousDigest: safeId(previousDigest, DIGEST, 'previous event digest'),
  }
}

export function cleanPreclaimEvidence(value: unknown): PreclaimEvidence {
  const given = exact(value, KEYS, ['acceptedSource', 'argumentIssue'], 'canvas preclaim evidence')
  const identity = cleanIdentity(given.identity)
  const { acceptedSource, argumentIssue, confirmation, readySequence, reasonCode, requestSequence, toolName } = given
  const isRefused = reasonCode === 'CONFIRMATION_REJECTED'
  const hasIssue = argumentIssue !== undefined
  // The source condition is an equality, so a missing source and a surplus one both fail. Wrong
  // arguments for the create tool without an issue give false on the right, and acceptedSource
  // must be absent. With an issue, or for a mutation tool, the right side is true and it must be
  // present.
  const isSound =
    given.schema === EVIDENCE_SCHEMA &&
    isOneOf(toolName, TOOLS) &&
    (isRefused || (reasonCode === 'INVALID_ARGUMENTS' && confirmation === null)) &&
    !(isRefused && hasIssue) &&
    (acceptedSource !== undefined) === (isSourceBoundPreclaimV2(toolName) || hasIssue) &&
    Number.isSafeInteger(requestSequence) &&
    (requestSequence as number) >= 1 &&
    Number.isSafeInteger(readySequence) &&
    (readySequence as number) > (requestSequence as number)
  if (!isSound) invalid()
  // Wrong arguments for generation or focusing are turned down here, even when the rest of the
  // evidence is sound.
  if (!isRefused && isOneOf(toolName, ONLY_REFUSED)) {
    fail('IDENTITY_CONFLICT', 'generation only admits a proved user rejection before claim')
  }
  // This checks the form of the digests. Their values are compared with the run in later steps.
  for (const key of ['readyEventDigest', 'startDescriptorDigest', 'argumentsDigest'] as const) {
    safeId(given[key], DIGEST, `canvas preclaim ${key}`)
  }
  // The cleaned parts come after the spread so that they replace what was given. An optional part
  // that was absent stays absent and does not become a key holding undefined.
  return deepFreeze({
    ...given,
    identity,
    ...(acceptedSource !== undefined && { acceptedSource: cleanSource(acceptedSource) }),
    ...(hasIssue && { argumentIssue: cleanArgumentIssueV1(argumentIssue) }),
    confirmation: isRefused ? cleanRejection(confirmation, identity, toolName) : null,
  }) as PreclaimEvidence
}

/** Throws unless the run has accepted the event that completed the call. */
export function assertReadyAccepted(
  { acceptedSource, identity, readyEventDigest: eventDigest, readySequence: sequence }: PreclaimEvidence,
  records: readonly JournalRecord[],
): void {
  // With a source at hand the previous digest takes part in the check, which ties the event to its
  // place in the stream.
  if (acceptedSource) {
    const { previousDigest } = acceptedSource
    return assertAcceptedToolEvent({ identity, sequence, eventDigest, previousDigest }, records)
  }
  // Without a source, one accepted record must agree on these four fields. Other fields of its
  // payload are not compared.
  const accepted = { requestId: identity.requestId, providerRunId: identity.providerRunId, sequence, eventDigest }
  const isAccepted = records.some(
    ({ kind, payload }) =>
      kind === 'provider-process-event-accepted' &&
      sameCanonical(pickMembers(payload as typeof accepted, Object.keys(accepted) as never[]), accepted),
  )
  if (!isAccepted) fail('IDENTITY_CONFLICT', 'provider tool event was not accepted by this run')
}

/** The arguments as the run accepted them; null when the evidence is not of that event. */
export function acceptedArgumentsOf(evidence: PreclaimEvidence, records: readonly JournalRecord[]): string | null {
  const { acceptedSource, argumentsDigest, identity, readyEventDigest, readySequence, toolName } = evidence
  // This stands outside orNull on purpose: evidence without a source throws, while evidence that
  // does not match the run gives null.
  const { previousDigest, readyEvent: event } = acceptedSource ?? invalid()
  const { providerRunId, requestId, scope, toolCallId } = identity
  return orNull(() => {
    assertReadyAccepted(evidence, records)
    // The digest is computed again from the event itself. Altered arguments inside readyEvent
    // change it, and it then no longer equals readyEventDigest.
    const { eventDigest } = bindAssistantProviderStreamV1Event({ event, previousDigest, requestId, scope })
    // Each field that the evidence states about the call must agree with the event. One difference
    // is enough for null.
    const isCall =
      event.type === 'tool' &&
      event.payload.phase === 'call_ready' &&
      event.payload.name === toolName &&
      event.payload.toolCallId === toolCallId &&
      event.sequence === readySequence &&
      event.runId === providerRunId &&
      eventDigest === readyEventDigest &&
      argumentsDigestOf(event.payload.arguments) === argumentsDigest
    return isCall ? event.payload.arguments : null
  })
}
