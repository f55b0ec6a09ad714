/*
 * Fetches the service's model catalogue for one account, picks the entry of a node's model and
 * freezes it for pricing. One path reads afresh under the caller's signal; the other shares a
 * cached read among callers and afterwards checks that neither the account nor the price revision
 * has moved. Nodes with an action draft have a path of their own, which builds the catalogue from
 * a new discovery. The account is checked by its digest around the waits, so an answer for one
 * account is not handed out under another.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { ManualGenerationInput } from '#shared/generation/manual/manual-input.ts'
import { PROFILE_PROTOCOL } from '#shared/models/inputs/input-constraints.ts'
import { FIELDS, hasImageControls, IMAGE_PROTOCOL } from '#shared/models/midjourney/image-controls.ts'
import { isMidjourneyGridImageItem, MIDJOURNEY_GRID_SPEC_ID } from '#shared/models/midjourney/image-semantics.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { withQuery } from '#main/account/cloud/cloud-request.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import type { MjActionCatalog } from '../../runs/v2/actions/action-catalog.ts'
import { freezeNegotiatedGenerationCatalogModel, type FrozenCatalogModel } from '../../records/run-v2/catalog-freeze.ts'
import type { AccountNeeds, ManualAccount } from '../account.ts'
import { actionModelTitle, readMjActionCatalog } from '../actions/action-model.ts'
import { fail } from '../failure.ts'
import { createReadonlyObservationCache } from './observation-cache.ts'
import type { GenerationPriceCatalog } from './price-catalog.ts'
import { MAX_CATALOG_MODELS } from '../../runs/prices/public-prices.ts'

export const CATALOG_PROTOCOLS = Object.freeze({
  generationRunProtocol: PROTOCOL,
  generationProfileProtocol: PROFILE_PROTOCOL,
  generationImageProtocol: IMAGE_PROTOCOL,
} as const)

/** A shared read has a time limit of its own: no single reader's signal may end it for the others. */
export const SHARED_READ_TIMEOUT_MS = 30_000

/**
 * 8 × 1024 × 1024 bytes, the limit passed to the HTTP client for one catalogue body.
 */
const MAX_CATALOG_BYTES = 8_388_608

/** One node's model, asked about for one account. */
export interface ModelQuestion {
  readonly binding: ModelBinding
  readonly nodeData: ManualGenerationInput
  readonly accountDigest: string
  readonly signal?: AbortSignal
}

export interface LiveCatalogNeeds extends Pick<AccountNeeds, 'readSettings'> {
  readonly account: ManualAccount
  readonly priceCatalog: Pick<GenerationPriceCatalog, 'revision'>
  readonly clock: () => number
}

export type LiveCatalog = ReturnType<typeof createLiveCatalog>

function entryOf({ models }: UnknownRecord, { modelId, kind }: ModelBinding): UnknownRecord {
  if (!Array.isArray(models) || models.length > MAX_CATALOG_MODELS) return fail('CATALOG_UNAVAILABLE')
  // Exactly one entry must match. None and two both end in MODEL_CHANGED, while an entry with the
  // same id but another capability does not count.
  const [entry, namesake] = models.map(asRecord).filter(({ id, capability }) => id === modelId && capability === kind)
  return entry && !namesake ? entry : fail('MODEL_CHANGED')
}

/** What the service's negotiated catalogue says about a model. Null stands for a model of the first run path. */
export function createLiveCatalog({ account, readSettings, priceCatalog, clock }: LiveCatalogNeeds) {
  const cache = createReadonlyObservationCache<FrozenCatalogModel | null>({ now: clock })

  async function readCatalog(accountDigest: string, signal?: AbortSignal): Promise<UnknownRecord> {
    // Fails before anything is sent when the signed-in account is not the one asked about.
    const { appId } = account.connectionOf(accountDigest)
    const path = withQuery('/client/model-catalog', { appId, ...CATALOG_PROTOCOLS })
    const http = createModelTurnHttp(account.accessFor(accountDigest))
    const { status, body } = await http.json({ path, maxBytes: MAX_CATALOG_BYTES, signal })
    // Called for its check alone: the account may have changed during the request, and the body
    // must then not be used.
    account.connectionOf(accountDigest)
    return status === 200 && body?.ok === true ? body : fail('CATALOG_UNAVAILABLE')
  }

  const poolItemOf = ({ modelItemId }: ModelBinding) =>
    readSettings().model.pool.items.find(({ id }) => id === modelItemId)
  const isLegacyMidjourney = (binding: ModelBinding) => isMidjourneyGridImageItem(poolItemOf(binding))

  function requiresImageControls({ binding, nodeData }: ModelQuestion): boolean {
    const specId = nodeData.specId || nodeData.resolution || MIDJOURNEY_GRID_SPEC_ID
    // The presence of a field counts, not its value: a control stored as undefined still makes the
    // node require image controls.
    const hasControls = FIELDS.some((field) => Object.hasOwn(nodeData, field))
    // Without such fields, only a legacy Midjourney item with a spec other than the grid one
    // requires controls. The same spec on another model does not.
    return hasControls || (specId !== MIDJOURNEY_GRID_SPEC_ID && isLegacyMidjourney(binding))
  }

  async function model(question: ModelQuestion): Promise<FrozenCatalogModel | null> {
    const catalog = await readCatalog(question.accountDigest, question.signal)
    const entry = entryOf(catalog, question.binding)
    const { protocol, inputProfiles } = asRecord(entry.generationRun)
    const offersControls = asList(inputProfiles).map(asRecord).some(hasImageControls)
    // An entry that offers image controls without the run protocol contradicts itself, so it is
    // refused instead of being taken for a model of the first path.
    if (protocol !== PROTOCOL && offersControls) fail('IMAGE_NEGOTIATION')
    const frozen =
      protocol === PROTOCOL
        ? freezeNegotiatedGenerationCatalogModel(entry, catalog, PROFILE_PROTOCOL, IMAGE_PROTOCOL)
        : null
    if (offersControls) return frozen
    // Past this point the entry offers no controls. A node that needs them is refused, since its
    // settings could not be honoured.
    if (requiresImageControls(question)) fail('CAPABILITY_UNAVAILABLE')
    // A legacy item without controls takes the first path even when its entry speaks the run
    // protocol.
    return isLegacyMidjourney(question.binding) ? null : frozen
  }

  async function observedModel(question: ModelQuestion): Promise<FrozenCatalogModel | null> {
    const { binding, accountDigest, signal } = question
    // Taken before the read, so that a change of prices during it shows in the comparison below.
    const revision = priceCatalog.revision(account.connectionOf(accountDigest))
    // Of the node's data, only the need for image controls affects the result. Nodes that differ
    // in other fields, such as the prompt, therefore share one entry.
    const key = canonicalJson([accountDigest, binding, requiresImageControls(question), revision])
    const found = await cache.read(key, () =>
      model({ ...question, signal: AbortSignal.timeout(SHARED_READ_TIMEOUT_MS) }),
    )
    // The caller's signal does not reach the shared read, so it is looked at here. A caller that
    // canceled gets PREVIEW_CHANGED once the read ends, while the others keep their result.
    const isSame = account.digest() === accountDigest && priceCatalog.revision(account.connection()) === revision
    return isSame && !signal?.aborted ? found : fail('PREVIEW_CHANGED')
  }

  /** Never cached: the discovery is what the service holds the request against. */
  function actionCatalog({ binding, nodeData, accountDigest, signal }: ModelQuestion): Promise<MjActionCatalog> {
    // The title comes from the current pool, and is 'MJ' when the item is no longer in it.
    const title = actionModelTitle(poolItemOf(binding))
    const access = account.accessFor(accountDigest)
    return readMjActionCatalog({ ...access, binding, intentJson: nodeData.mjActionJson, title, signal, now: clock })
  }

  return Object.freeze({ readCatalog, actionCatalog, model, observedModel, clear: cache.clear })
}
