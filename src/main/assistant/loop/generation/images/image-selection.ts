/*
 * Prices one picture before anything is bought. The catalog is read first and kept as a snapshot
 * tied to an account, an application and a protocol; the quote then works from that snapshot,
 * builds a one-picture request from the plan and asks the service for the price. Because the
 * account can change during any wait, ownership is checked again after the network calls, and a
 * result is returned only if the same owner is still connected. The transport made here is also
 * what carries the quote request.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import type { PreparedImageRun } from '#shared/models/protocols/image-run/request.ts'
import { withQuery } from '#main/account/cloud/cloud-request.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { ManualAccount } from '#main/generation/manual/account.ts'
import { createImageRunHttp, type ImageRunHttp } from '#main/generation/runs/older/image-http.ts'
import { accountDigest as imageAccountDigest } from '#main/platform/http/guarded-request.ts'
import {
  cleanImageCatalogSnapshot,
  createImageCatalogSnapshot,
  protocolOf,
} from '#main/assistant/records/generation/images/catalog-snapshot.ts'
import type { ImageCatalogSnapshot } from '#main/assistant/records/generation/images/catalog.ts'
import {
  assertImageInput,
  bindingSchema,
  type ImageParent,
} from '#main/assistant/records/generation/images/run-binding.ts'
import type { ImageRunBinding } from '#main/assistant/records/generation/images/run.ts'
import type { MainGenerationPlan } from '#main/assistant/records/generation/plan.ts'
import type { ParentTerms } from '#main/assistant/records/generation/submission/funding-parent.ts'

// From a picture's plan to its exact price, for one account and application.

const MAX_CATALOG_BYTES = 8_388_608

interface Owner {
  readonly accountDigest: string
  readonly appId: string
}

export interface ImageSelectionNeeds {
  readonly account: ManualAccount
  readonly readFundingParent: (scope: RunScope, terms: Owner & ParentTerms) => Promise<ImageParent>
  readonly clock: () => number
}

export type ImageSelection = ReturnType<typeof createImageSelection>

export function createImageSelection({ account, readFundingParent, clock }: ImageSelectionNeeds) {
  /** Throws unless this account and application are still the ones at work. */
  function assertOwner({ accountDigest, appId }: Owner) {
    const connection = account.connectionOf(accountDigest)
    return connection.appId === appId ? connection : fail('ACCOUNT')
  }

  function transport({ accountDigest, prepared }: Pick<ImageRunBinding, 'accountDigest' | 'prepared'>): ImageRunHttp {
    // The application is taken from the prepared body, so a request made for another application
    // than the connected one fails with ACCOUNT before an HTTP client is built.
    const { appId, protocol } = prepared.body
    const connection = assertOwner({ accountDigest, appId })
    return createImageRunHttp({
      ...account.accessFor(accountDigest),
      expectedAccountDigest: imageAccountDigest(connection),
      protocol,
      now: clock,
    })
  }

  async function readCatalogSnapshot({
    scope,
    signal,
    ...owner
  }: Owner & { readonly scope: RunScope; readonly signal: AbortSignal }): Promise<ImageCatalogSnapshot> {
    const { accountDigest, appId } = owner
    assertOwner(owner)
    // The funding parent decides which protocol's catalog is requested. The same protocol goes
    // into the snapshot, where quoting later compares it with the parent of that moment.
    const { protocol } = await readFundingParent(scope, { ...owner, now: clock() })
    const path = withQuery('/client/model-catalog', { appId, imageRunProtocol: protocol })
    const http = createModelTurnHttp(account.accessFor(accountDigest))
    const answer = await http.json({ path, maxBytes: MAX_CATALOG_BYTES, signal })
    // Two waits lie between the first check and this one; without it, the answer could be filed
    // under an owner who is no longer connected.
    assertOwner(owner)
    return createImageCatalogSnapshot(answer, { ...owner, observedAt: clock(), protocol })
  }

  // Turns the plan's node into a request for exactly one picture. The model is found by the
  // binding's id and the spec by the node's size preset; if either is missing from the snapshot,
  // the result is SPEC and no request is built.
  function prepare(
    plan: MainGenerationPlan,
    binding: ModelBinding,
    { appId, models }: ImageCatalogSnapshot,
    { protocol, ...funding }: ImageParent,
  ): PreparedImageRun {
    const { input: prompt, generationSettings } = plan.request.node
    const { sizePreset: specId, aspectRatio } = generationSettings ?? {}
    const model = models.find(({ modelId }) => modelId === binding.modelId)
    const spec = model?.specs.find((offered) => offered.specId === specId)
    if (!model || !spec) return fail('SPEC')
    const { modelId, capability } = model
    const naming = { appId, modelId, specId }
    // The order of the spreads matters: application, model and spec come after the funding fields
    // and win over any of the same name. The attempt id serves as the client's run id, which ties
    // the request to this attempt.
    const body = {
      protocol,
      ...funding,
      ...naming,
      clientRunId: plan.executionIdentity.generationAttemptId,
      capabilityRevision: capability.revision,
      input: { prompt, aspectRatio, imageCount: 1 },
      // Bounds what may be asked; what the user confirms is the quote.
      budget: { currency: 'points', maxUserChargePoints: spec.maxUserChargePoints, maxCreateRequests: 1 },
    }
    const offered = { ...naming, aspectRatios: spec.aspectRatios, capability }
    const prepared = createImageContract(protocol).prepareRequest(body, offered)
    assertImageInput(plan, prepared, binding)
    return prepared
  }

  async function quoteFromSnapshot(
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    given: ImageCatalogSnapshot,
    signal: AbortSignal,
  ) {
    // The snapshot comes from the caller, so it is cleaned before its owner fields are relied on.
    const snapshot = cleanImageCatalogSnapshot(given)
    const { accountDigest, appId } = snapshot
    assertOwner(snapshot)
    if (modelBinding.appId !== appId) fail('ACCOUNT')
    // Here the parent is asked with newCharge set, unlike the catalog read, which passes only the
    // time.
    const terms = { accountDigest, appId, now: clock(), newCharge: true }
    const parent = await readFundingParent(plan.source.scope, terms)
    // The parent is read anew and may name another protocol than the one the catalog was read for;
    // specs from that snapshot would then not fit the request.
    if (parent.protocol !== protocolOf(snapshot)) fail('PROTOCOL')
    const prepared = prepare(plan, modelBinding, snapshot, parent)
    const quote = await transport({ accountDigest, prepared }).quote(prepared, signal)
    if (!quote.ok) return fail('QUOTE_UNAVAILABLE')
    // The quote was another wait, so a price obtained for an owner who has since changed is
    // dropped here.
    assertOwner(snapshot)
    const imageRun: ImageRunBinding = { schema: bindingSchema(parent.protocol), accountDigest, prepared, quote }
    const costPoints = Number(quote.quote.userChargePoints)
    return { ok: true, quote: { quoteKind: 'exact', costPoints }, modelBinding, imageRun } as const
  }

  return Object.freeze({ transport, readCatalogSnapshot, quoteFromSnapshot })
}
