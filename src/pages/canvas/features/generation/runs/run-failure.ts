import type { MediaKind } from '#shared/canvas/types.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import type { NodeExecutionFailure } from '#shared/generation/requests/answers.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import {
  buildRunWaitOutcomePatch,
  endedRunPatch,
  isManualAttempt,
  type RunIdentity,
  type RunPatch,
  staleResultPatch,
} from './run-patches.ts'

export interface FailedRun extends RunIdentity {
  readonly kind: MediaKind
  readonly recoverOnly: boolean
  readonly inputChanged: boolean
}

const CODES_THAT_A_CATALOG_REFRESH_REPAIRS = [
  'MODEL_LINE_NOT_FOUND',
  'MODEL_LINE_NOT_AVAILABLE',
  'MODEL_LINE_SPEC_NOT_AVAILABLE',
]

/** Whether the service may hold, or may have finished, a task that the user pays for. */
function mayHaveTask(failure: NodeExecutionFailure, run: FailedRun): boolean {
  if (failure.taskDisposition === 'terminal') return false
  if (run.recoverOnly || run.taskId) return true
  if (failure.upstreamCalled === false) return false
  if (isManualAttempt(run.executionKey) || failure.errorCode === 'CLIENT_GENERATION_OUTCOME_UNKNOWN') return true
  // Only a submission has a retry mode, and one that the service refused made no task. When it knows the attempt
  // already, the request has arrived twice, and the answer to the first one was lost.
  const hasArrivedTwice = failure.errorCode === 'RUNTIME_CLIENT_RUN_ID_CONFLICT'
  const wasRefused = failure.statusCode !== undefined && failure.statusCode < 500 && !hasArrivedTwice
  return failure.retryMode !== undefined && !wasRefused
}

/** Neither a task nor a result has ever been heard of, so nothing could be fetched under the attempt's name. */
function isLostSubmission(failure: NodeExecutionFailure, run: FailedRun): boolean {
  return !run.recoverOnly && !run.taskId && !isManualAttempt(run.executionKey) && failure.retryMode !== undefined
}

/** Fetching again helps with a full disk or a damaged file only when the user is told of it. */
function interruptedPatch(failure: NodeExecutionFailure, run: FailedRun): RunPatch {
  const patch = buildRunWaitOutcomePatch(run, run.inputChanged)
  const isExplained = !run.inputChanged && knownGenerationFailureCopy(failure.error)?.code.startsWith('LOCAL_')
  return isExplained ? { ...patch, runMessage: failure.error } : patch
}

export function runFailurePatch(failure: NodeExecutionFailure, run: FailedRun): RunPatch {
  // The result was given up earlier and lies among the retained ones.
  if (failure.errorCode === 'MEDIA_RESULT_RECOVERY_REQUIRED') return staleResultPatch(run.kind, true)
  // There is nothing to fetch: without its policy the attempt no longer counts as findable, and the next press starts anew.
  if (failure.errorCode === 'MEDIA_RESULT_RECOVERY_IDENTITY_UNKNOWN')
    return { ...buildRunWaitOutcomePatch({ ...run, taskId: undefined }, false), runResultPolicy: undefined }
  if (mayHaveTask(failure, run)) {
    const patch = interruptedPatch(failure, run)
    return isLostSubmission(failure, run) ? { ...patch, runResultPolicy: undefined } : patch
  }
  return endedRunPatch(userSentence(failure, '生成没有完成，请稍后重试。'))
}

export interface CatalogRefreshNotice {
  readonly message: string
  /** For a node whose model selection the user changed after the run began. */
  readonly selectionPreservedMessage: string
  readonly patch: object
}

export async function buildCatalogRefreshNotice(
  failure: NodeExecutionFailure,
  refresh: () => Promise<object | null>,
): Promise<CatalogRefreshNotice | null> {
  if (!CODES_THAT_A_CATALOG_REFRESH_REPAIRS.includes(failure.errorCode ?? '')) return null
  const patch = await refresh().catch(() => null)
  const prefix = `${failure.error.split(/[，。]/)[0]}。`
  const [message, selectionPreserved] = patch
    ? [
        '已刷新模型目录并切回可用线路与规格；提示词和参考素材都已保留，请确认后重新生成。',
        '模型目录已经刷新；你刚才调整的选择、提示词和参考素材都已保留，请确认后重新生成。',
      ]
    : [
        '模型目录暂未刷新成功；提示词和参考素材都已保留，请稍后重新确认线路。',
        '模型目录暂未刷新成功；你当前的选择、提示词和参考素材都已保留，请稍后重新确认线路。',
      ]
  return Object.freeze({
    message: `${prefix} ${message}`,
    selectionPreservedMessage: `${prefix} ${selectionPreserved}`,
    patch: patch ?? {},
  })
}
