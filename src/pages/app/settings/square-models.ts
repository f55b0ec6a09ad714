/*
 * Turns the model settings and the cloud catalog into the groups of the model square, one for each
 * kind of generation. The settings decide which models are offered; each model is then resolved
 * through its lines into specs with a price text. The catalog contributes only the protocol that
 * can mark a model as unavailable, so the groups can be built before it has loaded.
 */
import { isStillOffered, preferredModel, preferredRoute } from '#shared/canvas/nodes/model-options.ts'
import type { CloudModelCatalog } from '#shared/models/cloud/model-catalog.ts'
import { modelSettingsForCloudRuntime } from '#shared/models/cloud/model-choice.ts'
import { KINDS, type GenerationKind } from '#shared/models/cloud/model-preferences.ts'
import { resolveModelRouteSelection, sortedPublicModelLines } from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { listPageCatalogModels, type PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { viewModelThroughRoute } from '#shared/generation/catalog/routed-model.ts'
import { imageSpecsOf } from '#shared/generation/selection/image-selection.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { manualNodePreferenceScope, readManualNodePreference } from '#shared/settings/manual-node-preferences.ts'
import type { SquareLine, SquareModel, SquareModelChoice, SquareModelGroup } from '#shared/bridge/squares.ts'
import { unique } from '#shared/kit/values.ts'
import { formatPoints } from '../state/account-texts.ts'
import { poolItemIdOf } from '../state/model-catalog.ts'

export type ModelSettings = Pick<PublicDesktopSettings, 'model' | 'cloud' | 'manualNodePreferences'>

/** References may have rates of their own. Without a rate, a metered run still costs its `salePoints`. */
function describeRate(salePoints: number, unit: string, rate = 0, referenceRates: (number | undefined)[] = []): string {
  if (rate === 0) return `${formatPoints(salePoints)} 点起`
  // A missing reference rate counts as the base rate. Rate 5 with references 8 and undefined gives
  // 5, 8, 5, so the range runs from 5 to 8. Equal ends collapse into one figure, and this is
  // decided after formatting.
  const rates = [rate, ...referenceRates.map((each) => each ?? rate)]
  const range = unique([Math.min(...rates), Math.max(...rates)].map(formatPoints)).join('–')
  return `${range} 点 / ${unit}`
}

function describePrice(spec: CloudModelSpec): string {
  const { billingMode, salePoints, referenceDurationPoints, videoReferenceDurationPoints } = spec
  if (billingMode === 'duration')
    return describeRate(salePoints, '秒', spec.durationPoints, [referenceDurationPoints, videoReferenceDurationPoints])
  if (billingMode === 'character') return describeRate(salePoints, '千字', spec.characterPoints)
  // Token billing names no figure, and a mode not handled above is priced per run.
  return billingMode === 'token' ? '按用量计费' : `${formatPoints(salePoints)} 点 / 次`
}

function linesOf(kind: GenerationKind, model: PageCatalogModel): SquareLine[] {
  // The single undefined stands for a model whose line is not the user's to choose. It takes the
  // same steps once and yields a line without id or name.
  const lines = model.routingMode === 'user_select' ? sortedPublicModelLines(model) : [undefined]
  return lines.flatMap((line) => {
    const routed = viewModelThroughRoute(model, resolveModelRouteSelection(model, { lineId: line?.id }))
    const offered = kind === 'image' ? imageSpecsOf(routed) : routed.specs
    const specs = offered.map((spec) => ({ id: spec.id, label: spec.label, price: describePrice(spec) }))
    // A line without specs is dropped, so an empty result means that the model has nothing to
    // choose from.
    return specs.length > 0 ? [{ id: line?.id, name: line?.name, specs }] : []
  })
}

function squareModelOf(kind: GenerationKind, model: PageCatalogModel, catalog?: CloudModelCatalog): SquareModel {
  const { id, title, note: description, badges, nodeVisible } = model
  const lines = linesOf(kind, model)
  // Without a catalog, or for a model it does not list, this is undefined and the lines alone
  // decide on availability.
  const protocol = catalog?.models.find((listed) => poolItemIdOf(listed.id) === id)?.generationRun?.protocol
  const available = lines.length > 0 && protocol !== 'unavailable'
  // Only an explicit false takes a model out of the node menu; an unset value counts as visible.
  return { id, title, description, badges, lines, available, inNodeMenu: nodeVisible !== false }
}

function defaultChoiceAmong(models: readonly PageCatalogModel[]): SquareModelChoice | undefined {
  const model = preferredModel(models)
  // The route is resolved before the model is checked, so both functions have to accept a missing
  // model.
  const { lineId, specId } = resolveModelRouteSelection(model, preferredRoute(model))
  return model && { modelId: model.id, lineId, specId }
}

/**
 * A missing `other` never matches, because no model id equals undefined; its line and spec are
 * then not read.
 */
const isSameChoice = (one: SquareModelChoice, other?: SquareModelChoice) =>
  one.modelId === other?.modelId && one.lineId === other.lineId && one.specId === other.specId

/** The models that this account's nodes can use, and what a new node of each kind starts with. */
export function listSquareModelGroups(
  { model: block, cloud, manualNodePreferences }: ModelSettings,
  catalog?: CloudModelCatalog,
): SquareModelGroup[] {
  const offered = modelSettingsForCloudRuntime(block, cloud)
  // `changeOfModelIntent` derives the scope in the same way when a new default clears these
  // selections. The two have to agree, or a cleared choice would still be listed here.
  const { selections } = readManualNodePreference(manualNodePreferences, manualNodePreferenceScope(cloud))
  return KINDS.map((kind) => {
    const models = listPageCatalogModels(offered, kind)
    const defaultChoice = defaultChoiceAmong(models)
    // Passed on only while it is still offered and differs from the default in model, line or
    // spec; otherwise it would be out of date or repeat the default.
    const last = selections[kind]
    return {
      kind,
      models: models.map((model) => squareModelOf(kind, model, catalog)),
      defaultChoice,
      lastChoice: last && isStillOffered(last, models) && !isSameChoice(last, defaultChoice) ? last : undefined,
    }
  }).filter(({ models }) => models.length > 0)
}
