/*
 * Works out which model, line and spec a stored choice leads to and assembles the payload for the
 * cloud. A target is resolved first, and `finishPayload` then joins it to the content of a kind
 * and picks the task type. Expected failures are returned, not thrown, as a code with a sentence
 * for the user. The checks run in a fixed order, so the user sees the first problem only.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { CLOUD_APP_ID } from '#shared/models/cloud/cloud-settings.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { findRoutedModelSpec, viewModelThroughRoute, type RoutedCatalogModel } from '../catalog/routed-model.ts'
import type { StoredModelChoice } from '../selection/options.ts'

// What the cloud will be asked to do for a node: the steps that the three kinds share.

export interface RunPayload<Input> {
  readonly appId: string
  readonly aspectRatio?: string
  readonly capability: MediaKind
  readonly input: Input & { readonly prompt: string }
  readonly lineId?: string
  /**
   * The runtime id from the routed model, which is not the catalogue id that a node stores.
   */
  readonly modelId: string
  readonly specId: string
  readonly taskType: string
}

export interface PayloadFailure {
  readonly ok: false
  readonly code: string
  /** A sentence for the user. */
  readonly reason: string
}

export type PayloadResult<Input = object> = { readonly ok: true; readonly payload: RunPayload<Input> } | PayloadFailure

export interface PayloadOptions {
  /** A price is shown before there is a prompt. */
  readonly pricePreview?: boolean
}

export interface RunTarget {
  readonly ok: true
  readonly model: RoutedCatalogModel
  readonly runtimeModelId: string
  readonly spec: CloudModelSpec
}

const REASONS = {
  missing_prompt: '请先填写生成描述。',
  missing_model: '请先选择可用的模型。',
  unavailable_line: '所选线路暂不可用，请重新选择线路。',
  missing_runtime_model: '这个模型缺少运行配置，请从模型广场重新加入。',
  missing_spec: '当前模型没有可用的规格，请重新选择。',
  unsupported_task: '当前模型不支持这类生成任务，请更换模型。',
  missing_voice_description: '请先填写音色描述。',
  missing_voice_authorization: '请先确认你已获得该声音的合法授权。',
} as const

export const payloadFailure = (code: keyof typeof REASONS): PayloadFailure => ({
  ok: false,
  code,
  reason: REASONS[code],
})

/**
 * The spec is chosen by a callback because the choice may depend on the model as seen through its
 * route, which exists only after routing. By default the stored spec id is used.
 */
export function resolveRunTarget(
  models: readonly PageCatalogModel[],
  choice: StoredModelChoice,
  specIdOn: (model: RoutedCatalogModel) => string | undefined = () => choice.specId,
): RunTarget | PayloadFailure {
  const catalogModel = models.find(({ id }) => id === choice.modelId)
  if (!catalogModel) return payloadFailure('missing_model')
  const route = resolveModelRouteSelection(catalogModel, choice, 'existing')
  // The route moves a withdrawn line to the default one, which has another price: the user must choose that.
  const isLineGone = Boolean(choice.lineId) && route.lineId !== choice.lineId
  // With 'user_select', stored line 'a' and a route that answers 'b', the result is
  // 'unavailable_line'. Without a stored line, any available line from the route is accepted. In
  // other routing modes a changed line does not stop the run.
  if (route.routingMode === 'user_select' && (!route.available || isLineGone)) return payloadFailure('unavailable_line')
  const model = viewModelThroughRoute(catalogModel, route)
  if (!model.runtimeModelId) return payloadFailure('missing_runtime_model')
  const spec = findRoutedModelSpec(model, specIdOn(model))
  return spec ? { ok: true, model, runtimeModelId: model.runtimeModelId, spec } : payloadFailure('missing_spec')
}

/** The first operation that the model allows, with or without the prefix of content nodes. No list allows all. */
function allowedTaskType({ allowedTaskTypes }: PageCatalogModel, operations: readonly string[]): string | undefined {
  // For 'image.generate' the candidates are 'content-node.image.generate' and then
  // 'image.generate'. Both forms of one operation come before the next operation, so the caller's
  // order is its preference. With an empty list the very first candidate wins, which is the
  // prefixed one.
  return operations
    .flatMap((operation) =>
      operation.startsWith('content-node.') ? operation : [`content-node.${operation}`, operation],
    )
    .find((taskType) => allowedTaskTypes.length === 0 || allowedTaskTypes.includes(taskType))
}

export function finishPayload<Input>(
  { model, runtimeModelId, spec }: RunTarget,
  operations: readonly string[],
  content: Pick<RunPayload<Input>, 'capability' | 'aspectRatio' | 'input'>,
): PayloadResult<Input> {
  const taskType = allowedTaskType(model, operations)
  if (!taskType) return payloadFailure('unsupported_task')
  // Without an active line this is undefined, and spreading it leaves `lineId` out of the payload
  // altogether.
  const line = model.activeLine && { lineId: model.activeLine.id }
  return {
    ok: true,
    payload: { appId: CLOUD_APP_ID, ...content, ...line, modelId: runtimeModelId, specId: spec.id, taskType },
  }
}
