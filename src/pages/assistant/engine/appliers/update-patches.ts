import {
  aspectRatioOptions,
  durationOptions,
  type NodeModelOption,
  pickOffered,
  specSupportsAudio,
} from '#shared/canvas/nodes/model-options.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraftNode, DraftNodeOf, GenerationDraftNode } from '#shared/canvas/types.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { resolveModelRouteSelection, sortedPublicModelLines } from '#shared/models/cloud/model-route-selection.ts'
import type { ActionContext } from '../types.ts'
import type { ActionOf } from './applied.ts'

// The settings as a model understands them become settings that the node's own model offers.

export interface NodeUpdatePatch extends Omit<ActionOf<'v2_update_node'>, 'presetId'> {
  readonly presetId?: string
  /** Empty or undefined removes the line, when the key is there. */
  readonly lineId?: string | undefined
}

export type UpdateModels = ActionContext['models']

const wordOf = (text: string | undefined): string => trimmedText(text).toLowerCase()

function findModel(options: readonly (NodeModelOption & { readonly title?: string })[], modelId: string | undefined) {
  const wanted = wordOf(modelId)
  return wanted
    ? (options.find(({ id }) => id === trimmedText(modelId)) ??
        options.find(({ id, title }) => wordOf(id) === wanted || wordOf(title) === wanted))
    : undefined
}

/** Models say "2K" for a spec that has an id of its own. */
const isNamed = ({ id, label }: CloudModelSpec, word: string | undefined): boolean =>
  wordOf(word) !== '' && [id, label].some((name) => wordOf(name) === wordOf(word))

/** Whether a word stands for the spec that was set. */
export const meansSpec = (models: UpdateModels, specId: string | undefined, word: string): boolean =>
  Object.values(models)
    .flat()
    .flatMap(({ lineOptions, specs }) => [...specs, ...lineOptions.flatMap((line) => line.specs)])
    .some((spec) => spec.id === specId && isNamed(spec, word))

/** What is left of a patch whose model or line cannot be had: all settings would be those of another model. */
const withoutRoute = ({ node, prompt, title, type }: NodeUpdatePatch): NodeUpdatePatch =>
  withoutAbsent({ type, node, prompt, title })

/** The route that the patch leads to, or nothing when its model or line is refused. */
function resolveRoute(
  { data }: GenerationDraftNode,
  patch: NodeUpdatePatch,
  options: readonly NodeModelOption[],
  requestedSpec: string | undefined,
) {
  const requested = findModel(options, patch.modelId)
  if (patch.modelId && !requested) return undefined
  const model = requested ?? options.find(({ id }) => id === data.modelId)
  const lines = sortedPublicModelLines(model)
  if (patch.lineId && !lines.some(({ id }) => id === patch.lineId)) return undefined
  const changes = requested !== undefined || patch.lineId !== undefined
  const own: { readonly lineId?: string; readonly specId?: string } = requested ? {} : data
  const route = resolveModelRouteSelection(model, {
    lineId: patch.lineId ?? own.lineId,
    specId: requestedSpec ?? own.specId,
  })
  const specOf = (id: string | undefined): CloudModelSpec | undefined => route.specs.find((spec) => spec.id === id)
  const named = route.specs.find((each) => isNamed(each, requestedSpec))
  const spec = specOf(requestedSpec) ?? named ?? (changes ? specOf(route.specId) : undefined)
  const lineId = route.routingMode === 'user_select' ? route.lineId : undefined
  return {
    spec,
    /** The one that ratio, duration and sound are judged by. */
    judged: spec ?? specOf(data.specId) ?? route.specs[0],
    fields: { ...(changes && { lineId }), ...(requested && { modelId: requested.id }) },
  }
}

/** What was asked for when it is offered. A new spec keeps the node's own choice, as far as it can. */
function offered(options: readonly string[], wanted: string | undefined, own: string, hasNewSpec: boolean) {
  if (wanted && options.includes(wanted)) return wanted
  return hasNewSpec ? pickOffered(options, own) : undefined
}

const common = ({ node, prompt, type }: NodeUpdatePatch) => ({ type, node, prompt })

/** Keeps `lineId` when it is there without a value: that removes the node's line. */
const patchOf = (fields: NodeUpdatePatch): NodeUpdatePatch => ({
  ...withoutAbsent(fields),
  ...(Object.hasOwn(fields, 'lineId') && { lineId: fields.lineId }),
})

export function normalizeImageUpdatePatch(
  target: CanvasDraftNode,
  patch: NodeUpdatePatch,
  { image }: UpdateModels,
): NodeUpdatePatch {
  if (target.type !== NODE_TYPES.image) return patch
  const route = resolveRoute(target, patch, image, patch.specId ?? patch.resolution)
  if (!route) return withoutRoute(patch)
  const { fields, judged, spec } = route
  const ratios = aspectRatioOptions('image', judged)
  return patchOf({
    ...common(patch),
    ...fields,
    presetId: patch.presetId,
    resolution: spec?.id,
    specId: spec?.id,
    aspectRatio: offered(ratios, patch.aspectRatio, target.data.aspectRatio, spec !== undefined),
  } as NodeUpdatePatch)
}

/** "5" and "5s" are one duration. */
const sameDuration = (options: readonly string[], wanted: string | undefined): string | undefined =>
  options.find((option) => option === wanted || Number.parseFloat(option) === Number(wanted?.replace(/(?:s|秒)$/i, '')))

export function normalizeVideoUpdatePatch(
  target: CanvasDraftNode,
  patch: NodeUpdatePatch,
  { video }: UpdateModels,
): NodeUpdatePatch {
  if (target.type !== NODE_TYPES.video) return patch
  const route = resolveRoute(target, patch, video, patch.specId ?? patch.qualityId)
  if (!route) return withoutRoute(patch)
  const { fields, judged, spec } = route
  const durations = durationOptions(judged)
  const { aspectRatio, durationId } = target.data
  return patchOf({
    ...common(patch),
    ...fields,
    generateAudio: patch.generateAudio === undefined ? undefined : patch.generateAudio && specSupportsAudio(judged),
    qualityId: spec?.id,
    specId: spec?.id,
    aspectRatio: offered(aspectRatioOptions('video', judged), patch.aspectRatio, aspectRatio, spec !== undefined),
    durationId: offered(durations, sameDuration(durations, patch.durationId), durationId, spec !== undefined),
  } as NodeUpdatePatch)
}

export function normalizeAudioUpdatePatch(
  target: CanvasDraftNode,
  patch: NodeUpdatePatch,
  { audio }: UpdateModels,
): NodeUpdatePatch {
  if (target.type !== NODE_TYPES.audio) return patch
  const route = resolveRoute(target, patch, audio, patch.specId)
  if (!route) return withoutRoute(patch)
  return patchOf({ ...common(patch), ...route.fields, specId: route.spec?.id } as NodeUpdatePatch)
}

export const isPictureTarget = (node: CanvasDraftNode): node is DraftNodeOf<'image' | 'video'> =>
  node.type === NODE_TYPES.image || node.type === NODE_TYPES.video
