/*
 * Runs a follow-up action on a finished Midjourney task and returns the stored pictures of the new
 * task. The request is first cut down to a checked body; then the parent task is read and must be
 * completed, the action is posted, the new task is awaited and its assets are written out. A
 * refused body ends as a friendly text without a request being sent. A failure later on ends as a
 * plain failure, which carries the new task's id once that is known.
 */
import { CLOUD_APP_ID, type CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import {
  firstText,
  asRecord,
  isOneOf,
  isRecord,
  trimmedText,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { plainFailure, type PlainFailure } from './failure-results.ts'
import { materializeCloudAssets } from './results/materialization.ts'
import { runtimePayloadAssets } from './results/result-envelopes.ts'
import { friendlyCloudRuntimeError } from '#main/account/cloud/runtime-error-texts.ts'
import {
  isWebAddress,
  lowerText,
  SIGN_IN_AT_MODEL_SQUARE,
  type RuntimeItem,
  type RuntimeRequest,
} from './runtime-request.ts'
import type { RuntimeServices } from './runtime-services.ts'
import {
  assertExpectedRuntimeTaskIdentity,
  asyncTaskOf,
  isApimartRuntimeTaskId,
  isCloudRuntimeTaskCompleted,
  isCloudRuntimeTaskPending,
  runtimeTaskStatus,
  writtenTaskStatus,
} from './tasks/task-answers.ts'
import { readCloudTask, waitForCloudRuntimeTask } from './tasks/task-watch.ts'

// The older second-stage actions on a finished Midjourney task. Each starts a new paid task, sent once.

const ACTION_TIMEOUT_MS = 45_000
const MAX_TITLE_LENGTH = 160
const ACTIONS = ['high_variation', 'inpaint', 'low_variation', 'reroll', 'upscale', 'variation', 'zoom'] as const
/**
 * These need a candidate number. The list differs from the grid list below: upscale picks a
 * candidate but its result isn't marked as a grid, and reroll is the reverse.
 */
const INDEXED_ACTIONS = ['high_variation', 'low_variation', 'upscale', 'variation']
const GRID_ACTIONS = ['high_variation', 'low_variation', 'reroll', 'variation']

export interface MidjourneyActionRequest {
  readonly appId: string
  readonly parentTaskId: string
  readonly action: (typeof ACTIONS)[number]
  /** The candidate, counted from 1. */
  readonly index?: number
  readonly zoomRatio?: number
  readonly prompt?: string
  readonly maskUrl?: string
}

/**
 * On failure, taskId is present just when the service had already answered with an acceptable id,
 * which tells the caller that a new task exists although no result came back.
 */
export type MidjourneyActionResult =
  | (NodeExecutionSuccess & { readonly parentTaskId: string })
  | (PlainFailure & { readonly taskId?: string })

/**
 * Other types become NaN because Number would turn null, false or an empty list into 0 and true
 * into 1. An empty string still gives 0, which both callers refuse.
 */
const numberOf = (value: unknown) => (typeof value === 'number' || typeof value === 'string' ? Number(value) : NaN)

/**
 * Gives back just the fields that belong to the action, so a stray prompt on a zoom or a stray
 * index on a reroll isn't sent.
 */
function fieldsOfAction(action: string, request: RuntimeRequest) {
  if (INDEXED_ACTIONS.includes(action)) {
    const index = numberOf(request.index)
    // The comparison is strict on the converted number: '3' passes as 3, while 0, 2.5 and NaN are
    // refused.
    if (![1, 2, 3, 4].includes(index)) throw new Error('MJ 二阶段候选序号必须是 1 到 4。')
    return { index }
  }
  if (action === 'zoom') {
    const zoomRatio = numberOf(request.zoomRatio)
    if (!Number.isFinite(zoomRatio) || zoomRatio <= 0) throw new Error('MJ 缩放动作缺少有效缩放比例。')
    return { zoomRatio }
  }
  if (action !== 'inpaint') return {}
  const prompt = trimmedText(request.prompt)
  if (!prompt || !isWebAddress(request.maskUrl)) throw new Error('MJ 局部重绘需要提示词和云端遮罩图片 URL。')
  return { prompt, maskUrl: trimmedText(request.maskUrl) }
}

/**
 * Throws on the first thing it can't accept, before any network call. The action is lower-cased
 * first, so 'Zoom' passes as 'zoom', and the id test turns away parent ids that belong to the
 * other task family.
 */
export function normalizeMidjourneyActionBody(fallbackAppId: string, request: RuntimeRequest): MidjourneyActionRequest {
  const parentTaskId = trimmedText(request.parentTaskId)
  const action = lowerText(request.action)
  if (!parentTaskId || isApimartRuntimeTaskId(parentTaskId)) throw new Error('缺少Nimbrel任务 ID，无法执行 MJ 二阶段。')
  if (!isOneOf(action, ACTIONS)) throw new Error('这个 MJ 二阶段动作暂未开放。')
  return { appId: firstText(request.appId, fallbackAppId), parentTaskId, action, ...fieldsOfAction(action, request) }
}

async function confirmMidjourneyParentTaskSucceeded(
  services: RuntimeServices,
  cloud: CloudSettings,
  { appId, parentTaskId }: MidjourneyActionRequest,
): Promise<UnknownRecord> {
  // The status is read from the service instead of being taken from the request. An unknown status
  // is refused like a failed one, so doubt about the parent never leads to a new task.
  const parent = await readCloudTask(services, { appId, cloud }, parentTaskId)
  if (isCloudRuntimeTaskCompleted(parent)) return parent
  if (isCloudRuntimeTaskPending(parent)) throw new Error('MJ 父任务还未完成，请稍后再试。')
  if (['canceled', 'cancelled', 'failed'].includes(runtimeTaskStatus(parent)))
    throw new Error('MJ 父任务已失败，无法执行二阶段。')
  throw new Error('无法确认 MJ 父任务已成功，暂不能执行二阶段。')
}

function midjourneyActionInitialPayload(reply: UnknownRecord): UnknownRecord {
  // A reply that already holds assets goes on untouched. Otherwise the status is written both at
  // the top and inside asyncTask, so the two places agree when waiting starts; a reply without a
  // status counts as pending.
  if (runtimePayloadAssets(reply).length > 0) return reply
  const status = writtenTaskStatus(reply) || 'pending'
  return { ...reply, status, asyncTask: { ...asyncTaskOf(reply), status } }
}

function midjourneyActionItem(request: RuntimeRequest, replies: readonly UnknownRecord[]): RuntimeItem {
  // Candidates run from the newest answer back to the request. A title that is empty, longer than
  // 160 characters or contains a web address is passed over for the next one.
  const titles = [...replies.map(({ model }) => asRecord(model).title), request.modelTitle].map(trimmedText)
  const title = titles.find((text) => text && text.length <= MAX_TITLE_LENGTH && !/https?:\/\//i.test(text))
  return { capability: 'image', model: firstText(request.model, 'midjourney-v8-1'), title: title ?? 'MidJourney' }
}

/** Names neither a node kind nor a result policy, so the pictures go straight into the artifact folder. */
function midjourneyActionStorageRequest(request: RuntimeRequest): RuntimeRequest {
  const { projectFolderPath, executionIdentity, generationAttemptId, nodeId, generationSettings } = request
  // An identity that isn't a record is replaced by one holding just the attempt id.
  return {
    projectFolderPath,
    executionIdentity: isRecord(executionIdentity) ? executionIdentity : { generationAttemptId },
    node: { id: nodeId, generationSettings },
  }
}

async function perform(
  services: RuntimeServices,
  cloud: CloudSettings,
  body: MidjourneyActionRequest,
  request: RuntimeRequest,
): Promise<MidjourneyActionResult> {
  const { appId, action, index, parentTaskId } = body
  // Declared outside the try so that the catch can still report it.
  let taskId: string | undefined
  try {
    // Must come before the post: if it throws, nothing has been sent and no task has been started.
    const parent = await confirmMidjourneyParentTaskSucceeded(services, cloud, body)
    const reply = asRecord(
      await services.cloudFetch(cloud, '/runtime/midjourney/actions', {
        method: 'POST',
        body,
        timeoutMs: ACTION_TIMEOUT_MS,
      }),
    )
    // From this line on a failure carries the id of the started task.
    taskId = assertExpectedRuntimeTaskIdentity(reply)
    const finished = await waitForCloudRuntimeTask(services, {
      appId,
      cloud,
      expectedTaskId: taskId,
      initialPayload: midjourneyActionInitialPayload(reply),
    })
    const item = midjourneyActionItem(request, [finished, reply, parent])
    const options = { expectedTaskId: taskId, markMidjourneyGridAssets: GRID_ACTIONS.includes(action) }
    // The finished answer is spread last, so its status and asyncTask win over those of the first
    // reply, which may still say pending.
    const { asyncTask, status } = { ...reply, ...finished }
    return {
      ok: true,
      mode: 'tessary-cloud-runtime-midjourney-action',
      model: item.title,
      output: firstText(finished.output, reply.output, 'MJ 二阶段任务完成。'),
      assets: await materializeCloudAssets(
        services.images,
        finished,
        item,
        midjourneyActionStorageRequest(request),
        options,
      ),
      parentTaskId,
      taskId,
      diagnostic: { action, asyncTask, index, parentTaskId, status, taskId },
    }
  } catch (failure) {
    // taskId is still undefined here when the parent check or the post itself failed.
    return withoutAbsent({ ...plainFailure(failure), taskId })
  }
}

export async function runMidjourneyActionWithCloudRuntime(
  services: RuntimeServices,
  currentCloud: CloudSettings,
  request: RuntimeRequest,
): Promise<MidjourneyActionResult> {
  const cloud = services.normalizeCloudSettings(currentCloud)
  // Comes before the body is checked, so a signed-out user is asked to sign in even if the request
  // is also malformed.
  if (!cloud.accessToken) return { ok: false, error: SIGN_IN_AT_MODEL_SQUARE }
  try {
    // perform turns the failures of its own steps into results, so what the catch below receives
    // is a refusal from the body check.
    return await perform(services, cloud, normalizeMidjourneyActionBody(cloud.appId || CLOUD_APP_ID, request), request)
  } catch (refusal) {
    return { ok: false, error: friendlyCloudRuntimeError(refusal) }
  }
}
