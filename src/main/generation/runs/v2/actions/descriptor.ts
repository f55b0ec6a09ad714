/*
 * Checks one offered action against the snapshot of its source and the protocol in force.
 * descriptor settles the action first, because the source role, candidate indexes, prompt modes
 * and profile mark depend on it, and then checks the fee and the profile. capabilityFor wraps a
 * single profile as a full capability; it serves the profile check here and the preparation of the
 * request in prepareAction.
 */
import type { MjActionDescriptor, MjSourceSnapshot } from '#shared/models/midjourney/action-discovery.ts'
import {
  type ActionProtocol,
  ACTIONS,
  type ImageAction,
  promptModesOf,
  sourceRoleOf,
} from '#shared/models/midjourney/image-actions.ts'
import { DELIVERY, RUN_IDENTITY } from '#shared/models/run-terms.ts'
import { cleanCapability, type GenerationRunCapability } from '#shared/models/protocols/run-v2/capability.ts'
import { exact, fail, id, integer, oneOf, points, PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import { list } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'

const KEYS = [
  'action',
  'sourceRole',
  'candidateIndexes',
  'promptModes',
  'inheritedParameters',
  'feeBound',
  'profile',
] as const
const FIXED_FEE = { currency: 'points', billingMode: 'fixed', quoteKind: 'exact', maxCreateRequests: 1 }
const FEE_KEYS = ['pricingRevision', 'chargeMode', 'publicChargeLimitPoints', 'userChargeLimitPoints']

const badDescriptor = () => fail('ACTION_DESCRIPTOR')

/** An action is prepared and delivered against this capability, never against the catalogue's. */
export function capabilityFor(profile: unknown): GenerationRunCapability {
  // The revision is taken from the profile itself, and the profile is the sole entry, which is why
  // checkProfile can read inputProfiles[0].
  return cleanCapability({
    protocol: PROTOCOL,
    revision: asRecord(profile).capabilityRevision,
    identity: RUN_IDENTITY,
    quoteRequired: true,
    delivery: DELIVERY,
    inputProfiles: [profile],
  })
}

function checkCandidateIndexes(value: unknown, action: ImageAction): void {
  // Starting at -1 lets index 0 pass. Each index must exceed the one before, so [0, 1] is
  // accepted, while [2, 1] and [1, 1] fail at the second entry; this rules out duplicates too.
  let previous = -1
  function follow(entry: unknown): void {
    const index = integer(entry, 0, 3)
    previous = index > previous ? index : badDescriptor()
  }
  list(value, action === 'reroll' ? { max: 0 } : { min: 1, max: 4 }, follow, badDescriptor)
}

function checkFee(value: unknown): void {
  const fee = exact(value, [...FEE_KEYS, ...Object.keys(FIXED_FEE)])
  id(fee.pricingRevision)
  const chargeMode = oneOf(fee.chargeMode, ['wallet', 'exempt'])
  const publicLimit = points(fee.publicChargeLimitPoints)
  const userLimit = points(fee.userChargeLimitPoints)
  const isFixed = Object.entries(FIXED_FEE).every(([key, expected]) => fee[key] === expected)
  // A wallet charge needs both limits equal, such as 1.5 and 1.5. An exempt one needs a user limit
  // of zero, whatever the public limit is.
  if (!isFixed || userLimit !== (chargeMode === 'wallet' ? publicLimit : 0n)) fail('ACTION_FEE')
}

function checkProfile(value: unknown, action: ImageAction, snapshot: MjSourceSnapshot, protocol: ActionProtocol): void {
  const { imageActions: mark, modelId, parameterSchema } = capabilityFor(value).inputProfiles[0]!
  // A snapshot without a resolution matches only a mark without one, since undefined is compared
  // like a value.
  const isOfAction = mark?.protocol === protocol && mark.action === action && mark.resolution === snapshot.resolution
  const keepsRatio = parameterSchema.aspectRatio?.default === snapshot.parameters.aspectRatio
  if (!isOfAction || modelId !== snapshot.modelId || !keepsRatio) badDescriptor()
}

export function descriptor(value: unknown, snapshot: MjSourceSnapshot, protocol: ActionProtocol): MjActionDescriptor {
  const offer = exact(value, KEYS)
  const action = oneOf(offer.action, ACTIONS)
  if (offer.sourceRole !== sourceRoleOf(protocol, action)) badDescriptor()
  checkCandidateIndexes(offer.candidateIndexes, action)
  // An offer may narrow the modes to inherit or list the action's full set. A part of the set
  // without inherit is refused.
  if (![['inherit'], promptModesOf(action)].some((modes) => sameJson(modes, offer.promptModes))) badDescriptor()
  const inherited = exact(offer.inheritedParameters, ['aspectRatio', 'imageCount'])
  if (inherited.aspectRatio !== snapshot.parameters.aspectRatio || inherited.imageCount !== 1) badDescriptor()
  checkFee(offer.feeBound)
  checkProfile(offer.profile, action, snapshot, protocol)
  return offer as MjActionDescriptor
}
