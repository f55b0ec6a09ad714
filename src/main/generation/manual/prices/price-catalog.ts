/*
 * Turns catalogue answers into price snapshots, held for one connection at a time. A call through
 * observe, or a read that finds no fresh snapshot, runs the given load and keeps its projected
 * models if no later load has overtaken it. The state sits in one active epoch: another connection
 * or an invalidation replaces it whole, so loads still running under the old one can no longer
 * write. A quote that contradicts a shown price empties it too, through reconcile.
 */
import { sha256 } from '#primitives'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { CatalogProtocols } from '#shared/models/cloud/model-catalog.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { QuoteTerms } from '#shared/models/protocols/run-v2/replies.ts'
import { displayPrice, type PricedModel, project } from '../../runs/prices/public-prices.ts'

const SNAPSHOT_LIFETIME_MS = 86_400_000

/** A connection record, or the cloud block of the settings. */
export interface PriceConnection {
  readonly baseUrl: string
  readonly appId: string
  readonly accessToken: string
  readonly accountId?: string
  readonly user?: { readonly id: string } | null
}

export interface PriceSnapshot {
  readonly models: ReadonlyMap<string, PricedModel>
  readonly syncedAt: number
  readonly expiresAt: number
}

/** What is known under one connection since it was last invalidated; each map is keyed by the protocols asked for. */
interface Epoch {
  readonly key: string | undefined
  readonly snapshots: Map<string, PriceSnapshot>
  /** The load that was started last, until it settles. */
  readonly loads: Map<string, Promise<unknown>>
}

type Load = () => Promise<unknown>

export type GenerationPriceCatalog = ReturnType<typeof createGenerationPriceCatalog>

export const contentHash = (value: unknown): string => sha256(canonicalJson(value))

/** A renewed token gives another key; the token itself is never kept. */
export function connectionKey({ baseUrl, appId, accountId, user, accessToken }: PriceConnection): string | undefined {
  // Only the origin of the address counts, so two paths on one host share a key. One absent or
  // empty part, such as an empty token, leaves the connection without a key, and nothing is kept
  // for it.
  const parts = [URL.parse(baseUrl)?.origin, appId, accountId || user?.id, accessToken]
  return parts.every(Boolean) ? contentHash(parts) : undefined
}

function protocolKey(protocols: CatalogProtocols): string {
  const { generationRunProtocol, generationProfileProtocol, generationImageProtocol } = protocols
  // An absent protocol becomes null in its place, so that the same value in another position gives
  // another key.
  return canonicalJson(
    [generationRunProtocol, generationProfileProtocol, generationImageProtocol].map((p) => p ?? null),
  )
}

const emptyEpoch = (key?: string): Epoch => ({ key, snapshots: new Map(), loads: new Map() })

/** Keeps the public prices of the catalogue answers that pass by, so that a price preview needs no request. */
export function createGenerationPriceCatalog(clock: () => number = Date.now) {
  let active = emptyEpoch()
  let revision = 0

  function activate(connection: PriceConnection): Epoch {
    const key = connectionKey(connection)
    if (key !== active.key) active = emptyEpoch(key)
    return active
  }

  const isActive = (connection: PriceConnection) => active.key !== undefined && connectionKey(connection) === active.key

  function keep(protocols: CatalogProtocols, payload: unknown): void {
    const models = project(payload, protocols)
    // An answer that yields no models also removes the older snapshot, so that its prices are not
    // shown any longer.
    if (!models) return void active.snapshots.delete(protocolKey(protocols))
    const syncedAt = clock()
    active.snapshots.set(protocolKey(protocols), { models, syncedAt, expiresAt: syncedAt + SNAPSHOT_LIFETIME_MS })
    revision += 1
  }

  function observe(connection: PriceConnection, protocols: CatalogProtocols, load: Load): Promise<unknown> {
    const epoch = activate(connection)
    if (!epoch.key || protocols.generationRunProtocol !== PROTOCOL) return load()
    const key = protocolKey(protocols)
    // Called only from later microtasks, when loading is assigned and entered in the map. An older
    // load still hands its payload to its caller, but neither stores it nor removes the newer
    // entry.
    const isNewest = () => epoch === active && epoch.loads.get(key) === loading
    const loading: Promise<unknown> = Promise.resolve()
      .then(load)
      .then((payload) => {
        if (isNewest()) keep(protocols, payload)
        return payload
      })
      .finally(() => isNewest() && epoch.loads.delete(key))
    epoch.loads.set(key, loading)
    return loading
  }

  async function read(connection: PriceConnection, protocols: CatalogProtocols, load: Load) {
    const epoch = activate(connection)
    if (!epoch.key) return undefined
    const key = protocolKey(protocols)
    const known = epoch.snapshots.get(key)
    if (known && known.expiresAt > clock()) return known
    // Joins a load that is already running for these protocols, whoever started it, and its
    // failure then fails this read too.
    await (epoch.loads.get(key) ?? observe(connection, protocols, load))
    // An invalidation replaces the epoch as well, so a read that was waiting then ends here even
    // for the same connection.
    if (epoch !== active) throw codedError('GENERATION_PRICE_ACCOUNT_CHANGED')
    return epoch.snapshots.get(key)
  }

  function invalidate(connection: PriceConnection): void {
    // The key stays and the maps are new, so the connection remains active but its next read has
    // to load.
    if (isActive(connection)) active = emptyEpoch(active.key)
  }

  /** Drops everything, and answers true, when a price shown as exact is contradicted by a fresh quote. */
  function reconcile(
    connection: PriceConnection,
    modelId: string,
    profile: RunInputProfile,
    quote: Pick<QuoteTerms, 'quoteKind' | 'userChargeLimitPoints'>,
  ): boolean {
    function contradicts({ models }: PriceSnapshot): boolean {
      const entry = models.get(modelId)
      const knowsProfile = entry?.model.generationRun.inputProfiles.some(
        ({ id, capabilityRevision }) => id === profile.id && capabilityRevision === profile.capabilityRevision,
      )
      const shown = entry && knowsProfile ? displayPrice(entry, profile) : undefined
      const isQuoted = quote.quoteKind === 'exact' && Number(quote.userChargeLimitPoints) === shown?.costPoints
      // With 3 points shown as exact, an exact quote of 3 agrees, while 3.5, or 3 as an upper
      // bound, contradicts it. A price that was not exact, or a profile unknown to the snapshot,
      // contradicts nothing.
      return shown?.quoteKind === 'exact' && !isQuoted
    }
    const isStale = isActive(connection) && [...active.snapshots.values()].some(contradicts)
    if (isStale) invalidate(connection)
    return isStale
  }

  return Object.freeze({
    observe,
    read,
    invalidate,
    reconcile,
    revision: (connection: PriceConnection) => (isActive(connection) ? revision : 0),
  })
}
