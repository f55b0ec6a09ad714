import { normalizeRunProgress, normalizeRunStage } from '#shared/canvas/draft/generation-data.ts'
import { describeRunStage, type GenerationResultPatch } from '#shared/canvas/nodes/generation-result.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { GenerationNodeData, MediaAsset, MediaKind, VideoNodeData } from '#shared/canvas/types.ts'
import { COPY } from '#shared/models/failure-copy.ts'
import type { NodeRunProgress } from '#shared/generation/requests/answers.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'

/** A member that is present and undefined clears the node's field. */
export type RunPatch = GenerationResultPatch & Partial<Pick<VideoNodeData, 'pendingGeneratedArtifact'>>

/** What ties a run to its node. */
export interface RunIdentity {
  readonly executionKey: string
  readonly inputSignature: string
  readonly taskId?: string
}

export const NO_PROGRESS: RunPatch = Object.freeze({
  runProgress: undefined,
  runStage: undefined,
  runStartedAt: undefined,
  runRequestedAt: undefined,
})
export const NO_IDENTITY: RunPatch = Object.freeze({
  runOwner: undefined,
  runPlanDigest: undefined,
  runExecutionRequestId: undefined,
  runAsyncTaskId: undefined,
  runExecutionKey: undefined,
  runInputSignature: undefined,
  runResultPolicy: undefined,
})

const PRESENTATION_FIELDS = new Set(['runProgress', 'runStage', 'runMessage'])

const STALE_MESSAGES: Record<MediaKind, string> = {
  image: '图片输入已变化，本次旧任务结果没有覆盖当前节点。请按当前提示词和参考重新生成。',
  video: '视频输入已变化，本次旧任务结果没有覆盖当前节点。请按当前提示词和参考重新生成。',
  audio: '音频输入已变化，本次旧任务结果没有覆盖当前节点。请按当前内容重新生成。',
}

/** The one way by which run fields reach the scene. Progress alone is neither saved nor undoable. */
export function writeNodeRunPatch(session: CanvasSceneSession, nodeId: string, patch: RunPatch): boolean {
  const content = session.sceneStore.getSnapshot().nodesById.get(nodeId)?.content
  if (!content) return false
  const changed = Object.entries(patch).filter(([field, value]) => content[field] !== value)
  if (changed.length === 0) return false
  const isLive = content.runStatus === 'running' && content.runExecutionKey && content.runInputSignature
  return isLive && changed.every(([field]) => PRESENTATION_FIELDS.has(field))
    ? session.patchNodeRunPresentation(nodeId, Object.fromEntries(changed))
    : session.patchNodeContent(nodeId, patch, { persistence: 'persistent-system' })
}

export function runProgressPatch(kind: MediaKind, progress: NodeRunProgress, run: RunIdentity): RunPatch {
  const runStage = normalizeRunStage(progress.stage) ?? 'processing'
  return {
    ...withoutAbsent({
      runAsyncTaskId: trimmedText(progress.taskId) || undefined,
      routeLineId: trimmedText(progress.routeLineId) || undefined,
      routeLineName: trimmedText(progress.routeLineName) || undefined,
    }),
    runStage,
    runProgress: normalizeRunProgress(progress.progress),
    runExecutionKey: run.executionKey,
    runInputSignature: run.inputSignature,
    runMessage: describeRunStage(runStage, kind),
    runStatus: 'running',
  }
}

/** The run is over and nothing of it can be fetched any more. */
export function endedRunPatch(
  runMessage: string,
  runOutcomeCode: RunPatch['runOutcomeCode'] = 'cloud-failed',
): RunPatch {
  return { ...NO_PROGRESS, ...NO_IDENTITY, runStatus: 'error', runMessage, runOutcomeCode }
}

/** The wait is over, but the run may still have a result: its identity stays. */
export function buildRunWaitOutcomePatch(
  { taskId, executionKey, inputSignature }: RunIdentity,
  inputChanged: boolean,
): RunPatch {
  const [runOutcomeCode, runMessage] = inputChanged
    ? (['input-changed', '生成结果未写入：内容或生成设置已改变，当前修改已保留。'] as const)
    : taskId
      ? (['recoverable-sync', '本次等待已结束，结果尚未写入。已保留原任务和当前内容，等待核对。'] as const)
      : (['submission-uncertain', '本次等待已结束，提交结果尚未确认。已保留原请求编号。'] as const)
  return {
    ...NO_PROGRESS,
    runStatus: 'error',
    runAsyncTaskId: taskId || undefined,
    runExecutionKey: executionKey,
    runInputSignature: inputSignature,
    runOutcomeCode,
    runMessage,
  }
}

/** A finished result no longer fits the node's input; `retained` when it is kept among the canvas's resources. */
export function staleResultPatch(kind: MediaKind, retained: boolean): RunPatch {
  const ended = retained
    ? endedRunPatch(COPY.GENERATION_RESULT_RETAINED.message, 'input-changed')
    : endedRunPatch(STALE_MESSAGES[kind], 'identity-rejected')
  return { ...ended, pendingGeneratedArtifact: undefined }
}

export function imageRunOutcomeCode(before: MediaAsset | undefined, after: MediaAsset | undefined) {
  if (!after?.contentSha256) return 'completed-unverified'
  return after.contentSha256 === before?.contentSha256 ? 'same-content' : 'content-updated'
}

export const pendingVideoOf = (data: GenerationNodeData) =>
  data.kind === 'video' ? data.pendingGeneratedArtifact : undefined

export const restingStatus = (data: GenerationNodeData) =>
  data.generatedAsset || data.artifactOutput ? 'done' : 'idle'

export const isManualAttempt = (executionKey: string | undefined): boolean =>
  executionKey?.startsWith('manual-v2-') ?? false

export function isBusy(data: GenerationNodeData): boolean {
  return Boolean(
    data.runOwner === 'assistant' ||
    data.runExecutionKey ||
    data.runAsyncTaskId ||
    pendingVideoOf(data) ||
    data.runStatus === 'running',
  )
}

/** The stored run of a node, if the main process can find it again: by its task, or by its attempt alone. */
export function findStoredRun(data: GenerationNodeData): RunIdentity | null {
  const executionKey = trimmedText(data.runExecutionKey)
  const inputSignature = trimmedText(data.runInputSignature)
  const taskId = trimmedText(data.runAsyncTaskId) || undefined
  const isFindable = taskId !== undefined || isManualAttempt(executionKey) || data.runResultPolicy !== undefined
  return data.runOwner !== 'assistant' && executionKey && inputSignature && isFindable
    ? { executionKey, inputSignature, taskId }
    : null
}

/** A submission that got no answer and that nothing can find again: it may have been paid for. */
export function isUnansweredSubmission(data: GenerationNodeData): boolean {
  const isOver = data.runStatus === 'error' && data.runOwner === undefined && !pendingVideoOf(data)
  const { runOutcomeCode }: RunPatch = data
  const isUncertain = Boolean(data.runExecutionKey) || runOutcomeCode === 'submission-uncertain'
  return isOver && isUncertain && findStoredRun(data) === null
}
