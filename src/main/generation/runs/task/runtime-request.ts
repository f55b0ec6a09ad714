import type { CloudModelBinding } from '#shared/models/cloud/model-binding.ts'
import type { ModelCapability } from '#shared/models/cloud/model-pool-types.ts'
import type { NodeRunProgress } from '#shared/generation/requests/answers.ts'
import { asList, asRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { ResultStaging } from '../../delivery/staging/staged-files.ts'

/** A `NodeExecutionRequest` as it came from a page: every member is read leniently. */
export type RuntimeRequest = UnknownRecord

/** The model that serves a run: a pool item, or the configuration resolved from one. */
export interface RuntimeItem {
  readonly capability?: ModelCapability
  readonly id?: string
  readonly model: string
  readonly title?: string
  readonly note?: string
  readonly cloud?: CloudModelBinding
}

export interface BoundItem extends RuntimeItem {
  readonly cloud: CloudModelBinding
}

export interface Cancellable {
  readonly signal?: AbortSignal
}

/** Only code of the main process gives these, never a page. */
export interface RunHooks extends Cancellable {
  /** Without it a result is staged on this thread. */
  readonly staging?: ResultStaging
  readonly onRuntimeTask?: (progress: NodeRunProgress) => void
  /** Decides whether and when the one paid request is sent. */
  readonly withRuntimeSubmit?: <Reply>(submit: () => Promise<Reply>) => Promise<Reply>
}

export const SIGN_IN_AT_MODEL_SQUARE = '请先在模型广场登录Nimbrel。'
export const RUN_CONFIGURATION_MISSING = '这个Nimbrel模型缺少运行配置，请从模型广场重新加入。'
export const DEFAULT_RUN_ENDPOINT = '/runtime/run'
export const RUN_ORIGIN = Object.freeze({ mode: 'tessary-cloud-runtime', provider: 'tessary-cloud' })

export const isBound = (item: RuntimeItem): item is BoundItem => Boolean(item.cloud?.modelId && item.cloud.appId)

export const nodeOf = (request: RuntimeRequest): UnknownRecord => asRecord(request.node)
export const settingsOf = (request: RuntimeRequest): UnknownRecord => asRecord(nodeOf(request).generationSettings)
export const referencesOf = (request: RuntimeRequest): UnknownRecord[] => asList(request.referenceAssets).map(asRecord)
export const promptOf = (request: RuntimeRequest): string => trimmedText(nodeOf(request).input || request.source)

export const lowerText = (value: unknown): string => trimmedText(value).toLowerCase()
export const isWebAddress = (value: unknown): boolean => /^https?:\/\//i.test(trimmedText(value))
export const firstWebAddress = (...values: unknown[]): string => trimmedText(values.find(isWebAddress))

/** Empty when the node asks for none. */
export function requestedSpecId(request: RuntimeRequest): string {
  const specId = trimmedText(settingsOf(request).sizePreset)
  return specId === 'auto' ? '' : specId
}

export function requestedAspectRatio({ aspectRatio, sourceAspectRatio }: UnknownRecord): string {
  return trimmedText(aspectRatio === 'source' ? sourceAspectRatio : aspectRatio)
}
