/*
 * Recognises Midjourney models and prepares the specs offered for their first image generation.
 * Input profiles with image controls are the preferred source, narrowed to the line in use. When
 * they yield no spec with a named resolution, a single standard grid spec is built from what the
 * model does provide, so the resulting list has at least one entry.
 */
import type { CloudModelLine } from '#shared/models/cloud/model-binding.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { isFiniteNumber } from '#shared/kit/values.ts'
import { normalizeGenerationInputHints } from '#shared/models/inputs/input-hints.ts'
import { IMAGE_PROTOCOL_V1, namesResolution, ratiosFor } from '#shared/models/midjourney/image-controls.ts'
import { isMidjourneyGridImageItem, MIDJOURNEY_GRID_SPEC_ID } from '#shared/models/midjourney/image-semantics.ts'
import type { PageCatalogModel } from './page-catalog.ts'
import { specText } from './spec-texts.ts'

/**
 * Matches RoutedCatalogModel by shape. That type lives in routed-model.ts, which imports this
 * module, so using it here would tie the two files in a circle.
 */
type ModelOnLine = PageCatalogModel & { readonly activeLine?: CloudModelLine | null }

const STANDARD_SPEC_WORDS = /imagine|标准四宫格|標準四宮格|四候选|四候選|four[-_\s]?grid/

/** A model with profiles says so by their marks; one without is known by the words that describe it. */
export function isMidjourneyModel(model: PageCatalogModel): boolean {
  const hints = normalizeGenerationInputHints(model.generationInputHints)
  if (hints) return hints.profiles.some((profile) => profile.imageControls)
  const { allowedTaskTypes, specs, capabilityProfile } = model
  // An empty list of task types says nothing against images, so the words still get to decide.
  const makesImages = allowedTaskTypes.length === 0 || allowedTaskTypes.some((type) => type.includes('image.'))
  return makesImages && isMidjourneyGridImageItem({ capability: 'image', specs, capabilityProfile })
}

export function fallbackMidjourneyImagineSpec({ specs }: ModelOnLine): CloudModelSpec {
  // An exact id wins over descriptive words. If neither is found, the values below fall back to
  // fixed ones.
  const standard =
    specs.find(({ id }) => id.toLowerCase() === MIDJOURNEY_GRID_SPEC_ID) ??
    specs.find((spec) => STANDARD_SPEC_WORDS.test(specText(spec)))
  const ratios = standard?.supportedAspectRatios
  return {
    billingMode: standard?.billingMode || 'fixed',
    description: standard?.description || 'MJ Imagine 初始生成，返回四候选结果。',
    id: MIDJOURNEY_GRID_SPEC_ID,
    label: '1K',
    salePoints: [standard?.salePoints, specs[0]?.salePoints].find(isFiniteNumber) ?? 0,
    supportedAspectRatios: ratios?.length ? ratios : [...ratiosFor(IMAGE_PROTOCOL_V1)],
  }
}

export function midjourneyImagineSpecs(model: ModelOnLine): CloudModelSpec[] {
  // A line matters only when the user may choose one. In other cases the id is null, which selects
  // the profiles that belong to no line.
  const lineId = (model.routingMode === 'user_select' && (model.activeLine?.id || model.defaultLineId)) || null
  const allProfiles = normalizeGenerationInputHints(model.generationInputHints)?.profiles ?? []
  const profiles = allProfiles.filter((profile) => profile.imageControls && profile.lineId === lineId)
  const withResolution = profiles.filter((profile) => namesResolution(profile.imageControls?.protocol))
  const specs = model.specs
    .filter((spec) => profiles.some(({ specId }) => specId === spec.id))
    .map((spec) => ({
      ...spec,
      label: withResolution.find(({ specId }) => specId === spec.id)?.imageControls?.resolution ?? spec.label,
    }))
  // At least one profile has to name a resolution; otherwise the matching specs are dropped in
  // favour of the single fallback.
  return withResolution.length > 0 && specs.length > 0 ? specs : [fallbackMidjourneyImagineSpec(model)]
}
