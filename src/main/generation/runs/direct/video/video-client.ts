/*
 * Runs one video generation: it submits the request or takes up an earlier task, waits for the
 * video, then fetches and saves it. The outcome is a finished asset, a pending task, a refusal of
 * a stale task or an error. The output text of a pending run doubles as storage, because a later
 * run recovers the task id and signature from it. The signature ties that task to the input that
 * it was submitted for.
 */
import { withoutAbsent } from '#shared/kit/values.ts'
import type { MediaBytes } from '#main/media/types/mime-types.ts'
import {
  type DirectClient,
  type DirectConfig,
  type DirectModelResult,
  type DirectOutcome,
  type DirectRunRequest,
  joinLines,
  NO_CHANNEL,
  runDirectModel,
  settingsOf,
  TIMED_OUT,
  UnfetchedResult,
} from '../direct-run.ts'
import { isHttpAddress } from '../http.ts'
import { decodeDataUrl } from '../reference-images.ts'
import { saveGeneratedMedia } from '../saved-media.ts'
import { firstTaskId, firstThumbnailPayload } from './video-answers.ts'
import { normalizeDurationSeconds } from './video-payloads.ts'
import { type EarlierTask, recoverableTaskFromRequest, videoTaskSignature } from './video-signature.ts'
import {
  callVideoModel,
  passWithVideo,
  pollVideoTask,
  type StatusPass,
  type Submission,
  taskFailureText,
} from './video-task.ts'
import { getBinary } from './video-transport.ts'

/**
 * These rows turn known failures into advice for the user. Those that quote the original error
 * keep it readable for cases where the pattern fits but the advice does not.
 */
const VIDEO_CLIENT: DirectClient = {
  capability: 'video',
  noun: '视频',
  errorRows: [
    [
      TIMED_OUT,
      () =>
        '视频接口提交超过 45 秒还没有返回任务号。请稍后重试，或换一个视频模型；如果中转站后台已经生成了任务，它不会阻塞其它节点。',
    ],
    [
      NO_CHANNEL,
      (_text, model, group) =>
        `中转站没有找到 ${model} 的可用视频通道。当前分组：${group}。请在视频模型池里换一个已开通的视频模型，或检查中转站后台模型线路。`,
    ],
    [/API key/i, (text) => `视频模型 API Key 无效或没有权限。请检查模型广场里的本地 Key 是否正确。原始错误：${text}`],
    [
      /seconds|Invalid value for 'duration'|unsupported duration/i,
      (text) =>
        `视频时长参数不被当前模型支持。豆包视频官方范围是 4 到 12 秒，请先用 5 秒、8 秒或 10 秒重试。原始错误：${text}`,
    ],
    [
      /Invalid value for 'size'|unsupported size|resolution/i,
      (text) => `视频规格参数不被当前模型支持。请把规格切到“自动”后再试。原始错误：${text}`,
    ],
    [/Rate limit/i, (text) => `视频模型触发了速率限制，请稍后再试，或更换视频模型池里的其他通道。原始错误：${text}`],
  ],
}

interface VideoRun {
  readonly config: DirectConfig
  readonly request: DirectRunRequest
  /**
   * Computed from the current request, so it can be compared with the one saved beside an earlier
   * task.
   */
  readonly inputSignature: string
  /** Empty when the service named none. */
  readonly taskId: string
  /** Absent when an earlier task is taken up again. */
  readonly submission?: Submission
}

function buildVideoAssetResult(
  { config: { model }, request, inputSignature, taskId }: VideoRun,
  pass: StatusPass,
  video: MediaBytes,
): DirectOutcome {
  const saved = saveGeneratedMedia('video', video, model, request)
  // This is the requested length as adjusted for the model, not one measured in the file.
  const seconds = normalizeDurationSeconds(settingsOf(request).durationSeconds, model)
  const title = `${model} 生成视频`
  // An empty thumbnail text becomes undefined, so that the member is left out altogether.
  const facts = withoutAbsent({
    thumbnailPath: firstThumbnailPayload(pass.data) || undefined,
    durationMs: seconds * 1000,
  })
  return {
    mode: 'remote-video-model',
    output: joinLines(
      `视频生成完成：${title}`,
      `模型：${model}`,
      taskId && `任务：${taskId}`,
      `时长：${seconds} 秒`,
      `文件：${saved.path}`,
    ),
    assets: [{ id: `asset-generated-video-${Date.now()}`, type: 'video', title, ...saved, ...facts }],
    diagnostic: { model, taskEndpoint: pass.endpoint, taskId, taskStatus: pass.status, inputSignature },
  }
}

/**
 * The lines for task and signature are read back by later runs, so their wording has to agree with
 * the code that recovers them. Both are left out when the service named no task.
 */
function buildPendingTaskResult(
  { config: { model }, inputSignature, taskId, submission }: VideoRun,
  pass?: StatusPass,
): DirectOutcome {
  return {
    mode: 'remote-video-task',
    output: joinLines(
      '视频任务已提交，但暂时还没有拿到视频文件。',
      `模型：${model}`,
      taskId && `任务：${taskId}`,
      taskId && `运行指纹：${inputSignature}`,
      pass?.form === 'open' ? '任务还在排队或生成中，请稍后再查这个任务。' : '接口没有返回可播放的视频地址。',
    ),
    diagnostic: withoutAbsent({
      endpoint: submission?.endpoint,
      model,
      payload: submission?.payload,
      taskEndpoint: pass?.endpoint,
      taskStatus: pass?.status,
      taskId,
      inputSignature,
    }),
  }
}

function buildStaleRecoveryResult(model: string, earlier: EarlierTask, currentSignature: string): DirectOutcome {
  // The earlier task is spread into the diagnostic beside the current signature, so the mismatch
  // can be seen there.
  return {
    mode: 'remote-video-task-stale',
    output: '视频旧任务没有继续查询：节点输入或参考素材已变化。请按当前输入重新生成。',
    diagnostic: { model, ...earlier, currentSignature },
  }
}

/** An address in an answer may be anyone's and is read without the key; the content endpoint is the user's own. */
async function readVideo(pass: Exclude<StatusPass, { form: 'open' }>, apiKey: string): Promise<MediaBytes> {
  if (pass.form === 'completed') return getBinary(pass.contentEndpoint, apiKey)
  const { videoPayload } = pass
  // A payload that is no address holds the video itself, as a data URL or bare base64; MP4 is
  // assumed where no type is given.
  return isHttpAddress(videoPayload) ? getBinary(videoPayload) : decodeDataUrl(videoPayload, 'video/mp4')
}

async function collectVideo(run: VideoRun, pass: StatusPass | undefined): Promise<DirectOutcome> {
  // No pass means that the submission brought neither a video nor a task id. Its own answer is
  // then searched for a reason before the run is reported as pending.
  if (!pass || pass.form === 'open') {
    const failure = taskFailureText(pass?.data ?? run.submission?.answer)
    if (failure) throw new Error(failure)
    return buildPendingTaskResult(run, pass)
  }
  // Saving is inside the try as well: a file that is refused by the check, such as JSON sent in
  // place of a video, leaves the task recoverable just like a failed download.
  try {
    return buildVideoAssetResult(run, pass, await readVideo(pass, run.config.apiKey))
  } catch (failure) {
    // Without a task id there is nothing to come back to, so the plain failure is passed on.
    if (!run.taskId) throw failure
    throw new UnfetchedResult(failure, { taskId: run.taskId, output: buildPendingTaskResult(run, pass).output })
  }
}

async function generateVideo(config: DirectConfig, request: DirectRunRequest): Promise<DirectOutcome> {
  const inputSignature = videoTaskSignature(config.model, request)
  const earlier = recoverableTaskFromRequest(request)
  // A task whose text holds no signature cannot be compared and is taken up as it is. This check
  // comes before any request, so a stale task costs nothing.
  if (earlier?.savedSignature && earlier.savedSignature !== inputSignature) {
    return buildStaleRecoveryResult(config.model, earlier, inputSignature)
  }
  // An earlier task rules out a new submission, which might be charged again.
  const submission = earlier ? undefined : await callVideoModel(config, request)
  const taskId = earlier?.taskId ?? firstTaskId(submission?.answer)
  // Some answers already contain the video, and then polling is skipped.
  const atOnce = submission && passWithVideo(submission.answer, submission.endpoint)
  // Without a task id there is nothing to poll, and the missing pass is left for the next step to
  // judge.
  const pass = atOnce ?? (taskId ? await pollVideoTask(config, taskId) : undefined)
  return collectVideo({ config, request, inputSignature, taskId, submission }, pass)
}

export function runVideoGeneration(modelSettings: unknown, request: DirectRunRequest): Promise<DirectModelResult> {
  return runDirectModel(VIDEO_CLIENT, modelSettings, request, (config) => generateVideo(config, request))
}
