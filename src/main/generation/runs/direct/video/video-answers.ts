/*
 * Searches answers of unknown shape for the facts that a video run needs, such as its file, its
 * task and the state of that task. Fields are recognised by key, path or text, and an earlier test
 * outranks a later one wherever the fields stand. When nothing fits, the result is an empty text.
 */
import { asText, isFiniteNumber, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { findText, underKey } from '../answer-texts.ts'

// Relay services agree on no form of answer, so each fact is searched for by the names it is known under.

const VIDEO_FILE = /^data:video\/|^https?:\/\/[^\s?#]+\.(?:mp4|m4v|mov|webm)(?:[?#]|$)/i
const underTaskIdKey = underKey(
  'task_id',
  'taskid',
  'job_id',
  'jobid',
  'request_id',
  'requestid',
  'prediction_id',
  'predictionid',
)

export function firstVideoPayload(answer: unknown): string {
  return findText(
    answer,
    underKey('video_url', 'output_url', 'file_url', 'download_url', 'b64_json', 'base64'),
    ({ key, path }) => key === 'url' && path.includes('video'),
    ({ text }) => VIDEO_FILE.test(text),
  )
}

/**
 * An id alone may belong to anything, so a further sign of a task is asked for; a progress of 0 is
 * enough.
 */
function looksLikeTask({ object, status, progress, model, created, created_at }: UnknownRecord): boolean {
  return (
    /video/i.test(asText(object)) ||
    [status, model, created_at].some((value) => typeof value === 'string') ||
    [progress, created, created_at].some(isFiniteNumber)
  )
}

function findTaskObjectId(value: unknown): string {
  if (typeof value !== 'object' || value === null) return ''
  // An object's own id goes before those nested in it. Arrays are walked through but have no id
  // themselves.
  const ownId = isRecord(value) && looksLikeTask(value) ? trimmedText(value.id) : ''
  return ownId || (Object.values(value).map(findTaskObjectId).find(Boolean) ?? '')
}

/**
 * `{ request_id: 'r', data: [{ id: 'j', progress: 0 }] }` gives "j", since a task-like object
 * outranks the named keys. Failing that, a bare `id` counts only when its text contains "task".
 */
export function firstTaskId(answer: unknown): string {
  return (
    findTaskObjectId(answer) ||
    findText(answer, (found) => underTaskIdKey(found) || (found.key === 'id' && /task/i.test(found.text)))
  )
}

export function firstTaskStatus(answer: unknown): string {
  // Lower case makes "Completed" and "completed" the same to whoever compares them.
  return findText(answer, underKey('task_status'), underKey('status'), underKey('state')).toLowerCase()
}

export function firstTaskError(answer: unknown): string {
  return findText(
    answer,
    ({ path }) => /(?:^|\.)error\.message$/.test(path),
    underKey('fail_reason', 'failure_reason', 'error_message', 'error'),
  )
}

export function firstThumbnailPayload(answer: unknown): string {
  return findText(answer, underKey('thumbnail_url', 'thumbnail', 'cover_url', 'poster_url'))
}
