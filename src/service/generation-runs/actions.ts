/*
 * Works out which follow-up actions a picture run allows, and later checks a request for one of
 * them against the same calculation. discoveryOf first asks reasonAgainst what stands in the way;
 * if nothing does, it describes the source and its actions and puts a revision on the whole.
 * findAction builds the discovery again and accepts a request only if its revision and result
 * digest match, then returns the offer with the profile and the inherited picture settings.
 */
import {
  type AvailableDiscovery,
  type MjActionDescriptor,
  type MjActionDiscovery,
  type MjSourceSnapshot,
  MODEL_VERSION,
  revision,
  snapshotProtocolOf,
  type UnavailableReason,
} from '#shared/models/midjourney/action-discovery.ts'
import {
  type ActionProtocol,
  ACTIONS,
  assertContext,
  type ImageAction,
  isCandidateOnlyActionProtocol,
  promptModesOf,
  PROTOCOL_V4,
  sourceRoleOf,
} from '#shared/models/midjourney/image-actions.ts'
import { PROTOCOL } from '#shared/models/protocols/run-v2/core.ts'
import type { RequestBody } from '#shared/models/protocols/run-v2/request-body.ts'
import { type Offer, resolveOffer } from '../catalog/models.ts'
import { amountText } from '../accounts/billing.ts'
import { priceOf } from '../catalog/prices.ts'
import { candidates, choice, profileOf } from '../catalog/run-v2-profiles.ts'
import { isUnderWay, type Job } from '../jobs/jobs.ts'
import { isoTime, pricingRevision } from './pricing.ts'
import { checked, RunRefusal } from './refusals.ts'
import { digestOf, resultExpiry, type RunAnswerNeeds } from './run-answers.ts'
import type { Imagining, ProfileOffer } from './run-plan.ts'
import type { RunDetails, RunsNeeds } from './runs.ts'

// The follow-up actions of a run. A discovery follows from the stored run alone, so none has to be remembered.

type Source = Job<RunDetails<RequestBody>>

/**
 * Reads the model and spec stored with the source run, so a follow-up stays on them whatever its
 * own body names.
 */
const offerOf = ({ details: { body } }: Source): Offer => resolveOffer({ modelId: body.modelId, specId: body.specId })

function descriptorOf(
  { model, spec }: Offer,
  { resolution, parameters }: Imagining,
  protocol: ActionProtocol,
  action: ImageAction,
): MjActionDescriptor {
  const aspectRatio = String(parameters.aspectRatio)
  // Priced with empty usage, so the fee cannot take account of seconds, characters or tokens. The
  // same amount fills both charge limits.
  const fee = amountText(priceOf(spec, {}))
  // A reroll names no candidate, while the other actions may name one of four. The source's aspect
  // ratio is the only choice in the schema: after a 16:9 source, a follow-up can ask for 16:9 and
  // one image, nothing else.
  return {
    action,
    sourceRole: sourceRoleOf(protocol, action),
    candidateIndexes: action === 'reroll' ? [] : [0, 1, 2, 3],
    promptModes: promptModesOf(action),
    inheritedParameters: { aspectRatio, imageCount: 1 },
    feeBound: {
      pricingRevision: pricingRevision(spec),
      currency: 'points',
      billingMode: 'fixed',
      quoteKind: 'exact',
      chargeMode: 'wallet',
      publicChargeLimitPoints: fee,
      userChargeLimitPoints: fee,
      maxCreateRequests: 1,
    },
    profile: profileOf(model.id, undefined, spec, {
      name: action,
      operation: 'image.generate',
      imageActions: { protocol, action, resolution },
      parameterSchema: { aspectRatio: choice(aspectRatio), imageCount: choice(1) },
      inputLimits: { allowEmptyPrompt: true },
      result: candidates(resolution),
    }),
  }
}

function reasonAgainst({ now }: RunAnswerNeeds, run: Source, protocol: ActionProtocol): UnavailableReason | undefined {
  // Every result here is four candidates without a grid, which the older protocols cannot describe.
  if (!run.details.imagining || !isCandidateOnlyActionProtocol(protocol)) return 'SOURCE_UNSUPPORTED'
  // Comes before the expiry check, so that expiry is worked out for succeeded runs only. A run
  // under way may still become a source, but one that ended in another way cannot.
  if (run.status !== 'succeeded') return isUnderWay(run) ? 'SOURCE_NOT_READY' : 'SOURCE_UNSUPPORTED'
  // The moment of expiry already counts as expired: with an expiry of 1000, a clock at 999 passes
  // and one at 1000 does not.
  return resultExpiry(run) <= now() ? 'SOURCE_EXPIRED' : undefined
}

export function discoveryOf(needs: RunAnswerNeeds, run: Source, protocol: ActionProtocol): MjActionDiscovery {
  const { body, imagining } = run.details
  const head = { ok: true, protocol, appId: body.appId, observedAt: isoTime(needs.now()) } as const
  const resultDigest = digestOf(needs, run)
  const reasonCode = reasonAgainst(needs, run, protocol)
  if (reasonCode) {
    // The unavailable form keeps the same fields as the available one, empty or null, so a client
    // finds them in both.
    const nothing = { expiresAt: null, revision: null, sourceSnapshot: null, actions: [] }
    return { ...head, source: { taskId: run.id, resultDigest }, availability: 'unavailable', reasonCode, ...nothing }
  }
  // From here on the run has succeeded and has an imagining, because reasonAgainst found nothing.
  // The non-null assertions below rely on that.
  const source = { taskId: run.id, resultDigest: resultDigest! }
  const expiresAt = isoTime(resultExpiry(run))
  const sourceSnapshot: MjSourceSnapshot = {
    protocol: snapshotProtocolOf(protocol),
    ...source,
    modelId: body.modelId,
    specId: body.specId,
    modelVersion: MODEL_VERSION,
    ...imagining!,
    resultExpiresAt: expiresAt,
    ...(protocol === PROTOCOL_V4 && { actionExpiresAt: expiresAt }),
    outputs: run.assetIds.map((assetId, index) => ({
      role: 'candidate',
      index,
      assetId,
      sha256: needs.assets.byId(assetId)!.sha256,
    })),
  }
  const actions = ACTIONS.map((action) => descriptorOf(offerOf(run), imagining!, protocol, action))
  const offered: Omit<AvailableDiscovery, 'revision'> = {
    ...head,
    source,
    availability: 'available',
    reasonCode: null,
    expiresAt,
    sourceSnapshot,
    actions,
  }
  // The revision is computed from all the other fields, so it has to be added last.
  return { ...offered, revision: revision(offered) }
}

function contextOf({ actionContext }: RequestBody) {
  assertContext(actionContext)
  return actionContext
}

/** The offer that the body of a follow-up action names, as its source's discovery has it now. */
export function findAction(needs: RunsNeeds, accountId: string, body: RequestBody): ProfileOffer {
  // Passing the body along gives a refusal the clientRunId of the request.
  const context = checked(() => contextOf(body), body)
  const source = needs.runner.forProtocol<Source['details']>(PROTOCOL).find(accountId, context.source.taskId)
  const discovery = source && discoveryOf(needs, source, context.protocol)
  // Tested before the general case, which would otherwise hide it: an expired discovery is
  // unavailable as well.
  if (discovery?.reasonCode === 'SOURCE_EXPIRED') throw new RunRefusal('MJ_ACTION_SOURCE_EXPIRED', body)
  if (!source || discovery?.availability !== 'available') throw new RunRefusal('MJ_ACTION_UNAVAILABLE', body)
  if (context.discoveryRevision !== discovery.revision || context.source.resultDigest !== discovery.source.resultDigest)
    throw new RunRefusal('MJ_ACTION_DISCOVERY_STALE', body)
  // An available discovery describes every entry of ACTIONS, so the search finds any action from
  // that list.
  const { profile } = discovery.actions.find(({ action }) => action === context.action)!
  const inherited = source.details.imagining!
  // Only the replace mode takes the prompt from the body. Resolution and parameters come from the
  // source either way.
  const imagining = context.promptMode === 'replace' ? { ...inherited, prompt: body.input.prompt } : inherited
  return { ...offerOf(source), profile, imagining }
}
