/*
 * Checks that a quote still describes what would be run, then records the approval. The page's
 * offer is compared first, then the basis that the quotes still hold, then the references, and
 * last the saved node, compiled again under the record's lease. A mismatch throws before anything
 * is approved.
 */
import { modelSettingsForCloudRuntime } from '#shared/models/cloud/model-choice.ts'
import { cleanOffer } from '#shared/generation/manual/manual-quote.ts'
import { compileCanvasV3ManualGenerationFromSaved } from '#shared/generation/requests/from-saved.ts'
import { orNull } from '#shared/kit/records.ts'
import type { ManualRecord } from '../../records/run-v2/manual-record.ts'
import { sameSources } from '../../records/references/reference-manifest.ts'
import { sameJson } from '../../records/run-v2/request.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import { asRunRequest } from '../prices/priced-node.ts'
import { approvalOf, offerOf } from '../quotes/quote-terms.ts'
import { compileManualRun, type ManualQuotes, type QuoteBasis } from '../quotes/quote.ts'
import { currentTarget } from '../records/record-access.ts'
import type { Attempt } from './attempt.ts'

/** A quote serves only the page, the grant and the process that asked for it. */
function basisOf(quotes: ManualQuotes, { view }: Attempt, { target, preview }: ManualRecord): QuoteBasis {
  const basis = quotes.currentBasis(target, preview?.offerId)
  return basis && preview?.actorDigest === view.actorDigest ? basis : fail('QUOTE_EXPIRED')
}

/** The request is compiled anew from the saved file, never from the page's word. Answers that file's digest. */
async function verifySavedNode(context: ManualContext, { view }: Attempt, row: ManualRecord, basis: QuoteBasis) {
  const { target, state } = row
  const { draft, fileDigest } = currentTarget(await view.readAsync(target), target)
  const settings = context.readSettings()
  const model = modelSettingsForCloudRuntime(settings.model, settings.cloud)
  // A draft that no longer compiles becomes null and so ends in the same INPUT_CHANGED as a
  // different signature.
  const compiled = orNull(() => compileCanvasV3ManualGenerationFromSaved({ ...target, draft, model }))
  if (compiled?.inputSignature !== target.inputSignature) return fail('INPUT_CHANGED')
  if (basis.references) sameSources(basis.references.state.manifest, compiled.request)
  const { bodyJson, resultProfileDigest } = compileManualRun(basis, compiled)
  // The body is compared as text, so even a changed default in the compiled request counts as
  // another run. The result profile is compared too, because it can differ while the body stays
  // the same.
  const isSameRun = bodyJson === state.prepared.bodyJson && resultProfileDigest === state.prepared.resultProfileDigest
  return isSameRun ? fileDigest : fail('INPUT_CHANGED')
}

/** Writes the user's approval of the offer that the page sent back, once nothing has changed since the quote. */
export async function approveAttempt(context: ManualContext, quotes: ManualQuotes, attempt: Attempt): Promise<void> {
  const { view, record, request, access } = attempt
  const offer = orNull(() => cleanOffer(request.manualGenerationOffer))
  // An offer that cannot be read becomes null and is compared like any other, so its parsing error
  // does not reach the page.
  if (!sameJson(offer, offerOf(record))) fail('QUOTE_EXPIRED')
  const { profile, binding, references } = basisOf(quotes, attempt, record)
  if (references) {
    const order = { view, profile, accountDigest: record.state.accountDigest, appId: binding.appId }
    // Only a failure matters here; the prepared references are not used. This comes before
    // `authorize` because it takes leases of its own and may be slow.
    await quotes.prepareReferences({ ...order, request: asRunRequest(request), existingId: references.preparationId })
  }
  await access.authorize(async (row) => {
    // The basis is looked up a second time, since it may have lapsed while the references were
    // being checked.
    const fileDigest = await verifySavedNode(context, attempt, row, basisOf(quotes, attempt, row))
    return approvalOf(row, fileDigest, context.clock())
  })
}
