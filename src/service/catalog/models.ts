/*
 * Joins the model lists into the catalogue and turns the ids of a request into one model, line and
 * spec. An id left out means the first entry, while an unknown id is refused.
 */
import { refusal } from '../http/route.ts'
import { FIRST_PATH_MODELS } from './first-path-models.ts'
import type { Line, Model, Spec } from './model.ts'
import { RUN_V2_MODELS } from './run-v2-models.ts'

/** In the order of the catalogue; the first model of a capability is its default. */
export const MODELS: readonly Model[] = [...FIRST_PATH_MODELS, ...RUN_V2_MODELS]

export interface Choice {
  readonly modelId: string
  readonly lineId?: string
  readonly specId?: string
}

export interface Offer {
  readonly model: Model
  readonly line?: Line
  readonly spec: Spec
}

/**
 * An id that matches nothing gives undefined and does not fall back to the first item, so no one
 * gets, or pays for, something they did not choose.
 */
function chosenOrFirst<Item extends { readonly id: string }>(items: readonly Item[] = [], id?: string) {
  return id === undefined ? items[0] : items.find((item) => item.id === id)
}

export function resolveOffer({ modelId, lineId, specId }: Choice): Offer {
  const model = chosenOrFirst(MODELS, modelId)
  if (!model) throw refusal(404, 'MODEL_NOT_FOUND', '这个模型已下线，请刷新模型广场后重新选择。')
  // A model without lines passes with no line, but any lineId sent for it is refused.
  const line = chosenOrFirst(model.lines, lineId)
  if (lineId !== undefined && !line) throw refusal(404, 'MODEL_LINE_NOT_FOUND', '所选线路已停用或不存在。')
  // The chosen line's specs take the place of the model's own.
  const spec = chosenOrFirst(line?.specs ?? model.specs, specId)
  if (spec) return { model, line, spec }
  throw refusal(
    404,
    line ? 'MODEL_LINE_SPEC_NOT_AVAILABLE' : 'MODEL_SPEC_NOT_FOUND',
    '所选规格不可用，请重新选择规格。',
  )
}
