/*
 * Turns a plan and its model binding into a price, a pending voice consent or a refusal, and
 * builds the transports, observers and runners that execution uses as well. `quote` leads the way:
 * it reads the journal row, prepares and captures an intent where none is in force, and asks a
 * runner for the price. A refused request may be retired and followed by one successor in the same
 * call. Preparation goes from the catalog model through references and consent to the price bound,
 * the funding and the compiled request. Progress is kept in journal rows, from which a later call
 * picks up.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { fail, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { requestFor } from '#shared/models/protocols/run-v2/price-bound.ts'
import type { FundingContext } from '#shared/models/protocols/run-v2/request-body.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ManualAccount } from '#main/generation/manual/account.ts'
import type { ManualDiagnostics } from '#main/generation/manual/context.ts'
import { quoteFeedback } from '#main/generation/manual/feedback.ts'
import type { LiveCatalog } from '#main/generation/manual/prices/live-catalog.ts'
import type { ImageReader } from '#main/generation/records/references/image-facts.ts'
import type { RunRequest } from '#main/generation/records/references/types.ts'
import { type CapturedReferences, capture, preflight } from '#main/generation/runs/v2/input/reference-capture.ts'
import { prepare as prepareUploads } from '#main/generation/runs/v2/input/reference-uploads.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import type { VoiceAccess } from '#main/generation/runs/v2/input/voice-consent-proof.ts'
import { createGenerationRunV2Http } from '#main/generation/runs/v2/run/run-http.ts'
import { createPriceBoundHttp } from '#main/generation/runs/v2/run/price-bound-http.ts'
import type { SubmissionRunnerOptions } from '#main/generation/runs/v2/run/run-context.ts'
import { createSubmissionRunner, type SubmissionRunner } from '#main/generation/runs/v2/run/runner.ts'
import { createRemoteMediaReader } from '#main/media/inputs/remote-media-bytes.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import { policyOf } from '../../records/generation/plan-identity.ts'
import type { CatalogModel, GenerationRunIntentV2, SubmissionRow } from '../../records/generation/run-v2.ts'
import { compile, MAX_REVISION } from '../../records/generation/submission/binding.ts'
import { INTENT_SCHEMA } from '../../records/generation/submission/intent.ts'
import { fenced, REPEATABLE } from '../../records/generation/submission/preparation-revision.ts'
import { actionFeeBound, profileOfPlan } from '../../records/generation/submission/price-bound.ts'
import * as quoteState from '../../records/generation/submission/quote-state.ts'
import { contextDigest } from '../../records/generation/submission/references.ts'
import { bindingOf } from '../../records/generation/submission/submission-events.ts'
import { enabled as asksVoiceConsent, originalNodeOf } from '../../records/generation/submission/voice-binding.ts'
import type { VoiceConsentRow } from '../../records/generation/types.ts'
import { currentQuote } from './quote-refresh.ts'
import type { GenerationJournalPort, ReferenceJournalPort, VoiceConsentPort } from './run-v2-ports.ts'
import type { GenerationQuote, ReferenceAuthority } from './types.ts'
import { openVoiceAccess } from './voice-access.ts'

// From a plan to a price. What the service will be asked is written down first; media and consent come before that.

const SECOND_MS = 1_000
/** The bound is that of a run on its own; the run itself is paid by the model task. */
const BOUND_FUNDING = ['standalone-generation-v1', 'model-task-v2'] as const

export interface SelectionNeeds {
  readonly account: ManualAccount
  readonly catalog: Pick<LiveCatalog, 'model' | 'actionCatalog'>
  readonly images: ImageReader
  readonly journal: GenerationJournalPort
  readonly references: ReferenceJournalPort
  readonly voice: VoiceConsentPort
  /** The run's model task, which has to be open. */
  readonly readFundingParent: (
    scope: RunScope,
    terms: { readonly accountDigest: string; readonly appId: string },
  ) => Promise<FundingContext>
  /** What the task's generations may still cost; null where each kind has a limit instead. */
  readonly readGenerationBudget: (scope: RunScope) => Promise<string | null>
  readonly clock: () => number
  /** Answers who hears of each step of one generation. */
  readonly observeGeneration?: ManualDiagnostics['bind']
  readonly waitForPoll?: SubmissionRunnerOptions['wait']
}

export type GenerationObserver = ReturnType<NonNullable<ManualDiagnostics['bind']>>

export type RunSelection = ReturnType<typeof createMainGenerationV2Selection>

export function createMainGenerationV2Selection(needs: SelectionNeeds) {
  const { account, catalog, images, journal, references, voice, clock } = needs
  const readRemote = createRemoteMediaReader()

  /** A client for the account and application that the run belongs to, and for no other. */
  function transport(accountDigest: string, onObservation?: GenerationObserver) {
    // The result is not used. The lookup comes first so that, if it throws for this digest, no
    // client is built.
    account.connectionOf(accountDigest)
    return createGenerationRunV2Http({ ...account.accessFor(accountDigest), now: clock, onObservation })
  }

  function observerOf(
    { executionIdentity, kind: mediaKind }: MainGenerationPlan,
    { accountDigest, prepared }: Pick<GenerationRunIntentV2, 'accountDigest' | 'prepared'>,
  ): GenerationObserver {
    const { generationAttemptId } = executionIdentity
    const { appId, clientRunId } = prepared.body
    const attempt = { accountDigest, generationAttemptId, mediaKind, protocol: PROTOCOL, appId, clientRunId }
    // Without a listener the answer is a function that does nothing, so callers can report steps
    // without checking for one.
    return needs.observeGeneration?.(attempt) ?? (() => {})
  }

  function runner(source: ToolSource, http: SubmissionRunnerOptions['http']): SubmissionRunner {
    const port = journal.statePort(source)
    const options = { statePort: port, http, now: clock, wait: needs.waitForPoll }
    // Runs without task spending get the plain runner. The others have their state read through
    // `quoteState.clean` and their price fetched by `currentQuote`.
    if (policyOf({ source }).taskSpending !== true) return createSubmissionRunner(options)
    const stateCore = { clean: quoteState.clean as unknown as (value: unknown) => never }
    const shared = createSubmissionRunner({ ...options, stateCore })
    // `quote` comes after the spread and so replaces the runner's own. `currentQuote` is handed
    // `shared`, whose `quote` is still the original; handing it the new object could make it call
    // itself.
    return { ...shared, quote: (signal) => currentQuote({ port, http, runner: shared, now: clock, signal }) }
  }

  // Serves both the preparation and the check before sending. Both take the context digest from
  // the plan in this one place, so the two captures can be compared.
  const captureReferences = (
    plan: MainGenerationPlan,
    request: RunRequest,
    profile: RunInputProfile,
    terms: { readonly accountDigest: string; readonly appId: string; readonly signal?: AbortSignal },
    assertActive: () => unknown,
  ): Promise<CapturedReferences> =>
    capture({ ...terms, request, profile, contextDigest: contextDigest(plan), readRemote, images, assertActive })

  interface Preparing {
    readonly plan: MainGenerationPlan
    readonly modelBinding: ModelBinding
    readonly accountDigest: string
    readonly catalogModel: CatalogModel
    readonly profile: RunInputProfile
    readonly signal: AbortSignal
  }

  async function readCatalogModel({
    plan,
    modelBinding: binding,
    accountDigest,
    signal,
  }: Omit<Preparing, 'catalogModel' | 'profile'>) {
    const nodeData = asRecord(originalNodeOf(plan, () => fail('PLAN')).data) as never
    const question = { binding, nodeData, accountDigest, signal }
    // Any value of `mjActionJson` other than undefined chooses the action catalog, null and an
    // empty text included.
    const isAction = asRecord(nodeData).mjActionJson !== undefined
    return (
      (await (isAction ? catalog.actionCatalog(question) : catalog.model(question))) ?? fail('CAPABILITY_UNAVAILABLE')
    )
  }

  /** Uploads what the node links, once. A voice is uploaded only with the user's consent. */
  async function prepareReferences(
    preparing: Preparing,
    authority: ReferenceAuthority,
  ): Promise<
    | { readonly awaiting: VoiceConsentRow }
    | { readonly state: ReferencePreparation; readonly consent?: VoiceAccess['record'] }
  > {
    const { plan, modelBinding, accountDigest, catalogModel, profile, signal } = preparing
    const { appId } = modelBinding
    const { assertActive } = authority
    const request = (await authority.capture()) as unknown as RunRequest
    const captured = await captureReferences(plan, request, profile, { accountDigest, appId, signal }, assertActive)
    const port = references.statePort(plan)
    // The manifest is recorded before consent is sought or anything is uploaded, so it is already
    // stored when the function returns with `awaiting`.
    await port.capture(captured.manifest)
    let access: VoiceAccess | undefined
    // Both conditions count: a plan that asks for consent goes on without it unless its profile is
    // the voice-clone operation.
    if (asksVoiceConsent(plan) && profile.operation === 'audio.voice-clone') {
      const row = await voice.offer(plan, modelBinding, catalogModel, captured.manifest)
      // The offer is made on every pass, and the row it returns shows where things stand. A
      // rejection fails, no decision hands the row back with nothing uploaded, and any other
      // decision opens the voice access.
      if (row.record.decision?.value === 'reject') return fail('VOICE_CONSENT_REJECTED')
      if (!row.record.decision) return { awaiting: row }
      access = await openVoiceAccess({ plan, modelBinding, catalogModel, captured, voicePort: voice, assertActive })
    }
    // The last check before the upload. `access` is undefined unless a voice consent was needed
    // and given.
    preflight(captured.manifest, request, profile, access)
    // The uploads have to last through the longest queue and polling time. Limits of 300 and 900
    // seconds ask for an expiry at least 1,200,000 ms from now.
    const { queueSeconds, pollDeadlineSeconds } = profile.limits
    const { state } = await prepareUploads({
      captured,
      port,
      http: createModelTurnHttp(account.accessFor(accountDigest)),
      appId,
      minimumExpiresAt: clock() + SECOND_MS * (queueSeconds + pollDeadlineSeconds),
      assertActive,
      signal,
    })
    // `consent` is left out rather than set to undefined, so a preparation without a voice adds no
    // such proof to the intent.
    return { state, ...(access && { consent: access.record }) }
  }

  /** The most that the run may cost, and the proof of it where the task has limits. */
  async function readPriceBound({
    plan,
    modelBinding: binding,
    catalogModel,
    profile,
    accountDigest,
    signal,
  }: Preparing) {
    if (policyOf(plan).taskSpending !== true) {
      // Without task spending the remaining budget itself is the limit and no proof goes with it.
      // Null, which stands for limits by kind, cannot serve as a charge limit here and fails.
      const budget = await needs.readGenerationBudget(plan.source.scope)
      return { maxUserChargePoints: budget ?? fail('INTENT_BUDGET') }
    }
    const isAction = 'actionIntent' in catalogModel
    // The profile must list both funding protocols; one of them is not enough. Actions are exempt,
    // because their bound is worked out by `actionFeeBound` from the plan and catalog model.
    const isQualified = BOUND_FUNDING.every((protocol) => profile.fundingContexts.includes(protocol))
    if (!isAction && !isQualified) fail('PRICE_BOUND_QUALIFICATION')
    const priceBound = isAction
      ? actionFeeBound(plan, catalogModel, clock())
      : await createPriceBoundHttp({ ...account.accessFor(accountDigest), now: clock }).observe(
          requestFor({ binding, profile }),
          signal,
        )
    // The limit goes into the compiled request, while the whole bound is kept in the intent as its
    // proof.
    return { maxUserChargePoints: priceBound.response.bound.userChargeLimitPoints, priceBound }
  }

  async function prepareIntent(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    signal: AbortSignal,
    authority: ReferenceAuthority | undefined,
    preparationRevision: number | undefined,
  ): Promise<GenerationRunIntentV2 | { readonly awaiting: VoiceConsentRow }> {
    const { scope } = plan.source
    // The account signed in now is fixed here. The catalog, uploads, price bound and funding below
    // all use this digest, and the intent stores it for later transports.
    const accountDigest = account.digest()
    const asked = { plan, modelBinding, accountDigest, signal }
    const catalogModel = await readCatalogModel(asked)
    const { profile } = profileOfPlan(plan, { modelBinding, catalogModel })
    const preparing = { ...asked, catalogModel, profile }
    // A plan without reference assets needs no authority. One that has them fails here if the
    // caller passed none, before anything is captured.
    const uploaded =
      plan.request.referenceAssets.length > 0
        ? await prepareReferences(preparing, authority ?? fail('REFERENCES_NOT_CONNECTED'))
        : undefined
    // An open consent ends the preparation, so no price bound or funding is read and nothing is
    // compiled.
    if (uploaded && 'awaiting' in uploaded) return uploaded
    // `bound` is empty without task spending and holds `priceBound` with it. It is added to the
    // intent but not given to `compile`.
    const { maxUserChargePoints, ...bound } = await readPriceBound(preparing)
    const fundingContext = await needs.readFundingParent(scope, { accountDigest, appId: modelBinding.appId })
    // The same proofs go into both the compiled request and the intent, so the two agree. Each
    // absent proof leaves no key at all.
    const proofs = {
      ...(uploaded && { referencePreparation: uploaded.state }),
      ...(uploaded?.consent && { voiceConsent: uploaded.consent }),
      ...(preparationRevision !== undefined && { preparationRevision }),
    }
    const prepared = compile(plan, { modelBinding, catalogModel, fundingContext, maxUserChargePoints, ...proofs })
    return { schema: INTENT_SCHEMA, plan, modelBinding, accountDigest, catalogModel, prepared, ...proofs, ...bound }
  }

  /** Bars a refused request for good, so that another may take its place. */
  async function fence(source: ToolSource, { intent }: SubmissionRow, signal: AbortSignal) {
    // Uses the account stored in the refused intent, which need not be the one signed in now.
    await runner(source, transport(intent.accountDigest)).stop(signal)
    const barred = await journal.read(source)
    // The stop alone is no proof, so the journal decides. Null means that the old request may
    // still stand, and the caller must not put another in its place.
    return barred && fenced(barred) ? barred : null
  }

  async function retire(source: ToolSource, row: SubmissionRow, error: { readonly code: string }, signal: AbortSignal) {
    // The code must be repeatable, the run must have task spending, and the revision must be below
    // `MAX_REVISION`. A first request has no revision and counts as 0.
    const isRepeatable =
      isOneOf(error.code, REPEATABLE) &&
      policyOf({ source }).taskSpending === true &&
      (row.intent.preparationRevision ?? 0) < MAX_REVISION
    if (!isRepeatable) return null
    // The mark is written before the stop. If the program ends in between, the next `quote` finds
    // `reprepare` set on a row that is not fenced and finishes the job.
    await journal.beginReprepare(source, error as never)
    return fence(source, row, signal)
  }

  async function quote(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    signal: AbortSignal,
    authority?: ReferenceAuthority,
  ): Promise<GenerationQuote> {
    const { source } = plan
    let row = await journal.read(source)
    // The program may have ended between the two steps of `retire`.
    if (row?.reprepare && !fenced(row)) row = (await fence(source, row, signal)) ?? row
    /** A refused request is made anew once: a second refusal is the answer. */
    for (let isRepeat = false; ; isRepeat = true) {
      // A row that is still in force skips preparation, so asking again for the same source uses
      // the request already written down.
      if (!row || fenced(row)) {
        // A first request gets no revision. The successor of a row without one gets 1, and the
        // successor of revision 1 gets 2.
        const revision = row ? (row.intent.preparationRevision ?? 0) + 1 : undefined
        const intent = await prepareIntent(plan, modelBinding, signal, authority, revision)
        // No new row is written while the consent is open, so the next call for this source goes
        // through the preparation again.
        if ('awaiting' in intent) return { voiceConsent: intent.awaiting }
        row = await journal.capture(intent)
      }
      const { intent } = row
      // Transport and observer follow the stored intent, so a row captured earlier is asked about
      // under its own account.
      const answer = await runner(source, transport(intent.accountDigest, observerOf(plan, intent))).quote(signal)
      if (answer.ok) {
        // The price shown is the limit of what the user can be charged, turned into a number.
        const { quoteKind, userChargeLimitPoints } = answer.quote
        // `row` was read before the price came in, so the binding is made from the journal as it
        // stands after the answer.
        const generationRun = bindingOf((await journal.read(source))!)
        return {
          ok: true,
          quote: { quoteKind, costPoints: Number(userChargeLimitPoints) },
          modelBinding,
          generationRun,
        }
      }
      // For example, a first request is refused with a repeatable code and fenced, and the second
      // pass captures revision 1. If that is refused too, `isRepeat` is true, nothing is retired
      // and its code is returned.
      const retired = isRepeat ? null : await retire(source, row, answer, signal)
      if (!retired) return { ok: false, error: answer.code, reason: quoteFeedback(answer.code)?.error }
      // The fenced row goes back to the top of the loop, where it causes a new intent with the
      // next revision.
      row = retired
    }
  }

  return Object.freeze({ transport, observerOf, runner, captureReferences, readIntent: journal.read, quote })
}
