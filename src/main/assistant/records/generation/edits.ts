/*
 * Records what the user wants changed on an open offer, and holds later plans to it. applyEdit
 * checks the offer and appends an amendment; it leaves the operation itself alone, so readers must
 * look at the amendments to see that the offer is closed. assertEditApplied then compares a plan
 * of the next goal revision with the latest choice. The prompt is compared through editablePrompt,
 * which also supplies the card, so both sides mean the same words.
 */
import { clean as cleanEdit, type GenerationEdit } from '#shared/assistant/formats/generation-edit.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { codePointLength } from '#shared/kit/values.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import type { MainGenerationPlan } from './plan.ts'
import { policyOf } from './plan-identity.ts'
import type { GenerationAmendment, GenerationEvent, GenerationReduction, MainGenerationState } from './types.ts'

// Instead of taking or refusing a price, the user may say what should be different. The offer is then closed for good,
// and the next plan for its node must be what he chose.

type AmendedEvent = Extract<GenerationEvent, { readonly type: 'user-amended' }>

/**
 * Counts all amendments in the state, not those of one offer; the 33rd is refused.
 */
const MAX_AMENDMENTS = 32
/**
 * In code points, so an emoji of two UTF-16 units counts as one.
 */
const MAX_SUPPLEMENT = 2_000

function fail(): never {
  throw codedError('HARNESS_GENERATION_EDIT_CONFLICT')
}

/** Of a run of the second protocol, which alone can be edited. */
export const requestBodyOf = ({ generationRun }: MainGenerationPlan): RequestBody | undefined =>
  generationRun?.schema === 'main-generation-run-binding-v2' ? generationRun.prepared.body : undefined

/** A plan's request may describe its references behind the words of the user. */
export const editablePrompt = (plan: MainGenerationPlan, { input }: RequestBody): string =>
  policyOf(plan).editableGenerationSource ? plan.request.source : input.prompt

/**
 * Blank text is refused, but accepted text is kept with its outer spaces.
 */
const isSupplement = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && !value.includes('\0') && codePointLength(value) <= MAX_SUPPLEMENT

export function applyEdit({ state, event, derived, kernel, now, live }: GenerationReduction<AmendedEvent>): void {
  live()
  // The `supplement` key decides which kind of change this is, and only that kind's field is among
  // the expected ones.
  const change = 'supplement' in event ? 'supplement' : 'selection'
  const fields = snapshotExact(event, ['type', 'callId', 'confirmationId', 'messageId', change])
  const { callId, confirmationId, messageId } = event
  const operation = state.operations[callId]
  if (!operation) return fail()
  const { plan, confirmation, stage, decision } = operation
  const { requests = [], applications = [] } = derived.mainGoalInputs ?? {}
  // The offer must be undecided, not started and of the current goal revision. Equal numbers of
  // requests and applications mean that no goal input is still waiting to be applied.
  const isOpen =
    !stage &&
    decision === null &&
    !kernel.toolCalls[callId]?.started &&
    confirmation.confirmationId === confirmationId &&
    plan.source.goalRevision === derived.record.goal.revision &&
    policyOf(plan).confirmAllGenerations === true &&
    requestBodyOf(plan) !== undefined &&
    requests.length === applications.length &&
    matches(messageId, /^generation-edit-[0-9a-f-]{36}$/)
  const amendments = state.amendments ?? []
  // Either id alone makes a repeat: an offer can be amended once, and a message can carry one
  // amendment.
  const isNew = !amendments.some((row) => row.confirmationId === confirmationId || row.messageId === messageId)
  if (!isOpen || !isNew || amendments.length >= MAX_AMENDMENTS) return fail()
  const { nodeId, nodeRef, source } = plan
  // Title and reference are copied so that the message to the model can be written from the
  // amendment alone.
  const facts = { callId, confirmationId, messageId, nodeId, nodeRef, nodeTitle: confirmation.nodeTitle }
  const supplement = fields.supplement
  const asked =
    change === 'selection'
      ? { selection: cleanEdit(fields.selection) }
      : { supplement: isSupplement(supplement) ? supplement : fail() }
  const amendment: GenerationAmendment = { ...facts, goalRevision: source.goalRevision, ...asked, at: now }
  state.amendments = [...amendments, amendment]
}

/**
 * Parameters are checked in one direction: the plan may have more than the user chose, but each
 * chosen one must be strictly equal, so 5 does not match '5'.
 */
const isChosen = (plan: MainGenerationPlan, { modelId, specId, prompt, parameters }: GenerationEdit): boolean => {
  const body = requestBodyOf(plan)
  return (
    body !== undefined &&
    plan.modelBinding?.modelId === modelId &&
    body.specId === specId &&
    editablePrompt(plan, body) === prompt &&
    Object.entries(parameters).every(([key, value]) => body.input.parameters[key] === value)
  )
}

/** Refuses an offer that passes over what the user chose last. Once his node was offered so, others may follow. */
export function assertEditApplied(
  { amendments = [], operations }: Pick<MainGenerationState, 'amendments' | 'operations'>,
  plan: MainGenerationPlan,
): void {
  const { goalRevision } = plan.source
  // A choice made at goal revision 3 binds the plans of revision 4. A plan of revision 5 looks for
  // amendments of revision 4 and, finding none, passes.
  const latest = amendments.findLast((amendment) => amendment.goalRevision === goalRevision - 1)
  // A supplement is free text and cannot be compared. If it is the latest amendment, an earlier
  // selection of that revision is not enforced either.
  if (!latest || !('selection' in latest)) return
  const selection = cleanEdit(latest.selection)
  const applies = (candidate: MainGenerationPlan) =>
    candidate.nodeId === latest.nodeId && isChosen(candidate, selection)
  const wasOffered = Object.values(operations).some(
    (operation) => operation.plan.source.goalRevision === goalRevision && applies(operation.plan),
  )
  const isOther = plan.nodeId !== latest.nodeId
  // A plan for the chosen node must match each time. A plan for another node passes only after a
  // matching offer in the same revision, so the user's choice comes first.
  if (!(wasOffered && isOther) && !applies(plan)) throw codedError('HARNESS_GENERATION_EDIT_NOT_APPLIED')
}
