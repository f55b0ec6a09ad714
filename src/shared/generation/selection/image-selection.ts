/*
 * Resolves a saved image choice into picker options, a runnable flag and the choice to store, and
 * defines the result shape shared with video. The route decides the model, the model's specs
 * decide the spec, and the spec and line together decide which aspect ratios are offered, so these
 * steps cannot be reordered. Ratios listed by input profiles take precedence over those of the
 * spec, which take precedence over the defaults. If anything is reported as unavailable, the
 * stored choice is returned as it was and nothing counts as runnable.
 */
import { DEFAULT_ASPECT_RATIOS } from '#shared/canvas/nodes/model-options.ts'
import type { ModelRoutingMode } from '#shared/models/cloud/model-binding.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { isMidjourneyModel, midjourneyImagineSpecs } from '../catalog/midjourney-specs.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { namedSpecs, specWithId, type RoutedCatalogModel } from '../catalog/routed-model.ts'
import { aspectRatioLabel } from '../catalog/spec-texts.ts'
import { normalizeGenerationInputHints } from '#shared/models/inputs/input-hints.ts'
import { MAX_REFERENCES } from '#shared/models/inputs/input-profile.ts'
import { profileAcceptsRoles } from '#shared/models/inputs/profile-matching.ts'
import { preferredProfiles } from '#shared/models/midjourney/image-controls.ts'
import {
  chooseRoute,
  isVisibilityManaged,
  modelPickerOption,
  offers,
  pickOptionValue,
  specOption,
  visibleModels,
  type ModelPickerOption,
  type SelectionOption,
  type StoredModelChoice,
} from './options.ts'
import { enumTextsOf, profilesOfSpec } from './profiles.ts'

/**
 * Both fields are required here; an empty string means nothing has been chosen and is never
 * reported as gone.
 */
export interface ImageSelection extends StoredModelChoice {
  readonly specId: string
  readonly aspectRatio: string
}

/** What a resolved image choice and a resolved video choice have in common. */
export interface PictureResolution<Selection> {
  readonly aspectOptions: readonly SelectionOption[]
  /**
   * For images this needs an available route, at least one spec and an empty message, so it can be
   * false while routeAvailable is true.
   */
  readonly hasRunnableSpec: boolean
  /** Empty while the stored choice can be honoured. */
  readonly selectionUnavailableMessage: string
  readonly lineOptions: readonly SelectionOption[]
  readonly modelOptions: readonly ModelPickerOption[]
  readonly routeAvailable: boolean
  readonly routingMode: ModelRoutingMode
  readonly selectedModel: RoutedCatalogModel | null
  /** The choice to store. */
  readonly selection: Selection
  readonly specOptions: readonly SelectionOption[]
}

export type ImageResolution = PictureResolution<ImageSelection>

/**
 * Object.freeze is shallow, so the empty arrays inside are shared by the results that spread this
 * object and must not be pushed to.
 */
export const WITHOUT_MODEL = Object.freeze({
  hasRunnableSpec: false,
  lineOptions: [],
  routeAvailable: false,
  routingMode: 'auto',
  selectedModel: null,
  specOptions: [],
} as const)

/**
 * Display order for ratios that come from profiles. An unlisted ratio has index -1 and therefore
 * sorts ahead of 1:1.
 */
const RATIO_ORDER = ['1:1', '16:9', '9:16', '3:4', '4:3', '3:2', '2:3', '5:4', '4:5', '21:9']

export function imageSpecsOf(model: RoutedCatalogModel): CloudModelSpec[] {
  const specs = namedSpecs(model)
  // The midjourneyImagineSpecs list replaces the named specs only if there are some; a model
  // without named specs keeps an empty list.
  return specs.length > 0 && isMidjourneyModel(model) ? midjourneyImagineSpecs(model) : specs
}

function profileRatios(model: RoutedCatalogModel | null | undefined, specId: string, lineId?: string | null): string[] {
  const ratios = enumTextsOf(profilesOfSpec(model?.generationInputHints, specId, lineId), 'aspectRatio')
  return ratios.sort((a, b) => RATIO_ORDER.indexOf(a) - RATIO_ORDER.indexOf(b))
}

export function listImageAspectOptions(
  model?: RoutedCatalogModel | null,
  specId = '',
  lineId?: string | null,
): SelectionOption[] {
  const ofProfiles = profileRatios(model, specId, lineId)
  // A single profile ratio is enough to set aside the spec's list, because the profiles state what
  // a request may contain.
  if (ofProfiles.length > 0) return ofProfiles.map((value) => ({ value, label: value }))
  const spec = model ? specWithId(imageSpecsOf(model), specId) : undefined
  // Without a model the spec is undefined, so this list is empty and the image defaults are used.
  const ofSpec = unique(spec?.supportedAspectRatios ?? []).filter(Boolean)
  return (ofSpec.length > 0 ? ofSpec : DEFAULT_ASPECT_RATIOS.image).map((value) => ({
    value,
    label: aspectRatioLabel(value),
  }))
}

/** The most reference images for which exactly one profile fits; nothing for a model without hints. */
export function findUniqueImageReferenceCount(
  hints: unknown,
  specId: string,
  lineId?: string | null,
): number | undefined {
  // Undefined means that there are no usable hints to judge by, which differs from the 0 below:
  // hints exist, but no count singles out one profile.
  if (!normalizeGenerationInputHints(hints)) return undefined
  const profiles = profilesOfSpec(hints, specId, lineId).filter(({ operation }) => operation.startsWith('image.'))
  // Counting down makes the first hit the largest. With a profile that takes up to two pictures,
  // higher counts leave no candidate and 2 is returned.
  for (let count = MAX_REFERENCES; count > 0; count -= 1) {
    const roles = Array<string>(count).fill('image_reference')
    if (preferredProfiles(profiles.filter((profile) => profileAcceptsRoles(profile, roles))).length === 1) return count
  }
  return 0
}

function resolveWithoutModel(models: readonly PageCatalogModel[], stored: ImageSelection): ImageResolution {
  const aspectOptions = listImageAspectOptions()
  // Outside a managed catalogue the lost model and spec are cleared, while a ratio found among the
  // default options survives.
  const emptied = { aspectRatio: pickOptionValue(aspectOptions, stored.aspectRatio), modelId: '', specId: '' }
  return Object.freeze({
    ...WITHOUT_MODEL,
    aspectOptions,
    modelOptions: visibleModels(models).map(modelPickerOption),
    selection: isVisibilityManaged(models) ? stored : emptied,
    selectionUnavailableMessage: stored.modelId ? '原图片模型暂不可用，请重新选择。' : '',
  })
}

export function resolveImageNodeSelection(
  models: readonly PageCatalogModel[],
  stored: ImageSelection,
): ImageResolution {
  const chosen = chooseRoute(models, stored)
  if (!chosen) return resolveWithoutModel(models, stored)
  const { model, route, lineOptions } = chosen
  const specOptions = imageSpecsOf(model).map(specOption)
  const isSpecGone = isVisibilityManaged(models) && stored.specId !== '' && !offers(specOptions, stored.specId)
  // Under automatic routing the stored spec is checked against the options shown here, which may
  // differ from the model's named specs. Under user_select the route's spec is taken instead.
  const keepsStoredSpec = route.routingMode === 'auto' && offers(specOptions, stored.specId)
  // If the route's spec is not among the options either, the first option is used, or an empty id
  // when there are none.
  const specId = pickOptionValue(specOptions, keepsStoredSpec ? stored.specId : route.specId)
  const offered = listImageAspectOptions(model, specId, route.lineId)
  const { aspectRatio } = stored
  // A ratio is reported only where profiles list ratios. If profiles give 4:3, 1:1 and 2:1, a
  // stored 21:9 is kept and blocks the run; if the ratios come from the spec or the defaults, the
  // first of them quietly replaces 21:9.
  const isRatioGone =
    aspectRatio !== '' && !offers(offered, aspectRatio) && profileRatios(model, specId, route.lineId).length > 0
  // Added to the options as a disabled entry, so the picker can still show the stored ratio.
  const keptRatio = { value: aspectRatio, label: aspectRatio, disabled: true, meta: '当前模型不支持已保存的比例' }
  const message =
    (isSpecGone && '原图片规格暂不可用，请重新选择。') || (isRatioGone && '原图片比例暂不可用，请重新选择。') || ''
  // Used only when the message is empty; otherwise storing it would overwrite the very value the
  // user is told about.
  const selection = withoutAbsent({
    aspectRatio: pickOptionValue(offered, aspectRatio),
    lineId: route.lineId,
    modelId: model.id,
    specId,
  })
  return Object.freeze({
    aspectOptions: isRatioGone ? [...offered, keptRatio] : offered,
    hasRunnableSpec: route.available && specOptions.length > 0 && !message,
    selectionUnavailableMessage: message,
    lineOptions,
    modelOptions: visibleModels(models).map(modelPickerOption),
    routeAvailable: route.available,
    routingMode: route.routingMode,
    selectedModel: model,
    selection: message ? stored : selection,
    specOptions,
  })
}
