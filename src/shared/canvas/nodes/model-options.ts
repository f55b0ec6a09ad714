import {
  resolveModelRouteSelection,
  type ModelRouteSelection,
  type RouteChoice,
  type RoutedModel,
} from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { ADAPTIVE_ASPECT_RATIO } from '../constants.ts'
import type { MediaKind } from '../types.ts'
import { CONTENT_KIND_LABELS } from './display-names.ts'

/** What the document model reads of a model that is offered for image, video or audio nodes. */
export interface NodeModelOption extends RoutedModel {
  readonly id: string
  readonly isDefault?: boolean
  /** False for a model that the user has taken out of the nodes' menus. */
  readonly nodeVisible?: boolean
  readonly chosenRoute?: RouteChoice
  readonly capabilityProfile?: UnknownRecord
}

export const DEFAULT_ASPECT_RATIOS = Object.freeze({
  image: ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'],
  video: ['16:9', '9:16', '1:1'],
} as const)
export const DEFAULT_DURATION_IDS = ['5s', '10s'] as const

export function preferredModel<Model extends NodeModelOption>(options: readonly Model[]): Model | undefined {
  const visible = options.filter((model) => model.nodeVisible !== false)
  return visible.find((model) => model.isDefault) ?? visible[0]
}

/** The user's line and spec for a model while it offers both; else nothing, which leaves them to the catalogue. */
export function preferredRoute(model: NodeModelOption | undefined): RouteChoice {
  const choice = model?.chosenRoute ?? {}
  const { available, lineId } = resolveModelRouteSelection(model, choice)
  return available && (choice.lineId ?? lineId) === lineId ? choice : {}
}

/** Whether a new node can start with a choice that was made in an earlier one. */
export function isStillOffered(
  selection: RouteChoice & { readonly modelId: string },
  options: readonly NodeModelOption[],
): boolean {
  const model = options.find(({ id, nodeVisible }) => id === selection.modelId && nodeVisible !== false)
  const route = model && resolveModelRouteSelection(model, selection, 'existing')
  return route?.available === true && route.specId === selection.specId
}

export const missingModelText = (kind: MediaKind): string =>
  `请先在设置的模型页选择可用的${CONTENT_KIND_LABELS[kind]}模型。`

export const specOfRoute = (route: ModelRouteSelection): CloudModelSpec | undefined =>
  route.specs.find(({ id }) => id === route.specId)

/** The spec that a node's saved choice names. */
export function specOfNode(
  options: readonly NodeModelOption[],
  choice: RouteChoice & { readonly modelId: string },
): CloudModelSpec | undefined {
  const model = options.find(({ id }) => id === choice.modelId)
  return specOfRoute(resolveModelRouteSelection(model, choice, 'existing'))
}

export function aspectRatioOptions(kind: 'image' | 'video', spec: CloudModelSpec | undefined): readonly string[] {
  return spec?.supportedAspectRatios?.length ? spec.supportedAspectRatios : DEFAULT_ASPECT_RATIOS[kind]
}

export function durationOptions(spec: CloudModelSpec | undefined): readonly string[] {
  return spec?.durationOptions?.length ? spec.durationOptions.map((seconds) => `${seconds}s`) : DEFAULT_DURATION_IDS
}

export function pickOffered(options: readonly string[], wanted: string): string {
  return options.includes(wanted) ? wanted : (options[0] ?? wanted)
}

export const specSupportsAudio = (spec: CloudModelSpec | undefined): boolean =>
  spec?.audioSupported === true || spec?.audioEnabled === true

export const specSupportsAdaptiveRatio = (spec: CloudModelSpec | undefined): boolean =>
  spec?.supportedAspectRatios?.includes(ADAPTIVE_ASPECT_RATIO) ?? false

export function modelHasFeature(model: NodeModelOption | undefined, feature: string): boolean {
  return asList(model?.capabilityProfile?.features).some((entry) => (asRecord(entry).id ?? entry) === feature)
}
