/*
 * Settles on which line, with which spec and in which aspect ratio a request runs. Line and spec
 * come from the shared selection, and in `user_select` mode a choice that cannot be met raises an
 * error. The route then carries an item whose binding holds the selected specs. The spec and ratio
 * functions read whatever item they are given, so the route has to be resolved first and its
 * `routedItem` passed on.
 */
import type { CloudModelBinding, ModelRoutingMode } from '#shared/models/cloud/model-binding.ts'
import {
  resolveModelRouteSelection,
  sortedPublicModelLines,
  type ModelRouteSelection,
} from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { isMidjourneyGridImageItem, midjourneyGridSpecId } from '#shared/models/midjourney/image-semantics.ts'
import { trimmedText, unique } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { referenceKind } from '../references/reference-facts.ts'
import {
  referencesOf,
  requestedAspectRatio,
  requestedSpecId,
  settingsOf,
  type BoundItem,
  type RuntimeItem,
  type RuntimeRequest,
} from '../runtime-request.ts'

// On which line, with which spec and in which ratio a request runs.

export interface CloudRuntimeRoute {
  readonly routingMode: ModelRoutingMode
  readonly line: { readonly id: string; readonly name: string } | null
  /** Empty when the service routes the task itself. */
  readonly lineId: string
  readonly specId: string
  readonly specs: readonly CloudModelSpec[]
  /** The item with the route's specs, and the chosen one as its default. */
  readonly routedItem: BoundItem
}

/**
 * Used when no spec of the item lists ratios of its own.
 */
const IMAGE_RATIOS = ['1:1', '3:4', '4:3', '9:16', '16:9']
const OTHER_RATIOS = [...IMAGE_RATIOS, '21:9']

function assertLineAsAsked(
  binding: CloudModelBinding,
  selection: ModelRouteSelection,
  lineId: string,
  specId: string,
): void {
  // Tests the asked id against the binding, so an unknown line is reported even if the selection
  // came back with some line. The order of the four checks decides the message: line unknown, no
  // line, spec unsupported, no spec. An empty id means no wish and skips its check.
  if (lineId && !sortedPublicModelLines(binding).some(({ id }) => id === lineId)) {
    throw cloudFailure('MODEL_LINE_NOT_FOUND', '所选线路已停用或不存在，请刷新模型目录后重新选择。')
  }
  if (!selection.line)
    throw cloudFailure('MODEL_LINE_NOT_AVAILABLE', '当前模型暂时没有可用线路，请刷新模型目录后重新选择。')
  if (specId && !selection.specs.some(({ id }) => id === specId)) {
    throw cloudFailure('MODEL_LINE_SPEC_NOT_AVAILABLE', '所选线路不支持当前规格，请重新选择规格。')
  }
  if (!selection.specId)
    throw cloudFailure('MODEL_LINE_SPEC_NOT_AVAILABLE', '所选线路暂时没有可用规格，请刷新模型目录后重新选择。')
}

export function resolveCloudRuntimeRoute(item: BoundItem, request: RuntimeRequest): CloudRuntimeRoute {
  const binding = item.cloud
  const asked = { lineId: trimmedText(settingsOf(request).lineId), specId: requestedSpecId(request) }
  const selection = resolveModelRouteSelection(binding, asked)
  const { routingMode, line, specs } = selection
  if (routingMode === 'user_select') assertLineAsAsked(binding, selection, asked.lineId, asked.specId)
  // Falls back to the binding's own default when the selection names no spec.
  const defaultSpecId = selection.specId || trimmedText(binding.defaultSpecId)
  // If the selection has no spec and the user asked for `hd`, `specId` is `hd` while the routed
  // item keeps the binding's default. The item and its binding are copied, so the configured item
  // stays unchanged.
  return {
    routingMode,
    line: line && { id: line.id, name: line.name },
    lineId: line?.id ?? '',
    specId: selection.specId || asked.specId || defaultSpecId,
    specs,
    routedItem: { ...item, cloud: { ...binding, specs, defaultSpecId } },
  }
}

/** Without the item, a grid model is not told from others. */
export function runtimeSpecId(binding: CloudModelBinding, request: RuntimeRequest, item?: RuntimeItem): string {
  // A grid model has one fixed spec, whatever the request or the binding says.
  if (isMidjourneyGridImageItem(item)) return midjourneyGridSpecId()
  const specIds = binding.specs.map(({ id }) => id).filter(Boolean)
  const wishes = [requestedSpecId(request), trimmedText(binding.defaultSpecId), ...specIds]
  // Takes the first wish that the binding lists: with specs `a` and `b`, default `c` and a request
  // for `d`, the result is `a`. A binding without specs has nothing to check against, so the first
  // wish that is not empty is accepted as it stands.
  return wishes.find((id) => (specIds.length > 0 ? specIds.includes(id) : id !== '')) ?? ''
}

function supportedRuntimeAspectRatios({ capability, cloud }: RuntimeItem, request: RuntimeRequest): string[] {
  const specs = cloud?.specs ?? []
  const chosen =
    specs.find(({ id }) => id === requestedSpecId(request)) ?? specs.find(({ id }) => id === cloud?.defaultSpecId)
  // A chosen spec without ratios does not mean that none are allowed; the ratios of all specs are
  // pooled instead.
  const listing = chosen?.supportedAspectRatios?.length ? [chosen] : specs
  const ratios = unique(listing.flatMap((spec) => spec.supportedAspectRatios ?? []).map(trimmedText)).filter(Boolean)
  if (ratios.length > 0) return ratios
  return capability === 'image' ? IMAGE_RATIOS : OTHER_RATIOS
}

export function runtimeAspectRatio(item: RuntimeItem, request: RuntimeRequest): string | undefined {
  if (item.capability !== 'image' && item.capability !== 'video') return undefined
  const settings = settingsOf(request)
  const ratio = requestedAspectRatio(settings)
  const hasPictureToFollow =
    settings.videoInputMode === 'first_last_frame' || referencesOf(request).map(referenceKind).includes('image')
  // An adaptive ratio follows a picture, so without one it is dropped. With one it must still be
  // listed by a spec, because neither built-in list contains it.
  if (item.capability === 'video' && ratio === 'adaptive' && !hasPictureToFollow) return undefined
  // An unsupported ratio is left out silently; it does not stop the run.
  return supportedRuntimeAspectRatios(item, request).includes(ratio) ? ratio : undefined
}
