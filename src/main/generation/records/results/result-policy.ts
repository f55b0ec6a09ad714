import { utf8Length } from '#primitives'
import type { MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, trimmedText, unique } from '#shared/kit/values.ts'

export const MAX_TEXT_OUTPUT_BYTES = 100_000
export const HARNESS_ATTEMPT_PATTERN = /^main-attempt-[0-9a-f]{64}$/
const CLOUD_RUN_ATTEMPT_PATTERN = /^assistant-attempt-[0-9a-f]{40}$/

const INLINE_TASK_PREFIX = 'inline-run:'
const RUN_ID_PATTERN = /^[A-Za-z0-9._-]{1,140}$/

/** A commit binding, a lease or a journal entry. */
export interface PolicySubject {
  readonly resultPolicy?: unknown
  readonly nodeType?: unknown
  readonly generationAttemptId?: unknown
}

const invalidPolicy = () => codedError('GENERATION_RESULT_POLICY_INVALID')

export const isTextResult = ({ resultPolicy, nodeType }: PolicySubject): boolean =>
  resultPolicy === 'text-result-v1' && nodeType === 'audio'

/** Counts a transcript too. */
export function isMediaResult(subject: PolicySubject): boolean {
  const { resultPolicy, nodeType } = subject
  return (resultPolicy === 'media-result-v1' && (nodeType === 'audio' || nodeType === 'video')) || isTextResult(subject)
}

/** Of the assistant, whichever process drives its run. It goes on without the page that it began beside. */
export const isAssistantAttempt = (attemptId: unknown): boolean =>
  matches(attemptId, HARNESS_ATTEMPT_PATTERN) || matches(attemptId, CLOUD_RUN_ATTEMPT_PATTERN)

/** Only the page that shows the canvas may install such a result, even long after it was sealed. */
export const requiresCanvasResultOwner = (subject: PolicySubject): boolean =>
  isMediaResult(subject) || isAssistantAttempt(subject.generationAttemptId)

export function assertResultPolicy(subject: PolicySubject): MediaKind {
  if (isMediaResult(subject)) return subject.nodeType as MediaKind
  if (subject.resultPolicy === undefined && subject.nodeType === 'image') return 'image'
  throw invalidPolicy()
}

export function resultPolicyFields(subject: PolicySubject): { readonly resultPolicy?: ResultPolicy } {
  return assertResultPolicy(subject) === 'image' ? {} : { resultPolicy: subject.resultPolicy as ResultPolicy }
}

export function allowedAssetKinds(subject: PolicySubject): readonly MediaKind[] {
  const kind = assertResultPolicy(subject)
  if (isTextResult(subject)) return []
  return kind === 'image' ? [kind] : [kind, 'image']
}

export function assertTextOutput(output: unknown): string {
  if (typeof output === 'string' && output.trim() !== '' && utf8Length(output) <= MAX_TEXT_OUTPUT_BYTES) return output
  throw invalidPolicy()
}

export function entryVersion(subject: PolicySubject): 3 | 4 | 5 {
  if (isTextResult(subject)) return 5
  return subject.resultPolicy === undefined ? 3 : 4
}

/** Such an id names a local receipt: there is no remote task behind it. */
export const isInlineResultId = (value: unknown): boolean =>
  typeof value === 'string' && value.startsWith(INLINE_TASK_PREFIX)

function tasksNamedBy({ diagnostic, assets = [] }: NodeExecutionSuccess): string[] {
  const { asyncTaskId, taskId } = asRecord(diagnostic)
  const ofAssets = assets.flatMap((asset) => [asset.parentTaskId, asset.asyncTaskId])
  return unique([asyncTaskId, taskId, ...ofAssets].map(trimmedText).filter(Boolean))
}

function inlineMediaId(result: NodeExecutionSuccess, binding: PolicySubject): string {
  const { runId } = asRecord(result.diagnostic)
  const isOneRun = result.mode === 'tessary-cloud-runtime' && matches(runId, RUN_ID_PATTERN)
  const hasFiles = (result.assets ?? []).length > 0
  if (!isOneRun || tasksNamedBy(result).length > 0 || hasFiles === isTextResult(binding)) {
    throw codedError('MEDIA_INLINE_RESULT_RECEIPT_INVALID')
  }
  return INLINE_TASK_PREFIX + runId
}

/** Its answer need not name the run, and its files may name the task that the answer leaves out. */
function inlinePictureId(result: NodeExecutionSuccess, { generationAttemptId }: PolicySubject): string | undefined {
  const [taskId = INLINE_TASK_PREFIX + trimmedText(generationAttemptId), another] = tasksNamedBy(result)
  return another ? undefined : taskId
}

/** Gives a result that was answered at once, without a task, an id that stands for one. */
export function bindInlineResult(result: NodeExecutionSuccess, binding: PolicySubject): NodeExecutionSuccess {
  if (result.taskId) return result
  const taskId = isMediaResult(binding) ? inlineMediaId(result, binding) : inlinePictureId(result, binding)
  return { ...result, taskId, assets: result.assets?.map((asset) => ({ ...asset, parentTaskId: taskId })) }
}
