/*
 * Builds the starting data, position and size of image, video, audio, text and table nodes. The
 * three media builders share one step that settles model, route and spec, then add the settings of
 * their own kind, taken from what the spec offers. Callers supply the id and a centre point, which
 * is turned into a top left corner using the node's size; a table can also be placed directly by
 * its corner.
 */
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { DEFAULT_TEXT_PLACEHOLDER, NODE_TYPES } from '../constants.ts'
import { tableFrameSize } from '../table/metrics.ts'
import { normalizeTableContent } from '../table/table-data.ts'
import { createTemplateTableData } from '../table/templates.ts'
import type { TableTemplateId } from '../table/types.ts'
import type { DraftNodeOf, Point, Size, TableNodeData } from '../types.ts'
import {
  aspectRatioOptions,
  DEFAULT_ASPECT_RATIOS,
  DEFAULT_DURATION_IDS,
  durationOptions,
  modelHasFeature,
  pickOffered,
  preferredModel,
  preferredRoute,
  specOfRoute,
  specSupportsAudio,
  type NodeModelOption,
} from './model-options.ts'
import { centredPosition, defaultNodeFrames } from './size-policies.ts'

// Every new node starts here, whoever creates it.

const centredOn = (centre: Point, size: Size) => ({ position: centredPosition(centre, size), style: { ...size } })

/**
 * The route is resolved from the user's preferred line and spec where the model still offers both.
 * The spec object is looked up from that same route, so it agrees with the specId in the fields.
 */
function defaultChoice(options: readonly NodeModelOption[]) {
  const model = preferredModel(options)
  const route = resolveModelRouteSelection(model, preferredRoute(model))
  const { lineId, specId } = route
  // Without a model the id is an empty string, while an empty line id is left out altogether.
  const fields = { autoFocus: false, ...(lineId ? { lineId } : {}), modelId: model?.id ?? '', prompt: '', specId }
  return { model, spec: specOfRoute(route), fields }
}

export function createDefaultImageNode(
  id: string,
  centre: Point,
  options: readonly NodeModelOption[],
): DraftNodeOf<'image'> {
  const { spec, fields } = defaultChoice(options)
  // Keeps 1:1 when the spec offers it, else takes the first option: a spec with only 16:9 and 9:16
  // gives 16:9.
  const aspectRatio = pickOffered(aspectRatioOptions('image', spec), DEFAULT_ASPECT_RATIOS.image[0])
  return {
    id,
    type: NODE_TYPES.image,
    data: { ...fields, aspectRatio, kind: 'image', resolution: fields.specId },
    ...centredOn(centre, defaultNodeFrames.media),
  }
}

export function createDefaultVideoNode(
  id: string,
  centre: Point,
  options: readonly NodeModelOption[],
): DraftNodeOf<'video'> {
  const { model, spec, fields } = defaultChoice(options)
  // Both the spec and the model's feature list must confirm sound. The one answer fills
  // audioEnabled and generateAudio, which therefore start out equal.
  const hasAudio = specSupportsAudio(spec) && modelHasFeature(model, 'audio_output')
  return {
    id,
    type: NODE_TYPES.video,
    data: {
      ...fields,
      aspectRatio: pickOffered(aspectRatioOptions('video', spec), DEFAULT_ASPECT_RATIOS.video[0]),
      audioEnabled: hasAudio,
      durationId: pickOffered(durationOptions(spec), DEFAULT_DURATION_IDS[0]),
      generateAudio: hasAudio,
      kind: 'video',
      qualityId: fields.specId,
    },
    ...centredOn(centre, defaultNodeFrames.media),
  }
}

export function createDefaultAudioNode(
  id: string,
  centre: Point,
  options: readonly NodeModelOption[],
): DraftNodeOf<'audio'> {
  const { model, spec, fields } = defaultChoice(options)
  // Object.hasOwn asks whether the member exists, not what it holds, so a legacyDefaultSpecId that
  // is undefined still counts. If no spec was resolved either, the model id is blanked below and
  // the node starts without a model.
  const needsUserChoice = model !== undefined && Object.hasOwn(model, 'legacyDefaultSpecId') && !spec
  return {
    id,
    type: NODE_TYPES.audio,
    data: { ...fields, kind: 'audio', modelId: needsUserChoice ? '' : fields.modelId },
    ...centredOn(centre, defaultNodeFrames.audio),
  }
}

export function createDefaultTextNode(id: string, centre: Point): DraftNodeOf<'text'> {
  return {
    id,
    type: NODE_TYPES.text,
    data: { autoFocus: false, kind: 'text', placeholder: DEFAULT_TEXT_PLACEHOLDER, text: '' },
    ...centredOn(centre, defaultNodeFrames.text),
  }
}

/** `origin` is the top left corner. */
export function createTableNode(id: string, origin: Point, table: unknown): DraftNodeOf<'table'> {
  // Normalised before it is measured, so the frame fits the data that the node stores.
  const data = normalizeTableContent(table)
  return { id, type: NODE_TYPES.table, data, position: { x: origin.x, y: origin.y }, style: tableFrameSize(data) }
}

/**
 * Given fields replace the template's members one by one, at the top level. The merged table is
 * measured first because its size decides where the corner lies for the wanted centre.
 */
export function createDefaultTableNode(
  id: string,
  centre: Point,
  template: TableTemplateId = 'blank',
  fields: Partial<TableNodeData> = {},
): DraftNodeOf<'table'> {
  const table = { ...createTemplateTableData(template), ...fields }
  return createTableNode(id, centredPosition(centre, tableFrameSize(table)), table)
}
