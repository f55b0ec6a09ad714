import type { MediaKind } from '#shared/canvas/types.ts'
import { modelSettingsForCloudRuntime, resolveModelConfigForPoolItem } from '#shared/models/cloud/model-choice.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'

/** The service's model behind a node's pool item. */
export interface ModelBinding {
  readonly modelItemId: string
  readonly modelId: string
  readonly appId: string
  readonly kind: MediaKind
}

/** Binds exactly the named item: a run never falls back to the default model, which has another price. */
export function resolveHarnessModelBinding(
  { model, cloud }: Pick<DesktopSettings, 'model' | 'cloud'>,
  kind: MediaKind,
  modelItemId: string,
): ModelBinding {
  const config = resolveModelConfigForPoolItem(modelSettingsForCloudRuntime(model, cloud), kind, modelItemId)
  const bound = config.poolItemId === modelItemId && config.accessType === 'cloud' ? config.cloud : undefined
  if (!bound?.modelId || bound.appId !== cloud.appId) throw codedError('MAIN_GENERATION_MODEL_CHANGED')
  return Object.freeze({ modelItemId, modelId: bound.modelId, appId: bound.appId, kind })
}
