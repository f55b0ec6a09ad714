/*
 * Reads spec rates out of a catalogue answer and works out the price to show for one model, spec
 * and set of references. `project` runs first and keeps the specs of each frozen model beside it
 * in a map; the price functions then take one entry of that map. A profile selects the spec in the
 * entry, the billing mode selects the rate, and references can raise it. An undefined price means
 * that no usable rate was found on that path.
 */
import type { CatalogProtocols } from '#shared/models/cloud/model-catalog.ts'
import type { PublicInputProfile } from '#shared/models/protocols/run-v2/profile.ts'
import { orNull } from '#shared/kit/records.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { RunRequest } from '../../records/references/types.ts'
import { freezeNegotiatedGenerationCatalogModel, type FrozenCatalogModel } from '../../records/run-v2/catalog-freeze.ts'
import { type DisplayPrice, estimate, isRate, type PriceEstimate, roundFixed } from './price-estimate.ts'

export const MAX_CATALOG_MODELS = 512

const MAX_SPECS = 64
const RATE_FIELDS = [
  'salePoints',
  'characterPoints',
  'durationPoints',
  'referenceDurationPoints',
  'videoReferenceDurationPoints',
  'inputTokenPoints',
  'outputTokenPoints',
] as const

interface SpecPrice extends Readonly<Partial<Record<(typeof RATE_FIELDS)[number], number>>> {
  readonly id: string
  readonly billingMode: string
}

export interface PricedModel {
  readonly model: FrozenCatalogModel
  readonly specs: readonly SpecPrice[]
  readonly lines: readonly { readonly id: string; readonly specs: readonly SpecPrice[] }[]
}

type References = readonly { readonly type: string }[]

/**
 * A list of more than 64 specs gives none at all, not the first 64, so the model stays known but
 * has no price. A field that fails `isRate` is left off the object, which makes undefined the one
 * sign of a missing rate further down.
 */
function specPrices(specs: unknown): SpecPrice[] {
  if (!Array.isArray(specs) || specs.length > MAX_SPECS) return []
  return specs.map(asRecord).map((spec) => ({
    id: asText(spec.id),
    billingMode: asText(spec.billingMode),
    ...Object.fromEntries(RATE_FIELDS.filter((field) => isRate(spec[field])).map((field) => [field, spec[field]])),
  }))
}

/** The models of a catalogue answer that speak the second run protocol; one that cannot be frozen has no price. */
export function project(payload: unknown, protocols: CatalogProtocols): ReadonlyMap<string, PricedModel> | undefined {
  const { models } = asRecord(payload)
  // Undefined says that the whole answer is unusable, while an empty `models` list gives an empty
  // map. 512 models pass, 513 do not.
  if (!Array.isArray(models) || models.length > MAX_CATALOG_MODELS) return undefined
  const { generationProfileProtocol: profiles, generationImageProtocol: images } = protocols
  const priced = new Map<string, PricedModel>()
  for (const entry of models.map(asRecord)) {
    const model = orNull(() => freezeNegotiatedGenerationCatalogModel(entry, payload, profiles, images))
    if (!model) continue
    const offered = model.routingMode === 'user_select' ? asList(entry.lineOptions).map(asRecord) : []
    const lines = offered.map((line) => ({ id: asText(line.id), specs: specPrices(line.specs) }))
    // Should an id occur twice, the later entry replaces the earlier one.
    priced.set(model.id, { model, specs: specPrices(entry.specs), lines })
  }
  return priced
}

/**
 * A profile that names a line is looked up in that line alone. If the line or its spec is missing
 * there is no price, even when the model's own specs hold the same id.
 */
function specOf(entry: PricedModel, { selection, specId }: PublicInputProfile): SpecPrice | undefined {
  const route = selection.mode === 'auto' ? entry : entry.lines.find(({ id }) => id === selection.lineId)
  return route?.specs.find(({ id }) => id === specId)
}

/**
 * With `durationPoints` 2, `referenceDurationPoints` 3 and no video rate, text alone costs 2 and
 * an image or video reference costs 3. Without the 3 they all cost 2. The base rate must exist, or
 * the reference rates are not looked at.
 */
function ratePerSecond(spec: SpecPrice, references: References, mode = 'text_to_video'): number | undefined {
  if (spec.durationPoints === undefined) return undefined
  const withReference = spec.referenceDurationPoints ?? spec.durationPoints
  if (references.some(({ type }) => type === 'video') || mode === 'video_reference' || mode === 'video_edit') {
    return spec.videoReferenceDurationPoints ?? withReference
  }
  return references.length > 0 || mode !== 'text_to_video' ? withReference : spec.durationPoints
}

export function specDisplayPrice(
  spec: SpecPrice,
  capability: string | undefined,
  references: References,
  videoInputMode?: string,
): DisplayPrice | undefined {
  const { billingMode, salePoints } = spec
  function perUnit(costPoints: number | undefined, unitLabel: DisplayPrice['unitLabel']): DisplayPrice | undefined {
    // A rate of 0 beside 5 sale points is shown as a minimum of 5, without a unit. A missing rate
    // does not get this treatment and gives no price.
    if (costPoints === 0 && salePoints) return { costPoints: salePoints, billingMode, quoteKind: 'minimum' }
    return costPoints === undefined ? undefined : { costPoints, billingMode, quoteKind: 'estimated', unitLabel }
  }
  if (billingMode === 'character') return perUnit(spec.characterPoints, '千字')
  // An empty mode must become undefined to get the default `text_to_video`; left as an empty
  // string it would count as another mode and take the reference rate.
  if (billingMode === 'duration') return perUnit(ratePerSecond(spec, references, videoInputMode || undefined), '秒')
  const costPoints = billingMode === 'fixed' && salePoints !== undefined ? roundFixed(salePoints) : undefined
  // A public video spec may stand for variants with and without sound.
  const quoteKind = capability === 'video' ? 'estimated' : 'exact'
  return costPoints === undefined ? undefined : { costPoints, billingMode, quoteKind }
}

export function displayPrice(
  entry: PricedModel,
  profile: PublicInputProfile,
  references: References = [],
  videoInputMode?: string,
): DisplayPrice | undefined {
  const spec = specOf(entry, profile)
  return spec && specDisplayPrice(spec, entry.model.capability, references, videoInputMode)
}

export function estimatePrice(
  entry: PricedModel,
  profile: PublicInputProfile,
  request: RunRequest,
): PriceEstimate | undefined {
  const price = displayPrice(entry, profile, request.referenceAssets, request.node.generationSettings?.videoInputMode)
  // The display price does not carry the sale points, so the spec is looked up a second time.
  return estimate(price, profile, request, specOf(entry, profile)?.salePoints)
}
