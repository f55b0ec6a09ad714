import { finiteOr, trimmedText } from '#shared/kit/values.ts'
import { normalizeModelRoutingMode, type CloudModelLine, type ModelRoutingMode } from './model-binding.ts'
import { firstOfEach, type CloudModelSpec } from './model-specs.ts'

/** A pool item's binding in the main process, a catalogue model in the page. */
export interface RoutedModel {
  readonly routingMode?: string
  readonly specs?: readonly CloudModelSpec[]
  readonly lineOptions?: readonly CloudModelLine[]
  readonly defaultLineId?: string | null
  readonly defaultSpecId?: string | null
  readonly legacyDefaultSpecId?: string | null
}

export interface RouteChoice {
  readonly lineId?: string | null
  readonly specId?: string | null
}

/** `new`: a choice being made now. `existing`: the saved choice of a node. */
export type RouteIntent = 'new' | 'existing'

export interface ModelRouteSelection {
  readonly available: boolean
  readonly line: CloudModelLine | null
  readonly lineId?: string
  readonly routingMode: ModelRoutingMode
  /** Empty when no spec was chosen. */
  readonly specId: string
  readonly specs: readonly CloudModelSpec[]
}

export function sortedPublicModelLines(model: RoutedModel | null | undefined): CloudModelLine[] {
  const orderOf = (line: CloudModelLine) => finiteOr(line.sortOrder, Number.MAX_SAFE_INTEGER)
  const named = (model?.lineOptions ?? []).filter((line) => trimmedText(line.name) !== '')
  return firstOfEach(named, (line) => trimmedText(line.id)).sort((a, b) => orderOf(a) - orderOf(b))
}

const withId = <Entry extends { readonly id: string }>(entries: readonly Entry[], id: unknown) =>
  entries.find((entry) => entry.id === trimmedText(id))

/** Such a model never falls back to another spec than the one asked for. */
export const hasExplicitDefaults = (model: RoutedModel): boolean => Object.hasOwn(model, 'legacyDefaultSpecId')

function chooseLine(model: RoutedModel, requestedId: unknown): CloudModelLine | null {
  const lines = sortedPublicModelLines(model)
  const named = withId(lines, requestedId) ?? withId(lines, model.defaultLineId)
  return named ?? lines.find((line) => line.isDefault === true) ?? lines[0] ?? null
}

function chooseSpec(model: RoutedModel, specs: readonly CloudModelSpec[], requestedId: unknown, intent: RouteIntent) {
  if (!hasExplicitDefaults(model)) return withId(specs, requestedId) ?? withId(specs, model.defaultSpecId) ?? specs[0]
  const fallbackId = intent === 'existing' ? model.legacyDefaultSpecId : model.defaultSpecId
  return withId(specs, trimmedText(requestedId) || fallbackId)
}

/** A line or spec that the model lacks moves to the default; a caller that must refuse it compares the ids itself. */
export function resolveModelRouteSelection(
  routedModel: RoutedModel | null | undefined,
  choice: RouteChoice = {},
  intent: RouteIntent = 'new',
): ModelRouteSelection {
  const model = routedModel ?? {}
  const routingMode = normalizeModelRoutingMode(model.routingMode)
  const line = routingMode === 'user_select' ? chooseLine(model, choice.lineId) : null
  const offered = routingMode === 'auto' ? model.specs : line?.specs
  const specs = (offered ?? []).filter((spec) => trimmedText(spec.id) !== '')
  const spec = chooseSpec(model, specs, choice.specId, intent)
  const available = spec !== undefined || (routingMode === 'auto' && !hasExplicitDefaults(model))
  return { available, line, ...(line && { lineId: line.id }), routingMode, specId: spec?.id ?? '', specs }
}
