/*
 * Reads status, identity and progress out of the service's answers, whose fields may sit at the
 * top level or inside `asyncTask`. Statuses are compared in lower case against three separate
 * groups, and one that is in none of them is neither pending, completed nor failed. Task ids are
 * collected from every place that can hold one, and the identity check uses them to keep the
 * result of another task from being accepted.
 */
import type { RunOutcomeFields } from '#shared/generation/requests/answers.ts'
import { asRecord, asText, isFiniteNumber, trimmedText, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { cloudFailure } from '#main/account/cloud/failures.ts'
import { lowerText, nodeOf, settingsOf, type RuntimeRequest } from '../runtime-request.ts'

// Reading the answer to a submission or a poll.

type TerminalTaskStatus = NonNullable<RunOutcomeFields['terminalTaskStatus']>

const PENDING_STATUSES = ['created', 'pending', 'processing', 'queued', 'running', 'submitted']
const COMPLETED_STATUSES = ['completed', 'done', 'success', 'succeeded']
/**
 * Any one of these inside `asyncTask` makes progress be read from there.
 */
const PROGRESS_FIELDS = [
  'progressMode',
  'progressPercent',
  'progressStage',
  'progressSource',
  'progressUpdatedAt',
  'progress',
]

/**
 * Merges the spellings of one outcome into the form the rest of the app uses.
 */
const TERMINAL_STATUSES = new Map<string, TerminalTaskStatus>([
  ['failed', 'failed'],
  ['canceled', 'canceled'],
  ['cancelled', 'canceled'],
  ['expired', 'expired'],
  ['not-found', 'not-found'],
  ['not_found', 'not-found'],
])

export const asyncTaskOf = (answer: unknown): UnknownRecord => asRecord(asRecord(answer).asyncTask)

/** As the service wrote it. */
export const writtenTaskStatus = (answer: unknown): string =>
  asText(asRecord(answer).status) || asText(asyncTaskOf(answer).status)
export const runtimeTaskStatus = (answer: unknown): string => lowerText(writtenTaskStatus(answer))
export const isCloudRuntimeTaskPending = (answer: unknown): boolean =>
  PENDING_STATUSES.includes(runtimeTaskStatus(answer))
/** Says that the task has ended well. Other statuses that are neither pending nor failed may still bring a result. */
export const isCloudRuntimeTaskCompleted = (answer: unknown): boolean =>
  COMPLETED_STATUSES.includes(runtimeTaskStatus(answer))
/**
 * Undefined for a completed task too: this covers the endings without success.
 */
export const runtimeTerminalTaskStatus = (answer: unknown): TerminalTaskStatus | undefined =>
  TERMINAL_STATUSES.get(runtimeTaskStatus(answer))

/** The id of a task at an outside relay, which means nothing to the cloud service. */
export const isApimartRuntimeTaskId = (value: unknown): boolean => /^task_01[a-z0-9]+$/i.test(trimmedText(value))

/**
 * Passes over empty ids and those of the outside relay, and answers the empty text if none is
 * left.
 */
const firstCloudTaskId = (values: readonly unknown[]) =>
  values.map(trimmedText).find((id) => id && !isApimartRuntimeTaskId(id)) ?? ''

function runtimeTaskIdentityCandidates(answer: unknown): string[] {
  const { taskId, task_id } = asRecord(answer)
  return [asyncTaskOf(answer).id, taskId, task_id].map(trimmedText).filter(Boolean)
}

export const runtimeCloudAsyncTaskId = (answer: unknown): string =>
  firstCloudTaskId(runtimeTaskIdentityCandidates(answer))

export function recoverCloudRuntimeTaskId(request: RuntimeRequest): string {
  // An id given for recovery comes first, then the one remembered in the settings, then the one on
  // the node.
  const { recoverTaskId, runAsyncTaskId } = settingsOf(request)
  return firstCloudTaskId([recoverTaskId, runAsyncTaskId, nodeOf(request).runAsyncTaskId])
}

function identityError(identityReason: string): Error {
  const error = cloudFailure(
    'CLIENT_TASK_IDENTITY_MISMATCH',
    '云端任务身份不一致，已停止接收本次结果。请重试接回原任务。',
  )
  // `identityReason` tells the three causes apart, since code and message are the same for all.
  return Object.assign(error, { recoverable: true, identityReason })
}

/** Answers the task's id, which is the expected one when the answer names none. */
export function assertExpectedRuntimeTaskIdentity(
  answer: unknown,
  expectedTaskId = '',
  { allowMissing = false } = {},
): string {
  const expected = expectedTaskId.trim()
  // Equal ids in several places collapse into one. Two different ids are a conflict even if one of
  // them is the expected id: with `a` expected, an answer that names `a` and `b` is refused.
  const [taskId, ...others] = unique(runtimeTaskIdentityCandidates(answer))
  if (others.length > 0) throw identityError('conflicting-payload-identities')
  if (taskId && expected && taskId !== expected) throw identityError('unexpected-task-identity')
  if (!taskId && !allowMissing) throw identityError('missing-task-identity')
  // With no id on either side and `allowMissing` set, this is the empty text.
  return taskId ?? expected
}

function holderOf(answer: unknown, fields: readonly string[]): UnknownRecord {
  const task = asyncTaskOf(answer)
  // Having the key is enough, whatever its value. The whole record is then used, so fields of the
  // two levels are not mixed: a task with just `progressStage` hides a top-level `progress`.
  return fields.some((field) => Object.hasOwn(task, field)) ? task : asRecord(answer)
}

const fractionOf = (value: unknown, whole: number) =>
  isFiniteNumber(value) && value >= 0 && value <= whole ? value / whole : undefined

export function runtimeTaskProgress(answer: unknown): number | undefined {
  const holder = holderOf(answer, PROGRESS_FIELDS)
  // Without a mode, `progress` is already a fraction: 0.45 stays, and 45 is rejected. In percent
  // mode 45 becomes 0.45 and 120 is rejected. Other modes give undefined, which means unknown and
  // not 0.
  if (!Object.hasOwn(holder, 'progressMode')) return fractionOf(holder.progress, 1)
  return holder.progressMode === 'percent' ? fractionOf(holder.progressPercent, 100) : undefined
}

export function runtimeTaskPresentationStage(answer: unknown): 'submitting' | 'processing' | 'materializing' {
  // Looks for the stage alone, so it can come from the top level while the percentage comes from
  // `asyncTask`.
  const stage = lowerText(holderOf(answer, ['progressStage']).progressStage)
  if (stage === 'submitting' || stage === 'queued') return 'submitting'
  // A completed stage still leaves the result to be received. An unknown or missing stage counts
  // as processing.
  return stage === 'completed' ? 'materializing' : 'processing'
}
