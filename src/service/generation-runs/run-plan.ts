/*
 * Works out from a catalogue offer and a request body what a run makes, what it costs and what it
 * may cost at most. A caller finds the offer by profile name, then planRun checks the body,
 * collects the referenced assets, builds the work order, derives the usage from order and assets,
 * and prices that usage. A separate function prices the largest input that a profile admits,
 * without a request. Nothing is stored or charged here; references that are unavailable,
 * mismatched or too large end in a RunRefusal.
 */
import type { ImageProtocol, ImageResolution, ReferenceRule } from '#shared/models/inputs/input-profile.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { roles } from '#shared/models/protocols/run-v2/profile.ts'
import {
  match,
  namesProfile,
  type ProfileName,
  type RequestBody,
  type RequestInput,
} from '#shared/models/protocols/run-v2/request-body.ts'
import { codePointLength, finiteOr } from '#shared/kit/values.ts'
import type { Charge, MicroPoints } from '../accounts/billing.ts'
import type { Asset } from '../assets/assets.ts'
import { MODELS, type Offer, resolveOffer } from '../catalog/models.ts'
import { priceOf, type Usage } from '../catalog/prices.ts'
import { pictureSize, videoSize } from '../media/sizes.ts'
import { SAMPLE_TRANSCRIPT, secondsToSpeak, tokensIn } from '../media/texts.ts'
import type { WorkOrder } from '../media/work-orders.ts'
import { checked, type RunIdentity, RunRefusal } from './refusals.ts'

const TOKENS_PER_RECORDED_SECOND = 25
/** What a quote allows for the text that a model may write. */
const MAX_OUTPUT_TOKENS = 1000

export interface ProfileOffer extends Offer {
  readonly profile: RunInputProfile
  /**
   * When present, planRun takes the prompt from here and ignores the one in the body.
   */
  readonly imagining?: Imagining
}

/** What four candidates were made from. Every follow-up action inherits it. */
export interface Imagining extends Pick<RequestInput, 'prompt' | 'parameters'> {
  readonly imageProtocol: ImageProtocol
  readonly resolution: ImageResolution
  readonly referenceCount: number
}

export interface RunPlan extends ProfileOffer {
  readonly order: WorkOrder
  readonly charge: Charge
  /** Above the charge only where that depends on what the model writes. */
  readonly chargeLimit: MicroPoints
}

export function findProfile(
  name: ProfileName & { readonly capabilityRevision: string },
  run?: RunIdentity,
): ProfileOffer {
  const profile = MODELS.flatMap((model) => model.inputProfiles ?? []).find((offer) => namesProfile(name, offer))
  // An unknown profile and an outdated revision end in the same refusal, because the revision of
  // an undefined profile equals no string. Past this line the profile is known to exist.
  if (profile?.capabilityRevision !== name.capabilityRevision) throw new RunRefusal('GENERATION_CAPABILITY_STALE', run)
  const { modelId, specId, selection } = profile
  // In auto mode no line is named, which leaves the choice to resolveOffer.
  return {
    ...resolveOffer({ modelId, specId, lineId: selection.mode === 'auto' ? undefined : selection.lineId }),
    profile,
  }
}

/**
 * Limits are inclusive. A fact that the asset lacks counts as 0 and a limit that the rule lacks as
 * Infinity, so neither causes a refusal. A picture of 1920 by 1080 has 2,073,600 pixels and passes
 * a maxPixels of exactly that.
 */
function fitsRule({ sizeBytes, durationMs = 0, width = 0, height = 0 }: Asset, rule: ReferenceRule): boolean {
  return (
    sizeBytes <= rule.maxBytes &&
    durationMs <= (rule.maxDurationMs ?? Infinity) &&
    width * height <= (rule.maxPixels ?? Infinity)
  )
}

function referencedAssets(
  body: RequestBody,
  profile: RunInputProfile,
  find: (id: string) => Asset | undefined,
): Asset[] {
  const found = body.input.references.map(({ assetId, sha256, role }) => {
    const asset = find(assetId)
    const rule = profile.referenceRules.find((each) => each.role === role)
    if (!asset) throw new RunRefusal('GENERATION_REFERENCE_UNAVAILABLE', body)
    // A role without a rule also fails here, through the optional chaining, so fitsRule below can
    // rely on having one. The hash ties the request to the exact content the client meant, not
    // just to an id.
    if (asset.sha256 !== sha256 || !rule?.mimeTypes.includes(asset.mimeType))
      throw new RunRefusal('GENERATION_REFERENCE_MISMATCH', body)
    if (!fitsRule(asset, rule)) throw new RunRefusal('GENERATION_INPUT_LIMIT_EXCEEDED', body)
    return asset
  })
  // An asset that is referenced twice counts twice towards the total.
  const totalBytes = found.reduce((sum, asset) => sum + asset.sizeBytes, 0)
  if (totalBytes > profile.inputLimits.maxTotalBytes) throw new RunRefusal('GENERATION_INPUT_LIMIT_EXCEEDED', body)
  return found
}

/**
 * The first entry of the result profile decides the kind and, for pictures, the count. Expects a
 * body that has passed match, since parameters are converted with String and Number without
 * further checks, and a spec with a side for pictures and videos.
 */
function orderFor({ prompt, parameters }: RequestInput, { profile, spec }: ProfileOffer, seed: string): WorkOrder {
  const { aspectRatio, durationSeconds, audioEnabled, format, speed } = parameters
  const { kind, min: count } = profile.resultProfile[0]!
  if (kind === 'text') return { kind, text: SAMPLE_TRANSCRIPT }
  if (kind === 'image')
    return { kind, ...pictureSize(String(aspectRatio), spec.side!), prompt, seed, format: 'png', count }
  if (kind === 'video') {
    return {
      kind,
      ...videoSize(String(aspectRatio), spec.side!),
      prompt,
      seed,
      seconds: Number(durationSeconds),
      withSound: audioEnabled === true,
    }
  }
  // Sound is what remains. Without a usable duration its length follows from the prompt and the
  // speaking speed, which defaults to 1. A format other than wav becomes mp3.
  const seconds = finiteOr(durationSeconds, secondsToSpeak(prompt, finiteOr(speed, 1)))
  return { kind, seed, format: format === 'wav' ? 'wav' : 'mp3', seconds }
}

/**
 * A text order is measured by the length of the first asset: 2500 ms are 2.5 s, and 2.5 × 25 =
 * 62.5 rounds up to 63 input tokens. Without an asset both are 0. Other orders are measured by
 * seconds, prompt length and the kinds of the references.
 */
function usageOf({ prompt }: RequestInput, order: WorkOrder, assets: readonly Asset[]): Usage {
  if (order.kind === 'text') {
    const seconds = (assets[0]?.durationMs ?? 0) / 1000
    return { seconds, inputTokens: Math.ceil(seconds * TOKENS_PER_RECORDED_SECOND), outputTokens: tokensIn(order.text) }
  }
  const referenceKinds = assets.map(({ kind }) => kind)
  // Picture orders have no seconds and count as 0. Spaces around the prompt are not counted.
  return { seconds: 'seconds' in order ? order.seconds : 0, characters: codePointLength(prompt.trim()), referenceKinds }
}

/** The price of the costliest request that a profile admits. */
export function highestPrice({
  spec,
  profile: { parameterSchema, referenceRules, inputLimits },
}: ProfileOffer): MicroPoints {
  const { durationSeconds } = parameterSchema
  const recordedSeconds = referenceRules.map(({ maxDurationMs }) => (maxDurationMs ?? 0) / 1000)
  // The leading 0 keeps the maximum from being -Infinity when the list is empty. Listed durations
  // take precedence over reference lengths: values 5 and 10 give 10, whatever the recordings may
  // last.
  const seconds = Math.max(
    0,
    ...(durationSeconds?.type === 'enum' ? durationSeconds.values.map(Number) : recordedSeconds),
  )
  // Without a character limit the byte limit serves instead; it can't be too low, as a character
  // takes at least one byte in UTF-8.
  return priceOf(spec, {
    seconds,
    characters: inputLimits.promptCharacters?.max ?? inputLimits.maxPromptUtf8Bytes,
    inputTokens: Math.ceil(seconds * TOKENS_PER_RECORDED_SECOND),
    outputTokens: MAX_OUTPUT_TOKENS,
    referenceKinds: referenceRules.map(({ role }) => roles[role]),
  })
}

/**
 * Yields undefined for a profile without a picture resolution, so its plans carry no imagining. Of
 * the references just their number is kept.
 */
function imaginingOf({ imageControls }: RunInputProfile, input: RequestInput): Imagining | undefined {
  if (!imageControls?.resolution) return undefined
  const { protocol: imageProtocol, resolution } = imageControls
  const { prompt, parameters, references } = input
  return { imageProtocol, resolution, prompt, parameters, referenceCount: references.length }
}

/** Checks a body against its offer and says what it makes and costs. Quote and create share it. */
export function planRun(
  offer: ProfileOffer,
  body: RequestBody,
  findAsset: (id: string) => Asset | undefined,
  seed: string,
): RunPlan {
  const { model, spec, profile } = offer
  // Must come first: the steps below read parameters and references as if they fit the profile.
  checked(() => match(body, profile, profile.capabilityRevision), body)
  const referenced = referencedAssets(body, profile, findAsset)
  // An inherited imagining wins over the body, so a follow-up action is ordered and priced with
  // the original prompt. The other inputs still come from the body.
  const imagining = offer.imagining ?? imaginingOf(profile, body.input)
  const input = { ...body.input, prompt: imagining?.prompt ?? body.input.prompt }
  const order = orderFor(input, offer, seed)
  const usage = usageOf(input, order, referenced)
  const charge: Charge = {
    cost: priceOf(spec, usage),
    billingMode: spec.billingMode,
    capability: model.capability,
    model: model.title,
    specId: spec.id,
    taskType: `content-node.${profile.operation}`,
    prompt: input.prompt,
    ...(spec.billingMode === 'token' && { inputTokens: usage.inputTokens, outputTokens: usage.outputTokens }),
  }
  // Prices the same usage again with the output tokens set to the allowance: 120 written tokens
  // are charged as 120, while the limit counts 1000.
  const chargeLimit = priceOf(spec, { ...usage, outputTokens: MAX_OUTPUT_TOKENS })
  return { ...offer, imagining, order, charge, chargeLimit }
}
