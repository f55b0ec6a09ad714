/*
 * Holds the option shapes and the first resolution step used for stored choices. chooseRoute finds
 * the stored model or a permitted fallback, resolves its route and returns the model as seen
 * through that route, along with the lines a user may pick. Whether a fallback is permitted hangs
 * on isVisibilityManaged, which callers also consult before they replace a stored value. The small
 * option helpers then compare or pick values by exact equality.
 */
import { preferredModel, preferredRoute } from '#shared/canvas/nodes/model-options.ts'
import {
  resolveModelRouteSelection,
  sortedPublicModelLines,
  type ModelRouteSelection,
  type RouteIntent,
} from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { viewModelThroughRoute, type RoutedCatalogModel } from '../catalog/routed-model.ts'
import { specSummaryText } from '../catalog/spec-texts.ts'

// What the three kinds share when a stored choice meets the present catalogue.

export interface SelectionOption {
  readonly value: string
  readonly label: string
  readonly disabled?: boolean
  readonly meta?: string
}

export interface ModelPickerOption extends SelectionOption {
  readonly badges: readonly string[]
}

export interface StoredModelChoice {
  readonly modelId: string
  readonly lineId?: string
  readonly specId?: string
}

/**
 * catalogModel is the entry as listed; model is that entry narrowed by route, so specs should be
 * read from model.
 */
export interface ChosenRoute {
  readonly catalogModel: PageCatalogModel
  readonly model: RoutedCatalogModel
  readonly route: ModelRouteSelection
  /** False when the stored model is gone and another stands in for it. */
  readonly isStoredModel: boolean
  readonly lineOptions: readonly SelectionOption[]
}

/** In such a catalogue a choice that is no longer offered is reported, never silently replaced. */
export const isVisibilityManaged = (models: readonly PageCatalogModel[]): boolean =>
  models.some(({ nodeVisible }) => nodeVisible !== undefined)

/**
 * An undefined flag counts as visible, so a catalogue without flags is shown whole.
 */
export const visibleModels = (models: readonly PageCatalogModel[]): PageCatalogModel[] =>
  models.filter(({ nodeVisible }) => nodeVisible !== false)

export const modelPickerOption = ({ id, title, badges }: PageCatalogModel): ModelPickerOption => ({
  value: id,
  label: title,
  badges,
})

export const specOption = (spec: CloudModelSpec): SelectionOption => ({
  value: spec.id,
  label: spec.label,
  meta: specSummaryText(spec),
})

export const offers = (options: readonly SelectionOption[], value: string | undefined): boolean =>
  options.some((option) => option.value === value)

/**
 * Falls back to the first option when the wanted value is missing, and to an empty string when the
 * list is empty. A disabled option is not skipped.
 */
export function pickOptionValue(options: readonly SelectionOption[], wanted: string | undefined): string {
  return (options.find(({ value }) => value === wanted) ?? options[0])?.value ?? ''
}

export function chooseRoute(
  models: readonly PageCatalogModel[],
  stored: StoredModelChoice,
  intent: RouteIntent = 'new',
): ChosenRoute | undefined {
  // Searches the full list, not visibleModels, so a node keeps resolving to its stored model after
  // that model is hidden.
  const storedModel = models.find(({ id }) => id === stored.modelId)
  // A blank id may fall back even in a managed catalogue, since there is no earlier choice to
  // lose.
  const mayFallBack = !stored.modelId.trim() || !isVisibilityManaged(models)
  const catalogModel = storedModel ?? (mayFallBack ? preferredModel(models) : undefined)
  if (!catalogModel) return undefined
  const route = resolveModelRouteSelection(catalogModel, storedModel ? stored : preferredRoute(catalogModel), intent)
  // Lines are listed only where the user picks them; with any other routing mode the list is
  // empty.
  const lines = route.routingMode === 'user_select' ? sortedPublicModelLines(catalogModel) : []
  return {
    catalogModel,
    model: viewModelThroughRoute(catalogModel, route),
    route,
    isStoredModel: storedModel !== undefined,
    lineOptions: lines.map(({ id, name }) => ({ value: id, label: name })),
  }
}
