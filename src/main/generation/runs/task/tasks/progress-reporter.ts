/*
 * Turns answers about a task into progress notices for the `onRuntimeTask` hook. The run's details
 * are fixed when the reporter is created, and each answer is checked against the expected task
 * before anything is reported.
 */
import type { NodeRunProgress, RouteSnapshot } from '#shared/generation/requests/answers.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import type { RunHooks } from '../runtime-request.ts'
import {
  assertExpectedRuntimeTaskIdentity,
  runtimeTaskPresentationStage,
  runtimeTaskProgress,
  writtenTaskStatus,
} from './task-answers.ts'

const STAGE_MESSAGES = {
  submitting: '云端任务已建立，正在排队。',
  processing: '云端正在生成，正在同步真实进度。',
  materializing: '生成已完成，正在接收结果。',
}

interface ReporterNeeds extends Pick<NodeRunProgress, 'kind' | 'nodeId' | 'taskType'>, Pick<RunHooks, 'onRuntimeTask'> {
  readonly expectedTaskId: string
  readonly routeSnapshot?: RouteSnapshot
}

export function createCloudRuntimeTaskProgressReporter(needs: ReporterNeeds): (answer: unknown) => void {
  const { kind, nodeId, taskType, expectedTaskId, routeSnapshot, onRuntimeTask } = needs
  return (answer) => {
    // An answer without an id passes as the expected task; a different or contradictory id throws.
    const taskId = assertExpectedRuntimeTaskIdentity(answer, expectedTaskId, { allowMissing: true })
    // Without an expected id the answer is still checked for contradictions, but nothing is
    // reported.
    if (!expectedTaskId) return
    const stage = runtimeTaskPresentationStage(answer)
    const state = {
      stage,
      message: STAGE_MESSAGES[stage],
      progress: runtimeTaskProgress(answer),
      status: writtenTaskStatus(answer) || 'processing',
    }
    // The route snapshot is spread last, so its fields win over others of the same name.
    onRuntimeTask?.(withoutAbsent({ kind, nodeId, taskId, taskType, ...state, ...routeSnapshot }))
  }
}
