/*
 * Fetches the upper price bound for a model binding and profile, shapes it into a policy and
 * checks it before it is handed out. Policies pass through the observation cache, so that nodes
 * with the same account and request share one answer; account, abort and expiry are checked for
 * each caller after the wait.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { exact, id, points, utc } from '#shared/models/protocols/run-v2/core.ts'
import { requestFor } from '#shared/models/protocols/run-v2/price-bound.ts'
import { createPriceBoundHttp } from '../../runs/v2/run/price-bound-http.ts'
import * as priceObservation from '../../records/run-v2/price-observation.ts'
import { expiresAt, type PriceBoundObservation } from '../../records/run-v2/price-observation.ts'
import type { ManualAccount } from '../account.ts'
import { fail } from '../failure.ts'
import { type ModelQuestion, SHARED_READ_TIMEOUT_MS } from './live-catalog.ts'
import { createReadonlyObservationCache } from './observation-cache.ts'

export const POLICY_SCHEMA = 'manual-generation-preview-policy-v1'
export const POLICY_LIFETIME_MS = 60_000

/** The most that a run of one profile may be quoted at, and for how long that holds. */
export interface PreviewPolicy {
  readonly schema: typeof POLICY_SCHEMA
  readonly revision: string
  readonly maxQuotePoints: string
  readonly expiresAt: string
  /** Absent for a Midjourney action, whose fee comes with its discovery. */
  readonly priceBound?: PriceBoundObservation
}

export type PricePolicies = ReturnType<typeof createPricePolicies>

const unavailable = () => fail('PRICE_BOUND_UNAVAILABLE')

function policyOf(priceBound: PriceBoundObservation): PreviewPolicy {
  const { pricingRevision: revision, userChargeLimitPoints: maxQuotePoints } = priceBound.response.bound
  const expiry = new Date(expiresAt(priceBound)).toISOString()
  return { schema: POLICY_SCHEMA, revision, maxQuotePoints, expiresAt: expiry, priceBound }
}

export function previewPolicy(value: PreviewPolicy, now: number): PreviewPolicy {
  const policy = exact(value, ['schema', 'revision', 'maxQuotePoints', 'expiresAt'], ['priceBound'])
  if (policy.schema !== POLICY_SCHEMA || utc(policy.expiresAt) <= now) unavailable()
  id(policy.revision)
  points(policy.maxQuotePoints)
  // A policy with a bound is derived from it again, and a difference in revision, points or expiry
  // refuses it. One without a bound is compared with itself, so only the checks above count.
  const bounded = policy.priceBound === undefined ? value : policyOf(priceObservation.clean(policy.priceBound, now))
  const agrees = (['revision', 'maxQuotePoints', 'expiresAt'] as const).every((key) => bounded[key] === value[key])
  return agrees ? value : unavailable()
}

export function createPricePolicies({ account, clock }: { account: ManualAccount; clock: () => number }) {
  const cache = createReadonlyObservationCache<PreviewPolicy>({ now: clock, ttlMs: POLICY_LIFETIME_MS })

  async function observed({ binding, accountDigest, signal }: ModelQuestion, profile: RunInputProfile) {
    account.connectionOf(accountDigest)
    const request = requestFor({ binding, profile })
    async function load(): Promise<PreviewPolicy> {
      const http = createPriceBoundHttp({ ...account.accessFor(accountDigest), now: clock })
      // The load has its own timeout in place of the caller's signal, since one reader who leaves
      // must not end the request for the others.
      return policyOf(await http.observe(request, AbortSignal.timeout(SHARED_READ_TIMEOUT_MS)))
    }
    // The row ends at the earlier of the policy's expiry and 60 seconds after the load began: a
    // bound that holds for 20 more seconds is kept for 20.
    const policy = await cache.read(canonicalJson([accountDigest, request]), load, (found) => utc(found.expiresAt))
    if (signal?.aborted || account.digest() !== accountDigest) fail('PREVIEW_CHANGED')
    // A cached policy has aged since it was loaded, so it is measured against the present time.
    return previewPolicy(policy, clock())
  }

  return Object.freeze({ observed, clear: cache.clear })
}
