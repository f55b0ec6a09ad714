/*
 * Turns an accepted tool call into a canvas plan, and decides whether the user must confirm it and
 * whether a failed call provably changed nothing. The tool's name picks one of four families when
 * createActionPlans runs. Mutation and generation plans come from their supplied family, while
 * creation and focus plans are built here from the context that the run's records give. classify
 * reuses the same argument cleaning and compiling to produce evidence.
 */
import { CONFIGURATION_ARGUMENTS_INVALID } from '#shared/assistant/capabilities/expected-configuration.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { CREATE_NODE_TOOL_NAME, FOCUS_NODES_TOOL_NAME, RUN_GENERATION_TOOL_NAME } from '../catalogue/tool-names.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import {
  cleanAssistantProviderCanvasCreateArgumentsV2,
  createAssistantProviderCanvasCreatePlanV2,
} from '../plans/create-plan.ts'
import { cleanFocusArgumentsV2, createFocusPlanV2, type FocusPlanInput } from '../plans/focus-plan.ts'
import { cleanAssistantProviderCanvasMutationArgumentsV2, MUTATION_TOOLS } from '../plans/mutation-arguments.ts'
import type { AcceptedSource } from '../records/accepted-source.ts'
import { frozenStartDigest } from '../records/frozen-start.ts'
import { deriveArgumentIssueV1 } from '../records/preclaims/argument-issue.ts'
import {
  argumentsDigestOf,
  EVIDENCE_SCHEMA,
  isSourceBoundPreclaimV2,
  type PreclaimEvidence,
} from '../records/preclaims/evidence.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ActionFamilies, ContinuationContext, PlanNeeds, SourcedPlans } from './action-families.ts'
import type { ConfirmationOwner } from './confirmation-owner.ts'
import { failOwner } from './owner-failures.ts'
import { riskOfPlan } from './plan-summary.ts'

export type ActionFamily = 'create' | 'mutation' | 'focus' | 'generation'

export function familyOf(toolName: string): ActionFamily {
  if (toolName === CREATE_NODE_TOOL_NAME) return 'create'
  if (toolName === FOCUS_NODES_TOOL_NAME) return 'focus'
  if (toolName === RUN_GENERATION_TOOL_NAME) return 'generation'
  // A name outside the four families ends in failOwner, so createActionPlans cannot be set up for
  // a tool that changes no canvas.
  return isOneOf(toolName, MUTATION_TOOLS) ? 'mutation' : failOwner('UNAVAILABLE', 'the tool changes no canvas')
}

/** Whether everything is there that the tool's owner needs. */
export function isFamilyWhole(toolName: string, families: ActionFamilies): boolean {
  const family = familyOf(toolName)
  // Focus needs no supplied family because its plan is built here. The create family is stored
  // under the key 'creation'; the other two use their own names.
  return family === 'focus' || Boolean(families[family === 'create' ? 'creation' : family])
}

export interface ActionPlanNeeds extends PlanNeeds {
  readonly families: ActionFamilies
  readonly readBoundCanvasSummary?: (call: AcceptedToolIdentity & { readonly requestSequence: number }) => unknown
}

/** Works the plan of a call out from what the run's records say of the canvas. */
export function createActionPlans(needs: ActionPlanNeeds) {
  const { continuation, families, readBoundCanvasSummary, runtimeStore, toolName } = needs
  const family = familyOf(toolName)
  // Undefined for create and focus. For mutation and generation the family must have been
  // supplied, because compile looks at this value before it looks at the family.
  const sourced: SourcedPlans | undefined =
    family === 'mutation' || family === 'generation' ? families[family]?.createPlans(needs) : undefined

  /** What the composition knows may confirm the records, and never replaces them. */
  async function readContext(call: AcceptedToolIdentity, accepted: AcceptedSource): Promise<ContinuationContext> {
    const { requestSequence, start: startDescriptor } = accepted
    const context = await continuation.readContext({ ...call, requestSequence, startDescriptor })
    if (readBoundCanvasSummary) {
      const bound = await readBoundCanvasSummary({ ...call, requestSequence })
      // An absent answer is compared as null rather than skipped, so a composition that offers
      // this reader must really know the canvas. The context that goes back is always the one from
      // the records.
      if (!sameCanonical(bound ?? null, context.summary)) {
        failOwner('IDENTITY_CONFLICT', 'canvas summary differs from the durable one')
      }
    }
    return context
  }

  async function planFocus(call: AcceptedToolIdentity, accepted: AcceptedSource): Promise<CanvasPlan> {
    const { querySource } = await readContext(call, accepted)
    // Focus picks from what a query returned, so without a current one there is nothing to plan
    // on. The check also comes before the capture is read, which needs that query's identity and
    // digest.
    if (!querySource) return failOwner('UNAVAILABLE', 'focus needs an acknowledged current query')
    const { captureId, identity, openedDigest } = querySource
    const capture = await runtimeStore.providerProcessRuns.readToolQueryCaptureV2({
      ...identity,
      captureId,
      openedDigest,
    })
    const { argumentsText, requestSequence, start: startDescriptor } = accepted
    const focus = cleanFocusArgumentsV2(argumentsText)
    return createFocusPlanV2({
      ...call,
      requestSequence,
      startDescriptor,
      arguments: focus,
      capture: capture as unknown as FocusPlanInput['capture'],
    })
  }

  function planCreation(
    call: AcceptedToolIdentity,
    { argumentsText, requestSequence, start: startDescriptor }: AcceptedSource,
    { querySource, summary }: ContinuationContext,
  ): CanvasPlan {
    const input = { ...call, requestSequence, startDescriptor, argumentsText, safeCanvasSummary: summary }
    // The port returns the very summary that is passed as input, so the plan cannot be built on
    // two different views of the canvas.
    const ports = { readBoundCanvasSummary: () => summary }
    return createAssistantProviderCanvasCreatePlanV2({ ...input, ...(querySource && { querySource }) }, ports)
  }

  async function compile(call: AcceptedToolIdentity, accepted: AcceptedSource): Promise<CanvasPlan> {
    if (sourced) return sourced.compile(call, accepted)
    if (family === 'focus') return planFocus(call, accepted)
    // The context is read for creation alone at this point: planFocus reads its own, and sourced
    // plans receive just the call and its accepted source.
    return planCreation(call, accepted, await readContext(call, accepted))
  }

  // Used by classify after focus and generation have left, so whatever is not a creation here is a
  // mutation.
  const cleanArguments = (argumentsText: string) =>
    family === 'create'
      ? cleanAssistantProviderCanvasCreateArgumentsV2(argumentsText)
      : cleanAssistantProviderCanvasMutationArgumentsV2(toolName, argumentsText)

  function evidenceFor(
    identity: AcceptedToolIdentity,
    accepted: AcceptedSource,
    facts: Pick<PreclaimEvidence, 'reasonCode' | 'confirmation' | 'argumentIssue'>,
  ): PreclaimEvidence {
    const { argumentsText, previousDigest, readyEvent, readyEventDigest, readySequence, requestSequence, start } =
      accepted
    // The accepted event and the digest before it are added for source-bound tools, and for any
    // tool whose evidence names an argument issue. Otherwise the field is left out entirely, not
    // set to undefined.
    const hasSource = isSourceBoundPreclaimV2(toolName) || facts.argumentIssue !== undefined
    return Object.freeze({
      schema: EVIDENCE_SCHEMA,
      identity,
      toolName,
      requestSequence,
      readySequence,
      readyEventDigest,
      startDescriptorDigest: frozenStartDigest(start),
      argumentsDigest: argumentsDigestOf(argumentsText),
      ...(hasSource && { acceptedSource: { readyEvent, previousDigest } }),
      ...facts,
    })
  }

  return {
    family,
    sourced,
    compile,

    async needsConfirmation(call: AcceptedToolIdentity, accepted: AcceptedSource): Promise<boolean> {
      // These two cases need no plan, so they are answered before compiling. In other modes
      // creation and focus go unconfirmed, and a mutation is compiled to learn its risk: 'low'
      // gives false, anything else true.
      if (accepted.start.assistantModeId === 'ask-each-step' || family === 'generation') return true
      return family === 'mutation' && riskOfPlan(await compile(call, accepted)) !== 'low'
    },

    /** Null when nothing proves that the call changes nothing: then its failure stands. */
    async classify(
      call: AcceptedToolIdentity,
      accepted: AcceptedSource,
      confirmations: Pick<ConfirmationOwner, 'readRejection'>,
    ): Promise<PreclaimEvidence | null> {
      // Gives null when no rejection is on record, which leaves the failure standing.
      const refused = async () => {
        const confirmation = await confirmations.readRejection(call)
        return confirmation && evidenceFor(call, accepted, { reasonCode: 'CONFIRMATION_REJECTED', confirmation })
      }
      // Of these, only a refusal of the user is proof.
      if (family === 'generation' || family === 'focus') return refused()
      // Read before the arguments are judged, so a canvas summary that conflicts with the records
      // fails here instead of yielding evidence. A creation plan below uses the same context.
      const context = await readContext(call, accepted)
      const { argumentsText, start } = accepted
      const invalid = { reasonCode: 'INVALID_ARGUMENTS', confirmation: null } as const
      // Arguments that cannot be cleaned never became a plan, which is proof enough. For example,
      // a creation call with malformed text gets INVALID_ARGUMENTS without any look at
      // confirmations, plus the argument issue if one can be derived.
      if (!orNull(() => cleanArguments(argumentsText))) {
        const argumentIssue = deriveArgumentIssueV1(start, toolName, argumentsText)
        return evidenceFor(call, accepted, { ...invalid, ...(argumentIssue && { argumentIssue }) })
      }
      let plan: CanvasPlan
      try {
        plan = sourced ? await sourced.compile(call, accepted) : planCreation(call, accepted, context)
      } catch (error) {
        // Arguments may clean well and still fail against the expected configuration. That one
        // code counts as invalid arguments; any other error says nothing about the canvas and is
        // passed on.
        if (errorCode(error) !== CONFIGURATION_ARGUMENTS_INVALID) throw error
        return evidenceFor(call, accepted, invalid)
      }
      // A valid plan could have been carried out, so only a recorded refusal helps now. It is
      // looked up where the user would have been asked: in ask-each-step mode, or for a plan whose
      // risk is 'confirm'. A valid low-risk mutation in another mode gives null.
      return start.assistantModeId === 'ask-each-step' || riskOfPlan(plan) === 'confirm' ? refused() : null
    },
  }
}
