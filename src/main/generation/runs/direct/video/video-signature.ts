import { sha256 } from '#primitives'
import { asText, finiteOr, isRecord, pickMembers, trimmedText } from '#shared/kit/values.ts'
import { type DirectRunRequest, promptOf, settingsOf } from '../direct-run.ts'

// A submitted task is remembered in the node's output text, with a signature of the inputs that it was made from.

const HASH_LENGTH = 16
const REFERENCE_FIELDS = ['id', 'path', 'referenceLabel', 'sourceNodeId', 'title', 'type', 'url'] as const
const SETTINGS_FIELDS = [
  'aspectRatio',
  'durationSeconds',
  'model',
  'modelItemId',
  'sizePreset',
  'sourceAspectRatio',
  'sourceAspectRatioSourceId',
  'videoAudioMode',
  'videoInputMode',
]

export interface EarlierTask {
  readonly taskId: string
  /** Empty when the task was named without one. */
  readonly savedSignature: string
}

function stableNormalize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stableNormalize)
  if (isRecord(value))
    return Object.fromEntries(
      Object.keys(value)
        .sort()
        .map((key) => [key, stableNormalize(value[key])]),
    )
  if (typeof value === 'string') return value.trim()
  return typeof value === 'boolean' ? value : finiteOr(value, null)
}

export function videoTaskSignature(model: string, request: DirectRunRequest): string {
  const record = {
    model,
    prompt: promptOf(request),
    references: (request.referenceAssets ?? []).map((asset) => pickMembers(asset, REFERENCE_FIELDS)),
    settings: pickMembers(settingsOf(request), SETTINGS_FIELDS),
  }
  return `tessary-video-v1-${sha256(JSON.stringify(stableNormalize(record))).slice(0, HASH_LENGTH)}`
}

const taskIdFromText = (text: string) => /^任务：(.+)$/m.exec(text)?.[1] ?? ''
const taskSignatureFromText = (text: string) => /^运行指纹：(\S+)$/m.exec(text)?.[1] ?? ''

/** The text of a finished video names its task too, but no signature: running that node again makes a new video. */
export function recoverableTaskFromRequest(request: DirectRunRequest): EarlierTask | undefined {
  const output = asText(request.node.output)
  const savedSignature = taskSignatureFromText(output)
  const pendingTaskId = savedSignature && taskIdFromText(output)
  const taskId = trimmedText(settingsOf(request).recoverTaskId) || pendingTaskId
  return taskId ? { taskId, savedSignature: taskId === pendingTaskId ? savedSignature : '' } : undefined
}
