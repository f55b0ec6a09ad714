/*
 * Records why a tool call ended without a change before it was claimed, and reads that outcome and
 * its receipt back. Recording first looks for a stored outcome, then asks the owner in the hooks
 * for the evidence, and then appends in a later pass that reads and checks the call afresh. For
 * source-bound tools that later pass runs under the guard's lease; for others it starts directly.
 * The passes share no memory, just the journal, and inspect proves a stored outcome again before
 * it is handed on.
 */
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2 as cleanIdentity,
} from '../../../records/tools/accepted-identity.ts'
import { RUN_GENERATION_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type { ProcessStorePorts, RecordFamily, RoutedRun } from '../../types.ts'
import { callEntryOf, isUnanswered } from '../call-entry.ts'
import { cleanFrozenStart, frozenStartDigest } from '../frozen-start.ts'
import { createAssistantProviderProcessOutcomeReceiptStoreV2 } from '../outcome-receipts.ts'
import { executionOf, OWNER_SCHEMA } from '../owners/owner-types.ts'
import { assertOperations, dataPort } from '../plain-ports.ts'
import { isMutationPreclaimV2, isSourceBoundPreclaimV2, type PreclaimEvidence } from './evidence.ts'
import { foldAssistantProviderProcessToolPreclaimV2, isRefusalOf, projectPreclaimToolV2 } from './fold.ts'
import {
  assertSource,
  cleanOutcome,
  cleanReference,
  createOutcome,
  IDENTITY,
  OUTCOME_KIND,
  type PreclaimOutcome,
  receiptSchema,
} from './outcome.ts'
import { withMutationPreclaimGuardV2 } from './refusal-guard.ts'

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

type ReadOutcome = (identity: AcceptedToolIdentity) => Promise<unknown>

/** Whoever can tell why the call changed nothing. It reads the run itself. */
function readHooks(value: unknown): { readonly readOutcome: ReadOutcome; readonly runtimeStore: unknown } {
  const hooks = dataPort(value, 'canvas preclaim hooks')
  const owner = dataPort(hooks.preclaimOwner, 'canvas preclaim owner')
  assertOperations(owner, ['readOutcome'], 'canvas preclaim owner')
  // Extra members are refused as well as missing ones: since readOutcome is known to be there, a
  // count of one means that the owner offers nothing else.
  const areExact =
    Object.keys(owner).length === 1 &&
    Object.keys(hooks).every((name) => isOneOf(name, ['preclaimOwner', 'runtimeStore']))
  if (!areExact) fail('INVALID', 'canvas preclaim hooks have other members')
  return { readOutcome: owner.readOutcome as ReadOutcome, runtimeStore: hooks.runtimeStore }
}

/** Whether the run was to ask the user about the refused action at all. */
function wasToBeAsked({ confirmation, toolName }: PreclaimEvidence, mode: string | undefined): boolean {
  // Needs a confirmation to be present. assertAdmitted asks only when there is one.
  const risk = confirmation!.reference.riskLevel
  return (
    mode === 'ask-each-step' ||
    (isMutationPreclaimV2(toolName) && risk === 'confirm') ||
    (toolName === RUN_GENERATION_TOOL_NAME && risk === 'paid')
  )
}

/** Calls that ended before a page could claim them, and what the model was told. */
export function createAssistantProviderProcessToolPreclaimV2(ports: ProcessStorePorts) {
  const { appendCurrent, clock = Date.now, withCurrent } = ports
  const { readRoutedDescriptorCurrent, readRoutedPrivateCurrent, readRoutedRecordsCurrent } = ports

  /** Proves an outcome that is there already once more. */
  async function inspect(routed: RoutedRun, identity: AcceptedToolIdentity) {
    const current = await readRoutedPrivateCurrent(routed)
    const tool = callEntryOf(current, identity, routed.scope)
    const start = cleanFrozenStart(await readRoutedDescriptorCurrent(routed), routed.scope)
    // A call is judged by the start that it was made under, so an identity from another model call
    // is refused before the stored outcome is looked at.
    if (start.toolCatalogVersion !== CATALOG_V2 || start.modelCallRef !== identity.modelCallRef) {
      conflict('canvas preclaim belongs to another catalogue or model call')
    }
    // Handed out with the call, so that a new outcome passes the same proof before the append as a
    // stored one does on each read. The cheap comparison of digests comes before the records are
    // read.
    const assertProven = async (outcome: PreclaimOutcome) => {
      if (outcome.evidence.startDescriptorDigest !== frozenStartDigest(start)) conflict('start of the run changed')
      assertSource(outcome, tool, { state: current!, records: await readRoutedRecordsCurrent(routed), start })
    }
    const stored = asRecord(tool.preclaimExecutionV2).outcome
    const outcome = stored === undefined ? null : cleanOutcome(stored)
    if (outcome) await assertProven(outcome)
    return { current: current!, tool, start, outcome, assertProven }
  }
  type Call = Awaited<ReturnType<typeof inspect>>

  // Each use inspects the call anew inside withCurrent. What one pass has read may be out of date
  // in the next, so the passes hand over outcomes and not calls.
  const inCall = <Result>(
    identity: AcceptedToolIdentity,
    work: (call: Call, routed: RoutedRun) => Result | Promise<Result>,
  ) => withCurrent(identity.scope, identity.requestId, async (routed) => work(await inspect(routed, identity), routed))

  const recorded = (outcome: PreclaimOutcome, disposition: 'replay' | 'transitioned') =>
    Object.freeze({ status: 'recorded' as const, disposition, outcome })

  // Without a second argument the stored outcome is compared with itself, so whatever is stored
  // counts as a replay. With a new outcome given, a stored one that differs is a conflict and is
  // not overwritten.
  const replayOf = ({ outcome }: Call, expected = outcome) => {
    if (!outcome) return null
    return sameCanonical(outcome, expected)
      ? recorded(outcome, 'replay')
      : conflict('canvas preclaim outcome is sealed')
  }

  function assertAdmitted({ current, start, tool }: Call, { evidence }: PreclaimOutcome): void {
    const { owner } = tool
    // An owner that has prepared an action does not block the outcome outright, but then the
    // evidence has to be a refusal of the very grant that was prepared.
    const isPrepared = owner.state === 'prepared' && owner.schema === OWNER_SCHEMA
    // An answered call, or one whose owner has got beyond preparing, can no longer end here.
    if (!isUnanswered(current, tool) || !(owner.state === 'none' || isPrepared)) {
      fail('TRANSITION_INVALID', 'provider tool call takes no preclaim outcome')
    }
    const isAdmitted =
      start.toolNames.includes(evidence.toolName) &&
      (!evidence.confirmation || wasToBeAsked(evidence, start.assistantModeId)) &&
      (!isPrepared || isRefusalOf(evidence, executionOf(tool)!.preparation.grant))
    if (!isAdmitted) conflict('the run does not admit this preclaim outcome')
  }

  // Receipts use the same inspect, so the outcome is proved again for them too.
  const receipts = createAssistantProviderProcessOutcomeReceiptStoreV2({ ...ports, inspect }, receiptSchema.contract)

  return Object.freeze({
    async recordToolPreclaimOutcomeV2(input: unknown, hooks?: object) {
      const { now: given, ...fields } = exact(input, [...IDENTITY, 'now'], [], 'record canvas preclaim outcome')
      const identity = cleanIdentity(fields)
      const now = safeTime(given)
      // Comes before the hooks are read, so a repeated call gets its recorded outcome even if it
      // brings no hooks.
      const known = await inCall(identity, (call) => replayOf(call))
      if (known) return known
      const { readOutcome, runtimeStore } = readHooks(hooks)
      const outcome = createOutcome((await readOutcome(identity)) ?? undefined)
      const { evidence } = outcome
      // The owner reads the run on its own, so its evidence has to be tied back to the call that
      // was asked about.
      if (!sameCanonical(evidence.identity, identity)) conflict('canvas preclaim evidence belongs to another call')

      const readReplay = () => inCall(identity, (call) => replayOf(call, outcome))
      const action = () =>
        inCall(identity, async (call, routed) => {
          // Looked up once more, because the owner and perhaps the lease were awaited since the
          // first look, and another call may have recorded an outcome in between.
          const replay = replayOf(call, outcome)
          if (replay) return replay
          assertAdmitted(call, outcome)
          await call.assertProven(outcome)
          // The later of the two times is taken: with now at 1,000 a clock at 1,200 gives 1,200,
          // and a clock that has fallen back to 900 gives 1,000.
          await appendCurrent(routed, OUTCOME_KIND, { outcome }, Math.max(now, safeTime(clock())))
          // Uses inspect with the same routed run instead of inCall, since this already runs
          // inside withCurrent. The outcome is proved from the journal once more on the way.
          const written = (await inspect(routed, identity)).outcome
          return written && sameCanonical(written, outcome)
            ? recorded(written, 'transitioned')
            : fail('TAIL_INVALID', 'canvas preclaim outcome failed readback')
        })
      // Both ways end in the same action. The guard adds the lease and the fresh reading of the
      // run, the source and the refusal.
      return isSourceBoundPreclaimV2(evidence.toolName)
        ? withMutationPreclaimGuardV2({ runtimeStore, evidence, readReplay, action })
        : action()
    },

    async readToolPreclaimOutcomeV2(value: unknown): Promise<PreclaimOutcome> {
      // A reference is an identity plus a digest. The identity finds the call, and the digest has
      // to match the outcome there; a call without an outcome fails the same comparison.
      const { outcomeDigest, ...identity } = cleanReference(value)
      return inCall(identity, ({ outcome }) =>
        outcome?.outcomeDigest === outcomeDigest ? outcome : conflict('canvas preclaim outcome is not durable'),
      )
    },

    recordToolPreclaimReceiptV2: receipts.recordReceipt,
    readToolPreclaimReceiptV2: async (reference: unknown) =>
      Object.freeze({ status: 'receipted' as const, result: await receipts.readResult(reference) }),
    recordToolPreclaimAcknowledgementV2: receipts.recordAcknowledgement,
  })
}

export type PreclaimStore = ReturnType<typeof createAssistantProviderProcessToolPreclaimV2>

/** Beside the owners of canvas actions: a call of theirs may end here before it is claimed. */
export const preclaimFamily: RecordFamily = Object.freeze({
  foldRecord: foldAssistantProviderProcessToolPreclaimV2,
  // The argument next() is evaluated first, so the preclaim is projected on top of what the rest
  // of the chain made of the tool.
  projectTool: (tool, includePrivate, next) => projectPreclaimToolV2(next(), tool, includePrivate),
  operations: createAssistantProviderProcessToolPreclaimV2,
} satisfies RecordFamily)
