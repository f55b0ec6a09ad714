/*
 * Answers a price preview in two stages inside the granted execution root. Nodes without an action
 * are first estimated from the price snapshot of the connection; when that gives nothing, and for
 * action nodes at once, the price bound of the model is used. Only an undefined estimate leads to
 * the second stage: an error thrown in the first ends the preview. A snapshot that proves out of
 * date is invalidated on the way.
 */
import { errorCode } from '#shared/kit/errors.ts'
import type { NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import { selectGenerationRunProfile } from '../../runs/v2/input/selection.ts'
import type { RunRequest } from '../../records/references/types.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import { CATALOG_PROTOCOLS, SHARED_READ_TIMEOUT_MS } from './live-catalog.ts'
import { connectionKey, contentHash } from './price-catalog.ts'
import { POLICY_LIFETIME_MS } from './price-policy.ts'
import {
  asksForManualPrice,
  asRunRequest,
  boundPrice,
  isActionNode,
  type PricedNode,
  readCatalogModel,
  readPricedNode,
} from './priced-node.ts'
import { estimatePrice } from '../../runs/prices/public-prices.ts'

// The price that is shown before the user acts. It makes no quote and writes nothing.

const SIGNS_OF_A_STALE_CATALOG = ['GENERATION_RUN_V2_SELECTION', 'GENERATION_RUN_V2_PROFILE_AMBIGUOUS']

type Preview = Promise<NodeQuoteResult | undefined>

const isoOf = (time: number) => new Date(time).toISOString()

async function previewFromCatalog(context: ManualContext, node: PricedNode, request: RunRequest): Preview {
  const { account, catalog, priceCatalog } = context
  const { binding, accountDigest, signal } = node
  const connection = account.connectionOf(accountDigest)
  // The caller's signal is left out because other readers may join this load; it is looked at
  // after the wait.
  const load = () => catalog.readCatalog(accountDigest, AbortSignal.timeout(SHARED_READ_TIMEOUT_MS))
  const snapshot = await priceCatalog.read(connection, CATALOG_PROTOCOLS, load)
  // The account may have changed during the wait, so the connection is read again and compared by
  // key.
  if (signal?.aborted || connectionKey(connection) !== connectionKey(account.connection())) fail('PREVIEW_CHANGED')
  const entry = snapshot?.models.get(binding.modelId)
  if (!snapshot || !entry) {
    // A model of the first run path is never in a snapshot: only one of this protocol shows that it is out of date.
    if (await catalog.observedModel(node)) priceCatalog.invalidate(connection)
    // The price bound still answers this preview; if the catalogue was invalidated, a later one
    // starts without the old snapshot.
    return undefined
  }

  function selectProfile(catalogModel: object) {
    try {
      return selectGenerationRunProfile({ ...node, request, catalogModel }).profile
    } catch (failure) {
      // With these two codes the snapshot is dropped before the failure goes on, so that a retry
      // selects from a newly loaded one. Other failures leave it in place.
      if (isOneOf(errorCode(failure), SIGNS_OF_A_STALE_CATALOG)) priceCatalog.invalidate(connection)
      throw failure
    }
  }
  const profile = selectProfile(entry.model)
  const estimate = estimatePrice(entry, profile, request)
  if (!estimate) return undefined
  const { calculation, ...price } = estimate
  // The sync time is not part of the hash, so a new snapshot that leaves the model's profile and
  // estimate unchanged gives the same revision.
  const previewRevision = `local-price-${contentHash([accountDigest, binding, profile, estimate])}`
  return {
    ok: true,
    pricePreview: { source: 'catalog-session', expiresAt: isoOf(snapshot.expiresAt), previewRevision, calculation },
    quote: { ...price, modelId: binding.modelId, specId: profile.specId, unit: 'points' },
  }
}

async function previewFromBound(context: ManualContext, node: PricedNode, request: RunRequest): Preview {
  const catalogModel = await readCatalogModel(context, node, 'observedModel')
  if (!catalogModel) return undefined
  const { profile, policy, billingMode, quoteKind } = await boundPrice(context, node, request, catalogModel)
  if (node.signal?.aborted || context.account.digest() !== node.accountDigest) fail('PREVIEW_CHANGED')
  // The earlier of the two wins: a policy that holds for 20 more seconds is shown for 20, one that
  // holds for five minutes for 60 seconds.
  const expiresAt = isoOf(Math.min(Date.parse(policy.expiresAt), context.clock() + POLICY_LIFETIME_MS))
  const costPoints = Number(policy.maxQuotePoints)
  return {
    ok: true,
    pricePreview: { expiresAt, pricingRevision: policy.revision },
    quote: {
      billingMode,
      costPoints,
      quoteKind,
      modelId: node.binding.modelId,
      specId: profile.specId,
      unit: 'points',
    },
  }
}

/** An estimate from the public prices where they know the model, else the service's upper bound. */
export async function previewPrice(
  context: ManualContext,
  event: SenderEvent,
  given: UnknownRecord,
  signal?: AbortSignal,
): Preview {
  if (!asksForManualPrice(given)) return undefined
  return await context.storage.withGrantedExecutionRoot(event, given, async (owned) => {
    const node = readPricedNode(context, owned, signal)
    const request = asRunRequest(owned)
    const estimated = isActionNode(node) ? undefined : await previewFromCatalog(context, node, request)
    return estimated ?? previewFromBound(context, node, request)
  })
}
