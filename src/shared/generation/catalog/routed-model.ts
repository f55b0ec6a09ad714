/*
 * Narrows a catalog model to one route and finds the spec to use for a wanted id. Lookups trim the
 * wanted id and pass over specs with blank ids. Models with explicit defaults get no substitute
 * for an unknown id, while others fall back to their default or first spec.
 */
import type { CloudModelLine } from '#shared/models/cloud/model-binding.ts'
import { hasExplicitDefaults, type ModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { isMidjourneyModel, midjourneyImagineSpecs } from './midjourney-specs.ts'
import type { PageCatalogModel } from './page-catalog.ts'

/** A model with the specs of one line, and the route's spec as its default. */
export interface RoutedCatalogModel extends PageCatalogModel {
  readonly activeLine?: CloudModelLine | null
}

/**
 * Returns a shallow copy, so the catalog's own model keeps its full list of specs. An empty spec
 * id becomes null.
 */
export function viewModelThroughRoute(model: PageCatalogModel, route: ModelRouteSelection): RoutedCatalogModel {
  return { ...model, activeLine: route.line, specs: route.specs, defaultSpecId: route.specId || null }
}

export const namedSpecs = (model: PageCatalogModel): CloudModelSpec[] => model.specs.filter(({ id }) => id.trim())

export const specWithId = (specs: readonly CloudModelSpec[], specId: unknown): CloudModelSpec | undefined =>
  specs.find(({ id }) => id === trimmedText(specId))

/**
 * The first spec is a guess, which is made only for a model without explicit defaults.
 */
export function defaultSpecOf(model: PageCatalogModel): CloudModelSpec | undefined {
  const specs = namedSpecs(model)
  return specWithId(specs, model.defaultSpecId) ?? (hasExplicitDefaults(model) ? undefined : specs[0])
}

export function findRoutedModelSpec(model: RoutedCatalogModel, specId: string | undefined): CloudModelSpec | null {
  // The model's default stands in only when no id is asked for, not when the asked id is unknown.
  const wantedId = trimmedText(specId) || trimmedText(model.defaultSpecId)
  if (isMidjourneyModel(model)) {
    const specs = midjourneyImagineSpecs(model)
    // The imagine specs replace the model's own here. An unknown id gives null; the first spec is
    // taken only when nothing is wanted.
    return (wantedId ? specWithId(specs, wantedId) : specs[0]) ?? null
  }
  return specWithId(namedSpecs(model), wantedId) ?? (hasExplicitDefaults(model) ? null : (defaultSpecOf(model) ?? null))
}

/**
 * Unlike findRoutedModelSpec, an empty selection on a model with explicit defaults is resolved
 * through the legacy default, not the current one.
 */
export function findSelectedSpec(model: PageCatalogModel | null | undefined, specId?: string): CloudModelSpec | null {
  if (!model) return null
  const specs = namedSpecs(model)
  if (hasExplicitDefaults(model)) return specWithId(specs, trimmedText(specId) || model.legacyDefaultSpecId) ?? null
  return specWithId(specs, specId) ?? defaultSpecOf(model) ?? null
}
