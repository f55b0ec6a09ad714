/*
 * Leads a paid generation through its recorded stages, one page report at a time. `report` reads
 * the stage, does what the phase asks for (reserve, install or reconcile), and returns either an
 * envelope for the page to go on with or the final report. The run itself belongs to the stage
 * adapter, which sees the records only through `authorityOf` and calls the page's port through
 * `execute`. Running executions and failure messages are kept in memory under the grant digest;
 * everything else is read from the stage store, so a restart goes on from the last recorded stage.
 */
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import { asRecord, isOneOf, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import type { GenerationReservationProof } from '../../context/saved-canvas/generation-readback.ts'
import type { CoreRunStore, RunLease } from '../../store/types.ts'
import { GENERATION_REPORT_PROTOCOL, generationReceiptId } from '../evidence/generation-report.ts'
import { recoveryError } from '../evidence/recovery-error.ts'
import { REPORT_PROTOCOL_V2 } from '../evidence/stored-reports.ts'
import type { GenerationActionPlan } from '../plans/generation-action-plan.ts'
import {
  cleanGenerationOwnerResultV2,
  type GenerationOutcomeProof,
  type GenerationOwnerResult,
} from '../plans/generation-outcome.ts'
import { GENERATION_TOOL } from '../plans/generation-plan.ts'
import { IDENTITY_FIELDS } from '../records/owners/owner-schema.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import type { MutationSourceStore } from '../records/sources/source-store.ts'
import {
  CANDIDATE_SCHEMA,
  generationActionOf,
  type GenerationStageName,
  type StageFacts,
} from '../records/stages/stage-candidate.ts'
import type { StageView } from '../records/stages/stage-chain.ts'
import type { GenerationStageStore } from '../records/stages/stage-store.ts'
import { sameCanonical } from '../schema/fields.ts'
import type { ToolOwnerIdentity } from '../types.ts'
import { generationEnvelopeOf } from './claim-envelope.ts'
import { cleanGenerationControlReportV2, type OwnedGeneration } from './control-report.ts'
import { readExpectedOutcome } from './saved-expectation.ts'
import {
  type AdapterState,
  createAssistantProviderCanvasGenerationV2,
  type GenerationAuthority,
  type GenerationExecutionInput,
} from './stage-adapter.ts'

// A claimed generation, from the node that is held for it to the saved result. The page holds, installs and lets go; only
// what the saved canvas proves counts, and the paid request leaves once, after it was written that it may.

export interface GenerationStore {
  readonly runStore: Pick<CoreRunStore, 'getRun'>
  readonly providerProcessRuns: GenerationStageStore & Pick<MutationSourceStore, 'readMutationSourceV2'>
  readonly withProviderLocalToolExecutionLease: RunLease
}

/** Of the page that reports, for as long as it shows the canvas. */
export interface GenerationPorts {
  readonly readGenerationReservation?: (plan: GenerationActionPlan) => Promise<GenerationReservationProof | null>
  readonly readGenerationOutcome?: (
    plan: GenerationActionPlan,
    stage: StageView,
  ) => Promise<GenerationOutcomeProof | null>
  readonly executeGeneration?: (input: GenerationExecutionInput) => Promise<unknown>
}

/**
 * The adapter's word for a stage where it differs. Null means that for the adapter nothing has
 * happened yet; stages not listed here keep their name.
 */
const STATUS_OF = { submitted: 'claimed', none: null, 'reserve-requested': null, reserved: null } as const
/**
 * From these stages on the paid request may have left, so a run that starts in one may only
 * recover and never send.
 */
const SENT = ['submitted', 'accepted', 'needs-reconcile'] as const
const ENDED = ['verified', 'failed', 'rejected'] as const
/**
 * Goes with a rejection that came before the request was sent, as the formal proof that nothing
 * was called upstream.
 */
const NEVER_SENT: GenerationOwnerResult = Object.freeze({ ok: false, upstreamCalled: false })

/**
 * Returns `never`, so it can follow `??` and supply the value that is missing.
 */
const failWith = (reason: string): never => {
  throw recoveryError(`ASSISTANT_GENERATION_PRODUCT_V2_RECOVERY_REQUIRED_${reason}`)
}

function ownedOf(owner: ToolOwnerResponseV2): OwnedGeneration {
  const { claim, grant } = owner
  // Everything here needs a claim; an owner without one is an error and not an empty case.
  return { grant, plan: generationActionOf(owner), claim: claim ?? failWith('CLAIM_MISSING') }
}

const identityOf = ({ grant }: OwnedGeneration): ToolOwnerIdentity => pickMembers(grant, IDENTITY_FIELDS)

export function createGenerationActionOwnerV2({
  clock = Date.now,
  runtimeStore,
}: {
  readonly runtimeStore: GenerationStore
  readonly clock?: () => number
}) {
  const { providerProcessRuns: records, runStore, withProviderLocalToolExecutionLease } = runtimeStore
  // By grant digest, each for as long as its run lasts. It knows this process only, so after a
  // restart it is empty, and `isLost` depends on that.
  const executions = new Map<string, Promise<StageView>>()
  /** Why a run gave nothing. No record has room for it: after a restart its node only says that it has stopped. */
  const failureMessages = new Map<string, string>()

  const readStage = (owned: OwnedGeneration): Promise<StageView> =>
    records.readGenerationStageV2({ identity: identityOf(owned) })

  // Writes one stage. The plan digest and identity are added here from the owned plan and grant,
  // so callers give only the facts of the stage, and absent ones are dropped.
  function record(owned: OwnedGeneration, stage: GenerationStageName, facts: StageFacts = {}): Promise<StageView> {
    const identity = identityOf(owned)
    const { planDigest: generationPlanDigest } = owned.plan.primitiveIntent.generationPlan
    const candidate = { schema: CANDIDATE_SCHEMA, identity, stage, generationPlanDigest, ...withoutAbsent(facts) }
    // The store asks back for the candidate by identity and stage. It gets this one only if both
    // are those it was made for, so a mix-up fails instead of writing facts to another generation.
    const readStageCandidate = (asked: ToolOwnerIdentity, askedStage: GenerationStageName) =>
      askedStage === stage && sameCanonical(asked, identity) ? candidate : failWith('IDENTITY_CONFLICT')
    return records.recordGenerationStageV2(
      { identity, stage, now: clock() },
      { generationOwner: { readStageCandidate }, runtimeStore: { runStore, withProviderLocalToolExecutionLease } },
    )
  }

  async function isActive({ grant }: OwnedGeneration): Promise<boolean> {
    // The deadline itself is already too late: with a deadline of 1000, a clock at 999 is active
    // and one at 1000 is not.
    const run = await runStore.getRun({ scope: grant.scope })
    return run !== null && !run.terminal && !run.stopIntent && clock() < grant.reportDeadline
  }

  async function envelopeAt(owned: OwnedGeneration, status: ClaimedEnvelope['status'], stage: StageView) {
    // Only a materialized stage has a result waiting to be saved, so the expected outcome is read
    // for no other.
    const outcome = stage.stage === 'materialized' ? await readExpectedOutcome(records, owned.plan, stage) : null
    const failureMessage = failureMessages.get(owned.grant.actionGrantDigest)
    return generationEnvelopeOf(owned, status, stage, { outcome, failureMessage })
  }

  /** The stages as the paid run knows them. `failure` is how the runtime has ended. */
  function authorityOf(
    owned: OwnedGeneration,
    ports: GenerationPorts,
    readFailure: () => GenerationOwnerResult | undefined,
  ): GenerationAuthority {
    const { planDigest } = owned.plan.primitiveIntent.generationPlan
    return {
      async read() {
        const view = await readStage(owned)
        // So `submitted` is read as `claimed`, `accepted` as itself, and `reserved` as null, upon
        // which the adapter is told that there is no state yet.
        const status = view.stage in STATUS_OF ? STATUS_OF[view.stage as keyof typeof STATUS_OF] : view.stage
        if (view.stage === 'none' || status === null) return null
        const { proof, reasonCode, result, taskId } = view
        // Each status brings just its own facts: a result, a proof or a reason. The assertions
        // rely on the store having them for that stage.
        const known: Omit<AdapterState, 'planDigest' | 'status'> =
          status === 'materialized'
            ? { result: result! }
            : status === 'verified'
              ? { proof: proof! }
              : isOneOf(status, ['failed', 'rejected', 'needs-reconcile'])
                ? { reasonCode: reasonCode! }
                : {}
        return withoutAbsent({ planDigest, status, taskId, ...known })
      },
      async verifyCurrent() {
        const view = await readStage(owned)
        if (view.stage !== 'reserved' || !(await isActive(owned))) return false
        // The saved digest is replaced by the recorded one before comparing. If the reservation
        // was recorded at save A and is read again at save B, it still agrees as long as
        // everything else does. Without the port there is no proof, and the answer is false.
        const proof = await ports.readGenerationReservation?.(owned.plan)
        // The canvas may have been saved again since.
        return (
          Boolean(proof) &&
          sameCanonical({ ...proof, savedDigest: view.reservationProof!.savedDigest }, view.reservationProof)
        )
      },
      readConfirmation: async () => ({ status: owned.grant.confirmation ? 'confirmed' : 'pending', planDigest }),
      async claim() {
        if (!(await isActive(owned)) || (await readStage(owned)).stage !== 'reserved') return false
        // True only for the write that made the step from `reserved`. Whoever finds the stage
        // already submitted gets false and must not send a second request.
        return (await record(owned, 'submitted')).disposition === 'transitioned'
      },
      // The digest is taken out because `record` adds it from the plan. For a failure, the
      // runtime's own result is written alongside if there is one.
      async record(_plan, { planDigest: _digest, status, ...facts }) {
        const formalFailure = isOneOf(status, ['failed', 'rejected']) ? readFailure() : undefined
        await record(owned, status as GenerationStageName, { ...facts, ...(formalFailure && { formalFailure }) })
      },
    }
  }

  async function execute(owned: OwnedGeneration, ports: GenerationPorts): Promise<StageView> {
    // Set by `run` and read by the authority when it records the end. It is passed as a function
    // because it has no value yet when the authority is built.
    let failure: GenerationOwnerResult | undefined
    async function run(input: GenerationExecutionInput): Promise<GenerationOwnerResult> {
      // A page without the port fails only when the adapter really wants to execute; reading and
      // recovering get this far without it.
      const { executeGeneration = () => failWith('EXECUTION_UNAVAILABLE') } = ports
      const answer = await executeGeneration(input)
      const result = cleanGenerationOwnerResultV2(answer)
      if (!result.ok) {
        // Only an error with known copy leaves a message. For any other the envelope goes out
        // without one, and the unknown text is not passed on.
        const copy = knownGenerationFailureCopy(asRecord(answer).error)
        if (copy) failureMessages.set(owned.grant.actionGrantDigest, copy.message)
        return (failure = result)
      }
      const { completedAt, output = '' } = result
      // Once, before anybody sees it: its digest names the outcome from now on.
      const isTime = Number.isSafeInteger(completedAt) && completedAt! > 0
      return { ...result, output, completedAt: isTime ? completedAt! : clock() }
    }
    const adapter = createAssistantProviderCanvasGenerationV2({
      authority: authorityOf(owned, ports, () => failure),
      executionOwner: { execute: run },
    })
    // Read before the adapter starts, since the run itself moves the stage. From `reserved` the
    // request may be sent; from `submitted`, `accepted` or `needs-reconcile` the adapter is only
    // to recover.
    const { stage } = await readStage(owned)
    const recoverOnly = isOneOf(stage, SENT)
    const { reasonCode, status } = await adapter.execute(owned.plan.primitiveIntent.generationPlan, { recoverOnly })
    const now = await readStage(owned)
    // The adapter can refuse before it has claimed anything, and then the stage still says
    // `reserved`. Since `submitted` was never written, nothing was sent, and the rejection is
    // recorded here. In every other case the stage as just read stands.
    if (now.stage !== 'reserved' || status !== 'rejected') return now
    await record(owned, 'rejected', { reasonCode, formalFailure: NEVER_SENT })
    return readStage(owned)
  }

  /** Whoever comes while it runs waits for the same end. */
  function executeOnce(owned: OwnedGeneration, ports: GenerationPorts): Promise<StageView> {
    const key = owned.grant.actionGrantDigest
    // The entry goes when the run ends, well or badly, so a later report can try again. `execute`
    // is async, so this removal always comes after the `set` below.
    const running = executions.get(key) ?? execute(owned, ports).finally(() => executions.delete(key))
    executions.set(key, running)
    return running
  }

  async function reserve(
    owned: OwnedGeneration,
    first: StageView,
    isReported: boolean,
    ports: GenerationPorts,
  ): Promise<StageView> {
    // Goes on from wherever the records stand. Each step is tied to its stage, so a report that
    // comes twice does not write the first steps again.
    let stage = first
    if (stage.stage === 'none') stage = await record(owned, 'reserve-requested')
    if (stage.stage === 'reserve-requested') {
      const { readGenerationReservation } = ports
      if (!readGenerationReservation || !(await isActive(owned))) return failWith('RESERVATION_UNAVAILABLE')
      const reservationProof = await readGenerationReservation(owned.plan)
      // The page says that it holds nothing, yet the saved canvas shows the reservation. Neither
      // is recorded: the stage stays `reserve-requested` and the error asks for recovery. In the
      // opposite case, reported but not in the canvas, the generation is rejected without having
      // been sent.
      if (reservationProof && !isReported) failWith('RESERVATION_ACKNOWLEDGEMENT_UNCERTAIN')
      await (reservationProof
        ? record(owned, 'reserved', { reservationProof })
        : record(owned, 'rejected', { reasonCode: 'reservation-not-acquired', formalFailure: NEVER_SENT }))
      stage = await readStage(owned)
    }
    // A rejected or finished stage is returned as it is; only one that is reserved or already sent
    // leads to a run.
    return isOneOf(stage.stage, ['reserved', ...SENT]) ? executeOnce(owned, ports) : stage
  }

  async function install(owned: OwnedGeneration, stage: StageView, ports: GenerationPorts): Promise<StageView> {
    // An install that is reported again finds the work done and writes nothing.
    if (stage.stage === 'verified') return stage
    const { readGenerationOutcome } = ports
    if (stage.stage !== 'materialized' || !readGenerationOutcome) return failWith('MATERIALIZED_RESULT_MISSING')
    // Without proof the stage stays `materialized`, so the result is not lost and the install can
    // be reported again.
    const proof = (await readGenerationOutcome(owned.plan, stage)) ?? failWith('SAVED_OUTCOME_UNAVAILABLE')
    await record(owned, 'verified', { taskId: stage.taskId!, proof })
    return readStage(owned)
  }

  // Built from the stage alone, without anything the page has said. Only `verified` counts as one
  // change and carries digests; `failed` and `rejected` count none and carry a code.
  function finalReport({ claim, grant, plan }: OwnedGeneration, view: Exclude<StageView, { readonly stage: 'none' }>) {
    const { proof, stage: status, taskId } = view
    const isVerified = status === 'verified'
    const outcome = isVerified
      ? {
          receiptId: generationReceiptId(proof!.outcomeDigest),
          readbackDigest: proof!.savedDigest,
          outcomeDigest: proof!.outcomeDigest,
        }
      : { code: status === 'failed' ? 'GENERATION_FAILED' : 'GENERATION_REJECTED' }
    return {
      protocol: REPORT_PROTOCOL_V2,
      actionGrantDigest: grant.actionGrantDigest,
      claimId: claim.claimId,
      report: withoutAbsent({
        protocol: GENERATION_REPORT_PROTOCOL,
        tool: GENERATION_TOOL,
        status,
        executionKey: grant.executionKey,
        intentDigest: plan.primitiveIntent.intentDigest,
        mutationCount: isVerified ? 1 : 0,
        ...outcome,
        taskId,
      }),
    }
  }

  return Object.freeze({
    /** Whether the paid request may have left and nobody will ever learn what became of it. */
    async isLost(owner: ToolOwnerResponseV2): Promise<boolean> {
      const view = await readStage(ownedOf(owner))
      const isRunning = executions.has(owner.grant.actionGrantDigest)
      // For example `submitted` without a task id after a restart is lost. With a task id, or
      // while the run is still going in this process, it is not.
      return view.stage !== 'none' && isOneOf(view.stage, SENT) && view.taskId === undefined && !isRunning
    },

    /** Takes no lease: its caller may hold it. */
    async envelope(owner: ToolOwnerResponseV2, status: ClaimedEnvelope['status']): Promise<ClaimedEnvelope> {
      const owned = ownedOf(owner)
      return envelopeAt(owned, status, await readStage(owned))
    },

    // Answers with an envelope as long as the page still has something to do, and with the final
    // report once it is done. A stage that allows neither is an error.
    async report(
      owner: ToolOwnerResponseV2,
      given: unknown,
      ports: GenerationPorts,
    ): Promise<{ readonly envelope: ClaimedEnvelope } | { readonly report: unknown }> {
      const owned = ownedOf(owner)
      const { phase, status } = cleanGenerationControlReportV2(given, owned)
      let stage = await readStage(owned)
      // At most one of these three applies, and each reads the stage anew after its work, so the
      // decisions below rest on what was recorded.
      if (phase === 'reserve') stage = await reserve(owned, stage, status === 'reserved', ports)
      if (phase === 'install') stage = await install(owned, stage, ports)
      if (phase === 'reconcile' && isOneOf(stage.stage, SENT)) stage = await executeOnce(owned, ports)
      const isUnpaidFor = isOneOf(stage.stage, ['failed', 'rejected'])
      // The page may let go of its node only after a recorded failure or rejection. While the
      // request may still bring a result, letting go would leave that result without a place.
      if (phase === 'release' && !isUnpaidFor) failWith('UNPROVEN_TERMINAL_RELEASE')
      // A failure takes two rounds: a `failed` stage reported with `reconcile` gives an envelope,
      // so that the page can release the node, and the `release` that follows gives the final
      // report. A materialized result gives envelopes until its install is verified.
      if (stage.stage === 'materialized' || (isUnpaidFor && phase !== 'release')) {
        return { envelope: await envelopeAt(owned, 'reconcile-only', stage) }
      }
      // Kept until here because the envelopes before it show the message, and a repeated one must
      // show it again.
      failureMessages.delete(owned.grant.actionGrantDigest)
      // A stage such as `accepted` has no end to report yet and is refused, so an open generation
      // is never told as finished.
      return isOneOf(stage.stage, ENDED)
        ? { report: finalReport(owned, stage as Exclude<StageView, { readonly stage: 'none' }>) }
        : failWith('ORIGINAL_EXECUTION_NOT_TERMINAL')
    },
  })
}
