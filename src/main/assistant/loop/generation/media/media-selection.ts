/*
 * Prices a clip in two durable steps: the intent is stored first, then a quote is claimed,
 * requested and stored. Because each step is written to the journal, a later call with the same
 * source picks up where the last one stopped and returns a stored quote without asking again. The
 * intent port guards against changed content, while the selection reads the catalog, allowance and
 * funding parent needed to compile a new intent. Account checks surround the catalog request,
 * since the connection may change while it is under way.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { freezeGenerationCatalogModel, type MediaCatalogModel } from '#shared/models/protocols/run-v1/catalog.ts'
import { fail } from '#shared/models/protocols/run-v1/core.ts'
import type { MediaRunQuote } from '#shared/models/protocols/run-v1/replies.ts'
import { withQuery } from '#main/account/cloud/cloud-request.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ManualAccount } from '#main/generation/manual/account.ts'
import { quoteFeedback } from '#main/generation/manual/feedback.ts'
import { createGenerationRunHttp, type MediaRunHttp } from '#main/generation/runs/older/media-http.ts'
import { compileGenerationRunSelection } from '#main/generation/runs/older/media-selection.ts'
import { isTransferFailure } from '#main/generation/runs/v2/run/read-retry.ts'
import { bindingOf, cleanIntent, SCHEMA } from '#main/assistant/records/generation/media/intent.ts'
import type {
  MediaIntentEvent,
  MediaIntentRow,
  MediaRunBinding,
  MediaRunIntent,
} from '#main/assistant/records/generation/media/run.ts'
import type { MainGenerationPlan } from '#main/assistant/records/generation/plan.ts'
import type { GenerationJournal } from '../journal-ports.ts'
import type { SelectionNeeds } from '../run-v2-selection.ts'
import type { GenerationQuote } from '../types.ts'

// From the plan of a clip to its price, in the first protocol for runs.

const MAX_CATALOG_BYTES = 8_388_608
/**
 * Claims are counted in the journal, not in memory, so the limit spans calls. With a row at 0, the
 * first claim is ordinal 1 and a lost answer allows another round; after ordinal 2 the failure is
 * thrown.
 */
const MAX_QUOTE_CLAIMS = 2

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** What a call asked a price for, and what it was told. */
export function createMediaIntentPort(journal: GenerationJournal) {
  async function read(source: ToolSource): Promise<MediaIntentRow | null> {
    const row = (await journal.read(source)).mediaIntents?.[source.toolCallId]
    // Finding a row by call id does not prove that it is this call's: the full source in the
    // cleaned intent must match too.
    if (row && !same(cleanIntent(row.intent).plan.source, source)) fail('INTENT_SOURCE')
    return row ?? null
  }

  async function write(source: ToolSource, event: MediaIntentEvent): Promise<MediaIntentRow> {
    const callId = source.toolCallId
    const refuse = () => fail('INTENT_DUPLICATE')
    return (await journal.append(source, { type: 'media-intent', callId, event }, refuse)).mediaIntents![callId]!
  }

  return Object.freeze({
    read,
    async capture(given: MediaRunIntent): Promise<MediaIntentRow> {
      const intent = cleanIntent(given)
      const { source } = intent.plan
      const row = await read(source)
      if (!row) return write(source, { type: 'prepared', intent })
      // Capturing an equal intent twice is harmless and returns the stored row, with any claims or
      // quote it already has.
      return same(row.intent, intent) ? row : fail('INTENT_CHANGED')
    },
    async claim(source: ToolSource): Promise<MediaIntentRow> {
      const { quoteClaims } = (await read(source)) ?? fail('INTENT_MISSING')
      // The next ordinal comes from the row just read. If two callers read the same count, they
      // write the same ordinal, and a write answered as a duplicate ends in INTENT_DUPLICATE.
      return write(source, { type: 'quote-claimed', ordinal: quoteClaims + 1 })
    },
    quoted: (source: ToolSource, quote: MediaRunQuote) => write(source, { type: 'quoted', quote }),
  })
}

export interface MediaSelectionNeeds extends Pick<
  SelectionNeeds,
  'account' | 'readFundingParent' | 'readGenerationBudget' | 'clock'
> {
  readonly account: ManualAccount
  readonly intentPort: ReturnType<typeof createMediaIntentPort>
}

export type MediaSelection = ReturnType<typeof createMediaRunSelection>

export function createMediaRunSelection(needs: MediaSelectionNeeds) {
  const { account, intentPort, readFundingParent, readGenerationBudget, clock } = needs

  function transport({ accountDigest }: Pick<MediaRunBinding, 'accountDigest'>): MediaRunHttp {
    // The returned connection is not used; the lookup is made for its check, before access is
    // requested.
    account.connectionOf(accountDigest)
    return createGenerationRunHttp({ ...account.accessFor(accountDigest), now: clock })
  }

  async function readCatalogModel(
    { modelId, kind, appId }: ModelBinding,
    accountDigest: string,
    signal: AbortSignal,
  ): Promise<MediaCatalogModel> {
    if (account.connectionOf(accountDigest).appId !== appId) fail('ACCOUNT')
    const http = createModelTurnHttp(account.accessFor(accountDigest))
    const path = withQuery('/client/model-catalog', { appId })
    const { status, body } = await http.json({ path, maxBytes: MAX_CATALOG_BYTES, signal })
    // The lookup is repeated after the request, because the account may have been disconnected
    // during the wait.
    account.connectionOf(accountDigest)
    if (status !== 200 || body?.ok !== true) fail('CATALOG')
    // A second match is kept only to detect it: with none or with two entries of the same id and
    // kind the model is not certain, and both end in CATALOG.
    const [model, namesake] = asList(body?.models)
      .map(asRecord)
      .filter(({ id, capability }) => id === modelId && capability === kind)
    return model && !namesake ? freezeGenerationCatalogModel(model) : fail('CATALOG')
  }

  async function readAllowance(scope: RunScope): Promise<string> {
    // Only a missing budget is refused here; a budget of "0" is a value and passes on to the
    // compile step.
    return (await readGenerationBudget(scope)) ?? fail('INTENT_BUDGET')
  }

  async function prepare(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    signal: AbortSignal,
  ): Promise<MediaIntentRow> {
    const { scope } = plan.source
    // The digest is taken once and used for the catalog, the funding parent and the intent, so all
    // three speak of the same account even if another one connects meanwhile.
    const accountDigest = account.digest()
    const { appId } = modelBinding
    const catalogModel = await readCatalogModel(modelBinding, accountDigest, signal)
    const maxUserChargePoints = await readAllowance(scope)
    const fundingContext = await readFundingParent(scope, { accountDigest, appId })
    const choice = { plan, binding: modelBinding, catalogModel, fundingContext, maxUserChargePoints }
    const prepared = compileGenerationRunSelection(choice)
    return intentPort.capture({ schema: SCHEMA, plan, modelBinding, accountDigest, catalogModel, prepared })
  }

  return Object.freeze({
    transport,
    readIntent: intentPort.read,

    async quote(plan: MainGenerationPlan, modelBinding: ModelBinding, signal: AbortSignal): Promise<GenerationQuote> {
      const { source } = plan
      // With a stored intent nothing is prepared again: catalog, allowance and funding stay as
      // they were first captured, and only a missing quote is still fetched.
      let row = (await intentPort.read(source)) ?? (await prepare(plan, modelBinding, signal))
      if (!same(row.intent.modelBinding, modelBinding)) fail('INTENT_CHANGED')
      while (!row.quote) {
        // The claim is written before the request goes out, so an attempt is counted even if the
        // program stops before the answer arrives.
        row = await intentPort.claim(source)
        const { intent, quoteClaims } = row
        const answer = await transport(intent)
          .quote(intent.prepared, signal)
          .catch((failure: unknown) => {
            // A price costs nothing: an answer that was lost may be asked for once more.
            if (signal.aborted || quoteClaims >= MAX_QUOTE_CLAIMS || !isTransferFailure(failure)) throw failure
            return null
          })
        // A refusal is told to the caller but not stored. The intent stays without a quote, so a
        // later call makes a new claim and asks again. A null answer passes both tests and starts
        // the next round.
        if (answer?.ok === false) return { ok: false, error: answer.code, reason: quoteFeedback(answer.code)?.error }
        if (answer) row = await intentPort.quoted(source, answer)
      }
      const { quoteKind, userChargeLimitPoints } = row.quote.quote
      // The cost shown is the upper limit of the charge, turned from the quote's value into a
      // number.
      const quote = { quoteKind, costPoints: Number(userChargeLimitPoints) }
      return { ok: true, quote, modelBinding, generationRun: bindingOf(row) }
    },
  })
}
