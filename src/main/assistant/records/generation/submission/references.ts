/*
 * Ties uploaded references to the plan they were made for. The context digest names the plan's
 * source, node and inputs; the lookup checks it, the account if given and the sources, before it
 * returns the pinned references.
 */
import * as core from '#shared/models/protocols/run-v2/core.ts'
import { referenceHash, sameSources } from '#main/generation/records/references/reference-manifest.ts'
import * as preparations from '#main/generation/records/references/reference-record.ts'
import type { ReferencePreparation } from '#main/generation/records/references/reference-record.ts'
import type { PinnedReference } from '#main/generation/records/references/types.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { takesReferences } from '../plan-identity.ts'

// The media that a node links into its generation are uploaded once, for one plan and one account.

const { fail } = core

export const contextDigest = ({ source, nodeId, inputSignature }: MainGenerationPlan): string =>
  referenceHash({ sourceDigest: source.sourceDigest, nodeId, inputSignature })

/** The plan's references as the service knows them, each kept beyond `minimumExpiresAt`. */
export function pinnedReferences(
  plan: MainGenerationPlan,
  preparation: unknown,
  { accountDigest, minimumExpiresAt = 0 }: { readonly accountDigest?: string; readonly minimumExpiresAt?: number } = {},
): readonly PinnedReference[] {
  const { referenceAssets } = plan.request
  // No assets and no preparation is a valid empty result, but a preparation without assets is
  // refused.
  if (referenceAssets.length === 0) return preparation === undefined ? [] : fail('REFERENCE_CHANGED')
  if (!takesReferences(plan) || preparation === undefined) return fail('REFERENCES_NOT_CONNECTED')
  const { manifest } = preparations.clean(preparation)
  // Without an account digest the account is not compared, and without a minimum expiry the limit
  // is 0. A caller that is about to spend has to pass both, as the intent check does.
  const isOwn =
    manifest.contextDigest === contextDigest(plan) &&
    (accountDigest === undefined || manifest.accountDigest === accountDigest)
  if (!isOwn) fail('REFERENCE_CHANGED')
  sameSources(manifest, plan.request)
  return preparations.pinned(preparation, minimumExpiresAt)
}

export type { ReferencePreparation }
