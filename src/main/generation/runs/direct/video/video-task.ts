/*
 * Submits a video task and later looks at how it stands. Submission hands sweep the candidate
 * addresses, the bodies for each and a sender, so that one configured base address can serve
 * differing interfaces. A look at a task asks the status addresses in turn and condenses the
 * answers into one StatusPass: a video, a completed task whose content has its own address, or a
 * task still open. Repeating the look is left to the caller.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { type DirectConfig, type DirectRunRequest, requiredPrompt, settingsOf } from '../direct-run.ts'
import { EndpointNotFound } from '../http.ts'
import { type Accepted, sweep } from '../sweep.ts'
import { firstTaskError, firstTaskStatus, firstVideoPayload } from './video-answers.ts'
import {
  endpointCandidates,
  isOpenAiVideosEndpoint,
  taskEndpointCandidates,
  videoContentEndpointCandidates,
} from './video-endpoints.ts'
import { normalizeDurationSeconds, payloadCandidates } from './video-payloads.ts'
import { getJson, postJson, postOpenAiVideo } from './video-transport.ts'

const COMPLETED = ['completed', 'succeeded', 'success']
const ENDED_WITHOUT_VIDEO = new Map([
  ['failed', '视频任务失败。'],
  ['cancelled', '视频任务已取消。'],
  ['canceled', '视频任务已取消。'],
])

export type Submission = Accepted<UnknownRecord, unknown>

/** What one look at a task found. */
export type StatusPass = { readonly data?: unknown; readonly endpoint?: string; readonly status: string } & (
  | { readonly form: 'video'; readonly videoPayload: string }
  | { readonly form: 'completed'; readonly contentEndpoint: string }
  | { readonly form: 'open'; readonly error: string }
)

export function callVideoModel(config: DirectConfig, request: DirectRunRequest): Promise<Submission> {
  const { baseUrl, model, apiKey } = config
  // Called for its check alone, before any request is made.
  requiredPrompt(request, '请先输入视频提示词。')
  const seconds = normalizeDurationSeconds(settingsOf(request).durationSeconds, model)
  return sweep<UnknownRecord, unknown>({
    endpoints: endpointCandidates(baseUrl, model),
    // For an OpenAI-style address this entry only describes the attempt: send ignores it and
    // builds the form from config and request. A single entry also means a single attempt at that
    // address. Both sides use normalizeDurationSeconds, so the seconds named here are the seconds
    // sent.
    payloadsFor: (endpoint) =>
      isOpenAiVideosEndpoint(endpoint)
        ? [{ format: 'multipart/form-data', model, seconds }]
        : payloadCandidates(model, request),
    send: (endpoint, payload) =>
      isOpenAiVideosEndpoint(endpoint)
        ? postOpenAiVideo(endpoint, config, request)
        : postJson(endpoint, apiKey, payload),
    allNotFound: (endpoints) =>
      `视频生成接口没有打通：当前地址返回 404。已尝试 ${endpoints}。请确认这个中转站支持视频生成接口，或把接口地址填成正确的版本路径。`,
    nothingTried: '视频生成接口没有返回结果。',
  })
}

/** Why the task of this answer will never have a video; undefined while it still may. */
export function taskFailureText(data: unknown): string | undefined {
  // Only a status listed in the map counts as an end. The service's own error text is preferred,
  // so the fixed sentence appears when the answer gives none.
  const fallback = ENDED_WITHOUT_VIDEO.get(firstTaskStatus(data))
  return fallback && (firstTaskError(data) || fallback)
}

/**
 * A video found in the answer outweighs a missing status, which is then reported as completed.
 */
export function passWithVideo(data: unknown, endpoint: string): StatusPass | undefined {
  const videoPayload = firstVideoPayload(data)
  return videoPayload
    ? { form: 'video', data, endpoint, status: firstTaskStatus(data) || 'completed', videoPayload }
    : undefined
}

/** Never fails and never waits. A completed task does not end the pass: a later endpoint may name its video. */
export async function pollVideoTask({ baseUrl, model, apiKey }: DirectConfig, taskId: string): Promise<StatusPass> {
  const contentEndpoint = videoContentEndpointCandidates(baseUrl, taskId)[0]!
  // Kept apart from last, so that a later address that answers with an older status or fails
  // cannot undo a completion already seen.
  let completed: StatusPass | undefined
  let last: { readonly data?: unknown; readonly endpoint?: string } = {}
  let error = ''
  for (const endpoint of taskEndpointCandidates(baseUrl, taskId, model)) {
    try {
      const data = await getJson(endpoint, apiKey)
      const withVideo = passWithVideo(data, endpoint)
      if (withVideo) return withVideo
      last = { data, endpoint }
      const status = firstTaskStatus(data)
      if (COMPLETED.includes(status)) completed = { form: 'completed', ...last, status, contentEndpoint }
      // An answer without a failure keeps the error found earlier, so one odd address does not
      // wipe out the reason another one gave.
      error = taskFailureText(data) ?? error
    } catch (failure) {
      // Since the addresses are guesses, a missing endpoint is expected and leaves no error. Other
      // failures are remembered, and the loop goes on to the next address.
      if (!(failure instanceof EndpointNotFound)) error = errorMessage(failure)
    }
  }
  // A failed task also comes back as open, with its reason in error. If no address answered, last
  // is still empty and the status becomes 'processing'.
  return completed ?? { form: 'open', ...last, status: firstTaskStatus(last.data) || 'processing', error }
}
